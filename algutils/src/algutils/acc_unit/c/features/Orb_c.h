// ORB: FAST corners on a pyramid, turned by their intensity centroid and described by 256 comparisons of pixels.
#pragma once

#include "algutils/src/algutils/common/features/keypoints.h"

namespace yra::features {

using OrbParam = decltype(zqyra_alg_utils_feature_detect_param_tag::orb);

// The defaults are the caller's to have filled in; the mask is not used. 0, or -1 with the results as they were.
int computeOrbDescriptors(AlgUtilsACCUnit &unit, const OrbParam &param, const FeatureCall &call);

}  // namespace yra::features
