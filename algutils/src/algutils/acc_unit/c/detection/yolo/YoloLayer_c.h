// An output of a YOLO network: images, channels, rows and columns, stored by channels or by cells. Whatever the type of
// its elements, they are read as floats.
#pragma once

#include "algutils/include/kepo_access.h"
#include "algutils/src/algutils/common/detection/detection.h"

class YoloLayer {
 public:
  // False when the access was refused. Type and order may still be unknown; then nothing can be read.
  bool open(kepo_matrix_t matrix);

  uint32_t type() const { return view_.type(); }
  bool hasKnownType() const { return convert_ != nullptr; }
  yra::StorageOrder order() const { return order_; }

  int images() const { return view_.size(0); }
  int channels() const { return view_.size(1); }
  int height() const { return view_.size(2); }
  int width() const { return view_.size(3); }

  const uint8_t *at(int image, int64_t channel, int row = 0, int col = 0) const {
    return view_.at(image, channel, row, col);
  }
  int64_t channelStep() const { return view_.step(1); }
  int64_t rowStep() const { return view_.step(2); }
  int64_t colStep() const { return view_.step(3); }

  // So many elements, a step apart.
  void copy(const uint8_t *from, int64_t step, int count, float *to) const { convert_(from, step, count, factor_, to); }
  // The same, in the tensor's own memory where they stand there as floats side by side, else in the room given.
  const float *read(const uint8_t *from, int64_t step, int count, float *room) const;

 private:
  using Convert = void (*)(const uint8_t *from, int64_t step, int count, float factor, float *to);

  yra::MatrixView<const uint8_t> view_;
  yra::StorageOrder order_ = yra::UNKNOWN_ORDER;
  Convert convert_ = nullptr;
  float factor_ = 1;
};
