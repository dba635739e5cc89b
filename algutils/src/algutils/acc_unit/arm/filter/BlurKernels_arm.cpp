/*
 * Blurs rows by adding up weighted neighbours for a block of columns at a time and then rounding,
 * shifting and saturating the sums into the output type. A kernel first lists the taps of its
 * output row that have a weight other than 0, then runs that list over block after block. The sums
 * are 16 bits wide for unsigned weights and 32 bits for signed ones. The shift is a template
 * argument, because NEON takes it as a constant; the tables at the end are therefore indexed by
 * it.
 */
#include "algutils/src/algutils/acc_unit/arm/filter/BlurKernels_arm.h"

#include <utility>

#include "algutils/include/numbers.h"
#include "algutils/src/algutils/acc_unit/arm/blocks.h"
#include "algutils/src/algutils/common/filter/taps.h"

namespace yra::arm {
namespace {

// The sums of a block of columns. This is the formula; the forms for NEON below give the same bits.
template <class Sum, int kColumns>
struct Sums {
  template <class In, class Coefficient>
  void add(const In *from, Coefficient coefficient) {
    // Sums of 16 bits wrap around. With bytes as input they stay exact while the weights add up to
    // at most 257, as 255 * 257 = 65535.
    for (int x = 0; x < kColumns; ++x) sums[x] = static_cast<Sum>(sums[x] + coefficient * from[x]);
  }
  template <int kShift, class Out>
  void narrow(Out *to) const {
    // Rounds half up: with a shift of 4 a sum of 40 gives (40 + 8) >> 4 = 3. For a shift of 0 the
    // added half is 0.
    for (int x = 0; x < kColumns; ++x) to[x] = saturate<Out>((sums[x] + (1 << kShift >> 1)) >> kShift);
  }

  Sum sums[kColumns] = {};
};

#if defined(__ARM_NEON)
template <int kColumns>
struct Sums<uint16_t, kColumns> {
  // Takes 16 pixels a step into two vectors of sums, so the block must be a multiple of 16
  // columns.
  void add(const uint8_t *from, uint8_t coefficient) {
    const uint8x16_t factor = vdupq_n_u8(coefficient);
    for (int i = 0; i < kVectors; i += 2) {
      const uint8x16_t pixels = vld1q_u8(from + 8 * i);
      sums[i] = vmlal_u8(sums[i], vget_low_u8(pixels), vget_low_u8(factor));
      sums[i + 1] = vmlal_high_u8(sums[i + 1], pixels, factor);
    }
  }
  void add(const uint16_t *from, uint16_t coefficient) {
    for (int i = 0; i < kVectors; ++i) sums[i] = vmlaq_n_u16(sums[i], vld1q_u16(from + 8 * i), coefficient);
  }
  template <int kShift>
  void narrow(uint16_t *to) const {
    // Sums and output have the same width here, so they are stored as they are, without
    // saturation.
    static_assert(kShift == 0);
    for (int i = 0; i < kVectors; ++i) vst1q_u16(to + 8 * i, sums[i]);
  }
  template <int kShift>
  void narrow(uint8_t *to) const {
    for (int i = 0; i < kVectors; i += 2) vst1q_u8(to + 8 * i, toBytes<kShift>(sums[i], sums[i + 1]));
  }

  template <int kShift>
  static uint8x16_t toBytes(uint16x8_t low, uint16x8_t high) {
    // NEON's narrowing shifts by a constant start at 1, so a shift of 0 needs the plain saturating
    // form.
    if constexpr (kShift == 0) {
      return vqmovn_high_u16(vqmovn_u16(low), high);
    } else {
      return vqrshrn_high_n_u16(vqrshrn_n_u16(low, kShift), high, kShift);
    }
  }

