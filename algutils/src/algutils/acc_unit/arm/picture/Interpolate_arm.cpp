// The planes of float tensors, resized. Bilinear results differ from the portable kernel's in the last bits.
#include "algutils/include/alg_log.h"
#include "algutils/src/algutils/acc_unit/arm/blocks.h"
#include "algutils/src/algutils/acc_unit/arm/picture/nearest_planes.h"
#include "algutils/src/algutils/common/batch.h"
#include "algutils/src/algutils/common/float4.h"
#include "algutils/src/algutils/common/resize/interpolation.h"

namespace {

using namespace yra::arm;
using namespace yra::float4;
using namespace yra::resize;
using yra::load;
using yra::MatrixWindow;
using yra::shuffle;

// The most bytes of a row that blendPlane prefetches; 320 bytes are 80 floats.
constexpr int64_t kPrefetched = 320;

// For each destination index the first of two neighbouring source samples, as a byte offset, and its weight.
struct Taps {
  // The weight belongs to the first sample, and the second gets 1 - weight. Position 2.25 gives
  // sample 2 with weight 0.75.
  uint32_t *offsets;
  float *weights;
};

void fillTaps(Taps taps, int srcSize, int64_t step, int dstSize, const InterpolateParam &param) {
  const float ratio = axisRatio(srcSize, dstSize, param.align_corners != 0);
  for (int i = 0; i < dstSize; ++i) {
    // Positions before the first or behind the last sample are moved onto it, which repeats the
    // edge.
    const float position = std::clamp<float>(sourceCoordinate(i, ratio, param), 0, srcSize - 1);
    // The first sample is at most the last but one, so that a second always follows it. With 4
    // samples, position 3 gives sample 2 with weight 0, and the result is sample 3 alone. A single
    // sample gives 0, and blendPlane sees to its missing neighbour.
    const int first = std::min(yra::saturate<int32_t>(position), std::max(srcSize - 2, 0));
    taps.offsets[i] = first * step;
    taps.weights[i] = 1 - (position - static_cast<float>(first));
  }
}

// The left and right neighbours of two columns.
Float4 loadPairs(const uint8_t *row, uint32_t first, uint32_t second) {
  using Pairs = double __attribute__((vector_size(16)));
  // A sample and its right neighbour are eight bytes, moved as one double without changing a bit.
  // The lanes come out as left, right, left, right.
  return yra::bitCast<Float4>(Pairs{load<double>(row + first), load<double>(row + second)});
}

// Whole blocks of four columns fuse the second product of each sum, the remaining columns the first.
void blendRow(const uint8_t *top, const uint8_t *bottom, float wy, const Taps columns, uint8_t *dst, int64_t count) {
  const float wb = 1 - wy;
  const auto down = [=](uint32_t first, uint32_t second) {
    // Blends vertically first: wy weighs the upper row and wb the lower one, for both neighbours
    // of two columns at once.
    return fma4(loadPairs(bottom, first, second), splat(wb), loadPairs(top, first, second) * wy);
  };
  int64_t x = 0;
  for (; x + 4 <= count; x += 4) {
    const uint32_t *const at = columns.offsets + x;
    const Float4 low = down(at[0], at[1]), high = down(at[2], at[3]), wx = loadFloat4(columns.weights + x);
    // low holds L0 R0 L1 R1 and high L2 R2 L3 R3, so the even lanes are the four left neighbours
    // and the odd lanes the right ones.
    const Float4 left = shuffle<0, 2, 4, 6>(low, high);
    const Float4 right = shuffle<1, 3, 5, 7>(low, high);
    storeFloat4(reinterpret_cast<float *>(dst) + x, fma4(right, 1 - wx, left * wx));
  }
  for (; x < count; ++x) {
    const auto column = [=](uint32_t at) { return std::fma(wy, load<float>(top + at), wb * load<float>(bottom + at)); };
    const float wx = columns.weights[x], left = column(columns.offsets[x]);
    // Column offsets are in bytes, so the right neighbour is sizeof(float) further on.
    yra::store(dst + x * sizeof(float), std::fma(wx, left, (1 - wx) * column(columns.offsets[x] + sizeof(float))));
  }
}

// The only row or column of a source is its own neighbour.
void blendPlane(const Plane &from, const Plane &to, Taps rows, Taps columns) {
  const int64_t ahead = std::min<int64_t>(from.cols * sizeof(float), kPrefetched);
  for (int y = 0; y < to.rows; ++y) {
    // With two rows or more, fillTaps has kept the offset at the last row but one or above, so the
    // row below exists.
    const uint8_t *top = from.data + rows.offsets[y], *bottom = from.rows > 1 ? top + from.rowStep : top;
    prefetchRow(top, ahead);
    prefetchRow(bottom, ahead);
    float doubled[4];
    // loadPairs reads two floats, which would run past a row of one column. The sample is doubled
    // in a small buffer instead; all column offsets are 0 for such a source, so nothing beyond the
    // pair is read.
    if (from.cols == 1) {
      doubled[0] = doubled[1] = load<float>(top);
      doubled[2] = doubled[3] = load<float>(bottom);
      top = reinterpret_cast<const uint8_t *>(doubled);
      bottom = reinterpret_cast<const uint8_t *>(doubled + 2);
    }
    blendRow(top, bottom, rows.weights[y], columns, to.row(y), to.cols);
  }
}

int interpolateBilinear(AlgUtilsACCUnit &unit, const MatrixWindow &src, const MatrixWindow &dst,
                        const InterpolateParam &param) {
  // The first plane stands for all of them in size and row step, so the taps are worked out once
  // and shared by every plane.
  const Plane in = firstPlane(src), out = firstPlane(dst);
  Taps rows, columns;
  // The four tables come from the unit's scratch memory. If it cannot be had, the call fails
  // before anything is written.
  if (!yra::takeScratch(unit, yra::span(rows.offsets, out.rows), yra::span(rows.weights, out.rows),
                        yra::span(columns.offsets, out.cols), yra::span(columns.weights, out.cols))) {
    return -1;
  }
  fillTaps(rows, in.rows, in.rowStep, out.rows, param);
  fillTaps(columns, in.cols, sizeof(float), out.cols, param);
  forEachPlane(src, dst, [&](const Plane &from, const Plane &to) { blendPlane(from, to, rows, columns); });
  return 0;
}

int interpolateNearest(AlgUtilsACCUnit &unit, const MatrixWindow &src, const MatrixWindow &dst,
                       const InterpolateParam &param) {
  // Makes the function that maps a destination index to a source index along one dimension. Its
  // ratio is worked out once, and the inner function holds copies, so it does not depend on the
  // locals of this call.
  const auto along = [&, alignCorners = param.align_corners != 0](int dimension) {
    const int size = src.sizes[dimension];
    const float ratio = axisRatio(size, dst.sizes[dimension], alignCorners);
    return [=](int i) { return nearestIndex(i, ratio, alignCorners, size); };
  };
  // Nearest samples are moved unchanged, so the size of an element is all that matters here.
  // Dimension 3 runs along the columns and 2 along the rows.
  return pickPlanes<sizeof(float)>(unit, src, dst, along(3), along(2));
}

}  // namespace

// A pair with gaps between its columns goes to the portable kernel.
int AlgUtilsACCUnit_ARM::InterPolate(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                                     const zqyra_alg_utils_interpolate_param_tag *interpolate_param) {
  ALG_CHECK_STATUS(checkInterpolated(src, num, dst, *interpolate_param));
  return yra::forEachPair(src, num, dst, [&](const MatrixWindow &from, const MatrixWindow &to, uint32_t i) {
    // The column taps and the pair loads take neighbours to be exactly four bytes apart, in the
    // source and in the destination.
    if (from.steps[3] != sizeof(float) || to.steps[3] != sizeof(float)) {
      // A negative status becomes -1 and any other 0, so a positive one does not count as a
      // failure.
      return AlgUtilsACCUnit::InterPolate(src + i, 1, dst + i, interpolate_param) < 0 ? -1 : 0;
    }
    return interpolate(*this, from, to, *interpolate_param, interpolateBilinear, interpolateNearest);
  });
}
