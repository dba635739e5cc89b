// The planes of a picture, with steps in bytes.
#pragma once

#include <cstddef>
#include <cstdint>

#include "algutils/include/scaler/formats.h"

namespace yra::scaler {

template <class Byte>
struct Planes {
  Byte *data[3] = {};
  ptrdiff_t step[3] = {};

  Byte *at(int plane, ptrdiff_t row, ptrdiff_t byte = 0) const { return data[plane] + row * step[plane] + byte; }
};

struct Conversion {
  Planes<const uint8_t> src;
  Planes<uint8_t> dst;
  int32_t width, height;
};

// Whether the first planes of a picture record are there, with strides that hold a row and, as bytes, fit 32 bits.
template <class Picture>
bool holdsRows(const Picture &picture, const FormatDesc &format, int planes, int32_t width) {
  for (int p = 0; p < planes; ++p) {
    const int64_t step = int64_t{picture.stride[p]} * format.strideUnit();
    if (!picture.plane[p] || step < format.rowBytes(p, width) || step > INT32_MAX) return false;
  }
  return true;
}

}  // namespace yra::scaler
