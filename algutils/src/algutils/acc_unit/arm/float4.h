// Four floats in one register, on every processor. Sums, products, comparisons and ?: are the compiler's own; here is
// what it lacks. Every lane gets the bits that the scalar function of the same name gives.
#pragma once

#include <cmath>

#include "algutils/include/numbers.h"
#include "algutils/src/algutils/acc_unit/arm/blocks.h"

namespace yra::arm {

using Float4 = float __attribute__((vector_size(16)));
using Uint4 = uint32_t __attribute__((vector_size(16)));

inline Float4 splat(float value) {
  return Float4{value, value, value, value};
}

// At any address.
inline Float4 loadFloat4(const float *from) {
  return load<Float4>(reinterpret_cast<const uint8_t *>(from));
}
inline void storeFloat4(float *to, Float4 value) {
  store(reinterpret_cast<uint8_t *>(to), value);
}

// a * b + c, rounded once.
inline Float4 fma4(Float4 a, Float4 b, Float4 c) {
#if defined(__ARM_NEON)
  return vfmaq_f32(c, a, b);
#else
  for (int i = 0; i < 4; ++i) c[i] = std::fma(a[i], b[i], c[i]);
  return c;
#endif
}

// As std::max: a, unless b is greater. Of ?: the compiler makes eight instructions here.
inline Float4 max4(Float4 a, Float4 b) {
#if defined(__ARM_NEON)
  return vbslq_f32(vcgtq_f32(b, a), b, a);
#else
  return b > a ? b : a;
#endif
}

inline Float4 floor4(Float4 value) {
#if defined(__ARM_NEON)
  return vrndmq_f32(value);
#else
  for (int i = 0; i < 4; ++i) value[i] = std::floor(value[i]);
  return value;
#endif
}

// The value times 2^kFractionBits, as yra::saturate converts it.
template <int kFractionBits>
Uint4 toFixed4(Float4 value) {
#if defined(__ARM_NEON)
  return vcvtq_n_u32_f32(value, kFractionBits);
#else
  Uint4 fixed = {};
  for (int i = 0; i < 4; ++i) fixed[i] = saturate<uint32_t>(value[i] * (1u << kFractionBits));
  return fixed;
#endif
}

}  // namespace yra::arm
