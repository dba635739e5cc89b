// Regions of interest, between the grids that callers use and pixels.
#define ALG_LOG_TAG "drov_od"
#include <algorithm>

#include "models/src/common/base_conver.h"
#include "models/src/common/geometry.h"
#include "models/src/common/log.h"

using yra::models::fromGrid;
using yra::models::kGrid;
using yra::models::toGrid;

namespace {

constexpr uint32_t kAllChannels = 0xFFFFFFFF;

bool isOnGrid(int16_t value) {
  return value >= 0 && value < kGrid;
}

int checkOnGrid(const zqyra_rect_tag &rect) {
  DROV_REQUIRE(isOnGrid(rect.ul.x), "axis_type is default, but ulx not in [0, 1024]");
  DROV_REQUIRE(isOnGrid(rect.ul.y), "axis_type is default, but uly not in [0, 1024]");
  DROV_REQUIRE(isOnGrid(rect.lr.x), "axis_type is default, but lrx not in [0, 1024]");
  DROV_REQUIRE(isOnGrid(rect.lr.y), "axis_type is default, but lry not in [0, 1024]");
  return 0;
}

int answerRect(const zqyra_rect_tag &rect, zqyra_rect_tag &out) {
  out = rect;
  DROV_LOG_INFO("rect[(%d, %d),(%d,%d)]\n", out.ul.x, out.ul.y, out.lr.x, out.lr.y);
  return 0;
}

}  // namespace

int base_conver_rect_check(const zqyra_rect_tag *rect, int32_t width, int32_t height) {
  if (!rect) return 0;
  const auto &[ul, lr] = *rect;
  return 0 <= ul.x && ul.x < lr.x && lr.x < width && 0 <= ul.y && ul.y < lr.y && lr.y < height;
}

int base_conver_debug_roi(const drov_debug_roi_t *roi, int32_t width, int32_t height, zqyra_rect_tag *rect,
                          int32_t *roi_nr) {
  DROV_REQUIRE(roi != NULL && rect != NULL && roi_nr != NULL, "base_conver_debug_roi argument is null");
  *roi_nr = 0;
  if (roi->mode == DROV_DEBUG_ROI_GRID || roi->mode == DROV_DEBUG_ROI_PIXELS) {
    *rect = roi->mode == DROV_DEBUG_ROI_GRID ? fromGrid(roi->rect, width, height) : roi->rect;
    *roi_nr = base_conver_rect_check(rect, width, height);
  }
  DROV_LOG_INFO("mode(%d), enable(%d), rect[(%d, %d),(%d,%d)]\n", roi->mode, *roi_nr, rect->ul.x, rect->ul.y,
                rect->lr.x, rect->lr.y);
  return 0;
}

int resert_roi_rect(const zqyra_alg_roi_list_t *list, int32_t width, int32_t height, uint32_t channel,
                    zqyra_rect_tag *rect, int32_t *enable) {
  DROV_REQUIRE(list != NULL && rect != NULL && enable != NULL, "resert_roi_rect argument is null");
  *enable = 0;
  const zqyra_alg_roi_t *const end = list->rois + (list->rois ? std::max(list->num, 0) : 0);
  const zqyra_alg_roi_t *const roi = std::find_if(
      list->rois, end, [=](const zqyra_alg_roi_t &r) { return r.channel == channel || r.channel == kAllChannels; });
  if (roi == end) return 0;
  DROV_REQUIRE(roi->rect != NULL, "resert_roi_rect rect is null");
  if (roi->axis_type > ZQYRA_AXIS_COORDINATE_NORM_NO) {
    DROV_FAIL(0, "[resert_roi_rect] axis_type:%d unsupported!, please check it\n", roi->axis_type);
  }
  if (roi->axis_type == ZQYRA_AXIS_COORDINATE_DEFAULT) ALG_CHECK_STATUS(checkOnGrid(*roi->rect));

  const int32_t grid = roi->axis_type == ZQYRA_AXIS_COORDINATE_NORM_8192 ? yra::models::kFineGrid : kGrid;
  *rect = roi->axis_type == ZQYRA_AXIS_COORDINATE_NORM_NO ? *roi->rect : fromGrid(*roi->rect, width, height, grid);
  *enable = base_conver_rect_check(rect, width, height);
  DROV_LOG_INFO("mode(preprocess_roi), enable(%d), rect[(%d, %d),(%d,%d)]\n", *enable, rect->ul.x, rect->ul.y,
                rect->lr.x, rect->lr.y);
  return 0;
}

int base_conver_rect_to_1024(const zqyra_rect_tag *rect, int32_t width, int32_t height, zqyra_rect_tag *out) {
  DROV_REQUIRE(rect != NULL && out != NULL, "base_conver_rect_to_1024 rect is null");
  return answerRect(toGrid(*rect, width, height), *out);
}

int base_conver_rect_from_1024(const zqyra_rect_tag *rect, int32_t width, int32_t height, zqyra_rect_tag *out) {
  DROV_REQUIRE(rect != NULL && out != NULL, "base_conver_rect_from_1024 rect is null");
  return answerRect(fromGrid(*rect, width, height), *out);
}

int base_conver_poly_to_rect(const zqyra_alg_polygon_t *polygon, zqyra_rect_tag *rect) {
  if (!polygon || !rect || polygon->point_num > DROV_POLYGON_MAX_POINTS) return DROV_FAILED;
  constexpr int16_t kLast = kGrid - 1;
  *rect = {{0, 0}, {kLast, kLast}};
  if (polygon->point_num <= 2) return 0;
  zqyra_point_tag low = polygon->points[0], high = low;
  for (uint32_t i = 1; i < polygon->point_num; ++i) {
    const zqyra_point_tag point = polygon->points[i];
    low = {std::min(low.x, point.x), std::min(low.y, point.y)};
    high = {std::max(high.x, point.x), std::max(high.y, point.y)};
  }
  rect->ul = {std::max<int16_t>(low.x, 0), std::max<int16_t>(low.y, 0)};
  rect->lr = {std::min(high.x, kLast), std::min(high.y, kLast)};
  return 0;
}
