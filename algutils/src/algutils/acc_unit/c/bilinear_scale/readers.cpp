// The horizontal stage: a source row is brought into planar 8-bit YUV and scaled to the width of the destination.
#include "algutils/src/algutils/acc_unit/c/bilinear_scale/stages.h"
#include "algutils/src/algutils/common/pixels/byte_rows.h"

namespace {

using namespace yra::pixels;
using namespace yra::scaler;

// ---- Into planar YUV

// BT.601 in the limited range, with 16 fraction bits.
int lumaOf(int r, int g, int b) {
  // The offset of 16 is left to the callers. White gives 56296 * 255 = 14355480, which is 219
  // after the shift and 235 with the offset.
  return 16843 * r + 33030 * g + 6423 * b;
}
// The weights here and in redDifference add up to 2 rather than 0. For greys the result is at most
// 510, which the shift turns into 0, so they come out as exactly 128.
int blueDifference(int r, int g, int b) {
  return -9698 * r - 19070 * g + 28770 * b;
}
int redDifference(int r, int g, int b) {
  return 28770 * r - 24116 * g - 4652 * b;
}

// Direct RGB is read through planes, so that one loop computes for all formats.
struct RgbReader {
  void (*unpackStrip)(const uint8_t *, Strip &, ptrdiff_t);
  int pixelBytes;
};

// Tests from the widest pixel down; depth separates the two 16-bit layouts, whose pixel size is
// the same. Whatever matches nothing earlier is read as 555.
RgbReader rgbReaderOf(int32_t format) {
  const FormatDesc &desc = describe(format);
  const bool redHigh = desc.is(kRedHigh);
  if (desc.pixelBits == 32) return {redHigh ? unpack<Bgra> : unpack<Rgba8>, 4};
  if (desc.pixelBits == 24) return {redHigh ? unpack<Bgr> : unpack<Rgb>, 3};
  if (desc.depth == 16) return {redHigh ? unpack<WordPixel<6>> : unpack<Exchanged<WordPixel<6>>>, 2};
  return {redHigh ? unpack<WordPixel<5>> : unpack<Exchanged<WordPixel<5>>>, 2};
}

void readRgbLuma(const RgbReader &reader, const uint8_t *row, uint8_t *__restrict out, int32_t width) {
  // Pixels of 16 bits are not rounded.
  const int summand = (16 << 16) + (reader.pixelBytes > 2 ? 1 << 15 : 0);
  forEachStrip(width, [&](int x, int count) {
    Strip rgb;
    reader.unpackStrip(row + x * reader.pixelBytes, rgb, count);
    for (int i = 0; i < count; ++i) out[x + i] = (lumaOf(rgb.row[0][i], rgb.row[1][i], rgb.row[2][i]) + summand) >> 16;
  });
}

// Of the sum of two pixels. The last one of an odd row counts twice.
void readRgbChroma(const RgbReader &reader, const uint8_t *row, uint8_t *__restrict u, uint8_t *__restrict v,
                   int32_t width) {
  forEachStrip(width, [&](int x, int count) {
    Strip rgb;
    reader.unpackStrip(row + x * reader.pixelBytes, rgb, count);
    // Writes one element past the pixels read, so the strip must have room for it.
    for (int c = 0; c < 3 && count % 2 == 1; ++c) rgb.row[c][count] = rgb.row[c][count - 1];
    for (int i = 0; i < (count + 1) / 2; ++i) {
      const auto sum = [&](int c) { return rgb.row[c][2 * i] + rgb.row[c][2 * i + 1]; };
      // The shift of 17 instead of 16 halves the sum of two pixels. Indexing by x / 2 needs strips
      // that start at an even x, so only the last one may have an odd count.
      u[x / 2 + i] = (blueDifference(sum(0), sum(1), sum(2)) >> 17) + 128;
      v[x / 2 + i] = (redDifference(sum(0), sum(1), sum(2)) >> 17) + 128;
    }
  });
}

template <int kStep>
void takeEvery(const uint8_t *__restrict row, uint8_t *__restrict out, int32_t count) {
  for (ptrdiff_t i = 0; i < count; ++i) out[i] = row[kStep * i];
}

void lookUp(const uint8_t *indices, const uint8_t *palette, int channel, uint8_t *__restrict out, int32_t count) {
  // One index for each output sample and no averaging, also for chroma. Channels 0, 1 and 2 are Y,
  // U and V.
  for (int32_t i = 0; i < count; ++i) out[i] = palette[4 * indices[i] + channel];
}

// The result is either the convert buffer, which the next conversion overwrites, or the source row
// itself, so it has to be used before another row is read.
const uint8_t *lumaSamples(const scaler_context &c, const uint8_t *row, const uint8_t *palette) {
  uint8_t *const out = c.convert_buffer.get();
  const FormatDesc &format = describe(c.src_format);
  // Comes before the RGB test because some formats carry both flags.
  if (format.is(kIndexed)) {
    lookUp(row, palette, 0, out, c.src_width);
  } else if (format.is(kRgb)) {
    readRgbLuma(rgbReaderOf(c.src_format), row, out, c.src_width);
  } else if (format.pixelBits == 16) {
    // The luma of UYVY and the high byte of little-endian gray come second in each pair. Of 16-bit
    // gray only the high byte is used.
    const bool isSecond = c.src_format == SCALER_FMT_UYVY422 || c.src_format == SCALER_FMT_GRAY16LE;
    takeEvery<2>(row + isSecond, out, c.src_width);
  } else {
    return row;
  }
  return out;
}

std::array<const uint8_t *, 2> chromaSamples(const scaler_context &c, const uint8_t *row1, const uint8_t *row2,
                                             const uint8_t *palette) {
  const int32_t count = c.chroma_src_width;
  // U and V lie one after the other, so the buffer must hold twice the chroma width.
  uint8_t *const u = c.convert_buffer.get(), *const v = u + count;
  const FormatDesc &format = describe(c.src_format);
  if (format.is(kIndexed)) {
    lookUp(row1, palette, 1, u, count);
    lookUp(row1, palette, 2, v, count);
  } else if (format.is(kRgb)) {
    readRgbChroma(rgbReaderOf(c.src_format), row1, u, v, c.src_width);
  } else if (format.is(kPackedYuv)) {
    const uint8_t *const firstU = row1 + (c.src_format == SCALER_FMT_YUYV422);
    takeEvery<4>(firstU, u, count);
    // A row of 5 pixels has 10 bytes with three U but only two V, hence the count rounded down.
    takeEvery<4>(firstU + 2, v, c.src_width / 2);
    if (c.src_width % 2 == 1) v[count - 1] = v[count - 2];  // an odd row ends before its last V
  } else if (format.isSemiPlanar()) {
    const bool isUFirst = c.src_format == SCALER_FMT_NV12;
    deinterleave(row1, isUFirst ? u : v, isUFirst ? v : u, count);
  } else {
    return {row1, row2};
  }
  return {u, v};
}

// ---- To the width of the destination

struct Axis {
  int32_t srcWidth, dstWidth, step;
  const int16_t *coeffs, *pos;
  int32_t taps;
};

// The weights of two neighbours sum to `total`: 128 for luma, 127 for chroma.
void interpolate(int16_t *out, const uint8_t *in, const Axis &axis, int total) {
  // Both neighbours are clamped to the last sample, so positions beyond the row repeat its edge.
  const uint32_t last = axis.srcWidth - 1;
  uint32_t position = 0;
  for (int32_t x = 0; x < axis.dstWidth; ++x, position += axis.step) {
    const uint32_t left = position >> 16;
    // The top 7 bits of the fraction: a position of 98304, or 1.5, gives a left sample of 1 and a
    // weight of 64. With a total of 128 the result reaches at most 128 * 255 = 32640, which fits
    // 16 bits.
    const int weight = position >> 9 & 127;
    out[x] = (total - weight) * in[std::min(left, last)] + weight * in[std::min(left + 1, last)];
  }
}

void scaleRow(int16_t *out, const uint8_t *in, const Axis &axis, uint32_t flags, int fastTotal) {
  if (flags & zq_fast_bilinear) return interpolate(out, in, axis, fastTotal);
  uint8_t padded[kMaxTaps];
  // The filter reads a full window of taps even from a shorter row. The copy repeats the last
  // sample up to that length, and its size suffices because scaler_build_filter allows no more
  // than kMaxTaps.
  if (axis.taps > axis.srcWidth) {
    std::fill(std::copy_n(in, axis.srcWidth, padded), padded + axis.taps, in[axis.srcWidth - 1]);
    in = padded;
  }
  scaler_h_filter(out, axis.dstWidth, in, axis.coeffs, axis.pos, axis.taps);
}

}  // namespace

