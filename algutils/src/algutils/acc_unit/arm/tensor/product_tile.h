// The register tile of the ARM unit's products of floats.
#pragma once

#include "algutils/src/algutils/common/float4.h"
#include "algutils/src/algutils/common/tensor/matrix_product.h"

namespace yra::product {

// tile[i][j] is the sum over k of factor(k, i) * panel[k][j], fused, in the order of k.
template <int kRows, class Factor>
[[gnu::always_inline]] inline void multiplyTile(const Factor &factor, const float *panel, int64_t depth, float *tile,
                                                int64_t tileStride) {
  using namespace yra::float4;
  constexpr int kVectors = kTileCols / 4;
  Float4 sums[kRows][kVectors] = {};
  for (int64_t k = 0; k < depth; ++k, panel += kTileCols) {
#pragma GCC unroll 6
    for (int i = 0; i < kRows; ++i) {
      const Float4 a = splat(factor(k, i));
#pragma GCC unroll 4
      for (int v = 0; v < kVectors; ++v) sums[i][v] = fma4(loadFloat4(panel + 4 * v), a, sums[i][v]);
    }
  }
#pragma GCC unroll 6
  for (int i = 0; i < kRows; ++i) {
#pragma GCC unroll 4
    for (int v = 0; v < kVectors; ++v) storeFloat4(tile + i * tileStride + 4 * v, sums[i][v]);
  }
}

}  // namespace yra::product
