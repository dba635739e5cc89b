// Entry points of the copies of images and matrices.
#include "algutils/src/algutils/entries/filter/filter_checks.h"
#include "algutils/src/algutils/entries/overlap_check.h"

// Copies region to region: the two regions must agree in size, but may lie at different places in
// images of different sizes.
int ZQYRA_ALG_Utils_ImageCopy(void *handle, const kepo_image_t *src, int32_t num, kepo_image_t *dst) {
  ALG_CHECK_BATCH(handle, src, num, dst);
  for (int32_t i = 0; i < num; ++i) {
    ALG_CHECK(KEPO_Image_Is_Valid(src[i]));
    ALG_CHECK(KEPO_Image_Is_Valid(dst[i]));
    const int src_type = KEPO_Image_Type(src[i]), dst_type = KEPO_Image_Type(dst[i]);
    ALG_CHECK(src_type == dst_type);
    ALG_CHECK(src_type == KEPO_MATRIX_8U || src_type == KEPO_MATRIX_16U);
    ALG_CHECK(KEPO_Image_ColorSpace(src[i]) == KEPO_Image_ColorSpace(dst[i]));
    KEPO_Rect_t src_rect, dst_rect;
    // The rectangles start uninitialised, so the call has to succeed before a corner is read.
    ALG_CHECK(KEPO_Image_GetROI(src[i], &src_rect) == 0);
    ALG_CHECK(KEPO_Image_GetROI(dst[i], &dst_rect) == 0);
    const int src_rect_w = src_rect.lr.x - src_rect.ul.x + 1, src_rect_h = src_rect.lr.y - src_rect.ul.y + 1;
    const int dst_rect_w = dst_rect.lr.x - dst_rect.ul.x + 1, dst_rect_h = dst_rect.lr.y - dst_rect.ul.y + 1;
    ALG_CHECK(src_rect_w == dst_rect_w);
    ALG_CHECK(src_rect_h == dst_rect_h);
    const int src_w = KEPO_Image_Width(src[i]), src_h = KEPO_Image_Height(src[i]);
    const int dst_w = KEPO_Image_Width(dst[i]), dst_h = KEPO_Image_Height(dst[i]);
    // Corners in the wrong order are caught here: rows from 5 to 4 give a height of 4 - 5 + 1 = 0.
    // The region may not be larger than its image either.
    ALG_CHECK((src_h >= src_rect_h) && (src_rect_h > 0));
    ALG_CHECK((src_w >= src_rect_w) && (src_rect_w > 0));
    ALG_CHECK((dst_h >= dst_rect_h) && (dst_rect_h > 0));
    ALG_CHECK((dst_w >= dst_rect_w) && (dst_rect_w > 0));
    ALG_CHECK(!algutils::spoils(dst[i], true, src[i], true));
  }
  return algutils::run(handle, &AlgUtilsPlatform::ImageCopy, src, num, dst);
}

int ZQYRA_ALG_Utils_MatrixCopy(void *handle, const kepo_matrix_t *src, int32_t num, kepo_matrix_t *dst) {
  ALG_CHECK_BATCH(handle, src, num, dst);
  for (int32_t i = 0; i < num; ++i) {
    ALG_CHECK(KEPO_Matrix_Is_Valid(src[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(dst[i]));
    ALG_CHECK(KEPO_Matrix_Type(src[i]) == KEPO_Matrix_Type(dst[i]));
    const int ndims = KEPO_Matrix_Ndims(src[i]);
    ALG_CHECK(ndims == KEPO_Matrix_Ndims(dst[i]));
    // Active lengths are compared, not full sizes, so a 10 x 10 part of a 100 x 100 matrix can be
    // copied to a whole matrix of 10 x 10. The dimension counts were matched first, so d is valid
    // for both.
    for (int d = ndims - 1; d >= 0; --d) {
      const int32_t src_length = yra::activeRange(src[i], d).length;
      const int32_t dst_length = yra::activeRange(dst[i], d).length;
      ALG_CHECK(src_length == dst_length);
    }
  }
  return algutils::run(handle, &AlgUtilsPlatform::MatrixCopy, src, num, dst);
}
