#include "sdk/handle/grid.h"

#include "sdk/handle/log.h"
#include "sdk/handle/storage.h"

namespace yra::opu {

namespace {

// The sum wraps in 32 bits, which only coordinates far outside any picture reach.
int32_t scale(int32_t value, uint32_t from, uint32_t to) {
  if (from == 0 || from > INT32_MAX) return 0;
  return static_cast<int32_t>(value * to + from / 2) / static_cast<int32_t>(from);
}

void adjust(int16_t &low, int16_t &high, int64_t size) {
  low = static_cast<int16_t>(std::max<int64_t>(0, std::min<int64_t>({size - 2, INT16_MAX - 1, low})));
  high = static_cast<int16_t>(std::max<int64_t>(low + 1, std::min<int64_t>(size - 1, high)));
}

}  // namespace

void ZQYRA_OPU_PointAbsToRel(zqyra_point_tag &point, Extent from, Extent to) {
  point.x = static_cast<int16_t>(scale(point.x, from.width, to.width));
  point.y = static_cast<int16_t>(scale(point.y, from.height, to.height));
}

void ZQYRA_OPU_PointAbsToRelWide(zqyra_kmt_wide_point_t &point, Extent from, Extent to) {
  point = {scale(point.x, from.width, to.width), scale(point.y, from.height, to.height)};
}

int ZQYRA_OPU_AdjustRect(zqyra_rect_tag &rect, Extent extent) {
  if (extent.width == 0 || extent.height == 0)
    return OPU_FAIL(kBadParam, "Parameter rect(%p) or width(%d) or height(%d) is invalid", ptr(&rect), extent.width,
                    extent.height);
  adjust(rect.ul.x, rect.lr.x, extent.width);
  adjust(rect.ul.y, rect.lr.y, extent.height);
  return 0;
}

void ZQYRA_OPU_RectScale(zqyra_rect_tag &rect, Extent from, Extent to) {
  ZQYRA_OPU_AdjustRect(rect, from);
  ZQYRA_OPU_PointAbsToRel(rect.ul, from, to);
  ZQYRA_OPU_PointAbsToRel(rect.lr, from, to);
}

void scalePolygon(zqyra_kmt_polygon_t &polygon, Extent from, Extent to) {
  for (int32_t i = 0; i < polygon.point_num; ++i) ZQYRA_OPU_PointAbsToRel(polygon.points[i], from, to);
}

void ZQYRA_OPU_PolygonAbsToRel(zqyra_kmt_region_list_t &list, Extent picture) {
  for (int32_t i = 0; i < list.polygon_num; ++i) scalePolygon(list.polygons[i], picture, kGrid);
}

void ZQYRA_OPU_PolygonRelToAbs(zqyra_kmt_region_list_t &list, Extent picture) {
  for (int32_t i = 0; i < list.polygon_num; ++i) scalePolygon(list.polygons[i], kGrid, picture);
}

void copyRegions(zqyra_kmt_region_list_t &to, const zqyra_kmt_region_list_t *from) {
  to.polygon_num = from ? bounded(from->polygon_num, ZQYRA_KMT_MAX_POLYGONS) : 0;
  for (int32_t i = 0; i < to.polygon_num; ++i) {
    to.polygons[i] = from->polygons[i];
    to.polygons[i].point_num = bounded(to.polygons[i].point_num, ZQYRA_KMT_MAX_POLYGON_POINTS);
  }
}

}  // namespace yra::opu
