// Keypoints of a grey picture and their descriptors, by SURF or ORB.
#include "algutils/src/algutils/acc_unit/c/features/Orb_c.h"
#include "algutils/src/algutils/common/features/surf.h"

namespace {

using namespace yra::features;

template <class T>
void useDefault(T &field, T value) {
  // Zero counts as not set, so a FAST threshold of 0 cannot be asked for: it becomes 20.
  if (field == 0) field = value;
}

// Fills a copy, so the caller's parameters stay as they were. The first level and the score type
// are left alone, because zero is a real choice for them.
OrbParam withDefaults(OrbParam orb) {
  useDefault(orb.nfeatures, 500);
  useDefault(orb.scaleFactor, 1.2f);
  useDefault(orb.nlevels, 8);
  useDefault(orb.edgeThreshold, 31);
  useDefault(orb.wta_k, 2);
  useDefault(orb.patchSize, 31);
  useDefault(orb.fastThreshold, 20);
  return orb;
}

}  // namespace

// SURF gets its parameters as they came; ORB gets its zeros replaced first. An unknown type
// answers -1.
int AlgUtilsACCUnit::FeatureDetect(kepo_matrix_t src, kepo_matrix_t mask, kepo_matrix_t keypoints,
                                   kepo_matrix_t descriptors, zqyra_alg_utils_feature_detect_param_tag *param) {
  const FeatureCall call{src, mask, keypoints, descriptors, param->useProvidedKeypoints != 0};
  switch (param->type) {
    case ZQYRA_ALG_UTILS_FEATURE_TYPE_SURF:
      return detectAndComputeSurf<algutils::SURFBuildInvoker, algutils::SURFInvoker>(*this, param->surf, call);
    case ZQYRA_ALG_UTILS_FEATURE_TYPE_ORB:
      return computeOrbDescriptors(*this, withDefaults(param->orb), call);
    default:
      return -1;
  }
}
