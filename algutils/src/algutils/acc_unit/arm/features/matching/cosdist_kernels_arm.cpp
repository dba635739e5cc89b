#include "algutils/src/algutils/acc_unit/arm/features/matching/cosdist_kernels_arm.h"

#include "algutils/src/algutils/acc_unit/arm/features/matching/feature_panels.h"
#include "algutils/src/algutils/acc_unit/arm/tensor/product_tile.h"

namespace yra::matching {
namespace {

using namespace yra::float4;
using product::kTileCols;

// In place.

// The last 1 to 3 elements of a row, and zeros.
Float4 loadRest(const float *values, int count) {
  return Float4{values[0], count > 1 ? values[1] : 0, count > 2 ? values[2] : 0, 0};
}

// (lane 0 + lane 1) + (lane 2 + lane 3)
float addLanes(Float4 sums) {
#if defined(__ARM_NEON)
  return vaddvq_f32(sums);
#else
  return (sums[0] + sums[1]) + (sums[2] + sums[3]);
#endif
}

// The first kQueries queries against kBases base rows from `first` on.
template <int kQueries, int kBases>
void scoreBlockInPlace(const Pairing &pairing, int first) {
  const float *queries[kQueries], *bases[kBases];
  for (int q = 0; q < kQueries; ++q) queries[q] = pairing.query.row(q);
  for (int b = 0; b < kBases; ++b) bases[b] = pairing.base.row(first + b);
  Float4 sums[kQueries * kBases] = {};
  const auto add = [&](auto load) __attribute__((always_inline)) {
#pragma GCC unroll 16
    for (int i = 0; i < kQueries * kBases; ++i)
      sums[i] = fma4(load(queries[i / kBases]), load(bases[i % kBases]), sums[i]);
  };
  const int64_t whole = pairing.length & ~3;
  for (int64_t at = 0; at < whole; at += 4) add([at](const float *row) { return loadFloat4(row + at); });
  if (const int rest = pairing.length % 4) add([=](const float *row) { return loadRest(row + whole, rest); });
#pragma GCC unroll 16
  for (int i = 0; i < kQueries * kBases; ++i)
    pairing.scoresOf(i / kBases)[first + i % kBases] = cosineScore(addLanes(sums[i]));
}

// Scores kQueries queries at a time from `next` on, while there are so many, and answers the first one left.
template <int kQueries, int kBases>
int scoreGroupsInPlace(const Pairing &pairing, int next) {
  const int bases = pairing.base.count;
  for (; pairing.query.count - next >= kQueries; next += kQueries) {
    const Pairing group = pairing.part(next, next + kQueries, 0, bases);
    int b = 0;
    for (; bases - b >= kBases; b += kBases) scoreBlockInPlace<kQueries, kBases>(group, b);
    for (; b < bases; ++b) scoreBlockInPlace<kQueries, 1>(group, b);
  }
  return next;
}

// Packed queries.

constexpr int kGroup = 8;

// One or two rows are not packed.
int lanesOfGroup(int queries) {
  return queries <= 2 ? 0 : queries <= 4 ? 4 : 8;
}

template <int kLane, int kVectors>
[[gnu::always_inline]] inline void addElement(const float *packed, const Float4 (&bases)[kGroup],
                                              Float4 (&sums)[kVectors][kGroup]) {
#pragma GCC unroll 2
  for (int v = 0; v < kVectors; ++v) {
    const Float4 queries = loadFloat4(packed + 4 * (kLane * kVectors + v));
#pragma GCC unroll 8
    for (int b = 0; b < kGroup; ++b) sums[v][b] = fmaByLane<kLane>(queries, bases[b], sums[v][b]);
  }
}

// A group of queries, one in each lane of kVectors vectors, against eight base rows from `first` on.
template <int kVectors>
void scorePackedBlock(const Pairing &group, const float *packed, int first) {
  const float *rows[kGroup];
  for (int b = 0; b < kGroup; ++b) rows[b] = group.base.row(first + b);
  Float4 sums[kVectors][kGroup] = {};
  for (int64_t at = 0; at < group.length; at += 4, packed += 16 * kVectors) {
    Float4 bases[kGroup];
#pragma GCC unroll 8
    for (int b = 0; b < kGroup; ++b) bases[b] = loadFloat4(rows[b] + at);
    addElement<0>(packed, bases, sums);
    addElement<1>(packed, bases, sums);
    addElement<2>(packed, bases, sums);
    addElement<3>(packed, bases, sums);
  }
#pragma GCC unroll 4
  for (int square = 0; square < 2 * kVectors; ++square) {
    const int v = square / 2, b = square % 2 * 4;
    Float4 dots[4] = {sums[v][b], sums[v][b + 1], sums[v][b + 2], sums[v][b + 3]};
    transpose(dots);
#pragma GCC unroll 4
    for (int lane = 0; lane < 4; ++lane) {
      const int q = 4 * v + lane;
      if (q < group.query.count) storeFloat4(group.scoresOf(q) + first + b, cosineScore(dots[lane]));
    }
  }
}

// Up to eight queries.
void scorePackedGroup(const Pairing &group, const float *packed) {
  const int queries = group.query.count, bases = group.base.count, lanes = lanesOfGroup(queries);
  int b = 0;
  for (; lanes > 0 && bases - b >= kGroup; b += kGroup)
    (lanes == 4 ? scorePackedBlock<1> : scorePackedBlock<2>)(group, packed, b);
  if (b < bases) scoreRowsInPlace(group.part(0, queries, b, bases));
}

// The bytes of either side of a tile, from the outermost tile to that of the first-level cache.
constexpr int kTileBytes[] = {10 << 20, 256 << 10, 16 << 10};

void scorePackedTiles(const Pairing &tile, const float *packed, size_t level) {
  const int64_t queries = tile.query.count, bases = tile.base.count;
  const int side = level < std::size(kTileBytes) ? featuresWithin(kTileBytes[level], tile.length, kGroup) : kGroup;
  if (queries <= kGroup || side == kGroup) {
    for (int64_t q = 0; q < queries; q += kGroup)
      scorePackedGroup(tile.part(q, std::min(q + kGroup, queries), 0, bases), packed + q * tile.length);
    return;
  }
  for (int64_t q = 0; q < queries; q += side) {
    for (int64_t b = 0; b < bases; b += side) {
      scorePackedTiles(tile.part(q, std::min(q + side, queries), b, std::min(b + side, bases)),
                       packed + q * tile.length, level + 1);
    }
  }
}

// Panels.

// The base is multiplied in slices, whose products stay in the cache until they are stored.
constexpr int kSliceRows = 96;

int queriesPerPanel(int length) {
  return featuresWithin(32 << 10, length, kTileCols);
}

// C = A B, of M x K and K x N floats. B is packed in blocks of 16 columns, of which N is a multiple.
void arm_gemm_hybrid_fp32_kernel_call(const float *A, int64_t lda, const float *B, float *C, int64_t ldc, int M, int N,
                                      int64_t K) {
  constexpr int kRows = 4;
  for (int n = 0; n < N; n += kTileCols) {
    int m = 0;
    const auto factor = [&](int64_t k, int i) { return A[(m + i) * lda + k]; };
    for (; m + kRows <= M; m += kRows) product::multiplyTile<kRows>(factor, B + n * K, K, C + m * ldc + n, ldc);
    for (; m < M; ++m) product::multiplyTile<1>(factor, B + n * K, K, C + m * ldc + n, ldc);
  }
}

// The products have a row for each base feature, the scores one for each query.
void storeTurned(const float *products, const Pairing &slice) {
  const int queries = slice.query.count, bases = slice.base.count;
  for (int q = 0; q < queries; q += 4) {
    float *const scores[] = {slice.scoresOf(q), slice.scoresOf(q + 1), slice.scoresOf(q + 2), slice.scoresOf(q + 3)};
    int64_t b = 0;
    for (; b + 4 <= bases; b += 4) {
      Float4 dots[4];
      for (int i = 0; i < 4; ++i) dots[i] = loadFloat4(products + (b + i) * queries + q);
      transpose(dots);
      for (int i = 0; i < 4; ++i) storeFloat4(scores[i] + b, cosineScore(dots[i]));
    }
    for (; b < bases; ++b) {
      for (int i = 0; i < 4; ++i) scores[i][b] = cosineScore(products[b * queries + q + i]);
    }
  }
}

}  // namespace

// A block of base rows stays in the cache while the queries pass over it.
void scoreRowsInPlace(const Pairing &pairing) {
  const int64_t bases = pairing.base.count, blockRows = featuresWithin(128 << 10, pairing.length, 8);
  for (int64_t b = 0; b < bases; b += blockRows) {
    const Pairing block = pairing.part(0, pairing.query.count, b, std::min(b + blockRows, bases));
    int next = scoreGroupsInPlace<8, 2>(block, 0);
    next = scoreGroupsInPlace<4, 4>(block, next);
    next = scoreGroupsInPlace<2, 8>(block, next);
    scoreGroupsInPlace<1, 8>(block, next);
  }
}

uint64_t packedQueryFloats(int queries, int length) {
  return static_cast<uint64_t>(queries / kGroup * kGroup + lanesOfGroup(queries % kGroup)) * length;
}

void scorePackedQueries(const Pairing &pairing, float *work) {
  for (int64_t q = 0; q < pairing.query.count; q += kGroup) {
    const int lanes = lanesOfGroup(pairing.query.count - q);
    if (lanes == 8) packFeatures<8>(pairing.query, pairing.length, q, work + q * pairing.length);
    if (lanes == 4) packFeatures<4>(pairing.query, pairing.length, q, work + q * pairing.length);
  }
  scorePackedTiles(pairing, work, 0);
}

uint64_t queryPanelFloats(const Pairing &pairing) {
  const int queries = std::min(queriesPerPanel(pairing.length), pairing.query.count / kTileCols * kTileCols);
  return (uint64_t{kSliceRows} + pairing.length) * queries;
}

void scoreQueryPanels(const Pairing &pairing, float *work) {
  const int64_t length = pairing.length, bases = pairing.base.count;
  const int inPanels = pairing.query.count / kTileCols * kTileCols;
  for (int first = 0, queries; first < inPanels; first += queries) {
    queries = std::min(queriesPerPanel(length), inPanels - first);
    for (int q = 0; q < queries; q += kTileCols)
      packFeatures<kTileCols>(pairing.query, length, first + q, work + q * length);
    float *const products = work + queries * length;
    for (int64_t b = 0; b < bases; b += kSliceRows) {
      const Pairing slice = pairing.part(first, first + queries, b, std::min(b + kSliceRows, bases));
      arm_gemm_hybrid_fp32_kernel_call(slice.base.row(0), slice.base.step / sizeof(float), work, products, queries,
                                       slice.base.count, queries, length);
      storeTurned(products, slice);
    }
  }
  if (inPanels < pairing.query.count) scoreRowsInPlace(pairing.part(inPanels, pairing.query.count, 0, bases));
}

}  // namespace yra::matching
