/*
 * Fills a pairing's scores with the Euclidean distances between query and base rows: squared
 * differences are summed first and the root is taken last. A single query reads the base rows
 * where they lie, through one of two routines chosen by the sizes. Several queries are cut into
 * tiles; for a tile, 16 base rows at a time are interleaved into the work memory, and groups of up
 * to 4 queries run over that block. The work memory holds one block, so a block must be used up
 * before the next is packed.
 */
#include "algutils/src/algutils/acc_unit/arm/features/matching/euclid_kernels_arm.h"

#include "algutils/src/algutils/acc_unit/arm/features/matching/feature_panels.h"
#include "algutils/src/algutils/common/float4.h"

namespace yra::matching {
namespace {

using namespace yra::float4;

constexpr int kBlockRows = 16, kGroup = 4;

// With both sizes multiples of 4, measureDirectly has no rest to handle: length 128 with 1000 base
// rows qualifies, with 1001 it does not.
bool sumsInLanes(const Pairing &pairing) {
  return pairing.length % 4 == 0 && pairing.base.count % 4 == 0;
}

Float4 addSquare(Float4 difference, Float4 sum) {
  return fma4(difference, difference, sum);
}

Float4 roots(Float4 squares) {
  return Float4{std::sqrt(squares[0]), std::sqrt(squares[1]), std::sqrt(squares[2]), std::sqrt(squares[3])};
}

void measureDirectly(const Pairing &pairing) {
  const float *const query = pairing.query.row(0);
  for (int first = 0; first < pairing.base.count; first += 4) {
    const float *rows[4];
    for (int b = 0; b < 4; ++b) rows[b] = pairing.base.row(first + b);
    Float4 sums[4] = {};
    for (int64_t at = 0; at < pairing.length; at += 4) {
      for (int b = 0; b < 4; ++b) sums[b] = addSquare(loadFloat4(rows[b] + at) - loadFloat4(query + at), sums[b]);
    }
    // Until here sums[b] holds four partial sums of row b. Once turned, vector i holds lane i of
    // the four rows, so adding the vectors gives four totals in row order.
    transpose(sums);
    storeFloat4(pairing.scores + first, roots(sums[0] + sums[1] + sums[2] + sums[3]));
  }
}

// A single query would read a packed block once, so the differences are turned in registers instead. The last base row
// stands in for those that a group lacks.
void measureOneQuery(const Pairing &pairing) {
  constexpr int kRows = 16;
  const float *const query = pairing.query.row(0);
  const int64_t bases = pairing.base.count, whole = pairing.length & ~3;
  for (int64_t first = 0; first < bases; first += kRows) {
    const float *rows[kRows];
    for (int b = 0; b < kRows; ++b) rows[b] = pairing.base.row(std::min(first + b, bases - 1));
    Float4 sums[kRows / 4] = {};
    for (int64_t at = 0; at < whole; at += 4) {
#pragma GCC unroll 4
      for (int v = 0; v < kRows / 4; ++v) {
        Float4 differences[4];
        for (int b = 0; b < 4; ++b) differences[b] = loadFloat4(rows[4 * v + b] + at) - loadFloat4(query + at);
        // Once turned, a vector holds one element of four rows, so the squares enter the sums in
        // element order, as in measureBlock.
        transpose(differences);
        for (const Float4 difference : differences) sums[v] = addSquare(difference, sums[v]);
      }
    }
    float distances[kRows];
#pragma GCC unroll 4
    for (int v = 0; v < kRows / 4; ++v) {
      const float *const *const four = rows + 4 * v;
      for (int64_t k = whole; k < pairing.length; ++k)
        sums[v] = addSquare(Float4{four[0][k], four[1][k], four[2][k], four[3][k]} - query[k], sums[v]);
      storeFloat4(distances + 4 * v, roots(sums[v]));
    }
    // With 18 base rows the second group starts at 16 and repeats row 17 in its last 14 places;
    // only min(16, 18 - 16) = 2 distances are copied.
    std::copy_n(distances, std::min<int64_t>(kRows, bases - first), pairing.scores + first);
  }
}

// kQueries queries against a packed block of up to 16 base rows.
template <int kQueries>
void measureBlock(const Pairing &pairs, const float *block) {
  constexpr int kVectors = kBlockRows / 4;
  const float *queries[kQueries];
  for (int q = 0; q < kQueries; ++q) queries[q] = pairs.query.row(q);
  Float4 sums[kQueries][kVectors] = {};
  for (int64_t k = 0; k < pairs.length; ++k, block += kBlockRows) {
#pragma GCC unroll 4
    for (int q = 0; q < kQueries; ++q) {
#pragma GCC unroll 4
      for (int v = 0; v < kVectors; ++v) sums[q][v] = addSquare(loadFloat4(block + 4 * v) - queries[q][k], sums[q][v]);
    }
  }
#pragma GCC unroll 4
  for (int q = 0; q < kQueries; ++q) {
    float distances[kBlockRows];
#pragma GCC unroll 4
    for (int v = 0; v < kVectors; ++v) storeFloat4(distances + 4 * v, roots(sums[q][v]));
    // A short last block was packed with zeros for the rows it lacks. Their distances are dropped
    // here, so that nothing is written past the base's scores.
    if (pairs.base.count == kBlockRows) {
      memcpy(pairs.scoresOf(q), distances, sizeof distances);
    } else {
      std::copy_n(distances, pairs.base.count, pairs.scoresOf(q));
    }
  }
}

// By the queries of a group, less one.
constexpr void (*kMeasureBlock[kGroup])(const Pairing &, const float *) = {measureBlock<1>, measureBlock<2>,
                                                                           measureBlock<3>, measureBlock<4>};

}  // namespace

uint64_t euclidWorkFloats(const Pairing &pairing) {
  return pairing.query.count == 1 ? 0 : uint64_t{kBlockRows} * pairing.length;
}

// A tile of queries stays in the second-level cache while the base passes, block by block, through the first.
void euclid_dist_float_arm(const Pairing &pairing, float *work) {
  if (pairing.query.count == 1) return (sumsInLanes(pairing) ? measureDirectly : measureOneQuery)(pairing);
  const int64_t queries = pairing.query.count, bases = pairing.base.count;
  // Length 128 gives 2^20 / 4 / 128 = 2048 queries. A tile is a multiple of 4 queries, so only the
  // last group of the last tile can be short.
  const int tileRows = featuresWithin(1 << 20, pairing.length, kGroup);
  for (int64_t top = 0; top < queries; top += tileRows) {
    const int64_t bottom = std::min(top + tileRows, queries);
    for (int64_t b = 0; b < bases; b += kBlockRows) {
      packFeatures<kBlockRows>(pairing.base, pairing.length, b, work);
      for (int64_t q = top; q < bottom; q += kGroup) {
        const Pairing pairs = pairing.part(q, std::min(q + kGroup, bottom), b, std::min(b + kBlockRows, bases));
        kMeasureBlock[pairs.query.count - 1](pairs, work);
      }
    }
  }
}

}  // namespace yra::matching
