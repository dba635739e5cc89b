// Softmax over the last dimensions of a tensor. A group is gathered into a row of floats, worked on there and
// scattered.
#include <algorithm>
#include <cmath>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/batch.h"
#include "algutils/src/algutils/common/element_types.h"
#include "algutils/src/algutils/common/shared_rows.h"

namespace {

using yra::MatrixWindow;
using yra::SharedAxis;

// e to the power of t, for t up to 0.
float exact(float t) {
  return std::exp(t);
}

// Takes 1 + t/256 to the power of 256 by eight squarings, which comes close to e^t: t = -1 gives
// 0.3672 where exact gives 0.3679. Below -256 the base is negative and its even power would grow
// again, hence the cut to 0. At -128 the power is 0.5^256, too small for a float, so the cut makes
// no jump.
float bySquaring(float t) {
  float y = std::fma(t, 1.0f / 256, 1.0f);
  for (int i = 0; i < 8; ++i) y *= y;
  return yra::select(t <= -128, 0.0f, y);
}

// The whole part of the logarithm to base 2 lands in the exponent's bits, its fraction in the mantissa's.
float byBits(float t) {
  const float biased = std::fma(t, 1.442695f, 126.94202f);
  // The factor 2^23 moves the whole part past the mantissa. At t = 0 the 126.94 reads back as
  // about 0.971, not 1, but the division in normalise takes out a common factor. Below about -88
  // biased would be negative and set the sign bit, which the cut at -64 prevents.
  return yra::select(t <= -64, 0.0f, yra::bitCast<float>(yra::saturate<int32_t>(biased * 0x1p23f)));
}

// With the largest value subtracted, finite input gives arguments up to 0, so no term overflows
// and the sum stays clear of 0. With exact, {1, 3} becomes {-2, 0}, then {0.135, 1}, then {0.119,
// 0.881}. count must be at least 1.
template <float (*exponential)(float)>
void normalise(float *values, int64_t count) {
  // A lone infinity would become NaN in the subtraction below; here it gets its share of 1.
  if (count == 1) {
    values[0] = 1;
    return;
  }
  float largest = values[0];
  for (int64_t i = 1; i < count; ++i) largest = std::max(largest, values[i]);
  for (int64_t i = 0; i < count; ++i) values[i] = exponential(values[i] - largest);
  float sum = 0;
  for (int64_t i = 0; i < count; ++i) sum += values[i];
  const float factor = 1 / sum;
  for (int64_t i = 0; i < count; ++i) values[i] *= factor;
}

// From floats, or from integers with 12 fraction bits.
template <class T>
void toFloats(const uint8_t *src, uint8_t *dst, SharedAxis row) {
  // Offsets are in bytes. An integer 6144 is stored as 6144 / 4096 = 1.5.
  const auto move = [=](int64_t from, int64_t to) {
    const T value = yra::load<T>(src + from);
    yra::store<float>(dst + to, std::is_integral_v<T> ? value * 0x1p-12f : value);
  };
  if (row.srcStep == sizeof(T) && row.dstStep == sizeof(float)) {
    for (int64_t i = 0; i < row.count; ++i) move(i * sizeof(T), i * sizeof(float));
  } else {
    for (int64_t i = 0; i < row.count; ++i) move(i * row.srcStep, i * row.dstStep);
  }
}

int softmax(AlgUtilsACCUnit &unit, const MatrixWindow &src, const MatrixWindow &dst, int axis,
            zqyra_alg_utils_softmax_approximate_mode_tag mode) {
  // The group spans all dimensions from axis on: sizes {2, 3, 4} with axis 1 make two groups of 12
  // values. axis must lie within 0 to src.ndims.
  int64_t count = 1;
  for (int d = axis; d < src.ndims; ++d) count *= src.sizes[d];
  float *const values = unit.scratch<float>(count);
  if (!values) return -1;

  const MatrixWindow srcGroup = yra::withoutDimensions(src, 0, axis);
  const MatrixWindow row = yra::denseLike(srcGroup, KEPO_MATRIX_32F, values);
  // The groups share one shape, so both plans are made once and serve every group.
  const yra::SharedAxes gather(srcGroup, row), scatter(row, yra::withoutDimensions(dst, 0, axis));
  const auto read = src.type == KEPO_MATRIX_32F ? toFloats<float> : toFloats<int32_t>;
  const auto work = mode == ZQYRA_ALG_UTILS_SOFTMAX_APPRO_N256   ? normalise<bySquaring>
                    : mode == ZQYRA_ALG_UTILS_SOFTMAX_APPRO_POW2 ? normalise<byBits>
                                                                 : normalise<exact>;
  yra::forEachSharedRow(yra::withoutDimensions(src, axis, src.ndims), dst,
                        [&](const uint8_t *s, uint8_t *d, const SharedAxis &groups) {
                          // One row of scratch serves all groups in turn. A group is read
                          // completely before its results are written.
                          for (int64_t i = 0; i < groups.count; ++i) {
                            gather.forEachRow(s + i * groups.srcStep, row.data, read);
                            work(values, count);
                            scatter.forEachRow(row.data, d + i * groups.dstStep, toFloats<float>);
                          }
                        });
  return 0;
}

}  // namespace

int AlgUtilsACCUnit::Approximate_SoftMax(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, int32_t axis,
                                         zqyra_alg_utils_softmax_approximate_mode_tag mode) {
  // All pairs are checked before the first is worked on, so a refused type leaves every
  // destination untouched.
  for (uint32_t i = 0; i < num; ++i) {
    const uint32_t srcType = KEPO_Matrix_Type(src[i]), dstType = KEPO_Matrix_Type(dst[i]);
    if ((srcType == KEPO_MATRIX_32F || srcType == KEPO_MATRIX_32S_Q12) && dstType == KEPO_MATRIX_32F) continue;
    ALG_LOG_ERR("Data type not supported: %d %d\n", srcType, dstType);
    return -3;
  }
  return yra::forEachPair(src, num, dst, [&](const MatrixWindow &from, const MatrixWindow &to) {
    return softmax(*this, from, to, axis, mode);
  });
}
