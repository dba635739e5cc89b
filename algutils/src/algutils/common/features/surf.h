// SURF from the caller's matrices to the caller's matrices. A unit brings the builder of the Hessian layers and the
// describer; all memory is the unit's scratch.
#pragma once

#include "algutils/src/algutils/common/features/surf_describer.h"
#include "algutils/src/algutils/common/features/surf_detector.h"

namespace yra::features {

using SurfParam = decltype(zqyra_alg_utils_feature_detect_param_tag::surf);

// The steps of one call, in their order.
class SurfRun {
 public:
  SurfRun(AlgUtilsACCUnit &unit, const SurfParam &param, const FeatureCall &call);

  // Opens the matrices, reads given keypoints, takes the memory and integrates. False: nothing was written.
  bool prepare();
  const algutils::HessianStack &stack() const { return stack_; }
  // Leaves the keypoints that the mask lets through, the strongest first.
  void detectSurfKeypoints(const algutils::SURFBuildInvoker &builder);
  const algutils::SurfDescription &description() const { return description_; }
  KeyPoint *keypoints() const { return keypoints_.begin(); }
  // Writes the first keypoints that can be described, as many as the results hold.
  void describe(const algutils::SURFInvoker &describer);

 private:
  template <class Visit>
  void forEachLayer(const Visit &visit) const;
  bool takeMemory();
  void placeLayers(float *planes);
  void integrateMask();

  AlgUtilsACCUnit &unit_;
  const SurfParam &param_;
  const FeatureCall &call_;
  const FeatureResults results_;
  KeyPointList keypoints_;
  Mat mask_;
  uint8_t *binaryMask_ = nullptr;
  algutils::HessianStack stack_{};
  algutils::SurfDescription description_{};
};

// 0, or -1 with the results as they were.
template <class Builder, class Describer>
int detectAndComputeSurf(AlgUtilsACCUnit &unit, const SurfParam &param, const FeatureCall &call) {
  SurfRun run(unit, param, call);
  if (!run.prepare()) return -1;
  if (!call.useProvidedKeypoints) run.detectSurfKeypoints(Builder(run.stack()));
  run.describe(Describer(run.description(), run.keypoints()));
  return 0;
}

}  // namespace yra::features
