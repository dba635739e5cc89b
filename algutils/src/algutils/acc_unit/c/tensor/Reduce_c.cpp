/*
 * Reduces one axis of each source matrix to its extremes, with the operation and the axis taken
 * from the caller's parameters. The source type is checked in the callback and the destination
 * type in reduce_st_dp, before findExtremes runs.
 */
#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/batch.h"
#include "algutils/src/algutils/common/tensor/extremes.h"

namespace {

int reduce_st_dp(const yra::MatrixWindow &src, const yra::MatrixWindow &dst,
                 const zqyra_alg_utils_reduce_param_tag &param) {
  if (!yra::hasExtremes(dst.type)) {
    ALG_LOG_ERR("dst_data_type = %d is not supported.\n", dst.type);
    return -3;
  }
  // No elements have no extreme. The source is opened with its active extent, so this size can be
  // 0 even when the matrix itself is not empty.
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
  const auto reduce = [ctrl, where = YRA_HERE](const yra::MatrixWindow &from, const yra::MatrixWindow &to) {
    if (yra::hasExtremes(from.type)) return reduce_st_dp(from, to, *ctrl);
    ALG_LOG_ERR_AT(where, "src_data_type = %d is not supported.\n", from.type);
    return -3;
  };
  return yra::forEachPair(ssrc, num, dst, {yra::Extent::active, yra::Extent::whole}, reduce);
}
