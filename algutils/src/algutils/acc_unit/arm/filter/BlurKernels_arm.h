// The row functions of the blur: weighted sums in fixed point, shifted right with rounding and saturated.
#pragma once

#include <array>

#include "algutils/src/algutils/acc_unit/arm/filter/RowPipeline_arm.h"

namespace yra::arm {

// A row of horizontal taps has 16 lanes. The tap at distance k from the anchor is in lane k modulo 16.
constexpr int kBlurLanes = 16, kBlurReach = 7, kBlurMaxSide = 2 * kBlurReach + 1;
constexpr int blurLane(int distance) {
  return distance & (kBlurLanes - 1);
}

// The coefficients are a row of lanes for a horizontal pass, and the taps from the top for a vertical one.
struct BlurPassContext {
  uint32_t taps, anchor;
  const void *coefficients;
};

// The coefficients are a row of lanes for each row of the window.
struct Blur2DContext {
  uint32_t kernel_width, kernel_height;
  uint32_t anchor_x, anchor_y;
  const void *coefficients;
};

// The column block of all but the two families that narrow 32-bit sums to bytes, and the block of those.
constexpr uint32_t kBlurBlock = 32, kBlurShortBlock = 16;

// u8 by u8 coefficients into u16, without a shift.
void blur_h_u8_u16_arm(const RowTable *inputs, const RowTable *outputs, int x0, int y, int n, void *context);

// Each family by its shift. The first two sum in 16 bits, which wrap around; the others have i16 coefficients.
struct BlurKernelTable_arm {
  static const std::array<RowKernelFn, 9> integerVertical;        // u16 by u16 into u8
  static const std::array<RowKernelFn, 9> integer2D;              // u8 by u8 into u8
  static const std::array<RowKernelFn, 17> fractionalVertical;    // u8 into i16
  static const std::array<RowKernelFn, 25> fractionalHorizontal;  // i16 into u8
  static const std::array<RowKernelFn, 17> fractional2D;          // u8 into u8
};

}  // namespace yra::arm
