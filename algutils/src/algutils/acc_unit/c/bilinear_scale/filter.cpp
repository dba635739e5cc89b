// The filter of one direction: a kernel sampled around every destination sample, trimmed, folded at the edges of the
// source and quantised.
#include <cmath>
#include <cstdio>
#include <numeric>

#include "algutils/src/algutils/acc_unit/c/bilinear_scale/stages.h"

namespace {

using namespace yra::scaler;

// One in the 16.16 fixed point of the steps: a step of 131072 moves on by two source samples for
// each destination sample.
constexpr int64_t kOne = 65536;
// Bounds the sum of absolute coefficients that trim may cut from either end of a row. It is held
// against raw kernel values, before quantise normalises them.
constexpr double kNegligible = 0.002;

// ---- Kernels

struct Shape {
  double scale;  // source samples for each destination sample
  const double *param;

  // A null array or a NaN entry selects the default of the kernel, so one parameter can be set
  // while the other is left alone.
  double parameter(int i, double otherwise) const { return param && !std::isnan(param[i]) ? param[i] : otherwise; }
};

double bicubic(double d, const Shape &shape) {
  const double b = shape.parameter(0, 0), c = shape.parameter(1, 0.6);
  // With the default parameters this piece runs from 6 at distance 0 to 0 at distance 1. A peak
  // other than 1 does no harm, because quantise divides by the sum of the row.
  if (d < 1) return (12 - 9 * b - 6 * c) * d * d * d + (-18 + 12 * b + 6 * c) * d * d + 6 - 2 * b;
  if (d < 2) return (-b - 6 * c) * d * d * d + (6 * b + 30 * c) * d * d + (-12 * b - 48 * c) * d + 8 * b + 24 * c;
  return 0;
}

double raisedCosine(double d, const Shape &shape) {
  const double c = std::cos(M_PI * d);
  // The power is taken of the absolute value and the sign put back afterwards, since a negative
  // base with a fractional exponent would give NaN.
  return d < 1 ? std::copysign(std::pow(std::abs(c), shape.parameter(0, 1)), c) * 0.5 + 0.5 : 0;
}

// The share of a source sample that the destination sample covers.
double area(double d, const Shape &shape) {
  const double half = 0.5 / shape.scale;
  // At a scale of 2, half is 0.25: a distance of 0.25 still counts fully, 0.5 gives 0.5, and from
  // 0.75 on the share is 0.
  return d + half < 0.5 ? 1 : d - half >= 0.5 ? 0 : (0.5 - d) * shape.scale + 0.5;
}

double gauss(double d, const Shape &shape) {
  return std::exp2(-shape.parameter(0, 3) * d * d);
}

double sinc(double d, const Shape &) {
  return d == 0 ? 1 : std::sin(M_PI * d) / (M_PI * d);
}

double lanczos(double d, const Shape &shape) {
  const double p = shape.parameter(0, 3);
  return d > p ? 0 : d == 0 ? 1 : std::sin(M_PI * d) * std::sin(M_PI * d / p) / (M_PI * M_PI * d * d / p);
}

double triangle(double d, const Shape &) {
  return std::max(1 - d, 0.0);
}

// The natural cubic spline through a single sample of 1: each unit continues the one before.
double spline(double d, const Shape &) {
  double constant = 1, a = -2.196152422706632, b = 0, c = 1.196152422706632;
  // NOLINTNEXTLINE(clang-analyzer-security.FloatLoopCounter): taking 1 away is exact.
  for (; d > 1; d -= 1) {
    // Moves the origin to the end of the unit: slope and curvature are carried over, and the cubic
    // term is chosen so that the next unit ends at 0 again. The constant is 0 from then on, as the
    // curve passes through 0 at whole distances other than 0.
    const double next[] = {a + 3 * c, b + 2 * a + 3 * c, -3 * a - b - 6 * c};
    constant = 0;
    a = next[0];
    b = next[1];
    c = next[2];
  }
  return constant + d * (b + d * (a + d * c));
}

// Of several kinds in one flag word the first holds.
double (*kernelOf(uint32_t flags))(double, const Shape &) {
  static constexpr std::pair<uint32_t, double (*)(double, const Shape &)> kKernels[] = {
      {zq_bicubic, bicubic}, {zq_raised_cosine, raisedCosine}, {zq_area, area},     {zq_gauss, gauss}, {zq_sinc, sinc},
      {zq_lanczos, lanczos}, {zq_bilinear, triangle},          {zq_spline, spline},
  };
  for (const auto &[kind, kernel] : kKernels) {
    if (flags & kind) return kernel;
  }
  return triangle;
}

// The full extent of the kernel, both sides together, in source samples when enlarging. kernelTaps
// derives the number of taps from it and stretches it when reducing.
double kernelWidth(uint32_t flags, const Shape &shape) {
  const std::pair<uint32_t, double> widths[] = {
      {zq_bicubic, 4},
      {zq_raised_cosine, 8},
      {zq_area, 1},
      {zq_gauss, 8},
      {zq_lanczos, 2 * shape.parameter(0, 3)},
      {zq_sinc | zq_spline, 20},
  };
  for (const auto &[kind, width] : widths) {
    if (flags & kind) return width;
  }
  return 2;
}

// ---- Rows in double precision

class Rows {
 public:
  Rows(int32_t count, int64_t length)
      : count_(count),
        length_(static_cast<int32_t>(length)),
        coeffs_(makeBlock<double>(count * length)),
        positions_(makeBlock<int32_t>(count)) {}

