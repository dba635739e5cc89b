// What the detectors share: their list of keypoints, and the matrices through which keypoints come and go.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/inner/algutils/FeatureDefine.h"

namespace yra::features {

using algutils::KeyPoint;
using algutils::Mat;

// A growable array in a unit's scratch vector, whose memory stays from call to call. Growing moves the keypoints, and
// throws when there is no memory.
class KeyPointList {
 public:
  explicit KeyPointList(AlgUtilsACCUnit &unit) : bytes_(unit.scratch_vector) {}

  int size() const { return size_; }
  KeyPoint *begin() const { return reinterpret_cast<KeyPoint *>(bytes_.data()); }
  KeyPoint *end() const { return begin() + size_; }
  KeyPoint &operator[](int index) const { return begin()[index]; }

  // New keypoints are undefined.
  void resize(int size) {
    if (size * sizeof(KeyPoint) > bytes_.size()) bytes_.resize(2 * sizeof(KeyPoint) * size);
    size_ = size;
  }
  void push_back(const KeyPoint keypoint) {
    resize(size_ + 1);
    end()[-1] = keypoint;
  }
  // Of the keypoints from `first` on; the others keep their order.
  template <class Predicate>
  void removeIf(const Predicate &predicate, int first = 0) {
    size_ = static_cast<int>(std::remove_if(begin() + first, end(), predicate) - begin());
  }

 private:
  std::vector<uint8_t> &bytes_;
  int size_ = 0;
};

struct FeatureCall {
  kepo_matrix_t src;
  kepo_matrix_t mask;  // may be null
  kepo_matrix_t keypoints;
  kepo_matrix_t descriptors;  // may be null
  bool useProvidedKeypoints;
};

// Announces the read of a matrix of two dimensions. Without data when that fails or the columns have gaps.
Mat readPlane(kepo_matrix_t matrix);

// Appends the active rows of a keypoints matrix, less those with a number that is not finite. False: not readable.
bool readKeypoints(kepo_matrix_t matrix, KeyPointList &list);

// The matrices of the results, announced for writing.
class FeatureResults {
 public:
  explicit FeatureResults(const FeatureCall &call);
  explicit operator bool() const { return keypoints_.data && (descriptors_.data || !call_.descriptors); }

  int capacity() const { return keypoints_.rows; }
  // Without data when none are asked for. Row i belongs to keypoint i.
  const Mat &descriptors() const { return descriptors_; }
  // Writes a list that fits, and makes its rows the active ones of both matrices.
  void publish(const KeyPointList &list) const;

 private:
  const FeatureCall &call_;
  Mat keypoints_, descriptors_;
};

constexpr float kRadiansPerDegree = 0.017453292f;

// The direction of (x, y) from 0 to 360 degrees, to about a hundredth of a degree.
inline float atan2deg(float y, float x) {
  const float ax = std::abs(x), ay = std::abs(y);
  const float c = std::min(ax, ay) / (std::max(ax, ay) + 2.220446e-16f), t = c * c;
  float angle = c * std::fma(std::fma(std::fma(-2.5397246f, t, 8.9140005f), t, -18.667446f), t, 57.283627f);
  if (ax < ay) angle = 90 - angle;
  if (x < 0) angle = 180 - angle;
  return y < 0 ? 360 - angle : angle;
}

}  // namespace yra::features
