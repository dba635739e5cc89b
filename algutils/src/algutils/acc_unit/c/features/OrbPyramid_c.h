// The scale pyramid of ORB: all levels in one buffer, each inside a mirrored frame, so that reads around a keypoint
// need no test.
#pragma once

#include "algutils/src/algutils/acc_unit/c/features/Orb_c.h"

namespace yra::features {

// The side of a described patch, and the distance that keypoints keep from the edge of their level.
constexpr int kOrbPatch = 31, kOrbEdge = 31;

struct OrbLevel {
  Mat image;    // without its frame
  float scale;  // from the level to the source
  int keypoints;
};

class OrbPyramid {
 public:
  // Lays out the first `levels` levels, less those that are too small to hold a keypoint.
  OrbPyramid(const Mat &source, const OrbParam &param, int64_t levels);

  // Takes the unit's scratch memory and fills the levels. False when they are too large or there is no memory.
  bool build(AlgUtilsACCUnit &unit);

  int size() const { return size_; }
  OrbLevel &operator[](int level) const { return levels_[level]; }
  // For detectFast16 on any level.
  uint8_t *fastWork() const { return fastWork_; }
  // A Gaussian of 7 x 7 pixels in place. The frame stays as it is.
  void smooth(int level) const;

 private:
  template <class Place>
  bool layOut(int64_t levels, const Place &place);

  const Mat source_;
  const double scaleFactor_;
  const int firstLevel_;
  bool fits_;
  int size_ = 0;
  int64_t width_ = 0, height_ = 0;  // of the buffer
  OrbLevel *levels_ = nullptr;
  uint8_t *fastWork_ = nullptr;
  float *smoothingRows_ = nullptr;
};

}  // namespace yra::features
