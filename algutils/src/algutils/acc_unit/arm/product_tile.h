// The register tile of the ARM unit's products of floats.
#pragma once

#include "algutils/src/algutils/common/float4.h"
#include "algutils/src/algutils/common/matrix_product.h"

namespace yra::product {

// tile[i][j] is the sum over k of a[i * rowStride + k * depthStride] * panel[k][j], fused, in the order of k.
template <int kRows>
[[gnu::always_inline]] inline void multiplyTile(const float *a, int64_t rowStride, int64_t depthStride,
                                                const float *panel, int64_t depth, float *tile, int64_t tileStride) {
  using float4::Float4;
  constexpr int kVectors = kTileCols / 4;
  Float4 sums[kRows][kVectors] = {};
  for (const float *const end = panel + depth * kTileCols; panel != end; a += depthStride, panel += kTileCols) {
#pragma GCC unroll 6
    for (int i = 0; i < kRows; ++i) {
      const Float4 factor = float4::broadcast(a[i * rowStride]);
#pragma GCC unroll 4
      for (int v = 0; v < kVectors; ++v) sums[i][v] = float4::fma(float4::load(panel + 4 * v), factor, sums[i][v]);
    }
  }
#pragma GCC unroll 6
  for (int i = 0; i < kRows; ++i) {
#pragma GCC unroll 4
    for (int v = 0; v < kVectors; ++v) float4::store(tile + i * tileStride + 4 * v, sums[i][v]);
  }
}

}  // namespace yra::product
