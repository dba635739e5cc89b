/*
 * Reduces the active part of each source along one axis to its extremes, as ctrl asks, and writes
 * them to the whole destination. Each pair is opened, checked for its types and for an empty axis,
 * and then handed to findExtremes. A failure leaves out only its own pair.
 */
#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/extremes.h"

namespace {

int reduce_st_dp(const yra::MatrixWindow &src, const yra::MatrixWindow &dst,
                 const zqyra_alg_utils_reduce_param_tag &param) {
  if (!yra::hasExtremes(dst.type)) {
    ALG_LOG_ERR("dst_data_type = %d is not supported.\n", dst.type);
    return -3;
  }
  // An extreme of no elements does not exist, and the active range may be empty even where the
  // matrix is not.
  if (src.sizes[param.axis] == 0) {
    ALG_LOG_ERR("nothing is active along axis %d.\n", param.axis);
    return -1;
  }
  yra::findExtremes(src, dst, param);
  return 0;
}

}  // namespace

// A pair that does not suit is left out.
int AlgUtilsACCUnit::Reduce(const kepo_matrix_t *ssrc, uint32_t num, kepo_matrix_t *dst,
                            zqyra_alg_utils_reduce_param_tag *ctrl) {
  int status = 0;  // the first failure
  for (uint32_t i = 0; i < num; ++i) {
    const yra::MatrixWindow from = yra::openMatrix(ssrc[i], yra::Access::read, yra::Extent::active);
    const yra::MatrixWindow to = yra::openMatrix(dst[i], yra::Access::write, yra::Extent::whole);
    int result = -3;
    if (!from.data || !to.data) {
      result = -1;
    } else if (yra::hasExtremes(from.type)) {
      result = reduce_st_dp(from, to, *ctrl);
    } else {
      ALG_LOG_ERR("src_data_type = %d is not supported.\n", from.type);
    }
    // Results of 0, -3 and -1 return -3, and the pairs after a failure still run.
    if (status == 0) status = result;
  }
  return status;
}
