/*
 * Finds the position of the largest element along one axis, for each pair of a source and a
 * destination matrix. The callback of ArgMax checks the source type and argmax_st_dp the
 * destination type before findExtremes does the work. A type that does not suit is logged and
 * gives its pair the status -3.
 */
#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/batch.h"
#include "algutils/src/algutils/common/tensor/extremes.h"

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
  return yra::forEachPair(src, num, dst,
                          [axis, where = YRA_HERE](const yra::MatrixWindow &from, const yra::MatrixWindow &to) {
                            if (yra::hasExtremes(from.type)) return argmax_st_dp(from, to, axis) ? 0 : -3;
                            ALG_LOG_ERR_AT(where, "src_data_type = %d is not supported.\n", from.type);
                            return -3;
                          });
}