  // False after a failed allocation. The functions that fill rows then skip their loops and pass
  // the object on, until scaler_build_filter answers -1.
  explicit operator bool() const { return coeffs_ && positions_; }
  int32_t count() const { return count_; }
  int32_t length() const { return length_; }
  double *row(int32_t i) const { return coeffs_.get() + int64_t{i} * length_; }
  // Writable even through a const object, which is how trim moves positions of rows it receives by
  // const reference.
  int32_t &position(int32_t i) const { return positions_[i]; }

 private:
  int32_t count_, length_;
  Block<double> coeffs_;
  Block<int32_t> positions_;
};

Rows singleTaps(int64_t step, int32_t count) {
  Rows rows(count, 1);
  for (int32_t i = 0; rows && i < count; ++i) {
    rows.row(i)[0] = 1;
    // Takes the source sample under the centre of the destination sample: a step of 131072 gives
    // positions 1, 3, 5, and a step of one gives i itself.
    rows.position(i) = (step / 2 + i * step) >> 16;
  }
  return rows;
}

Rows linearTaps(int64_t step, int32_t count, int32_t taps) {
  Rows rows(count, taps);
  for (int32_t i = 0; rows && i < count; ++i) {
    // x is the centre of the destination sample, counted from the centre of source sample 0. For a
    // step of 32768 and 2 taps, the first row has x = -16384 and position -1 with weights 0.25 and
    // 0.75; fold later moves the part outside to sample 0.
    const int64_t x = step / 2 - kOne / 2 + i * step, first = (x - (taps - 2) * kOne / 2) >> 16;
    rows.position(i) = first;
    for (int32_t j = 0; j < taps; ++j) {
      rows.row(i)[j] = std::max(1 - static_cast<double>(std::abs((first + j) * kOne - x)) / kOne, 0.0);
    }
  }
  return rows;
}

Rows kernelTaps(int64_t step, int32_t srcSize, int32_t count, uint32_t flags, const double *param) {
  const Shape shape{static_cast<double>(step) / kOne, param};
  const auto kernel = kernelOf(flags);
  // When reducing, the kernel is stretched over more source samples, so that none between two
  // destination samples is skipped: bicubic from 1920 to 960 spans 8 samples instead of 4.
  const double width = kernelWidth(flags, shape), span = shape.scale <= 1 ? width : srcSize * width / count;
  const int32_t taps = std::max(std::min(yra::saturate<int32_t>(std::ceil(1 + span)), srcSize - 2), 2) - 1;
  Rows rows(count, taps);
  for (int32_t i = 0; rows && i < count; ++i) {
    const double centre = shape.scale / 2 - 0.5 + i * shape.scale;
    // For that bicubic case and i = 10, the centre is 20.5 and the 8 taps start at 17, so they end
    // at 24. The outer distance of 3.5 is scaled back to 1.75, within the kernel's reach of 2.
    const auto first = static_cast<int32_t>(centre - (taps - 1) * 0.5 + 0.5);
    rows.position(i) = first;
    for (int32_t j = 0; j < taps; ++j) rows.row(i)[j] = kernel(std::abs(first + j - centre) * width / span, shape);
  }
  return rows;
}

Rows sampleKernel(int64_t step, int32_t srcSize, int32_t count, uint32_t flags, const double *param) {
  // A step this close to one counts as a plain copy, whatever kernel the flags name. This has to
  // come first, and the vectors can still widen its rows.
  if (std::abs(step - kOne) < 10) return singleTaps(kOne, count);
  if (flags & zq_nearest) return singleTaps(step, count);
  if (flags & zq_fast_bilinear || (flags & zq_area && step <= kOne)) {
    return linearTaps(step, count, flags & (zq_bicubic | zq_raised_cosine) ? 4 : 2);
  }
  return kernelTaps(step, srcSize, count, flags, param);
}

// The destination's vector only widens the rows.
Rows convolve(Rows rows, const scaler_vector *srcVector, const scaler_vector *dstVector) {
  if (!rows || (!srcVector && !dstVector)) return rows;
  double one = 1;
  const scaler_vector vector = srcVector ? *srcVector : scaler_vector{&one, 1};
  Rows wide(rows.count(), int64_t{rows.length()} + vector.length - 1 + (dstVector ? dstVector->length - 1 : 0));
  for (int32_t i = 0; wide && i < rows.count(); ++i) {
    // Keeps the middle of the row in place: 4 taps with a source vector of 3 become 6, and the
    // position moves back by 1.
    wide.position(i) = rows.position(i) + (rows.length() - 1) / 2 - (wide.length() - 1) / 2;
    for (int32_t j = 0; j < rows.length(); ++j) {
      // Products are added up, and the tail left for the destination's vector is not written at
      // all, so the block must start out as zeros.
      for (int32_t k = 0; k < vector.length; ++k) wide.row(i)[j + k] += rows.row(i)[j] * vector.coeff[k];
    }
  }
  return wide;
}

// Drops negligible coefficients from the front of each row, as far as the positions never fall. Answers the length of
// the longest row without the negligible ones at its end.
int32_t trim(const Rows &rows) {
  int32_t longest = 1;
  // Runs from the last row to the first, because the room of a row depends on the final position
  // of the row after it.
  for (int32_t i = rows.count() - 1; i >= 0; --i) {
    double *const row = rows.row(i), *const end = row + rows.length();
    const int32_t room = i + 1 < rows.count() ? rows.position(i + 1) - rows.position(i) : rows.length();
    int32_t dropped = 0;
    for (double sum = 0; dropped < std::min(room, rows.length()); ++dropped) {
      if ((sum += std::abs(row[dropped])) > kNegligible) break;
    }
    if (dropped > 0) std::fill(std::copy(row + dropped, end, row), end, 0.0);
    rows.position(i) += dropped;

    int32_t needed = rows.length();
    // The zeros moved in from the front cut count here too. At least one tap remains.
    for (double sum = 0; needed > 1; --needed) {
      if ((sum += std::abs(row[needed - 1])) > kNegligible) break;
    }
    longest = std::max(longest, needed);
  }
  return longest;
}

// What lies outside the source goes to the sample at its edge. Answers the position of the folded row.
int32_t fold(const Rows &rows, int32_t i, int32_t srcSize, double *folded, int32_t taps) {
  // The window is kept inside the source where it fits. With 100 samples, 4 taps and a row at 98,
  // the position becomes 96 and the last three coefficients all land on sample 99.
  const int32_t position = std::clamp(rows.position(i), 0, std::max(srcSize - taps, 0));
  std::fill_n(folded, taps, 0.0);
  for (int32_t j = 0; j < std::min(taps, rows.length()); ++j) {
    folded[std::clamp(rows.position(i) + j, 0, srcSize - 1) - position] += rows.row(i)[j];
  }
  return position;
}

// The error of each rounding is carried to the next coefficient, so that the row sums to the unity.
bool quantise(const double *row, int32_t taps, int32_t unity, int16_t *out) {
  const double sum = std::accumulate(row, row + taps, 0.0);
  double carry = 0;
  for (int32_t j = 0; j < taps; ++j) {
    // Three equal coefficients and a unity of 4096 give 1365, 1366 and 1365, where rounding each
    // alone would lose 1.
    const double exact = row[j] * unity / sum + carry, rounded = std::floor(exact + 0.5);
    // Written as a negated range so that NaN fails as well, for example from a row whose sum is 0.
    if (!(rounded >= INT16_MIN && rounded <= INT16_MAX)) return false;
    out[j] = static_cast<int16_t>(rounded);
    carry = exact - rounded;
  }
  // Finite coefficients can still add up to infinity. Each quotient is then 0 and passes the range
  // check, so the sum is tested itself.
  return std::isfinite(sum);
}

}  // namespace

