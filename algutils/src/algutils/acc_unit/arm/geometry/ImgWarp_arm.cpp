// Warps of one to three channels of bytes. The positions and the samplers are those of the portable unit; here a shift
// by whole pixels is a copy, and a tile is judged by its four corners alone.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "algutils/include/colorspace.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/acc_unit/arm/pair_fallback.h"
#include "algutils/src/algutils/common/warp/warp.h"

namespace {

using namespace yra::warp;

// Both limits are included: 2 and 32767 pass, 1 and 32768 do not.
bool isServedSide(int length) {
  return length >= 2 && length <= 32767;
}

// Copies when the map does nothing but move by whole pixels and the moved window lies inside the
// source; otherwise it answers false and has written nothing. The nine coefficients are compared
// exactly, so a map that is off by a rounding error is sampled instead.
bool copiesWindow(const Planes &planes, const Map &map) {
  const yra::ImagePlane &src = planes.src, &dst = planes.dst;
  const double left = map.c[2], top = map.c[5], shift[] = {1, 0, left, 0, 1, top, 0, 0, 1};
  // The spare room is how far the window can move: a source of 100 columns and a destination of 60
  // allow a start of 0 to 40. A destination larger than the source makes it negative, and then no
  // start fits.
  const auto fits = [](double start, int spare) { return start >= 0 && start <= spare && start == std::trunc(start); };
  if (!std::equal(map.c, map.c + 9, shift) || !fits(left, src.cols - dst.cols) || !fits(top, src.rows - dst.rows)) {
    return false;
  }
  // The casts to int lose nothing, because fits has let through whole numbers within the source
  // alone.
  const uint8_t *const window = src.row(top) + static_cast<int>(left) * src.channels;
  for (int y = 0; y < dst.rows; ++y) memmove(dst.row(y), window + y * src.step, dst.cols * dst.channels);
  return true;
}

// With a constant border. The tile counts as wide as whole steps of eight pixels. Its corners span all its positions
// unless the horizon crosses it.
Edge edgeOf(const Tile &tile, const Map &map, int64_t cols, int64_t rows) {
  Bounds bounds;
  int inFront = 0, behind = 0;
  for (const int j : {0, tile.rows - 1}) {
    // The last column is rounded up to the end of its step of eight, less one: 13 columns give 12
    // | 7 = 15. The corners then also span the positions that a whole step takes in behind the
    // tile.
    for (const int i : {0, (tile.cols - 1) | 7}) {
      bounds.add(tile.x[j][i], tile.y[j][i]);
      // The divisor of the perspective map at this corner. It is linear in x and y, so one sign at
      // all four corners means that sign throughout the tile. A divisor of zero counts for neither
      // side.
      const double denominator = map.c[6] * (tile.left + i) + map.c[7] * (tile.top + j) + map.c[8];
      inFront += denominator > 0;
      behind += denominator < 0;
    }
  }
  // This has to come before the bounds are used: where the divisor changes sign, positions run off
  // to infinity inside the tile and the corners say nothing about them.
  if (inFront != 4 && behind != 4) return Edge::masked;
  if (bounds.misses(cols, rows)) return Edge::outside;
  // When no position leaves the span from the first to the last pixel, the border cannot show, and
  // the tile can be sampled as clamped. Tiles that are partly outside need the mask.
  return bounds.liesWithin(kOne * (cols - 1), kOne * (rows - 1)) ? Edge::clamped : Edge::masked;
}

void warpPlane(const Planes &planes, const Map &map, const zqyra_alg_utils_warp_param_tag &ctrl) {
  // The copy can ignore the interpolation and the border in ctrl, since each position falls
  // exactly on a source pixel.
  if (copiesWindow(planes, map)) return;
  const Sampler sampler(planes, ctrl);
  const bool constant = ctrl.borderType == ZQYRA_ALG_UTILS_BORDER_CONSTANT;
  forEachTile(map, planes.dst.cols, planes.dst.rows, [&](const Tile &tile) {
    // The corners are judged just for a constant border; with the other borders each tile is
    // sampled as clamped.
    sampler.sample(tile, constant ? edgeOf(tile, map, planes.src.cols, planes.src.rows) : Edge::clamped);
  });
}

// portable(i) warps pair i on the portable unit.
template <class Portable>
int warpBatch(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *M, kepo_matrix_t *dst,
              const zqyra_alg_utils_warp_param_tag &ctrl, Kind kind, const Portable &portable) {
  // The whole batch is checked before a pair is warped. A type that is not served gives -2 and a
  // side out of range -1, and neither goes to the portable unit from here.
  for (uint32_t i = 0; i < num; ++i) {
    const uint32_t type = KEPO_Matrix_Type(src[i]);
    if (type != KEPO_MATRIX_8UC1 && type != KEPO_MATRIX_8UC2 && type != KEPO_MATRIX_8UC3) return -2;
    if (!isServedSide(KEPO_Matrix_Cols(src[i])) || !isServedSide(KEPO_Matrix_Rows(src[i]))) return -1;
  }
  // warpMatrices does the work common to the units and gets warpPlane as the kernel for a plane.
  // If a pair fails there, portable(i) may repeat that pair alone.
  return yra::arm::forEachPairWithFallback(
      src, num, dst, [&](uint32_t i) { return warpMatrices(src + i, 1, M + i, dst + i, ctrl, kind, warpPlane); },
      portable);
}

int checkImage(kepo_image_t image, kepo_matrix_t M, uint32_t flags) {
  const int colorSpace = KEPO_Image_ColorSpace(image);
  const bool subsampled = yra::isKepoYuv420(colorSpace);
  // Point pairs are refused for 4:2:0 images, with the same -2 as an unknown colour space.
  if (!isServedColorSpace(colorSpace) || (subsampled && (flags & ZQYRA_ALG_UTILS_WARP_POINT_PAIRS))) return -2;
  if (KEPO_MATRIX_TYPE_BASE(KEPO_Image_Type(image)) != KEPO_MATRIX_8U) return -2;
  for (const int side : {KEPO_Image_Width(image), KEPO_Image_Height(image)}) {
    // The chroma planes are warped at half size and must meet the limits too: a side of 4 leaves 2
    // samples and passes, a side of 3 leaves 1 and fails.
    if (!isServedSide(side) || (subsampled && !isServedSide(side / 2))) return -1;
  }
  return describesMap(M, Kind::perspective, flags) ? 0 : -1;
}

}  // namespace

