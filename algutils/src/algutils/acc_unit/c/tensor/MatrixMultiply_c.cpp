// The matrix product with panels of floats, in which the products of 8-bit elements are exact too.
#include "algutils/include/alg_log.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/batch.h"
#include "algutils/src/algutils/common/tensor/matrix_product.h"

namespace {

using namespace yra::product;

struct FloatSums {
  using Packed = float;
  using Sum = float;

  template <int kRows>
  static void multiply(const float *a, const float *b, int64_t depth, float (&tile)[kTileRows][kTileCols]) {
    float sums[kRows][kTileCols] = {};
    for (int64_t k = 0; k < depth; ++k, a += kTileRows, b += kTileCols) {
#pragma GCC unroll 6
      for (int i = 0; i < kRows; ++i) {
#pragma GCC unroll 4  // the vectors, not the elements: GCC would not find them again
        for (int j = 0; j < kTileCols; ++j) sums[i][j] = std::fma(a[i], b[j], sums[i][j]);
      }
    }
    memcpy(tile, sums, sizeof sums);
  }
};

template <class Result>
struct Tile : FloatSums {
  static constexpr auto store = storeWeighted<Result, float>;
};

// Null for types that have no product.
auto multiplyOf(uint32_t a, uint32_t b, uint32_t c) -> decltype(&multiply<float, Tile<float>>) {
  if (a == KEPO_MATRIX_32F && b == a && c == a) return multiply<float, Tile<float>>;
  if (a == KEPO_MATRIX_8S && b == a && c == a) return multiply<int8_t, Tile<int8_t>>;
  if (a == KEPO_MATRIX_8S && b == a && c == KEPO_MATRIX_32S) return multiply<int8_t, Tile<int32_t>>;
  return nullptr;
}

}  // namespace

// A product whose types do not suit is left out.
int AlgUtilsACCUnit::MatrixMultiply(const kepo_matrix_t *matA, uint32_t numA, const kepo_matrix_t *matB, uint32_t numB,
                                    kepo_matrix_t *matC, Param *ctrl) {
  const Batch batch{matA, numA, matB, numB, matC};
  return yra::forEachInBatch({ctrl->beta != 0 ? matC : nullptr}, batch.size(), matC, [&, where = YRA_HERE](uint32_t p) {
    const Operands operands(batch, p, *ctrl);
    if (!operands) return -1;
    const uint32_t typeA = KEPO_Matrix_Type(batch.a(p)), typeB = KEPO_Matrix_Type(batch.b(p));
    if (const auto product = multiplyOf(typeA, typeB, operands.c.type)) return product(*this, operands, *ctrl);
    ALG_LOG_ERR_AT(where, "Data type not supported: %d %d %d\n", typeA, typeB, operands.c.type);
    return -1;
  });
}
