// Softmax over the last dimensions of a tensor: the walk over its groups, and the cheap exponentials.
#pragma once

#include <cmath>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/numbers.h"

namespace yra::softmax {

// e to the power of t, for t up to 0.
inline float exact(float t) {
  return std::exp(t);
}

constexpr int kSquarings = 8;
constexpr float kLowestBySquaring = -128;

inline float bySquaring(float t) {
  float y = std::fma(t, 1.0f / (1 << kSquarings), 1.0f);
  for (int i = 0; i < kSquarings; ++i) y *= y;
  return select(t <= kLowestBySquaring, 0.0f, y);
}

constexpr float kLog2OfE = 1.442695f, kExponentBias = 126.94202f, kLowestByBits = -64;
constexpr int kMantissaBits = 23;

// The whole part of the logarithm to base 2 lands in the exponent's bits, its fraction in the mantissa's.
inline float byBits(float t) {
  const float biased = std::fma(t, kLog2OfE, kExponentBias);
  return select(t <= kLowestByBits, 0.0f, bitCast<float>(saturate<int32_t>(biased * (1 << kMantissaBits))));
}

// One group of at least two values, which may be its own result.
using Normalise = void (*)(const float *values, float *results, int64_t count);

// From 32F, or 32S with 12 fraction bits, to 32F.
bool takesTypes(kepo_matrix_t src, kepo_matrix_t dst);

// For pairs whose types it takes. 0, or -1 when an access or the unit's scratch memory was refused.
int forEachGroup(AlgUtilsACCUnit &unit, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, int axis,
                 Normalise normalise);

}  // namespace yra::softmax
