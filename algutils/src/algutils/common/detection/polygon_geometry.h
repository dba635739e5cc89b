// Overlaps of polygons and of rotated boxes. Degenerate and non-finite shapes overlap nothing.
#pragma once

#include "algutils/include/records/common.h"

namespace yra {

// The upright box around a shape.
struct Bounds {
  float left, right, top, bottom;

  // Shapes that only touch do not meet.
  bool meet(const Bounds &other) const {
    return (left < other.right) & (right > other.left) & (top < other.bottom) & (bottom > other.top);
  }
};

Bounds boundsOf(const zqyra_alg_utils_point2f_tag *points, int count);

}  // namespace yra

// Intersection over union of two polygons of three or four points, in either order of going round.
float polygon_iou(const zqyra_alg_utils_point2f_tag *a, const zqyra_alg_utils_point2f_tag *b, int na, int nb);

// A rotated box is five numbers: x and y of its centre, width, height, and the angle of its width in degrees, of which
// the fraction is dropped.
float rotated_box_iou(const float box1[5], const float box2[5]);
// Its bounds, in their order.
void rotated_box_bounds(const float box[5], float out[4]);
