// Rectangles, polygons, class tables and lists of detections, as the model classes share them. Nothing here has state.
#pragma once

#include "models/include/model_inputs.h"
#include "models/include/model_outputs.h"

// What the intersection of two rectangles is divided by.
enum drov_overlap_mode_e : uint32_t {
  DROV_OVERLAP_UNION = 0,  // IoU
  DROV_OVERLAP_FIRST = 1,
  DROV_OVERLAP_SECOND = 2,
  DROV_OVERLAP_SMALLER = 3,
  DROV_OVERLAP_LARGER = 4,
  DROV_OVERLAP_CONTAINED = 5,  // by the first, if the second lies in it; else the ratio is 0
};

// An object of the second type matches when its overlap with one of the first type is above the threshold.
struct drov_merge_info_t {
  uint32_t type1;
  uint32_t type2;
  uint32_t mode;  // drov_overlap_mode_e
  float thresh;
};

extern "C" {

// ---- Rectangles. Results stay in a picture of this width and height, and may take the place of their source.

// Between the corners, so that a single row or column has none. DROV_REFUSED when they are the wrong way round.
int32_t utils_zqyra_rect_area(const zqyra_rect_tag *rect);
// Adds these fractions of the size on each side. -1 when the result has no area.
int expand_rect(const zqyra_rect_tag *src, zqyra_rect_tag *dst, int32_t width, int32_t height, float ex, float ey);
// Mode 0 copies, 1 scales about the centre.
int utils_pad_rect(int32_t mode, const zqyra_rect_tag *src, zqyra_rect_tag *dst, int32_t width, int32_t height,
                   float sx, float sy);
float rect_overlap_ratio(const zqyra_rect_tag *a, const zqyra_rect_tag *b, uint32_t mode);

// ---- Detections

// Sets the flags of the objects that match, and leaves the others.
int utils_merge_object_match_flag(const zqyra_od_output_v2_t *output, const drov_merge_info_t *info, int32_t *flags);
// Removes the objects that match.
int person_motor_merge(zqyra_od_output_v2_t *output, const drov_merge_info_t *info);
// All but the last 36 bytes.
int drov_utils_copy_obj_info_v2(zqyra_od_obj_info_v2_t *dst, const zqyra_od_obj_info_v2_t *src);

// ---- Classes

// Copies dims[1] * dims[2] rows of dims[3] scores, which lie `stride` floats apart, without gaps. Answers the place of
// the first highest one there; -1 for null.
int32_t utils_get_max_cls_with_stride(const float *scores, const uint32_t dims[4], float *out, uint32_t stride);
int utils_map_alg_classes_to_index(int32_t class_code, int32_t enum_type, int32_t *index);
// The first class whose object type is the application's type; -1 when none is.
int32_t utils_find_class_index_by_obj_pub_type(uint32_t pub_type, const int32_t *bold_types, int32_t class_num);

// ---- Polygons. axis_type is a zqyra_axis_coordinate_e from 1 to 3, of the sources and of the result.

// 1 inside, by the even-odd rule; 0 outside.
int utils_pt_in_polygon(const zqyra_alg_polygon_t *polygon, float x, float y);
// The rotated rectangle of least area around the polygon, from its lowest corner on, clipped to the picture.
int utils_polygon2rectrotated(const zqyra_alg_polygon_t *polygon, zqyra_alg_polygon_t *rect_rotated, uint32_t axis_type,
                              int32_t width, int32_t height);
// The convex hull of both. -1 when it has fewer than 3 points, or more than a polygon holds.
int utils_combine2polygon(const zqyra_alg_polygon_t *polygon1, const zqyra_alg_polygon_t *polygon2,
                          zqyra_alg_polygon_t *polygon_combined, uint32_t axis_type, int32_t width, int32_t height);

}  // extern "C"

namespace yra::models {

// Callers give places on a grid of so many steps across and down, whatever the picture's size.
constexpr int32_t kGrid = 1024, kFineGrid = 8192;

// Fractions are dropped; a size of 0 gives 0.
zqyra_rect_tag fromGrid(const zqyra_rect_tag &rect, int32_t width, int32_t height, int32_t grid = kGrid);
zqyra_rect_tag toGrid(const zqyra_rect_tag &rect, int32_t width, int32_t height);

}  // namespace yra::models
