// Histograms of 256 grey levels.
#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/filter/histogram.h"

namespace {

using namespace yra;
using namespace yra::filter;

// The mask may be null.
int fillHistogram(const MatrixWindow &picture, const kepo_matrix_t *mask, const MatrixWindow &bins,
                  const zqyra_alg_utils_calchist_info_tag &ctrl) {
  // The 256 bins lie along the last dimension, whatever the number of dimensions before it; only
  // the first entry of those is written.
  const int last = bins.ndims - 1;
  ALG_CHECK(picture.type == KEPO_MATRIX_8U && isPlane(picture));
  ALG_CHECK(bins.type == KEPO_MATRIX_32S && bins.sizes[last] == 256);
  // An empty window stands for the absence of a mask, so one call to countLevels serves both
  // cases.
  const MatrixWindow chosen = mask ? openMatrix(*mask, Access::read, Extent::whole) : MatrixWindow{};
  if (mask) ALG_CHECK_STATUS(checkPlanes(chosen, picture));
  const Histogram counts = countLevels(GreyView(picture), GreyView(chosen), ctrl.uiWSampStepM, ctrl.uiHSampStepN);
  // Steps are in bytes, so the bins need not be adjacent.
  for (size_t level = 0; level < counts.size(); ++level) store(bins.data + level * bins.steps[last], counts[level]);
  return 0;
}

}  // namespace

int AlgUtilsACCUnit::calc_hist(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *mask, uint32_t maskNum,
                               kepo_matrix_t *pHistOut, zqyra_alg_utils_calchist_info_tag *ctrl) {
  // One ctrl serves the whole batch, so its sampling steps are checked once, before any pair is
  // handled.
  ALG_CHECK(ctrl->uiWSampStepM > 0 && ctrl->uiHSampStepN > 0);
  return forEachPair(src, num, pHistOut, [&](const MatrixWindow &picture, const MatrixWindow &bins, uint32_t i) {
    // The count decides whether there is a mask, not the pointer: with maskNum 0, mask is not
    // looked at.
    return fillHistogram(picture, maskNum != 0 ? &entryFor(mask, maskNum, i) : nullptr, bins, *ctrl);
  });
}
