// Copies a window of the source, which may reach past its edges, into the destination or a rectangle of it.
#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/copyMakeBorder.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace {

using namespace yra;
using namespace yra::filter;

// Both corners belong to the rectangle, hence the + 1: from x = 2 to x = 5 there are 4 columns.
// The window is taken by value, so the caller's stays as it was.
MatrixWindow regionOf(MatrixWindow plane, const zqyra_rect_tag &rect) {
  plane.data += rect.ul.y * plane.steps[0] + rect.ul.x * plane.steps[1];
  plane.sizes[0] = rect.lr.y - rect.ul.y + 1;
  plane.sizes[1] = rect.lr.x - rect.ul.x + 1;
  return plane;
}

int clip(MatrixWindow src, const MatrixWindow &region, const zqyra_alg_utils_clip_rectangle_param_tag &ctrl) {
  ALG_CHECK(isPlane(src) && isPlane(region) && src.type == region.type);
  // Every output pixel is copied from some source pixel, which a constant border could not name.
  ALG_CHECK(ctrl.border_type != ZQYRA_ALG_UTILS_BORDER_CONSTANT && isBorderMode(ctrl.border_type));
  // Writing a row of the region could change source rows that are still to be read, so the source
  // is detached first.
  if (overlap(src, region) && !detach(src)) return -1;
  const int pixelSize = static_cast<int>(src.steps[1]);
  for (int y = 0; y < region.sizes[0]; ++y) {
    // The sum is taken in 64 bits, since src_top + y may not fit in 32. With src_top = -2, rows 0
    // and 1 come from the border and row 2 from source row 0.
    const int from = borderIndex(int64_t{ctrl.src_top} + y, src.sizes[0], ctrl.border_type);
    const EndlessRow row{src.data + from * src.steps[0], src.sizes[1], pixelSize, ctrl.border_type};
    row.copy(ctrl.src_left, region.sizes[1], region.data + y * region.steps[0]);
  }
  return 0;
}

}  // namespace

int AlgUtilsACCUnit::ClipRectangle(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, zqyra_rect_tag *dst_rect,
                                   uint32_t num_rect, zqyra_alg_utils_clip_rectangle_param_tag *ctrl,
                                   uint32_t num_ctrl) {
  const auto pair = [&](const MatrixWindow &from, const MatrixWindow &to, uint32_t i) {
    return clip(from, num_rect == 0 ? to : regionOf(to, entryFor(dst_rect, num_rect, i)), entryFor(ctrl, num_ctrl, i));
  };
  // The destination is opened for reading too, as a rectangle may cover only a part of it.
  return forEachPair(src, num, dst, {Extent::whole, Extent::whole, Access::readWrite}, pair);
}
