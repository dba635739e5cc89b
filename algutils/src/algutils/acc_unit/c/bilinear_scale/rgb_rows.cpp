// Rows of YUV packed as RGB through the context's tables, and the slice converters that do nothing else.
#include <cstdio>

#include "algutils/src/algutils/acc_unit/c/bilinear_scale/stages.h"

namespace {

using namespace yra::scaler;
using yra::pixels::Bgr;
using yra::pixels::Channels;
using yra::pixels::Rgb;

// By row and column.
constexpr uint8_t ordered_dither_a[8][8] = {
    {17, 9, 23, 15, 16, 8, 22, 14},   {5, 29, 3, 27, 4, 28, 2, 26},   {21, 13, 19, 11, 20, 12, 18, 10},
    {0, 24, 6, 30, 1, 25, 7, 31},     {16, 8, 22, 14, 17, 9, 23, 15}, {4, 28, 2, 26, 5, 29, 3, 27},
    {20, 12, 18, 10, 21, 13, 19, 11}, {1, 25, 7, 31, 0, 24, 6, 30},
};
// Values reach 72 here and 217 in the next table. The tables from YUV to RGB reserve kMaxDither
// entries above the highest luma, so no dither value may exceed that bound.
constexpr uint8_t ordered_dither_b[8][8] = {
    {0, 55, 14, 68, 3, 58, 17, 72},   {37, 18, 50, 32, 40, 22, 54, 35}, {9, 64, 5, 59, 13, 67, 8, 63},
    {46, 27, 41, 23, 49, 31, 44, 26}, {2, 57, 16, 71, 1, 56, 15, 70},   {39, 21, 52, 34, 38, 19, 51, 33},
    {11, 66, 7, 62, 10, 65, 6, 60},   {48, 30, 43, 25, 47, 29, 42, 24},
};
constexpr uint8_t ordered_dither_c[8][8] = {
    {117, 62, 158, 103, 113, 58, 155, 100}, {34, 199, 21, 186, 31, 196, 17, 182},  {144, 89, 131, 76, 141, 86, 127, 72},
    {0, 165, 41, 206, 10, 175, 52, 217},    {110, 55, 151, 96, 120, 65, 162, 107}, {28, 193, 14, 179, 38, 203, 24, 189},
    {138, 83, 124, 69, 148, 93, 134, 79},   {7, 172, 48, 213, 3, 168, 45, 210},
};
// The values stay below the step of the field they serve: 0 to 6 where five bits merge 8 levels,
// and 0 to 3 in the next table, where the six bits of green merge 4.
constexpr uint8_t pair_dither_a[2][2] = {{6, 2}, {0, 4}};
constexpr uint8_t pair_dither_b[2][2] = {{1, 3}, {2, 0}};

// What is added to the luma for red, green and blue.
struct Dither {
  int r, g, b;
};

// Depth 0 has none.
template <int kDepth>
Dither ditherAt(int row, int column) {
  // Only the low bits of the position count, so the patterns repeat every eight rows and columns,
  // or every two for the pairs; row 9 is treated like row 1.
  const int y = row & 7, x = column & 7, line = row & 1, side = column & 1;
  switch (kDepth) {
    case 16:
      // Blue reads the other line, so red and blue differ at a pixel: row 0, column 1 gives red 2,
      // green 3 and blue 4.
      return {pair_dither_a[line][side], pair_dither_b[line][side], pair_dither_a[line ^ 1][side]};
    case 15:
      // Green has five bits here and shares red's table, but takes the neighbouring column: at row
      // 0, column 1 it gets 6 where red gets 2.
      return {pair_dither_a[line][side], pair_dither_a[line][side ^ 1], pair_dither_a[line ^ 1][side]};
    case 8:
      return {ordered_dither_a[y][x], ordered_dither_a[y][x], ordered_dither_b[y][x]};
    case 4:
      return {ordered_dither_c[y][x], ordered_dither_b[y][x], ordered_dither_c[y][x]};
    default:
      return {};
  }
}

// The tables that the chroma of a pair chooses.
template <class Entry>
struct Tables {
  const uint8_t *red, *green, *blue;

  // Green depends on both chroma samples, so a pointer chosen by u is moved by a byte offset
  // chosen by v. All three pointers lead into the context's table block and must not be kept
  // across a rebuild of the tables.
  Tables(const scaler_context &c, uint8_t u, uint8_t v)
      : red(c.red_by_v[v]), green(c.green_by_u[u] + c.green_offset_by_v[v]), blue(c.blue_by_u[u]) {}

