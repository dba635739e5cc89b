/*
 * Equalises contrast tile by tile. For each pair of planes it first counts the grey levels of
 * every tile, clips the counts and turns their running sum into a table. Then it walks over blocks
 * that lie between tile centres and hands each one, with the tables of the surrounding tiles, to
 * the unit's blend. The tables live in scratch memory that is obtained once and filled anew for
 * each pair.
 */
#include "algutils/src/algutils/common/filter/clahe.h"

#include <numeric>

#include "algutils/include/alg_log.h"
#include "algutils/src/algutils/common/filter/histogram.h"

namespace yra::filter {
namespace {

using Param = zqyra_alg_utils_CLAHE_param_tag;
using Table = std::array<uint8_t, 256>;

// Cuts the bins at the limit and spreads the excess evenly over those below it, as far as it goes.
void clip(int64_t *bins, int count, int64_t limit) {
  int64_t excess = 0, below = 0;
  for (int k = 0; k < count; ++k) {
    excess += std::max<int64_t>(bins[k] - limit, 0);
    below += bins[k] < limit;
    bins[k] = std::min(bins[k], limit);
  }
  // Each round gives the bins below the limit an equal share, and what a bin cannot take stays in
  // the excess. Bins 11, 0, 1, 1 with limit 4 become 4, 0, 1, 1 with an excess of 7; a share of 2
  // makes them 4, 2, 3, 3 and leaves 1.
  while (below > 0 && excess >= below) {
    const int64_t share = excess / below;
    below = 0;
    for (int k = 0; k < count; ++k) {
      const int64_t taken = std::min(share, limit - bins[k]);
      bins[k] += taken;
      excess -= taken;
      below += bins[k] < limit;
    }
  }
  // Without excess the division below would be by zero. When no bin has room, the remaining excess
  // is dropped.
  if (excess == 0 || below == 0) return;
  // The excess is now smaller than below, so the stride is at least 1. With 7 bins below the limit
  // and an excess of 3 the stride is 2, and the first, third and fifth of them get one each; full
  // bins do not count as skipped.
  const int64_t stride = below / excess;
  for (int k = 0, skip = 0; k < count && excess > 0; ++k) {
    if (bins[k] >= limit || skip-- > 0) continue;
    ++bins[k];
    --excess;
    skip = static_cast<int>(stride) - 1;
  }
}

// Each bin takes the level of the pixels up to its middle. Levels outside the range stay.
void fillTable(const Histogram &levels, const Param &param, bool fused, Table &table) {
  std::iota(table.begin(), table.end(), 0);
  // Takes 1 to 256 bins. The width is rounded so that they cover the range: 100 bins over 0 to 255
  // are 3 wide, bin 85 holds only level 255, and the later ones are empty because first() stops at
  // max_val + 1.
  const int count = param.number_bin, width = (param.max_val - param.min_val) / count + 1;
  const auto first = [&](int bin) { return std::min(param.min_val + bin * width, param.max_val + 1); };
  int64_t bins[256], total = 0;
  for (int k = 0; k < count; ++k) {
    total += bins[k] = std::accumulate(levels.begin() + first(k), levels.begin() + first(k + 1), int64_t{0});
  }
  // A tile without pixels in the range keeps the identity table, and the scale below is not
  // divided by zero.
  if (total == 0) return;
  const auto limit = static_cast<int64_t>(static_cast<float>(total) * param.clip_limit / static_cast<float>(count));
  // Rounds the limit up when the bins could not hold all pixels: 1000 pixels, 256 bins and a
  // clip_limit of 1 give 3, which holds only 768, so 4 is used.
  clip(bins, count, limit + (limit * count < total));

  const float scale = static_cast<float>(param.max_val - param.min_val + 1) / 2 / static_cast<float>(total);
  const auto lowest = static_cast<float>(param.min_val);
  int64_t before = 0;
  for (int k = 0; k < count; before += bins[k++]) {
    // Twice the count up to the middle of the bin, which stays whole; scale is halved to match.
    // For levels 0 to 255 and 100 pixels, 50 before and 10 in the bin give 1.28 * 110 = 140.8,
    // thus 140.
    const auto doubled = static_cast<float>(2 * before + bins[k]);
    const int level = static_cast<int>(fused ? std::fma(scale, doubled, lowest) : lowest + scale * doubled);
    for (int g = first(k); g < first(k + 1); ++g) table[g] = static_cast<uint8_t>(std::min(level, param.max_val));
  }
}

// Along one axis: block 0 reaches to the centre of tile 0, the last block from the centre of the last tile to the edge.
struct BlockSpan {
  // There is one block more than tiles. With 4 tiles of 64, block 0 covers 0 to 31, block 1 covers
  // 32 to 95 between tiles 0 and 1, and block 4 covers 224 to 255. In the outer blocks before and
  // after name the same tile.
  BlockSpan(int block, int tiles, int tileLength)
      : before(std::max(block - 1, 0)),
        after(std::min(block, tiles - 1)),
        start(block == 0 ? 0 : before * tileLength + tileLength / 2),
        length((block == tiles ? tiles * tileLength : after * tileLength + tileLength / 2) - start) {}

