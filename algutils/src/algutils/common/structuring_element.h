// The window of a dilation or an erosion.
#pragma once

#include <algorithm>

#include "algutils/include/records/filter.h"

namespace yra {

struct StructuringElement {
  static constexpr int kMaxSide = 15;

  explicit StructuringElement(const zqyra_alg_utils_dilate_erode_param_tag &ctrl)
      : width(ctrl.kernel_x),
        height(ctrl.kernel_y),
        anchorX(ctrl.point_x < 0 ? width / 2 : ctrl.point_x),
        anchorY(ctrl.point_y < 0 ? height / 2 : ctrl.point_y),
        mask(ctrl.templates) {}

  // The other members may be asked only of a valid one.
  bool isValid() const { return anchorX < width && anchorY < height && fits(width) && fits(height); }
  bool contains(int row, int col) const { return !mask || admits(mask[row * width + col]); }
  bool isRectangle() const { return !mask || std::all_of(mask, mask + width * height, admits); }

  int width, height;
  int anchorX, anchorY;
  const uint8_t *mask;

 private:
  static bool fits(int side) { return side >= 1 && side <= kMaxSide; }
  static bool admits(uint8_t byte) { return byte == 1 || byte == 255; }
};

}  // namespace yra
