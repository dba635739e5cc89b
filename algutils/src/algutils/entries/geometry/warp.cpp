// Entry points of the affine and perspective warps.
#include "algutils/src/algutils/entries/entry.h"

namespace {

using MapCheck = int (*)(yra::Where where, const kepo_matrix_t *M, int32_t i, bool pointPairs);

// Tests the shape and type of one affine map. Without point pairs it is the usual 2 x 3 matrix.
// With them it has one row for each of three pairs, of four numbers: x and y of both points. Three
// pairs give six equations, as many as an affine map has unknowns.
int checkAffineMap(yra::Where where, const kepo_matrix_t *M, int32_t i, bool pointPairs) {
  if (pointPairs) {
    ALG_CHECK_IN(where, KEPO_Matrix_Rows(M[i]) == 3);
    ALG_CHECK_IN(where, KEPO_Matrix_Cols(M[i]) == 4);
  } else {
    ALG_CHECK_IN(where, KEPO_Matrix_Rows(M[i]) == 2);
    ALG_CHECK_IN(where, KEPO_Matrix_Cols(M[i]) == 3);
  }
  // The whole type is compared, so a matrix of the right depth with several channels is refused.
  ALG_CHECK_IN(where, KEPO_Matrix_Type(M[i]) == KEPO_MATRIX_32FC1 || KEPO_Matrix_Type(M[i]) == KEPO_MATRIX_64FC1);
  return 0;
}

// The counterpart of checkAffineMap with the same signature. A perspective map is 3 x 3 and has
// eight unknowns up to scale, so it takes four point pairs, hence 4 x 4 for them.
int checkPerspectiveMap(yra::Where where, const kepo_matrix_t *M, int32_t i, bool pointPairs) {
  if (pointPairs) {
    ALG_CHECK_IN(where, KEPO_Matrix_Rows(M[i]) == 4);
    ALG_CHECK_IN(where, KEPO_Matrix_Cols(M[i]) == 4);
  } else {
    ALG_CHECK_IN(where, KEPO_Matrix_Rows(M[i]) == 3);
    ALG_CHECK_IN(where, KEPO_Matrix_Cols(M[i]) == 3);
  }
  ALG_CHECK_IN(where, (KEPO_Matrix_Type(M[i]) == KEPO_MATRIX_32FC1) || (KEPO_Matrix_Type(M[i]) == KEPO_MATRIX_64FC1));
  return 0;
}

// The part that the matrix and the image entry points share; src and dst are void pointers so that
// lists of either kind fit. It reads no element, and must run first because the later checks look
// into ctrl and the lists.
int checkLists(yra::Where where, void *handle, const void *src, int32_t num, const kepo_matrix_t *M, const void *dst,
               const zqyra_alg_utils_warp_param_tag *ctrl) {
  ALG_CHECK_IN(where, handle != NULL);
  ALG_CHECK_IN(where, src != NULL);
  ALG_CHECK_IN(where, M != NULL);
  ALG_CHECK_IN(where, dst != NULL);
  ALG_CHECK_IN(where, num > 0 && num <= 1024);
  ALG_CHECK_IN(where, ctrl != NULL);
  return 0;
}

// Reads ctrl without a test, so checkLists must have passed.
bool hasPointPairs(const zqyra_alg_utils_warp_param_tag *ctrl) {
  return ctrl->flags & ZQYRA_ALG_UTILS_WARP_POINT_PAIRS;
}

int checkFlagsAndReserved(yra::Where where, const zqyra_alg_utils_warp_param_tag *ctrl) {
  // Point pairs are no matrix that could be given inverted, so the two flags exclude each other.
  if (hasPointPairs(ctrl)) ALG_CHECK_IN(where, (ctrl->flags & ZQYRA_ALG_UTILS_WARP_INVERSE_MAP) == 0);
  // A caller has to zero the reserved words; one that is not 0 refuses the call.
  for (size_t i = 0; i < std::size(ctrl->reserved); ++i) ALG_CHECK_IN(where, ctrl->reserved[i] == 0);
  return 0;
}

// Does the checks for both entry points that warp matrices. They differ in the shape of the map
// alone, which checkMap tests; where carries the entry point's own place through to the failures.
int checkMatrixWarp(yra::Where where, MapCheck checkMap, void *handle, const kepo_matrix_t *src, int32_t num,
                    const kepo_matrix_t *M, kepo_matrix_t *dst, const zqyra_alg_utils_warp_param_tag *ctrl) {
  ALG_CHECK_STATUS(checkLists(where, handle, src, num, M, dst, ctrl));
  ALG_CHECK_IN(where, ctrl->borderType >= ZQYRA_ALG_UTILS_BORDER_CONSTANT &&
                          ctrl->borderType <= ZQYRA_ALG_UTILS_BORDER_REPLICATE);
  // The mask cuts the interpolation out of the flags, so the other bits do not disturb the
  // comparison. Matrices are warped bilinearly only.
  ALG_CHECK_IN(where, (ctrl->flags & ZQYRA_ALG_UTILS_WARP_INTER_MASK) == ZQYRA_ALG_UTILS_INTERP_MODE_BILINEAR);
  ALG_CHECK_STATUS(checkFlagsAndReserved(where, ctrl));
  for (int32_t i = 0; i < num; ++i) {
    ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(src[i]));
    ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(M[i]));
    ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(dst[i]));
    ALG_CHECK_IN(where, KEPO_Matrix_Ndims(src[i]) == 2);
    ALG_CHECK_IN(where, KEPO_Matrix_Ndims(M[i]) == 2);
    ALG_CHECK_IN(where, KEPO_Matrix_Ndims(dst[i]) == 2);
    // Depth and channels must agree. The sizes are not compared, because the map decides which
    // part of the source fills the destination.
    ALG_CHECK_IN(where, KEPO_Matrix_Type(src[i]) == KEPO_Matrix_Type(dst[i]));
    // The map's rows and columns are read here, which needs the two dimensions established just
    // above.
    ALG_CHECK_STATUS(checkMap(where, M, i, hasPointPairs(ctrl)));
  }
  // Partial active ranges are not accepted for matrices that are warped. The test takes the whole
  // list at once, so it waits until the loop has found each matrix valid.
  ALG_CHECK_IN(where, Matrix_Has_Active((kepo_matrix_t *)src, num) == false);
  ALG_CHECK_IN(where, Matrix_Has_Active((kepo_matrix_t *)dst, num) == false);
  return 0;
}

}  // namespace

