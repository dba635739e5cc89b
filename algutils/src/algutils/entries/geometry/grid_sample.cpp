// The entry point that samples tensors at the positions of a grid.
#include "algutils/src/algutils/common/geometry/grid_sample.h"

#include "algutils/src/algutils/common/filter/planes.h"
#include "algutils/src/algutils/entries/entry.h"
#include "algutils/src/algutils/entries/overlap_check.h"

// Accepts one combination only: float tensors of four dimensions, bilinear sampling, aligned
// corners and zero padding. All num triples are checked before the platform runs the operation, so
// a bad one stops the batch before it starts.
int ZQYRA_ALG_Utils_GridSample(void *handle, const kepo_matrix_t *src_mat, int32_t num, kepo_matrix_t *dst_mat,
                               const kepo_matrix_t *grid_mat, zqyra_alg_utils_gridsample_param_tag *ctrl) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src_mat != NULL);
  ALG_CHECK(dst_mat != NULL);
  ALG_CHECK(grid_mat != NULL);
  ALG_CHECK(ctrl != NULL);
  ALG_CHECK(num > 0 && num <= 1024);
  ALG_CHECK(ctrl->align_corners == 1);
  ALG_CHECK(ctrl->mode == ZQYRA_ALG_UTILS_GRIDSAMPLE_BILINEAR);
  ALG_CHECK(ctrl->padding_mode == ZQYRA_ALG_UTILS_GRIDSAMPLE_PADDING_MODE_ZEROS);
  for (int32_t i = 0; i < num; ++i) {
    ALG_CHECK(KEPO_Matrix_Is_Valid(src_mat[i]));
    const uint32_t src_type = KEPO_Matrix_Type(src_mat[i]);
    ALG_CHECK(src_type == KEPO_MATRIX_32F);
    ALG_CHECK(KEPO_Matrix_Is_Valid(dst_mat[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(grid_mat[i]));
    ALG_CHECK_TEXT(src_type == KEPO_Matrix_Type(dst_mat[i]), "src_type == dst_type");
    ALG_CHECK_TEXT(src_type == KEPO_Matrix_Type(grid_mat[i]), "src_type == grid_type");
    const int src_dim = KEPO_Matrix_Ndims(src_mat[i]);
    ALG_CHECK(src_dim == 4);
    ALG_CHECK_TEXT(src_dim == KEPO_Matrix_Ndims(dst_mat[i]), "src_dim == dst_dim");
    ALG_CHECK_TEXT(src_dim == KEPO_Matrix_Ndims(grid_mat[i]), "src_dim == grid_dim");
    // The sizes are indexed up to 3 below, which relies on the dimension checks above.
    const int32_t *const src_size = KEPO_Matrix_Sizes(src_mat[i]), *const dst_size = KEPO_Matrix_Sizes(dst_mat[i]);
    const int32_t *const grid_size = KEPO_Matrix_Sizes(grid_mat[i]), *const storage_order = yra::grid::kChannelsLast;
    // The last dimension of the grid holds the two coordinates of a position.
    ALG_CHECK(grid_size[3] == 2);
    ALG_CHECK(src_size[1] == dst_size[1]);
    // The grid sets the size of the output. A source of 1x3x480x640 with a grid of 1x224x224x2
    // needs a destination of 1x3x224x224, and the 480 and 640 are left free.
    ALG_CHECK(grid_size[1] == dst_size[2]);
    ALG_CHECK(grid_size[2] == dst_size[3]);
    // Only the two answers have to agree, so tensors that are both not channels last pass as well.
    ALG_CHECK(KEPO_Matrix_CheckStorageOrder(src_mat[i], storage_order) ==
              KEPO_Matrix_CheckStorageOrder(dst_mat[i], storage_order));
    ALG_CHECK_STATUS(yra::grid::checkBatchSizes(YRA_HERE, src_mat[i], dst_mat[i], grid_mat[i]));
    ALG_CHECK(!yra::filter::shareMemory(dst_mat[i], src_mat[i]));
    ALG_CHECK(!algutils::spoils(dst_mat[i], grid_mat[i]));
  }
  return algutils::run(handle, &AlgUtilsPlatform::GridSample, src_mat, num, dst_mat, grid_mat, ctrl);
}
