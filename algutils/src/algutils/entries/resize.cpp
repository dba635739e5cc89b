// The entry points that resize images and matrices.
#include <algorithm>

#include "algutils/include/colorspace.h"
#include "algutils/src/algutils/common/scale_convert/ScaleConvert.h"
#include "algutils/src/algutils/entries/entry.h"
#include "algutils/src/algutils/entries/image_check.h"
#include "algutils/src/algutils/entries/interpolate_check.h"
#include "algutils/src/algutils/entries/overlap_check.h"

namespace {

using yra::Where;

int checkResizedType(Where where, kepo_matrix_t src, kepo_matrix_t dst) {
  const uint32_t src_type = KEPO_Matrix_Type(src), dst_type = KEPO_Matrix_Type(dst);
  const uint32_t base_src_type = KEPO_MATRIX_TYPE_BASE(src_type);
  const int32_t src_ndim = KEPO_Matrix_Ndims(src), dst_ndim = KEPO_Matrix_Ndims(dst);
  ALG_CHECK_IN(where, src_type == dst_type);
  ALG_CHECK_IN(
      where, (KEPO_MATRIX_8U == base_src_type) || (KEPO_MATRIX_32F == src_type) || (KEPO_MATRIX_16U == base_src_type));
  ALG_CHECK_IN(where, dst_ndim == src_ndim);
  if (src_type == KEPO_MATRIX_32F) {
    ALG_CHECK_IN(where, src_ndim == 4);
    return 0;
  }
  ALG_CHECK_IN(where, (src_ndim == 2) || (src_ndim == 3) || (src_ndim == 4));
  if (base_src_type == KEPO_MATRIX_8U) {
    ALG_CHECK_IN(where, src_type == KEPO_MATRIX_8UC1 || src_type == KEPO_MATRIX_8UC2 || src_type == KEPO_MATRIX_8UC3);
  } else {
    ALG_CHECK_IN(where,
                 src_type == KEPO_MATRIX_16UC1 || src_type == KEPO_MATRIX_16UC2 || src_type == KEPO_MATRIX_16UC3);
  }
  return 0;
}

// The last dimension may be active in part.
int checkResizedLayout(Where where, kepo_matrix_t src, kepo_matrix_t dst) {
  const int32_t *const src_steps = KEPO_Matrix_Steps(src), *const dst_steps = KEPO_Matrix_Steps(dst);
  for (int j = 0; j < KEPO_Matrix_Ndims(src) - 1; ++j) {
    ALG_CHECK_IN(where, src_steps[j] >= src_steps[j + 1]);
    ALG_CHECK_IN(where, dst_steps[j] >= dst_steps[j + 1]);
    ALG_CHECK_AT(where, yra::activeRange(src, j).length == KEPO_Matrix_Size(src, j), "src_length[j] == src_sizes[j]");
    ALG_CHECK_AT(where, yra::activeRange(dst, j).length == KEPO_Matrix_Size(dst, j), "dst_length[j] == dst_sizes[j]");
  }
  return 0;
}

bool holdsFloats(kepo_matrix_t matrix) {
  return KEPO_Matrix_Type(matrix) == KEPO_MATRIX_32F;
}

// Floats have an operation of their own.
int resizeOne(void *handle, const kepo_matrix_t *src, kepo_matrix_t *dst, int32_t method) {
  if (!holdsFloats(*src)) return algutils::run(handle, &AlgUtilsPlatform::MatrixResize, src, 1, dst, method);
  zqyra_alg_utils_interpolate_param_tag param{};
  param.out_h = KEPO_Matrix_Size(*dst, 2);
  param.out_w = KEPO_Matrix_Size(*dst, 3);
  param.interp_method = method;
  return algutils::run(handle, &AlgUtilsPlatform::InterPolate, src, 1, dst, &param);
}

}  // namespace

int ZQYRA_ALG_Utils_BilinearResize(void *handle, const kepo_image_t *src, uint32_t num, kepo_image_t *dst,
                                   int32_t src_roi, int32_t dst_roi) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(dst != NULL);
  ALG_CHECK(num > 0 && num <= 1024);
  ALG_CHECK(src_roi == 0 || src_roi == 1);
  ALG_CHECK(dst_roi == 0 || dst_roi == 1);
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK_STATUS(algutils::checkByteImages(YRA_HERE, src, dst, i));
    const int src_cs = KEPO_Image_ColorSpace(src[i]), dst_cs = KEPO_Image_ColorSpace(dst[i]);
    if (src_cs != dst_cs && !(yra::isKepoYuv420(src_cs) && dst_cs == KEPO_YRA_COLORSPACE_Y)) {
      ALG_LOG_ERR("src_cs must be equal dst_cs, curret src_cs is %d, dst_cs is %d\n", src_cs, dst_cs);
      return -1;
    }
    ALG_CHECK(!algutils::spoils(dst[i], dst_roi, src[i], src_roi));
  }
  return algutils::run(handle, &AlgUtilsPlatform::BilinearResize, src, num, dst, src_roi, dst_roi);
}

