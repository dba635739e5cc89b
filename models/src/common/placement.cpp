/*
 * Computes where a picture or its region of interest lands on a grid, and maps points there and
 * cells back.
 */
#include "models/src/common/placement.h"

#include "algutils/include/letterbox.h"
#include "algutils/include/numbers.h"

// Scales the distance from the centre and truncates it: from 1280 by 720 to 640 by 640 the scale
// is 0.5, so y = 0 becomes -180 + 320 = 140.
KEPO_Point_t letterbox_point_map(int32_t x, int32_t y, int32_t src_w, int32_t src_h, int32_t dst_w, int32_t dst_h) {
  const double scale = std::min(static_cast<double>(dst_w) / src_w, static_cast<double>(dst_h) / src_h);
  const auto map = [=](double value, int32_t from, int32_t to) {
    return yra::saturate<int32_t>(std::trunc((value - from / 2) * scale) + to / 2);
  };
  return {map(x, src_w, dst_w), map(y, src_h, dst_h)};
}

namespace yra::models {

int16_t AxisPlacement::pixelOf(int32_t cell) const {
  const float cellsPerPixel = static_cast<float>(cells) / static_cast<float>(pixels);
  const auto pixel = saturate<int32_t>((cell - firstCell) / cellsPerPixel + firstPixel);
  // With pixels 10 to 109 on cells 0 to 49, cell 50 gives 110, which is clamped to 109.
  return saturate<int16_t>(std::clamp(pixel, firstPixel, firstPixel + pixels - 1));
}

Placement::Placement(const KEPO_Rect_t &region, uint32_t scaleMode, int32_t gridWidth, int32_t gridHeight) {
  const int32_t width = region.lr.x - region.ul.x + 1, height = region.lr.y - region.ul.y + 1;
  const Letterbox box = letterbox(scaleMode, false, width, height, gridWidth, gridHeight);
  const auto place = [](int32_t firstPixel, int32_t pixels, int32_t firstCell, int32_t cells, int32_t grid) {
    cells = std::min(std::max(cells, 2), grid);
    // A box widened to two cells could stick out, so its start moves back: one cell at 159 of 160
    // becomes two from 158.
    return AxisPlacement{firstPixel, pixels, std::min(firstCell, grid - cells), cells};
  };
  x = place(region.ul.x, width, box.x, box.width, gridWidth);
  y = place(region.ul.y, height, box.y, box.height, gridHeight);
}

}  // namespace yra::models
