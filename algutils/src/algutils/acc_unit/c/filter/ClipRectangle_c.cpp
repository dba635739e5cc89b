// Copies a window of the source, which may reach past its edges, into the destination or a rectangle of it.
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/filter/clipping.h"

int AlgUtilsACCUnit::ClipRectangle(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, zqyra_rect_tag *dst_rect,
                                   uint32_t num_rect, zqyra_alg_utils_clip_rectangle_param_tag *ctrl,
                                   uint32_t num_ctrl) {
  return yra::filter::clipWindows(src, num, dst, {dst_rect, num_rect, ctrl, num_ctrl}, {});
}
