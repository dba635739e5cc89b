// What the ARM unit needs of four floats beyond common/float4.h and the compiler's own sums, products, comparisons and
// choices. Every lane gets the bits that the scalar function of the same name gives.
#pragma once

#include <cmath>

#include "algutils/include/numbers.h"
#include "algutils/src/algutils/acc_unit/arm/blocks.h"
#include "algutils/src/algutils/common/float4.h"

namespace yra::arm {

using namespace float4;

using Uint4 = uint32_t __attribute__((vector_size(16)));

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
