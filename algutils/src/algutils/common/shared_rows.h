// Walks two matrices of the same sizes side by side, in rows as long as their layouts allow: two dense matrices are one
// row, in whatever order their dimensions are stored.
//
//   yra::forEachSharedRow(src, dst, [](const uint8_t *s, uint8_t *d, const yra::SharedAxis &row) {
//     for (int64_t i = 0; i < row.count; ++i) d[i * row.dstStep] = s[i * row.srcStep];
//   });
#pragma once

#include "algutils/include/kepo_access.h"

namespace yra {

// So many elements, each of one channel, evenly spaced in either matrix. Steps are in bytes.
struct SharedAxis {
  int64_t count;
  int64_t srcStep;
  int64_t dstStep;
};

// What the matrices have in common: dimensions and source channels, the row last.
struct SharedAxes {
  SharedAxes(const MatrixWindow &src, const MatrixWindow &dst);

  SharedAxis axes[KEPO_MATRIX_MAX_DIMS + 1];
  int count = 0;

 private:
  void insert(const SharedAxis &axis);
  void merge();
  void turnShortRows();
};

template <class Row>
void walkShared(const SharedAxis *axis, const SharedAxis *last, const uint8_t *src, uint8_t *dst, const Row &row) {
  if (axis == last) {
    row(src, dst, *axis);
    return;
  }
  for (int64_t i = 0; i < axis->count; ++i) {
    walkShared(axis + 1, last, src + i * axis->srcStep, dst + i * axis->dstStep, row);
  }
}

template <class Row>
void forEachSharedRow(const MatrixWindow &src, const MatrixWindow &dst, const Row &row) {
  const SharedAxes shared(src, dst);
  walkShared(shared.axes, shared.axes + shared.count - 1, src.data, dst.data, row);
}

}  // namespace yra