void yra::scaler::scaler_read_luma_row(const scaler_context &c, int16_t *line, const uint8_t *row,
                                       const uint8_t *palette) {
  const Axis axis{c.src_width, c.dst_width, c.luma_x_step, c.h_luma_coeffs.get(), c.h_luma_pos.get(), c.h_luma_taps};
  scaleRow(line, lumaSamples(c, row, palette), axis, c.flags, 128);
}

void yra::scaler::scaler_read_chroma_row(const scaler_context &c, int16_t *line, const uint8_t *row1,
                                         const uint8_t *row2, const uint8_t *palette) {
  const Axis axis{c.chroma_src_width,      c.chroma_dst_width,   c.chroma_x_step,
                  c.h_chroma_coeffs.get(), c.h_chroma_pos.get(), c.h_chroma_taps};
  // The line receives U and then V directly behind it, so it needs room for twice the
  // destination's chroma width.
  for (const uint8_t *const samples : chromaSamples(c, row1, row2, palette)) {
    scaleRow(line, samples, axis, c.flags, 127);
    line += c.chroma_dst_width;
  }
}

void yra::scaler::paletteToYuv(const uint8_t *rgb, uint32_t (&yuv)[256]) {
  for (int i = 0; i < 256; ++i) {
    const auto [r, g, b, a] = Bgra::read(rgb + 4 * i);
    // Y goes into the lowest byte, then U and V, and the top byte stays 0: white becomes
    // 0x008080EB. With the low byte stored first, these are the channels lookUp is asked for.
    yuv[i] = ((lumaOf(r, g, b) >> 16) + 16) | ((blueDifference(r, g, b) >> 16) + 128) << 8 |
             ((redDifference(r, g, b) >> 16) + 128) << 16;
  }
}
