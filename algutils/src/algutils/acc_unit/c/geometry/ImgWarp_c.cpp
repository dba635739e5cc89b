// Affine and perspective warps, with positions in 32nds of a pixel.
#include "algutils/include/alg_log.h"
#include "algutils/include/colorspace.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/batch.h"
#include "algutils/src/algutils/common/warp/warp.h"

namespace {

using namespace yra::warp;

// Answers 0 or, after logging, -2. The index only serves the message; checkImage passes 0 for it.
int checkType(yra::Where where, uint32_t type, uint32_t index) {
  if (isServed(type)) return 0;
  ALG_LOG_ERR_AT(where, "support datatype 8UC1,8UC2,8UC3,8UC4,32FC1,32FC3, current index[%d] datatype is %d\n", index,
                 type);
  return -2;
}

// Looks at the whole batch before the first warp, so an unsupported type in the last matrix is
// found before any output is written.
int checkTypes(yra::Where where, const kepo_matrix_t *src, uint32_t num) {
  for (uint32_t i = 0; i < num; ++i) ALG_CHECK_STATUS(checkType(where, KEPO_Matrix_Type(src[i]), i));
  return 0;
}

// Answers -1 for a colour space, flag or matrix type that is not supported, and -2 for an element
// type. Unlike the matrix warps, which check all types first, each image is checked just before
// its own warp.
int checkImage(yra::Where where, kepo_image_t image, kepo_matrix_t M, uint32_t flags) {
  const int colorSpace = KEPO_Image_ColorSpace(image);
  const uint32_t mapType = KEPO_Matrix_Type(M);
  if (!isServedColorSpace(colorSpace)) {
    ALG_LOG_ERR_AT(where, "c warpPerspectiveImage not support colorspace: %d\n", colorSpace);
    return -1;
  }
  // Refused only in combination: point pairs pass for other colour spaces, and these colour spaces
  // pass without the flag.
  if (yra::isKepoYuv420(colorSpace) && (flags & ZQYRA_ALG_UTILS_WARP_POINT_PAIRS)) {
    ALG_LOG_ERR_AT(where, "c warpPerspectiveImage colorspace yuv not support flags = %d\n", flags);
    return -1;
  }
  if (mapType != KEPO_MATRIX_32F && mapType != KEPO_MATRIX_64F) {
    ALG_LOG_ERR_AT(where, "c warpPerspectiveImage not support datatype:%d\n", mapType);
    return -1;
  }
  // The base type drops the channel count, so 8UC3 is checked as 8UC1.
  const uint32_t base = KEPO_MATRIX_TYPE_BASE(KEPO_Image_Type(image));
  if (checkType(where, base, 0) != 0) {
    ALG_LOG_ERR_AT(where, "c WarpPerspective for 0 channel component failed\n");
    return -2;
  }
  // These two layouts keep U and V interleaved in one plane, which is warped as a matrix of two
  // channels. A base type may be served with one channel and not with two, hence the second check:
  // 8UC1 leads to 8UC2.
  const bool pairsChroma = colorSpace == KEPO_YRA_COLORSPACE_YUV420SP || colorSpace == KEPO_YRA_COLORSPACE_YUV420SP_VU;
  if (pairsChroma && checkType(where, KEPO_MATRIX_MAKETYPE(base, 2), 0) != 0) {
    ALG_LOG_ERR_AT(where, "c WarpPerspective for uv component failed\n");
    return -2;
  }
  return 0;
}

}  // namespace

// Shares warpMatrices with WarpPerspective; the kind tells it how to read M, and remap does the
// sampling.
int AlgUtilsACCUnit::WarpAffine(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *M, kepo_matrix_t *dst,
                                zqyra_alg_utils_warp_param_tag *ctrl) {
  ALG_CHECK_STATUS(checkTypes((YRA_HERE), src, num));
  return warpMatrices(src, num, M, dst, *ctrl, Kind::affine, remap);
}

int AlgUtilsACCUnit::WarpPerspective(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *M, kepo_matrix_t *dst,
                                     zqyra_alg_utils_warp_param_tag *ctrl) {
  ALG_CHECK_STATUS(checkTypes((YRA_HERE), src, num));
  return warpMatrices(src, num, M, dst, *ctrl, Kind::perspective, remap);
}

int AlgUtilsACCUnit::WarpPerspectiveImage(const kepo_image_t *src, uint32_t num, const kepo_matrix_t *M,
                                          kepo_image_t *dst, zqyra_alg_utils_warp_param_tag *ctrl) {
  ALG_LOG_INFO("[AlgUtilsACCUnit_C]\n");
  return yra::forEachInBatch({src}, num, dst, [&, where = YRA_HERE](uint32_t i) {
    // The matrix at the same index belongs to the image, so M needs num entries.
    const int status = checkImage(where, src[i], M[i], ctrl->flags);
    return status != 0 ? status : warpImage(src[i], M[i], dst[i], *ctrl, remap);
  });
}
