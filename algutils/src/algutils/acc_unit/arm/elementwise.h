// Rows whose every element follows from the elements at the same place of other rows:
//
//   mapRow(sum, count, [](auto a, auto b) { return decltype(a)(a + b); }, first, second);
#pragma once

#include <type_traits>

#include "algutils/src/algutils/acc_unit/arm/blocks.h"

namespace yra::arm {

template <class T>
struct VectorOf {
  typedef T Type __attribute__((vector_size(16)));
  typedef T Loose __attribute__((vector_size(16), aligned(1), may_alias));
};
template <class T>
using Vector = typename VectorOf<T>::Type;

// At any address.
template <class T>
Vector<T> loadVector(const T *from) {
  return *reinterpret_cast<const typename VectorOf<T>::Loose *>(from);
}
template <class T>
void storeVector(T *to, Vector<T> value) {
  *reinterpret_cast<typename VectorOf<T>::Loose *>(to) = value;
}

inline bool isZero(Vector<uint8_t> bytes) {
  const auto halves = reinterpret_cast<Vector<uint64_t>>(bytes);
  return (halves[0] | halves[1]) == 0;
}

// out[x] = formula(in[x]...), where `out` may be one of the inputs. A formula that also takes a Vector of each input
// gets those, and single elements only at the end of the row.
template <class T, class Formula, class... In>
[[gnu::always_inline]] inline void mapRow(T *out, int64_t count, Formula formula, const In *...in) {
  static_assert((std::is_same_v<T, In> && ...));
  if constexpr (std::is_invocable_v<Formula &, Vector<In>...>) {
    constexpr int kLanes = sizeof(Vector<T>) / sizeof(T), kVectors = 4, kBlock = kVectors * kLanes;
    constexpr int kAhead = 256 / sizeof(T);
    for (; count >= kBlock; count -= kBlock, out += kBlock, ((in += kBlock), ...)) {
      (__builtin_prefetch(in + kAhead), ...);
      // With no store between them, loads are made in pairs.
      Vector<T> results[kVectors];
#pragma GCC unroll 4
      for (int i = 0; i < kVectors; ++i) results[i] = formula(loadVector(in + i * kLanes)...);
      for (int i = 0; i < kVectors; ++i) storeVector(out + i * kLanes, results[i]);
    }
    for (; count >= kLanes; count -= kLanes, out += kLanes, ((in += kLanes), ...)) {
      storeVector(out, formula(loadVector(in)...));
    }
    if (count >= kLanes) __builtin_unreachable();  // or the compiler vectorises the rest once more
  }
  for (int64_t x = 0; x < count; ++x) out[x] = formula(in[x]...);
}

}  // namespace yra::arm
