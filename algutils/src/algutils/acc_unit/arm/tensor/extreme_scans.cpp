/*
 * Finds the largest or smallest float in each column of a block, or its position, mostly four
 * lanes at a time. The type of the destination selects the kind of result, and the flags for
 * direction and ties become a compile-time Order, so that the inner loops do not test them. For
 * the layout at hand, scanBlocks then chooses between a scan along a packed run, scans down 16 or
 * 4 neighbouring columns, and a scalar one. The vector scans share Lanes, which moves a value and
 * its position together. Scans that return just a position have the value read back from the
 * source.
 */
#include "algutils/src/algutils/acc_unit/arm/tensor/extreme_scans.h"

#include <functional>
#include <numeric>

#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/acc_unit/arm/blocks.h"
#include "algutils/src/algutils/common/float4.h"

namespace yra::arm {

namespace {

using namespace float4;

constexpr int64_t kPrefetchAhead = 256;  // bytes

// When a value replaces the best one so far. A NaN never does, and is never replaced.
template <bool kLargest, bool kLast>
struct Order {
  static constexpr bool takesLast = kLast;
  static constexpr float worst = kLargest ? -INFINITY : INFINITY;

  // Serves single floats, where it gives a bool, and vectors, where it gives a mask for each lane.
  // On a tie, >= and <= let the later element win, while > and < keep the earlier one.
  template <class T>
  static auto beats(T value, T best) {
    if constexpr (kLargest) return kLast ? value >= best : value > best;
    if constexpr (!kLargest) return kLast ? value <= best : value < best;
  }
};

// Works bit by bit, so a lane of the mask has to be all ones or all zeros, as vector comparisons
// give it.
Uint4 choose(Uint4 mask, Uint4 yes, Uint4 no) {
#if defined(__ARM_NEON)
  return vbslq_u32(mask, yes, no);
#else
  return (mask & yes) | (~mask & no);
#endif
}

Float4 floatsAt(const uint8_t *address) {
  return loadFloat4(reinterpret_cast<const float *>(address));
}

// Four scans side by side.
template <class Rule>
struct Lanes {
  Float4 values;
  Uint4 positions;

  void offer(Float4 next, Uint4 at) {
    // One mask decides on both values and positions, so a position keeps belonging to the value
    // beside it.
    const Uint4 wins = Uint4(Rule::beats(next, values));
    values = Float4(choose(wins, Uint4(next), Uint4(values)));
    positions = choose(wins, at, positions);
  }

