// The entry point that finds the borders of regions.
#include "algutils/include/kepo_buffer.h"
#include "algutils/src/algutils/entries/entry.h"

int ZQYRA_ALG_Utils_FindContours(void *handle, kepo_matrix_t src, kepo_buffer_t buf,
                                 zqyra_alg_utils_find_contours_param_tag *param,
                                 zqyra_alg_utils_find_contours_result_tag *result) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(buf != NULL);
  ALG_CHECK(param != NULL);
  ALG_CHECK(result != NULL);
  ALG_CHECK_RESERVED(param);
  // The two ranges end differently: the mode must stay below FLOODFILL, which is itself refused,
  // while the method may be TC89_KCOS. Both tests lean on the order of the enumerators, so a new
  // one placed between the ends is accepted without further change.
  ALG_CHECK(param->mode >= ZQYRA_ALG_UTILS_CONTOUR_RETR_EXTERNAL &&
            param->mode < ZQYRA_ALG_UTILS_CONTOUR_RETR_FLOODFILL);
  ALG_CHECK(param->method >= ZQYRA_ALG_UTILS_CONTOUR_APPROX_NONE &&
            param->method <= ZQYRA_ALG_UTILS_CONTOUR_APPROX_TC89_KCOS);
  ALG_CHECK(KEPO_Matrix_Is_Valid(src));
  ALG_CHECK(KEPO_Matrix_Type(src) == KEPO_MATRIX_8UC1);
  ALG_CHECK(KEPO_Matrix_Step(src) > 0);
  ALG_CHECK(KEPO_Buffer_Is_Valid(buf));
  return algutils::run(handle, &AlgUtilsPlatform::FindContours, src, buf, param, result);
}
