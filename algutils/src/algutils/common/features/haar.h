// Box filters on an integral image.
#pragma once

#include <array>
#include <cstdint>

#include "algutils/include/numbers.h"

namespace yra::features {

// On a square base grid; x2 and y2 lie behind the box.
struct HaarBox {
  int x1, y1, x2, y2;
  int weight;
};

// The corners as offsets into an integral image, and the weight of one pixel.
struct ScaledBox {
  int64_t p0, p1, p2, p3;
  float weight;
};

// Where a line of the base grid lies in a filter of another size.
inline int scaleLine(int line, int baseSize, int size) {
  return roundTo<int32_t>(static_cast<float>(size) / static_cast<float>(baseSize) * static_cast<float>(line));
}

// The pitch is the integral image's, in elements.
template <size_t kCount>
std::array<ScaledBox, kCount> scaleHaarPattern(const HaarBox (&boxes)[kCount], int baseSize, int size, int64_t pitch) {
  std::array<ScaledBox, kCount> scaled;
  for (size_t i = 0; i < kCount; ++i) {
    const int x1 = scaleLine(boxes[i].x1, baseSize, size), y1 = scaleLine(boxes[i].y1, baseSize, size);
    const int x2 = scaleLine(boxes[i].x2, baseSize, size), y2 = scaleLine(boxes[i].y2, baseSize, size);
    const float area = static_cast<float>(x2 - x1) * static_cast<float>(y2 - y1);
    scaled[i] = {y1 * pitch + x1, y2 * pitch + x1, y1 * pitch + x2, y2 * pitch + x2, boxes[i].weight / area};
  }
  return scaled;
}

// The sums of a large picture wrap around; the differences are right all the same.
template <size_t kCount>
float boxResponse(const std::array<ScaledBox, kCount> &boxes, const uint32_t *origin) {
  double response = 0;
  for (const ScaledBox &box : boxes) {
    const auto sum = static_cast<int32_t>(origin[box.p0] + origin[box.p3] - origin[box.p1] - origin[box.p2]);
    response += static_cast<float>(sum) * box.weight;
  }
  return static_cast<float>(response);
}

}  // namespace yra::features
