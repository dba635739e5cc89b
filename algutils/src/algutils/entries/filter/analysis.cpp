// Entry points of the operations that measure a picture: integral images, regions, lines, stereo points, and two that
// no unit carries out.
#include "algutils/src/algutils/common/filter/planes.h"
#include "algutils/src/algutils/common/filter/stereo.h"
#include "algutils/src/algutils/entries/filter/filter_checks.h"

namespace {

// What the two forms of the labelling demand of a source's results.
int checkLabels(yra::Where where, const kepo_matrix_t *src, const kepo_matrix_t *labels, const kepo_buffer_t *stats,
                uint32_t i) {
  // The label type decides how many records the statistics may have, so it is read together with
  // the buffer's size. The handles must have been shown valid, which CHECK_LABELLED_SOURCE does
  // before each call.
  const uint32_t labels_type = KEPO_Matrix_Type(labels[i]);
  const uint64_t buffer_size = KEPO_Buffer_Size(stats[i]);
  ALG_CHECK_IN(where,
               labels_type == KEPO_MATRIX_32S || labels_type == KEPO_MATRIX_16U || labels_type == KEPO_MATRIX_8U);
  ALG_CHECK_AT(where, algutils::hasPlainRows(src[i]),
               "KEPO_Matrix_Step(src[i]) % KEPO_Matrix_ElementSize(src[i]) == 0");
  // The step has to be a whole number of elements, or the division further down would round away a
  // remainder.
  ALG_CHECK_IN(where, KEPO_Matrix_Step(labels[i]) % KEPO_Matrix_ElementSize(labels[i]) == 0);
  // The buffer is read as an array of records, so a size that ends within a record is refused.
  ALG_CHECK_IN(where, buffer_size % sizeof(zqyra_alg_utils_CCL_output_label_info_t) == 0);
  // Measured in elements, a label row may not be longer than a source row. For 640 columns of
  // 32-bit labels the step can be at most 2560 bytes, which together with the equal widths
  // demanded by checkLabelSizes leaves no padding at the row ends.
  ALG_CHECK_IN(where,
               ((KEPO_Matrix_Step(labels[i]) / KEPO_Matrix_ElementSize(labels[i])) <= KEPO_Matrix_Cols(src[i])) &&
                   (KEPO_Matrix_Step(labels[i]) > 0));
  // The largest value of the label type limits the number of records: 255 for 8 bits and 65535 for
  // 16 bits. A buffer of 300 records is refused with 8-bit labels and accepted with 16-bit ones;
  // 32-bit labels set no limit here.
  if (labels_type == KEPO_MATRIX_8U) {
    ALG_CHECK_IN(where, buffer_size <= 255 * sizeof(zqyra_alg_utils_CCL_output_label_info_t));
  } else if (labels_type == KEPO_MATRIX_16U) {
    ALG_CHECK_IN(where, buffer_size <= 65535 * sizeof(zqyra_alg_utils_CCL_output_label_info_t));
  }
  return 0;
}

// A region's record has 16 bits for each coordinate.
int checkLabelSizes(yra::Where where, const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *labels) {
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK_IN(where, KEPO_Matrix_Rows(src[i]) == KEPO_Matrix_Rows(labels[i]));
    ALG_CHECK_IN(where, KEPO_Matrix_Cols(src[i]) == KEPO_Matrix_Cols(labels[i]));
    // 32767 is the largest value of a signed 16-bit number, so a side of 32767 passes and one of
    // 32768 does not.
    ALG_CHECK_IN(where, KEPO_Matrix_Rows(src[i]) <= 32767 && KEPO_Matrix_Cols(src[i]) <= 32767);
  }
  return 0;
}

