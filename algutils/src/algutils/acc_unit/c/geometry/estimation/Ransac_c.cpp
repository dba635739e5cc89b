/*
 * Finds the model that the largest number of pairs agrees with. run lets SubsetDrawer pick small
 * random subsets, has the callback fit a model to each and measure it against all pairs, and keeps
 * the best model with its mask. Each improvement lowers the limit on the rounds, since fewer
 * outliers make a clean subset likelier. setCallback must come before run, which otherwise returns
 * false.
 */
#include "algutils/src/algutils/acc_unit/c/geometry/estimation/Ransac_c.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <cstdlib>

namespace algutils {
namespace {

// Draws subsets of different pairs. The numbers are those of rand after srand(-1), but that generator is the
// application's.
class SubsetDrawer {
 public:
  SubsetDrawer(const Points &allSrc, const Points &allDst, int size)
      : src(size), dst(size), allSrc_(allSrc), allDst_(allDst), indices_(size) {
    // The generator must be zeroed before this call, which its initialiser does.
    initstate_r(UINT32_MAX, reinterpret_cast<char *>(state_), sizeof state_, &generator_);
  }
  // generator_ points into state_, so a copy would go on using the state of the original.
  SubsetDrawer(const SubsetDrawer &) = delete;
  SubsetDrawer &operator=(const SubsetDrawer &) = delete;

  // False when the callback has refused them all.
  bool drawGood(const Estimator::Callback &callback) {
    constexpr int kAttempts = 10000;
    for (int attempt = 0; attempt < kAttempts; ++attempt) {
      draw();
      if (callback.isGoodSubset(src, dst, static_cast<int>(src.size()))) return true;
    }
    return false;
  }

  Points src, dst;

 private:
  void draw() {
    for (size_t i = 0; i < indices_.size(); ++i) {
      do {
        int32_t number;
        random_r(&generator_, &number);
        indices_[i] = number % allSrc_.size();
      } while (std::count(indices_.begin(), indices_.begin() + i, indices_[i]) > 0);
      src[i] = allSrc_[indices_[i]];
      dst[i] = allDst_[indices_[i]];
    }
  }

  const Points &allSrc_, &allDst_;
  std::vector<size_t> indices_;
  int32_t state_[32] = {};
  random_data generator_{};
};

}  // namespace

int RANSACEstimator::iterationsNeeded(double outlierRatio, int atMost) const {
  const double spoilt = 1 - std::pow(1 - outlierRatio, modelPoints_);  // the chance of an outlier in a subset
  if (spoilt < DBL_MIN) return 0;
  const double logRisk = std::log(std::max(1 - confidence_, DBL_MIN)), logSpoilt = std::log(spoilt);
  // Compared before dividing, so the quotient stays below atMost and fits an int. A spoilt that
  // rounds to 1 has the logarithm 0 and also ends here.
  if (logSpoilt >= 0 || -logRisk >= atMost * -logSpoilt) return atMost;
  // With half the pairs outliers, four points and a confidence of 0.99, spoilt is 1 - 0.0625 =
  // 0.9375 and the result -4.605 / -0.0645, rounded to 71.
  return static_cast<int>(std::lround(logRisk / logSpoilt));
}

bool RANSACEstimator::run(const Points &src, const Points &dst, Model &model, std::vector<uint8_t> &mask) const {
  const auto count = static_cast<int64_t>(src.size());
  if (!callback_ || !(confidence_ > 0 && confidence_ < 1) || count < modelPoints_ || dst.size() != src.size())
    return false;
  mask.assign(count, 1);
  if (count == modelPoints_) return callback_->estimateModels(src, dst, model) > 0;

  const auto isInlier = [limit = static_cast<float>(threshold_ * threshold_)](float err) { return err <= limit; };
  SubsetDrawer subset(src, dst, modelPoints_);
  Model candidate;
  std::vector<float> err;
  // A model must have at least modelPoints_ inliers to be kept; on a tie the earlier one stays.
  int64_t mostInliers = modelPoints_ - 1;
  for (int iter = 0, iters = std::max(maxIters_, 1); iter < iters && subset.drawGood(*callback_); ++iter) {
    if (callback_->estimateModels(subset.src, subset.dst, candidate) < 1) continue;
    callback_->computeResiduals(src, dst, candidate, err);
    const int64_t inliers = std::count_if(err.begin(), err.end(), isInlier);
    if (inliers <= mostInliers) continue;
    mostInliers = inliers;
    model = candidate;
    std::transform(err.begin(), err.end(), mask.begin(), isInlier);
    // The current limit is passed as the maximum, so it can only fall. Without outliers it becomes
    // 0 and the loop ends.
    iters = iterationsNeeded(static_cast<double>(count - inliers) / count, iters);
  }
  if (mostInliers < modelPoints_) mask.clear();
  return !mask.empty();
}

}  // namespace algutils
