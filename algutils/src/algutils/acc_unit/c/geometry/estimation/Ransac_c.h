// RANSAC: fits models to random subsets of point pairs and keeps the one that explains the most pairs.
#pragma once

#include <cstdint>

#include "algutils/src/algutils/acc_unit/c/geometry/estimation/points.h"

namespace algutils {

// src and dst have the same length throughout.
class Estimator {
 public:
  // What an estimator knows of a kind of transform.
  class Callback {
   public:
    virtual ~Callback() = default;
    // Answers the number of models: 1, or 0 when the pairs are too few or determine no finite one.
    virtual int estimateModels(const Points &src, const Points &dst, Model &model) const = 0;
    // For each pair, the squared distance from the image of its source to its destination.
    virtual void computeResiduals(const Points &src, const Points &dst, const Model &model,
                                  std::vector<float> &err) const = 0;
    // Whether the first pairs are worth a fit.
    virtual bool isGoodSubset(const Points &src, const Points &dst, int count) const = 0;
  };

  virtual ~Estimator() = default;
  // The callback is borrowed.
  virtual void setCallback(const Callback *callback) = 0;
  // True when there is a model; then the mask has 1 for each inlier and 0 for the other pairs.
  virtual bool run(const Points &src, const Points &dst, Model &model, std::vector<uint8_t> &mask) const = 0;
};

// Every run draws the same sequence from a generator of its own.
class RANSACEstimator : public Estimator {
 public:
  // modelPoints pairs determine a model. An inlier lands at most `threshold` from its destination. The confidence,
  // above 0 and below 1, is the wanted probability that one subset was free of outliers.
  RANSACEstimator(int modelPoints, double threshold, double confidence, int maxIters)
      : modelPoints_(modelPoints), threshold_(threshold), confidence_(confidence), maxIters_(maxIters) {}

  void setCallback(const Callback *callback) override { callback_ = callback; }
  bool run(const Points &src, const Points &dst, Model &model, std::vector<uint8_t> &mask) const override;

 private:
  int iterationsNeeded(double outlierRatio, int atMost) const;

  const Callback *callback_ = nullptr;
  const int modelPoints_;
  const double threshold_, confidence_;
  const int maxIters_;
};

// By the normalised direct linear transform, through all pairs.
class HomographyEstimatorCallback : public Estimator::Callback {
 public:
  int estimateModels(const Points &src, const Points &dst, Model &model) const override;
  void computeResiduals(const Points &src, const Points &dst, const Model &model,
                        std::vector<float> &err) const override;
  bool isGoodSubset(const Points &src, const Points &dst, int count) const override;
};

// Through the first three pairs; where these lie on a line and there are more, through three that span a triangle.
class Affine2DEstimatorCallback : public Estimator::Callback {
 public:
  int estimateModels(const Points &src, const Points &dst, Model &model) const override;
  void computeResiduals(const Points &src, const Points &dst, const Model &model,
                        std::vector<float> &err) const override;
  bool isGoodSubset(const Points &src, const Points &dst, int count) const override;
};

// A turn, a scale and a shift, through the first two pairs.
class AffinePartial2DEstimatorCallback : public Affine2DEstimatorCallback {
 public:
  int estimateModels(const Points &src, const Points &dst, Model &model) const override;
};

}  // namespace algutils
