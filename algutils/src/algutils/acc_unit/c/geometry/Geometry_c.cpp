// The transform that maps points onto their partners: a homography, an affine transform, or a turn with a scale and a
// shift. It is fitted to all pairs or found among outliers by RANSAC, and then refined over the pairs that were kept.
#include <algorithm>
#include <cfloat>
#include <cmath>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/acc_unit/c/geometry/estimation/LevenbergMarquardt_c.h"
#include "algutils/src/algutils/acc_unit/c/geometry/estimation/Ransac_c.h"
#include "algutils/src/algutils/acc_unit/c/geometry/estimation/matrix_vectors.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace {

using namespace algutils;
using Param = zqyra_alg_utils_estimate_transform_param_tag;

// The pairs of an estimation and what has become of them.
class Estimation {
 public:
  // The lists are moved in because findInliers later shrinks them in place. The record is held by
  // reference and must outlive the object.
  Estimation(Points src, Points dst, const Param &param) : src_(std::move(src)), dst_(std::move(dst)), param_(param) {}

  // The number falls once findInliers has dropped outliers, so a comparison after find sees the
  // kept pairs and one before it sees the given pairs.
  int pairs() const { return static_cast<int>(src_.size()); }

  // By the record's method. As many pairs as the model needs leave no choice.
  bool find(const yra::Where &where, const Estimator::Callback &callback, int modelPoints, float confidence) {
    // Four pairs for a homography go this way even when the record asks for RANSAC. Every pair is
    // marked as kept, and one NaN or infinite coordinate in either list ends the estimation before
    // the fit.
    if (param_.method == ZQYRA_ALG_UTILS_ESTIMATE_METHOD_ALL_POINTS || pairs() == modelPoints) {
      mask.assign(pairs(), 1);
      return areFinite(src_) && areFinite(dst_) && fit(callback);
    }
    if (param_.method == ZQYRA_ALG_UTILS_ESTIMATE_METHOD_RANSAC) return findInliers(callback, modelPoints, confidence);
    ALG_LOG_WARN_AT(where, "Unsupported method!\n");
    return false;
  }

  // Only the inliers stay. The confidence is the default one.
  bool findInliers(const Estimator::Callback &callback, int modelPoints, float confidence) {
    // A zero in the record stands for a default: a threshold of 3, the caller's confidence, or
    // 2000 iterations.
    RANSACEstimator ransac(modelPoints, param_.ransacReprojThreshold != 0 ? param_.ransacReprojThreshold : 3,
                           param_.confidence != 0 ? param_.confidence : confidence,
                           param_.maxIters != 0 ? param_.maxIters : 2000);
    ransac.setCallback(&callback);
    if (!ransac.run(src_, dst_, model, mask)) return false;
    for (Points *const points : {&src_, &dst_}) {
      // The kept points move to the front in place. The write index never passes the read index,
      // so no point is overwritten before it is read: a mask of 1, 0, 1 moves point 2 to place 1
      // and leaves two. The mask keeps its full length, because the caller's mask has one element
      // for each given pair.
      size_t kept = 0;
      for (size_t i = 0; i < mask.size(); ++i) {
        if (mask[i]) (*points)[kept++] = (*points)[i];
      }
      points->resize(kept);
    }
    return true;
  }

  bool fit(const Estimator::Callback &callback) { return callback.estimateModels(src_, dst_, model) > 0; }

  // False when it has not come to rest; the parameters are no worse for it.
  bool refine(const LMSolver::Callback &callback, std::vector<double> &params) const {
    // The parameters are changed in place, and the solver sees the pairs that are left at the time
    // of the call, without the outliers if findInliers ran.
    return LMSolver(callback, FLT_EPSILON, FLT_EPSILON, 10).run(src_, dst_, params) >= 0;
  }

  Model model;
  std::vector<uint8_t> mask;

 private:
  static bool areFinite(const Points &points) {
    return std::all_of(points.begin(), points.end(),
                       [](Point2f p) { return std::isfinite(p.x) && std::isfinite(p.y); });
  }

  Points src_, dst_;
  const Param &param_;
};

bool EstimateHomograhpy(Estimation &estimation, bool byRansac) {
  constexpr int kModelPoints = 4;
  const HomographyEstimatorCallback callback;
  // Decided before find, while pairs() still counts what was given. With 10 pairs of which RANSAC
  // keeps 4, the model is still fitted again to those 4, but the return below then skips the
  // refinement.
  const bool refits = byRansac && estimation.pairs() > kModelPoints;
  if (!estimation.find(YRA_HERE, callback, kModelPoints, 0.995f) || (refits && !estimation.fit(callback))) return false;
  if (estimation.pairs() == kModelPoints) return true;
  // The last element is fixed at 1, so it is taken off while the others are refined and put back
  // afterwards. This relies on a model that is already scaled to end in 1.
  estimation.model.pop_back();
  if (!estimation.refine(HomographyRefineCallback(), estimation.model)) ALG_LOG_WARN("Homography refine failed!\n");
  estimation.model.push_back(1);
  return true;
}

