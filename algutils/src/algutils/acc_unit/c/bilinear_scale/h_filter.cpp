// The horizontal filter, where most of a resize's time goes. Contexts make rows of a multiple of 4 taps, and those have
// vector loops.
#if defined(__ARM_NEON)
#include <arm_neon.h>
#endif

#include "algutils/src/algutils/acc_unit/c/bilinear_scale/stages.h"

namespace {

using namespace yra::scaler;
using yra::load;

int16_t filterOne(const uint8_t *in, const int16_t *coeffs, ptrdiff_t taps) {
  int32_t sum = 0;
  for (ptrdiff_t j = 0; j < taps; ++j) sum += in[j] * coeffs[j];
  return yra::saturate<int16_t>(sum >> kLineShift);
}

// Both forms of filterFours answer how many samples they have written. A kTaps of 0 takes the number from the caller.
#if defined(__ARM_NEON)

// Four sums, whose sum is that of the row.
inline int32x4_t products(const uint8_t *in, const int16_t *coeffs, ptrdiff_t taps) {
  const auto widened = [](uint8x8_t bytes) { return vreinterpretq_s16_u16(vmovl_u8(bytes)); };
  int32x4_t sums = vdupq_n_s32(0);
  ptrdiff_t j = 0;
  for (; j + 8 <= taps; j += 8) {
    const int16x8_t samples = widened(vld1_u8(in + j)), weights = vld1q_s16(coeffs + j);
    sums = j ? vmlal_high_s16(sums, samples, weights) : vmull_high_s16(samples, weights);
    sums = vmlal_s16(sums, vget_low_s16(samples), vget_low_s16(weights));
  }
  if (j == taps) return sums;
  const int16x4_t samples = vget_low_s16(widened(vcreate_u8(load<uint32_t>(in + j))));
  return j ? vmlal_s16(sums, samples, vld1_s16(coeffs + j)) : vmull_s16(samples, vld1_s16(coeffs + j));
}

template <int kTaps>
ptrdiff_t filterFours(int16_t *out, ptrdiff_t width, const uint8_t *in, const int16_t *coeffs, const int16_t *pos,
                      ptrdiff_t givenTaps) {
  const ptrdiff_t taps = kTaps ? kTaps : givenTaps;
  ptrdiff_t x = 0;
  for (; x + 4 <= width; x += 4, coeffs += 4 * taps) {
    const auto sums = [&](int i) { return products(in + pos[x + i], coeffs + i * taps, taps); };
    vst1_s16(out + x, vqshrn_n_s32(vpaddq_s32(vpaddq_s32(sums(0), sums(1)), vpaddq_s32(sums(2), sums(3))), kLineShift));
  }
  return x;
}

#else

// Four samples and their coefficients are whole words, so the compiler makes vectors of them with few shuffles.
inline int32_t productsOfFour(const uint8_t *in, const int16_t *coeffs) {
  const uint32_t samples = load<uint32_t>(in);
  int32_t sum = 0;
  for (int j = 0; j < 4; ++j) {
    const uint32_t pair = load<uint32_t>(reinterpret_cast<const uint8_t *>(coeffs + j / 2 * 2));
    sum += static_cast<int32_t>(samples >> 8 * j & 255) * (static_cast<int32_t>(j % 2 ? pair : pair << 16) >> 16);
  }
  return sum;
}

// The windows are gathered side by side, as their coefficients lie; all that follows is plain vector code.
template <int kTaps>
ptrdiff_t filterFours(int16_t *__restrict out, ptrdiff_t width, const uint8_t *in, const int16_t *coeffs,
                      const int16_t *pos, ptrdiff_t givenTaps) {
  constexpr ptrdiff_t kRoom = 1024;
  const ptrdiff_t taps = kTaps ? kTaps : givenTaps, fours = taps / 4;
  for (ptrdiff_t x = 0; x < width; x += kRoom / taps) {
    const ptrdiff_t count = std::min(kRoom / taps, width - x);
    uint8_t windows[kRoom];
    int32_t sums[kRoom / 4];
#pragma GCC unroll 8
    for (ptrdiff_t i = 0; i < count; ++i) memcpy(windows + i * taps, in + pos[x + i], taps);
    for (ptrdiff_t i = 0; i < count * fours; ++i) sums[i] = productsOfFour(windows + 4 * i, coeffs + x * taps + 4 * i);
    for (ptrdiff_t i = 0; i < count; ++i) {
      int32_t sum = 0;
      for (ptrdiff_t j = 0; j < fours; ++j) sum += sums[i * fours + j];
      out[x + i] = yra::saturate<int16_t>(sum >> kLineShift);
    }
  }
  return width;
}

#endif

}  // namespace

void scaler_h_filter(int16_t *out, int32_t width, const uint8_t *in, const int16_t *coeffs, const int16_t *pos,
                     int32_t taps) {
  ptrdiff_t x = 0;
  if (taps > 0 && taps <= kMaxTaps && taps % 4 == 0) {
    constexpr std::array kByFours{filterFours<4>, filterFours<8>, filterFours<12>, filterFours<16>, filterFours<0>};
    x = kByFours[std::min<size_t>(taps / 4, kByFours.size()) - 1](out, width, in, coeffs, pos, taps);
  }
  for (; x < width; ++x) out[x] = filterOne(in + pos[x], coeffs + x * taps, taps);
}