// To what the result can hold, and for the standard transform to what it can find.
void lowerLineLimit(yra::Where where, kepo_matrix_t src, kepo_matrix_t dst,
                    zqyra_alg_utils_line_detect_info_param_tag &param) {
  // One line takes four elements of dst. With 4096 elements there is room for 1024 lines, and a
  // larger request is cut to that. With fewer than four elements the limit becomes 0, which
  // ZQYRA_ALG_Utils_LineDetect refuses afterwards.
  const int64_t elements = yra::filter::elementCount(dst);
  if (elements / 4 < param.max_line_number) {
    const int room = static_cast<int>(elements / 4);
    ALG_LOG_INFO_AT(where,
                    "max_line_number is %u while dst size is %d it should be less than %d,we protetct max_line_number "
                    "to %d\n",
                    param.max_line_number, static_cast<int>(elements), room, room);
    // The parameters are the caller's own record, taken by reference, so the lowered number is
    // still there after the call.
    param.max_line_number = room;
  }
  const int cols = KEPO_Matrix_Cols(src), rows = KEPO_Matrix_Rows(src);
  // The sum is made in 64 bits so that large sides cannot overflow it. A picture of 640 x 480
  // gives 360 * 1120 = 403200.
  const int64_t limit = 360 * (int64_t{cols} + rows);
  // The second limit is for the standard transform only; the other mode keeps what the size of dst
  // allowed. The capacity was applied first, so this step can only lower the number further.
  if (param.mode != ZQYRA_ALG_UTILS_LINE_DETECT_TYPE_HOUGH || limit < 0 || param.max_line_number <= limit) return;
  ALG_LOG_INFO_AT(where,
                  "ALG_Utils_LineDetect mode ALG_UTILS_LINE_DETECT_TYPE_HOUGH max_line_number %u while src_w %d src_h "
                  "%d,max_line_number should be less than 360*(src_w+src_h),we protetct it to %d\n",
                  param.max_line_number, cols, rows, static_cast<int>(limit));
  param.max_line_number = limit;
}

}  // namespace

