// Contrast-limited adaptive histogram equalisation, with the tiles' tables blended by weights of 12 fraction bits.
#include "algutils/src/algutils/acc_unit/arm/blocks.h"
#include "algutils/src/algutils/common/filter/clahe.h"

namespace {

using yra::filter::ClaheBlock;

constexpr int kStrip = 256;
constexpr uint32_t kOne = 4096;

// Of the later table, so far into a block of this length.
uint16_t weightAt(int64_t position, int length) {
  return static_cast<uint16_t>((position * kOne + length / 2) / length);
}

// A pixel is given as its four levels.
uint8_t blendPixel(uint32_t levels, uint32_t right, uint32_t below) {
  const auto across = [&](uint32_t two) { return (two & 255) * (kOne - right) + (two >> 8 & 255) * right; };
  return static_cast<uint8_t>((across(levels) * (kOne - below) + across(levels >> 16) * below + (1 << 23)) >> 24);
}

#if defined(__ARM_NEON)
uint8x8_t blendEight(const uint32_t *levels, uint16x8_t right, uint32_t below) {
  const uint8x8x4_t corners = vld4_u8(reinterpret_cast<const uint8_t *>(levels));
  const uint16x8_t left = vsubq_u16(vdupq_n_u16(kOne), right);
  uint32x4_t low = {}, high = {};
  for (int row = 0; row < 2; ++row) {
    const uint16x8_t a = vmovl_u8(corners.val[2 * row]), b = vmovl_u8(corners.val[2 * row + 1]);
    const uint32_t weight = row == 0 ? kOne - below : below;
    low += vmlal_u16(vmull_u16(vget_low_u16(a), vget_low_u16(left)), vget_low_u16(b), vget_low_u16(right)) * weight;
    high += vmlal_high_u16(vmull_high_u16(a, left), b, right) * weight;
  }
  return vrshrn_n_u16(vshrn_high_n_u32(vshrn_n_u32(low, 16), high, 16), 8);
}
#endif

void blendStrip(const uint32_t *levels, const uint16_t *right, uint32_t below, int count, uint8_t *out) {
  int64_t x = 0;
#if defined(__ARM_NEON)
  x = yra::arm::coverWithBlocks<8>(
      count, [=](int64_t at) { vst1_u8(out + at, blendEight(levels + at, vld1q_u16(right + at), below)); });
#endif
  for (; x < count; ++x) out[x] = blendPixel(levels[x], right[x], below);
}

// In the blocks along the edges, which are half as long as a tile, both tables are the same and the weights idle.
void blend(const ClaheBlock &block) {
  const std::array<uint32_t, 256> tables = block.packTables();
  for (int first = 0; first < block.width; first += kStrip) {
    const int count = std::min(block.width - first, kStrip);
    uint16_t right[kStrip];
    for (int x = 0; x < count; ++x) right[x] = weightAt(first + x, block.width);
    for (int y = 0; y < block.height; ++y) {
      const uint8_t *const pixels = block.src + y * block.srcStep + first;
      uint32_t levels[kStrip];
      int64_t x = yra::arm::coverWithBlocks<8>(count, [&](int64_t at) {
        for (int i = 0; i < 8; ++i) levels[at + i] = tables[pixels[at + i]];
      });
      for (; x < count; ++x) levels[x] = tables[pixels[x]];
      blendStrip(levels, right, weightAt(y, block.height), count, block.dst + y * block.dstStep + first);
    }
  }
}

}  // namespace

int AlgUtilsACCUnit_ARM::CLAHE(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                               zqyra_alg_utils_CLAHE_param_tag *ctrl) {
  return yra::filter::equalizeTiles(*this, src, num, dst, *ctrl, {blend, true, "KEPO_Matrix_Create failed"});
}
