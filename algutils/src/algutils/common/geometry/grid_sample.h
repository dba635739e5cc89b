// The walk of bilinear grid sampling with aligned corners, from N x C x H x W at the positions of N x Ho x Wo x 2 to
// N x C x Ho x Wo. A unit brings the blend of the channels of one output pixel.
#pragma once

#include "algutils/include/alg_log.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/numbers.h"
#include "algutils/src/algutils/common/batch.h"
#include "algutils/src/algutils/common/float4.h"

namespace yra::grid {

using float4::Float4;
using Int4 = int32_t __attribute__((vector_size(16)));

constexpr int32_t kChannelsLast[] = {0, 2, 3, 1};

enum Corner { kTopLeft, kTopRight, kBottomLeft, kBottomRight };
constexpr Corner kAdded[] = {kTopLeft, kTopRight, kBottomRight};  // to the bottom left one, in this order

// The four pixels around a position: channel 0 of each, and its weight.
struct Corners {
  const uint8_t *pixel[4];
  float weight[4];

  // Of the channel that lies so many bytes behind the first.
  float value(Corner corner, int64_t offset) const { return load<float>(pixel[corner] + offset); }
  float blend(int64_t offset) const {
    float sum = value(kBottomLeft, offset) * weight[kBottomLeft];
    for (const Corner k : kAdded) sum = std::fma(value(k, offset), weight[k], sum);
    return sum;
  }
  Float4 fourValues(Corner corner, int64_t offset) const {
    return float4::loadFloat4(reinterpret_cast<const float *>(pixel[corner] + offset));
  }
};

// The destination tells how many images are sampled. Answers 0, or -2 in the caller's name.
inline int checkBatchSizes(Where where, kepo_matrix_t src, kepo_matrix_t dst, kepo_matrix_t grid) {
  ALG_CHECK_AT(where, KEPO_Matrix_Size(src, 0) >= KEPO_Matrix_Size(dst, 0), "src_size[0] >= dst_size[0]");
  ALG_CHECK_AT(where, KEPO_Matrix_Size(grid, 0) >= KEPO_Matrix_Size(dst, 0), "grid_size[0] >= dst_size[0]");
  return 0;
}

// Four positions along one axis. Behind the last pixel stands that one again, without weight.
struct Axis {
  Axis(Float4 normalised, int size) {
    const Float4 place = (normalised + 1) * 0.5f * static_cast<float>(size - 1);
    inside = (place >= 0) & (place < static_cast<float>(size));
    const Float4 position = inside ? place : Float4{};
    low = __builtin_convertvector(position, Int4);
    const Float4 whole = __builtin_convertvector(low, Float4);
    const Int4 hasNext = low < size - 1;  // -1 or 0
    high = low - hasNext;
    lowWeight = whole + 1 - position;
    highWeight = hasNext ? position - whole : Float4{};
  }

  Int4 inside, low, high;
  Float4 lowWeight, highWeight;
};

// One row of the destination. A position outside the source, or one that is no number, gives zeros.
template <class Blend>
void sampleRow(const MatrixWindow &src, const uint8_t *image, const MatrixWindow &grid, const uint8_t *positions,
               const MatrixWindow &dst, uint8_t *out, const Blend &blend) {
  const int64_t rowStep = src.steps[2], colStep = src.steps[3], cols = dst.sizes[3], outStep = dst.steps[3];
  for (int64_t first = 0; first < cols; first += 4) {
    Float4 gx, gy;
    for (int k = 0; k < 4; ++k) {
      const uint8_t *const pair = positions + std::min(first + k, cols - 1) * grid.steps[2];
      gx[k] = load<float>(pair);
      gy[k] = load<float>(pair + grid.steps[3]);
    }
    const Axis x(gx, src.sizes[3]), y(gy, src.sizes[2]);
    const Int4 inside = x.inside & y.inside;
    const Float4 weights[4] = {x.lowWeight * y.lowWeight, x.highWeight * y.lowWeight, x.lowWeight * y.highWeight,
                               x.highWeight * y.highWeight};
    for (int k = 0; k < std::min<int64_t>(4, cols - first); ++k, out += outStep) {
      if (!inside[k]) {
        for (int c = 0; c < dst.sizes[1]; ++c) store(out + c * dst.steps[1], 0.0f);
        continue;
      }
      const uint8_t *const top = image + y.low[k] * rowStep, *const bottom = image + y.high[k] * rowStep;
      const int64_t left = x.low[k] * colStep, right = x.high[k] * colStep;
      blend(Corners{{top + left, top + right, bottom + left, bottom + right},
                    {weights[0][k], weights[1][k], weights[2][k], weights[3][k]}},
            out);
    }
  }
}

// Blend is made from the windows of a source and its destination, and called with (Corners, address of channel 0).
template <class Blend>
int sampleGrids(Where where, const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *dst,
                const kepo_matrix_t *grids) {
  for (uint32_t i = 0; i < num; ++i) ALG_CHECK_STATUS(checkBatchSizes(where, src[i], dst[i], grids[i]));
  return forEachPair(src, num, dst, [&](const MatrixWindow &from, const MatrixWindow &to, uint32_t i) {
    const MatrixWindow grid = openMatrix(grids[i], Access::read, Extent::whole);
    if (!grid.data) return -1;
    const Blend blend(from, to);
    for (int n = 0; n < to.sizes[0]; ++n) {
      for (int row = 0; row < to.sizes[2]; ++row) {
        sampleRow(from, from.data + n * from.steps[0], grid, grid.data + n * grid.steps[0] + row * grid.steps[1], to,
                  to.data + n * to.steps[0] + row * to.steps[2], blend);
      }
    }
    return 0;
  });
}

}  // namespace yra::grid
