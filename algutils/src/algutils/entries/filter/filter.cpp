// Entry points of the filters over a neighbourhood: blurs, derivatives, edges and gradients.
#include <algorithm>

#include "algutils/src/algutils/entries/filter/filter_checks.h"

// Each pair is of one shape, has plain rows, and types of which the condition holds.
#define CHECK_PAIRS(TYPES)                                                                     \
  do {                                                                                         \
    for (uint32_t i = 0; i < static_cast<uint32_t>(num); ++i) {                                \
      ALG_CHECK_SAME_SHAPE(src[i], dst[i]);                                                    \
      const uint32_t src_type = KEPO_Matrix_Type(src[i]), dst_type = KEPO_Matrix_Type(dst[i]); \
      ALG_CHECK(TYPES);                                                                        \
      ALG_CHECK_ROWS(src[i]);                                                                  \
      ALG_CHECK_ROWS(dst[i]);                                                                  \
    }                                                                                          \
  } while (0)

namespace {

// The range of the mode has already been checked by the entry points; this decides whether a mode
// within the range is supported. It returns -2 after logging both values.
int checkBlurMode(yra::Where where, const zqyra_alg_utils_blur_param_tag &param) {
  const bool extends = param.mode == ZQYRA_ALG_UTILS_BLUR_BORDER_MODE_SRC_BORDER;
  // The test reads differently for the two cases. With the source-border mode only replication
  // passes. With another mode src_border is ignored and everything but 1 passes, so mode 0 gives 0
  // there and mode 1 goes on to the error.
  if (extends ? param.src_border == ZQYRA_ALG_UTILS_BORDER_REPLICATE : param.mode != 1) return 0;
  ALG_LOG_ERR_AT(where, "Do not support mode %d or src_border %d\n", param.mode, param.src_border);
  return -2;
}

// A median needs an odd number of elements.
int checkMedianWindow(yra::Where where, const zqyra_alg_utils_medianblur_param_tag *ctrl) {
  // Only the upper end of the point is bounded here. For a kernel 5 wide, 2 and -1 pass and 5 does
  // not; negative values are dealt with in the next step.
  ALG_CHECK_IN(where, ctrl->point_x < ctrl->kernel_x && 0 < ctrl->kernel_x);
  ALG_CHECK_IN(where, ctrl->point_y < ctrl->kernel_y && 0 < ctrl->kernel_y);
  // A negative point names no place in the window, and without a template the whole window counts.
  // In both cases the sides must be odd, which gives the window a middle element and an odd total:
  // 3 x 5 has 15.
  if (ctrl->point_x < 0 || ctrl->point_y < 0 || !ctrl->templates) {
    ALG_CHECK_IN(where, (ctrl->kernel_x & 1) == 1);
    ALG_CHECK_IN(where, (ctrl->kernel_y & 1) == 1);
  }
  // Without a template the odd sides checked above already give an odd number of elements.
  if (!ctrl->templates) return 0;
  // The product is made in 64 bits, so two large sides cannot overflow it. The template must have
  // this many entries, since all of them are read next.
  const int64_t places = int64_t{ctrl->kernel_x} * ctrl->kernel_y;
  // What counts is the number of entries that are not zero. A 3 x 3 cross has four zeros, so 9 - 4
  // = 5 and it passes. A 4 x 4 template with 7 places set also passes if its point is not
  // negative, as the even sides are then not tested.
  const int64_t templates_num = places - std::count(ctrl->templates, ctrl->templates + places, 0);
  ALG_CHECK_IN(where, (templates_num & 1) == 1);
  return 0;
}

}  // namespace

