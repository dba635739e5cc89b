// Contrast-limited adaptive histogram equalisation, with the tiles' tables blended in exact whole numbers.
#include "algutils/src/algutils/common/filter/clahe.h"

namespace {

using yra::filter::ClaheBlock;

constexpr int kStrip = 256;

// So many pixels from column `first` of a block's row, each given as its four levels. Doubles hold all sums exactly.
void blendStrip(const uint32_t *levels, int first, int count, const ClaheBlock &block, int row, uint8_t *out) {
  const double width = block.width, below = row, above = block.height - row;
  // With the half on top no quotient is near a whole number, so the reciprocal's error cannot tip one over.
  const double area = width * block.height, half = std::floor(area / 2) + 0.5, reciprocal = 1 / area;
  for (int x = 0; x < count; ++x) {
    const auto level = [&](int k) { return static_cast<double>(static_cast<int>(levels[x] >> 8 * k & 255)); };
    const double left = std::fma(above, level(0), below * level(2)),
                 right = std::fma(above, level(1), below * level(3));
    const double sum = std::fma(right - left, first + x, std::fma(left, width, half));
    out[x] = static_cast<uint8_t>(static_cast<int>(sum * reciprocal));
  }
}

void blend(const ClaheBlock &block) {
  const std::array<uint32_t, 256> tables = block.packTables();
  for (int y = 0; y < block.height; ++y) {
    for (int first = 0; first < block.width; first += kStrip) {
      const int count = std::min(block.width - first, kStrip);
      const uint8_t *const pixels = block.src + y * block.srcStep + first;
      uint32_t levels[kStrip];
      for (int x = 0; x < count; ++x) levels[x] = tables[pixels[x]];
      blendStrip(levels, first, count, block, y, block.dst + y * block.dstStep + first);
    }
  }
}

}  // namespace

int AlgUtilsACCUnit::CLAHE(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                           zqyra_alg_utils_CLAHE_param_tag *ctrl) {
  return yra::filter::equalizeTiles(*this, src, num, dst, *ctrl, {blend, false, "Matrix_Create failed"});
}
