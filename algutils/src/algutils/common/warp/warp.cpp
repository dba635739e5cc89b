/*
 * Warps matrices and image planes by one shared route: read the map from M, open source and
 * destination, move the source aside if the two share bytes, then hand the planes to the PlaneWarp
 * that the caller chose. remap is one such function: it walks the destination in tiles and settles
 * how each meets the source's edge before sampling it. The move has to come before the first
 * write, or later tiles would read pixels already warped.
 */
#include "algutils/src/algutils/common/warp/warp.h"

#include "algutils/include/colorspace.h"
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/batch.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace yra::warp {

namespace {

// locate fills all 32 columns, so past cols a narrow tile holds positions of pixels that do not
// exist and would widen the bounds. Only in a full-width tile do the used positions lie back to
// back.
Bounds boundsOf(const Tile &tile) {
  Bounds bounds;
  if (tile.cols == Tile::kSide) {  // one long loop
    const auto *const x = reinterpret_cast<const int32_t *>(&tile.x);
    const auto *const y = reinterpret_cast<const int32_t *>(&tile.y);
    for (int i = 0; i < tile.rows * Tile::kSide; ++i) bounds.add(x[i], y[i]);
    return bounds;
  }
  for (int j = 0; j < tile.rows; ++j) {
    for (int i = 0; i < tile.cols; ++i) bounds.add(tile.x[j][i], tile.y[j][i]);
  }
  return bounds;
}

// How a tile meets a constant border. Short of the last column and row, clamping changes nothing.
Edge edgeOf(const Tile &tile, int64_t cols, int64_t rows) {
  const Bounds bounds = boundsOf(tile);
  if (bounds.misses(cols, rows)) return Edge::outside;
  // A blend also reads the next column and row. With 100 columns the limit is 32 * 99 - 1 = 3167,
  // which is column 98 with fraction 31 and still has column 99 beside it. One column gives a
  // limit of -1, so such a source is never clamped here.
  return bounds.liesWithin(kOne * (cols - 1) - 1, kOne * (rows - 1) - 1) ? Edge::clamped : Edge::masked;
}

ImagePlane openPlane(kepo_matrix_t matrix, Access access) {
  const MatrixWindow window = openMatrix(matrix, access, Extent::whole);
  return {window.data, window.sizes[0], window.sizes[1], window.channels, window.steps[0]};
}

// Floats count as four bytes each, so 100 columns of three floats make rows of 1200 bytes and the
// overlap test needs no element type.
MatrixWindow bytesOf(const ImagePlane &plane, bool holdsFloats) {
  const int rowBytes = plane.cols * plane.channels * (holdsFloats ? sizeof(float) : 1);
  return {plane.data, 2, KEPO_MATRIX_8U, 1, {plane.rows, rowBytes}, {plane.step, 1}};
}

// Any pixel may be read after any other was written, so a source that shares bytes with its destination is copied
// first. False when there is no memory for that.
bool keepApart(Planes &planes) {
  MatrixWindow source = bytesOf(planes.src, planes.holdFloats);
  if (filter::overlap(source, bytesOf(planes.dst, planes.holdFloats)) && !filter::detach(source)) return false;
  planes.src.data = source.data;
  planes.src.step = source.steps[0];
  return true;
}

}  // namespace

void remap(const Planes &planes, const Map &map, const zqyra_alg_utils_warp_param_tag &ctrl) {
  const Sampler sampler(planes, ctrl);
  const bool constant = ctrl.borderType == ZQYRA_ALG_UTILS_BORDER_CONSTANT;
  forEachTile(map, planes.dst.cols, planes.dst.rows, [&](const Tile &tile) {
    sampler.sample(tile, constant ? edgeOf(tile, planes.src.cols, planes.src.rows) : Edge::clamped);
  });
}

int warpMatrices(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *M, kepo_matrix_t *dst,
                 const zqyra_alg_utils_warp_param_tag &ctrl, Kind kind, PlaneWarp warpPlane) {
  for (uint32_t i = 0; i < num; ++i) {
    if (!describesMap(M[i], kind, ctrl.flags) || KEPO_Matrix_Type(src[i]) != KEPO_Matrix_Type(dst[i])) return -1;
    if (KEPO_Matrix_Step(src[i]) < 1 || KEPO_Matrix_Step(dst[i]) < 1) return -1;
  }
  return forEachInBatch({src}, num, dst, [&](uint32_t i) {
    Map map;
    if (!readMap(M[i], kind, ctrl.flags, map)) return -1;
    const bool holdFloats = KEPO_MATRIX_TYPE_BASE(KEPO_Matrix_Type(src[i])) == KEPO_MATRIX_32F;
    Planes planes{openPlane(src[i], Access::read), openPlane(dst[i], Access::write), holdFloats};
    if (!planes.src.data || !planes.dst.data || !keepApart(planes)) return -1;
    warpPlane(planes, map, ctrl);
    return 0;
  });
}

bool isServedColorSpace(int kepoColorSpace) {
  return isKepoYuv420(kepoColorSpace) || kepoColorSpace == KEPO_YRA_COLORSPACE_Y ||
         kepoColorSpace == KEPO_YRA_COLORSPACE_RGB || kepoColorSpace == KEPO_YRA_COLORSPACE_BGR;
}

int warpImage(kepo_image_t src, kepo_matrix_t M, kepo_image_t dst, const zqyra_alg_utils_warp_param_tag &ctrl,
              PlaneWarp warpPlane) {
  Map map, chromaMap;
  if (!readMap(M, Kind::perspective, ctrl.flags, map)) return -1;
  if (isKepoYuv420(KEPO_Image_ColorSpace(src)) && !readHalfSizeMap(M, ctrl.flags, chromaMap)) return -1;
  const ImageView from = openImage(src, Access::read), to = openImage(dst, Access::write);
  if (!from || from.count != to.count) return -1;
  const bool holdFloats = KEPO_MATRIX_TYPE_BASE(KEPO_Image_Type(src)) == KEPO_MATRIX_32F;
  zqyra_alg_utils_warp_param_tag planeCtrl = ctrl;
  for (int k = 0; k < from.count; ++k) {
    // Plane k finds its own value first: in a plane of two interleaved chroma channels, k = 1 puts
    // values 1 and 2 in front. Copying from ctrl, not from planeCtrl, keeps the shifts from adding
    // up.
    std::copy(ctrl.borderValue + k, ctrl.borderValue + 4, planeCtrl.borderValue);
    Planes planes{from.planes[k], to.planes[k], holdFloats};
    // No plane is larger than the first, so the copies of the others find their memory.
    if (!keepApart(planes)) return -1;
    warpPlane(planes, k == 0 ? map : chromaMap, planeCtrl);
  }
  return 0;
}

}  // namespace yra::warp