  Entry pixel(int luma, Dither dither) const {
    const auto entry = [luma](const uint8_t *table, int added) {
      // There is no clamp: the index may pass 255 by the dither, and the tables are filled that
      // far. sizeof(Entry) must equal the entry size with which the tables were built.
      return yra::load<Entry>(table + (luma + added) * sizeof(Entry));
    };
    // The entries hold their components already shifted into separate bit fields, so a plain sum
    // assembles the pixel without masks.
    return entry(red, dither.r) + entry(green, dither.g) + entry(blue, dither.b);
  }
};

// NOLINTBEGIN(clang-analyzer-core.NullDereference): only packBits is called without chroma.
template <class Entry, int kDitherDepth>
void packSums(const scaler_context &c, const Channels &yuv, uint8_t *__restrict dst, int32_t pairs, int32_t row) {
  for (int32_t i = 0; i < pairs; ++i) {
    // One sample of U and of V serves two neighbouring pixels, so the tables are chosen once per
    // pair.
    const Tables<Entry> tables(c, yuv.row[1][i], yuv.row[2][i]);
    for (int32_t x = 2 * i; x < 2 * i + 2; ++x) {
      yra::store(dst + x * sizeof(Entry), tables.pixel(yuv.row[0][x], ditherAt<kDitherDepth>(row, x)));
    }
  }
}

// The components go to separate bytes, so the tables have plain byte entries and Format::write
// decides the order instead of a shift. Nothing is dithered, hence the unnamed row number.
template <class Format>
void packBytes(const scaler_context &c, const Channels &yuv, uint8_t *__restrict dst, int32_t pairs, int32_t) {
  for (int32_t i = 0; i < pairs; ++i) {
    const Tables<uint8_t> tables(c, yuv.row[1][i], yuv.row[2][i]);
    for (int32_t x = 2 * i; x < 2 * i + 2; ++x) {
      const uint8_t luma = yuv.row[0][x];
      Format::write(dst + 3 * x, {tables.red[luma], tables.green[luma], tables.blue[luma], 0});
    }
  }
}

// The left pixel has the low half of a byte.
void packNibbles(const scaler_context &c, const Channels &yuv, uint8_t *__restrict dst, int32_t pairs, int32_t row) {
  for (int32_t i = 0; i < pairs; ++i) {
    const Tables<uint8_t> tables(c, yuv.row[1][i], yuv.row[2][i]);
    const auto pixel = [&](int32_t x) { return tables.pixel(yuv.row[0][x], ditherAt<4>(row, x)); };
    // A pixel is at most 15, from two fields of one bit and two bits of green, so the halves
    // cannot collide: left 5 and right 9 give 5 + 16 * 9 = 149.
    dst[i] = pixel(2 * i) + 16 * pixel(2 * i + 1);
  }
}
// NOLINTEND(clang-analyzer-core.NullDereference)

// Whole bytes only, with the left pixel in the highest bit. Chroma is not read.
void packBits(const scaler_context &c, const Channels &yuv, uint8_t *__restrict dst, int32_t pairs, int32_t row) {
  // Chroma of 128 displaces nothing, so luma plus dither indexes the green table directly; at a
  // depth of one bit its entries are 0 or 1.
  const uint8_t *const isBright = Tables<uint8_t>(c, 128, 128).green;
  // Four pairs fill a byte and a remainder is dropped: 11 pairs, or 22 pixels, give 2 bytes.
  for (int32_t i = 0; i < pairs / 4; ++i) {
    uint8_t bits = 0;
    for (int x = 0; x < 8; ++x) bits = 2 * bits + isBright[yuv.row[0][8 * i + x] + ordered_dither_c[row & 7][x]];
    dst[i] = bits;
  }
}

// Adapts a row packer to the slice interface. The source pointers begin at the slice but dst
// begins at the picture, so slice_y is added for the destination only. The packer's row number
// counts from the slice, and the dither pattern with it.
template <RgbPacker kPack>
int convertSlice(scaler_context *context, const uint8_t *src[], int32_t src_stride[], int32_t slice_y, int32_t slice_h,
                 uint8_t *const dst[], const int32_t dst_stride[]) {
  // Every other row of 4:2:2 serves two.
  if (context->src_format == SCALER_FMT_YUV422P) {
    // Chroma rows are found with y / 2 below, so the doubled stride makes luma rows 2 and 3 both
    // read chroma row 2.
    src_stride[1] *= 2;
    src_stride[2] *= 2;
  }
  // The width is cut to whole blocks before it is halved into pairs: 718 columns give 358 pairs at
  // 24 bits but 356 at 16 bits.
  const int32_t pixelBits = describe(context->dst_format).pixelBits, block = pixelBits >= 24 ? 4 : 8;
  for (int32_t y = 0; y < slice_h; ++y) {
    Channels yuv{};
    // One-bit output needs luma alone, so its chroma pointers stay null. The ptrdiff_t factor
    // keeps the row offset from overflowing 32 bits.
    for (int p = 0; p < (pixelBits == 1 ? 1 : 3); ++p) yuv.row[p] = src[p] + ptrdiff_t{p ? y / 2 : y} * src_stride[p];
    kPack(*context, yuv, dst[0] + ptrdiff_t{slice_y + y} * dst_stride[0], context->dst_width / block * block / 2, y);
  }
  return slice_h;
}

constexpr scaler_slice_fn rgb_slice_32 = convertSlice<packSums<uint32_t, 0>>;
constexpr scaler_slice_fn rgb_slice_rgb24 = convertSlice<packBytes<Rgb>>;
constexpr scaler_slice_fn rgb_slice_bgr24 = convertSlice<packBytes<Bgr>>;
constexpr scaler_slice_fn rgb_slice_16 = convertSlice<packSums<uint16_t, 0>>;
constexpr scaler_slice_fn rgb_slice_8 = convertSlice<packSums<uint8_t, 8>>;
constexpr scaler_slice_fn rgb_slice_4_byte = convertSlice<packSums<uint8_t, 4>>;
constexpr scaler_slice_fn rgb_slice_4 = convertSlice<packNibbles>;
constexpr scaler_slice_fn rgb_slice_1 = convertSlice<packBits>;

// Two formats of a row differ only in the context's tables. Pixels of 15 and 16 bits are dithered when they are
// scaled, but not by their slice converter.
struct RgbOutput {
  int32_t formats[2];
  RgbPacker packScaled;
  scaler_slice_fn sliceConverter;
};

// The first match wins in outputOf. A packer's entry type has to agree with the entry size that
// depthOf in rgb_tables.cpp gives the same depth, or the packer would step through the tables
// wrongly.
constexpr RgbOutput kOutputs[] = {
    {{SCALER_FMT_RGB32, SCALER_FMT_BGR32}, packSums<uint32_t, 0>, rgb_slice_32},
    {{SCALER_FMT_RGB24, SCALER_FMT_NONE}, packBytes<Rgb>, rgb_slice_rgb24},
    {{SCALER_FMT_BGR24, SCALER_FMT_NONE}, packBytes<Bgr>, rgb_slice_bgr24},
    {{SCALER_FMT_RGB565, SCALER_FMT_BGR565}, packSums<uint16_t, 16>, rgb_slice_16},
    {{SCALER_FMT_RGB555, SCALER_FMT_BGR555}, packSums<uint16_t, 15>, rgb_slice_16},
    {{SCALER_FMT_RGB8, SCALER_FMT_BGR8}, packSums<uint8_t, 8>, rgb_slice_8},
    {{SCALER_FMT_RGB4_BYTE, SCALER_FMT_BGR4_BYTE}, packSums<uint8_t, 4>, rgb_slice_4_byte},
    {{SCALER_FMT_RGB4, SCALER_FMT_BGR4}, packNibbles, rgb_slice_4},
    {{SCALER_FMT_MONO_BLACK, SCALER_FMT_NONE}, packBits, rgb_slice_1},
};

// Its functions are null for a format without a row.
RgbOutput outputOf(int32_t format) {
  for (const RgbOutput &output : kOutputs) {
    if (output.formats[0] == format || output.formats[1] == format) return output;
  }
  return {};
}

}  // namespace

RgbPacker yra::scaler::findRgbPacker(int32_t format) {
  return outputOf(format).packScaled;
}

// Depends on dst_format alone, which must be set before the call. A null result means that there
// is no converter for the format, and the caller has to test for it.
scaler_slice_fn rgb_slice_converter_for(scaler_context *context) {
  scaler_log(context, SCALER_LOG_INFO, "portable colour converter\n");
  const scaler_slice_fn converter = outputOf(context->dst_format).sliceConverter;
  if (!converter) printf("rgb_slice_converter_for is 0.\n");
  return converter;
}
