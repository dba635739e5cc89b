// Coordinates in pixels and on the grid, which runs from 0 to 1024 on both axes of any picture.
#pragma once

#include "sdk/include/zqyra_kmt.h"

namespace yra::opu {

struct Extent {
  uint32_t width, height;
};

constexpr Extent kGrid{ZQYRA_KMT_GRID, ZQYRA_KMT_GRID};

inline Extent extentOf(const zqvis_pic_v2_tag &picture) {
  return {picture.image_info.width, picture.image_info.height};
}

// From one extent to the other, in either direction. Half the divisor is added and the quotient cut toward zero; an
// extent of 0 gives 0.
void ZQYRA_OPU_PointAbsToRel(zqyra_point_tag &point, Extent from, Extent to);
void ZQYRA_OPU_PointAbsToRelWide(zqyra_kmt_wide_point_t &point, Extent from, Extent to);
// The same for a rectangle, which is first adjusted to the extent that it comes from.
void ZQYRA_OPU_RectScale(zqyra_rect_tag &rect, Extent from, Extent to);

// Moves the corners into the extent and at least one step apart. -2 for an extent of 0.
int ZQYRA_OPU_AdjustRect(zqyra_rect_tag &rect, Extent extent);

// These take counts that are within their records' room, as copyRegions leaves them.
void scalePolygon(zqyra_kmt_polygon_t &polygon, Extent from, Extent to);
void ZQYRA_OPU_PolygonAbsToRel(zqyra_kmt_region_list_t &list, Extent picture);
void ZQYRA_OPU_PolygonRelToAbs(zqyra_kmt_region_list_t &list, Extent picture);

// Copies what is in use and cuts the counts to the room. A null list is an empty one.
void copyRegions(zqyra_kmt_region_list_t &to, const zqyra_kmt_region_list_t *from);

}  // namespace yra::opu
