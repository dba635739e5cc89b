// The position of the first maximum along an axis, for dense float tensors whose sizes are whole vectors. A NaN never
// wins.
#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/acc_unit/arm/tensor/extreme_scans.h"
#include "algutils/src/algutils/common/batch.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace {

using namespace yra::arm;
using yra::filter::isDense;

bool isMultiple(const char *function, int64_t size, int group) {
  if (size % group == 0) return true;
  ALG_LOG_ERR_AT((yra::Where{function, __LINE__}), "error src size_in %d is not a multiple of %d has not arm opt\n",
                 static_cast<int>(size), group);
  return false;
}

// The next three functions plan the scan of a pair, or refuse it. For bytes, one dimension of any step may stand before
// the axis.
int argmax_fp32_u8_opt(kepo_matrix_t src, kepo_matrix_t dst, int axis, ExtremeScan &scan) {
  if (axis == KEPO_Matrix_Ndims(src) - 1) {
    ALG_LOG_ERR_AT((yra::Where{"argmax_st_dt", __LINE__}), "error param not support arm opt\n");
    return -1;
  }
  const bool isBatch = axis == 1;
  if (!isMultiple(__func__, isBatch ? scan.columns : scan.blocks * scan.columns, 8)) return -1;
  if ((scan.blocks > 1 && !isBatch) || !isDense(src, axis) || !isDense(dst, axis)) return -1;
  scan.srcBlockStep = KEPO_Matrix_Stepi(src, 0);
  scan.dstBlockStep = KEPO_Matrix_Stepi(dst, 0);
  return 0;
}

int argmax_fp32_s32_opt(kepo_matrix_t src, kepo_matrix_t dst, int axis, ExtremeScan &scan) {
  const bool isLast = axis == KEPO_Matrix_Ndims(src) - 1;
  if (!isMultiple(__func__, isLast ? scan.length : scan.blocks * scan.columns, 4)) return -1;
  if ((scan.blocks > 1 && !isLast) || !isDense(src) || !isDense(dst)) return -1;
  scan.srcBlockStep = scan.length * sizeof(float);
  scan.dstBlockStep = sizeof(int32_t);
  return 0;
}

int argmax_st_dp(kepo_matrix_t src, kepo_matrix_t dst, int axis, ExtremeScan &scan) {
  const int64_t columns = elementsOf(src, axis + 1, KEPO_Matrix_Ndims(src));
  scan = {elementsOf(src, 0, axis), KEPO_Matrix_Size(src, axis), columns, 0, columns * int64_t{sizeof(float)}, 0};
  const uint32_t type = KEPO_Matrix_Type(dst);
  if (type == KEPO_MATRIX_8U) return argmax_fp32_u8_opt(src, dst, axis, scan);
  if (type == KEPO_MATRIX_32S) return argmax_fp32_s32_opt(src, dst, axis, scan);
  ALG_LOG_ERR("dst_data_type = %d is not supported.\n", type);
  return -3;
}

}  // namespace

// A batch is refused with the status of the last pair that is not covered.
int AlgUtilsACCUnit_ARM::ArgMax(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, uint32_t axis) {
  ExtremeScan scan{};
  int refusal = 0;
  for (uint32_t i = 0; i < num; ++i) {
    if (const uint32_t type = KEPO_Matrix_Type(src[i]); type != KEPO_MATRIX_32F) {
      ALG_LOG_ERR("src_data_type = %d is not supported.\n", type);
      refusal = -3;
    } else if (const int status = argmax_st_dp(src[i], dst[i], axis, scan)) {
      refusal = status;
    }
  }
  if (refusal != 0) return refusal;
  return yra::forEachPair(src, num, dst, [&](const yra::MatrixWindow &from, const yra::MatrixWindow &to, uint32_t i) {
    argmax_st_dp(src[i], dst[i], axis, scan);
    scanExtremes(scan, from, to);
    return 0;
  });
}
