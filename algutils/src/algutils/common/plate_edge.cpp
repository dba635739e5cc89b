#include "algutils/src/algutils/common/plate_edge.h"

#include "algutils/include/kepo_matrix.h"
#include "algutils/include/numbers.h"
#include "algutils/src/algutils/common/tensor/shared_rows.h"
#include "algutils/src/algutils/common/tensor/strided_copy.h"

namespace yra::plate_edge {

namespace {

// The channels are either the second dimension or the bytes of an element.
Plane planeOf(const MatrixWindow &window, int n, int channel) {
  const int64_t channelStep = window.channels > 1 ? 1 : window.steps[1];
  return {window.data + n * window.steps[0] + channel * channelStep, window.steps[2], window.steps[3]};
}

MatrixWindow coloursOf(const MatrixWindow &window, int n) {
  MatrixWindow colours = withoutDimensions(window, 0, 1);
  colours.data += n * window.steps[0];
  colours.ndims = 3;
  colours.sizes[0] = 3;
  return colours;
}

template <class T>
void clearFrameOf(const Plane &plane, int width, int height) {
  for (int64_t y = 0; y < height; ++y) {
    const int64_t stride = y == 0 || y == height - 1 ? 1 : std::max(width - 1, 1);
    if (stride * plane.colStep == sizeof(T)) {
      memset(plane.row(y), 0, width * sizeof(T));
    } else {
      for (int64_t x = 0; x < width; x += stride) store<T>(plane.row(y) + x * plane.colStep, 0);
    }
  }
}

}  // namespace

bool Batch::open(kepo_matrix_t src, kepo_matrix_t dst, const zqyra_alg_utils_plate_gray_edge_param_tag &ctrl) {
  if (KEPO_Matrix_Ndims(dst) != 4 || (!src && KEPO_Matrix_Type(dst) != KEPO_MATRIX_32F)) return false;
  ctrl_ = ctrl;
  images_ = activeRange(src ? src : dst, 0);
  if (src) src_ = openMatrix(src, Access::read, Extent::whole);
  dst_ = openMatrix(dst, src ? Access::write : Access::readWrite, Extent::whole);
  if (!src) src_ = dst_;
  return src_.data && dst_.data;
}

// Planar colour in bytes is judged by its first plane.
bool Batch::isColoured() const {
  return holdsFloats() || ctrl_.src_cs == KEPO_YRA_COLORSPACE_RGB || ctrl_.src_cs == KEPO_YRA_COLORSPACE_ARGB;
}

bool Batch::hasDenseRows() const {
  const int64_t size = holdsFloats() ? sizeof(float) : 1;
  return src_.steps[3] == size && dst_.steps[3] == size;
}

Scaling Batch::scalingFor(Range range) const {
  const bool flat = range.max - range.min < 1e-5;
  const auto [min, max] = flat ? Range{0, 1} : range;
  if (!holdsFloats()) return {min, 255 / (max - min), 0, 255};
  if (ctrl_.normalize_range == 0) return {(max + min) * 0.5f, 2 / (max - min), -1, 1};
  if (ctrl_.normalize_range == 1) return {min, 1 / (max - min), 0, 1};
  return {};
}

Image Batch::imageAt(int n) const {
  const auto source = [&](int channel) { return planeOf(src_, n, channel); };
  const Plane edges = planeOf(dst_, n, holdsFloats() ? dst_.sizes[1] - 1 : 0);
  if (!isColoured()) return {source(0), source(0), source(0), edges};
  if (ctrl_.src_cs == KEPO_YRA_COLORSPACE_ARGB) return {source(1), source(2), source(3), edges};
  if (ctrl_.src_cs == KEPO_YRA_COLORSPACE_BGRP) return {source(2), source(1), source(0), edges};
  return {source(0), source(1), source(2), edges};
}

void Batch::copyColours(int n) const {
  if (holdsFloats() && dst_.sizes[1] == 4 && src_.data != dst_.data) {
    copy_strided_dims(coloursOf(src_, n), coloursOf(dst_, n));
  }
}

void Batch::clearFrame(const Plane &plane) const {
  (holdsFloats() ? clearFrameOf<float> : clearFrameOf<uint8_t>)(plane, width(), height());
}

}  // namespace yra::plate_edge
