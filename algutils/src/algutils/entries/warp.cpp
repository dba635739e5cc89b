// Entry points of the affine and perspective warps.
#include "algutils/src/algutils/entries/entry.h"

namespace {

using MapCheck = int (*)(yra::Where where, const kepo_matrix_t *M, int32_t i, bool pointPairs);

// A plain affine map is a 2x3 matrix. With point pairs the matrix has three rows instead, as three
// pairs fix the six coefficients of an affine map. Either form may be float or double, with one
// channel.
int checkAffineMap(yra::Where where, const kepo_matrix_t *M, int32_t i, bool pointPairs) {
  if (pointPairs) {
    ALG_CHECK_IN(where, KEPO_Matrix_Rows(M[i]) == 3);
    ALG_CHECK_IN(where, KEPO_Matrix_Cols(M[i]) == 4);
  } else {
    ALG_CHECK_IN(where, KEPO_Matrix_Rows(M[i]) == 2);
    ALG_CHECK_IN(where, KEPO_Matrix_Cols(M[i]) == 3);
  }
  ALG_CHECK_IN(where, KEPO_Matrix_Type(M[i]) == KEPO_MATRIX_32FC1 || KEPO_Matrix_Type(M[i]) == KEPO_MATRIX_64FC1);
  return 0;
}

// Works like checkAffineMap with one pair more: a perspective map is 3x3 with eight free
// coefficients, which takes four point pairs to fix.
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

// Holds the rules both warps share and leaves only the shape of the map to checkMap. The order
// counts: pointers and num are tested before the arrays are read, and ctrl before its fields. The
// first broken rule ends the check, so the platform sees a batch only if all its entries passed.
int checkMatrixWarp(yra::Where where, MapCheck checkMap, void *handle, const kepo_matrix_t *src, int32_t num,
                    const kepo_matrix_t *M, kepo_matrix_t *dst, const zqyra_alg_utils_warp_param_tag *ctrl) {
  ALG_CHECK_IN(where, handle != NULL);
  ALG_CHECK_IN(where, src != NULL);
  ALG_CHECK_IN(where, M != NULL);
  ALG_CHECK_IN(where, dst != NULL);
  ALG_CHECK_IN(where, num > 0 && num <= 1024);
  ALG_CHECK_IN(where, ctrl != NULL);
  ALG_CHECK_IN(where, ctrl->borderType >= ZQYRA_ALG_UTILS_BORDER_CONSTANT &&
                          ctrl->borderType <= ZQYRA_ALG_UTILS_BORDER_REPLICATE);
  // Only the interpolation bits are compared, so other flags may be set beside them.
  ALG_CHECK_IN(where, (ctrl->flags & ZQYRA_ALG_UTILS_WARP_INTER_MASK) == ZQYRA_ALG_UTILS_INTERP_MODE_BILINEAR);
  const bool pointPairs = ctrl->flags & ZQYRA_ALG_UTILS_WARP_POINT_PAIRS;
  // Point pairs and a ready inverse map exclude each other, because the inverse flag describes a
  // given matrix and not a list of points.
  if (pointPairs) ALG_CHECK_IN(where, (ctrl->flags & ZQYRA_ALG_UTILS_WARP_INVERSE_MAP) == 0);
  for (size_t i = 0; i < std::size(ctrl->reserved); ++i) ALG_CHECK_IN(where, ctrl->reserved[i] == 0);
  for (int32_t i = 0; i < num; ++i) {
    // Validity comes first for each matrix, since the queries below read its properties.
    ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(src[i]));
    ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(M[i]));
    ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(dst[i]));
    ALG_CHECK_IN(where, KEPO_Matrix_Ndims(src[i]) == 2);
    ALG_CHECK_IN(where, KEPO_Matrix_Ndims(M[i]) == 2);
    ALG_CHECK_IN(where, KEPO_Matrix_Ndims(dst[i]) == 2);
    // Source and destination must share a type, but their sizes are not compared: a warp may write
    // a picture of another size.
    ALG_CHECK_IN(where, KEPO_Matrix_Type(src[i]) == KEPO_Matrix_Type(dst[i]));
    ALG_CHECK_STATUS(checkMap(where, M, i, pointPairs));
  }
  // Only whole matrices are warped. A source 100 wide whose active range starts at 0 and has
  // length 80 is refused. The test follows the loop because it reads sizes and ranges, which need
  // valid matrices.
  ALG_CHECK_IN(where, Matrix_Has_Active((kepo_matrix_t *)src, num) == false);
  ALG_CHECK_IN(where, Matrix_Has_Active((kepo_matrix_t *)dst, num) == false);
  return 0;
}

}  // namespace

int ZQYRA_ALG_Utils_WarpAffine(void *handle, const kepo_matrix_t *src, int32_t num, const kepo_matrix_t *M,
                               kepo_matrix_t *dst, zqyra_alg_utils_warp_param_tag *ctrl) {
  // The map check is the only difference from the perspective entry; nothing is dispatched until
  // it and the shared checks have passed.
  ALG_CHECK_STATUS(checkMatrixWarp((YRA_HERE), checkAffineMap, handle, src, num, M, dst, ctrl));
  return algutils::run(handle, &AlgUtilsPlatform::WarpAffine, src, num, M, dst, ctrl);
}

int ZQYRA_ALG_Utils_WarpPerspective(void *handle, const kepo_matrix_t *src, int32_t num, const kepo_matrix_t *M,
                                    kepo_matrix_t *dst, zqyra_alg_utils_warp_param_tag *ctrl) {
  ALG_CHECK_STATUS(checkMatrixWarp((YRA_HERE), checkPerspectiveMap, handle, src, num, M, dst, ctrl));
  return algutils::run(handle, &AlgUtilsPlatform::WarpPerspective, src, num, M, dst, ctrl);
}
