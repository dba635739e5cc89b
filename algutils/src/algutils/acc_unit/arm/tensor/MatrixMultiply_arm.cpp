// The matrix product of floats, and that of 8-bit elements with exact 32-bit sums. The portable kernel gets the
// products of all other types.
#include "algutils/include/alg_log.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/acc_unit/arm/tensor/product_tile.h"
#include "algutils/src/algutils/common/batch.h"

namespace {

using namespace yra::product;

// Whether a row of a tile goes into the result as it is, in one piece.
template <class Sum>
bool isPlainCopy(int64_t count, int64_t dstStep, float alpha, float beta) {
  return alpha == 1 && beta == 0 && count == kTileCols && dstStep == sizeof(Sum);
}

// The six factors of a step are lanes of two registers, since six of their own would not be left. This is the row whose
// factor stands first in the register of a row.
constexpr int firstOfRegister(int row) {
  return row < 4 ? 0 : kTileRows - 4;
}

struct FloatTile {
  using Packed = float;
  using Sum = float;

  template <int kRows>
  static void multiply(const float *a, const float *b, int64_t depth, float (&tile)[kTileRows][kTileCols]) {
    const auto factor = [a](int64_t k, int i) {
      const int first = firstOfRegister(i);
      return yra::float4::loadFloat4(a + k * kTileRows + first)[i - first];
    };
    multiplyTile<kRows>(factor, b, depth, &tile[0][0], kTileCols);
  }
  static void store(const float *sums, int64_t count, uint8_t *dst, int64_t dstStep, float alpha, float beta) {
    if (!isPlainCopy<float>(count, dstStep, alpha, beta))
      return storeWeighted<float>(sums, count, dst, dstStep, alpha, beta);
    memcpy(dst, sums, kTileCols * sizeof(float));
  }
};

using Sums4 = uint32_t __attribute__((vector_size(16)));

using Shorts4 = int16_t __attribute__((vector_size(8)));

// Adds factors[kLane] * values[j] to eight sums, which wrap.
template <int kLane>
void addProducts(const int16_t *values, Shorts4 factors, Sums4 &low, Sums4 &high) {
#if defined(__ARM_NEON)
  const int16x8_t lanes = vld1q_s16(values);
  low = vreinterpretq_u32_s32(vmlal_lane_s16(vreinterpretq_s32_u32(low), vget_low_s16(lanes), factors, kLane));
  high = vreinterpretq_u32_s32(vmlal_high_lane_s16(vreinterpretq_s32_u32(high), lanes, factors, kLane));
#else
  for (int j = 0; j < 4; ++j) {
    low[j] += values[j] * factors[kLane];
    high[j] += values[4 + j] * factors[kLane];
  }
#endif
}

// One step of k for the rows of a tile from kRow on.
template <int kRows, int kRow = 0>
[[gnu::always_inline]] inline void addStep(const int16_t *a, const int16_t *b, Sums4 (&sums)[kRows][kTileCols / 4]) {
  constexpr int kFirst = firstOfRegister(kRow);
  const auto factors = yra::load<Shorts4>(reinterpret_cast<const uint8_t *>(a + kFirst));
  addProducts<kRow - kFirst>(b, factors, sums[kRow][0], sums[kRow][1]);
  addProducts<kRow - kFirst>(b + 8, factors, sums[kRow][2], sums[kRow][3]);
  if constexpr (kRow + 1 < kRows) addStep<kRows, kRow + 1>(a, b, sums);
}

struct IntegerTile {
  using Packed = int16_t;
  using Sum = int32_t;

  template <int kRows>
  static void multiply(const int16_t *a, const int16_t *b, int64_t depth, int32_t (&tile)[kTileRows][kTileCols]) {
    Sums4 sums[kRows][kTileCols / 4] = {};
    for (const int16_t *const end = b + depth * kTileCols; b != end; a += kTileRows, b += kTileCols)
      addStep(a, b, sums);
#pragma GCC unroll 24
    for (int v = 0; v < kRows * 4; ++v) memcpy(tile[v / 4] + v % 4 * 4, &sums[v / 4][v % 4], sizeof(Sums4));
  }
  // Weights of 1 and 0 keep the sums exact.
  static void store(const int32_t *sums, int64_t count, uint8_t *dst, int64_t dstStep, float alpha, float beta) {
    if (isPlainCopy<int32_t>(count, dstStep, alpha, beta)) {
      memcpy(dst, sums, kTileCols * sizeof(int32_t));
    } else if (alpha == 1 && (beta == 0 || beta == 1)) {
      for (int64_t j = 0; j < count; ++j, dst += dstStep) {
        const int64_t old = beta == 0 ? 0 : yra::load<int32_t>(dst);
        yra::store(dst, yra::saturate<int32_t>(old + sums[j]));
      }
    } else {
      storeWeighted<int32_t>(sums, count, dst, dstStep, alpha, beta);
    }
  }
};

// Null for a product that is the portable kernel's.
auto multiplyOf(const Batch &batch, uint32_t p) -> decltype(&multiply<float, FloatTile>) {
  const uint32_t a = KEPO_Matrix_Type(batch.a(p)), b = KEPO_Matrix_Type(batch.b(p));
  const uint32_t c = KEPO_Matrix_Type(batch.matC[p]);
  if (a == KEPO_MATRIX_32F && b == a && c == a) return multiply<float, FloatTile>;
  if (a == KEPO_MATRIX_8S && b == a && c == KEPO_MATRIX_32S) return multiply<int8_t, IntegerTile>;
  return nullptr;
}

// Whether a product can be done at all, and its memory is there.
bool prepare(AlgUtilsACCUnit &unit, const Batch &batch, uint32_t p, const Param &param) {
  const bool allBytes = KEPO_Matrix_Type(batch.a(p)) == KEPO_MATRIX_8S &&
                        KEPO_Matrix_Type(batch.b(p)) == KEPO_MATRIX_8S &&
                        KEPO_Matrix_Type(batch.matC[p]) == KEPO_MATRIX_8S;
  if (!allBytes && !multiplyOf(batch, p)) return false;
  const Operands operands(batch, p, param);
  return operands && Panels<float>(unit, operands.a).taken && Panels<int16_t>(unit, operands.a).taken;
}

}  // namespace

int AlgUtilsACCUnit_ARM::MatrixMultiply(const kepo_matrix_t *matA, uint32_t numA, const kepo_matrix_t *matB,
                                        uint32_t numB, kepo_matrix_t *matC, Param *ctrl) {
  const Batch batch{matA, numA, matB, numB, matC};
  // After a failure the portable unit gets the whole batch, and would add beta times a result that is done already.
  if (batch.size() > 1) {
    for (uint32_t p = 0; p < batch.size(); ++p) {
      if (!prepare(*this, batch, p, *ctrl)) return -1;
    }
  }
  return yra::forEachInBatch({ctrl->beta != 0 ? matC : nullptr}, batch.size(), matC, [&](uint32_t p) {
    const auto product = multiplyOf(batch, p);
    if (!product) return AlgUtilsACCUnit::MatrixMultiply(&batch.a(p), 1, &batch.b(p), 1, matC + p, ctrl);
    const Operands operands(batch, p, *ctrl);
    return operands && product(*this, operands, *ctrl) == 0 ? 0 : -1;
  });
}
