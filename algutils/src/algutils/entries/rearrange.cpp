// Entry points of the operations that move elements to other places: clipping, scattering, and the reordering of YUV.
#include "algutils/src/algutils/entries/filter/filter_checks.h"

namespace {

int checkRectangles(yra::Where where, const kepo_matrix_t *dst, uint32_t num, const zqyra_rect_tag *dst_rect,
                    uint32_t num_rect) {
  ALG_CHECK_IN(where, num_rect == 0 || num_rect == 1 || num_rect == num);
  if (num_rect == 0) ALG_CHECK_IN(where, dst_rect == NULL);
  if (num_rect != 0) ALG_CHECK_IN(where, dst_rect != NULL);
  for (uint32_t i = 0; i < num_rect; ++i) {
    ALG_CHECK_IN(where, dst_rect[i].ul.x >= 0 && dst_rect[i].ul.x <= dst_rect[i].lr.x);
    ALG_CHECK_IN(where, dst_rect[i].ul.y >= 0 && dst_rect[i].ul.y <= dst_rect[i].lr.y);
  }
  for (uint32_t i = 0; i < num; ++i) {
    if (num_rect == num) {
      ALG_CHECK_IN(where, dst_rect[i].lr.x < KEPO_Matrix_Cols(dst[i]));
      ALG_CHECK_IN(where, dst_rect[i].lr.y < KEPO_Matrix_Rows(dst[i]));
    } else if (num_rect == 1) {
      ALG_CHECK_IN(where, dst_rect->lr.x < KEPO_Matrix_Cols(dst[i]));
      ALG_CHECK_IN(where, dst_rect->lr.y < KEPO_Matrix_Rows(dst[i]));
    }
  }
  return 0;
}

// The planes of either matrix follow each other without gaps, and the destination has as many as are active.
int checkScatterPair(yra::Where where, const kepo_matrix_t *src, const kepo_matrix_t *dst, int32_t i) {
  ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(src[i]));
  const uint32_t src_type = KEPO_Matrix_Type(src[i]);
  ALG_CHECK_IN(where, src_type == KEPO_MATRIX_32F || src_type == KEPO_MATRIX_8U);
  ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(dst[i]));
  ALG_CHECK_AT(where, KEPO_Matrix_Type(dst[i]) == KEPO_MATRIX_8U, "dst_type == KEPO_MATRIX_8U");
  const int src_dims = KEPO_Matrix_Ndims(src[i]), dst_dims = KEPO_Matrix_Ndims(dst[i]);
  ALG_CHECK_IN(where, src_dims == dst_dims && (src_dims >= 2));
  const int32_t *const src_sizes = KEPO_Matrix_Sizes(src[i]), *const src_step = KEPO_Matrix_Steps(src[i]);
  const int32_t *const dst_sizes = KEPO_Matrix_Sizes(dst[i]), *const dst_step = KEPO_Matrix_Steps(dst[i]);
  for (int j = 0; j < src_dims - 2; ++j) {
    ALG_CHECK_AT(where, int64_t{src_step[j + 1]} * src_sizes[j + 1] == src_step[j],
                 "src_step[j + 1] * src_sizes[j + 1] == src_step[j]");
    ALG_CHECK_AT(where, int64_t{dst_step[j + 1]} * dst_sizes[j + 1] == dst_step[j],
                 "dst_step[j + 1] * dst_sizes[j + 1] == dst_step[j]");
  }
  if (src_dims > 2) {
    const auto [start, length] = yra::activeRange(src[i], 0);
    ALG_CHECK_IN(where, start == 0);
    ALG_CHECK_IN(where, length <= dst_sizes[0]);
  }
  for (int j = 1; j < src_dims - 2; ++j) ALG_CHECK_IN(where, src_sizes[j] == dst_sizes[j]);
  ALG_CHECK_IN(where, KEPO_Matrix_ElementSize(src[i]) == src_step[src_dims - 1]);
  ALG_CHECK_IN(where, KEPO_Matrix_ElementSize(dst[i]) == dst_step[dst_dims - 1]);
  return 0;
}

}  // namespace

