// Softmax in four lanes: blocks of 16 values, then of 4, and the last three with the portable unit's exponentials.
#include <algorithm>

#include "algutils/src/algutils/acc_unit/arm/pair_fallback.h"
#include "algutils/src/algutils/common/float4.h"
#include "algutils/src/algutils/common/tensor/softmax.h"

namespace {

using namespace yra::float4;
using namespace yra::softmax;

Float4 linear(Float4 a, float b, float c) {
  return fma4(a, splat(b), splat(c));
}

// The choice is made lane by lane, so one very low value does not affect its neighbours.
Float4 zeroUpTo(float lowest, Float4 t, Float4 result) {
  return t <= lowest ? splat(0) : result;
}

// The exponential of the Cephes library: 2^n times a polynomial of what is left. It has no subnormal results.
struct Polynomial {
  // For t = -1, n is floor(-1.443 + 0.5) = -1 and x is -1 + 0.693 = -0.307. The polynomial gives
  // 0.736, and half of that is 0.368.
  static Float4 ofFour(Float4 t) {
    constexpr float kLowest = -88.3762626647949f, kLn2High = 0.693359375f, kLn2Low = -2.12194440e-4f;
    constexpr float kCoefficients[] = {1.3981999507e-3f, 8.3334519073e-3f, 4.1665795894e-2f, 1.6666665459e-1f, 0.5f};
    // At this limit n is -127, so the biased exponent is 0 and the result is 0. Without the limit
    // the exponent would go negative and spill into the sign bit. No upper limit is needed while t
    // is at most 0, as normalise passes it.
    Float4 x = max4(t, splat(kLowest));
    const Float4 n = floor4(linear(x, kLog2OfE, 0.5f));
    // ln 2 is subtracted in two parts. The high one has few significant bits, so that n times it
    // is exact, and the low one corrects the remainder.
    x = fma4(n, splat(-kLn2Low), fma4(n, splat(-kLn2High), x));
    Float4 y = splat(1.9875691500e-4f);
    for (const float c : kCoefficients) y = fma4(y, x, splat(c));
    // As a fixed-point number, n + 127 lands in the exponent field of a float: n = -1 gives 126,
    // which reads as 0.5.
    return (fma4(y, x * x, x) + 1) * yra::bitCast<Float4>(toFixed4<kMantissaBits>(n + 127));
  }
  static Float4 inBlock(Float4 t) { return ofFour(t); }
  static constexpr auto ofOne = exact;
};

struct Squaring {
  static Float4 ofFour(Float4 t) {
    // Takes (1 + t / 2^kSquarings) to the power 2^kSquarings by repeated squaring. Far below zero
    // the base turns negative and its even powers grow again, which is why low inputs are set to
    // 0.
    Float4 y = linear(t, 1.0f / (1 << kSquarings), 1);
    for (int i = 0; i < kSquarings; ++i) y *= y;
    return zeroUpTo(kLowestBySquaring, t, y);
  }
  static Float4 inBlock(Float4 t) { return ofFour(t); }
  static constexpr auto ofOne = bySquaring;
};

// In blocks of 16, the product is rounded before the sum.
struct Bits {
  // The whole part of biased becomes the exponent and its fraction the mantissa, so 2^f is
  // approximated by 1 + f. A biased value of 126.5 reads as 0.75, where 2^-0.5 is 0.707.
  static Float4 assemble(Float4 t, Float4 biased) {
    return zeroUpTo(kLowestByBits, t, yra::bitCast<Float4>(toFixed4<kMantissaBits>(biased)));
  }
  static Float4 ofFour(Float4 t) { return assemble(t, linear(t, kLog2OfE, kExponentBias)); }
  static Float4 inBlock(Float4 t) { return assemble(t, t * kLog2OfE + kExponentBias); }
  static constexpr auto ofOne = byBits;
};

// For a count of 23, inBlock gets 0, 4, 8 and 12, four gets 16, and one gets 20 for the last
// three. It is called once even when nothing is left, because callers gather their lanes in it.
template <class InBlock, class Four, class One>
[[gnu::always_inline]] inline void forEachValue(int64_t count, const InBlock &inBlock, const Four &four,
                                                const One &one) {
  int64_t i = 0;
  for (; i + 16 <= count; i += 16) {
#pragma GCC unroll 4
    for (int k = 0; k < 16; k += 4) inBlock(i + k);
  }
  for (; i + 4 <= count; i += 4) four(i);
  one(i);
}

// The count must be at least 1, since values[0] fills the lanes at the start.
float largestOf(const float *values, int64_t count) {
  float largest = values[0];
  Float4 lanes = splat(largest);
  const auto four = [&](int64_t i) { lanes = max4(lanes, loadFloat4(values + i)); };
  forEachValue(count, four, four, [&](int64_t rest) {
    for (int k = 0; k < 4; ++k) largest = std::max(largest, +lanes[k]);
    for (; rest < count; ++rest) largest = std::max(largest, values[rest]);
  });
  return largest;
}

template <class Exponential>
[[gnu::flatten]] void normalise(const float *values, float *results, int64_t count) {
  // Subtracting the largest value leaves the quotients unchanged but keeps the exponents at 0 or
  // below, so no power overflows. For {1, 3} the exact powers are 0.135 and 1, the factor is
  // 0.881, and the results are 0.119 and 0.881.
  const float largest = largestOf(values, count);
  Float4 lanes = {};
  float sum = 0;
  const auto keep = [&](int64_t i, Float4 powers) {
    storeFloat4(results + i, powers);
    lanes += powers;
  };
  forEachValue(
      count, [&](int64_t i) { keep(i, Exponential::inBlock(loadFloat4(values + i) - largest)); },
      [&](int64_t i) { keep(i, Exponential::ofFour(loadFloat4(values + i) - largest)); },
      [&](int64_t rest) {
        for (int k = 0; k < 4; ++k) sum += lanes[k];
        // The results hold the bare powers until the second pass, as the factor is not known
        // before the last one is summed.
        for (; rest < count; ++rest) sum += results[rest] = Exponential::ofOne(values[rest] - largest);
      });
  const float factor = 1 / sum;
  const auto scale = [&](int64_t i) { storeFloat4(results + i, loadFloat4(results + i) * factor); };
  forEachValue(count, scale, scale, [&](int64_t rest) {
    for (; rest < count; ++rest) results[rest] *= factor;
  });
}

// Null for a mode that is none.
Normalise normaliseIn(zqyra_alg_utils_softmax_approximate_mode_tag mode) {
  if (mode == ZQYRA_ALG_UTILS_SOFTMAX_EXACT_EXPF) return normalise<Polynomial>;
  if (mode == ZQYRA_ALG_UTILS_SOFTMAX_APPRO_N256) return normalise<Squaring>;
  return mode == ZQYRA_ALG_UTILS_SOFTMAX_APPRO_POW2 ? normalise<Bits> : nullptr;
}

}  // namespace

int AlgUtilsACCUnit_ARM::Approximate_SoftMax(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, int32_t axis,
                                             zqyra_alg_utils_softmax_approximate_mode_tag mode) {
  // One pair with unsuitable types refuses the whole batch, before anything is written.
  if (!std::equal(src, src + num, dst, takesTypes)) return -3;
  const Normalise inLanes = normaliseIn(mode);
  // For an unknown mode inLanes is null. The first callback then gives -1 without touching the
  // pair, and the portable unit's own function is there as the second.
  return yra::arm::forEachPairWithFallback(
      src, num, dst, [&](uint32_t i) { return inLanes ? forEachGroup(*this, src + i, 1, dst + i, axis, inLanes) : -1; },
      [&](uint32_t i) { return AlgUtilsACCUnit::Approximate_SoftMax(src + i, 1, dst + i, axis, mode); });
}
