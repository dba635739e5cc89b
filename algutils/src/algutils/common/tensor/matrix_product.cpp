/*
 * Multiplies one row of floats by B in strips of 32 columns, summing over the depth in registers
 * before anything goes to C, and returns the columns done: for 70 it is 64, and multiply() does
 * the rest in tiles.
 */
#include "algutils/src/algutils/common/tensor/matrix_product.h"

#include "algutils/src/algutils/common/float4.h"

int64_t yra::product::multiplyOneRow(const Operands &operands, const Param &param) {
  using namespace yra::float4;
  constexpr int kVectors = 8, kCols = 4 * kVectors;
  const auto &[a, b, c] = operands;
  if (b.lineStep != sizeof(float)) return 0;
  int64_t n = 0;
  for (; n + kCols <= b.count; n += kCols) {
    Float4 sums[kVectors] = {};
    const uint8_t *factor = a.data, *row = b.data + n * sizeof(float);
    for (int64_t k = 0; k < a.depth; ++k, factor += a.depthStep, row += b.depthStep) {
      const Float4 weight = splat(load<float>(factor));
#pragma GCC unroll 8
      for (int v = 0; v < kVectors; ++v) sums[v] = fma4(load<Float4>(row + v * sizeof(Float4)), weight, sums[v]);
    }
    float values[kCols];
#pragma GCC unroll 8
    for (int v = 0; v < kVectors; ++v) storeFloat4(values + 4 * v, sums[v]);
    // Pieces of kTileCols let storeWeighted use its loop of fixed length where C is dense.
    for (int j = 0; j < kCols; j += kTileCols)
      storeWeighted<float>(values + j, kTileCols, c.data + (n + j) * c.steps[1], c.steps[1], param.alpha, param.beta);
  }
  return n;
}
