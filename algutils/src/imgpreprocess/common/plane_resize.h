// The resize of planes, for the sources of this library.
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

// Takes work memory, which stays with the thread; false when there is none. A row of YUYV has 2 channels.
bool reserveBilinear(const PlaneResize<uint8_t> &plane, size_t channels);
bool reserveArea(const PlaneResize<uint8_t> &plane, size_t channels);

// For planes that the thread has reserved for, with sizes of at least 2 and 1 to 4 channels.
void resizeBilinear(const PlaneResize<uint8_t> &plane, size_t channels);
void resizeBilinearYuyv(const PlaneResize<uint8_t> &plane);
void resizeArea(const PlaneResize<uint8_t> &plane, size_t channels);

}  // namespace yra
