#include "algutils/src/algutils/entries/overlap_check.h"

#include <algorithm>

#include "algutils/include/colorspace.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace {

using yra::ImagePlane;
using yra::ImageView;
using yra::MatrixWindow;
using yra::Side;
using yra::filter::overlap;

struct Planes {
  uint32_t space = ZQYRA_COLORSPACE_NR;
  int count = 0;
  MatrixWindow plane[4];
};

Planes planesOf(kepo_image_t image, bool ofRegion, Side side) {
  const ImageView view = yra::locateImage(image, side);
  KEPO_Rect_t region{{0, 0}, {view.width - 1, view.height - 1}};
  if (ofRegion) KEPO_Image_GetROI(image, &region);
  const yra::PlaneLayout &layout = yra::planeLayout(view.color_space);
  Planes planes{view.color_space, view.count, {}};
  for (int p = 0; p < view.count; ++p) {
    const ImagePlane &plane = view.planes[p];
    const uint32_t base = KEPO_MATRIX_TYPE_BASE(KEPO_Matrix_Type(KEPO_Image_Matrix(image, 0)));
    const uint32_t type = KEPO_MATRIX_MAKETYPE(base, plane.channels);
    const int64_t pixelBytes = KEPO_Matrix_ElementSizeFromType(type);
    // Of a subsampled plane it is the same part. Where the picture's size is odd, only the divisors tell which.
    const yra::PlaneShape shape = p < layout.planes ? layout.plane[p] : yra::PlaneShape{};
    const auto row = [&](int64_t y) {
      return static_cast<int>(shape.rowDivisor ? y / shape.rowDivisor : y * plane.rows / view.height);
    };
    const auto col = [&](int64_t x) {
      return static_cast<int>(shape.colDivisor ? x / shape.colDivisor : x * plane.cols / view.width);
    };
    planes.plane[p] = {plane.row(row(region.ul.y)) + col(region.ul.x) * pixelBytes,
                       2,
                       type,
                       plane.channels,
                       {row(region.lr.y + 1) - row(region.ul.y), col(region.lr.x + 1) - col(region.ul.x)},
                       {plane.step, pixelBytes}};
  }
  return planes;
}

bool beginTogether(const MatrixWindow &src, const MatrixWindow &dst) {
  return src.data == dst.data && src.ndims == dst.ndims && std::equal(src.sizes, src.sizes + src.ndims, dst.sizes);
}

bool liesOn(const MatrixWindow &src, const MatrixWindow &dst) {
  return beginTogether(src, dst) && std::equal(src.steps, src.steps + src.ndims, dst.steps);
}

// The kernels go from the first pixel to the last, and read each before they write there.
bool shrinksOn(const MatrixWindow &src, const MatrixWindow &dst) {
  return beginTogether(src, dst) && dst.steps[1] < src.steps[1] && dst.steps[0] <= src.steps[0];
}

bool spoilsPlanes(const Planes &dst, const Planes &src) {
  const bool keepsSpace = src.space == dst.space;
  // Planes of green, blue and red, which have no layout in the table, are read once more for the chroma.
  const bool isReadOnce = yra::planeLayout(src.space).planes > 0;
  for (int i = 0; i < src.count; ++i) {
    for (int j = 0; j < dst.count; ++j) {
      const MatrixWindow &from = src.plane[i], &to = dst.plane[j];
      const bool isSamePlane = i == j && (keepsSpace || (i == 0 && isReadOnce));
      if (overlap(from, to) && !(isSamePlane && (liesOn(from, to) || shrinksOn(from, to)))) return true;
    }
  }
  return false;
}

// For the addresses of the CPU and those of the devices: a picture may have only one kind.
template <class Test>
bool holdsOnEitherSide(const Test &test) {
  return test(Side::cpu) || test(Side::device);
}

}  // namespace

bool algutils::spoils(kepo_image_t dst, bool dstRegion, kepo_image_t src, bool srcRegion) {
  return holdsOnEitherSide(
      [&](Side side) { return spoilsPlanes(planesOf(dst, dstRegion, side), planesOf(src, srcRegion, side)); });
}

bool algutils::spoils(kepo_matrix_t dst, kepo_matrix_t src) {
  return holdsOnEitherSide([&](Side side) {
    const MatrixWindow from = yra::locateMatrix(src, side), to = yra::locateMatrix(dst, side);
    return overlap(from, to) && !liesOn(from, to);
  });
}
