// Whether a detected box lies in the regions that the application has set. Counts beyond a record's room are cut to it.
#pragma once

#include <cstdint>

#include "sdk/pipeline/detection/frame_config.h"

extern "C" {

// 1 inside, by the even-odd rule; else 0.
int ZQYRA_SDK_PtInPolygon(const zqyra_kmt_polygon_t *polygon, const zqyra_point_tag *point);
// 0 when the box's centre lies in a detect region, if there is any, and in no mask region; else 1.
int ZQYRA_SDK_CheckRectInRegion(const zqyra_kmt_region_filter_t *entry, const zqyra_rect_tag *rect);
// The same verdict, of the last entry that is for this type of the detector's or for all types; 0 without one.
int ZQYRA_SDK_RegionFilterByType(const zqyra_sdk_region_table_s *table, const zqyra_rect_tag *rect, uint32_t type);

}  // extern "C"

namespace yra::pipeline {

// The number under which results and filters know a detector's object type; 0 when there is none. Types above 65535 are
// the same on both sides.
uint32_t resultObjectType(uint32_t detectorType);

}  // namespace yra::pipeline
