// Extremes of dense float tensors: their positions into integers, their values into floats.
#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/acc_unit/arm/tensor/extreme_scans.h"
#include "algutils/src/algutils/common/batch.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace {

using namespace yra::arm;
using yra::filter::isDense;
using Param = zqyra_alg_utils_reduce_param_tag;

// Floats in a vector. A run along the innermost dimension has to hold at least so many, because
// its scan loads whole vectors.
constexpr int64_t kLanes = 4;

bool wantsValues(const Param &ctrl) {
  return ctrl.mode == ZQYRA_ALG_UTILS_REDUCE_MAX || ctrl.mode == ZQYRA_ALG_UTILS_REDUCE_MIN;
}

// Values go to 32F and positions to integers. Asking for positions in 32F gives -1, and asking for
// values in integers gives -3.
int checkTypes(uint32_t src, uint32_t dst, const Param &ctrl) {
  if (src != KEPO_MATRIX_32F) return -3;
  if (dst == KEPO_MATRIX_32F) return wantsValues(ctrl) ? 0 : -1;
  return (dst == KEPO_MATRIX_8U || dst == KEPO_MATRIX_16U || dst == KEPO_MATRIX_32S) && !wantsValues(ctrl) ? 0 : -3;
}

// A plane that is reduced along one axis may have padded rows and inactive columns.
bool hasScannedLayout(kepo_matrix_t src, const Param &ctrl) {
  const int ndims = KEPO_Matrix_Ndims(src);
  if (ndims == 2 && !ctrl.use_multi_axis) return isDense(src, 1);
  // Only dimension 0 may be cut short by its active range. A shorter inner one would leave gaps,
  // which the steps computed in reduce_st_dp_arm do not skip.
  for (int d = 1; d < ndims; ++d) {
    if (yra::activeRange(src, d).length != KEPO_Matrix_Size(src, d)) return false;
  }
  return isDense(src);
}

int checkPair(kepo_matrix_t src, kepo_matrix_t dst, const Param &ctrl) {
  ALG_CHECK_STATUS(checkTypes(KEPO_Matrix_Type(src), KEPO_Matrix_Type(dst), ctrl));
  const int ndims = KEPO_Matrix_Ndims(src);
  const int64_t length = yra::activeRange(src, ctrl.axis).length;
  // The scans load the first element before any comparison, so an empty axis has to be refused
  // here.
  if (length == 0 || !hasScannedLayout(src, ctrl) || !isDense(dst)) return -1;
  // With several axes, everything from ctrl.axis inwards becomes one run. Four elements behind the
  // axis suffice, as its own length is at least 1.
  if (ctrl.use_multi_axis) return elementsOf(src, ctrl.axis + 1, ndims) >= kLanes ? 0 : -1;
  // An outer axis is scanned in columns, for which any length above 0 will do.
  return ctrl.axis < ndims - 1 || length >= kLanes ? 0 : -1;
}

void reduce_st_dp_arm(const yra::MatrixWindow &src, const yra::MatrixWindow &dst, const Param &ctrl) {
  ExtremeScan scan{1, 1, 1, 0, 0, 0};
  // Sizes 2 x 3 x 5 with axis 1 give 2 blocks of length 3 with 5 columns. With use_multi_axis they
  // give 2 blocks of length 15 with 1 column.
  for (int d = 0; d < src.ndims; ++d) {
    (d < ctrl.axis ? scan.blocks : d == ctrl.axis || ctrl.use_multi_axis ? scan.length : scan.columns) *= src.sizes[d];
  }
  const bool isPlane = src.ndims == 2 && !ctrl.use_multi_axis;
  // A plane reduced along axis 0 moves down by its real row step, padding included. Along axis 1
  // there is one column, so the row step is that of a float, and the padding is skipped by the
  // block step.
  scan.srcRowStep = isPlane && ctrl.axis == 0 ? src.steps[0] : scan.columns * sizeof(float);
  scan.srcBlockStep = isPlane ? src.steps[0] : scan.length * scan.srcRowStep;
  scan.dstBlockStep = scan.columns * KEPO_Matrix_ElementSizeFromType(dst.type);
  scan.largest = ctrl.mode == ZQYRA_ALG_UTILS_REDUCE_ARG_MAX || ctrl.mode == ZQYRA_ALG_UTILS_REDUCE_MAX;
  scan.takesLast = ctrl.select_last_index != 0;
  scan.firstNanWins = true;
  scanExtremes(scan, src, dst);
}

}  // namespace

// The destination's first dimension is left as long as the source's that it stands for.
int AlgUtilsACCUnit_ARM::Reduce(const kepo_matrix_t *ssrc, uint32_t num, kepo_matrix_t *dst,
                                zqyra_alg_utils_reduce_param_tag *ctrl) {
  // The whole batch is checked before the first pair is reduced, so a refusal leaves the
  // destinations as they were.
  for (uint32_t i = 0; i < num; ++i) ALG_CHECK_STATUS(checkPair(ssrc[i], dst[i], *ctrl));
  const auto reduce = [&](const yra::MatrixWindow &from, const yra::MatrixWindow &to, uint32_t i) {
    reduce_st_dp_arm(from, to, *ctrl);
    // Here the source collapses to a single result, and no dimension is left whose length could be
    // passed on.
    if (ctrl->axis == 0 && (ctrl->use_multi_axis || from.ndims == 1)) return 0;
    // A 6 x 4 source leaves 4 results along axis 0, and 6 along axis 1.
    return KEPO_Matrix_SetActiveRange(dst[i], 0, 0, from.sizes[ctrl->axis == 0 ? 1 : 0]) == 0 ? 0 : -1;
  };
  return yra::forEachPair(ssrc, num, dst, {yra::Extent::active, yra::Extent::whole}, reduce);
}
