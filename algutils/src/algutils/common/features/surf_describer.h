// The orientation and the descriptor of SURF keypoints.
#pragma once

#include <array>

#include "algutils/src/algutils/common/features/keypoints.h"

namespace algutils {

// A window around a keypoint is reduced to a patch of this side, whose 20 x 20 gradients make the descriptor.
constexpr int kSurfPatch = 21;

// The share that a source pixel has in a pixel of an area resize.
struct AreaTap {
  int source, destination;
  float weight;
};

struct SurfDescription {
  Mat image;        // 8U
  Mat sum;          // its integral image, without gaps
  Mat descriptors;  // 32F; without data only the orientations are found
  bool extended;    // 128 values, else 64
  bool upright;     // every angle is 270
  // Work memory: side² bytes and 2 side taps, where side is the largest windowSide of the keypoints.
  uint8_t *window;
  AreaTap *taps;
};

// Sets the angle of keypoints and writes their rows of the descriptors; an index is that of a keypoint. One that is too
// small, too large or too far outside the picture gets the size -1, and its row stays as it was.
class SURFInvoker : public ParallelLoopBody {
 public:
  SURFInvoker(const SurfDescription &job, KeyPoint *keypoints);
  void operator()(const Range &range) const override;

  // Fills side x side bytes with the picture around the keypoint, turned to its direction.
  virtual void sampleOrientedPatch(uint8_t *window, int side, const KeyPoint &keypoint, float sin_dir,
                                   float cos_dir) const;
  // Reduces a square window to the patch, which is not larger, by the means of areas.
  virtual void describePatch(const Mat &window, const Mat &patch) const;

  // The side of a keypoint's window in a picture with this integral image; 0 when its size cannot be described.
  static int windowSide(float size, const Mat &sum);

 protected:
  // Where the first pixel of a turned window lies in the picture.
  struct Corner {
    float x, y;
  };
  static Corner cornerOf(int side, const KeyPoint &keypoint, float sin_dir, float cos_dir);

  const SurfDescription &job_;

 private:
  struct OrientationSample {
    float x, y, weight;
  };

  bool orient(KeyPoint &keypoint) const;
  void sampleUprightPatch(uint8_t *window, int side, const KeyPoint &keypoint) const;
  void describe(const KeyPoint &keypoint, int side, float *descriptor) const;

  KeyPoint *const keypoints_;
  std::array<OrientationSample, 113> orientationSamples_;  // the whole places within 6 steps of the centre
  float descriptorWeights_[kSurfPatch - 1][kSurfPatch - 1];
};

}  // namespace algutils
