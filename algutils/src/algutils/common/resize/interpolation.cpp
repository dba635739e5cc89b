#include "algutils/src/algutils/common/resize/interpolation.h"

#include "algutils/include/alg_log.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/tensor/strided_copy.h"

namespace yra::resize {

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
                Interpolation bilinear, Interpolation nearest) {
  if (src.sizes[2] == dst.sizes[2] && src.sizes[3] == dst.sizes[3]) {
    copy_strided_dims(src, dst);
    return 0;
  }
  switch (param.interp_method) {
    case ZQYRA_ALG_UTILS_INTERP_MODE_BILINEAR:
      return bilinear(unit, src, dst, param);
    case ZQYRA_ALG_UTILS_INTERP_MODE_NEAREST:
      return nearest(unit, src, dst, param);
    default:
      ALG_LOG_ERR("not suuport type:%d \n", param.interp_method);
      return -1;
  }
}

}  // namespace yra::resize
