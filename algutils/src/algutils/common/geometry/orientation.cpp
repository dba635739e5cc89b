#include "algutils/src/algutils/common/geometry/orientation.h"

#include <utility>

#include "algutils/include/colorspace.h"
#include "algutils/include/kepo_image.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace yra::orientation {

namespace {

using Bytes = uint8_t __attribute__((vector_size(16)));
constexpr int kBytes = sizeof(Bytes);
constexpr auto kLanes = std::make_integer_sequence<int, kBytes>();

// The last whole units of a vector, reversed, as its first ones. Behind five units of three bytes one lane is left
// over.
template <int kUnit, int... kLane>
Bytes reversed(Bytes v, std::integer_sequence<int, kLane...>) {
  return shuffle<(2 * kBytes - kUnit * (kLane / kUnit + 1) + kLane % kUnit) % kBytes...>(v, v);
}

template <int kUnit>
void reverseRow(const uint8_t *src, uint8_t *dst, int64_t count) {
  constexpr int kStep = kBytes / kUnit * kUnit;
  int64_t left = count * kUnit;
#pragma GCC unroll 2
  for (; left >= kBytes; left -= kStep, dst += kStep) {
    store(dst, reversed<kUnit>(load<Bytes>(src + left - kBytes), kLanes));
  }
  reverseUnits<kUnit>(src, dst, left / kUnit);
}

// The units of one half of a and b, in turn.
template <int kUnit, int kHalf, int... kLane>
Bytes interleaved(Bytes a, Bytes b, std::integer_sequence<int, kLane...>) {
  return shuffle<kLane / kUnit % 2 * kBytes + kHalf * kBytes / 2 + kLane / kUnit / 2 * kUnit + kLane % kUnit...>(a, b);
}

// The side of the squares that are transposed at once.
template <int kUnit>
constexpr int kSide = kUnit == 3 ? 8 : kBytes / kUnit;

template <int kUnit>
void transposeUnits(const uint8_t *src, int64_t srcStep, uint8_t *dst, int64_t dstStep, int rows, int cols) {
  for (int x = 0; x < cols; ++x) {
    for (int y = 0; y < rows; ++y) memcpy(dst + x * dstStep + y * kUnit, src + y * srcStep + x * kUnit, kUnit);
  }
}

template <int kUnit>
void transposeSquare(const uint8_t *src, int64_t srcStep, uint8_t *dst, int64_t dstStep) {
  constexpr int n = kSide<kUnit>;
  if constexpr (kUnit == 3) {
    transposeUnits<kUnit>(src, srcStep, dst, dstStep, n, n);
  } else {
    Bytes rows[n], mixed[n];
    for (int i = 0; i < n; ++i) rows[i] = load<Bytes>(src + i * srcStep);
#pragma GCC unroll 4
    for (int round = 1; round < n; round *= 2) {
      for (int i = 0; i < n / 2; ++i) {
        mixed[2 * i] = interleaved<kUnit, 0>(rows[i], rows[i + n / 2], kLanes);
        mixed[2 * i + 1] = interleaved<kUnit, 1>(rows[i], rows[i + n / 2], kLanes);
      }
      for (int i = 0; i < n; ++i) rows[i] = mixed[i];
    }
    for (int i = 0; i < n; ++i) store(dst + i * dstStep, rows[i]);
  }
}

// In bands of source rows that fill whole cache lines of the destination. The last square of a row or column steps back
// to end with it.
template <int kUnit>
void transposePlane(const ImagePlane src, const ImagePlane dst) {
  constexpr int n = kSide<kUnit>, kBand = 64;
  if (src.rows < n || src.cols < n) {
    return transposeUnits<kUnit>(src.data, src.step, dst.data, dst.step, src.rows, src.cols);
  }
  for (int band = 0; band < src.rows; band += kBand) {
    for (int left = 0; left < src.cols; left += n) {
      for (int top = band; top < std::min(band + kBand, src.rows); top += n) {
        const int64_t x = std::min(left, src.cols - n), y = std::min(top, src.rows - n);
        transposeSquare<kUnit>(src.row(y) + x * kUnit, src.step, dst.row(x) + y * kUnit, dst.step);
      }
    }
  }
}

MatrixWindow windowOf(const ImagePlane &plane) {
  const uint32_t type = KEPO_MATRIX_MAKETYPE(KEPO_MATRIX_8U, plane.channels);
  return {plane.data, 2, type, plane.channels, {plane.rows, plane.cols}, {plane.step, plane.channels}};
}

}  // namespace

const ReverseRows kReverseRows{reverseRow<1>, reverseRow<2>, reverseRow<3>, reverseRow<4>};

bool separate(ImagePlane &src, const ImagePlane &dst) {
  MatrixWindow window = windowOf(src);
  if (!filter::overlap(window, windowOf(dst))) return true;
  if (!filter::detach(window)) return false;
  src.data = window.data;
  src.step = window.steps[0];
  return true;
}

void transpose(const ImagePlane &src, const ImagePlane &dst) {
  constexpr std::array kByUnit{transposePlane<1>, transposePlane<2>, transposePlane<3>, transposePlane<4>};
  kByUnit[src.channels - 1](src, dst);
}

ImageView openPlanes(kepo_image_t image, Access access, bool ofRegion) {
  if (!ofRegion) return openImage(image, access);
  KEPO_Rect_t region{};
  if (KEPO_Image_HasValidROI(image) != 1 || KEPO_Image_GetROI(image, &region) != 0) return {};
  // What lies around the region keeps its values.
  ImageView view = openImage(image, access == Access::write ? Access::readWrite : access);
  view.width = region.lr.x - region.ul.x + 1;
  view.height = region.lr.y - region.ul.y + 1;
  for (int k = 0; k < view.count; ++k) {
    const PlaneShape &shape = planeLayout(view.color_space).plane[k];
    ImagePlane &plane = view.planes[k];
    plane.data = plane.row(region.ul.y / shape.rowDivisor) + region.ul.x / shape.colDivisor * plane.channels;
    plane.rows = view.height / shape.rowDivisor;
    plane.cols = view.width / shape.colDivisor;
  }
  return view;
}

int flipImage(kepo_image_t src, kepo_image_t dst, const zqyra_alg_utils_image_flip_param_tag &ctrl,
              const ReverseRows &reverseRows) {
  ImageView from = openPlanes(src, Access::read, ctrl.src_roi);
  const ImageView to = openPlanes(dst, Access::write, ctrl.dst_roi);
  if (!from || from.count != to.count) return -1;
  for (int k = 0; k < from.count; ++k) {
    // No plane is larger than the first, so the copies of the others find their memory.
    if (!separate(from.planes[k], to.planes[k])) return -1;
    const ImagePlane in = from.planes[k], out = upsideDown(to.planes[k], ctrl.vertical_flip);
    if (ctrl.horizontal_flip) {
      const ReverseRow reverse = reverseRows[in.channels - 1];
      for (int y = 0; y < in.rows; ++y) reverse(in.row(y), out.row(y), in.cols);
    } else {
      for (int y = 0; y < in.rows; ++y) memcpy(out.row(y), in.row(y), int64_t{in.cols} * in.channels);
    }
  }
  return 0;
}

}  // namespace yra::orientation
