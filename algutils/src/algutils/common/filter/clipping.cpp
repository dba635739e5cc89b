/*
 * Copies a window of the source, row by row, into the destination or a rectangle of it. Positions
 * outside the source are mapped back into it by the border mode, for rows here and for columns in
 * EndlessRow.
 */
#include "algutils/src/algutils/common/filter/clipping.h"

#include "algutils/include/alg_log.h"
#include "algutils/src/algutils/common/copyMakeBorder.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace yra::filter {
namespace {

// Both corners belong to the rectangle: x from 10 to 19 makes 10 columns. It has to lie within the
// plane.
MatrixWindow regionOf(MatrixWindow plane, const zqyra_rect_tag &rect) {
  plane.data += rect.ul.y * plane.steps[0] + rect.ul.x * plane.steps[1];
  plane.sizes[0] = rect.lr.y - rect.ul.y + 1;
  plane.sizes[1] = rect.lr.x - rect.ul.x + 1;
  return plane;
}

int clip(MatrixWindow src, const MatrixWindow &region, const zqyra_alg_utils_clip_rectangle_param_tag &ctrl,
         const orientation::ReverseRows &reverseRows) {
  ALG_CHECK(isPlane(src) && isPlane(region) && src.type == region.type);
  // A constant border is refused, as each output row is taken from a row of the source.
  ALG_CHECK(ctrl.border_type != ZQYRA_ALG_UTILS_BORDER_CONSTANT && isBorderMode(ctrl.border_type));
  // Rows written early could be read again later, so an overlapping source is detached before the
  // first write. Since src is a copy, the caller's window keeps its data pointer.
  if (overlap(src, region) && !detach(src)) return -1;
  const int pixelSize = static_cast<int>(src.steps[1]);
  const auto reverse = src.steps[1] <= int64_t(reverseRows.size()) ? reverseRows[pixelSize - 1] : nullptr;
  for (int y = 0; y < region.sizes[0]; ++y) {
    // src_top may be negative or lie past the last row. The sum is made in 64 bits so that it
    // cannot overflow before the border mode maps it.
    const int from = borderIndex(int64_t{ctrl.src_top} + y, src.sizes[0], ctrl.border_type);
    const EndlessRow row{src.data + from * src.steps[0], src.sizes[1], pixelSize, ctrl.border_type, nullptr, reverse};
    row.copy(ctrl.src_left, region.sizes[1], region.data + y * region.steps[0]);
  }
  return 0;
}

}  // namespace

int clipWindows(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *dst, const Clipping &how,
                const orientation::ReverseRows &reverseRows) {
  const auto pair = [&](const MatrixWindow &from, const MatrixWindow &to, uint32_t i) {
    const MatrixWindow region = how.rectCount == 0 ? to : regionOf(to, entryFor(how.rects, how.rectCount, i));
    return clip(from, region, entryFor(how.ctrls, how.ctrlCount, i), reverseRows);
  };
  return forEachPair(src, num, dst, {Extent::whole, Extent::whole, Access::readWrite}, pair);
}

}  // namespace yra::filter