// The parameters are checked before the matrices, and the support for the border mode last, so a
// malformed call is refused for its shape before the -2 for an unsupported mode can come up.
int ZQYRA_ALG_Utils_Blur(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                         zqyra_alg_utils_blur_param_tag *ctrl) {
  ALG_CHECK_BATCH_AND_RECORD(handle, src, num, dst, ctrl);
  ALG_CHECK_RESERVED(ctrl);
  ALG_CHECK(ctrl->templates != NULL);
  ALG_CHECK_WINDOW(ctrl);
  ALG_CHECK(ctrl->alpha != 0);
  // This is only the range; checkBlurMode further down rules out combinations within it.
  ALG_CHECK(ctrl->mode >= 0 && ctrl->mode <= ZQYRA_ALG_UTILS_BLUR_BORDER_MODE_SRC_BORDER);
  ALG_CHECK_WHOLE(src, num);
  ALG_CHECK_WHOLE(dst, num);
  // The condition is evaluated inside the macro's loop, where src_type and dst_type are declared,
  // so it has to use exactly these names. It also relies on num, src and dst of the function.
  CHECK_PAIRS(src_type == dst_type);
  ALG_CHECK_STATUS(checkBlurMode(YRA_HERE, *ctrl));
  return algutils::run(handle, &AlgUtilsPlatform::Blur, src, num, dst, ctrl);
}

// The loop is written out instead of using CHECK_PAIRS because it has a notice and a channel test
// between the type and row checks.
int ZQYRA_ALG_Utils_MedianBlur(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                               zqyra_alg_utils_medianblur_param_tag *ctrl) {
  ALG_CHECK_BATCH_AND_RECORD(handle, src, num, dst, ctrl);
  ALG_CHECK_RESERVED(ctrl);
  ALG_CHECK_STATUS(checkMedianWindow(YRA_HERE, ctrl));
  ALG_CHECK(ctrl->mode >= 0 && ctrl->mode <= ZQYRA_ALG_UTILS_BLUR_BORDER_MODE_SRC_BORDER);
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK_SAME_SHAPE(src[i], dst[i]);
    const uint32_t src_type = KEPO_Matrix_Type(src[i]), dst_type = KEPO_Matrix_Type(dst[i]);
    ALG_CHECK(src_type == dst_type);
    // Only a notice: some units take more types.
    if (src_type != KEPO_MATRIX_8U && src_type != KEPO_MATRIX_32F) {
      ALG_LOG_ERR("input/output data type must be u8/f32\n");
    }
    // Unlike the notice above, this does refuse the call: a type with several channels cannot go
    // on.
    ALG_CHECK(KEPO_MATRIX_TYPE_CHANNEL(src_type) == 1);
    ALG_CHECK_ROWS(src[i]);
    ALG_CHECK_ROWS(dst[i]);
  }
  // Of the modes within the accepted range only plain copying continues. The others end with -2,
  // after the matrices have been checked.
  if (ctrl->mode != ZQYRA_ALG_UTILS_BLUR_BORDER_MODE_COPY) {
    ALG_LOG_ERR("mode must be ALG_UTILS_BLUR_BORDER_MODE_COPY\n");
    return -2;
  }
  return algutils::run(handle, &AlgUtilsPlatform::MedianBlur, src, num, dst, ctrl);
}

// The orders dx and dy must fit the kernel size, so ksize is tested before them. Each result has
// its source's shape but a wider, signed element type.
int ZQYRA_ALG_Utils_Sobel(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, int32_t dx,
                          int32_t dy, zqyra_alg_utils_sobel_param_tag *ctrl) {
  ALG_CHECK_BATCH_AND_RECORD(handle, src, num, dst, ctrl);
  ALG_CHECK(ctrl->ksize > 0 && ctrl->ksize < 32 && (ctrl->ksize & 1));
  // The condition avoids adding the two orders, since two large values would overflow a signed
  // sum. The text gives the simpler form, which means the same for small values.
  ALG_CHECK_TEXT(dx >= 0 && dy >= 0 && (dx > 0 || dy > 0), "dx >= 0 && dy >= 0 && dx + dy > 0");
  // A kernel of size n reaches orders up to n - 1, so ksize 3 allows 0, 1 and 2. As one order is
  // at least 1, a call needs a ksize of at least 3 to get through.
  ALG_CHECK(dx < ctrl->ksize && dy < ctrl->ksize);
  // Derivatives can be negative and exceed 8 bits: the usual 3 x 3 kernel of first order gives
  // values from -1020 to 1020 for 8-bit input, as its positive weights add up to 4.
  CHECK_PAIRS(src_type == KEPO_MATRIX_8U && dst_type == KEPO_MATRIX_16S);
  return algutils::run(handle, &AlgUtilsPlatform::Sobel, src, num, dst, dx, dy, ctrl);
}

