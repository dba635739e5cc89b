/*
 * Tests the matrices of a stereo call before forEachStereoLine walks them as raw arrays, whose
 * offsets rest on these sizes alone.
 */
#include "algutils/src/algutils/common/filter/stereo.h"

#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace yra::filter {
namespace {

template <class T>
bool holdsPacked(kepo_matrix_t matrix, int64_t count) {
  // Bytes count, not elements: 100 elements of 4 bytes hold 200 int16_t.
  return KEPO_Matrix_Is_Valid(matrix) && isDense(matrix) &&
         elementCount(matrix) * KEPO_Matrix_ElementSize(matrix) / int64_t{sizeof(T)} >= count;
}

}  // namespace

int checkStereo(const StereoCall &call) {
  const auto &[epis_mat, mid_warp_mat, epis_num_mat, epi_right_mat, disparity, param] = call;
  ALG_CHECK(disparity != NULL);
  ALG_CHECK(param->width >= 0 && param->height >= 0 && param->line_num >= 0);
  // Each line owns max(width, height) slots, used or not: 3 lines at 640 by 480 need 1920.
  const int64_t slots = int64_t{param->line_num} * std::max(param->width, param->height);
  ALG_CHECK(holdsPacked<StereoPoint>(epis_mat, slots));
  ALG_CHECK(holdsPacked<StereoPoint>(mid_warp_mat, param->line_num));
  ALG_CHECK(holdsPacked<int16_t>(epis_num_mat, param->line_num));
  ALG_CHECK(holdsPacked<float>(epi_right_mat, slots));
  return 0;
}

}  // namespace yra::filter
