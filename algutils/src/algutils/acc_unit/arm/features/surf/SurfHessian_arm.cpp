// A box filter is a difference down the integral image followed by one across it. The first is taken once for a whole
// row, which leaves each sample 10 entries to read in place of 32.
#include "algutils/src/algutils/acc_unit/arm/features/surf/Surf_arm.h"
#include "algutils/src/algutils/common/features/haar.h"

namespace algutils {
namespace {

// The lines that bound the boxes of a filter, and the weights of a pixel.
struct Filter {
  explicit Filter(int size) {
    const auto line = [size](int base) { return yra::features::scaleLine(base, kHessianBase, size); };
    for (int i = 0; i < 4; ++i) lobes[i] = line(3 * i);
    band = {line(2), line(7)};
    quadrants = {line(1), line(4), line(5), line(8)};
    secondWeight = 1 / static_cast<float>(int64_t{lobes[1] - lobes[0]} * (band[1] - band[0]));
    mixedWeight = 1 / static_cast<float>(int64_t{quadrants[1] - quadrants[0]} * (quadrants[1] - quadrants[0]));
  }

  std::array<int, 4> lobes;      // along a second derivative: three boxes with the weights 1, -2, 1
  std::array<int, 2> band;       // across it
  std::array<int, 4> quadrants;  // of the mixed derivative, either way
  float secondWeight, mixedWeight;
};

// Each takes the entries of an integral on its lines, as at(line). The sums wrap around.
template <class At>
uint32_t overLobes(const Filter &f, const At &at) {
  return at(f.lobes[3]) - at(f.lobes[0]) - 3 * (at(f.lobes[2]) - at(f.lobes[1]));
}
template <class At>
uint32_t overBand(const Filter &f, const At &at) {
  return at(f.band[1]) - at(f.band[0]);
}
template <class At>
uint32_t overQuadrants(const Filter &f, const At &at) {
  return at(f.quadrants[1]) - at(f.quadrants[0]) - (at(f.quadrants[3]) - at(f.quadrants[2]));
}

// For each derivative, a row of differences down the integral image.
struct Differences {
  uint32_t *xx, *yy, *xy;
};

void differDown(const Filter f, const uint32_t *top, int64_t cols, const Differences rows) {
#pragma GCC ivdep
  for (int64_t x = 0; x < cols; ++x) {
    const auto at = [=](int line) { return top[line * cols + x]; };
    rows.xx[x] = overBand(f, at);
    rows.yy[x] = overLobes(f, at);
    rows.xy[x] = overQuadrants(f, at);
  }
}

// Of the determinant's two products one is fused with the subtraction: that of the mixed derivative, or the other.
template <bool kFusesMixed, class Step>
void differAcross(const Filter f, const Differences rows, Step step, int64_t begin, int64_t end, float *det,
                  float *trace) {
#pragma GCC ivdep
  for (int64_t j = begin; j < end; ++j) {
    const auto in = [=](const uint32_t *row) { return [=](int line) { return row[j * step + line]; }; };
    const float dxx = static_cast<float>(static_cast<int32_t>(overLobes(f, in(rows.xx)))) * f.secondWeight;
    const float dyy = static_cast<float>(static_cast<int32_t>(overBand(f, in(rows.yy)))) * f.secondWeight;
    const float dxy = static_cast<float>(static_cast<int32_t>(overQuadrants(f, in(rows.xy)))) * f.mixedWeight;
    det[j] =
        kFusesMixed ? std::fma(-dxy, dxy * kMixedWeight, dxx * dyy) : std::fma(dxx, dyy, -(dxy * kMixedWeight * dxy));
    trace[j] = dxx + dyy;
  }
}

template <int kStep>
using Fixed = std::integral_constant<int, kStep>;

// Samples that are not neighbours are rounded in one way in whole groups of four, and in the other behind them.
void finishRow(const Filter &f, const Differences &rows, int step, int count, float *det, float *trace) {
  if (step == 1) return differAcross<false>(f, rows, Fixed<1>(), 0, count, det, trace);
  const int grouped = count / 4 * 4;
  if (step == 2) {
    differAcross<true>(f, rows, Fixed<2>(), 0, grouped, det, trace);
  } else {
    differAcross<true>(f, rows, step, 0, grouped, det, trace);
  }
  differAcross<false>(f, rows, step, grouped, count, det, trace);
}

}  // namespace

void SURFBuildInvoker_ARM::buildHessianLayer(int size, int sampleStep, const Mat &det, const Mat &trace) const {
  const Mat &sum = stack_.sum;
  const Grid grid = gridOf(size, sampleStep);
  const Filter filter(size);
  const Differences rows{stack_.workRows, stack_.workRows + sum.cols, stack_.workRows + 2 * sum.cols};
  for (int i = 0; i < grid.rows; ++i) {
    differDown(filter, sum.row<uint32_t>(i * sampleStep), sum.cols, rows);
    finishRow(filter, rows, sampleStep, grid.cols, det.row<float>(i + grid.margin) + grid.margin,
              trace.row<float>(i + grid.margin) + grid.margin);
  }
}

}  // namespace algutils
