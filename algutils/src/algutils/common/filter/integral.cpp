#include "algutils/src/algutils/common/filter/integral.h"

namespace yra::filter {
namespace {

template <class Sum, bool kSquares>
void addRow(const uint8_t *pixels, const Sum *above, Sum *sums, int cols) {
  Sum running = 0;
#pragma GCC unroll 8
  for (int x = 0; x < cols; ++x) {
    running += static_cast<Sum>(kSquares ? pixels[x] * pixels[x] : pixels[x]);
    sums[x] = above[x] + running;
  }
}

template <class Sum>
void integrateAs(const GreyView &picture, const MatrixView<Sum> &sums, bool squares) {
  const int margin = sums.cols() - picture.cols();
  const auto add = squares ? addRow<Sum, true> : addRow<Sum, false>;
  // Without a margin, the cleared row is the one above itself.
  std::fill_n(sums.row(0), sums.cols(), Sum{});
  for (int y = 0; y < picture.rows(); ++y) {
    Sum *const row = sums.row(y + margin);
    row[0] = 0;
    add(picture.row(y), sums.row(std::max(y + margin - 1, 0)) + margin, row + margin, picture.cols());
  }
}

}  // namespace

bool canIntegrate(const MatrixWindow &picture, const MatrixWindow &sums) {
  if (picture.type != KEPO_MATRIX_8U || sums.type < KEPO_MATRIX_32S || sums.type > KEPO_MATRIX_64F) return false;
  if (!picture.data || !sums.data || !isPlane(picture) || !isPlane(sums) || overlap(picture, sums)) return false;
  const int margin = sums.sizes[1] - picture.sizes[1];
  return (margin == 0 || margin == 1) && sums.sizes[0] - picture.sizes[0] == margin;
}

void integrate(const MatrixWindow &picture, const MatrixWindow &sums, bool squares) {
  switch (sums.type) {
    case KEPO_MATRIX_32S:
      return integrateAs(GreyView(picture), MatrixView<uint32_t>(sums), squares);
    case KEPO_MATRIX_32F:
      return integrateAs(GreyView(picture), MatrixView<float>(sums), squares);
    default:
      return integrateAs(GreyView(picture), MatrixView<double>(sums), squares);
  }
}

}  // namespace yra::filter