  // The position of the best of all four, of which none is NaN.
  uint32_t winner() const {
    // Offering the swapped halves and then the swapped neighbours spreads the best value to all
    // lanes. The positions of this copy are not used, so they need no shuffling.
    Lanes all = *this;
    all.offer(shuffle<2, 3, 0, 1>(all.values, all.values), positions);
    all.offer(shuffle<1, 0, 3, 2>(all.values, all.values), positions);
    const Uint4 holdsBest = Uint4(values == all.values);
    // Lanes without the best value are set to what cannot win: 0 for the maximum, all ones for the
    // minimum. Values {3, 7, 7, 1} at positions {8, 5, 2, 11} give 2 for the first and 5 for the
    // last.
    const Uint4 at = Rule::takesLast ? positions & holdsBest : positions | ~holdsBest;
#if defined(__ARM_NEON)
    return Rule::takesLast ? vmaxvq_u32(at) : vminvq_u32(at);
#else
    return Rule::takesLast ? std::max({at[0], at[1], at[2], at[3]}) : std::min({at[0], at[1], at[2], at[3]});
#endif
  }
};

// Of four or more neighbouring floats. The last vector steps back to end with them.
template <class Rule>
uint32_t scanRun(const uint8_t *run, int64_t length, bool firstNanWins) {
  float start = load<float>(run);
  if (std::isnan(start)) {
    if (firstNanWins) return 0;
    // A NaN would stay in the lanes for good, as nothing beats it. The worst value gives way to
    // any better number.
    start = Rule::worst;
  }
  constexpr Uint4 kLanes{0, 1, 2, 3};
  // The first element fills all lanes with position 0, so a lane that meets nothing but NaNs still
  // holds a number, as winner needs.
  Lanes<Rule> lanes{splat(start), Uint4{}};
  const uint8_t *const last = run + (length - 4) * sizeof(float);
  for (Uint4 at = kLanes; run < last; run += sizeof(Float4), at += 4) {
    __builtin_prefetch(run + kPrefetchAhead);
    lanes.offer(floatsAt(run), at);
  }
  // For a length of 10 the loop takes the vectors at 0 and 4, and this one starts at 6. Positions
  // 6 and 7 are offered twice, but under the same numbers, so the winner does not change. A length
  // of 4 comes here directly.
  lanes.offer(floatsAt(last), kLanes + static_cast<uint32_t>(length - 4));
  return lanes.winner();
}

template <class Rule>
uint32_t scanColumn(const uint8_t *src, const ExtremeScan &scan) {
  float best = load<float>(src);
  if (std::isnan(best) && !scan.firstNanWins) best = Rule::worst;
  uint32_t position = 0;
  for (int64_t k = 1; k < scan.length; ++k) {
    const float value = load<float>(src + k * scan.srcRowStep);
    // A NaN fails this test, so it is passed over.
    if (!Rule::beats(value, best)) continue;
    best = value;
    position = k;
  }
  return position;
}

template <class Rule, class Result, int kVectors>
void scanColumns(const uint8_t *src, uint8_t *dst, const ExtremeScan &scan) {
  Lanes<Rule> lanes[kVectors];
#pragma GCC unroll 4
  for (int v = 0; v < kVectors; ++v) {
    const Float4 first = floatsAt(src + v * sizeof(Float4));
    // If a leading NaN wins, it goes in as the start value and no later row can replace it.
    // Otherwise the lane starts from the worst value, and the offer below takes the first element
    // unless it is NaN.
    lanes[v] = {scan.firstNanWins ? first : splat(Rule::worst), Uint4{}};
    lanes[v].offer(first, Uint4{});
  }
  // The lanes are different columns of the same row, so one row number serves them all.
  Uint4 at{};
  for (int64_t left = scan.length - 1; left > 0; --left) {
    src += scan.srcRowStep;
    at += 1;
    __builtin_prefetch(src + kPrefetchAhead);
#pragma GCC unroll 4
    for (int v = 0; v < kVectors; ++v) lanes[v].offer(floatsAt(src + v * sizeof(Float4)), at);
  }
  typedef Result Results __attribute__((vector_size(4 * sizeof(Result))));
#pragma GCC unroll 4
  for (int v = 0; v < kVectors; ++v) {
    if constexpr (std::is_same_v<Result, float>) {
      // For values the lanes already hold the results, and the source need not be read again.
      storeFloat4(reinterpret_cast<float *>(dst) + 4 * v, lanes[v].values);
    } else {
      store(dst + v * sizeof(Results), __builtin_convertvector(lanes[v].positions, Results));
    }
  }
}

template <class Rule, class Result>
void scanBlocks(const ExtremeScan scan, const uint8_t *src, uint8_t *dst) {
  const auto storeWinner = [&](int64_t x, uint32_t position) {
    // Reading the value back through its position also returns a leading NaN that won, although
    // the scans yield no value themselves.
    const uint8_t *const winner = src + position * scan.srcRowStep + x * sizeof(float);
    store<Result>(dst + x * sizeof(Result), std::is_same_v<Result, float> ? load<Result>(winner) : Result(position));
  };
  // A run shorter than 4 cannot fill a vector, and falls through to the scalar scan below.
  const bool runs = scan.columns == 1 && scan.srcRowStep == sizeof(float) && scan.length >= 4;
  for (int64_t block = 0; block < scan.blocks; ++block, src += scan.srcBlockStep, dst += scan.dstBlockStep) {
    if (runs) {
      storeWinner(0, scanRun<Rule>(src, scan.length, scan.firstNanWins));
    } else if (scan.columns >= 16) {
      // Columns do not influence one another, so one that lay in two blocks would get the same
      // result twice.
      coverWithBlocks<16>(scan.columns, [&](int64_t x) {
        scanColumns<Rule, Result, 4>(src + x * sizeof(float), dst + x * sizeof(Result), scan);
      });
    } else if (scan.columns >= 4) {
      coverWithBlocks<4>(scan.columns, [&](int64_t x) {
        scanColumns<Rule, Result, 1>(src + x * sizeof(float), dst + x * sizeof(Result), scan);
      });
    } else {
      for (int64_t x = 0; x < scan.columns; ++x) storeWinner(x, scanColumn<Rule>(src + x * sizeof(float), scan));
    }
  }
}

template <class Result>
void scanInto(const ExtremeScan &scan, const uint8_t *src, uint8_t *dst) {
  // The four instances have the same signature, so the choice is made once, ahead of all blocks.
  const auto blocks =
      scan.largest
          ? (scan.takesLast ? scanBlocks<Order<true, true>, Result> : scanBlocks<Order<true, false>, Result>)
          : (scan.takesLast ? scanBlocks<Order<false, true>, Result> : scanBlocks<Order<false, false>, Result>);
  blocks(scan, src, dst);
}

}  // namespace

void scanExtremes(const ExtremeScan &scan, const MatrixWindow &src, const MatrixWindow &dst) {
  switch (dst.type) {
    case KEPO_MATRIX_8U:
      return scanInto<uint8_t>(scan, src.data, dst.data);
    case KEPO_MATRIX_16U:
      return scanInto<uint16_t>(scan, src.data, dst.data);
    case KEPO_MATRIX_32S:
      return scanInto<uint32_t>(scan, src.data, dst.data);
    // Any type but the three above is written as floats, so callers have to check the type first.
    default:
      return scanInto<float>(scan, src.data, dst.data);
  }
}

int64_t elementsOf(kepo_matrix_t matrix, int first, int end) {
  const int32_t *const sizes = KEPO_Matrix_Sizes(matrix);
  // Starting from a 64-bit 1 keeps the product from overflowing in int. An empty range of
  // dimensions gives 1, and active ranges are not considered.
  return std::accumulate(sizes + first, sizes + end, int64_t{1}, std::multiplies<>());
}

}  // namespace yra::arm
