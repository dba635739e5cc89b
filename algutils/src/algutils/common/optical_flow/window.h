// The window around a tracked point, in fixed point: weights have 14 fraction bits, intensities 5, derivatives none.
#pragma once

#include <cstdint>

#include "algutils/include/kepo_access.h"

namespace yra::flow {

struct Size {
  int x, y;
};

// Where a window lies: the pixel before its first sample, and the bilinear weights of that pixel, of the one to its
// right, and of the two below them.
struct Placement {
  int x, y;
  int16_t weights[4];
};

constexpr int kIntensityShift = 9, kDerivativeShift = 14;

// Sums over a window of Ix Ix, Ix Iy and Iy Iy.
struct Gradients {
  float xx, xy, yy;
};

// Sums over a window of (J - I) Ix and (J - I) Iy, with J from the next picture.
struct Mismatch {
  float x, y;
};

// The samples of the previous picture, taken once for a point and level. The memory is the caller's.
struct Window {
  // Takes the samples. The placement lies inside the planes.
  Gradients sample(const ImagePlane &image, const ImagePlane &derivatives, const Placement &at);
  Mismatch compare(const ImagePlane &next, const Placement &at) const;

  // Calls visit(column, J - I, Ix, Iy) for the samples, row by row.
  template <class Visit>
  void forEachDifference(const ImagePlane &next, const Placement &at, const Visit &visit) const;

  Size size;
  int64_t stride;  // samples from row to row
  int16_t *intensity, *dx, *dy;
};

// Of the sample at `top`, the one kNext behind it, and the two at `bottom`.
template <int kShift, int kNext = 1, class T>
int blend(const Placement &at, const T *top, const T *bottom) {
  const int16_t *const w = at.weights;
  return (w[0] * top[0] + w[1] * top[kNext] + w[2] * bottom[0] + w[3] * bottom[kNext] + (1 << (kShift - 1))) >> kShift;
}

template <class Visit>
void Window::forEachDifference(const ImagePlane &next, const Placement &at, const Visit &visit) const {
  for (int y = 0; y < size.y; ++y) {
    const uint8_t *const top = next.row(at.y + y) + at.x, *const bottom = top + next.step;
    for (int64_t x = 0, i = y * stride; x < size.x; ++x, ++i) {
      visit(x, blend<kIntensityShift>(at, top + x, bottom + x) - intensity[i], dx[i], dy[i]);
    }
  }
}

}  // namespace yra::flow
