/*
 * Converts rows and planes of bytes between packed RGB layouts, palette indices, and packed and
 * planar YUV, and doubles planes in size. The public functions are mostly thin instances of a few
 * templates that hold the loops, while repacking between RGB depths goes through a table that
 * findRepack searches. No state is kept between calls: the caller owns all buffers, strides count
 * bytes, and functions that take a height count rows from the pointers they are given. Chroma rows
 * therefore depend on where a call starts, which matters to callers that convert a picture in
 * pieces.
 */
#include "algutils/include/scaler/row_converters.h"

#include "algutils/src/algutils/common/pixels/byte_rows.h"
#include "algutils/src/algutils/common/pixels/integer_yuv.h"

namespace yra::scaler {

namespace {

using namespace pixels;

// With blue as the first field.
template <int kBits>
using Layout = std::conditional_t<kBits == 32, Bgra, std::conditional_t<kBits == 24, Bgr, WordPixel<kBits - 10>>>;

// Only a 32-bit source has a fourth byte to hand on, so for the other sources the destination
// layout is wrapped in ZeroAlpha. The length is in source bytes, and the division drops an
// incomplete last pixel.
template <int kFrom, int kTo, bool kSwapped>
void repackBytes(const uint8_t *src, uint8_t *dst, long src_bytes) {
  using Ordered = std::conditional_t<kSwapped, Exchanged<Layout<kTo>>, Layout<kTo>>;
  using To = std::conditional_t<kFrom == 32, Ordered, ZeroAlpha<Ordered>>;
  repack<Layout<kFrom>, To>(src, dst, src_bytes / Layout<kFrom>::kBytes);
}

// The listed depths and the function come from the same template arguments, so an entry cannot
// name a conversion other than its own.
template <int kFrom, int kTo, bool kSwapped = false>
constexpr RepackRow row(const char *name) {
  return {name, kFrom, kTo, kSwapped, repackBytes<kFrom, kTo, kSwapped>};
}

// Each pixel of kPixelBytes gets these bytes of its palette entry.
template <int kEntryBytes, int kPixelBytes, int... kPlaces>
void lookUp(const uint8_t *indices, uint8_t *dst, long count, const uint8_t *palette) {
  for (long i = 0; i < count; ++i) {
    // Entries are addressed by bytes: with four-byte entries, index 5 starts at byte 20.
    const uint8_t *const entry = palette + indices[i] * kEntryBytes;
    uint8_t *byte = dst + i * kPixelBytes;
    ((*byte++ = entry[kPlaces]), ...);
  }
}

template <bool kLumaFirst>
void packRow(const uint8_t *y, const uint8_t *u, const uint8_t *v, uint8_t *dst, long width) {
  (kLumaFirst ? packYuyv : packUyvy)(y, u, v, dst, width / 2);
  // An odd last column has no partner, so only its luma and U are written and the row ends after 2
  // * width bytes. With width 5 and luma first, y[4] goes to byte 8 and u[2] to byte 9; with
  // chroma first they change places.
  if (width % 2 == 1) {
    dst[2 * width - 1 - kLumaFirst] = y[width - 1];
    dst[2 * width - 2 + kLumaFirst] = u[width / 2];
  }
}

template <bool kLumaFirst, int kChromaShift>
void packRows(const uint8_t *y, const uint8_t *u, const uint8_t *v, uint8_t *dst, long width, long height,
              long lumaStride, long chromaStride, long dstStride) {
  for (long r = 0; r < height; ++r) {
    // A shift of 1 lets two luma rows share a chroma row, so rows 4 and 5 both read row 2; a shift
    // of 0 gives each its own.
    const long chroma = (r >> kChromaShift) * chromaStride;
    packRow<kLumaFirst>(y + r * lumaStride, u + chroma, v + chroma, dst + r * dstStride, width);
  }
}

// Doubles a row, weighting the nearer sample 3 to 1 against its diagonal neighbour in the other
// row, with fractions cut off. Near 10, 20 and far 30, 40 give 15, 17, 22, 25. At most 2 *
// srcWidth samples are written, even if dstWidth is larger.
void upscaleRow(const uint8_t *near, const uint8_t *far, long srcWidth, uint8_t *__restrict dst, long dstWidth) {
  // Each step of the loop writes two samples and reads column x + 1, so it has to stop at
  // whichever row ends first.
  const long inner = std::min(srcWidth - 1, (dstWidth - 1) / 2);
  dst[0] = (3 * near[0] + far[0]) >> 2;
  for (long x = 0; x < inner; ++x) {
    dst[2 * x + 1] = (3 * near[x] + far[x + 1]) >> 2;
    dst[2 * x + 2] = (3 * near[x + 1] + far[x]) >> 2;
  }
  // The last sample has no column to its right when the source is used up, so the far row's last
  // column stands in. An odd dstWidth may already be complete here: width 3 from two source
  // samples ends with the loop.
  if (2 * inner + 1 < dstWidth) dst[2 * inner + 1] = (3 * near[inner] + far[std::min(inner + 1, srcWidth - 1)]) >> 2;
}

}  // namespace

// Holds the twelve pairs of different depths in the same order and all sixteen swapped pairs.
// Equal depths in the same order are missing, since those bytes need only copying.
constexpr std::array<RepackRow, 28> kRepackRows = {
    row<15, 16>("repack_15_to_16"),
    row<15, 24>("repack_15_to_24"),
    row<15, 32>("repack_15_to_32"),
    row<16, 15>("repack_16_to_15"),
    row<16, 24>("repack_16_to_24"),
    row<16, 32>("repack_16_to_32"),
    row<24, 15>("repack_24_to_15"),
    row<24, 16>("repack_24_to_16"),
    row<24, 32>("repack_24_to_32"),
    row<32, 15>("repack_32_to_15"),
    row<32, 16>("repack_32_to_16"),
    row<32, 24>("repack_32_to_24"),
    row<15, 15, true>("repack_15_to_15_swapped"),
    row<15, 16, true>("repack_15_to_16_swapped"),
    row<15, 24, true>("repack_15_to_24_swapped"),
    row<15, 32, true>("repack_15_to_32_swapped"),
    row<16, 15, true>("repack_16_to_15_swapped"),
    row<16, 16, true>("repack_16_to_16_swapped"),
    row<16, 24, true>("repack_16_to_24_swapped"),
    row<16, 32, true>("repack_16_to_32_swapped"),
    row<24, 15, true>("repack_24_to_15_swapped"),
    row<24, 16, true>("repack_24_to_16_swapped"),
    row<24, 24, true>("repack_24_to_24_swapped"),
    row<24, 32, true>("repack_24_to_32_swapped"),
    row<32, 15, true>("repack_32_to_15_swapped"),
    row<32, 16, true>("repack_32_to_16_swapped"),
    row<32, 24, true>("repack_32_to_24_swapped"),
    row<32, 32, true>("repack_32_to_32_swapped"),
};

// Answers an entry of the static table, which the caller must not free, or null for a pair that is
// not listed, such as 24 to 24 bits unswapped.
const RepackRow *findRepack(int32_t srcBits, int32_t dstBits, bool swapped) {
  for (const RepackRow &each : kRepackRows) {
    if (each.srcBits == srcBits && each.dstBits == dstBits && each.swapped == swapped) return &each;
  }
  return nullptr;
}

void repack_8_to_8_swapped(const uint8_t *src, uint8_t *dst, long src_bytes) {
  // The low two bits move to the top, the middle three stay and the top two go to bits 1 and 2:
  // 0xC7 becomes 0xC6.
  for (long i = 0; i < src_bytes; ++i) dst[i] = (src[i] & 3) << 6 | (src[i] & 0x38) | src[i] >> 6 << 1;
}

void palette_to_32_swapped(const uint8_t *indices, uint8_t *dst, long count, const uint8_t *palette) {
  // Three places for pixels of four bytes: the fourth byte of each keeps what dst held before.
  lookUp<4, 4, 2, 1, 0>(indices, dst, count, palette);
}

void palette_to_24_swapped(const uint8_t *indices, uint8_t *dst, long count, const uint8_t *palette) {
  lookUp<4, 3, 2, 1, 0>(indices, dst, count, palette);
}

void palette_to_24(const uint8_t *indices, uint8_t *dst, long count, const uint8_t *palette) {
  lookUp<4, 3, 0, 1, 2>(indices, dst, count, palette);
}

void palette_to_16(const uint8_t *indices, uint8_t *dst, long count, const uint8_t *palette) {
  lookUp<2, 2, 0, 1>(indices, dst, count, palette);
}

void palette_to_16_bswap(const uint8_t *indices, uint8_t *dst, long count, const uint8_t *palette) {
  // The palette has two-byte entries, and the places 1, 0 exchange the bytes of each.
  lookUp<2, 2, 1, 0>(indices, dst, count, palette);
}

void yuv420p_rows_to_yuyv422(const uint8_t *y, const uint8_t *u, const uint8_t *v, uint8_t *dst, long width,
                             long height, long luma_stride, long chroma_stride, long dstStride) {
  packRows<true, 1>(y, u, v, dst, width, height, luma_stride, chroma_stride, dstStride);
}

void yuv420p_rows_to_uyvy422(const uint8_t *y, const uint8_t *u, const uint8_t *v, uint8_t *dst, long width,
                             long height, long luma_stride, long chroma_stride, long dstStride) {
  packRows<false, 1>(y, u, v, dst, width, height, luma_stride, chroma_stride, dstStride);
}

void yuv422p_rows_to_yuyv422(const uint8_t *y, const uint8_t *u, const uint8_t *v, uint8_t *dst, long width,
                             long height, long luma_stride, long chroma_stride, long dstStride) {
  packRows<true, 0>(y, u, v, dst, width, height, luma_stride, chroma_stride, dstStride);
}

void yuv410p_rows_to_yuyv422(const uint8_t *y, const uint8_t *u, const uint8_t *v, uint8_t *dst, long width,
                             long height, long yStride, long uStride, long vStride, long dstStride) {
  // A chroma sample covers four columns and four rows, so it is doubled across to reach the one
  // per two columns that packRow expects. Luma rows 4 to 7 all read chroma row 1.
  for (long r = 0; r < height; ++r) {
    forEachStrip(width, [&](int x, int count) {
      Strip half;
      // x / 4 finds the right sample only if a strip starts at a multiple of four. The count is
      // rounded up so that an incomplete last group still gets its chroma.
      repeatSamples(u + r / 4 * uStride + x / 4, half.row[1], (count + 3) / 4);
      repeatSamples(v + r / 4 * vStride + x / 4, half.row[2], (count + 3) / 4);
      packRow<true>(y + r * yStride + x, half.row[1], half.row[2], dst + r * dstStride + 2 * x, count);
    });
  }
}

void yuyv422_rows_to_yuv420p(const uint8_t *src, uint8_t *yOut, uint8_t *uOut, uint8_t *vOut, long width, long height,
                             long luma_stride, long chroma_stride, long srcStride) {
  for (long r = 0; r < height; ++r) {
    const long chroma = r / 2 * chroma_stride;
    // Chroma comes from the even rows alone, and that of the odd rows is dropped without
    // averaging. An odd last column is not written: width 5 yields four lumas and two samples of
    // each chroma.
    if (r % 2 == 0) {
      unpackYuyv(src + r * srcStride, yOut + r * luma_stride, uOut + chroma, vOut + chroma, width / 2);
    } else {
      takeEven(src + r * srcStride, yOut + r * luma_stride, width / 2 * 2);
    }
  }
}

void bgr24_rows_to_yuv420p(const uint8_t *src, uint8_t *yOut, uint8_t *uOut, uint8_t *vOut, long width, long height,
                           long luma_stride, long chroma_stride, long srcStride) {
  static constexpr IntegerMatrix kMatrix{{66, 129, 25}, {-37, -73, 112}, {112, -93, -17}, 16, false};
  for (long r = 0; r < height; ++r) {
    forEachStrip(width, [&](int x, int count) {
      Strip rgb, left;
      unpack<Bgr>(src + r * srcStride + x * Bgr::kBytes, rgb, count);
      lumaRow<kMatrix>(rgb.channels(), yOut + r * luma_stride + x, count);
      // Without chroma pointers only luma is written, which lets a caller pass single rows and
      // decide itself which of them give chroma. The return ends this strip, not the function.
      if (r % 2 == 1 || !uOut || !vOut) return;
      // A strip has to start at an even column for x / 2 to fit. Rounding up gives an odd last
      // column its own sample: width 5 has three.
      const long chroma = r / 2 * chroma_stride + x / 2, blocks = (count + 1) / 2;
      // Chroma is computed from the left pixel of each pair on the even row, not from a mean of
      // the block.
      for (int c = 0; c < 3; ++c) takeEven(rgb.row[c], left.row[c], blocks);
      chromaRow<kMatrix, 1, 1>(left.channels(), left.channels(), uOut + chroma, vOut + chroma, blocks);
    });
  }
}

void plane_upscale_2x(const uint8_t *src, uint8_t *dst, long srcWidth, long srcHeight, long srcStride, long dstStride) {
  upscalePlane(src, srcWidth, srcHeight, srcStride, dst, 2 * srcWidth, 2 * srcHeight, dstStride);
}

void upscalePlane(const uint8_t *src, long srcWidth, long srcHeight, long srcStride, uint8_t *dst, long dstWidth,
                  long dstHeight, long dstStride) {
  // An empty source would give the clamp below an upper bound under its lower one, and upscaleRow
  // writes its first sample unconditionally.
  if (std::min({srcWidth, srcHeight, dstWidth}) < 1) return;
  const auto source = [=](long r) { return src + std::clamp(r, 0L, srcHeight - 1) * srcStride; };
  for (long r = 0; r < dstHeight; ++r) {
    // Even rows lean on the source row above and odd ones on the row below: row 2 mixes rows 1 and
    // 0, row 3 mixes rows 1 and 2. At the edges the clamp makes both rows the same.
    upscaleRow(source(r / 2), source(r / 2 + (r % 2 ? 1 : -1)), srcWidth, dst + r * dstStride, dstWidth);
  }
}

// The width counts the samples of one source plane, so a destination row takes 2 * width bytes.
void interleave_byte_planes(const uint8_t *src1, const uint8_t *src2, uint8_t *dst, long width, long height,
                            long src1Stride, long src2Stride, long dstStride) {
  for (long r = 0; r < height; ++r)
    interleave(src1 + r * src1Stride, src2 + r * src2Stride, dst + r * dstStride, width);
}

void repeat_chroma_planes_2x(const uint8_t *src1, const uint8_t *src2, uint8_t *dst1, uint8_t *dst2, long width,
                             long height, long srcStride1, long srcStride2, long dstStride1, long dstStride2) {
  // Width and height are twice the samples read per row and twice the rows written: 8 by 8 writes
  // four rows of 8 bytes, taken from source rows 0, 0, 1 and 1.
  for (long r = 0; r < height / 2; ++r) {
    repeatSamples(src1 + r / 2 * srcStride1, dst1 + r * dstStride1, width / 2);
    repeatSamples(src2 + r / 2 * srcStride2, dst2 + r * dstStride2, width / 2);
  }
}

}  // namespace yra::scaler
