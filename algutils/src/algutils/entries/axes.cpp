// Entry points of the operations along the axes of a network's tensors.
#include <algorithm>

#include "algutils/include/numbers.h"
#include "algutils/src/algutils/entries/entry.h"
#include "algutils/src/algutils/entries/interpolate_check.h"

using yra::activeRange;

// One axis array serves the whole batch, and each entry reads as many of its elements as it has
// dimensions. All entries are checked before the platform's Transpose is called, so a bad last
// entry keeps the first from being written.
int ZQYRA_ALG_Utils_TransPose(void *handle, const kepo_matrix_t *src, int32_t num, kepo_matrix_t *dst,
                              const uint32_t *axis) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(axis != NULL);
  ALG_CHECK(dst != NULL);
  ALG_CHECK(num > 0 && num <= 1024);
  for (int32_t i = 0; i < num; ++i) {
    ALG_CHECK(KEPO_Matrix_Is_Valid(src[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(dst[i]));
    const int ndim = KEPO_Matrix_Ndims(src[i]);
    ALG_CHECK(ndim > 0 && ndim <= 4);
    for (int j = 0; j < ndim; ++j)
      ALG_CHECK_TEXT(axis[j] < static_cast<uint32_t>(ndim), "axis[j] < (yra_uint32_t)ndim");
    ALG_CHECK(KEPO_Matrix_Ndims(dst[i]) == ndim);
    ALG_CHECK(KEPO_Matrix_Type(dst[i]) == KEPO_Matrix_Type(src[i]));
    // The types were found equal just above, so the source's element size stands for the
    // destination's too.
    ALG_CHECK(4 == KEPO_Matrix_ElementSize(src[i]));
    // Distinct values that are all below ndim form a permutation. For three dimensions {2, 0, 1}
    // passes, while {0, 0, 1} fails at j = 1, k = 0.
    for (int j = 0; j < ndim; ++j) {
      for (int k = 0; k < j; ++k) ALG_CHECK(axis[j] != axis[k]);
    }
    // In place, elements would be overwritten before they are read.
    if (!std::is_sorted(axis, axis + ndim)) ALG_CHECK(src[i] != dst[i]);
  }
  return algutils::run(handle, &AlgUtilsPlatform::Transpose, src, num, dst, axis);
}

int ZQYRA_ALG_Utils_Approximate_SoftMax(void *handle, const kepo_matrix_t *src, int32_t num, kepo_matrix_t *dst,
                                        int32_t axis, zqyra_alg_utils_softmax_approximate_mode_tag mode) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(dst != NULL);
  ALG_CHECK(mode == ZQYRA_ALG_UTILS_SOFTMAX_EXACT_EXPF || mode == ZQYRA_ALG_UTILS_SOFTMAX_APPRO_N256 ||
            mode == ZQYRA_ALG_UTILS_SOFTMAX_APPRO_POW2);
  ALG_CHECK(num > 0 && num <= 1024);
  for (int32_t i = 0; i < num; ++i) {
    ALG_CHECK(KEPO_Matrix_Is_Valid(src[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(dst[i]));
    const int ndim = KEPO_Matrix_Ndims(src[i]);
    ALG_CHECK(ndim <= 4);
    ALG_CHECK(KEPO_Matrix_Ndims(dst[i]) == ndim);
    // The axis is signed here, so both ends are tested. A matrix without dimensions fails too,
    // since no axis is both at least 0 and below 0.
    ALG_CHECK(axis < ndim && axis >= 0);
    for (int j = 0; j < ndim; ++j) ALG_CHECK(KEPO_Matrix_Size(src[i], j) == KEPO_Matrix_Size(dst[i], j));
  }
  return algutils::run(handle, &AlgUtilsPlatform::Approximate_SoftMax, src, num, dst, axis, mode);
}

int ZQYRA_ALG_Utils_ArgMax(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, uint32_t axis) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(dst != NULL);
  ALG_CHECK(num > 0 && num <= 1024);
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK(KEPO_Matrix_Is_Valid(src[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(dst[i]));
    const int src_ndim = KEPO_Matrix_Ndims(src[i]), dst_ndim = KEPO_Matrix_Ndims(dst[i]);
    const int32_t *const src_sizes = KEPO_Matrix_Sizes(src[i]), *const dst_sizes = KEPO_Matrix_Sizes(dst[i]);
    // Each active range must span its whole dimension, because the shapes are compared further
    // down by full sizes.
    for (int j = 0; j < src_ndim; ++j) {
      ALG_CHECK_TEXT(src_sizes[j] == activeRange(src[i], j).length, "src_sizes[j] == length");
    }
    for (int j = 0; j < dst_ndim; ++j) {
      ALG_CHECK_TEXT(dst_sizes[j] == activeRange(dst[i], j).length, "dst_sizes[j] == length");
    }
    ALG_CHECK_TEXT(axis < static_cast<uint32_t>(src_ndim), "axis < (yra_uint32_t)src_ndim");
    ALG_CHECK(src_ndim == dst_ndim + 1);
    // The result is an index along the axis and has to fit in a byte. At most 254 entries are let
    // through, so the largest index stored is 253.
    if (KEPO_Matrix_Type(dst[i]) == KEPO_MATRIX_8U) ALG_CHECK(KEPO_Matrix_Size(src[i], axis) < 255);
    for (int j = 0; j < dst_ndim; ++j) {
      // The destination has the source's shape without the axis, so from the axis on the source's
      // dimension is one ahead. With a source of 8 x 21 x 60 x 80 and axis 1, j = 0, 1, 2 look at
      // dimensions 0, 2, 3 and the destination must be 8 x 60 x 80.
      ALG_CHECK_TEXT(src_sizes[j + (j >= static_cast<int>(axis))] == dst_sizes[j],
                     "src_sizes[j + (j >= (yra_sint32_t)axis)] == dst_sizes[j]");
    }
  }
  return algutils::run(handle, &AlgUtilsPlatform::ArgMax, src, num, dst, axis);
}

int ZQYRA_ALG_Utils_InterPolate(void *handle, const kepo_matrix_t *src, int32_t num, kepo_matrix_t *dst,
                                const zqyra_alg_utils_interpolate_param_tag *interpolate_param) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(dst != NULL);
  ALG_CHECK(interpolate_param != NULL);
  ALG_CHECK(interpolate_param->align_corners == 0 || interpolate_param->align_corners == 1);
  ALG_CHECK(interpolate_param->interp_method == ZQYRA_ALG_UTILS_INTERP_MODE_BILINEAR ||
            interpolate_param->interp_method == ZQYRA_ALG_UTILS_INTERP_MODE_NEAREST);
  ALG_CHECK(num > 0 && num <= 1024);
  // A NaN scale fails this comparison as well, so below the scale is either 0 or positive.
  ALG_CHECK(interpolate_param->scale >= 0);
  if (interpolate_param->interp_method == ZQYRA_ALG_UTILS_INTERP_MODE_BILINEAR) {
    ALG_CHECK(interpolate_param->align_mode == 0 || interpolate_param->align_mode == 1);
  }
  const float scale = interpolate_param->scale;
  if (scale == 0) {
    ALG_CHECK(interpolate_param->out_h > 0 && interpolate_param->out_h <= 8192);
    ALG_CHECK(interpolate_param->out_w > 0 && interpolate_param->out_w <= 8192);
  }
  constexpr int ndim = 4;
  // With scale 0 these sizes hold for the whole batch; with a positive scale they are replaced for
  // each entry.
  int32_t out_h = interpolate_param->out_h, out_w = interpolate_param->out_w;
  for (int32_t i = 0; i < num; ++i) {
    ALG_CHECK(KEPO_Matrix_Is_Valid(src[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(dst[i]));
    ALG_CHECK(KEPO_Matrix_Ndims(dst[i]) == ndim);
    ALG_CHECK(KEPO_MATRIX_32F == KEPO_Matrix_Type(src[i]));
    if (scale > 0) {
      // A height of 20 and a scale of 2 give 40 rows. Saturating keeps a huge product within
      // int32_t, where the limit of 8192 can reject it; a plain cast of a float out of range would
      // be undefined.
      out_h = yra::saturate<int32_t>(KEPO_Matrix_Size(src[i], 2) * scale);
      out_w = yra::saturate<int32_t>(KEPO_Matrix_Size(src[i], 3) * scale);
      ALG_CHECK(out_h > 0 && out_h <= 8192);
      ALG_CHECK(out_w > 0 && out_w <= 8192);
    }
    ALG_CHECK_STATUS(algutils::checkInterpolation(YRA_HERE, src, dst, i, out_h, out_w));
  }
  return algutils::run(handle, &AlgUtilsPlatform::InterPolate, src, num, dst, interpolate_param);
}
