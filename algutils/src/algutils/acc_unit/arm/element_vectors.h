// Rows of one element type become rows of another by way of floats, with NEON in steps of 16 elements.
#pragma once

#include "algutils/include/numbers.h"
#include "algutils/src/algutils/acc_unit/arm/blocks.h"

namespace yra::arm {

#if defined(__ARM_NEON)
using Floats16 = float32x4x4_t;

// At any address.
template <class T>
inline Floats16 loadAsFloats(const uint8_t *from) {
  if constexpr (std::is_same_v<T, float>) {
    return {{load<float32x4_t>(from), load<float32x4_t>(from + 16), load<float32x4_t>(from + 32),
             load<float32x4_t>(from + 48)}};
  } else if constexpr (std::is_same_v<T, int32_t>) {
    const auto four = [=](int i) { return vcvtq_f32_s32(load<int32x4_t>(from + 16 * i)); };
    return {{four(0), four(1), four(2), four(3)}};
  } else if constexpr (std::is_signed_v<T>) {
    const int8x16_t first = load<int8x16_t>(from);
    const int16x8_t low = sizeof(T) == 1 ? vmovl_s8(vget_low_s8(first)) : vreinterpretq_s16_s8(first);
    const int16x8_t high = sizeof(T) == 1 ? vmovl_high_s8(first) : load<int16x8_t>(from + 16);
    return {{vcvtq_f32_s32(vmovl_s16(vget_low_s16(low))), vcvtq_f32_s32(vmovl_high_s16(low)),
             vcvtq_f32_s32(vmovl_s16(vget_low_s16(high))), vcvtq_f32_s32(vmovl_high_s16(high))}};
  } else {
    const uint8x16_t first = load<uint8x16_t>(from);
    const uint16x8_t low = sizeof(T) == 1 ? vmovl_u8(vget_low_u8(first)) : vreinterpretq_u16_u8(first);
    const uint16x8_t high = sizeof(T) == 1 ? vmovl_high_u8(first) : load<uint16x8_t>(from + 16);
    return {{vcvtq_f32_u32(vmovl_u16(vget_low_u16(low))), vcvtq_f32_u32(vmovl_high_u16(low)),
             vcvtq_f32_u32(vmovl_u16(vget_low_u16(high))), vcvtq_f32_u32(vmovl_high_u16(high))}};
  }
}

// The processor rounds ties to even. With its lowest bit set, a finite number is no tie but lies beyond it.
inline float16x4_t toHalves(float32x4_t value) {
  const uint32x4_t isFinite = vcaltq_f32(value, vdupq_n_f32(INFINITY));
  return vcvt_f16_f32(vreinterpretq_f32_u32(vreinterpretq_u32_f32(value) | isFinite >> 31));
}

// As yra::saturate converts, at any address.
template <class T>
inline void storeSaturated(uint8_t *to, const Floats16 &values) {
  const auto whole = [&](int i) { return vcvtq_s32_f32(values.val[i]); };
  const auto eight = [&](int i) { return vqmovn_high_s32(vqmovn_s32(whole(i)), whole(i + 1)); };
  if constexpr (std::is_same_v<T, uint8_t>) {
    store(to, vqmovun_high_s16(vqmovun_s16(eight(0)), eight(2)));
  } else if constexpr (std::is_same_v<T, int8_t>) {
    store(to, vqmovn_high_s16(vqmovn_s16(eight(0)), eight(2)));
  } else if constexpr (std::is_same_v<T, int16_t>) {
    for (int i = 0; i < 4; i += 2) store(to + 8 * i, eight(i));
  } else if constexpr (std::is_same_v<T, uint16_t>) {
    for (int i = 0; i < 4; i += 2) store(to + 8 * i, vqmovun_high_s32(vqmovun_s32(whole(i)), whole(i + 1)));
  } else if constexpr (std::is_same_v<T, Half>) {
    for (int i = 0; i < 4; ++i) store(to + 8 * i, toHalves(values.val[i]));
  } else if constexpr (std::is_same_v<T, int32_t>) {
    for (int i = 0; i < 4; ++i) store(to + 16 * i, whole(i));
  } else {
    for (int i = 0; i < 4; ++i) store(to + 16 * i, values.val[i]);
  }
}
#endif

// dst[i] = saturate<D>(change(float(src[i]))), where change takes a float as well as a vector of them. S is 8U to 32F,
// and D one of those or Half. A row may become elements of its own size in place.
template <class S, class D, class Change>
void convertThroughFloats(const uint8_t *src, uint8_t *dst, int64_t count, Change change) {
  int64_t i = 0;
#if defined(__ARM_NEON)
  for (; i + 16 <= count; i += 16) {
    const Floats16 from = loadAsFloats<S>(src + i * sizeof(S));
    storeSaturated<D>(dst + i * sizeof(D),
                      {{change(from.val[0]), change(from.val[1]), change(from.val[2]), change(from.val[3])}});
  }
#endif
  for (; i < count; ++i)
    store(dst + i * sizeof(D), saturate<D>(change(static_cast<float>(load<S>(src + i * sizeof(S))))));
}

}  // namespace yra::arm