  static constexpr int kVectors = kColumns / 8;
  uint16x8_t sums[kVectors] = {};
};

template <int kColumns>
struct Sums<int32_t, kColumns> {
  void add(const uint8_t *from, int16_t coefficient) {
    for (int i = 0; i < kVectors; i += 4) {
      const uint8x16_t pixels = vld1q_u8(from + 4 * i);
      // Bytes are widened to signed 16 bits, which holds 255, so that they can be multiplied by
      // negative weights.
      addEight(i, vreinterpretq_s16_u16(vmovl_u8(vget_low_u8(pixels))), coefficient);
      addEight(i + 2, vreinterpretq_s16_u16(vmovl_high_u8(pixels)), coefficient);
    }
  }
  void add(const int16_t *from, int16_t coefficient) {
    for (int i = 0; i < kVectors; i += 2) addEight(i, vld1q_s16(from + 4 * i), coefficient);
  }
  template <int kShift>
  void narrow(int16_t *to) const {
    for (int i = 0; i < kVectors; i += 2) {
      if constexpr (kShift == 0) {
        vst1q_s16(to + 4 * i, vqmovn_high_s32(vqmovn_s32(sums[i]), sums[i + 1]));
      } else {
        vst1q_s16(to + 4 * i, vqrshrn_high_n_s32(vqrshrn_n_s32(sums[i], kShift), sums[i + 1], kShift));
      }
    }
  }
  template <int kShift>
  void narrow(uint8_t *to) const {
    // A shift of 20 is split into 16 in toWords and 4 in toBytes; up to 16, nothing is left for
    // the second step.
    constexpr int kRest = std::max(kShift - 16, 0);
    for (int i = 0; i < kVectors; i += 4) {
      vst1q_u8(to + 4 * i,
               Sums<uint16_t, kColumns>::template toBytes<kRest>(toWords<kShift>(i), toWords<kShift>(i + 2)));
    }
  }

  void addEight(int i, int16x8_t values, int16_t coefficient) {
    sums[i] = vmlal_n_s16(sums[i], vget_low_s16(values), coefficient);
    sums[i + 1] = vmlal_high_n_s16(sums[i + 1], values, coefficient);
  }
  // Shifts by 16 at most. Of a longer shift only the rest is rounded, whose half is a multiple of what is cut off here.
  template <int kShift>
  uint16x8_t toWords(int i) const {
    // Negative sums become 0 in the unsigned forms of this and the next branches, and values above
    // 255 are cut later by toBytes.
    if constexpr (kShift == 0) {
      return vqmovun_high_s32(vqmovun_s32(sums[i]), sums[i + 1]);
    } else if constexpr (kShift <= 16) {
      return vqrshrun_high_n_s32(vqrshrun_n_s32(sums[i], kShift), sums[i + 1], kShift);
    } else {
      // For a shift of 20 the half is 2^19 = 8 * 2^16, so adding 8 after this cut gives the same
      // as adding 2^19 before it. Rounding here as well would round twice.
      return vqshrun_high_n_s32(vqshrun_n_s32(sums[i], 16), sums[i + 1], 16);
    }
  }

  static constexpr int kVectors = kColumns / 4;
  int32x4_t sums[kVectors] = {};
};
#endif

enum class Pass { horizontal, vertical, both };

// The pass decides what the untyped context is read as: a Blur2DContext for both directions, a
// BlurPassContext for one. A single pass becomes a window one row high or one column wide, so
// listTaps needs only one form.
template <Pass kPass>
Blur2DContext windowOf(const void *context) {
  if (kPass == Pass::both) return *static_cast<const Blur2DContext *>(context);
  const auto &pass = *static_cast<const BlurPassContext *>(context);
  return kPass == Pass::horizontal ? Blur2DContext{pass.taps, 1, pass.anchor, 0, pass.coefficients}
                                   : Blur2DContext{1, pass.taps, 0, pass.anchor, pass.coefficients};
}

template <Pass kPass, class In, class Coefficient, class Out, int kBlock>
struct Family {
  using Sum = std::conditional_t<std::is_signed_v<Coefficient>, int32_t, uint16_t>;

  using Tap = filter::Tap<In, Coefficient>;