// One of the two results of the integral, whose sizes are then at hand as NAME_width and NAME_height.
#define CHECK_SUMS(NAME)                                                                                  \
  do {                                                                                                    \
    ALG_CHECK(KEPO_Matrix_Is_Valid(NAME[i]));                                                             \
    const uint32_t dst_type = KEPO_Matrix_Type(NAME[i]);                                                  \
    ALG_CHECK(dst_type == KEPO_MATRIX_32S || dst_type == KEPO_MATRIX_32F || dst_type == KEPO_MATRIX_64F); \
    ALG_CHECK(KEPO_Matrix_Ndims(NAME[i]) == 2);                                                           \
    NAME##_width = KEPO_Matrix_Cols(NAME[i]), NAME##_height = KEPO_Matrix_Rows(NAME[i]);                  \
    ALG_CHECK((NAME##_width == width && NAME##_height == height) ||                                       \
              (NAME##_width == (width + 1) && NAME##_height == (height + 1)));                            \
  } while (0)

// Either result may be left out, but not both. Each has the size of its source or is larger by one
// in both directions, so a 640 x 480 source goes with 640 x 480 or 641 x 481 and not with 641 x
// 480.
int ZQYRA_ALG_Utils_Integral(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *sum,
                             kepo_matrix_t *sqsum, kepo_matrix_t *tilted) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(sum != NULL || sqsum != NULL);
  ALG_CHECK(num > 0 && num <= 1024);
  // A tilted array does not stop the call: it is reported and then not passed on, so its matrices
  // are left untouched.
  if (tilted) ALG_LOG_WARN("tilted temporarily not implemented.\n");
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK_GREY((YRA_HERE), src[i]);
    // Held in 64 bits, so that the width + 1 and height + 1 in CHECK_SUMS cannot overflow.
    const int64_t width = KEPO_Matrix_Cols(src[i]), height = KEPO_Matrix_Rows(src[i]);
    // CHECK_SUMS assigns these by pasting its argument's name before _width and _height. They are
    // declared outside the macro so that the two results can be compared after both have been
    // checked.
    int sum_width = 0, sum_height = 0, sqsum_width = 0, sqsum_height = 0;
    if (sum) CHECK_SUMS(sum);
    if (sqsum) CHECK_SUMS(sqsum);
    // Each result may pass on its own and still differ from the other: a 641 x 481 sum beside a
    // 640 x 480 sqsum is refused here.
    if (sum && sqsum) ALG_CHECK(sum_width == sqsum_width && sum_height == sqsum_height);
  }
  ALG_CHECK_ALL_ROWS(src, num);
  ALG_CHECK_ALL_ROWS(sum, num);
  ALG_CHECK_ALL_ROWS(sqsum, num);
  return algutils::run(handle, &AlgUtilsPlatform::Integral, src, num, sum, sqsum);
}

// Both forms of the labelling use this within their loops. It takes src, labels, stats and i from
// the surrounding function by name, so these names must be kept there. The argument also goes into
// the message as text, exactly as written at the call. A largest area above the element count is
// refused: for 640 x 480 the bound is 307200.
#define CHECK_LABELLED_SOURCE(MAX_AREA)                                                    \
  do {                                                                                     \
    ALG_CHECK(KEPO_Matrix_Is_Valid(src[i]));                                               \
    ALG_CHECK(KEPO_Matrix_Is_Valid(labels[i]));                                            \
    ALG_CHECK(KEPO_Buffer_Is_Valid(stats[i]));                                             \
    ALG_CHECK(KEPO_Matrix_Ndims(src[i]) == 2);                                             \
    ALG_CHECK_TEXT(MAX_AREA <= yra::filter::elementCount(src[i]),                          \
                   #MAX_AREA " <= (KEPO_Matrix_Rows(src[i]) * KEPO_Matrix_Cols(src[i]))"); \
  } while (0)

// Each of the three arrays has num entries, and entry i of one belongs to entry i of the others.
// The loop shows the handles to be valid before types and steps are asked for; the comparison of
// sizes follows for the whole batch.
int ZQYRA_ALG_Utils_CCL(void *handle, const kepo_matrix_t *src, uint32_t num, int32_t connectivity, int32_t min_area,
                        int32_t max_area, kepo_matrix_t *labels, kepo_buffer_t *stats) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(labels != NULL);
  ALG_CHECK(stats != NULL);
  ALG_CHECK(num > 0 && num <= 1024);
  // Together the two conditions keep both areas from being negative, and equal values are allowed.
  ALG_CHECK(max_area >= min_area && min_area >= 0);
  ALG_CHECK(connectivity == 4 || connectivity == 8);
  for (uint32_t i = 0; i < num; ++i) {
    CHECK_LABELLED_SOURCE(max_area);
    const uint32_t src_type = KEPO_Matrix_Type(src[i]);
    ALG_CHECK(src_type == KEPO_MATRIX_8U || src_type == KEPO_MATRIX_16U);
    ALG_CHECK_STATUS(checkLabels(YRA_HERE, src, labels, stats, i));
  }
  ALG_CHECK_WHOLE(src, num);
  ALG_CHECK_STATUS(checkLabelSizes(YRA_HERE, src, num, labels));
  return algutils::run(handle, &AlgUtilsPlatform::CCL, src, num, connectivity, min_area, max_area, labels, stats);
}

// This form takes its settings from a record and accepts only 8-bit sources, where the other also
// takes 16-bit ones. The demands on labels and statistics are the same, through the same helpers.
int ZQYRA_ALG_Utils_CCL2(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *labels,
                         kepo_buffer_t *stats, zqyra_alg_utils_ccl2_param_tag *ctrl) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(labels != NULL);
  ALG_CHECK(stats != NULL);
  ALG_CHECK(ctrl != NULL);
  ALG_CHECK(num > 0 && num <= 1024);
  ALG_CHECK(ctrl->max_area >= ctrl->min_area && ctrl->min_area >= 0);
  ALG_CHECK(ctrl->connectivity == 4 || ctrl->connectivity == 8);
  // Both this step and the initial area below must fit an unsigned 16-bit number, and 0 is refused
  // for each.
  ALG_CHECK(ctrl->ccl_step >= 1 && ctrl->ccl_step <= 65535);
  ALG_CHECK(ctrl->init_area > 0 && ctrl->init_area <= 65535);
  for (uint32_t i = 0; i < num; ++i) {
    CHECK_LABELLED_SOURCE(ctrl->max_area);
    ALG_CHECK_TEXT(KEPO_Matrix_Type(src[i]) == KEPO_MATRIX_8U, "src_type == KEPO_MATRIX_8U");
    ALG_CHECK_STATUS(checkLabels(YRA_HERE, src, labels, stats, i));
  }
  ALG_CHECK_STATUS(checkLabelSizes(YRA_HERE, src, num, labels));
  return algutils::run(handle, &AlgUtilsPlatform::CCL2, src, num, labels, stats, ctrl);
}

