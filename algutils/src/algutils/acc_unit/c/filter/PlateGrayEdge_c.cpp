// The magnitude of the gradient of each image's grey values, by central differences, stretched to the result's range.
#include <algorithm>
#include <cmath>

#include "algutils/include/numbers.h"
#include "algutils/src/algutils/common/plate_edge.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace {

using namespace yra::plate_edge;

// Calls visit(x, offset in bytes) for each column. The loop for dense rows is the one that vectorises.
template <class T, class Visit>
void forEachColumn(int64_t count, int64_t colStep, const Visit &visit) {
  if (colStep == sizeof(T)) {
    for (int64_t x = 0; x < count; ++x) visit(x, x * sizeof(T));
  } else {
    for (int64_t x = 0; x < count; ++x) visit(x, x * colStep);
  }
}

template <class T>
void grayRow(const Batch &batch, const Image &image, int y, float *__restrict out) {
  const uint8_t *const red = image.red.row(y), *const green = image.green.row(y), *const blue = image.blue.row(y);
  if (batch.isColoured()) {
    forEachColumn<T>(batch.width(), image.red.colStep, [=](int64_t x, int64_t at) {
      out[x] = grayOf(yra::load<T>(red + at), yra::load<T>(green + at), yra::load<T>(blue + at));
    });
  } else {
    forEachColumn<T>(batch.width(), image.red.colStep, [=](int64_t x, int64_t at) { out[x] = yra::load<T>(red + at); });
  }
}

// Of the columns from 1 on. The range is kept in bits, which have the order of the numbers and whose extremes
// vectorise. NaN, the largest of them, stays out.
void magnitudeRow(const float *above, const float *row, const float *below, int64_t count, float *__restrict out,
                  Range &range) {
  const uint32_t infinity = yra::bitCast<uint32_t>(INFINITY);
  uint32_t min = yra::bitCast<uint32_t>(range.min), max = yra::bitCast<uint32_t>(range.max);
  for (int64_t x = 0; x < count; ++x) {
    out[x] = magnitudeAt(above + x, row + x, below + x);
    const uint32_t bits = yra::bitCast<uint32_t>(out[x]);
    min = std::min(min, bits);
    max = std::max(max, bits & -static_cast<uint32_t>(bits <= infinity));
  }
  range = {yra::bitCast<float>(min), yra::bitCast<float>(max)};
}

template <class T>
void scaleRow(const float *__restrict magnitudes, int64_t count, Scaling scaling, uint8_t *out, int64_t colStep) {
  forEachColumn<T>(count, colStep,
                   [=](int64_t x, int64_t at) { yra::store(out + at, scaling.apply<T>(magnitudes[x])); });
}

template <class T>
void findEdges(const Batch &batch, const Image &image, float *grayRing, float *magnitudes) {
  const int64_t width = batch.width(), count = width - 2;
  const auto gray = [=](int y) { return grayRing + y % 3 * width; };
  Range range;
  for (int y = 0; y < batch.height(); ++y) {
    grayRow<T>(batch, image, y, gray(y));
    if (y >= 2) magnitudeRow(gray(y - 2), gray(y - 1), gray(y), count, magnitudes + (y - 1) * width, range);
  }
  const Scaling scaling = batch.scalingFor(range);
  const Plane &edges = image.edges;
  for (int y = 1; y < batch.height() - 1; ++y) {
    scaleRow<T>(magnitudes + y * width, count, scaling, edges.row(y) + edges.colStep, edges.colStep);
  }
}

}  // namespace

int AlgUtilsACCUnit::PlateGrayEdge(kepo_matrix_t src, kepo_matrix_t dst,
                                   zqyra_alg_utils_plate_gray_edge_param_tag *ctrl) {
  Batch batch;
  if (!batch.open(src, dst, *ctrl)) return -1;
  float *grayRing, *magnitudes;
  const uint64_t width = batch.width();
  if (!takeScratch(*this, yra::span(grayRing, 3 * width), yra::span(magnitudes, width * batch.height()))) return -1;
  const auto find = batch.holdsFloats() ? findEdges<float> : findEdges<uint8_t>;
  batch.forEachImage([&](const Image &image) { find(batch, image, grayRing, magnitudes); });
  return 0;
}
