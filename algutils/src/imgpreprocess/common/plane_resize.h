// The resize of planes, for the sources of this library.
#pragma once

#include <cstddef>
#include <cstdint>

namespace yra {

// Sizes in pixels, strides in bytes.
template <class Sample>
struct PlaneResize {
  const Sample *src;
  size_t srcWidth, srcHeight, srcStride;
  Sample *dst;
  size_t dstWidth, dstHeight, dstStride;
};

// Sizes of at least 2 and 1 to 4 channels; false when there is no work memory.
bool resizeBilinear(const PlaneResize<uint8_t> &plane, size_t channels);
bool resizeBilinearYuyv(const PlaneResize<uint8_t> &plane);
bool resizeArea(const PlaneResize<uint8_t> &plane, size_t channels);

}  // namespace yra