int AlgUtilsACCUnit_ARM::WarpAffine(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *M, kepo_matrix_t *dst,
                                    zqyra_alg_utils_warp_param_tag *ctrl) {
  return warpBatch(src, num, M, dst, *ctrl, Kind::affine,
                   [&](uint32_t i) { return AlgUtilsACCUnit::WarpAffine(src + i, 1, M + i, dst + i, ctrl); });
}

int AlgUtilsACCUnit_ARM::WarpPerspective(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *M,
                                         kepo_matrix_t *dst, zqyra_alg_utils_warp_param_tag *ctrl) {
  return warpBatch(src, num, M, dst, *ctrl, Kind::perspective,
                   [&](uint32_t i) { return AlgUtilsACCUnit::WarpPerspective(src + i, 1, M + i, dst + i, ctrl); });
}

int AlgUtilsACCUnit_ARM::WarpPerspectiveImage(const kepo_image_t *src, uint32_t num, const kepo_matrix_t *M,
                                              kepo_image_t *dst, zqyra_alg_utils_warp_param_tag *ctrl) {
  for (uint32_t i = 0; i < num; ++i) {
    // The first status that is not 0 ends the call before any image has been warped.
    if (const int status = checkImage(src[i], M[i], ctrl->flags)) return status;
  }
  return yra::arm::forEachPairWithFallback(
      src, num, dst, [&](uint32_t i) { return warpImage(src[i], M[i], dst[i], *ctrl, warpPlane); },
      [&](uint32_t i) { return AlgUtilsACCUnit::WarpPerspectiveImage(src + i, 1, M + i, dst + i, ctrl); });
}
