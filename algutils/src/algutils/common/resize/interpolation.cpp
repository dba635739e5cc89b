#include "algutils/src/algutils/common/resize/interpolation.h"

#include "algutils/include/alg_log.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/strided_copy.h"

namespace yra::resize {

namespace {

int nearestIndex(int i, float ratio, bool alignCorners, int srcSize) {
  const double position = static_cast<float>(i) * ratio;
  return std::min(saturate<int32_t>(alignCorners ? position + 0.5 : position), srcSize - 1);
}

int interpolateNearest(AlgUtilsACCUnit &unit, const MatrixWindow &src, const MatrixWindow &dst, bool alignCorners) {
  const Plane in = firstPlane(src), out = firstPlane(dst);
  int32_t *const offsets = unit.scratch<int32_t>(out.cols);
  if (!offsets) return -1;
  const float colRatio = axisRatio(in.cols, out.cols, alignCorners);
  const float rowRatio = axisRatio(in.rows, out.rows, alignCorners);
  for (int x = 0; x < out.cols; ++x) offsets[x] = nearestIndex(x, colRatio, alignCorners, in.cols) * in.colStep;

  forEachPlane(src, dst, [&](const Plane &from, const Plane &to) {
    for (int y = 0, previous = -1; y < to.rows; ++y) {
      const int source = nearestIndex(y, rowRatio, alignCorners, from.rows);
      const uint8_t *const row = from.row(source);
      if (to.colStep != sizeof(float)) {
        for (int x = 0; x < to.cols; ++x) store(to.row(y) + x * to.colStep, load<uint32_t>(row + offsets[x]));
      } else if (source == previous) {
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

int checkInterpolated(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *dst, const InterpolateParam &param) {
  const auto wanted = [&](kepo_matrix_t input, int dimension, int32_t given) {
    return param.scale > 0 ? saturate<int32_t>(KEPO_Matrix_Size(input, dimension) * param.scale) : given;
  };
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK(KEPO_Matrix_Ndims(src[i]) == 4 && KEPO_Matrix_Type(src[i]) == KEPO_MATRIX_32F);
    ALG_CHECK(haveSamePlanes(src[i], dst[i]));
    ALG_CHECK_TEXT(KEPO_Matrix_Size(dst[i], 2) == wanted(src[i], 2, param.out_h),
                   "KEPO_Matrix_Size(dst[i], 2) == out_h");
    ALG_CHECK_TEXT(KEPO_Matrix_Size(dst[i], 3) == wanted(src[i], 3, param.out_w),
                   "KEPO_Matrix_Size(dst[i], 3) == out_w");
  }
  return 0;
}

int interpolate(AlgUtilsACCUnit &unit, const MatrixWindow &src, const MatrixWindow &dst, const InterpolateParam &param,
                BilinearInterpolation bilinear) {
  if (src.sizes[2] == dst.sizes[2] && src.sizes[3] == dst.sizes[3]) {
    copy_strided_dims(src, dst);
    return 0;
  }
  switch (param.interp_method) {
    case ZQYRA_ALG_UTILS_INTERP_MODE_BILINEAR:
      return bilinear(unit, src, dst, param);
    case ZQYRA_ALG_UTILS_INTERP_MODE_NEAREST:
      return interpolateNearest(unit, src, dst, param.align_corners != 0);
    default:
      ALG_LOG_ERR("not suuport type:%d \n", param.interp_method);
      return -1;
  }
}

}  // namespace yra::resize
