// C = alpha op(A) op(B) + beta C, in tiles of C whose sums stay in registers while k runs from first to last: so each
// is added up in the order of the plain loop.
//
// The factors are first laid out in panels of floats, as a tile reads them. That also takes care of transposition, gaps
// and 8-bit elements, whose products are exact in a float.
#include <algorithm>
#include <cmath>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_access.h"
#include "algutils/src/algutils/common/batch.h"
#include "algutils/src/algutils/common/element_types.h"
#include "algutils/src/algutils/common/scratch_spans.h"
#include "algutils/src/algutils/common/strided_copy.h"

namespace {

using yra::MatrixWindow;
using Param = zqyra_alg_utils_matrix_multiply_param_tag;

// 12 of the 16 registers of AVX2, 24 of the 32 of NEON.
constexpr int kTileRows = 6, kTileCols = 16;
using Tile = float[kTileRows][kTileCols];
// The panels of A that meet every panel of B stay in the second-level cache.
constexpr int64_t kBlockBytes = 256 << 10;

// The rows of op(A) or the columns of op(B): so many lines of K elements.
struct Lines {
  Lines(const MatrixWindow &window, int across)
      : data(window.data),
        count(window.sizes[across]),
        depth(window.sizes[1 - across]),
        lineStep(window.steps[across]),
        depthStep(window.steps[1 - across]) {}

  const uint8_t *data;
  int64_t count, depth;
  int64_t lineStep, depthStep;
};

// panel[k][j] is element k of line first + j, or 0 where there is no such line.
template <class T, int kWidth>
void pack(const Lines lines, int64_t first, float *__restrict panel) {
  const uint8_t *const src = lines.data + first * lines.lineStep;
  const int64_t width = std::min<int64_t>(kWidth, lines.count - first);
  const auto gather = [&](int64_t count, int64_t lineStep) {
    for (int64_t k = 0; k < lines.depth; ++k) {
      for (int64_t j = 0; j < count; ++j)
        panel[k * kWidth + j] = yra::load<T>(src + k * lines.depthStep + j * lineStep);
    }
  };
  if (width < kWidth) std::fill_n(panel, lines.depth * kWidth, 0.0f);
  if (width == kWidth && lines.lineStep == sizeof(T)) {
    gather(kWidth, sizeof(T));
  } else if (std::is_same_v<T, float> && lines.depthStep == sizeof(float)) {
    yra::transposeWords(src, lines.lineStep, reinterpret_cast<uint8_t *>(panel), kWidth * sizeof(float), width,
                        lines.depth);
  } else {
    gather(width, lines.lineStep);
  }
}

template <int kRows>
void multiplyPanels(const float *a, const float *b, int64_t depth, Tile &tile) {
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

// By the rows of a tile, less one.
constexpr void (*kMultiplyPanels[kTileRows])(const float *, const float *, int64_t, Tile &) = {
    multiplyPanels<1>, multiplyPanels<2>, multiplyPanels<3>, multiplyPanels<4>, multiplyPanels<5>, multiplyPanels<6>};

// With beta 0 the old content is not read: it may be NaN.
template <class Result>
void storeRow(const float *__restrict sums, int64_t count, uint8_t *dst, int64_t dstStep, float alpha, float beta) {
  const auto combine = [=](int64_t n, int64_t step) {
    for (int64_t j = 0; j < n; ++j) {
      const float old = beta == 0 ? 0 : beta * static_cast<float>(yra::load<Result>(dst + j * step));
      yra::store(dst + j * step, yra::roundTo<Result>(std::fma(alpha, sums[j], old)));
    }
  };
  if (count == kTileCols && dstStep == sizeof(Result)) return combine(kTileCols, sizeof(Result));
  combine(count, dstStep);
}

template <class Factor, class Result>
int multiply(AlgUtilsACCUnit &unit, const Lines &a, const Lines &b, const MatrixWindow &c, const Param param) {
  const int64_t depth = a.depth;
  const int64_t panels = std::max<int64_t>(1, kBlockBytes / (depth * kTileRows * sizeof(float)));
  const int64_t blockRows = panels * kTileRows;
  float *blockOfA, *panelOfB;
  const int64_t packedRows = std::min(blockRows, a.count + kTileRows - 1);
  if (!yra::takeScratch(unit, yra::span(blockOfA, packedRows * depth), yra::span(panelOfB, kTileCols * depth)))
    return -1;

  for (int64_t top = 0; top < a.count; top += blockRows) {
    const int64_t bottom = std::min(top + blockRows, a.count);
    for (int64_t m = top; m < bottom; m += kTileRows) pack<Factor, kTileRows>(a, m, blockOfA + (m - top) * depth);
    for (int64_t n = 0; n < b.count; n += kTileCols) {
      const int64_t cols = std::min<int64_t>(kTileCols, b.count - n);
      pack<Factor, kTileCols>(b, n, panelOfB);
      for (int64_t m = top; m < bottom; m += kTileRows) {
        const int64_t rows = std::min<int64_t>(kTileRows, bottom - m);
        Tile tile;
        kMultiplyPanels[rows - 1](blockOfA + (m - top) * depth, panelOfB, depth, tile);
        for (int64_t i = 0; i < rows; ++i) {
          uint8_t *const dst = c.data + (m + i) * c.steps[0] + n * c.steps[1];
          storeRow<Result>(tile[i], cols, dst, c.steps[1], param.alpha, param.beta);
        }
      }
    }
  }
  return 0;
}

// Null for types that have no product.
auto multiplyOf(uint32_t a, uint32_t b, uint32_t c) -> decltype(&multiply<float, float>) {
  if (a == KEPO_MATRIX_32F && b == a && c == a) return multiply<float, float>;
  if (a == KEPO_MATRIX_8S && b == a && c == a) return multiply<int8_t, int8_t>;
  if (a == KEPO_MATRIX_8S && b == a && c == KEPO_MATRIX_32S) return multiply<int8_t, int32_t>;
  return nullptr;
}

}  // namespace

// A product whose types do not suit is left out.
int AlgUtilsACCUnit::MatrixMultiply(const kepo_matrix_t *matA, uint32_t numA, const kepo_matrix_t *matB, uint32_t numB,
                                    kepo_matrix_t *matC, Param *ctrl) {
  return yra::forEachInBatch(std::max(numA, numB), [&, where = YRA_HERE](uint32_t p) {
    const MatrixWindow a = yra::openMatrix(matA[numA >= numB ? p : 0], yra::Access::read, yra::Extent::active);
    const MatrixWindow b = yra::openMatrix(matB[numB >= numA ? p : 0], yra::Access::read, yra::Extent::active);
    const MatrixWindow c = yra::openMatrix(matC[p], yra::Access::readWrite, yra::Extent::active);
    if (!a.data || !b.data || !c.data) return -1;
    const auto product = multiplyOf(a.type, b.type, c.type);
    if (product) return product(*this, Lines(a, ctrl->transA ? 1 : 0), Lines(b, ctrl->transB ? 0 : 1), c, *ctrl);
    ALG_LOG_ERR_AT(where, "Data type not supported: %d %d %d\n", a.type, b.type, c.type);
    return -1;
  });
}
