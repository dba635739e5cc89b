// Integral images. The sums along a row are whole numbers, which may be added in any order: those of 16 pixels are
// formed within vectors, in a few shifted additions.
#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/acc_unit/arm/elementwise.h"
#include "algutils/src/algutils/common/filter/integral.h"

namespace {

using namespace yra;
using namespace yra::arm;
using namespace yra::filter;

#if defined(__ARM_NEON)
// Each lane becomes the sum of the lanes up to it.
uint16x8_t prefixSums(uint16x8_t words) {
  words += vextq_u16(uint16x8_t{}, words, 7);
  words += vextq_u16(uint16x8_t{}, words, 6);
  return words + vextq_u16(uint16x8_t{}, words, 4);
}
uint32x4_t prefixSums(uint32x4_t longs) {
  longs += vextq_u32(uint32x4_t{}, longs, 3);
  return longs + vextq_u32(uint32x4_t{}, longs, 2);
}

// The running sums at 16 pixels. Every lane of `before` is the sum ahead of them.
template <bool kSquares>
uint32x4x4_t runningSums(uint8x16_t pixels, uint32x4_t before) {
  if constexpr (kSquares) {
    const uint16x8_t low = vmull_u8(vget_low_u8(pixels), vget_low_u8(pixels)), high = vmull_high_u8(pixels, pixels);
    uint32x4x4_t sums{
        {vmovl_u16(vget_low_u16(low)), vmovl_high_u16(low), vmovl_u16(vget_low_u16(high)), vmovl_high_u16(high)}};
    for (uint32x4_t &four : sums.val) {
      four = before + prefixSums(four);
      before = vdupq_laneq_u32(four, 3);
    }
    return sums;
  } else {
    const uint16x8_t low = prefixSums(vmovl_u8(vget_low_u8(pixels)));
    const uint16x8_t high = prefixSums(vmovl_high_u8(pixels)) + vdupq_laneq_u16(low, 7);
    return {{vaddw_u16(before, vget_low_u16(low)), vaddw_high_u16(before, low), vaddw_u16(before, vget_low_u16(high)),
             vaddw_high_u16(before, high)}};
  }
}

// sums = above + running, for 16 columns.
template <class Sum>
void addToRowAbove(const uint32x4x4_t &running, const Sum *above, Sum *sums) {
  constexpr int kLanes = sizeof(Vector<Sum>) / sizeof(Sum), kVectors = 16 / kLanes;
  Vector<Sum> results[kVectors];
  for (int i = 0; i < kVectors; ++i) {
    const uint32x4_t four = running.val[i * kLanes / 4];
    if constexpr (std::is_same_v<Sum, double>) {
      results[i] = vcvtq_f64_u64(i % 2 == 0 ? vmovl_u32(vget_low_u32(four)) : vmovl_high_u32(four));
    } else {
      results[i] = __builtin_convertvector(four, Vector<Sum>);
    }
    results[i] += loadVector(above + i * kLanes);
  }
  for (int i = 0; i < kVectors; ++i) storeVector(sums + i * kLanes, results[i]);
}
#endif

struct NeonBlocks {
  template <bool kSquares, class Sum>
  static int add([[maybe_unused]] const uint8_t *pixels, [[maybe_unused]] const Sum *above, [[maybe_unused]] Sum *sums,
                 [[maybe_unused]] int cols, [[maybe_unused]] Sum &running) {
#if defined(__ARM_NEON)
    // Floating-point sums go this way only as far as no addition could have rounded and no integer can wrap around.
    constexpr uint32_t kExact = std::is_same_v<Sum, float> ? 1 << 24 : UINT32_MAX;
    constexpr int kMostCols = std::is_integral_v<Sum> ? INT32_MAX : kExact / (kSquares ? 255 * 255 : 255);
    const int count = std::min(cols, kMostCols) / 16 * 16;
    uint32x4_t before = {};
    for (const uint8_t *const end = pixels + count; pixels != end; pixels += 16, above += 16, sums += 16) {
      const uint32x4x4_t block = runningSums<kSquares>(loadVector(pixels), before);
      addToRowAbove(block, above, sums);
      before = vdupq_laneq_u32(block.val[3], 3);
    }
    running = static_cast<Sum>(before[0]);
    return count;
#else
    return 0;
#endif
  }
};

constexpr auto integral_kernels_arm = integrateBy<NeonBlocks>;

}  // namespace

int AlgUtilsACCUnit_ARM::Integral(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *sum, kepo_matrix_t *sqsum) {
  Integrals entry;
  const auto open = [&](uint32_t i) { return entry.open(src, sum, sqsum, i) ? 0 : -1; };
  const auto work = [&](uint32_t i) {
    if (open(i) != 0) return -1;
    if (sum) integral_kernels_arm(entry.picture, entry.sums, false);
    if (sqsum) integral_kernels_arm(entry.picture, entry.squares, true);
    return 0;
  };
  if (forEachInBatch(num, open) == 0 && forEachInBatch(num, work) == 0) return 0;
  ALG_LOG_WARN("integral process failed.\n");
  return -1;
}
