// The bilinear resize of one plane, for callers that must know before their first write whether it will succeed:
// ResizeBilinear_c and ResizeBilinear_16u_c answer nothing, but cannot fail for a plane that the thread has reserved
// for, with sides of at least 2 and 1 to 4 channels.
#pragma once

#include <cstddef>
#include <cstdint>

namespace yra {

// Sizes in pixels, strides in samples.
template <class Sample>
struct PlaneResize {
  const Sample *src;
  size_t srcWidth, srcHeight, srcStride;
  Sample *dst;
  size_t dstWidth, dstHeight, dstStride;
};

// Takes work memory, which stays with the thread; false when there is none. It depends on the destination's size and
// the channels alone, and serves 16-bit planes too. A row of YUYV has 2 channels.
bool reserveBilinear(const PlaneResize<uint8_t> &plane, size_t channels);

}  // namespace yra
