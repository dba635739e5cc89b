// Samples between the limited range of video (luma 16 to 235, chroma 16 to 240) and the full range of JPEG.
#pragma once

#include "algutils/src/algutils/common/pixels/integer_yuv.h"
#include "algutils/src/algutils/common/scale_convert/ScaleConvert.h"

namespace yra::scale_convert {

inline uint8_t yuv_luma_to_limited(uint8_t y) {
  return (14071 * y + 270336) >> 14;
}
inline uint8_t yuv_luma_to_full(uint8_t y) {
  return (19077 * std::clamp<uint8_t>(y, 16, 235) - 297040) >> 14;
}

// Of the sum of 1, 2 or 4 samples, so that their mean is rounded only once.
inline uint8_t yuv_chroma_sum_to_limited(int16_t sum, int n) {
  return (1799 * sum + 33792 * n) >> (11 + n / 2);
}
inline uint8_t yuv_chroma_sum_to_full(int16_t sum, int n) {
  return (4663 * std::clamp<int16_t>(sum, 16 * n, 240 * n) - 72560 * n) >> (12 + n / 2);
}

template <int kMode>
[[gnu::noinline]] void mapLuma(uint8_t *dst, const uint8_t *src, int32_t count) {
  if constexpr (kMode == SCALE_CONVERT_CSC_DEFAULT) {
    if (count > 0 && dst != src) memmove(dst, src, count);
  } else {
    constexpr auto map = kMode == SCALE_CONVERT_CSC_FROM_JPEG ? yuv_luma_to_limited : yuv_luma_to_full;
#pragma GCC ivdep
    for (ptrdiff_t i = 0; i < count; ++i) dst[i] = map(src[i]);
  }
}

// One sample for each block of kCols x kRows.
template <int kMode, int kCols, int kRows>
[[gnu::noinline]] void mapChroma(uint8_t *dst, const uint8_t *upper, const uint8_t *lower, ptrdiff_t count) {
  constexpr int n = kCols * kRows;
#pragma GCC ivdep
  for (ptrdiff_t i = 0; i < count; ++i) {
    const int16_t sum = pixels::blockSum<kCols, kRows>(upper, lower, i);
    if constexpr (kMode == SCALE_CONVERT_CSC_DEFAULT && kCols == 1 && kRows == 2) {
      dst[i] = (upper[i] + lower[i] + 1) >> 1;  // in this form it is one instruction
    } else if constexpr (kMode == SCALE_CONVERT_CSC_DEFAULT) {
      dst[i] = static_cast<uint16_t>(sum + n / 2) / n;
    } else {
      dst[i] =
          kMode == SCALE_CONVERT_CSC_FROM_JPEG ? yuv_chroma_sum_to_limited(sum, n) : yuv_chroma_sum_to_full(sum, n);
    }
  }
}

}  // namespace yra::scale_convert
