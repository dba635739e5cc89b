/*
 * Builds integral images with a vector loop for plain 32-bit sums, while squares and
 * floating-point sums are left to the scalar loop of the shared row function. That loop also
 * finishes the columns after the last full block, going on from the running sum handed back to it.
 * Callers check the windows before integrating, as the integration itself tests nothing.
 */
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
  // The sum of the row's pixels before the current block, repeated in all four lanes.
  Longs before = {};
  int x = 0;
  for (; x <= cols - 8; x += 8) {
    const auto bytes = bitCast<Bytes>(Pair{load<uint64_t>(pixels + x), 0});
    auto words = bitCast<Words>(shuffle<0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23>(bytes, Bytes{}));
    // Adding the words shifted by 1, 2 and then 4 lanes gives prefix sums. Pixels 1 to 8 become 1,
    // 3, 5, 7, 9, 11, 13, 15, then 1, 3, 6, 10, 14, 18, 22, 26, and at last 1, 3, 6, 10, 15, 21,
    // 28, 36. Sixteen bits suffice, as 8 * 255 is 2040.
    words += shuffle<7, 8, 9, 10, 11, 12, 13, 14>(kZero, words);
    words += shuffle<6, 7, 8, 9, 10, 11, 12, 13>(kZero, words);
    words += shuffle<4, 5, 6, 7, 8, 9, 10, 11>(kZero, words);
    const Longs halves[] = {before + bitCast<Longs>(shuffle<0, 8, 1, 9, 2, 10, 3, 11>(words, kZero)),
                            before + bitCast<Longs>(shuffle<4, 12, 5, 13, 6, 14, 7, 15>(words, kZero))};
    for (int k = 0; k < 2; ++k) {
      const auto upper = load<Longs>(reinterpret_cast<const uint8_t *>(above + x + 4 * k));
      store(reinterpret_cast<uint8_t *>(sums + x + 4 * k), upper + halves[k]);
    }
    // The last lane holds the sum up to the block's eighth pixel, where the next block goes on.
    before = shuffle<3, 3, 3, 3>(halves[1], halves[1]);
  }
  running = before[0];
  return x;
}

struct PortableBlocks {
  template <bool kSquares, class Sum>
  static int add(const uint8_t *pixels, const Sum *above, Sum *sums, int cols, Sum &running) {
    // Floating-point sums depend on the order of adding, so they stay out of the vector loop.
    if constexpr (std::is_integral_v<Sum> && !kSquares) return addBlocks(pixels, above, sums, cols, running);
    return 0;
  }
};

}  // namespace

bool canIntegrate(const MatrixWindow &picture, const MatrixWindow &sums) {
  if (picture.type != KEPO_MATRIX_8U || sums.type < KEPO_MATRIX_32S || sums.type > KEPO_MATRIX_64F) return false;
  if (!picture.data || !sums.data || !isPlane(picture) || !isPlane(sums) || overlap(picture, sums)) return false;
  const int margin = sums.sizes[1] - picture.sizes[1];
  // Both sizes must grow alike: 480 by 640 pixels take sums of 480 by 640 or 481 by 641, but not
  // 481 by 640.
  return (margin == 0 || margin == 1) && sums.sizes[0] - picture.sizes[0] == margin;
}

void integrate(const MatrixWindow &picture, const MatrixWindow &sums, bool squares) {
  integrateBy<PortableBlocks>(picture, sums, squares);
}

bool Integrals::open(const kepo_matrix_t *src, const kepo_matrix_t *sum, const kepo_matrix_t *sqsum, uint32_t i) {
  picture = openMatrix(src[i], Access::read, Extent::whole);
  sums = sum ? openMatrix(sum[i], Access::write, Extent::whole) : MatrixWindow{};
  squares = sqsum ? openMatrix(sqsum[i], Access::write, Extent::whole) : MatrixWindow{};
  return (!sum || canIntegrate(picture, sums)) && (!sqsum || canIntegrate(picture, squares)) && !overlap(sums, squares);
}

}  // namespace yra::filter
