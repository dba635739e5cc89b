// The last steps of Canny's edge detector. A unit classifies each pixel; the map grows the edges by hysteresis.
#pragma once

#include "algutils/src/algutils/common/filter/planes.h"

namespace yra::filter {

// tan 22.5 degrees in 15 fraction bits: where a gradient's direction turns from horizontal to diagonal.
constexpr int32_t kTan22 = 13573;

class EdgeMap {
 public:
  // A weak pixel is a local maximum above the lower threshold, an edge one above the higher.
  enum State : uint8_t { kWeak = 0, kNone = 1, kEdge = 2 };

  // Elements that a picture needs of each of the two arrays; more than any memory when it is too large.
  static uint64_t sizeFor(int rows, int cols);
  EdgeMap(int rows, int cols, uint8_t *states, uint32_t *stack);

  // For the states of a row of the picture.
  uint8_t *row(int y) const { return states_ + (y + 1) * step_ + 1; }

  // When all rows are filled: writes 255 for the edges and the weak pixels that are connected to one, else 0.
  void writeEdges(const MatrixView<uint8_t> &dst);

 private:
  void growFrom(uint32_t place);

  const int rows_, cols_;
  const int64_t step_;
  uint8_t *const states_;  // inside a frame of kNone, so that every pixel has eight neighbours
  uint32_t *const stack_;
};

}  // namespace yra::filter
