// A warp works in tiles: first the source position of each pixel of a tile is computed, then the tile is sampled.
#pragma once

#include <algorithm>
#include <cstdint>

#include "algutils/src/algutils/common/warp/coefficients.h"

namespace yra::warp {

// Positions are counted in 32nds of a pixel.
constexpr int kFractionBits = 5, kOne = 1 << kFractionBits;

struct Tile {
  static constexpr int kSide = 32;

  // Fills all columns of the tile's rows, also those that the destination lacks.
  void locate(const Map &map);

  int left, top;  // in the destination
  int cols, rows;
  alignas(64) int32_t x[kSide][kSide];
  alignas(64) int32_t y[kSide][kSide];
};

// Around positions, both ends included.
struct Bounds {
  int32_t minX = INT32_MAX, maxX = INT32_MIN, minY = INT32_MAX, maxY = INT32_MIN;

  void add(int32_t x, int32_t y) {
    *this = {std::min(minX, x), std::max(maxX, x), std::min(minY, y), std::max(maxY, y)};
  }
  // Whether no pixel of a source of this size has any weight.
  bool misses(int64_t cols, int64_t rows) const {
    return minX >= kOne * cols || maxX <= -kOne || minY >= kOne * rows || maxY <= -kOne;
  }
  bool liesWithin(int64_t lastX, int64_t lastY) const {
    return minX >= 0 && maxX <= lastX && minY >= 0 && maxY <= lastY;
  }
};

template <class Visit>
void forEachTile(const Map &map, int cols, int rows, const Visit &visit) {
  Tile tile;
  for (tile.top = 0; tile.top < rows; tile.top += tile.rows) {
    tile.rows = std::min(Tile::kSide, rows - tile.top);
    for (tile.left = 0; tile.left < cols; tile.left += tile.cols) {
      tile.cols = std::min(Tile::kSide, cols - tile.left);
      tile.locate(map);
      visit(tile);
    }
  }
}

}  // namespace yra::warp
