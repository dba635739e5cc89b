// Walks two matrices of the same sizes side by side, in rows as long as their layouts allow: two dense matrices are one
// row, in whatever order their dimensions are stored.
//
//   yra::forEachSharedRow(src, dst, [](const uint8_t *s, uint8_t *d, const yra::SharedAxis &row) {
//     for (int64_t i = 0; i < row.count; ++i) d[i * row.dstStep] = s[i * row.srcStep];
//   });
#pragma once

#include "algutils/include/kepo_access.h"

namespace yra {

// The block at index 0 of the dimensions from first up to, but not including, end. Without any dimension left, it is
// one element.
MatrixWindow withoutDimensions(MatrixWindow window, int first, int end);

// A window of the same sizes on other memory, without gaps, the last dimension innermost.
MatrixWindow denseLike(MatrixWindow window, uint32_t type, void *data);

// So many elements, each of one channel, evenly spaced in either matrix. Steps are in bytes.
struct SharedAxis {
  int64_t count;
  int64_t srcStep;
  int64_t dstStep;
};

// What the matrices have in common: dimensions and source channels, the row last.
struct SharedAxes {
  SharedAxes(const MatrixWindow &src, const MatrixWindow &dst);

  // The addresses may be those of any two blocks that are laid out like the windows.
  template <class Row>
  void forEachRow(const uint8_t *src, uint8_t *dst, const Row &row) const {
    walk(axes, axes + count - 1, src, dst, row);
  }

  // Where the matrices are stored in different orders, a row of one is a column of the other. If so, and there are at
  // least so many of both, this makes planes of them and answers true.
  bool crossRows(int atLeast);
  // After crossRows: plane(src, dst, srcRow, dstRow), with the axes that are dense in the source and the destination.
  template <class Plane>
  void forEachPlane(const uint8_t *src, uint8_t *dst, const Plane &plane) const {
    walk(axes, axes + count - 2, src, dst,
         [&](const uint8_t *s, uint8_t *d, const SharedAxis &srcRow) { plane(s, d, srcRow, axes[count - 1]); });
  }

  SharedAxis axes[KEPO_MATRIX_MAX_DIMS + 1];
  int count = 0;
  const int srcSize, dstSize;  // bytes of one channel of an element

 private:
  template <class Row>
  static void walk(const SharedAxis *axis, const SharedAxis *last, const uint8_t *src, uint8_t *dst, const Row &row) {
    if (axis == last) return row(src, dst, *axis);
    for (int64_t i = 0; i < axis->count; ++i)
      walk(axis + 1, last, src + i * axis->srcStep, dst + i * axis->dstStep, row);
  }
  void insert(const SharedAxis &axis);
  void merge();
  void turnShortRows();
};

template <class Row>
void forEachSharedRow(const MatrixWindow &src, const MatrixWindow &dst, const Row &row) {
  SharedAxes(src, dst).forEachRow(src.data, dst.data, row);
}

}  // namespace yra
