// Four floats in a vector register, for sums whose order is fixed, which the compiler may not vectorise by itself.
// The operators + - * work lane by lane. Every machine gives the same bits.
#pragma once

#include <cmath>

#include "algutils/include/numbers.h"

#if defined(__ARM_NEON)
#include <arm_neon.h>
#endif

namespace yra::float4 {

using Float4 = float __attribute__((vector_size(16)));
using Uint4 = uint32_t __attribute__((vector_size(16)));

inline Float4 splat(float value) {
  return Float4{value, value, value, value};
}

// At any address. Of a memcpy, GCC may make a move through the general registers.
typedef float LooseFloat4 __attribute__((vector_size(16), aligned(1), may_alias));
inline Float4 loadFloat4(const float *from) {
  return *reinterpret_cast<const LooseFloat4 *>(from);
}
inline void storeFloat4(float *to, Float4 value) {
  *reinterpret_cast<LooseFloat4 *>(to) = value;
}

// a * b + c, rounded once.
inline Float4 fma4(Float4 a, Float4 b, Float4 c) {
#if defined(__ARM_NEON)
  return vfmaq_f32(c, a, b);
#else
  return Float4{std::fma(a[0], b[0], c[0]), std::fma(a[1], b[1], c[1]), std::fma(a[2], b[2], c[2]),
                std::fma(a[3], b[3], c[3])};
#endif
}

// a * b[kLane] + sum, rounded once.
template <int kLane>
Float4 fmaByLane(Float4 a, Float4 b, Float4 sum) {
#if defined(__ARM_NEON)
  return vfmaq_laneq_f32(sum, a, b, kLane);
#else
  return fma4(a, splat(b[kLane]), sum);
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

// Lane j of vector i becomes lane i of vector j.
inline void transpose(Float4 (&v)[4]) {
  const Float4 low01 = shuffle<0, 4, 1, 5>(v[0], v[1]);
  const Float4 high01 = shuffle<2, 6, 3, 7>(v[0], v[1]);
  const Float4 low23 = shuffle<0, 4, 1, 5>(v[2], v[3]);
  const Float4 high23 = shuffle<2, 6, 3, 7>(v[2], v[3]);
  v[0] = shuffle<0, 1, 4, 5>(low01, low23);
  v[1] = shuffle<2, 3, 6, 7>(low01, low23);
  v[2] = shuffle<0, 1, 4, 5>(high01, high23);
  v[3] = shuffle<2, 3, 6, 7>(high01, high23);
}

}  // namespace yra::float4
