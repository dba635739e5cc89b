// The up- and down-sampling layers of networks: the planes of float tensors, resized.
#include "algutils/include/alg_log.h"
#include "algutils/src/algutils/common/batch.h"
#include "algutils/src/algutils/common/resize/interpolation.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace {

using namespace yra::resize;
using yra::MatrixWindow;

// The two source samples of a destination sample, as byte offsets, and their weights.
struct Taps {
  int32_t first, second;
  float firstWeight, secondWeight;
};

// Works for either axis: step is the byte distance between neighbouring samples along it, rowStep
// for rows and colStep for columns.
void fillTaps(Taps *taps, int srcSize, int64_t step, int dstSize, const InterpolateParam &param) {
  const float ratio = axisRatio(srcSize, dstSize, param.align_corners != 0);
  for (int i = 0; i < dstSize; ++i) {
    const double position = sourceCoordinate(i, ratio, param);
    const int first = std::clamp(yra::saturate<int32_t>(position), 0, srcSize - 1);
    // At the last sample both taps are the same one, so nothing beyond the plane is read.
    const int second = std::min(first + 1, srcSize - 1);
    // Before the first sample the fraction is 0. Past the last one it need not be: position 3.4 of
    // 4 samples leaves 0.4, but both taps are then sample 3 and the weights still add up to 1.
    const float fraction = std::max(static_cast<float>(position), 0.f) - static_cast<float>(first);
    taps[i] = {static_cast<int32_t>(first * step), static_cast<int32_t>(second * step), 1 - fraction, fraction};
  }
}

// The row taps pick two source lines and the column taps two samples in each; every sample is
// weighted by the product of its row and column weight. The order of the four terms decides how
// the sum is rounded, so changing it can alter the last bits of the result.
void blendRow(const uint8_t *plane, const Taps row, const Taps *columns, uint8_t *dst, int64_t step, int count) {
  const uint8_t *const top = plane + row.first, *const bottom = plane + row.second;
  for (int x = 0; x < count; ++x) {
    const Taps column = columns[x];
    float sum = column.firstWeight * row.secondWeight * yra::load<float>(bottom + column.first);
    sum = std::fma(column.firstWeight * row.firstWeight, yra::load<float>(top + column.first), sum);
    sum = std::fma(column.secondWeight * row.firstWeight, yra::load<float>(top + column.second), sum);
    sum = std::fma(column.secondWeight * row.secondWeight, yra::load<float>(bottom + column.second), sum);
    yra::store(dst + x * step, sum);
  }
}

int interpolateBilinear(AlgUtilsACCUnit &unit, const MatrixWindow &src, const MatrixWindow &dst,
                        const InterpolateParam &param) {
  // The tables are made from the first planes and reused for the rest, which relies on all planes
  // of a tensor having the same sizes and steps.
  const Plane in = firstPlane(src), out = firstPlane(dst);
  Taps *rows, *columns;
  if (!yra::takeScratch(unit, yra::span(rows, out.rows), yra::span(columns, out.cols))) return -1;
  fillTaps(rows, in.rows, in.rowStep, out.rows, param);
  fillTaps(columns, in.cols, in.colStep, out.cols, param);
  forEachPlane(src, dst, [&](const Plane &from, const Plane &to) {
    for (int y = 0; y < to.rows; ++y) blendRow(from.data, rows[y], columns, to.row(y), to.colStep, to.cols);
  });
  return 0;
}

int interpolateNearest(AlgUtilsACCUnit &unit, const MatrixWindow &src, const MatrixWindow &dst,
                       const InterpolateParam &param) {
  const bool alignCorners = param.align_corners != 0;
  const Plane in = firstPlane(src), out = firstPlane(dst);
  int32_t *const offsets = unit.scratch<int32_t>(out.cols);
  if (!offsets) return -1;
  const float colRatio = axisRatio(in.cols, out.cols, alignCorners);
  const float rowRatio = axisRatio(in.rows, out.rows, alignCorners);
  // Byte offsets from the start of a source row, computed once since they are the same for every
  // row and plane.
  for (int x = 0; x < out.cols; ++x) offsets[x] = nearestIndex(x, colRatio, alignCorners, in.cols) * in.colStep;

  forEachPlane(src, dst, [&](const Plane &from, const Plane &to) {
    // No source row has index -1, so the first row of each plane is always gathered and the copy
    // below never reaches for a row before it.
    for (int y = 0, previous = -1; y < to.rows; ++y) {
      const int source = nearestIndex(y, rowRatio, alignCorners, from.rows);
      const uint8_t *const row = from.row(source);
      // Where samples are not adjacent, a row copy would also overwrite the bytes between them, so
      // they are stored one at a time. Loading them as integers moves the bits unchanged.
      if (to.colStep != sizeof(float)) {
        for (int x = 0; x < to.cols; ++x) yra::store(to.row(y) + x * to.colStep, yra::load<uint32_t>(row + offsets[x]));
      } else if (source == previous) {
        // When enlarging, neighbouring rows often share a source: at twice the height, rows 0 and
        // 1 both come from row 0, and the second is a plain copy of the first.
        memcpy(to.row(y), to.row(y - 1), to.cols * sizeof(float));
      } else {
        gatherRow<sizeof(float)>(row, offsets, to.row(y), to.cols);
      }
      previous = source;
    }
  });
  return 0;
}

}  // namespace

int AlgUtilsACCUnit::InterPolate(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                                 const zqyra_alg_utils_interpolate_param_tag *interpolate_param) {
  // The check is given the whole batch before any plane is written.
  ALG_CHECK_STATUS(checkInterpolated(src, num, dst, *interpolate_param));
  return yra::forEachPair(src, num, dst, [&](const MatrixWindow &from, const MatrixWindow &to) {
    return interpolate(*this, from, to, *interpolate_param, interpolateBilinear, interpolateNearest);
  });
}
