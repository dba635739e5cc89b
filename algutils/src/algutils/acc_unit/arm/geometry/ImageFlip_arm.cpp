// Mirrors grey, semi-planar and three-colour images.
#include "algutils/src/algutils/acc_unit/arm/geometry/ImageFlip_arm.h"

#include <algorithm>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/acc_unit/arm/blocks.h"
#include "algutils/src/algutils/acc_unit/arm/pair_fallback.h"

namespace yra::arm {

namespace {

#if defined(__ARM_NEON)
// vqtbl1q_u8 fills byte i of its result from the input byte that entry i names, so the first byte
// out is byte 15.
constexpr uint8x16_t kBytesReversed{15, 14, 13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1, 0};
// Turns round the order of the pairs but keeps the two bytes of a pair as they were: 14, 15 comes
// first, not 15, 14.
constexpr uint8x16_t kPairsReversed{14, 15, 12, 13, 10, 11, 8, 9, 6, 7, 4, 5, 2, 3, 0, 1};

// False for a row that is shorter than a block.
template <int kVectors>
bool reverseVectors(const uint8_t *src, uint8_t *dst, int64_t bytes, uint8x16_t order) {
  // The source is read backwards from its end while the destination is filled forwards. With one
  // vector and 40 bytes, x = 0 loads bytes 24 to 39 and writes them reversed to bytes 0 to 15.
  const uint8_t *const last = src + bytes;
  return coverWithBlocks<16 * kVectors>(bytes, [=](int64_t x) {
    uint8x16_t block[kVectors];
    for (int i = 0; i < kVectors; ++i) block[i] = vld1q_u8(last - x - 16 * (i + 1));
    for (int i = 0; i < kVectors; ++i) vst1q_u8(dst + x + 16 * i, vqtbl1q_u8(block[i], order));
  });
}

template <int kUnit>
bool reverseBlocks(const uint8_t *src, uint8_t *dst, int64_t n) {
  if constexpr (kUnit == 3) {
    return coverWithBlocks<16>(n, [=](int64_t x) {
      // vld3q_u8 parts the channels, so each is reversed on its own and the three bytes of a pixel
      // keep their order. Here x and n count pixels: for n = 20, x = 0 reads pixels 4 to 19.
      const uint8x16x3_t in = vld3q_u8(src + 3 * (n - 16 - x));
      vst3q_u8(dst + 3 * x, (uint8x16x3_t{{vqtbl1q_u8(in.val[0], kBytesReversed), vqtbl1q_u8(in.val[1], kBytesReversed),
                                           vqtbl1q_u8(in.val[2], kBytesReversed)}}));
    });
  } else {
    const uint8x16_t order = kUnit == 1 ? kBytesReversed : kPairsReversed;
    // Blocks of 128 bytes are tried first, then blocks of 16. A row of fewer than 16 bytes fails
    // both and is left to the scalar loop of reverseRow.
    return reverseVectors<8>(src, dst, n * kUnit, order) || reverseVectors<1>(src, dst, n * kUnit, order);
  }
}
#endif

template <int kUnit>
void reverseRow(const uint8_t *src, uint8_t *dst, int64_t n) {
#if defined(__ARM_NEON)
  if (reverseBlocks<kUnit>(src, dst, n)) return;
#endif
  orientation::reverseUnits<kUnit>(src, dst, n);
}

bool isServed(kepo_image_t image) {
  const int colorSpace = KEPO_Image_ColorSpace(image);
  return colorSpace >= KEPO_YRA_COLORSPACE_Y && colorSpace <= KEPO_YRA_COLORSPACE_BGRP;
}

}  // namespace

void image_flip_row_u8_arm(const uint8_t *src, uint8_t *dst, int64_t n) {
  reverseRow<1>(src, dst, n);
}

void image_flip_row_u16_arm(const uint8_t *src, uint8_t *dst, int64_t n) {
  reverseRow<2>(src, dst, n);
}

void image_flip_row_u24_arm(const uint8_t *src, uint8_t *dst, int64_t n) {
  reverseRow<3>(src, dst, n);
}

}  // namespace yra::arm

int AlgUtilsACCUnit_ARM::ImageFlip(const kepo_image_t *src, uint32_t num, kepo_image_t *dst,
                                   zqyra_alg_utils_image_flip_param_tag *ctrl) {
  // All sources are looked at before the first flip, so -2 leaves every destination untouched.
  if (!std::all_of(src, src + num, yra::arm::isServed)) return -2;
  return yra::arm::forEachPairWithFallback(
      src, num, dst,
      [&](uint32_t i) { return yra::orientation::flipImage(src[i], dst[i], *ctrl, yra::arm::image_flip_kernels_arm); },
      [&](uint32_t i) { return AlgUtilsACCUnit::ImageFlip(src + i, 1, dst + i, ctrl); });
}
