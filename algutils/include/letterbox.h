// Where a picture goes in another one when it keeps its shape, once for the whole library.
#pragma once

#include <cstdint>

namespace yra {

struct Letterbox {
  int32_t x, y;
  int32_t width, height;
};

// mode, an is_fixed_scale: 0 stretches; 1 centres; 2 centres across and puts at the bottom; others put at the top left.
// even: for colour spaces whose pixels share chroma. Sizes are positive.
inline Letterbox letterbox(uint32_t mode, bool even, int32_t srcWidth, int32_t srcHeight, int32_t dstWidth,
                           int32_t dstHeight) {
  const int32_t mask = even ? ~1 : ~0;
  const int64_t byHeight = int64_t{dstHeight} * srcWidth, byWidth = int64_t{dstWidth} * srcHeight;
  if (mode == 0 || byHeight == byWidth) return {0, 0, dstWidth, dstHeight};
  if (byHeight < byWidth) {
    const int32_t width = static_cast<int32_t>(byHeight / srcHeight) & mask;
    return {mode <= 2 ? ((dstWidth - width) / 2) & mask : 0, 0, width, dstHeight};
  }
  const int32_t height = static_cast<int32_t>(byWidth / srcWidth) & mask, free = dstHeight - height;
  return {0, mode == 1 ? (free / 2) & mask : mode == 2 ? free : 0, dstWidth, height};
}

}  // namespace yra
