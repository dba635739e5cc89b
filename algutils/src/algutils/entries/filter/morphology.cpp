// Entry points of dilation and erosion.
#include "algutils/src/algutils/entries/filter/filter_checks.h"

namespace {

// Shared body of both entry points; dilate is 1 for dilation and 0 for erosion and plays no part
// in the checks.
int dilate_erode(void *handle, const kepo_matrix_t *src, int32_t num, kepo_matrix_t *dst,
                 zqyra_alg_utils_dilate_erode_param_tag *ctrl, int32_t dilate) {
  ALG_CHECK_BATCH_AND_RECORD(handle, src, num, dst, ctrl);
  ALG_CHECK_RESERVED(ctrl);
  // An anchor of -1 on one axis demands odd sides on both: a 3 x 4 window with point_x -1 and
  // point_y 0 is refused, although 3 is odd.
  ALG_CHECK_WINDOW(ctrl);
  ALG_CHECK(ctrl->binary_value >= 0 && ctrl->binary_value <= 255);
  // num is signed here; the batch check has already refused negative counts.
  for (int32_t i = 0; i < num; ++i) {
    ALG_CHECK_SAME_SHAPE(src[i], dst[i]);
    const uint32_t src_type = KEPO_Matrix_Type(src[i]), dst_type = KEPO_Matrix_Type(dst[i]);
    ALG_CHECK(src_type == dst_type);
    ALG_CHECK(KEPO_MATRIX_TYPE_CHANNEL(src_type) == 1);
    ALG_CHECK_ROWS(src[i]);
    ALG_CHECK_ROWS(dst[i]);
    // A binary_value of 0 leaves the other one-channel types open; any other value narrows the
    // choice to 8U.
    if (ctrl->binary_value != 0) ALG_CHECK(src_type == KEPO_MATRIX_8U);
  }
  ALG_CHECK_WHOLE(src, num);
  ALG_CHECK_WHOLE(dst, num);
  return algutils::run(handle, &AlgUtilsPlatform::DilateErode, src, num, dst, ctrl, dilate);
}

}  // namespace

int ZQYRA_ALG_Utils_Dilate(void *handle, const kepo_matrix_t *src, int32_t num, kepo_matrix_t *dst,
                           zqyra_alg_utils_dilate_erode_param_tag *ctrl) {
  return dilate_erode(handle, src, num, dst, ctrl, 1);
}

int ZQYRA_ALG_Utils_Erode(void *handle, const kepo_matrix_t *src, int32_t num, kepo_matrix_t *dst,
                          zqyra_alg_utils_dilate_erode_param_tag *ctrl) {
  return dilate_erode(handle, src, num, dst, ctrl, 0);
}
