// 8-bit matrices sampled at the caller's coordinates, one for each column and one for each row of the destination.
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/batch.h"
#include "algutils/src/algutils/common/filter/planes.h"
#include "algutils/src/algutils/common/resize/matrix_planes.h"

namespace {

using namespace yra::resize;
using yra::MatrixWindow;

struct Sampling {
  Plane src, dst;
  int channels;
  // References to the tables in MatrixResizeWithLut, so a Sampling must not outlive that call.
  const PositionTable &xs, &ys;
};

int nearestIndex(float position, int size) {
  // Positions outside the plane end at its edge: 10.2 in a plane of 8 gives 7, and -3 gives 0.
  return std::clamp(yra::saturate<int32_t>(position + 0.5f), 0, size - 1);
}

int sampleNearest(AlgUtilsACCUnit &unit, const Sampling &s) {
  int32_t *const offsets = unit.scratch<int32_t>(s.dst.cols);
  if (!offsets) return -1;
  // Samples are single bytes, so the channel count is also the size of a pixel and these are byte
  // offsets.
  for (int x = 0; x < s.dst.cols; ++x) offsets[x] = nearestIndex(s.xs[x], s.src.cols) * s.channels;
  for (int y = 0; y < s.dst.rows; ++y) {
    gatherRow(s.src.row(nearestIndex(s.ys[y], s.src.rows)), offsets, s.dst.row(y), s.dst.cols, s.channels);
  }
  return 0;
}

struct Neighbours {
  int32_t first, second;
  float fraction;  // the weight of the second
};

// Outside the plane both are its edge; NaN counts as before it.
Neighbours neighboursOf(float position, int size) {
  // Written as a negation because a comparison with NaN is false; position < 0 would let NaN
  // through to the conversion below.
  if (!(position >= 0)) return {0, 0, 0};
  const int32_t first = yra::saturate<int32_t>(position);
  // With size 4, position 1.25 gives samples 1 and 2 with fraction 0.25, while 3.0 and above give
  // sample 3 twice, so first + 1 never leaves the plane.
  if (first >= size - 1) return {size - 1, size - 1, 0};
  return {first, first + 1, position - static_cast<float>(first)};
}

float blend(float first, float second, float fraction) {
  return std::fma(first, 1 - fraction, second * fraction);
}

int sampleBilinear(AlgUtilsACCUnit &unit, const Sampling &s) {
  // One entry for each channel of each column, which lets the loop over a row run flat without
  // knowing about channels.
  const int count = s.dst.cols * s.channels;
  Neighbours *const samples = unit.scratch<Neighbours>(count);
  if (!samples) return -1;
  for (int x = 0; x < s.dst.cols; ++x) {
    const auto [left, right, fraction] = neighboursOf(s.xs[x], s.src.cols);
    for (int c = 0; c < s.channels; ++c) {
      // With 3 channels, column 2 and channel 1 are found at 2 * 3 + 1 = 7.
      samples[x * s.channels + c] = {left * s.channels + c, right * s.channels + c, fraction};
    }
  }
  for (int y = 0; y < s.dst.rows; ++y) {
    const Neighbours rows = neighboursOf(s.ys[y], s.src.rows);
    const uint8_t *const top = s.src.row(rows.first), *const bottom = s.src.row(rows.second);
    uint8_t *const out = s.dst.row(y);
    for (int i = 0; i < count; ++i) {
      const auto [left, right, fraction] = samples[i];
      // Blends along both rows first and then between them, all in float, so that rounding happens
      // once, at the end.
      out[i] = yra::roundTo<uint8_t>(
          blend(blend(top[left], top[right], fraction), blend(bottom[left], bottom[right], fraction), rows.fraction));
    }
  }
  return 0;
}

}  // namespace

int AlgUtilsACCUnit::MatrixResizeWithLut(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, int32_t method,
                                         kepo_matrix_t pos_x, kepo_matrix_t pos_y) {
  const PositionTable xs(pos_x), ys(pos_y);
  const bool nearest = method == ZQYRA_ALG_UTILS_INTERP_MODE_NEAREST;
  if (!nearest && method != ZQYRA_ALG_UTILS_INTERP_MODE_BILINEAR) return 0;
  return yra::forEachPair(src, num, dst, [&](MatrixWindow from, const MatrixWindow &to, uint32_t i) {
    if (from.ndims != 2 || !haveSamePlanes(src[i], dst[i]) || !hasDenseRows(src[i]) || !hasDenseRows(dst[i])) return -1;
    // Samples are read from places already passed by the writing, so a source that shares memory
    // with the destination has to be detached first. It is taken by value, which keeps that change
    // local to this pair.
    if (yra::filter::overlap(from, to) && !yra::filter::detach(from)) return -1;
    const Sampling sampling{firstPlane(from), firstPlane(to), from.channels, xs, ys};
    // The samplers index the tables by destination column and row without further checks, so both
    // must be long enough before they start.
    if (!xs.holds(sampling.dst.cols) || !ys.holds(sampling.dst.rows)) return -1;
    return nearest ? sampleNearest(*this, sampling) : sampleBilinear(*this, sampling);
  });
}
