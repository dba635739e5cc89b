// From 16 bits to 8 by a rational gain, rounding and saturating.
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace {

using namespace yra;
using namespace yra::filter;

template <class From, class To, class Scale>
int narrow(const MatrixWindow &src, const MatrixWindow &dst, const Scale scaled) {
  for (int y = 0, cols = src.sizes[1]; y < src.sizes[0]; ++y) {
    const From *const from = MatrixView<const From>(src).row(y);
    To *__restrict const to = MatrixView<To>(dst).row(y);
    for (int x = 0; x < cols; ++x) to[x] = roundTo<To>(scaled(from[x]));
  }
  return 0;
}

}  // namespace

// The bias is a signed number in an unsigned word. It serves only to bring signed values into 8U; without one, they get
// there by their magnitude.
int AlgUtilsACCUnit::Bit16ToBit8(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, uint32_t divisor,
                                 uint32_t scale, uint32_t bias) {
  if (divisor == 0) return -2;
  const auto gain = static_cast<float>(static_cast<double>(scale) / divisor);
  const auto offset = static_cast<float>(static_cast<int32_t>(bias));
  const auto plain = [gain](float x) { return x * gain; };
  const auto magnitude = [gain](float x) { return std::abs(x * gain); };
  const auto shifted = [gain, offset](float x) { return std::fma(x, gain, offset); };
  const auto pair = [&](const MatrixWindow &from, const MatrixWindow &to, uint32_t) {
    if (from.type == KEPO_MATRIX_16U && to.type == KEPO_MATRIX_8U) return narrow<uint16_t, uint8_t>(from, to, plain);
    if (from.type == KEPO_MATRIX_16S && to.type == KEPO_MATRIX_8S) return narrow<int16_t, int8_t>(from, to, plain);
    if (from.type != KEPO_MATRIX_16S || to.type != KEPO_MATRIX_8U) return -3;
    return bias == 0 ? narrow<int16_t, uint8_t>(from, to, magnitude) : narrow<int16_t, uint8_t>(from, to, shifted);
  };
  return forEachPlanePair(src, num, dst, InPlace::needsCopy, pair);
}
