// Integral images: the sums of a picture's elements, or of their squares, above and to the left of each place.
#pragma once

#include "algutils/src/algutils/common/filter/planes.h"

namespace yra::filter {

// Whether the sums are a plane of 32S, 32F or 64F apart from the 8U picture, and either of its size or a row and a
// column larger.
bool canIntegrate(const MatrixWindow &picture, const MatrixWindow &sums);

// The larger sums begin with a row and a column of zeros. Each row is summed up in the type of the sums, where 32S
// wraps around, and added to the row above.
void integrate(const MatrixWindow &picture, const MatrixWindow &sums, bool squares);

// Entry i of a batch. A result whose list is null has no address.
struct Integrals {
  // Announces the accesses. False unless each result that is asked for can be written.
  bool open(const kepo_matrix_t *src, const kepo_matrix_t *sum, const kepo_matrix_t *sqsum, uint32_t i);

  MatrixWindow picture, sums, squares;
};

template <class Blocks, class Sum, bool kSquares>
void integrateRow(const uint8_t *pixels, const Sum *above, Sum *sums, int cols) {
  Sum running = 0;
  int x = Blocks::template add<kSquares>(pixels, above, sums, cols, running);
#pragma GCC unroll 4
  for (; x < cols; ++x) {
    running += static_cast<Sum>(kSquares ? pixels[x] * pixels[x] : pixels[x]);
    sums[x] = above[x] + running;
  }
}

template <class Blocks, class Sum>
void integrateAs(const GreyView &picture, const MatrixView<Sum> &sums, bool squares) {
  const int margin = sums.cols() - picture.cols();
  const auto add = squares ? integrateRow<Blocks, Sum, true> : integrateRow<Blocks, Sum, false>;
  // Without a margin, the cleared row is the one above itself.
  std::fill_n(sums.row(0), sums.cols(), Sum{});
  for (int y = 0; y < picture.rows(); ++y) {
    Sum *const row = sums.row(y + margin);
    row[0] = 0;
    add(picture.row(y), sums.row(std::max(y + margin - 1, 0)) + margin, row + margin, picture.cols());
  }
}

// integrate with a unit's own vector loop. Blocks::add<kSquares>(pixels, above, sums, cols, running) does the first
// columns of a row, answers how many, and leaves their sum in `running`.
template <class Blocks>
void integrateBy(const MatrixWindow &picture, const MatrixWindow &sums, bool squares) {
  switch (sums.type) {
    case KEPO_MATRIX_32S:
      return integrateAs<Blocks>(GreyView(picture), MatrixView<uint32_t>(sums), squares);
    case KEPO_MATRIX_32F:
      return integrateAs<Blocks>(GreyView(picture), MatrixView<float>(sums), squares);
    default:
      return integrateAs<Blocks>(GreyView(picture), MatrixView<double>(sums), squares);
  }
}

}  // namespace yra::filter
