// From 16 bits to 8 by a rational gain, rounding and saturating.
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace {

using namespace yra;
using namespace yra::filter;

template <class From, class To, class Convert>
int narrow(const MatrixWindow &src, const MatrixWindow &dst, const Convert convert) {
  for (int y = 0, cols = src.sizes[1]; y < src.sizes[0]; ++y) {
    const From *const from = MatrixView<const From>(src).row(y);
    To *__restrict const to = MatrixView<To>(dst).row(y);
    for (int x = 0; x < cols; ++x) to[x] = convert(from[x]);
  }
  return 0;
}

// A gain above 0 and at most 1 in fixed point, which needs no more than 16 bits for an element where a float needs 32.
class FixedGain {
 public:
  FixedGain(uint64_t scale, uint64_t divisor)
      : saturated_(saturate<uint16_t>((509 * divisor + 2 * scale - 1) / (2 * scale))) {
    const uint64_t gain = ((scale << 24) + divisor - 1) / divisor;
    high_ = static_cast<uint16_t>(gain >> 16);
    low_ = static_cast<uint16_t>(gain);
  }

  uint8_t operator()(uint16_t magnitude) const {
    const uint16_t x = std::min(magnitude, saturated_);
    const auto fromLow = static_cast<uint16_t>(uint32_t{x} * low_ >> 16);
    return static_cast<uint16_t>(x * high_ + fromLow + 128) >> 8;
  }

  // Whether every magnitude comes out as by the gain in single precision, which is the definition.
  bool equals(float gain) const {
    uint8_t differences = (*this)(UINT16_MAX) ^ roundTo<uint8_t>(UINT16_MAX * gain);
    for (int x = 0; x <= saturated_; ++x) differences |= (*this)(x) ^ roundTo<uint8_t>(static_cast<float>(x) * gain);
    return differences == 0;
  }
  // How many magnitudes `equals` tries.
  int64_t trials() const { return saturated_; }

 private:
  uint16_t saturated_;   // the first magnitude that gives 255, at 254.5 / gain
  uint16_t high_, low_;  // the gain with 24 fraction bits, rounded up
};

// Into 8U, in fixed point where that gives the same result and the picture is large enough to repay finding it out.
template <class From>
int narrowMagnitudes(const MatrixWindow &src, const MatrixWindow &dst, uint32_t scale, uint32_t divisor, float gain) {
  if (scale > 0 && scale <= divisor) {
    const FixedGain fixed(scale, divisor);
    if (int64_t{src.sizes[0]} * src.sizes[1] > 3 * fixed.trials() && fixed.equals(gain)) {
      return narrow<From, uint8_t>(src, dst, [fixed](From x) { return fixed(x < 0 ? -x : x); });
    }
  }
  return narrow<From, uint8_t>(src, dst, [gain](From x) { return roundTo<uint8_t>(std::abs(int32_t{x}) * gain); });
}

}  // namespace

// The bias is a signed number in an unsigned word. It serves only to bring signed values into 8U; without one, they get
// there by their magnitude.
int AlgUtilsACCUnit::Bit16ToBit8(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, uint32_t divisor,
                                 uint32_t scale, uint32_t bias) {
  if (divisor == 0) return -2;
  const auto gain = static_cast<float>(static_cast<double>(scale) / divisor);
  const auto offset = static_cast<float>(static_cast<int32_t>(bias));
  const auto keepSign = [gain](float x) { return roundTo<int8_t>(x * gain); };
  const auto shift = [gain, offset](float x) { return roundTo<uint8_t>(std::fma(x, gain, offset)); };
  const auto pair = [&](const MatrixWindow &from, const MatrixWindow &to, uint32_t) {
    if (from.type == KEPO_MATRIX_16S && to.type == KEPO_MATRIX_8S) return narrow<int16_t, int8_t>(from, to, keepSign);
    if (to.type != KEPO_MATRIX_8U) return -3;
    if (from.type == KEPO_MATRIX_16U) return narrowMagnitudes<uint16_t>(from, to, scale, divisor, gain);
    if (from.type != KEPO_MATRIX_16S) return -3;
    if (bias == 0) return narrowMagnitudes<int16_t>(from, to, scale, divisor, gain);
    return narrow<int16_t, uint8_t>(from, to, shift);
  };
  return forEachPlanePair(src, num, dst, InPlace::needsCopy, pair);
}
