// Sparse optical flow by the iterative method of Lucas and Kanade, from the top of a pyramid down. A tracker serves one
// call; pyramids, derivatives and the window lie in the scratch memory of its unit. A unit with vector code replaces
// the three steps of a level.
#pragma once

#include <cfloat>
#include <cmath>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/optical_flow/window.h"

namespace yra::flow {

using Point = zqyra_alg_utils_point2f_tag;

// The points of a call, in pixels of the full picture; `next` in those of the level that was tracked last.
struct Tracks {
  const Point *prev;
  Point *next;
  uint8_t *status;  // 1: tracked, 0: lost
  int64_t count;
};

struct Level {
  int index;  // 0 is the full picture
  ImagePlane prev, next;
  ImagePlane derivatives;  // of prev: pairs of int16_t
};

class PyrLKTracker {
 public:
  static constexpr int kMaxLevel = 5;

  PyrLKTracker(AlgUtilsACCUnit &unit, const zqyra_alg_utils_opticalflow_pyrlk_param_tag &ctrl);

  // The rounded mean of each 2 x 2 block.
  virtual void downsample(const ImagePlane &src, const ImagePlane &dst);
  // The Scharr operator, 32 times the slope. 0, or -1 without memory.
  virtual int calcDeriv(const ImagePlane &image, const ImagePlane &derivatives);
  virtual void trackLevel(const Level &level, const Tracks &tracks);
  // The whole run; err may be null, and gets no values. -2 for lists that do not fit each other, -1 when an access is
  // refused or there is no memory.
  virtual int calc(const kepo_matrix_t *prev_img, const kepo_matrix_t *next_img, kepo_matrix_t prev_pts,
                   kepo_matrix_t next_pts, kepo_matrix_t status, kepo_matrix_t err);

 protected:
  // The window is a Window, or has the same functions.
  template <class AnyWindow>
  void trackPoints(const Level &level, const Tracks &tracks, AnyWindow &window) const;

  const Size winSize;

 private:
  bool fits(int cols, int rows) const { return winSize.x < cols && winSize.y < rows; }
  bool takeMemory(const ImagePlane &full, Tracks &tracks);
  int buildPyramids(const kepo_matrix_t *prev_img, const kepo_matrix_t *next_img);
  // False when the window with this corner leaves the plane, or the corner is no number.
  bool place(Point corner, const ImagePlane &plane, Placement &at) const;
  // Moves `next` from where the search starts to where it ends. False for a point that is lost.
  template <class AnyWindow>
  bool trackPoint(const Level &level, Point prev, Point &next, AnyWindow &window) const;

  AlgUtilsACCUnit &unit_;
  ImagePlane prevPyramid[kMaxLevel + 1], nextPyramid[kMaxLevel + 1];
  int maxLevel;  // during a run the highest level that holds the window
  const bool inputIsPyramid;
  const int maxIters;
  const float epsilon, minEigThreshold;
  uint8_t *levels_ = nullptr;
  int16_t *derivatives_ = nullptr, *columnSums_ = nullptr, *samples_ = nullptr;
};

inline bool PyrLKTracker::place(Point corner, const ImagePlane &plane, Placement &at) const {
  const float x = std::floor(corner.x), y = std::floor(corner.y);
  if (!(x >= 0 && y >= 0 && double{x} < plane.cols - winSize.x && double{y} < plane.rows - winSize.y)) return false;
  const float a = corner.x - x, b = corner.y - y;
  const auto weight = [](float share) { return static_cast<int16_t>(share * 16384 + 0.5f); };
  at = {
      static_cast<int>(x), static_cast<int>(y), {weight((1 - a) * (1 - b)), weight(a * (1 - b)), weight((1 - a) * b)}};
  at.weights[3] = 16384 - at.weights[0] - at.weights[1] - at.weights[2];
  return true;
}

template <class AnyWindow>
bool PyrLKTracker::trackPoint(const Level &level, Point prev, Point &next, AnyWindow &window) const {
  constexpr float kScale = 0x1p-20f;
  const Point half{static_cast<float>(winSize.x / 2), static_cast<float>(winSize.y / 2)};
  Placement at;
  if (!place({prev.x - half.x, prev.y - half.y}, level.prev, at)) return false;
  const Gradients sums = window.sample(level.prev, level.derivatives, at);
  const float a11 = sums.xx * kScale, a12 = sums.xy * kScale, a22 = sums.yy * kScale;
  const float determinant = a11 * a22 - a12 * a12;
  const float minEig =
      (a11 + a22 - std::sqrt((a11 - a22) * (a11 - a22) + 4 * a12 * a12)) / (2.0f * winSize.x * winSize.y);
  if (minEigThreshold > minEig || determinant < FLT_EPSILON) return false;

  const float inverse = 1 / determinant;
  Point corner{next.x - half.x, next.y - half.y}, previous{};
  for (int j = 0; j < maxIters; ++j) {
    if (!place(corner, level.prev, at)) return false;
    const Mismatch mismatch = window.compare(level.next, at);
    const float b1 = mismatch.x * kScale, b2 = mismatch.y * kScale;
    const Point step{(a12 * b2 - a22 * b1) * inverse, (a12 * b1 - a11 * b2) * inverse};
    corner = {corner.x + step.x, corner.y + step.y};
    next = {corner.x + half.x, corner.y + half.y};
    if (step.x * step.x + step.y * step.y <= epsilon) break;
    // A point that swings between two places lies halfway.
    if (j > 0 && std::abs(step.x + previous.x) < 0.01 && std::abs(step.y + previous.y) < 0.01) {
      next = {next.x - step.x * 0.5f, next.y - step.y * 0.5f};
      break;
    }
    previous = step;
  }
  return true;
}

template <class AnyWindow>
void PyrLKTracker::trackPoints(const Level &level, const Tracks &tracks, AnyWindow &window) const {
  const float scale = 1.0f / (1 << level.index);
  for (int64_t i = 0; i < tracks.count; ++i) {
    const Point prev{tracks.prev[i].x * scale, tracks.prev[i].y * scale};
    Point next = level.index == maxLevel ? prev : Point{2 * tracks.next[i].x, 2 * tracks.next[i].y};
    const bool tracked = trackPoint(level, prev, next, window);
    tracks.next[i] = next;
    if (level.index == 0) tracks.status[i] = tracked;
  }
}

}  // namespace yra::flow
