#include "algutils/src/algutils/common/warp/tile.h"

#include <cmath>

#include "algutils/include/numbers.h"

namespace yra::warp {

namespace {

constexpr int kSide = Tile::kSide;

// The terms of the column and of the row are rounded to 10 fraction bits each, and their sum, which may wrap, to 5.
template <class T>
void locateAffine(const T *c, int left, int top, int rows, int32_t (*out)[kSide]) {
  constexpr int kExtraBits = 5, kScale = kOne << kExtraBits;
  uint32_t ofColumn[kSide], ofRow[kSide];
  for (int i = 0; i < kSide; ++i) {
    ofColumn[i] = roundTo<int32_t>(c[0] * static_cast<T>(left + i) * kScale);
    ofRow[i] = roundTo<int32_t>(std::fma(c[1], static_cast<T>(top + i), c[2]) * kScale) + (1u << (kExtraBits - 1));
  }
  for (int j = 0; j < rows; ++j) {
    for (int i = 0; i < kSide; ++i) out[j][i] = static_cast<int32_t>(ofRow[j] + ofColumn[i]) >> kExtraBits;
  }
}

// On the horizon positions saturate, or are 0 where the numerator is 0 too.
template <class T>
void locatePerspective(const T *c, Tile &tile) {
  T columns[kSide];
  for (int i = 0; i < kSide; ++i) columns[i] = tile.left + i;
  for (int j = 0; j < tile.rows; ++j) {
    const T y = tile.top + j, u = std::fma(c[1], y, c[2]), v = std::fma(c[4], y, c[5]), w = std::fma(c[7], y, c[8]);
    for (int i = 0; i < kSide; ++i) {
      const T scale = kOne / std::fma(c[6], columns[i], w);
      tile.x[j][i] = roundTo<int32_t>(std::fma(c[0], columns[i], u) * scale);
      tile.y[j][i] = roundTo<int32_t>(std::fma(c[3], columns[i], v) * scale);
    }
  }
}

template <class T>
void locateIn(const Map &map, Tile &tile) {
  T c[9];
  std::copy_n(map.c, 9, c);
  if (map.kind == Kind::perspective) return locatePerspective(c, tile);
  locateAffine(c, tile.left, tile.top, tile.rows, tile.x);
  locateAffine(c + 3, tile.left, tile.top, tile.rows, tile.y);
}

}  // namespace

void Tile::locate(const Map &map) {
  (map.inFloats ? locateIn<float> : locateIn<double>)(map, *this);
}

}  // namespace yra::warp
