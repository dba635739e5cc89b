/*
 * Reduces each run of elements along the chosen axes to its largest or smallest value, or to that
 * element's position. findExtremes describes a run by length and step and makes a window of the
 * places where runs start. findAll walks that window beside the destination and has up to 256 runs
 * scanned at a time into a buffer on the stack, which storeAs then converts to the destination's
 * type.
 */
#include "algutils/src/algutils/common/tensor/extremes.h"

#include <algorithm>
#include <functional>

#include "algutils/src/algutils/common/element_types.h"
#include "algutils/src/algutils/common/tensor/shared_rows.h"

namespace {

using yra::load;
using yra::SharedAxis;

// The elements of which one is chosen.
struct Run {
  int64_t length;
  // In bytes, between neighbours of one run; the step between runs is passed separately.
  int64_t step;
};

// Of so many runs at a time.
constexpr int64_t kRuns = 256;
template <class T>
struct Winners {
  T values[kRuns];
  uint32_t positions[kRuns];
};

template <class T, class Beats>
void scanOneByOne(const uint8_t *src, int64_t count, int64_t step, Run run, Winners<T> &winners) {
  for (int64_t i = 0; i < count; ++i, src += step) {
    T best = load<T>(src);
    uint32_t position = 0;
    for (int64_t k = 1; k < run.length; ++k) {
      const T value = load<T>(src + k * run.step);
      if (!Beats()(value, best)) continue;
      best = value;
      position = k;
    }
    winners.values[i] = best;
    winners.positions[i] = position;
  }
}

// Runs whose elements are neighbours, as the pixels in planes of class scores are, share the lanes of a vector.
template <class T, class Beats>
void scanSideBySide(const uint8_t *__restrict src, int64_t count, Run run, Winners<T> &winners) {
  // The first element of every run is the winner to beat. One memcpy can fetch them all because
  // the runs start side by side.
  memcpy(winners.values, src, count * sizeof(T));
  std::fill_n(winners.positions, count, 0);
  for (int64_t k = 1; k < run.length; ++k) {
    src += run.step;
    for (int64_t i = 0; i < count; ++i) {
      const T value = load<T>(src + i * sizeof(T)), best = winners.values[i];
      const bool wins = Beats()(value, best);
      // All ones for a win, otherwise zero, so the position is chosen without a branch and the
      // loop can be vectorized.
      const uint32_t mask = -uint32_t{wins};
      winners.values[i] = wins ? value : best;
      winners.positions[i] = (static_cast<uint32_t>(k) & mask) | (winners.positions[i] & ~mask);
    }
  }
}

template <class T, class Beats>
void scan(const uint8_t *src, int64_t count, int64_t step, Run run, Winners<T> &winners) {
  if (step == sizeof(T) && count > 1) return scanSideBySide<T, Beats>(src, count, run, winners);
  scanOneByOne<T, Beats>(src, count, step, run, winners);
}

// An integer gets the low bits of the value; that of a float is first cut to 32 bits of the integer's kind.
template <class D, class T>
D narrow(T value) {
  if constexpr (std::is_floating_point_v<T> && std::is_integral_v<D>) {
    // Converting a float that is out of range is undefined in C++, hence the detour. For uint8_t,
    // 300.0 becomes 300 and then 44.
    return static_cast<D>(yra::saturate<std::conditional_t<std::is_signed_v<D>, int32_t, uint32_t>>(value));
  } else {
    return static_cast<D>(value);
  }
}

template <class T>
void storeAs(uint32_t type, const T *values, int64_t count, uint8_t *dst, int64_t step) {
  yra::visitElement<KEPO_MATRIX_64F>(type, [=](auto zero) {
    for (int64_t i = 0; i < count; ++i) yra::store(dst + i * step, narrow<decltype(zero)>(values[i]));
  });
}

template <class T>
void findAll(const yra::MatrixWindow &starts, Run run, const yra::MatrixWindow &dst,
             const zqyra_alg_utils_reduce_param_tag &param) {
  const bool largest = param.mode == ZQYRA_ALG_UTILS_REDUCE_ARG_MAX || param.mode == ZQYRA_ALG_UTILS_REDUCE_MAX;
  const bool position = param.mode == ZQYRA_ALG_UTILS_REDUCE_ARG_MAX || param.mode == ZQYRA_ALG_UTILS_REDUCE_ARG_MIN;
  // On a tie the strict comparison keeps the earlier element. For 3, 7, 7 it answers position 1,
  // while greater_equal answers 2.
  const auto scanRuns = param.select_last_index
                            ? (largest ? scan<T, std::greater_equal<T>> : scan<T, std::less_equal<T>>)
                            : (largest ? scan<T, std::greater<T>> : scan<T, std::less<T>>);
  Winners<T> winners;
  yra::forEachSharedRow(starts, dst, [&](const uint8_t *s, uint8_t *d, const SharedAxis &row) {
    for (int64_t i = 0; i < row.count; i += kRuns) {
      const int64_t count = std::min(kRuns, row.count - i);
      scanRuns(s + i * row.srcStep, count, row.srcStep, run, winners);
      if (position) {
        storeAs(dst.type, winners.positions, count, d + i * row.dstStep, row.dstStep);
      } else {
        storeAs(dst.type, winners.values, count, d + i * row.dstStep, row.dstStep);
      }
    }
  });
}

}  // namespace

void yra::findExtremes(const MatrixWindow &src, const MatrixWindow &dst,
                       const zqyra_alg_utils_reduce_param_tag &param) {
  const int end = param.use_multi_axis ? src.ndims : param.axis + 1;
  // For dense floats of 2 x 3 x 4 and axis 1, the run has 3 elements 16 bytes apart; with
  // use_multi_axis it has 12, 4 bytes apart.
  Run run{1, src.steps[end - 1]};
  for (int d = param.axis; d < end; ++d) run.length *= src.sizes[d];
  const MatrixWindow starts = withoutDimensions(src, param.axis, end);
  visitElement<KEPO_MATRIX_64F>(src.type, [&](auto zero) { findAll<decltype(zero)>(starts, run, dst, param); });
}