// Answers 0, or -1 on bad arguments, failed allocation, too many taps or a row that cannot be
// quantised. The outputs are set only on success, and the caller then owns both arrays.
int scaler_build_filter(int16_t **coeffs, int16_t **pos, int32_t *taps, int32_t step, int32_t src_size,
                        int32_t dst_size, int32_t alignment, int32_t unity, uint32_t flags,
                        const scaler_vector *src_vector, const scaler_vector *dst_vector, const double *param) {
  if (std::min({src_size, dst_size, alignment}) < 1 || std::max({src_size, dst_size, alignment}) > kMaxSide) return -1;
  if (step < 0 || (src_vector && src_vector->length < 1) || (dst_vector && dst_vector->length < 1)) return -1;
  const Rows rows = convolve(sampleKernel(step, src_size, dst_size, flags, param), src_vector, dst_vector);
  if (!rows) return -1;

  const int32_t needed = trim(rows);
  // Rounds up to the alignment, 5 taps becoming 8 for an alignment of 4. A single tap stays single
  // when the alignment is 2. The limit below also protects the fixed array that receives each
  // folded row.
  const int32_t count = needed == 1 && alignment == 2 ? 1 : (needed + alignment - 1) / alignment * alignment;
  if (count > kMaxTaps) {
    printf("[Error Scaler: filter needs %d taps, fewer than %d allowed\n", count, kMaxTaps + 1);
    return -1;
  }
  if (flags & zq_verbose) {
    scaler_log(nullptr, SCALER_LOG_INFO, "Scaler: filter row of %d taps stored with %d\n", rows.length(), count);
  }

  // One row more than the destination has samples; the loop fills it with a copy of the last row.
  Block<int16_t> stored = makeBlock<int16_t>((dst_size + 1) * count), positions = makeBlock<int16_t>(dst_size + 1);
  if (!stored || !positions) return -1;
  for (int32_t i = 0; i <= dst_size; ++i) {
    double folded[kMaxTaps];
    positions[i] = fold(rows, std::min(i, dst_size - 1), src_size, folded, count);
    if (!quantise(folded, count, unity, &stored[i * count])) return -1;
  }
  *coeffs = stored.release();
  *pos = positions.release();
  *taps = count;
  return 0;
}