  int before, after;  // tiles
  int start, length;
};

int equalize(const MatrixWindow &src, const MatrixWindow &dst, const Param &param, const ClaheTools &tools,
             Table *tables) {
  const int across = param.number_x, down = param.number_y;
  ALG_CHECK(src.type == KEPO_MATRIX_8U && dst.type == KEPO_MATRIX_8U);
  ALG_CHECK(src.sizes[0] % down == 0 && src.sizes[1] % across == 0);
  MatrixWindow tile = src;
  const int height = tile.sizes[0] /= down, width = tile.sizes[1] /= across;
  // Every table must be finished before the first blend, because the destination may be the
  // source.
  for (int t = 0; t < across * down; ++t) {
    tile.data = src.data + t / across * height * src.steps[0] + t % across * width;
    fillTable(countLevels(GreyView(tile)), param, tools.fused, tables[t]);
  }
  const auto table = [&](int y, int x) { return tables[y * across + x].data(); };
  for (int row = 0; row <= down; ++row) {
    for (int column = 0; column <= across; ++column) {
      const BlockSpan y(row, down, height), x(column, across, width);
      // Tiles one pixel long have no first half, and a ClaheBlock must not be empty.
      if (y.length == 0 || x.length == 0) continue;
      tools.blend({src.data + y.start * src.steps[0] + x.start, dst.data + y.start * dst.steps[0] + x.start,
                   src.steps[0], dst.steps[0], x.length, y.length, table(y.before, x.before), table(y.before, x.after),
                   table(y.after, x.before), table(y.after, x.after)});
    }
  }
  return 0;
}

}  // namespace

std::array<uint32_t, 256> ClaheBlock::packTables() const {
  std::array<uint32_t, 256> tables;
  // Levels 1, 2, 3, 4 pack to 0x04030201. The last is widened to unsigned first, since a shift by
  // 24 could reach the sign bit of an int.
  for (int g = 0; g < 256; ++g)
    tables[g] = upperLeft[g] | upperRight[g] << 8 | lowerLeft[g] << 16 | uint32_t{lowerRight[g]} << 24;
  return tables;
}

int equalizeTiles(AlgUtilsACCUnit &unit, const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *dst,
                  const Param &ctrl, const ClaheTools &tools) {
  Table *const tables = unit.scratch<Table>(uint64_t{ctrl.number_x} * ctrl.number_y);
  if (!tables) {
    ALG_LOG_ERR_AT((Where{"CLAHE", __LINE__}), "%s\n", tools.noMemoryText);
    return -1;
  }
  const auto pair = [&](const MatrixWindow &from, const MatrixWindow &to, uint32_t) {
    return equalize(from, to, ctrl, tools, tables);
  };
  return forEachPlanePair(src, num, dst, InPlace::works, pair);
}

}  // namespace yra::filter
