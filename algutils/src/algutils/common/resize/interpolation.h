// What the InterPolate kernels of all units share: the test of a pair, the coordinates, and the cases in which their
// results are the same.
#pragma once

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/resize/matrix_planes.h"

namespace yra::resize {

using InterpolateParam = zqyra_alg_utils_interpolate_param_tag;

// 0 when all pairs are N x C x H x W of 32F and the destinations have the size that the record asks for; else -2.
int checkInterpolated(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *dst, const InterpolateParam &param);

// The source samples that one destination sample stands for, along one axis.
inline float axisRatio(int srcSize, int dstSize, bool alignCorners) {
  if (dstSize < 2) return 0;
  return static_cast<float>(srcSize - alignCorners) / static_cast<float>(dstSize - alignCorners);
}

// The source coordinate of destination index i, before it is limited to the plane.
inline double sourceCoordinate(int i, float ratio, const InterpolateParam &param) {
  if (param.align_corners || param.align_mode) return static_cast<float>(i) * ratio;
  return std::fma(static_cast<double>(ratio), i + 0.5, -0.5);
}

// The source index of destination index i, by nearest neighbour.
inline int nearestIndex(int i, float ratio, bool alignCorners, int srcSize) {
  const double position = static_cast<float>(i) * ratio;
  return std::min(saturate<int32_t>(alignCorners ? position + 0.5 : position), srcSize - 1);
}

using Interpolation = int (*)(AlgUtilsACCUnit &unit, const MatrixWindow &src, const MatrixWindow &dst,
                              const InterpolateParam &param);

// One tested pair: copied when the sizes are equal, else resized with the function for its method. -1
// for another method, or without memory.
int interpolate(AlgUtilsACCUnit &unit, const MatrixWindow &src, const MatrixWindow &dst, const InterpolateParam &param,
                Interpolation bilinear, Interpolation nearest);

}  // namespace yra::resize
