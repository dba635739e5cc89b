// The steps of SURF that the ARM unit does in its own way. Their results differ from the portable ones by rounding.
#pragma once

#include "algutils/src/algutils/common/features/surf_describer.h"
#include "algutils/src/algutils/common/features/surf_detector.h"

namespace algutils {

// The boxes of a filter have one area, so their sums are combined as integers and weighted once.
class SURFBuildInvoker_ARM : public SURFBuildInvoker {
 public:
  using SURFBuildInvoker::SURFBuildInvoker;
  void buildHessianLayer(int size, int sampleStep, const Mat &det, const Mat &trace) const override;
};

class SURFInvoker_ARM : public SURFInvoker {
 public:
  using SURFInvoker::SURFInvoker;
  // Bilinear with weights of 12 bits; positions outside the picture move to its edge.
  void sampleOrientedPatch(uint8_t *window, int side, const KeyPoint &keypoint, float sin_dir,
                           float cos_dir) const override;
  // With weights of 8 bits, or of 5 for large windows.
  void describePatch(const Mat &window, const Mat &patch) const override;
};

}  // namespace algutils
