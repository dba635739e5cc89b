/*
 * Computes Sobel and Laplacian filters with 16-bit results that wrap around instead of saturating.
 * The factories sobel and laplacian set up one or two separable terms and return nothing when the
 * kernel or the border mode is refused. Then row cuts an output row into strips, chooses the
 * number type of the sums, and calls sumStrip, which sums down the columns first and across them
 * afterwards.
 */
#include "algutils/src/algutils/common/filter/derivative.h"

#include <cmath>

#include "algutils/include/alg_log.h"
#include "algutils/src/algutils/common/copyMakeBorder.h"
#include "algutils/src/algutils/common/filter/taps.h"

namespace yra::filter {
namespace {

// Columns that are summed at a time.
template <class Sum>
constexpr int kStrip = 4096 / sizeof(Sum);

// Binomial smoothing, then as many differences as the order says. The coefficients start as zeros.
void fillSobelKernel(int size, int order, int32_t *c) {
  // Each pass combines the coefficients with themselves shifted by one, added or subtracted. Size
  // 3 and order 1 go from 1 to 1, 1 and then to -1, 0, 1. The inner loop runs downwards because
  // c[i - 1] must still be the value of the previous pass.
  c[0] = 1;
  for (int pass = 1; pass < size; ++pass) {
    const int sign = pass < size - order ? 1 : -1;
    for (int i = pass; i >= 0; --i) c[i] = (i > 0 ? c[i - 1] : 0) + sign * c[i];
  }
}

bool getSobelKernels(int size, int dx, int dy, int32_t *kx, int32_t *ky) {
  // With 31 at most there are 30 passes, so no coefficient exceeds 2 to the 30th and int32_t holds
  // them.
  if (size < 1 || size > 31 || size % 2 == 0) {
    ALG_LOG_ERR("kernel size: odd, 31 at most\r\n");
    return false;
  }
  if (std::min(dx, dy) < 0 || std::max(dx, dy) >= size) {
    ALG_LOG_ERR(" dx/dy should be less than ksize !!\r\n");
    return false;
  }
  fillSobelKernel(size, dx, kx);
  fillSobelKernel(size, dy, ky);
  return true;
}

// The low 16 bits of the whole part; 0 for what is not finite.
template <class Float>
int16_t wrapped(Float value) {
  // Takes off whole multiples of 65536, so the rest fits the cast to int32_t: 70000 becomes 4464,
  // and -40000 ends as 25536. Infinity turns into NaN here, which the next line replaces by 0.
  const Float rest = value - std::trunc(value * Float{0x1p-16}) * Float{0x1p16};
  return static_cast<int16_t>(static_cast<int32_t>(select(rest == rest, rest, Float{0})));
}

}  // namespace

Derivative::Derivative(int size, float scale, float delta, uint32_t borderType)
    : size_(size), scale_(scale), delta_(delta), border_(borderMode(borderType)) {}

std::optional<Derivative> Derivative::ifBorderIsKnown() const {
  if (isBorderMode(border_)) return *this;
  ALG_LOG_ERR("copyMakeBorder failed.\n");
  return std::nullopt;
}

std::optional<Derivative> Derivative::sobel(int dx, int dy, const zqyra_alg_utils_sobel_param_tag &param) {
  Derivative filter(param.ksize, param.scale, param.delta, param.border_type);
  if (getSobelKernels(param.ksize, dx, dy, filter.terms_[0].across, filter.terms_[0].down)) {
    return filter.ifBorderIsKnown();
  }
  ALG_LOG_ERR("The kernel size get fail !!\r\n");
  return std::nullopt;
}

std::optional<Derivative> Derivative::laplacian(const zqyra_alg_utils_laplace_param_tag &param) {
  Derivative filter(3, param.scale, param.delta, param.border_type);
  // The kernel is 3 x 3 for any ksize. A ksize of 3 gives 2, 0, 2 / 0, -8, 0 / 2, 0, 2; any other
  // gives 0, 1, 0 / 1, -4, 1 / 0, 1, 0. Neither is a single product of a row and a column, hence
  // two terms.
  const bool diagonal = param.ksize == 3;
  filter.termCount_ = 2;
  filter.terms_[0] = {{1, 0, 1}, {diagonal ? 2 : 0, diagonal ? 0 : 1, diagonal ? 2 : 0}};    // the outer columns
  filter.terms_[1] = {{0, 1, 0}, {diagonal ? 0 : 1, diagonal ? -8 : -4, diagonal ? 0 : 1}};  // the middle one
  return filter.ifBorderIsKnown();
}

// Down the columns first: then the border to the left and right is needed of one row of sums only.
template <class Sum>
void Derivative::sumStrip(const GreyView &src, int y, int first, int count, Sum factor, Sum *sums) const {
  const int radius = size_ / 2, width = count + 2 * radius, left = first - radius;
  // Positions begin to end of the widened strip lie in the picture. For 100 columns in one strip
  // and radius 1 the width is 102, and 1 to 100 are inside.
  const int begin = std::max(-left, 0), end = static_cast<int>(std::min<int64_t>(width, int64_t{src.cols()} - left));
  Sum columns[kMaxTerms][kStrip<Sum> + kMaxSize];
  Tap<Sum, Sum> across[kMaxTerms * kMaxSize];
  int acrossCount = 0;
  for (int t = 0; t < termCount_; ++t) {
    Tap<uint8_t, Sum> down[kMaxSize];
    int downCount = 0;
    for (int k = 0; k < size_; ++k) {
      const int from = borderIndex(int64_t{y} + k - radius, src.rows(), border_);
      // The factor goes into the weights down the columns only, so it counts once in the result.
      const Sum weight = static_cast<Sum>(static_cast<Sum>(terms_[t].down[k]) * factor);
      if (from >= 0 && weight != 0) down[downCount++] = {src.row(from) + (left + begin), weight};
      // Output x reads columns[t][x + k]. The taps of both terms gather in one list, so a single
      // pass across adds the terms up.
      if (terms_[t].across[k] != 0) across[acrossCount++] = {columns[t] + k, static_cast<Sum>(terms_[t].across[k])};
    }
    sumTaps(down, downCount, columns[t] + begin, end - begin);

    const auto sumOutside = [&](int x) {
      // A column outside the picture is summed from the one that the border mode names, or is 0
      // when there is none. The row pointers are shifted by left + begin, which the index takes
      // back.
      const int from = borderIndex(int64_t{left} + x, src.cols(), border_);
      Sum sum = 0;
      for (int k = 0; k < downCount && from >= 0; ++k) {
        sum = static_cast<Sum>(sum + down[k].weight * down[k].row[from - (left + begin)]);
      }
      columns[t][x] = sum;
    };
    for (int x = 0; x < begin; ++x) sumOutside(x);
    for (int x = end; x < width; ++x) sumOutside(x);
  }
  sumTaps(across, acrossCount, sums, count);
}

void Derivative::row(const GreyView &src, int y, int16_t *out) const {
  // With whole weights only the low 16 bits of anything count.
  const bool whole = std::isfinite(scale_) && scale_ == std::trunc(scale_);
  const float scale = scale_, delta = delta_;
  for (int first = 0, count = 0; first < src.cols(); first += count, out += count) {
    // Strips have 2048 columns for sums of 16 bits and 512 for doubles, which bounds the buffers
    // on the stack.
    count = std::min(src.cols() - first, whole || size_ == 3 ? kStrip<int16_t> : kStrip<double>);
    if (whole) {
      // Wrapping early changes nothing here: 30000 * 3 is 90000, whose low 16 bits are 24464
      // whether it wraps before or after the sum.
      sumStrip<int16_t>(src, y, first, count, wrapped(scale), out);
      if (delta == 0) continue;
      for (int x = 0; x < count; ++x) out[x] = wrapped(out[x] + delta);
    } else if (size_ == 3) {  // nine taps cannot leave 16 bits
      // The absolute weights add up to 16 at most, so a sum stays within 16 * 255 = 4080.
      sumStrip<int16_t>(src, y, first, count, 1, out);
      for (int x = 0; x < count; ++x) out[x] = wrapped(static_cast<double>(out[x]) * scale + delta);
    } else {
      // A fractional scale needs the sum before it wraps: 70000 * 0.5 is 35000, while the low 16
      // bits alone would give 4464 * 0.5 = 2232.
      double sums[kStrip<double>];
      sumStrip<double>(src, y, first, count, 1, sums);
      for (int x = 0; x < count; ++x) out[x] = wrapped(sums[x] * scale + delta);
    }
  }
}

}  // namespace yra::filter