// The order matters: both matrices must be valid before lowerLineLimit reads their sizes, and the
// number of lines is tested once before and once after it.
int ZQYRA_ALG_Utils_LineDetect(void *handle, kepo_matrix_t src, kepo_matrix_t dst,
                               zqyra_alg_utils_line_detect_info_param_tag *line_detect_param) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(dst != NULL);
  ALG_CHECK(KEPO_Matrix_Is_Valid(dst));
  ALG_CHECK(src != NULL);
  ALG_CHECK(KEPO_Matrix_Is_Valid(src));
  ALG_CHECK(line_detect_param != NULL);
  // A zero from the caller is refused here; a zero that comes from a small dst is caught by the
  // second test.
  ALG_CHECK(line_detect_param->max_line_number > 0);
  // This may write to the caller's record even if a later check refuses the call. The mode has not
  // been validated yet, which does no harm, as the helper only compares it with the standard
  // transform.
  lowerLineLimit(YRA_HERE, src, dst, *line_detect_param);
  // Only the standard transform needs the table, so the probabilistic mode may leave it null.
  if (line_detect_param->mode == ZQYRA_ALG_UTILS_LINE_DETECT_TYPE_HOUGH) {
    ALG_CHECK(line_detect_param->hough_rho_theta_table != NULL);
  }
  ALG_CHECK(ZQYRA_ALG_UTILS_LINE_DETECT_TYPE_HOUGH == line_detect_param->mode ||
            ZQYRA_ALG_UTILS_LINE_DETECT_TYPE_HOUGHP == line_detect_param->mode);
  ALG_CHECK(line_detect_param->max_line_number > 0);  // no room for a single line
  ALG_CHECK_GREY((YRA_HERE), src);
  ALG_CHECK_ROWS(src);
  ALG_CHECK(KEPO_Matrix_Type(dst) == KEPO_MATRIX_32S);
  return algutils::run(handle, &AlgUtilsPlatform::LineDetect, src, dst, line_detect_param);
}

// Null matrices are refused one by one, so that the failed check names the argument. Questions
// that involve several matrices, the disparity and the parameters together are left to
// checkStereo.
int ZQYRA_ALG_Utils_StereoMapping(void *handle, kepo_matrix_t epis_mat, kepo_matrix_t mid_warp_mat,
                                  kepo_matrix_t epis_num_mat, kepo_matrix_t epi_right_mat, kepo_matrix_t epi_xt1yt1_mat,
                                  const uint16_t *disparity, zqyra_alg_utils_stereo_mapping_param_tag *param) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(param != NULL);
  ALG_CHECK(epis_mat != NULL);
  ALG_CHECK(mid_warp_mat != NULL);
  ALG_CHECK(epis_num_mat != NULL);
  ALG_CHECK(epi_right_mat != NULL);
  ALG_CHECK(epi_xt1yt1_mat != NULL);
  // The braces build the argument in place, so the values must stay in the order that
  // checkStereo's parameter type expects.
  ALG_CHECK_STATUS(yra::filter::checkStereo({epis_mat, mid_warp_mat, epis_num_mat, epi_right_mat, disparity, param}));
  return algutils::run(handle, &AlgUtilsPlatform::StereoMapping, epis_mat, mid_warp_mat, epis_num_mat, epi_right_mat,
                       epi_xt1yt1_mat, disparity, param);
}

