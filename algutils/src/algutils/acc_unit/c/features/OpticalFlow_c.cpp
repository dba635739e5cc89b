// Follows points from one grey picture to the next.
#include "algutils/src/algutils/common/optical_flow/PyrLKTracker.h"

int AlgUtilsACCUnit::OpticalFlowPyrLK(const kepo_matrix_t *prev_img, const kepo_matrix_t *next_img,
                                      kepo_matrix_t prev_pts, kepo_matrix_t next_pts, kepo_matrix_t status,
                                      kepo_matrix_t err, zqyra_alg_utils_opticalflow_pyrlk_param_tag *ctrl) {
  // The tracker lives for this one call: it is built from the unit and the parameters, and what
  // calc answers is the result here.
  return yra::flow::PyrLKTracker(*this, *ctrl).calc(prev_img, next_img, prev_pts, next_pts, status, err);
}
