// Transpositions of four dimensions.
#define ALG_LOG_TAG "vorpane"

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/batch.h"
#include "algutils/src/algutils/common/tensor/strided_copy.h"

namespace {

constexpr int kDims = 4;

// Dimension j of the destination takes dimension axis[j] of the source, so each entry of axis must
// be below ndims. Active lengths 2, 3, 4, 5 with the axes 0, 3, 1, 2 need a destination of at
// least 2, 5, 3, 4. A larger one is accepted, but an active range that does not begin at 0 is not.
int Transpose_common(kepo_matrix_t src, kepo_matrix_t dst, const uint32_t *axis) {
  const int ndims = KEPO_Matrix_Ndims(src);
  int32_t lengths[KEPO_MATRIX_MAX_DIMS];
  for (int i = 0; i < ndims; ++i) {
    int32_t start;
    if (KEPO_Matrix_GetActiveRange(src, i, &start, &lengths[i]) != 0) {
      ALG_LOG_ERR("Matrix_GetActivateRange failed\n");
      return -1;
    }
    if (start != 0) {
      ALG_LOG_ERR("i = %d, src_sizes[i]=%d, sizes[i]=%d\n", i, KEPO_Matrix_Size(src, i), lengths[i]);
      return -1;
    }
  }
  for (int j = 0; j < ndims; ++j) {
    if (KEPO_Matrix_Size(dst, j) >= lengths[axis[j]]) continue;
    ALG_LOG_ERR("Matrix_Size failed .dst matrix size = %d< sizes[axis[i] = %d\n", KEPO_Matrix_Size(dst, j),
                lengths[axis[j]]);
    return -1;
  }
  if (ndims != kDims) {
    ALG_LOG_ERR("ndims != 4, ndims = %d\n", ndims);
    return -1;
  }
  return yra::transposeActive(src, dst, axis) ? 0 : -1;
}

}  // namespace

int AlgUtilsACCUnit::Transpose(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, const uint32_t *axis) {
  return yra::forEachInBatch({src}, num, dst, [&](uint32_t i) {
    if (Transpose_common(src[i], dst[i], axis) == 0) return 0;
    // After a failure nothing is active in the destination, so its old contents do not pass for a
    // result.
    KEPO_Matrix_SetActiveRange(dst[i], 0, 0, 0);
    return -1;
  });
}
