#include "algutils/src/algutils/common/filter/integral.h"

namespace yra::filter {
namespace {

using Words = uint16_t __attribute__((vector_size(16)));
using Longs = uint32_t __attribute__((vector_size(16)));

// Whole numbers may be added in any order: eight pixels are summed up within a vector, in three steps. Answers how
// many columns are done, and their sum in `running`.
int addBlocks(const uint8_t *pixels, const uint32_t *above, uint32_t *sums, int cols, uint32_t &running) {
  using Bytes = uint8_t __attribute__((vector_size(16)));
  using Pair = uint64_t __attribute__((vector_size(16)));
  static_assert(__BYTE_ORDER__ == __ORDER_LITTLE_ENDIAN__, "a lane is widened by a zero behind it");
  constexpr Words kZero = {};
  Longs before = {};
  int x = 0;
  for (; x <= cols - 8; x += 8) {
    const auto bytes = bitCast<Bytes>(Pair{load<uint64_t>(pixels + x), 0});
    auto words =
        bitCast<Words>(__builtin_shufflevector(bytes, Bytes{}, 0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23));
    words += __builtin_shufflevector(kZero, words, 7, 8, 9, 10, 11, 12, 13, 14);
    words += __builtin_shufflevector(kZero, words, 6, 7, 8, 9, 10, 11, 12, 13);
    words += __builtin_shufflevector(kZero, words, 4, 5, 6, 7, 8, 9, 10, 11);
    const Longs halves[] = {before + bitCast<Longs>(__builtin_shufflevector(words, kZero, 0, 8, 1, 9, 2, 10, 3, 11)),
                            before + bitCast<Longs>(__builtin_shufflevector(words, kZero, 4, 12, 5, 13, 6, 14, 7, 15))};
    for (int k = 0; k < 2; ++k) {
      const auto upper = load<Longs>(reinterpret_cast<const uint8_t *>(above + x + 4 * k));
      store(reinterpret_cast<uint8_t *>(sums + x + 4 * k), upper + halves[k]);
    }
    before = __builtin_shufflevector(halves[1], halves[1], 3, 3, 3, 3);
  }
  running = before[0];
  return x;
}

template <class Sum, bool kSquares>
void addRow(const uint8_t *pixels, const Sum *above, Sum *sums, int cols) {
  Sum running = 0;
  int x = 0;
  if constexpr (std::is_integral_v<Sum> && !kSquares) x = addBlocks(pixels, above, sums, cols, running);
#pragma GCC unroll 4
  for (; x < cols; ++x) {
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
