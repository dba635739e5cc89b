// C = alpha op(A) op(B) + beta C, in tiles of C whose sums stay in registers while k runs from first to last: so each
// is added up in the order of the plain loop.
//
// The factors are first laid out in panels, as a tile reads them. That also takes care of transposition, gaps and
// 8-bit elements. A unit brings the tile, as a type with these members:
//
//   using Packed = ...;  // the elements of the panels
//   using Sum = ...;
//   template <int kRows>
//   static void multiply(const Packed *a, const Packed *b, int64_t depth, Sum (&tile)[kTileRows][kTileCols]);
//   static void store(const Sum *sums, int64_t count, uint8_t *dst, int64_t dstStep, float alpha, float beta);
#pragma once

#include <algorithm>
#include <cmath>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/numbers.h"
#include "algutils/src/algutils/common/scratch_spans.h"
#include "algutils/src/algutils/common/tensor/strided_copy.h"

namespace yra::product {

using Param = zqyra_alg_utils_matrix_multiply_param_tag;

// 12 of the 16 registers of AVX2, 24 of the 32 of NEON.
constexpr int kTileRows = 6, kTileCols = 16;

// The rows of op(A) or the columns of op(B): so many lines of `depth` elements. Steps are in bytes.
struct Lines {
  const uint8_t *data;
  int64_t count, depth;
  int64_t lineStep, depthStep;
};

inline Lines linesOf(const MatrixWindow &window, int across) {
  return {window.data, window.sizes[across], window.sizes[1 - across], window.steps[across], window.steps[1 - across]};
}

// The matrices of a call. A list of one serves every product.
struct Batch {
  const kepo_matrix_t *matA;
  uint32_t numA;
  const kepo_matrix_t *matB;
  uint32_t numB;
  kepo_matrix_t *matC;

  uint32_t size() const { return std::max(numA, numB); }
  const kepo_matrix_t &a(uint32_t product) const { return matA[numA >= numB ? product : 0]; }
  const kepo_matrix_t &b(uint32_t product) const { return matB[numB >= numA ? product : 0]; }
};

// The active parts of the matrices of one product, announced.
struct Operands {
  Operands(const Batch &batch, uint32_t product, const Param &param)
      : a(linesOf(openMatrix(batch.a(product), Access::read, Extent::active), param.transA ? 1 : 0)),
        b(linesOf(openMatrix(batch.b(product), Access::read, Extent::active), param.transB ? 0 : 1)),
        c(openMatrix(batch.matC[product], Access::readWrite, Extent::active)) {}
  explicit operator bool() const { return a.data && b.data && c.data; }

  const Lines a, b;
  const MatrixWindow c;
};

// panel[k][j] is element k of line first + j, or 0 where there is no such line.
template <class T, int kWidth, class Packed>
void pack(const Lines lines, int64_t first, Packed *__restrict panel) {
  const uint8_t *const src = lines.data + first * lines.lineStep;
  const int64_t width = std::min<int64_t>(kWidth, lines.count - first);
  const auto gather = [&](int64_t count, int64_t lineStep) {
    for (int64_t k = 0; k < lines.depth; ++k) {
      for (int64_t j = 0; j < count; ++j) panel[k * kWidth + j] = load<T>(src + k * lines.depthStep + j * lineStep);
    }
  };
  if (width < kWidth) std::fill_n(panel, lines.depth * kWidth, Packed{0});
  if (width == kWidth && lines.lineStep == sizeof(T)) {
    gather(kWidth, sizeof(T));
  } else if (std::is_same_v<T, float> && lines.depthStep == sizeof(float)) {
    transposeWords(src, lines.lineStep, reinterpret_cast<uint8_t *>(panel), kWidth * sizeof(float), width, lines.depth);
  } else {
    gather(width, lines.lineStep);
  }
}

// dst = alpha sums + beta dst, in single precision. With beta 0 the old content is not read: it may be NaN.
template <class Result, class Sum>
void storeWeighted(const Sum *__restrict sums, int64_t count, uint8_t *dst, int64_t dstStep, float alpha, float beta) {
  const auto combine = [=](int64_t n, int64_t step) {
    for (int64_t j = 0; j < n; ++j) {
      const float old = beta == 0 ? 0 : beta * static_cast<float>(load<Result>(dst + j * step));
      store(dst + j * step, roundTo<Result>(std::fma(alpha, static_cast<float>(sums[j]), old)));
    }
  };
  if (count == kTileCols && dstStep == sizeof(Result)) return combine(kTileCols, sizeof(Result));
  combine(count, dstStep);
}

// A single row of floats would use each panel of B once, so B is read where it lies. Answers how many of the first
// columns it has done: none unless the rows of op(B) are dense.
int64_t multiplyOneRow(const Operands &operands, const Param &param);

// The scratch memory of a product. The panels of A that meet every panel of B stay in the second-level cache.
template <class Packed>
struct Panels {
  static constexpr int64_t kBlockBytes = 256 << 10;

  Panels(AlgUtilsACCUnit &unit, const Lines &a)
      : blockRows(kTileRows * std::max<int64_t>(1, kBlockBytes / (a.depth * kTileRows * sizeof(Packed)))),
        taken(takeScratch(unit, span(blockOfA, std::min(blockRows, a.count + kTileRows - 1) * a.depth),
                          span(panelOfB, kTileCols * a.depth))) {}

  Packed *blockOfA = nullptr, *panelOfB = nullptr;
  const int64_t blockRows;
  const bool taken;
};

// 0, or -1 without scratch memory; then nothing is written.
template <class Factor, class Tile>
int multiply(AlgUtilsACCUnit &unit, const Operands &operands, const Param param) {
  using Packed = typename Tile::Packed;
  using Sums = typename Tile::Sum[kTileRows][kTileCols];
  // By the rows of a tile, less one.
  static constexpr void (*kMultiply[kTileRows])(const Packed *, const Packed *, int64_t, Sums &) = {
      Tile::template multiply<1>, Tile::template multiply<2>, Tile::template multiply<3>,
      Tile::template multiply<4>, Tile::template multiply<5>, Tile::template multiply<6>};

  const auto &[a, b, c] = operands;
  const int64_t depth = a.depth;
  const auto [blockOfA, panelOfB, blockRows, taken] = Panels<Packed>(unit, a);
  if (!taken) return -1;

  const int64_t left = std::is_same_v<Factor, float> && a.count == 1 ? multiplyOneRow(operands, param) : 0;
  for (int64_t top = 0; top < a.count; top += blockRows) {
    const int64_t bottom = std::min(top + blockRows, a.count);
    for (int64_t m = top; m < bottom; m += kTileRows) pack<Factor, kTileRows>(a, m, blockOfA + (m - top) * depth);
    for (int64_t n = left; n < b.count; n += kTileCols) {
      const int64_t cols = std::min<int64_t>(kTileCols, b.count - n);
      pack<Factor, kTileCols>(b, n, panelOfB);
      for (int64_t m = top; m < bottom; m += kTileRows) {
        const int64_t rows = std::min<int64_t>(kTileRows, bottom - m);
        Sums tile;
        kMultiply[rows - 1](blockOfA + (m - top) * depth, panelOfB, depth, tile);
        for (int64_t i = 0; i < rows; ++i) {
          uint8_t *const dst = c.data + (m + i) * c.steps[0] + n * c.steps[1];
          Tile::store(tile[i], cols, dst, c.steps[1], param.alpha, param.beta);
        }
      }
    }
  }
  return 0;
}

}  // namespace yra::product