int ZQYRA_ALG_Utils_Laplacian(void *handle, const kepo_matrix_t *src, int32_t num, kepo_matrix_t *dst,
                              zqyra_alg_utils_laplace_param_tag *param) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(dst != NULL);
  ALG_CHECK(param != NULL);
  ALG_CHECK(param->ksize == 1 || param->ksize == 3);
  // This must come before CHECK_PAIRS, which casts num to unsigned: a count of -1 would become
  // 4294967295 rounds of the loop.
  ALG_CHECK(num > 0 && num <= 1024);
  CHECK_PAIRS(src_type == KEPO_MATRIX_8U && dst_type == KEPO_MATRIX_16S);
  return algutils::run(handle, &AlgUtilsPlatform::Laplacian, src, num, dst, param);
}

// The two records meet the same conditions as in the separate blur and Laplacian calls, so a
// change to those limits belongs here too. The caller supplies tmp, with one matrix for each
// source and of the same size.
int ZQYRA_ALG_Utils_LoG(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *tmp, kepo_matrix_t *dst,
                        zqyra_alg_utils_blur_param_tag *blur_param, zqyra_alg_utils_laplace_param_tag *laplace_param) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(tmp != NULL);
  ALG_CHECK(dst != NULL);
  ALG_CHECK(blur_param != NULL);
  ALG_CHECK(laplace_param != NULL);
  ALG_CHECK(num > 0 && num <= 1024);
  ALG_CHECK_RESERVED(blur_param);
  ALG_CHECK_WINDOW(blur_param);
  ALG_CHECK(blur_param->alpha != 0);
  ALG_CHECK(blur_param->templates != NULL);
  ALG_CHECK(blur_param->mode >= 0 && blur_param->mode <= ZQYRA_ALG_UTILS_BLUR_BORDER_MODE_SRC_BORDER);
  ALG_CHECK(laplace_param->ksize == 1 || laplace_param->ksize == 3);
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK(KEPO_Matrix_Is_Valid(src[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(tmp[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(dst[i]));
    ALG_CHECK(KEPO_Matrix_Ndims(src[i]) == 2);
    ALG_CHECK(KEPO_Matrix_Ndims(tmp[i]) == 2);
    ALG_CHECK(KEPO_Matrix_Ndims(dst[i]) == 2);
    ALG_CHECK_SAME_SIZE(src[i], tmp[i]);
    ALG_CHECK_SAME_SIZE(src[i], dst[i]);
    const uint32_t src_type = KEPO_Matrix_Type(src[i]), tmp_type = KEPO_Matrix_Type(tmp[i]);
    const uint32_t dst_type = KEPO_Matrix_Type(dst[i]);
    // Only a notice: it is the kernel that fails.
    if (src_type != KEPO_MATRIX_8U || tmp_type != KEPO_MATRIX_8U || dst_type != KEPO_MATRIX_16S) {
      ALG_LOG_ERR("input type must be u8, output type must be s16\n");
    }
    // Whatever the notice above said, more than one channel in any of the three matrices is
    // refused here.
    ALG_CHECK(KEPO_MATRIX_TYPE_CHANNEL(src_type) == 1);
    ALG_CHECK(KEPO_MATRIX_TYPE_CHANNEL(tmp_type) == 1);
    ALG_CHECK(KEPO_MATRIX_TYPE_CHANNEL(dst_type) == 1);
    ALG_CHECK_ROWS(src[i]);
    ALG_CHECK_ROWS(tmp[i]);
    ALG_CHECK_ROWS(dst[i]);
  }
  // As with the plain blur, an unsupported border mode is reported only after all the matrices
  // have passed.
  ALG_CHECK_STATUS(checkBlurMode(YRA_HERE, *blur_param));
  return algutils::run(handle, &AlgUtilsPlatform::LoG, src, num, tmp, dst, blur_param, laplace_param);
}

// Each edge picture has the shape of its source and the same 8-bit type. The parameters are tested
// first, before the loop over the pairs.
int ZQYRA_ALG_Utils_Canny(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                          zqyra_alg_utils_canny_param_tag *ctrl) {
  ALG_CHECK_BATCH_AND_RECORD(handle, src, num, dst, ctrl);
  ALG_CHECK(ctrl->L2gradient == 0 || ctrl->L2gradient == 1);
  // The range and the odd bit together leave 3, 5 and 7.
  ALG_CHECK(ctrl->aperture_size >= 3 && ctrl->aperture_size <= 7 && (ctrl->aperture_size & 1));
  CHECK_PAIRS(src_type == KEPO_MATRIX_8U && dst_type == KEPO_MATRIX_8U);
  return algutils::run(handle, &AlgUtilsPlatform::Canny, src, num, dst, ctrl);
}

// The magnitude array is required whatever mag_calc_flag says, while the angle array may be null.
// Magnitudes are unsigned 16-bit and angles 8-bit, each with its source's size and number of
// dimensions.
int ZQYRA_ALG_Utils_MagAndAng(void *handle, const kepo_matrix_t *src, int32_t num, kepo_matrix_t *mag,
                              kepo_matrix_t *ang, zqyra_alg_utils_mag_and_ang_param_tag *ctrl) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(mag != NULL);
  ALG_CHECK(num > 0 && num <= 1024);
  ALG_CHECK(ctrl != NULL);
  ALG_CHECK(ctrl->ksize == 3);
  ALG_CHECK(ctrl->mag_calc_flag == 0 || ctrl->mag_calc_flag == 1);
  ALG_CHECK(ctrl->ang_calc_flag == 0 || ctrl->ang_calc_flag == 1);
  for (int32_t i = 0; i < num; ++i) {
    ALG_CHECK(KEPO_Matrix_Is_Valid(src[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(mag[i]));
    ALG_CHECK(KEPO_Matrix_Type(src[i]) == KEPO_MATRIX_8UC1);
    ALG_CHECK(KEPO_Matrix_Type(mag[i]) == KEPO_MATRIX_16UC1);
    const int src_width = KEPO_Matrix_Cols(src[i]), src_height = KEPO_Matrix_Rows(src[i]);
    const int ndims = KEPO_Matrix_Ndims(src[i]);
    ALG_CHECK(src_width == KEPO_Matrix_Cols(mag[i]));
    ALG_CHECK(src_height == KEPO_Matrix_Rows(mag[i]));
    ALG_CHECK(ndims == KEPO_Matrix_Ndims(mag[i]));
    // Without an angle array the rest of the round is skipped, because every line below indexes
    // it. Checks that concern only src and mag must stay above this line.
    if (!ang) continue;
    ALG_CHECK(KEPO_Matrix_Is_Valid(ang[i]));
    ALG_CHECK(KEPO_Matrix_Type(ang[i]) == KEPO_MATRIX_8UC1);
    ALG_CHECK(src_width == KEPO_Matrix_Cols(ang[i]));
    ALG_CHECK(src_height == KEPO_Matrix_Rows(ang[i]));
    ALG_CHECK(ndims == KEPO_Matrix_Ndims(ang[i]));
  }
  ALG_CHECK_ALL_ROWS(src, num);
  ALG_CHECK_ALL_ROWS(mag, num);
  ALG_CHECK_ALL_ROWS(ang, num);
  return algutils::run(handle, &AlgUtilsPlatform::MagAndAng, src, num, mag, ang, ctrl);
}

// One float for each output channel of the convolution.
#define CHECK_CHANNEL_VECTOR(MATRIX)                                                                 \
  do {                                                                                               \
    ALG_CHECK(KEPO_Matrix_Is_Valid(MATRIX));                                                         \
    ALG_CHECK(KEPO_Matrix_Ndims(MATRIX) == 1);                                                       \
    ALG_CHECK(KEPO_Matrix_Size(MATRIX, 0) == output_sizes[1]);                                       \
    ALG_CHECK_TEXT(KEPO_Matrix_Type(MATRIX) == KEPO_MATRIX_32F, #MATRIX "_type == KEPO_MATRIX_32F"); \
  } while (0)

// The checks show the layout: dimension 0 of input and output is the batch and dimension 1 the
// channels, while a weight has output channels first and then the input channels of one group. The
// last two dimensions are not compared here. Scale and bias are optional.
int ZQYRA_ALG_Utils_Convolution2D(void *handle, kepo_matrix_t input, kepo_matrix_t output, kepo_matrix_t weight,
                                  kepo_matrix_t scale, kepo_matrix_t bias, zqyra_alg_utils_conv2d_param_tag *ctrl) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(KEPO_Matrix_Is_Valid(input));
  ALG_CHECK(KEPO_Matrix_Ndims(input) == 4);
  ALG_CHECK(KEPO_Matrix_Is_Valid(output));
  ALG_CHECK(KEPO_Matrix_Ndims(output) == 4);
  ALG_CHECK(KEPO_Matrix_Is_Valid(weight));
  ALG_CHECK(KEPO_Matrix_Ndims(weight) == 4);
  ALG_CHECK(ctrl != NULL);
  // Only negative values are refused for the strides, dilations and groups, so a zero goes through
  // to the platform unchanged.
  ALG_CHECK(ctrl->stride_h >= 0);
  ALG_CHECK(ctrl->stride_w >= 0);
  ALG_CHECK(ctrl->dilation_h >= 0);
  ALG_CHECK(ctrl->dilation_w >= 0);
  ALG_CHECK(ctrl->group_num >= 0);
  ALG_CHECK_RESERVED(ctrl);
  // A group count of 0 is treated as 1, which also keeps the remainder below from dividing by
  // zero. The 64-bit type makes the product with the weight's size 64-bit too. The record itself
  // is not changed.
  const int64_t group_num = std::max(ctrl->group_num, 1);
  // Four dimensions have been confirmed for all three matrices, so indices 0 and 1 exist in each
  // of these arrays.
  const int32_t *const input_sizes = KEPO_Matrix_Sizes(input), *const output_sizes = KEPO_Matrix_Sizes(output);
  const int32_t *const weight_sizes = KEPO_Matrix_Sizes(weight);
  ALG_CHECK(input_sizes[0] == output_sizes[0]);
  // With 32 input channels, 64 output channels and 4 groups, the weight must have 64 in dimension
  // 0 and 8 in dimension 1: 8 * 4 = 32, and 64 divides by 4 without a remainder.
  ALG_CHECK(input_sizes[1] == weight_sizes[1] * group_num);
  ALG_CHECK(output_sizes[1] % group_num == 0);
  ALG_CHECK(output_sizes[1] == weight_sizes[0]);
  ALG_CHECK_TEXT(KEPO_Matrix_Type(input) == KEPO_MATRIX_32F, "input_type == KEPO_MATRIX_32F");
  ALG_CHECK_TEXT(KEPO_Matrix_Type(output) == KEPO_MATRIX_32F, "output_type == KEPO_MATRIX_32F");
  ALG_CHECK_TEXT(KEPO_Matrix_Type(weight) == KEPO_MATRIX_32F, "weight_type == KEPO_MATRIX_32F");
  // CHECK_CHANNEL_VECTOR reads output_sizes by name, so it can only be used after that is set. For
  // 64 output channels each vector must have exactly 64 floats.
  if (scale) CHECK_CHANNEL_VECTOR(scale);
  if (bias) CHECK_CHANNEL_VECTOR(bias);
  return algutils::run(handle, &AlgUtilsPlatform::Convolution2D, input, output, weight, scale, bias, ctrl);
}
