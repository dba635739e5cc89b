// SURF with integer box sums and fixed-point windows. ORB is left to the next unit.
#include "algutils/src/algutils/acc_unit/arm/features/surf/Surf_arm.h"
#include "algutils/src/algutils/common/features/surf.h"

int AlgUtilsACCUnit_ARM::FeatureDetect(kepo_matrix_t src, kepo_matrix_t mask, kepo_matrix_t keypoints,
                                       kepo_matrix_t descriptors, zqyra_alg_utils_feature_detect_param_tag *param) {
  if (param->type != ZQYRA_ALG_UTILS_FEATURE_TYPE_SURF) return -1;
  return yra::features::detectAndComputeSurf<algutils::SURFBuildInvoker_ARM, algutils::SURFInvoker_ARM>(
      *this, param->surf, {src, mask, keypoints, descriptors, param->useProvidedKeypoints != 0});
}
