// Rows and planes between layouts, as the scaler's same-size paths take them. Sources and destinations do not overlap;
// sizes are in pixels of luma and strides in bytes, unless told otherwise.
#pragma once

#include <array>
#include <cstdint>

namespace yra::scaler {

// Between packed RGB of 15, 16, 24 and 32 bits. The first field of a pixel is its first byte or its lowest bits, and
// stays the first unless the converter swaps it with the last. Widened fields end in zeros, and a new fourth byte is 0.
struct RepackRow {
  const char *name;
  int32_t srcBits, dstBits;
  bool swapped;
  void (*convert)(const uint8_t *src, uint8_t *dst, long src_bytes);
};

extern const std::array<RepackRow, 28> kRepackRows;

// Null where there is none.
const RepackRow *findRepack(int32_t srcBits, int32_t dstBits, bool swapped);

// Pixels of 3, 3 and 2 bits.
void repack_8_to_8_swapped(const uint8_t *src, uint8_t *dst, long src_bytes);

// A palette has 256 entries: of 4 bytes, or of 2 for the 16-bit forms. The 32-bit form leaves the fourth bytes alone.
void palette_to_32_swapped(const uint8_t *indices, uint8_t *dst, long count, const uint8_t *palette);
void palette_to_24_swapped(const uint8_t *indices, uint8_t *dst, long count, const uint8_t *palette);
void palette_to_24(const uint8_t *indices, uint8_t *dst, long count, const uint8_t *palette);
void palette_to_16(const uint8_t *indices, uint8_t *dst, long count, const uint8_t *palette);
void palette_to_16_bswap(const uint8_t *indices, uint8_t *dst, long count, const uint8_t *palette);
inline constexpr auto palette_to_15 = palette_to_16, palette_to_15_bswap = palette_to_16_bswap;

// An odd row ends with half a pair: its last Y, and U.
void yuv420p_rows_to_yuyv422(const uint8_t *y, const uint8_t *u, const uint8_t *v, uint8_t *dst, long width,
                             long height, long luma_stride, long chroma_stride, long dstStride);
void yuv420p_rows_to_uyvy422(const uint8_t *y, const uint8_t *u, const uint8_t *v, uint8_t *dst, long width,
                             long height, long luma_stride, long chroma_stride, long dstStride);
void yuv422p_rows_to_yuyv422(const uint8_t *y, const uint8_t *u, const uint8_t *v, uint8_t *dst, long width,
                             long height, long luma_stride, long chroma_stride, long dstStride);
void yuv410p_rows_to_yuyv422(const uint8_t *y, const uint8_t *u, const uint8_t *v, uint8_t *dst, long width,
                             long height, long yStride, long uStride, long vStride, long dstStride);

// The upper row of two gives their chroma.
void yuyv422_rows_to_yuv420p(const uint8_t *src, uint8_t *yOut, uint8_t *uOut, uint8_t *vOut, long width, long height,
                             long luma_stride, long chroma_stride, long srcStride);
// The upper left pixel of a block gives its chroma. An odd last row or column is converted too. Null planes of
// chroma are left out.
void bgr24_rows_to_yuv420p(const uint8_t *src, uint8_t *yOut, uint8_t *uOut, uint8_t *vOut, long width, long height,
                           long luma_stride, long chroma_stride, long srcStride);

// Twice the size in both directions: each sample is 3 parts the nearest one and 1 part its diagonal neighbour.
void plane_upscale_2x(const uint8_t *src, uint8_t *dst, long srcWidth, long srcHeight, long srcStride, long dstStride);
// The same, cut to a size of at most twice the source's.
void upscalePlane(const uint8_t *src, long srcWidth, long srcHeight, long srcStride, uint8_t *dst, long dstWidth,
                  long dstHeight, long dstStride);

// The width counts pairs.
void interleave_byte_planes(const uint8_t *src1, const uint8_t *src2, uint8_t *dst, long width, long height,
                            long src1Stride, long src2Stride, long dstStride);
// Writes height / 2 rows; each has the first width / 2 samples of a source row twice, and each source row serves two.
void repeat_chroma_planes_2x(const uint8_t *src1, const uint8_t *src2, uint8_t *dst1, uint8_t *dst2, long width,
                             long height, long srcStride1, long srcStride2, long dstStride1, long dstStride2);

}  // namespace yra::scaler