// The macro reads src_width and src_height from the scope where it is used, so they must be
// declared before it in the loop body.
#define CHECK_SOURCE_SIZE(MATRIX)                      \
  do {                                                 \
    ALG_CHECK(src_width == KEPO_Matrix_Cols(MATRIX));  \
    ALG_CHECK(src_height == KEPO_Matrix_Rows(MATRIX)); \
  } while (0)

// Every array has num entries. For each source, the factor, foreground, background and
// matched-model matrices must have its size, so that their elements correspond; model_info is a
// buffer and has only its validity tested here.
int ZQYRA_ALG_Utils_GMM2_IVE(void *handle, const kepo_matrix_t *src, const kepo_matrix_t *factor, int32_t num,
                             kepo_matrix_t *fg, kepo_matrix_t *bg, kepo_matrix_t *match_model,
                             kepo_buffer_t *model_info, zqyra_alg_utils_gmm2_ive_param_tag *ctrl) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(factor != NULL);
  ALG_CHECK(fg != NULL);
  ALG_CHECK(bg != NULL);
  ALG_CHECK(match_model != NULL);
  ALG_CHECK(model_info != NULL);
  ALG_CHECK(num > 0 && num <= 1024);
  ALG_CHECK(ctrl != NULL);
  ALG_CHECK_TEXT(ctrl->model_num != 0, "(ctrl->model_num >= 1 || ctrl->model_num >= 5)");
  for (int32_t i = 0; i < num; ++i) {
    ALG_CHECK(KEPO_Matrix_Is_Valid(src[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(factor[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(fg[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(bg[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(match_model[i]));
    ALG_CHECK(KEPO_Buffer_Is_Valid(model_info[i]));
    ALG_CHECK(KEPO_Matrix_Type(src[i]) == KEPO_MATRIX_8UC1);
    // The factor is the one 16-bit matrix of the set; the other four have a single 8-bit channel.
    ALG_CHECK(KEPO_Matrix_Type(factor[i]) == KEPO_MATRIX_16UC1);
    ALG_CHECK(KEPO_Matrix_Type(fg[i]) == KEPO_MATRIX_8UC1);
    ALG_CHECK(KEPO_Matrix_Type(bg[i]) == KEPO_MATRIX_8UC1);
    ALG_CHECK(KEPO_Matrix_Type(match_model[i]) == KEPO_MATRIX_8UC1);
    const int src_width = KEPO_Matrix_Cols(src[i]), src_height = KEPO_Matrix_Rows(src[i]);
    CHECK_SOURCE_SIZE(factor[i]);
    CHECK_SOURCE_SIZE(fg[i]);
    CHECK_SOURCE_SIZE(bg[i]);
    CHECK_SOURCE_SIZE(match_model[i]);
  }
  return algutils::run(handle, &AlgUtilsPlatform::GMM2_IVE, src, num, factor, fg, bg, match_model, model_info, ctrl);
}

// The two pictures must agree in colour space and have 8-bit elements, but their sizes are not
// compared, so they may differ. The pointers are tested first because the validity checks
// dereference them.
int ZQYRA_ALG_Utils_ImageFeaturePointMatch(void *handle, const kepo_image_t *src1, const kepo_image_t *src2,
                                           kepo_matrix_t *result,
                                           zqyra_alg_utils_image_feature_point_match_param_tag *param) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src1 != NULL);
  ALG_CHECK(src2 != NULL);
  ALG_CHECK(KEPO_Image_Is_Valid(*src1));
  ALG_CHECK(KEPO_Image_Is_Valid(*src2));
  ALG_CHECK(KEPO_Image_Type(*src1) == KEPO_MATRIX_8U);
  ALG_CHECK(KEPO_Image_Type(*src2) == KEPO_MATRIX_8U);
  ALG_CHECK(KEPO_Image_ColorSpace(*src1) == KEPO_Image_ColorSpace(*src2));
  return algutils::run(handle, &AlgUtilsPlatform::ImageFeaturePointMatch, src1, src2, result, param);
}
