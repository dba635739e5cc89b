// What the decoders of DETR and of the vision-language head share. Their thresholds come in matrices, and their
// candidates are rows of the result whose boxes are still in pixels of the network's input.
#pragma once

#include <cstring>

#include "algutils/src/algutils/common/detection.h"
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

// Does what suppress does, for thousands of upright boxes: it lays them out by columns and compares many in one step.
class BoxSuppression {
 public:
  static constexpr uint64_t kFloatsPerBox = 6;

  // In memory of so many floats for each box.
  template <class Candidate>
  static void run(Candidate *candidates, int64_t count, const NmsLimits &limits, float *work) {
    const BoxSuppression boxes(work, count);
    for (int64_t i = 0; i < count; ++i) boxes.set(i, candidates[i].box, candidates[i].score, candidates[i].class_id);
    for (int64_t i = 0; i < count; ++i) {
      if (boxes.score_[i] != 0) boxes.compareWithLater(i, limits);
      candidates[i].score = boxes.score_[i];
    }
  }

 private:
  BoxSuppression(float *work, int64_t count)
      : count_(count),
        x_(work),
        y_(x_ + count),
        width_(y_ + count),
        height_(width_ + count),
        score_(height_ + count),
        class_(reinterpret_cast<int32_t *>(score_ + count)) {}

  void set(int64_t i, const Box &box, float score, int32_t class_id) const {
    x_[i] = box.x;
    y_[i] = box.y;
    width_[i] = box.width;
    height_[i] = box.height;
    score_[i] = score;
    class_[i] = class_id;
  }
  Box box(int64_t i) const { return {x_[i], y_[i], width_[i], height_[i]}; }
  void compareWithLater(int64_t i, const NmsLimits &limits) const;

  const int64_t count_;
  float *const x_, *const y_, *const width_, *const height_, *const score_;
  int32_t *const class_;
};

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
