// Histograms of 256 grey levels.
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/filter/histogram.h"

// Hands all arguments on to fillHistograms with countRow as the counting routine, and returns its
// status unchanged.
int AlgUtilsACCUnit::calc_hist(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *mask, uint32_t maskNum,
                               kepo_matrix_t *pHistOut, zqyra_alg_utils_calchist_info_tag *ctrl) {
  return yra::filter::fillHistograms(src, num, mask, maskNum, pHistOut, ctrl, yra::filter::countRow);
}
