// The entry points that measure shapes: rectangles around them, and ellipses through them.
#include "algutils/src/algutils/common/geometry/ellipse_check.h"
#include "algutils/src/algutils/entries/entry.h"

// Takes either a plane of bytes or a list of integer points. The plane must have two dimensions,
// since the rectangle is measured in rows and columns; a list of 32SC2 may have any shape.
int ZQYRA_ALG_Utils_BoundingRect(void *handle, kepo_matrix_t src, zqyra_rect_tag *rect) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(rect != NULL);
  ALG_CHECK(KEPO_Matrix_Is_Valid(src));
  ALG_CHECK(KEPO_Matrix_Type(src) == KEPO_MATRIX_8UC1 || KEPO_Matrix_Type(src) == KEPO_MATRIX_32SC2);
  if (KEPO_Matrix_Type(src) == KEPO_MATRIX_8UC1) ALG_CHECK(KEPO_Matrix_Ndims(src) == 2);
  return algutils::run(handle, &AlgUtilsPlatform::BoundingRect, src, rect);
}

// Takes integer points alone, without the plane of bytes that ZQYRA_ALG_Utils_BoundingRect also
// accepts. The shape of the list is left open here.
int ZQYRA_ALG_Utils_MinAreaRect(void *handle, kepo_matrix_t src, zqyra_alg_utils_rotated_rect_tag *rrect) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(rrect != NULL);
  ALG_CHECK(KEPO_Matrix_Is_Valid(src));
  ALG_CHECK(KEPO_Matrix_Type(src) == KEPO_MATRIX_32SC2);
  return algutils::run(handle, &AlgUtilsPlatform::MinAreaRect, src, rrect);
}

// Fits ellipses to lists of float points. The matrix of points has three dimensions, and how it
// must agree with points_num and result is decided in checkEllipseMatrices.
int ZQYRA_ALG_Utils_FitEllipse(void *handle, kepo_matrix_t points_coord, kepo_matrix_t points_num, kepo_matrix_t result,
                               zqyra_alg_utils_fitellipse_param_tag *param) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(points_coord != NULL);
  ALG_CHECK(result != NULL);
  ALG_CHECK(param != NULL);
  ALG_CHECK_TEXT(KEPO_Matrix_Ndims(points_coord) == 3, "ndims == 3");
  ALG_CHECK(KEPO_Matrix_Type(points_coord) == KEPO_MATRIX_32F);
  // The dimensions and the type of points_coord are settled before this call. points_num is handed
  // over as it came, with no test for null above.
  ALG_CHECK_STATUS(algutils::checkEllipseMatrices(YRA_HERE, points_coord, points_num, result));
  return algutils::run(handle, &AlgUtilsPlatform::FitEllipse, points_coord, points_num, result, param);
}