  // The taps of output row y whose coefficient is not 0. Answers the end of the list.
  static const Tap *listTaps(RowTable input, int y, const Blur2DContext window, Tap *list) {
    const auto *coefficients = static_cast<const Coefficient *>(window.coefficients);
    // Width 5 with anchor 2 gives the offsets -2 to 2. The input must therefore be readable beside
    // the output columns, and from anchor_y rows above y.
    const int left = window.anchor_x, right = window.kernel_width - left, top = y - window.anchor_y;
    for (int j = 0; j < static_cast<int>(window.kernel_height); ++j) {
      for (int k = -left; k < right; ++k) {
        if (coefficients[blurLane(k)] != 0) *list++ = {rowOf<In>(input, top + j) + k, coefficients[blurLane(k)]};
      }
      // A vertical pass has its weights one after another; otherwise a row of weights takes
      // kBlurLanes places.
      coefficients += kPass == Pass::vertical ? 1 : kBlurLanes;
    }
    return list;
  }

  template <int kShift>
  static void row(const RowTable *inputs, const RowTable *outputs, int x0, int y, int n, void *context) {
    // The list has no bounds check, so a window must not exceed kBlurMaxSide on a side that the
    // pass uses.
    Tap taps[kPass == Pass::both ? kBlurMaxSide * kBlurMaxSide : kBlurMaxSide];
    const Tap *const end = listTaps(inputs[0], y, windowOf<kPass>(context), taps);
    Out *const out = rowOf<Out>(outputs[0], y);
    // Whole blocks are read and written: unless n is a multiple of kBlock, the last one reaches
    // past x0 + n, and the rows need room for it.
    for (int64_t x = x0; x < x0 + n; x += kBlock) {
      Sums<Sum, kBlock> sums;
      for (const Tap *tap = taps; tap != end; ++tap) sums.add(tap->row + x, tap->weight);
      sums.template narrow<kShift>(out + x);
    }
  }

  template <size_t... kShift>
  static constexpr std::array<RowKernelFn, sizeof...(kShift)> rows(std::index_sequence<kShift...>) {
    // Entry i is the kernel that shifts by i.
    return {row<kShift>...};
  }
};

using blur_v_u16_u8_arm = Family<Pass::vertical, uint16_t, uint16_t, uint8_t, kBlurBlock>;
using blur_2d_u8_arm = Family<Pass::both, uint8_t, uint8_t, uint8_t, kBlurBlock>;
using blur_v_u8_s16_fx_arm = Family<Pass::vertical, uint8_t, int16_t, int16_t, kBlurBlock>;
using blur_h_s16_u8_fx_arm = Family<Pass::horizontal, int16_t, int16_t, uint8_t, kBlurShortBlock>;
using blur_2d_u8_fx_arm = Family<Pass::both, uint8_t, int16_t, uint8_t, kBlurShortBlock>;

template <class Kernels, size_t kCount>
constexpr auto kByShift = Kernels::rows(std::make_index_sequence<kCount>());

}  // namespace

// Leaves its sums unshifted in 16 bits, the input type of the integerVertical kernels.
void blur_h_u8_u16_arm(const RowTable *inputs, const RowTable *outputs, int x0, int y, int n, void *context) {
  Family<Pass::horizontal, uint8_t, uint8_t, uint16_t, kBlurBlock>::row<0>(inputs, outputs, x0, y, n, context);
}

// Nine entries for the shifts 0 to 8, the most that narrowing from 16 to 8 bits allows.
const std::array<RowKernelFn, 9> BlurKernelTable_arm::integerVertical = kByShift<blur_v_u16_u8_arm, 9>;
const std::array<RowKernelFn, 9> BlurKernelTable_arm::integer2D = kByShift<blur_2d_u8_arm, 9>;
const std::array<RowKernelFn, 17> BlurKernelTable_arm::fractionalVertical = kByShift<blur_v_u8_s16_fx_arm, 17>;
// Shifts go up to 24 here: 16 from 32 to 16 bits and 8 more down to bytes.
const std::array<RowKernelFn, 25> BlurKernelTable_arm::fractionalHorizontal = kByShift<blur_h_s16_u8_fx_arm, 25>;
const std::array<RowKernelFn, 17> BlurKernelTable_arm::fractional2D = kByShift<blur_2d_u8_fx_arm, 17>;

}  // namespace yra::arm
