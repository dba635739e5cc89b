// Where a picture lies on a grid that covers the network's input: that input itself, or the mask prototypes.
#pragma once

#include <algorithm>

#include "algutils/include/kepo_types.h"

// A point of a picture, in another one into which that was scaled with its shape and centred.
extern "C" KEPO_Point_t letterbox_point_map(int32_t x, int32_t y, int32_t src_w, int32_t src_h, int32_t dst_w,
                                            int32_t dst_h);

namespace yra::models {

// Across or down: these pixels of the picture, its region of interest, were scaled onto these cells.
struct AxisPlacement {
  int32_t firstPixel, pixels;
  int32_t firstCell, cells;

  // From the first cell to behind the last.
  int32_t cellOf(int32_t pixel) const {
    return firstCell + static_cast<int32_t>(int64_t{std::clamp(pixel - firstPixel, 0, pixels)} * cells / pixels);
  }
  // Within the region.
  int16_t pixelOf(int32_t cell) const;
};

struct Placement {
  // scaleMode: the pre-processing node's. However flat the region is, it gets two cells each way if the grid has them.
  Placement(const KEPO_Rect_t &region, uint32_t scaleMode, int32_t gridWidth, int32_t gridHeight);
  Placement() = default;

  AxisPlacement x{}, y{};
};

}  // namespace yra::models
