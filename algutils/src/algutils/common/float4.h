// Four floats in a vector register, for sums whose order is fixed, which the compiler may not vectorise by itself.
// The operators + - * work lane by lane. Every machine gives the same bits.
#pragma once

#include <cmath>
#include <cstring>

#if defined(__ARM_NEON)
#include <arm_neon.h>
#endif

namespace yra::float4 {

using Float4 = float __attribute__((vector_size(16)));

inline Float4 load(const float *values) {
  Float4 lanes;
  memcpy(&lanes, values, sizeof lanes);
  return lanes;
}

inline void store(float *values, Float4 lanes) {
  memcpy(values, &lanes, sizeof lanes);
}

inline Float4 broadcast(float value) {
  return Float4{value, value, value, value};
}

// a * b + sum, rounded once.
inline Float4 fma(Float4 a, Float4 b, Float4 sum) {
#if defined(__ARM_NEON)
  return vfmaq_f32(sum, a, b);
#else
  return Float4{std::fma(a[0], b[0], sum[0]), std::fma(a[1], b[1], sum[1]), std::fma(a[2], b[2], sum[2]),
                std::fma(a[3], b[3], sum[3])};
#endif
}

// a * b[kLane] + sum, rounded once.
template <int kLane>
Float4 fmaByLane(Float4 a, Float4 b, Float4 sum) {
#if defined(__ARM_NEON)
  return vfmaq_laneq_f32(sum, a, b, kLane);
#else
  return fma(a, broadcast(b[kLane]), sum);
#endif
}

// Lane j of vector i becomes lane i of vector j.
inline void transpose(Float4 (&v)[4]) {
  const Float4 low01 = __builtin_shufflevector(v[0], v[1], 0, 4, 1, 5);
  const Float4 high01 = __builtin_shufflevector(v[0], v[1], 2, 6, 3, 7);
  const Float4 low23 = __builtin_shufflevector(v[2], v[3], 0, 4, 1, 5);
  const Float4 high23 = __builtin_shufflevector(v[2], v[3], 2, 6, 3, 7);
  v[0] = __builtin_shufflevector(low01, low23, 0, 1, 4, 5);
  v[1] = __builtin_shufflevector(low01, low23, 2, 3, 6, 7);
  v[2] = __builtin_shufflevector(high01, high23, 0, 1, 4, 5);
  v[3] = __builtin_shufflevector(high01, high23, 2, 3, 6, 7);
}

}  // namespace yra::float4
