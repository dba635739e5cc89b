/*
 * Computes the Euclidean distance from each query feature to each base feature. A lone query whose
 * sizes are multiples of four is measured straight against the base rows; other pairings have the
 * base packed in blocks of 16 rows, which groups of up to four queries then run through. The
 * caller first asks euclidWorkFloats for the size of the work buffer and then passes a buffer of
 * that size to euclid_dist_float_arm. Both decide by the same isDirect, so the buffer may be empty
 * exactly when it is not touched.
 */
#include "algutils/src/algutils/acc_unit/arm/matching/euclid_kernels_arm.h"

#include "algutils/src/algutils/acc_unit/arm/matching/feature_panels.h"
#include "algutils/src/algutils/common/float4.h"

namespace yra::matching {
namespace {

using float4::Float4;

constexpr int kBlockRows = 16, kGroup = 4;

// These conditions let measureDirectly step by four in both directions without a remainder. A
// pairing that breaks one of them would make it read or write past the end.
bool isDirect(const Pairing &pairing) {
  return pairing.query.count == 1 && pairing.length % 4 == 0 && pairing.base.count % 4 == 0;
}

Float4 addSquare(Float4 difference, Float4 sum) {
  return float4::fma(difference, difference, sum);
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
      for (int b = 0; b < 4; ++b) sums[b] = addSquare(float4::load(rows[b] + at) - float4::load(query + at), sums[b]);
    }
    // Before this, sums[b] holds four partial sums of base row b. After the transposition lane b
    // of each vector belongs to row b, so adding the four vectors gives four whole sums at once.
    float4::transpose(sums);
    float4::store(pairing.scores + first, roots(sums[0] + sums[1] + sums[2] + sums[3]));
  }
}

// kQueries queries against a packed block of up to 16 base rows.
template <int kQueries>
void measureBlock(const Pairing &pairs, const float *block) {
  // The block holds, for each element k, that element of all 16 base rows side by side: row r is
  // at 16 * k + r. Four vectors take in one such step, and lane r % 4 of sums[q][r / 4] gathers
  // row r.
  constexpr int kVectors = kBlockRows / 4;
  const float *queries[kQueries];
  for (int q = 0; q < kQueries; ++q) queries[q] = pairs.query.row(q);
  Float4 sums[kQueries][kVectors] = {};
  for (int64_t k = 0; k < pairs.length; ++k, block += kBlockRows) {
#pragma GCC unroll 4
    for (int q = 0; q < kQueries; ++q) {
#pragma GCC unroll 4
      for (int v = 0; v < kVectors; ++v)
        sums[q][v] = addSquare(float4::load(block + 4 * v) - queries[q][k], sums[q][v]);
    }
  }
#pragma GCC unroll 4
  for (int q = 0; q < kQueries; ++q) {
    float distances[kBlockRows];
#pragma GCC unroll 4
    for (int v = 0; v < kVectors; ++v) float4::store(distances + 4 * v, roots(sums[q][v]));
    // The last block may have fewer base rows. All 16 distances are still worked out, but just
    // base.count of them are stored, so the scores behind them are not overwritten. A full block
    // has a copy of fixed size.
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
  return isDirect(pairing) ? 0 : uint64_t{kBlockRows} * pairing.length;
}

// A tile of queries stays in the second-level cache while the base passes, block by block, through the first.
void euclid_dist_float_arm(const Pairing &pairing, float *work) {
  if (isDirect(pairing)) return measureDirectly(pairing);
  const int64_t queries = pairing.query.count, bases = pairing.base.count;
  const int tileRows = featuresWithin(1 << 20, pairing.length, kGroup);
  for (int64_t top = 0; top < queries; top += tileRows) {
    const int64_t bottom = std::min(top + tileRows, queries);
    for (int64_t b = 0; b < bases; b += kBlockRows) {
      // The work buffer holds one block at a time and is packed anew for each tile of queries, so
      // its contents are valid for the loop below and no longer.
      packFeatures<kBlockRows>(pairing.base, pairing.length, b, work);
      for (int64_t q = top; q < bottom; q += kGroup) {
        const Pairing pairs = pairing.part(q, std::min(q + kGroup, bottom), b, std::min(b + kBlockRows, bases));
        // Six queries run as a group of four and one of two, the latter through entry 1. The loop
        // bounds keep the count between 1 and 4, so the index stays in the table.
        kMeasureBlock[pairs.query.count - 1](pairs, work);
      }
    }
  }
}

}  // namespace yra::matching
