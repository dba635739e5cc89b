// Point pairs and models as the estimators of transforms hold them.
#pragma once

#include <vector>

#include "algutils/include/records/common.h"

namespace algutils {

using Point2f = zqyra_alg_utils_point2f_tag;
using Points = std::vector<Point2f>;
// By rows: 3 x 3 values for a homography, whose last is 1, and 2 x 3 for an affine transform.
using Model = std::vector<double>;

}  // namespace algutils
