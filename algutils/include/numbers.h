// Numbers as all kernels have them: rounding, saturating conversion and half floats. Loops over them vectorise.
//
//   dst[i] = yra::roundTo<uint8_t>(src[i] * scale);   // 2.5 gives 3, -1 gives 0, 300 gives 255, NaN gives 0
//   dst[i] = yra::saturate<int16_t>(a[i] + b[i]);     // 40000 gives 32767, 2.9f gives 2
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <limits>
#include <type_traits>

namespace yra {

// IEEE half precision: the element of KEPO_MATRIX_16F.
struct Half {
  uint16_t bits;
};

namespace numbers {
template <class Float>
using BitsOf = std::conditional_t<sizeof(Float) == 4, int32_t, int64_t>;
}

template <class To, class From>
To bitCast(From from) {
  static_assert(sizeof(To) == sizeof(From));
  To to;
  memcpy(&to, &from, sizeof to);
  return to;
}

// Steps are in bytes, so an element may stand at any address.
template <class T>
T load(const uint8_t *address) {
  T value;
  memcpy(&value, address, sizeof value);
  return value;
}
template <class T>
void store(uint8_t *address, T value) {
  memcpy(address, &value, sizeof value);
}

// The lanes of a and of b behind them, in the order given: shuffle<0, 4, 1, 5>(a, b) of two vectors of four.
template <int... kLane, class Vector>
[[gnu::always_inline]] inline Vector shuffle(Vector a, Vector b) {
#if defined(__clang__)  // which builds the fuzz targets
  return __builtin_shufflevector(a, b, kLane...);
#else  // GCC has the other one from version 12 on
  return __builtin_shuffle(a, b, decltype(a == b){kLane...});
#endif
}

// condition ? yes : no. Where one such choice follows another, GCC makes a branch of each and vectorises every path
// through them, which costs more than twice as much. It leaves masks as they are.
template <class Float>
Float select(bool condition, Float yes, Float no) {
  using Bits = numbers::BitsOf<Float>;
  const Bits mask = -static_cast<Bits>(condition);
  return bitCast<Float>((bitCast<Bits>(yes) & mask) | (bitCast<Bits>(no) & ~mask));
}

// Exact.
inline float toFloat(Half half) {
#if defined(__aarch64__)
  return bitCast<__fp16>(half.bits);
#else
  const int32_t magnitude = half.bits & 0x7FFF;
  // The exponent's bias grows from 15 to 127; infinities and NaN have the largest exponent of either format.
  const int32_t normal = (magnitude << 13) + ((magnitude < 0x7C00 ? 112 : 224) << 23);
  const int32_t subnormal = bitCast<int32_t>(static_cast<float>(magnitude) * 0x1p-24f);
  return bitCast<float>((magnitude < 0x400 ? subnormal : normal) | (half.bits & 0x8000u) << 16);
#endif
}

// The nearest half, ties away from zero; from 65520 on infinity.
inline Half toHalf(float value) {
  const uint32_t bits = bitCast<uint32_t>(value);
  const int32_t magnitude = bits & 0x7FFFFFFF;
  constexpr int32_t kSmallestNormal = 113 << 23, kTooLarge = 0x477FF000, kInfinity = 0x7F800000;
  const int32_t normal = magnitude < kTooLarge ? (magnitude - (112 << 23) + 0x1000) >> 13 : 0x7C00;
  const float small = bitCast<float>(magnitude < kSmallestNormal ? magnitude : 0);
  const int32_t subnormal = static_cast<int32_t>(small * 0x1p24f + 0x1.fffffep-2f);
  const int32_t number = magnitude < kSmallestNormal ? subnormal : normal;
  return {static_cast<uint16_t>((magnitude > kInfinity ? 0x7E00 : number) | (bits >> 16 & 0x8000))};
}

namespace numbers {

template <class To, class From>
To clamp(From value) {
  using ToLimits = std::numeric_limits<To>;
  using FromLimits = std::numeric_limits<From>;
  constexpr bool narrows = ToLimits::digits < FromLimits::digits;
  constexpr bool negative = std::is_signed_v<To> && std::is_signed_v<From>;
  constexpr From low = !negative ? From{0} : narrows ? static_cast<From>(ToLimits::min()) : FromLimits::min();
  constexpr From high = narrows ? static_cast<From>(ToLimits::max()) : FromLimits::max();
  return static_cast<To>(std::min(std::max(value, low), high));
}

// The smaller of two numbers from 0 on. Their bits have the same order, and integers are compared in one step.
template <class Float>
Float lesser(Float a, Float b) {
  return bitCast<Float>(std::min(bitCast<BitsOf<Float>>(a), bitCast<BitsOf<Float>>(b)));
}

template <class To, bool kRound, class From>
To cut(From value) {
  using Limits = std::numeric_limits<To>;
  constexpr From epsilon = std::numeric_limits<From>::epsilon();
  // The largest value of From within To. From may have none that is To's maximum.
  constexpr bool exact = Limits::digits <= std::numeric_limits<From>::digits;
  constexpr From low = static_cast<From>(Limits::min());
  constexpr From high = exact ? static_cast<From>(Limits::max()) : static_cast<From>(Limits::max()) * (1 - epsilon / 2);

#if defined(__aarch64__)
  // Each of these is one instruction there. NaN goes first, since fmax lets a signalling one through.
  From inside = std::fmin(std::fmax(select(value == value, value, From{0}), low), high);
  if (kRound) inside = std::round(inside);
#else
  // NaN fails every comparison.
  From inside = std::is_signed_v<To> ? select(value == value, value, From{0}) : value;
  inside = select(inside > low, inside, low);
  inside = std::is_signed_v<To> ? select(inside < high, inside, high) : lesser(inside, high);
  // The number below 0.5: with 0.5 itself, the sum for the number below 0.5 would come out as 1.
  constexpr From half = From{0.5} - epsilon / 4;
  if (kRound) inside += std::is_signed_v<To> ? std::copysign(half, inside) : half;
#endif
  const To result = static_cast<To>(inside);
  return exact || !(value > high) ? result : Limits::max();
}

template <class To, bool kRound, class From>
To convert(From value) {
  if constexpr (std::is_same_v<To, From>) {
    return value;
  } else if constexpr (std::is_same_v<From, Half>) {
    return convert<To, kRound>(toFloat(value));
  } else if constexpr (std::is_same_v<To, Half>) {
    return toHalf(static_cast<float>(value));
  } else if constexpr (std::is_floating_point_v<To>) {
    return static_cast<To>(value);
  } else if constexpr (std::is_floating_point_v<From>) {
    return cut<To, kRound>(value);
  } else {
    return clamp<To>(value);
  }
}

}  // namespace numbers

// A number as another type. What an integer type cannot hold becomes its nearest bound, and NaN becomes 0. Fractions
// are dropped.
template <class To, class From>
To saturate(From value) {
  return numbers::convert<To, false>(value);
}

// The same, but fractions are rounded, halves away from zero.
template <class To, class From>
To roundTo(From value) {
  return numbers::convert<To, true>(value);
}

}  // namespace yra
