/*
 * Runs an arg-max reduction along one axis for each pair of source and destination matrices in
 * turn. The source type is checked first and the destination type next, so findExtremes sees only
 * pairs that passed both. An unsuited pair is logged and sets the status to -3, and the loop goes
 * on.
 */
#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/extremes.h"

namespace {

bool argmax_st_dp(const yra::MatrixWindow &src, const yra::MatrixWindow &dst, int32_t axis) {
  if (dst.type != KEPO_MATRIX_8U && dst.type != KEPO_MATRIX_32S) {
    ALG_LOG_ERR("dst_data_type = %d is not supported.\n", dst.type);
    return false;
  }
  yra::findExtremes(src, dst, {ZQYRA_ALG_UTILS_REDUCE_ARG_MAX, axis, 0, 0});
  return true;
}

}  // namespace

// A pair whose types do not suit is left out.
int AlgUtilsACCUnit::ArgMax(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, uint32_t axis) {
  int status = 0;
  for (uint32_t i = 0; i < num; ++i) {
    const yra::MatrixWindow from = yra::openMatrix(src[i], yra::Access::read, yra::Extent::whole);
    const yra::MatrixWindow to = yra::openMatrix(dst[i], yra::Access::write, yra::Extent::whole);
    // Unlike an unsuited type, a matrix without data ends the batch at once, and its -1 replaces
    // an earlier -3.
    if (!from.data || !to.data) return -1;
    if (!yra::hasExtremes(from.type)) {
      ALG_LOG_ERR("src_data_type = %d is not supported.\n", from.type);
      status = -3;
    } else if (!argmax_st_dp(from, to, axis)) {
      status = -3;
    }
  }
  return status;
}