int ZQYRA_ALG_Utils_ClipRectangle(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                                  zqyra_rect_tag *dst_rect, uint32_t num_rect,
                                  zqyra_alg_utils_clip_rectangle_param_tag *ctrl, uint32_t num_ctrl) {
  ALG_CHECK_BATCH(handle, src, num, dst);
  ALG_CHECK(ctrl != NULL);
  ALG_CHECK(num_ctrl == 1 || num_ctrl == num);
  for (uint32_t i = 0; i < num_ctrl; ++i) {
    ALG_CHECK(ctrl[i].src_left >= -8192 && ctrl[i].src_left <= 8192);
    ALG_CHECK(ctrl[i].border_type == ZQYRA_ALG_UTILS_BORDER_REPLICATE ||
              ctrl[i].border_type == ZQYRA_ALG_UTILS_BORDER_REFLECT ||
              ctrl[i].border_type == ZQYRA_ALG_UTILS_BORDER_REFLECT_101);
    for (size_t j = 0; j < std::size(ctrl[i].reserved); ++j) ALG_CHECK(ctrl[i].reserved[j] == 0);
  }
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK(KEPO_Matrix_Is_Valid(src[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(dst[i]));
    const uint32_t src_type = KEPO_Matrix_Type(src[i]);
    ALG_CHECK(KEPO_MATRIX_TYPE_BASE(src_type) == KEPO_MATRIX_8U);
    ALG_CHECK(src_type == KEPO_Matrix_Type(dst[i]));
    ALG_CHECK(KEPO_Matrix_Ndims(src[i]) == 2);
    ALG_CHECK(KEPO_Matrix_Ndims(dst[i]) == 2);
  }
  ALG_CHECK_STATUS(checkRectangles(YRA_HERE, dst, num, dst_rect, num_rect));
  // The step need not be a multiple of a pixel's bytes: rows of RGB are padded to powers of two.
  for (uint32_t i = 0; i < num; ++i) ALG_CHECK(KEPO_Matrix_Step(src[i]) > 0 && KEPO_Matrix_Step(dst[i]) > 0);
  return algutils::run(handle, &AlgUtilsPlatform::ClipRectangle, src, num, dst, dst_rect, num_rect, ctrl, num_ctrl);
}

int ZQYRA_ALG_Utils_DataScatter(void *handle, const kepo_matrix_t *src, int32_t num, kepo_matrix_t *dst,
                                kepo_matrix_t pos_x, kepo_matrix_t pos_y, zqyra_alg_utils_datascatter_param_tag *ctrl) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(dst != NULL);
  ALG_CHECK((pos_x == NULL && pos_y == NULL) || (pos_x != NULL && pos_y != NULL));
  ALG_CHECK(ctrl != NULL);
  ALG_CHECK(num > 0 && num <= 1024);
  ALG_CHECK_RESERVED(ctrl);
  ALG_CHECK_TEXT(!pos_x || (KEPO_Matrix_Ndims(pos_x) == 1 && KEPO_Matrix_Ndims(pos_y) == 1),
                 "pos_x_dims == 1 && pos_y_dims == 1");
  for (int32_t i = 0; i < num; ++i) {
    ALG_CHECK_STATUS(checkScatterPair(YRA_HERE, src, dst, i));
    if (!pos_x) continue;
    const int32_t *const planeSizes = KEPO_Matrix_Sizes(src[i]) + KEPO_Matrix_Ndims(src[i]) - 2;
    ALG_CHECK_TEXT(KEPO_Matrix_Size(pos_x, 0) == planeSizes[0], "pos_x_size == src_sizes[src_dims - 2]");
    ALG_CHECK_TEXT(KEPO_Matrix_Size(pos_y, 0) == planeSizes[1], "pos_y_size == src_sizes[src_dims - 1]");
  }
  return algutils::run(handle, &AlgUtilsPlatform::DataScatter, src, num, dst, pos_x, pos_y, ctrl);
}

int ZQYRA_ALG_Utils_CustomYuvReorder(void *handle, const kepo_matrix_t *src_mat, int32_t num) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src_mat != NULL);
  ALG_CHECK(num > 0 && num <= 1024);
  for (int32_t i = 0; i < num; ++i) {
    ALG_CHECK(KEPO_Matrix_Is_Valid(src_mat[i]));
    if (KEPO_Matrix_Type(src_mat[i]) != KEPO_MATRIX_8U) {
      ALG_LOG_ERR("src_type != MATRIX_8U, i: %d\n", i);
      return -2;
    }
    const int step = KEPO_Matrix_Step(src_mat[i]), rows = KEPO_Matrix_Rows(src_mat[i]);
    if (step % 2 != 0 || rows % 2 != 0) {
      ALG_LOG_ERR("src_ws:%d or src_h:%d not Aligned(2), Invalid!, i: %d\n", step, rows, i);
      return -2;
    }
  }
  for (int32_t i = 0; i < num; ++i) ALG_CHECK(KEPO_Matrix_Cols(src_mat[i]) % 4 == 0);
  return algutils::run(handle, &AlgUtilsPlatform::CustomYuvReorder, src_mat, num);
}
