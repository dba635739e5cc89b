// Clipping, with mirrored runs through the rows of the flip.
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/acc_unit/arm/geometry/ImageFlip_arm.h"
#include "algutils/src/algutils/common/filter/clipping.h"

// Validates nothing itself and uses no state of the unit; the shared clipping routine's result is
// returned unchanged.
int AlgUtilsACCUnit_ARM::ClipRectangle(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                                       zqyra_rect_tag *dst_rect, uint32_t num_rect,
                                       zqyra_alg_utils_clip_rectangle_param_tag *ctrl, uint32_t num_ctrl) {
  // Each array is followed by its own count; both counts are uint32_t, so swapping them would
  // still compile.
  return yra::filter::clipWindows(src, num, dst, {dst_rect, num_rect, ctrl, num_ctrl},
                                  yra::arm::image_flip_kernels_arm);
}
