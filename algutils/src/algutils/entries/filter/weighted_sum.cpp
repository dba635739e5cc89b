// The entry point of the weighted sum of tensors.
#include "algutils/src/algutils/entries/entry.h"

// Adds up to 32 tensors of 32-bit floats, which must agree with the destination in every
// dimension. For weights only the pointer is tested, not the values.
int ZQYRA_ALG_Utils_WeightedSum(void *handle, const kepo_matrix_t *src, uint32_t src_num, kepo_matrix_t dst,
                                const float *weights, zqyra_alg_utils_weighted_sum_param_tag *ctrl) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(src_num > 0 && src_num <= 32);
  ALG_CHECK(KEPO_Matrix_Is_Valid(dst));
  ALG_CHECK(weights != NULL);
  ALG_CHECK(ctrl != NULL);
  ALG_CHECK_RESERVED(ctrl);
  ALG_CHECK(KEPO_Matrix_Type(dst) == KEPO_MATRIX_32F);
  // Sources must have this same number of dimensions, so that the loop over d below asks each of
  // them only for dimensions it has.
  const int ndim = KEPO_Matrix_Ndims(dst);
  for (uint32_t i = 0; i < src_num; ++i) {
    ALG_CHECK(KEPO_Matrix_Is_Valid(src[i]));
    ALG_CHECK(KEPO_Matrix_Ndims(src[i]) == ndim);
    ALG_CHECK(KEPO_Matrix_Type(src[i]) == KEPO_MATRIX_32F);
  }
  for (int d = 0; d < ndim; ++d) {
    const yra::ActiveRange to = yra::activeRange(dst, d);
    for (uint32_t i = 0; i < src_num; ++i) {
      const yra::ActiveRange from = yra::activeRange(src[i], d);
      ALG_CHECK_TEXT(from.length == to.length, "src_len == dst_len");
      // Equal lengths are not enough: a source range of length 10 starting at 2 is refused when
      // the destination's starts at 0.
      ALG_CHECK_TEXT(from.start == to.start, "src_start == dst_start");
    }
  }
  return algutils::run(handle, &AlgUtilsPlatform::WeightedSum, src, src_num, dst, weights, ctrl);
}