bool EstimateAffine2D(Estimation &estimation) {
  constexpr int kModelPoints = 3;
  if (!estimation.find(YRA_HERE, Affine2DEstimatorCallback(), kModelPoints, 0.99f)) return false;
  // Three pairs determine an affine transform exactly and leave no error to reduce. The count is
  // taken after find, so it also holds when RANSAC has kept just three.
  if (estimation.pairs() > kModelPoints && !estimation.refine(Affine2DRefineCallback(), estimation.model))
    ALG_LOG_WARN("Affine2D refine failed!\n");
  return true;
}

bool EstimateAffinePartial2D(Estimation &estimation) {
  constexpr int kModelPoints = 2;
  // Goes straight to RANSAC whatever method the record names, even when there are just two pairs.
  if (!estimation.findInliers(AffinePartial2DEstimatorCallback(), kModelPoints, 0.99f)) return false;
  if (estimation.pairs() == kModelPoints) return true;
  Model &m = estimation.model;
  // A turn with a scale has the rows (a, -b, x) and (b, a, y), so four numbers describe it.
  // Refining these instead of all six keeps the result in that form: {0, -2, 5, 2, 0, 7} becomes
  // {0, 2, 5, 7}, and the line that fills m again restores the six.
  std::vector<double> p = {m[0], m[3], m[2], m[5]};
  if (!estimation.refine(AffinePartial2DRefineCallback(), p)) ALG_LOG_WARN("AffinePartial2D refine failed!\n");
  m = {p[0], -p[1], p[2], p[1], p[0], p[3]};
  return true;
}

// The default takes the one kind left over, which relies on EstimateTransform having checked the
// range of the type.
bool estimate(Estimation &estimation, const Param &param) {
  switch (param.type) {
    case ZQYRA_ALG_UTILS_TRANSFORM_TYPE_HOMOGRAPHY:
      return EstimateHomograhpy(estimation, param.method == ZQYRA_ALG_UTILS_ESTIMATE_METHOD_RANSAC);
    case ZQYRA_ALG_UTILS_TRANSFORM_TYPE_AFFINE:
      return EstimateAffine2D(estimation);
    default:
      return EstimateAffinePartial2D(estimation);
  }
}

// Refuses a model that the matrix cannot hold: 1e39 passes for doubles but not for floats. A NaN
// fails the comparison too, so it is refused along with the infinities.
bool fitsInto(const Model &model, kepo_matrix_t M) {
  const double largest = KEPO_Matrix_Type(M) == KEPO_MATRIX_32F ? FLT_MAX : DBL_MAX;
  return std::all_of(model.begin(), model.end(), [=](double value) { return std::abs(value) <= largest; });
}

bool hasElements(kepo_matrix_t matrix, size_t count) {
  if (yra::filter::elementCount(matrix) == static_cast<int64_t>(count)) return true;
  ALG_LOG_WARN("Size mismatch!\n");
  return false;
}

}  // namespace

// Both results are written at the very end, after the estimation, the size checks and the opening
// of the outputs have succeeded. The size of M can be checked only after the estimation, since it
// depends on the kind of model.
int AlgUtilsACCUnit::EstimateTransform(kepo_matrix_t src, kepo_matrix_t dst, kepo_matrix_t mask, kepo_matrix_t M,
                                       Param *param) {
  using yra::Access, yra::Extent, yra::MatrixWindow, yra::openMatrix;
  if (param->type < 0 || param->type >= ZQYRA_ALG_UTILS_TRANSFORM_TYPE_NUM) return -1;
  const int64_t count = yra::filter::elementCount(src);
  // The upper limit keeps the count within the int that pairs() returns.
  if (count != yra::filter::elementCount(dst) || count > INT32_MAX) return -1;
  const MatrixWindow from = openMatrix(src, Access::read, Extent::whole);
  const MatrixWindow to = openMatrix(dst, Access::read, Extent::whole);
  if (!from.data || !to.data) return -1;

  Estimation estimation(Matrix2Vec<Point2f>(from), Matrix2Vec<Point2f>(to), *param);
  if (!estimate(estimation, *param) || !fitsInto(estimation.model, M)) return -1;
  if (!hasElements(M, estimation.model.size()) || (mask && !hasElements(mask, count))) return -1;

  const MatrixWindow model = openMatrix(M, Access::write, Extent::whole);
  const MatrixWindow marks = mask ? openMatrix(mask, Access::write, Extent::whole) : MatrixWindow{};
  if (!model.data || (mask && !marks.data)) return -1;
  Vec2MatrixBase(estimation.model, model);
  if (mask) Vec2MatrixBase(estimation.mask, marks);
  return 0;
}
