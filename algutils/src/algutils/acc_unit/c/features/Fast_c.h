// FAST corners: pixels around which more than half of a circle, in one run, is darker or brighter by over a threshold.
#pragma once

#include "algutils/src/algutils/common/features/keypoints.h"

namespace yra::features {

struct FastOptions {
  int threshold;  // taken as 0 to 255
  bool nonmax;    // only corners whose score is above those of their eight neighbours; without it every response is 0
  uint8_t *work;  // fastWorkBytes
};

constexpr int64_t fastWorkBytes(int cols) {
  return int64_t{4} * cols;
}

// By the pixels of the circle. They append the corners of an 8U picture row by row, none within 3 pixels of its edge.
// A corner's score is the largest threshold at which it still is one.
void detectFast16(const Mat &image, KeyPointList &keypoints, const FastOptions &options);
void detectFast12(const Mat &image, KeyPointList &keypoints, const FastOptions &options);
void detectFast8(const Mat &image, KeyPointList &keypoints, const FastOptions &options);

// Type 0: 8 pixels, 1: 12, 2: 16. Any other does nothing.
void detectFast(const Mat &image, KeyPointList &keypoints, const FastOptions &options, int type);

}  // namespace yra::features
