// SURF keypoints: the maxima of the Hessian's determinant over place and scale, by box filters.
#pragma once

#include "algutils/src/algutils/common/features/keypoints.h"

namespace algutils {

// The responses to one filter size at every step-th pixel. Only cells whose filter lies in the picture are written.
struct HessianLayer {
  int size;
  int step;
  int octave;
  Mat det, trace;  // 32F
};

// The side of the grid on which the filters are drawn, and the factor of the mixed derivative's square.
constexpr int kHessianBase = 9;
constexpr float kMixedWeight = 0.81f;

// The layers of all octaves, by growing filter size within each.
struct HessianStack {
  Mat sum;      // the picture's integral image, without gaps
  Mat maskSum;  // that of the mask's set pixels; without data when there is no mask
  HessianLayer *layers;
  int count;
  uint32_t *workRows;  // three rows of sum.cols entries, for a builder
};

// Fills layers; an index is that of a layer.
class SURFBuildInvoker : public ParallelLoopBody {
 public:
  explicit SURFBuildInvoker(const HessianStack &stack) : stack_(stack) {}
  void operator()(const Range &range) const override;
  // Writes nothing when the filter is larger than the picture.
  virtual void buildHessianLayer(int size, int sampleStep, const Mat &det, const Mat &trace) const;

 protected:
  // The samples of a layer whose filter lies in the picture, and the cell of the first.
  struct Grid {
    int rows, cols, margin;
  };
  Grid gridOf(int size, int sampleStep) const;

  const HessianStack &stack_;
};

// Appends the maxima of layers; an index is that of a layer between two others of its octave.
class SURFFindInvoker : public ParallelLoopBody {
 public:
  SURFFindInvoker(const HessianStack &stack, yra::features::KeyPointList &keypoints, float threshold)
      : stack_(stack), keypoints_(keypoints), threshold_(threshold) {}
  void operator()(const Range &range) const override;
  virtual void findLayerMaxima(int octave, int layer, int sampleStep) const;

 private:
  const HessianStack &stack_;
  yra::features::KeyPointList &keypoints_;
  const float threshold_;
};

}  // namespace algutils
