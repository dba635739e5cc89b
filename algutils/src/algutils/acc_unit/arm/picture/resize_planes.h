// The resize of 8-bit planes that images and matrices share. Bilinear weights have 12 bits, and only the result is
// rounded; it may differ by 1 from the portable unit's.
//
// The windows have the same planes and 1 to 3 channels, and the pixels of a row lie side by side. Each function takes
// the unit's scratch memory, and answers -1 without it.
#pragma once

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/resize/matrix_planes.h"

namespace yra::arm {

// The source coordinates of the destination's columns or rows. Those outside the plane take its edge; NaN is 0.
class Positions {
 public:
  Positions(const resize::PositionTable &table) : table_(&table) {}
  // Those of the pixels' centres.
  Positions(int srcSize, int dstSize) : scale_(static_cast<float>(srcSize) / static_cast<float>(dstSize)) {}

  float operator[](int i) const { return table_ ? (*table_)[i] : std::fma(scale_, i + 0.5f, -0.5f); }

 private:
  const resize::PositionTable *table_ = nullptr;
  float scale_ = 0;
};

int resize_bilinear_lut_arm(AlgUtilsACCUnit &unit, const MatrixWindow &src, const MatrixWindow &dst, Positions xs,
                            Positions ys);
int resize_nearest_lut_arm(AlgUtilsACCUnit &unit, const MatrixWindow &src, const MatrixWindow &dst, Positions xs,
                           Positions ys);

// Stretches the source over the destination. The mode is ZQYRA_ALG_UTILS_INTERP_MODE_BILINEAR or _NEAREST.
int resize_plane_arm(AlgUtilsACCUnit &unit, const MatrixWindow &src, const MatrixWindow &dst, int32_t mode);

}  // namespace yra::arm
