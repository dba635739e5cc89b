/*
 * Copies elements between two layouts, and transposes by the same means. copy_strided_dims reduces
 * both windows to shared axes and then takes one of two ways: planes of four-byte words that lie
 * crosswise go through transposeWords in squares of 4 x 4, everything else goes row by row through
 * copyRow. transposeActive only exchanges the sizes and steps of its source window and leaves the
 * rest to that copy.
 */
#include "algutils/src/algutils/common/tensor/strided_copy.h"

#include <algorithm>

#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/element_types.h"
#include "algutils/src/algutils/common/tensor/shared_rows.h"

namespace {

using yra::load;
using yra::MatrixWindow;
using yra::SharedAxis;
using yra::shuffle;
using yra::store;

constexpr int64_t kWord = sizeof(uint32_t);
constexpr int64_t kSide = 4;
using Words = uint32_t __attribute__((vector_size(kSide * kWord)));

// For source rows a, b, c and d, evenLeft is a0 c0 a1 c1 and oddLeft is b0 d0 b1 d1. Interleaving
// these gives a0 b0 c0 d0, the first column, and a1 b1 c1 d1, the second.
void transposeSquare(const uint8_t *src, int64_t srcStep, uint8_t *dst, int64_t dstStep) {
  const auto left = [](Words a, Words b) { return shuffle<0, 4, 1, 5>(a, b); };
  const auto right = [](Words a, Words b) { return shuffle<2, 6, 3, 7>(a, b); };
  const auto row = [=](int y) { return load<Words>(src + y * srcStep); };
  const Words evenLeft = left(row(0), row(2)), evenRight = right(row(0), row(2));
  const Words oddLeft = left(row(1), row(3)), oddRight = right(row(1), row(3));
  store(dst, left(evenLeft, oddLeft));
  store(dst + dstStep, right(evenLeft, oddLeft));
  store(dst + 2 * dstStep, left(evenRight, oddRight));
  store(dst + 3 * dstStep, right(evenRight, oddRight));
}

// Channels that are four bytes together move as one word.
MatrixWindow inWords(MatrixWindow window) {
  // Nothing is computed with the values, so their type may change. A pixel of four bytes then has
  // no channel axis, and can take the way of the transposed words.
  if (KEPO_Matrix_ElementSizeFromType(window.type) == kWord) {
    window.type = KEPO_MATRIX_32S;
    window.channels = 1;
  }
  return window;
}

template <class T>
void copyRow(const uint8_t *src, uint8_t *dst, SharedAxis row) {
  if (row.srcStep == sizeof(T) && row.dstStep == sizeof(T)) {
    // memmove, because source and destination may be the same elements.
    memmove(dst, src, row.count * sizeof(T));
    return;
  }
  for (int64_t i = 0; i < row.count; ++i) store(dst + i * row.dstStep, load<T>(src + i * row.srcStep));
}

}  // namespace

void yra::transposeWords(const uint8_t *src, int64_t srcStep, uint8_t *dst, int64_t dstStep, int64_t rows,
                         int64_t cols) {
  if (rows < kSide || cols < kSide) {
    // Too small for a square: each source column is copied into one destination row.
    for (int64_t x = 0; x < cols; ++x) copyRow<uint32_t>(src + x * kWord, dst + x * dstStep, {rows, srcStep, kWord});
    return;
  }
  // A band of the source is so low that its cache lines stay until their last column is read. The last square of a side
  // reaches back into the one before.
  constexpr int64_t kBand = 64;
  for (int64_t top = 0; top < rows; top += kBand) {
    const int64_t bottom = std::min(top + kBand, rows);
    for (int64_t col = 0; col < cols; col += kSide) {
      // With 6 columns the squares start at 0 and 2, so columns 2 and 3 are written twice with the
      // same values.
      const int64_t x = std::min(col, cols - kSide);
      for (int64_t row = top; row < bottom; row += kSide) {
        const int64_t y = std::min(row, rows - kSide);
        transposeSquare(src + y * srcStep + x * kWord, srcStep, dst + x * dstStep + y * kWord, dstStep);
      }
    }
  }
}

void yra::copy_strided_dims(const MatrixWindow &src, const MatrixWindow &dst) {
  SharedAxes shared(inWords(src), inWords(dst));
  if (shared.srcSize == kWord && shared.crossRows(kSide)) {
    shared.forEachPlane(src.data, dst.data, [](const uint8_t *s, uint8_t *d, SharedAxis srcRow, SharedAxis dstRow) {
      // A step across one matrix's rows is found in the axis that is dense in the other. For 5 x 8
      // packed floats, srcRow is {8, 4, 20} and dstRow {5, 32, 4}, which gives 5 rows and 8
      // columns with steps of 32 and 20.
      transposeWords(s, dstRow.srcStep, d, srcRow.dstStep, dstRow.count, srcRow.count);
    });
    return;
  }
  // Chosen by the bytes of one channel; any size but 1, 2 and 4 is copied as eight bytes.
  const auto copy = shared.srcSize == 1   ? copyRow<uint8_t>
                    : shared.srcSize == 2 ? copyRow<uint16_t>
                    : shared.srcSize == 4 ? copyRow<uint32_t>
                                          : copyRow<uint64_t>;
  shared.forEachRow(src.data, dst.data, copy);
}

// A transposition is a copy from a window whose dimensions have changed places.
bool yra::transposeActive(kepo_matrix_t src, kepo_matrix_t dst, const uint32_t *axis) {
  // Before the announcement, which holds for what is active.
  for (int d = 0; d < KEPO_Matrix_Ndims(src); ++d)
    KEPO_Matrix_SetActiveRange(dst, d, 0, activeRange(src, axis[d]).length);
  const MatrixWindow from = openMatrix(src, Access::read, Extent::active);
  const MatrixWindow to = openMatrix(dst, Access::write, Extent::active);
  if (!from.data || !to.data) return false;
  MatrixWindow turned = from;
  for (int d = 0; d < from.ndims; ++d) {
    // axis must name each dimension once. With {2, 0, 1}, sizes {2, 3, 4} become {4, 2, 3}.
    turned.sizes[d] = from.sizes[axis[d]];
    turned.steps[d] = from.steps[axis[d]];
  }
  copy_strided_dims(turned, to);
  return true;
}