// Accepts maps of 2 x 3, or of 3 x 4 as point pairs. The test of the map is the one thing here
// that differs from the perspective entry point before the kernel is chosen.
int ZQYRA_ALG_Utils_WarpAffine(void *handle, const kepo_matrix_t *src, int32_t num, const kepo_matrix_t *M,
                               kepo_matrix_t *dst, zqyra_alg_utils_warp_param_tag *ctrl) {
  ALG_CHECK_STATUS(checkMatrixWarp((YRA_HERE), checkAffineMap, handle, src, num, M, dst, ctrl));
  return algutils::run(handle, &AlgUtilsPlatform::WarpAffine, src, num, M, dst, ctrl);
}

// Accepts maps of 3 x 3, or of 4 x 4 as point pairs, and otherwise asks the same as
// ZQYRA_ALG_Utils_WarpAffine.
int ZQYRA_ALG_Utils_WarpPerspective(void *handle, const kepo_matrix_t *src, int32_t num, const kepo_matrix_t *M,
                                    kepo_matrix_t *dst, zqyra_alg_utils_warp_param_tag *ctrl) {
  ALG_CHECK_STATUS(checkMatrixWarp((YRA_HERE), checkPerspectiveMap, handle, src, num, M, dst, ctrl));
  return algutils::run(handle, &AlgUtilsPlatform::WarpPerspective, src, num, M, dst, ctrl);
}

// The form for images. It repeats the checks on border and flags instead of using checkMatrixWarp,
// since its elements are images and it allows one more interpolation.
int ZQYRA_ALG_Utils_WarpPerspectiveImage(void *handle, const kepo_image_t *src, int32_t num, const kepo_matrix_t *M,
                                         kepo_image_t *dst, zqyra_alg_utils_warp_param_tag *ctrl) {
  ALG_CHECK_STATUS(checkLists((YRA_HERE), handle, src, num, M, dst, ctrl));
  ALG_CHECK((ctrl->borderType >= ZQYRA_ALG_UTILS_BORDER_CONSTANT) &&
            (ctrl->borderType <= ZQYRA_ALG_UTILS_BORDER_REPLICATE));
  // Images may be sampled by floor as well as bilinearly; for matrices the first is refused.
  ALG_CHECK(((ctrl->flags & ZQYRA_ALG_UTILS_WARP_INTER_MASK) == ZQYRA_ALG_UTILS_INTERP_MODE_BILINEAR) ||
            ((ctrl->flags & ZQYRA_ALG_UTILS_WARP_INTER_MASK) == ZQYRA_ALG_UTILS_INTERP_MODE_FLOOR));
  ALG_CHECK_STATUS(checkFlagsAndReserved((YRA_HERE), ctrl));
  for (int32_t i = 0; i < num; ++i) {
    ALG_CHECK(KEPO_Image_Is_Valid(src[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(M[i]));
    ALG_CHECK(KEPO_Image_Is_Valid(dst[i]));
    ALG_CHECK(KEPO_Matrix_Ndims(M[i]) == 2);
    // Type and colour space have to agree within a pair, while the sizes may differ and other
    // pairs may have other formats.
    ALG_CHECK(KEPO_Image_Type(src[i]) == KEPO_Image_Type(dst[i]));
    const int src_cs = KEPO_Image_ColorSpace(src[i]), dst_cs = KEPO_Image_ColorSpace(dst[i]);
    ALG_CHECK(src_cs == dst_cs);
    // Planar YUV420 has Y, U and V in three matrices, the semi-planar forms have Y and interleaved
    // chroma in two. Other colour spaces pass with any number.
    if (src_cs == KEPO_YRA_COLORSPACE_YUV420) {
      ALG_CHECK(KEPO_Image_MatrixNumber(src[i]) == 3);
    } else if (src_cs == KEPO_YRA_COLORSPACE_YUV420SP || src_cs == KEPO_YRA_COLORSPACE_YUV420SP_VU) {
      ALG_CHECK(KEPO_Image_MatrixNumber(src[i]) == 2);
    }
    ALG_CHECK_STATUS(checkPerspectiveMap((YRA_HERE), M, i, hasPointPairs(ctrl)));
  }
  return algutils::run(handle, &AlgUtilsPlatform::WarpPerspectiveImage, src, num, M, dst, ctrl);
}
