// The light types of the feature detectors.
#pragma once

#include <cstdint>
#include <tuple>

namespace algutils {

// A view of a plane. It owns nothing: the planes of a detector lie in its unit's scratch memory.
struct Mat {
  int rows = 0;
  int cols = 0;
  int type = 0;  // KEPO_MATRIX_8U, _32S or _32F
  uint8_t *data = nullptr;
  int step = 0;  // bytes

  template <class T = uint8_t>
  T *row(int64_t y) const {
    return reinterpret_cast<T *>(data + y * step);
  }
};

// A row of a keypoints matrix holds the same fields as seven floats.
struct KeyPoint {
  float x, y;
  float size;   // diameter of the described region
  float angle;  // degrees; -1 without an orientation
  float response;
  int32_t octave;
  int32_t class_id;  // SURF: the sign of the Hessian's trace
};

// The strongest keypoint first.
struct KeypointGreater {
  bool operator()(const KeyPoint &a, const KeyPoint &b) const {
    return std::tie(a.response, a.size, a.octave, a.y, b.x) > std::tie(b.response, b.size, b.octave, b.y, a.x);
  }
};

// Half open.
struct Range {
  int start, end;
};

// Work for each index of a range. The detectors run it on the caller's thread.
class ParallelLoopBody {
 public:
  virtual ~ParallelLoopBody() = default;
  virtual void operator()(const Range &range) const = 0;
};

}  // namespace algutils
