// Matrices as the resize kernels of all units see them: the last two dimensions are the rows and columns of a plane,
// and those before them count planes.
#pragma once

#include <cstdint>

#include "algutils/include/kepo_access.h"
#include "algutils/include/numbers.h"

namespace yra::resize {

struct Plane {
  uint8_t *data;
  int rows, cols;
  int64_t rowStep, colStep;  // bytes

  uint8_t *row(int64_t y) const { return data + y * rowStep; }
};

// Of a window of 2 to 4 dimensions.
inline Plane firstPlane(const MatrixWindow &window) {
  const int rows = window.ndims - 2;
  return {window.data, window.sizes[rows], window.sizes[rows + 1], window.steps[rows], window.steps[rows + 1]};
}

// Calls work(from, to) for each pair of planes of two windows that have the same planes.
template <class Work>
void forEachPlane(const MatrixWindow &src, const MatrixWindow &dst, const Work &work) {
  const int outer = src.ndims > 2 ? src.sizes[0] : 1, inner = src.ndims > 3 ? src.sizes[1] : 1;
  Plane from = firstPlane(src), to = firstPlane(dst);
  for (int p = 0; p < outer; ++p) {
    for (int q = 0; q < inner; ++q) {
      from.data = src.data + p * src.steps[0] + q * src.steps[1];
      to.data = dst.data + p * dst.steps[0] + q * dst.steps[1];
      work(from, to);
    }
  }
}

// Whether both have 2 to 4 dimensions, one element type and the same planes.
bool haveSamePlanes(kepo_matrix_t src, kepo_matrix_t dst);

// Whether the pixels of a row lie side by side, and all steps are whole samples.
bool hasDenseRows(kepo_matrix_t matrix);

// Nearest-neighbour sampling: pixel x of the row becomes the one at byte offsets[x] of the source row.
template <int kPixelBytes>
void gatherRow(const uint8_t *__restrict src, const int32_t *__restrict offsets, uint8_t *__restrict dst, int cols) {
  for (int x = 0; x < cols; ++x) memcpy(dst + x * kPixelBytes, src + offsets[x], kPixelBytes);
}
void gatherRow(const uint8_t *src, const int32_t *offsets, uint8_t *dst, int cols, int pixelBytes);

// The caller's source coordinates of MatrixResizeWithLut: a float for each column, or each row, of the destination.
class PositionTable {
 public:
  explicit PositionTable(kepo_matrix_t table) : window_(openMatrix(table, Access::read, Extent::whole)) {}

  // False also when the access was refused.
  bool holds(int count) const {
    return window_.data && window_.ndims == 1 && window_.type == KEPO_MATRIX_32F && window_.sizes[0] >= count;
  }
  float operator[](int i) const { return load<float>(window_.data + i * window_.steps[0]); }

 private:
  MatrixWindow window_;
};

}  // namespace yra::resize
