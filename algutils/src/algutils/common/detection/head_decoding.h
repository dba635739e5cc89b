// What the decoders of DETR and of the vision-language head share. Their thresholds come in matrices, and their
// candidates are rows of the result whose boxes are still in pixels of the network's input.
#pragma once

#include <cstring>

#include "algutils/include/numbers.h"
#include "algutils/src/algutils/common/detection/detection.h"
#include "sdk/core/utils_log.h"

namespace yra {

struct ClassLimits {
  // Of a threshold matrix with at most so many rows. False, after a line in the log, when one cannot be read.
  template <class Config>
  bool read(Where where, const Config &config, int mostRows) {
    nms.all = config.nms_all;
    return readThresholds(where, config.thresh, config.classes, mostRows) &&
           readOverlaps(where, config.nms_class, config.classes);
  }

  const float *firstRow = nullptr, *lastRow = nullptr;  // the least score of each class
  NmsLimits nms{};

 private:
  bool readThresholds(Where where, kepo_matrix_t thresh, int classes, int mostRows);
  bool readOverlaps(Where where, kepo_matrix_t nms_class, int classes);
};

constexpr uint64_t kFloatsToSuppressABox = 6;

// Lays the boxes out by columns, in memory of so many floats for each, so that thousands of them are no burden.
template <class Candidate>
void suppressBoxes(Candidate *candidates, int64_t count, const NmsLimits &limits, float *work) {
  float *const x = work, *const y = x + count, *const width = y + count, *const height = width + count;
  float *const ownLimit = height + count;  // towards boxes of the same class
  int32_t *const classes = reinterpret_cast<int32_t *>(ownLimit + count);
  const float otherLimit = limits.all;
  for (int64_t i = 0; i < count; ++i) {
    x[i] = candidates[i].box.x;
    y[i] = candidates[i].box.y;
    width[i] = candidates[i].box.width;
    height[i] = candidates[i].box.height;
    classes[i] = candidates[i].class_id;
    ownLimit[i] = limits.ofClass ? std::max(std::min(otherLimit, limits.ofClass[classes[i]]), 0.0f) : otherLimit;
  }
  const auto clash = [=](int64_t i, int64_t j) {
    const float limit = select(classes[i] == classes[j], ownLimit[i], otherLimit);
    return overlap({x[i], y[i], width[i], height[i]}, {x[j], y[j], width[j], height[j]}) > limit;
  };
  suppress(candidates, count, clash, [](int64_t, int64_t) { return true; });
}

// The rows of one group, for the best of its candidates that are left.
template <class Candidate>
void writeGroup(const Candidate *candidates, int64_t count, const PictureInNet &picture, ResultRows &rows) {
  rows.beginGroup();
  for (int64_t i = 0; i < count; ++i) {
    void *const place = candidates[i].score > 0 ? rows.place(candidates[i].score) : nullptr;
    if (!place) continue;
    Candidate row = candidates[i];
    row.box = picture.box(row.box);
    memcpy(place, &row, sizeof row);
  }
}

}  // namespace yra