int ZQYRA_ALG_Utils_ResizeWithCS(void *handle, kepo_image_t *dst, const kepo_image_t *src, uint32_t num,
                                 const char *scale_mode, const char *csc_mode) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(dst != NULL);
  ALG_CHECK(num > 0 && num <= 1024);
  ALG_CHECK(algutils::CheckScaleMode(scale_mode) == 0);
  ALG_CHECK(algutils::CheckCscMode(csc_mode) == 0);
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK(KEPO_Image_Is_Valid(src[i]));
    ALG_CHECK(KEPO_Image_Is_Valid(dst[i]));
    if (KEPO_Image_ColorSpace(src[i]) == KEPO_YRA_COLORSPACE_1P16) {
      ALG_CHECK(KEPO_Image_Type(src[i]) == KEPO_MATRIX_16U);
    } else {
      ALG_CHECK(KEPO_Image_Type(src[i]) == KEPO_MATRIX_8U);
    }
    ALG_CHECK(KEPO_Image_Type(dst[i]) == KEPO_MATRIX_8U);
    ALG_CHECK(!algutils::spoils(dst[i], true, src[i], true));
  }
  return algutils::run(handle, &AlgUtilsPlatform::ResizeWithCS, dst, src, num, scale_mode ? scale_mode : "default",
                       csc_mode ? csc_mode : "default");
}

int ZQYRA_ALG_Utils_MatrixResize(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                                 int32_t method) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(dst != NULL);
  ALG_CHECK(num > 0 && num <= 1024);
  ALG_CHECK(method == 0 || method == 1);
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK(KEPO_Matrix_Is_Valid(src[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(dst[i]));
    ALG_CHECK_STATUS(checkResizedType(YRA_HERE, src[i], dst[i]));
    ALG_CHECK_STATUS(checkResizedLayout(YRA_HERE, src[i], dst[i]));
    ALG_CHECK(!algutils::spoils(dst[i], src[i]));
    if (!holdsFloats(src[i])) continue;
    ALG_CHECK_STATUS(
        algutils::checkInterpolation(YRA_HERE, src, dst, i, KEPO_Matrix_Size(dst[i], 2), KEPO_Matrix_Size(dst[i], 3)));
  }

  const auto hasFirstType = [=](kepo_matrix_t matrix) { return KEPO_Matrix_Type(matrix) == KEPO_Matrix_Type(src[0]); };
  if (!holdsFloats(src[0]) && std::all_of(src, src + num, hasFirstType)) {
    return algutils::run(handle, &AlgUtilsPlatform::MatrixResize, src, num, dst, method);
  }
  // In test mode success is the type of the unit that has run.
  for (uint32_t i = 0; i < num; ++i) ALG_CHECK_TEXT(resizeOne(handle, src + i, dst + i, method) >= 0, "0 == s32Ret");
  return 0;
}

int ZQYRA_ALG_Utils_MatrixResizeWithLut(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                                        int32_t method, kepo_matrix_t pos_x, kepo_matrix_t pos_y) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(dst != NULL);
  ALG_CHECK(num > 0 && num <= 1024);
  ALG_CHECK(method == 0 || method == 1);
  ALG_CHECK(KEPO_Matrix_Is_Valid(pos_x));
  ALG_CHECK(KEPO_Matrix_Is_Valid(pos_y));
  ALG_CHECK(KEPO_Matrix_Ndims(pos_x) == 1);
  ALG_CHECK(KEPO_Matrix_Ndims(pos_y) == 1);
  ALG_CHECK(KEPO_Matrix_Type(pos_y) == KEPO_MATRIX_32FC1);
  ALG_CHECK(KEPO_Matrix_Type(pos_x) == KEPO_MATRIX_32FC1);
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK(KEPO_Matrix_Is_Valid(src[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(dst[i]));
    ALG_CHECK(KEPO_Matrix_Ndims(src[i]) == 2);
    ALG_CHECK(KEPO_Matrix_Ndims(dst[i]) == 2);
    const uint32_t src_type = KEPO_Matrix_Type(src[i]), dst_type = KEPO_Matrix_Type(dst[i]);
    ALG_CHECK(src_type == dst_type);
    ALG_CHECK(src_type == KEPO_MATRIX_8UC1 || src_type == KEPO_MATRIX_8UC2 || src_type == KEPO_MATRIX_8UC3);
    ALG_CHECK(KEPO_Matrix_Size(pos_x, 0) == KEPO_Matrix_Cols(dst[i]));
    ALG_CHECK(KEPO_Matrix_Size(pos_y, 0) == KEPO_Matrix_Rows(dst[i]));
    ALG_CHECK(KEPO_Matrix_Step(src[i]) > 0);
    ALG_CHECK(KEPO_Matrix_Step(dst[i]) > 0);
  }
  ALG_CHECK_WHOLE(src, num);
  ALG_CHECK_WHOLE(dst, num);
  return algutils::run(handle, &AlgUtilsPlatform::MatrixResizeWithLut, src, num, dst, method, pos_x, pos_y);
}
