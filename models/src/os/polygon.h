// Outlines as polygons of whole numbers: simplification, the test for crossings, and their repair.
#pragma once

#include <optional>
#include <vector>

#include "algutils/include/kepo_types.h"
#include "models/include/zqyra_od_records.h"

namespace yra::models {

using Polygon = zqyra_alg_polygon_t;

// Simplifies the line through the points, of which there is at least one, and keeps its two ends. The result has the
// indices of the points that stay; `pending` is work memory.
void douglas_peucker(const KEPO_Point_t *points, int32_t count, double epsilon, std::vector<int32_t> &kept,
                     std::vector<int32_t> &pending);

double polygon_abs_area(const Polygon &polygon);
// Where the segments ab and cd meet, their ends included; parallel ones never do.
std::optional<zqyra_point_tag> segments_intersect(zqyra_point_tag a, zqyra_point_tag b, zqyra_point_tag c,
                                                  zqyra_point_tag d);
bool polygon_is_simple(const Polygon &polygon);
Polygon convex_hull_clamped(Polygon polygon, int32_t width, int32_t height);

// The outline with its crossings cut off; its convex hull if that leaves no proper polygon.
Polygon repairOutline(const Polygon &outline, int32_t width, int32_t height);

}  // namespace yra::models
