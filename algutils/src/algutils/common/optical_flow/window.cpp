#include "algutils/src/algutils/common/optical_flow/window.h"

namespace yra::flow {

Gradients Window::sample(const ImagePlane &image, const ImagePlane &derivatives, const Placement &placement) {
  const Placement at = placement;  // a copy, which no store of a sample can change
  Gradients sums{};
  for (int y = 0; y < size.y; ++y) {
    const uint8_t *const top = image.row(at.y + y) + at.x, *const bottom = top + image.step;
    const int16_t *const topPairs = derivatives.row<int16_t>(at.y + y) + 2 * at.x;
    const int16_t *const bottomPairs = derivatives.row<int16_t>(at.y + y + 1) + 2 * at.x;
    for (int64_t x = 0, i = y * stride; x < size.x; ++x, ++i) {
      const int ix = blend<kDerivativeShift, 2>(at, topPairs + 2 * x, bottomPairs + 2 * x);
      const int iy = blend<kDerivativeShift, 2>(at, topPairs + 2 * x + 1, bottomPairs + 2 * x + 1);
      intensity[i] = blend<kIntensityShift>(at, top + x, bottom + x);
      dx[i] = ix;
      dy[i] = iy;
      sums.xx += static_cast<float>(ix * ix);
      sums.xy += static_cast<float>(ix * iy);
      sums.yy += static_cast<float>(iy * iy);
    }
  }
  return sums;
}

Mismatch Window::compare(const ImagePlane &next, const Placement &at) const {
  Mismatch sums{};
  forEachDifference(next, at, [&](int, int difference, int ix, int iy) {
    sums.x += static_cast<float>(difference * ix);
    sums.y += static_cast<float>(difference * iy);
  });
  return sums;
}

}  // namespace yra::flow
