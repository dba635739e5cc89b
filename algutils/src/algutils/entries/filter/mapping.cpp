// Entry points of the operations that give each element a new value: arithmetic, thresholds, mappings and masks, the
// histogram and its equalisation, and the brightening of dark pictures.
#include <cmath>

#include "algutils/include/numbers.h"
#include "algutils/src/algutils/entries/filter/filter_checks.h"

// A table or a histogram: a vector of 256 entries, or one row of them.
#define CHECK_256_ENTRIES(MATRIX, NDIM)                           \
  do {                                                            \
    ALG_CHECK(NDIM == 1 || NDIM == 2);                            \
    if (NDIM == 1) ALG_CHECK(KEPO_Matrix_Size(MATRIX, 0) == 256); \
    if (NDIM == 2) ALG_CHECK(KEPO_Matrix_Size(MATRIX, 0) == 1);   \
    if (NDIM == 2) ALG_CHECK(KEPO_Matrix_Size(MATRIX, 1) == 256); \
  } while (0)

// The matrices of a mapping: pairs of 8U planes of one size, and their masks.
#define CHECK_MASKED_PAIRS(SRC, NUM, MASK, MASK_NUM, DST)             \
  do {                                                                \
    for (uint32_t i = 0; i < NUM; ++i) {                              \
      ALG_CHECK_GREY_PAIR(SRC[i], DST[i]);                            \
      ALG_CHECK_SAME_SIZE(SRC[i], DST[i]);                            \
    }                                                                 \
    ALG_CHECK_STATUS(checkMasks(YRA_HERE, SRC, NUM, MASK, MASK_NUM)); \
  } while (0)

namespace {

// NaN never equals itself, so it fails here, while an infinity passes because trunc leaves it
// unchanged. Callers therefore pair this test with a range or convert with care. 2.5 is refused
// (trunc gives 2), and -3.0 passes.
bool isWhole(float value) {
  return value == std::trunc(value);
}

// No mask, one for all sources, or one for each. The histogram tells of the sizes in other words.
int checkMasks(yra::Where where, const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *mask, uint32_t maskNum,
               const char *widthText = "mask_width == KEPO_Matrix_Cols(src[i])",
               const char *heightText = "mask_height == KEPO_Matrix_Rows(src[i])") {
  // Returns before mask is read, so a null list is fine with a count of 0. Otherwise the caller
  // must already have made sure that the list is not null and that maskNum is 1 or num: with 2
  // masks and 3 sources the loop would read mask[2].
  if (maskNum == 0) return 0;
  // A shared mask has its type and dimensions tested once, ahead of the loop, which then only
  // compares its size with each source.
  if (maskNum == 1) ALG_CHECK_GREY(where, mask[0]);
  for (uint32_t i = 0; i < num; ++i) {
    if (maskNum > 1) ALG_CHECK_GREY(where, mask[i]);
    // With maskNum 1 each source is measured against mask[0]; with 3 masks for 3 sources, source 2
    // is measured against mask[2].
    const kepo_matrix_t own = mask[maskNum > 1 ? i : 0];
    ALG_CHECK_AT(where, KEPO_Matrix_Cols(own) == KEPO_Matrix_Cols(src[i]), widthText);
    ALG_CHECK_AT(where, KEPO_Matrix_Rows(own) == KEPO_Matrix_Rows(src[i]), heightText);
  }
  // 0 tells the caller's ALG_CHECK_STATUS that the masks fit.
  return 0;
}

// The 16-to-8-bit conversion of ZQYRA_ALG_Utils_LinearMapping.
int narrowTo8Bits(yra::Where where, void *handle, const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *mask,
                  uint32_t maskNum, kepo_matrix_t *dst, const zqyra_alg_utils_linear_mapping_param_tag *ctrl) {
  // Reached from LinearMapping when bit16_range is not 0, after the pointers, the count and the
  // reserved fields have been tested. The rules differ from those of the 8-bit path: the bias must
  // fit a signed byte, and scale may be any whole number from 0 up instead of just 1 or -1.
  const float bias = ctrl->bias;
  ALG_CHECK_AT(where, isWhole(bias) && bias >= -128 && bias <= 127, "(int)bias == bias && bias >= -128 && bias <= 127");
  // Bit16ToBit8 takes no mask arguments, so a mask is refused here rather than silently dropped.
  ALG_CHECK_IN(where, mask == NULL);
  ALG_CHECK_IN(where, maskNum == 0);
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(src[i]));
    ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(dst[i]));
    // Signedness is tested separately for source and destination, so all four pairings pass, for
    // example 16SC1 into 8UC1.
    ALG_CHECK_IN(where, KEPO_Matrix_Type(src[i]) == KEPO_MATRIX_16SC1 || KEPO_Matrix_Type(src[i]) == KEPO_MATRIX_16UC1);
    ALG_CHECK_IN(where, KEPO_Matrix_Type(dst[i]) == KEPO_MATRIX_8SC1 || KEPO_Matrix_Type(dst[i]) == KEPO_MATRIX_8UC1);
    ALG_CHECK_IN(where, KEPO_Matrix_Rows(src[i]) == KEPO_Matrix_Rows(dst[i]));
    ALG_CHECK_IN(where, KEPO_Matrix_Cols(src[i]) == KEPO_Matrix_Cols(dst[i]));
  }
  // There is no upper limit, and isWhole lets an infinity through. That is why the call below
  // converts scale with saturate instead of a plain cast, which is undefined for a float outside
  // the range of the target type.
  ALG_CHECK_IN(where, isWhole(ctrl->scale) && ctrl->scale >= 0);
  ALG_CHECK_ALL_ROWS(src, num);
  ALG_CHECK_ALL_ROWS(dst, num);
  // The bias goes through int32_t first because casting a negative float straight to an unsigned
  // type is undefined. A bias of -3 becomes the int -3 and then 4294967293, the same bits, from
  // which the receiver can recover the sign.
  return algutils::run(handle, &AlgUtilsPlatform::Bit16ToBit8, src, num, dst, ctrl->bit16_range,
                       yra::saturate<uint32_t>(ctrl->scale), static_cast<uint32_t>(static_cast<int32_t>(bias)));
}

}  // namespace

// src2 may be null in the ABS and BITNOT modes; the other accepted modes need it. The result of
// run is handed back as it is, as in the other entry points here.
int ZQYRA_ALG_Utils_Arithmetic(void *handle, const kepo_matrix_t *src1, const kepo_matrix_t *src2, uint32_t num,
                               kepo_matrix_t *dst, zqyra_alg_utils_arithmetic_param_tag *ctrl) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src1 != NULL);
  ALG_CHECK(dst != NULL);
  ALG_CHECK(ctrl != NULL);
  ALG_CHECK(ctrl->mode >= 0 && ctrl->mode <= ZQYRA_ALG_UTILS_ARITHMETIC_MODE_NUMBER);
  ALG_CHECK(num > 0 && num <= 1024);
  // Both modes have enumerators that the other mode tests do not rule out, so they are refused by
  // name.
  ALG_CHECK(ctrl->mode != ZQYRA_ALG_UTILS_ARITHMETIC_MODE_MULTIPLY &&
            ctrl->mode != ZQYRA_ALG_UTILS_ARITHMETIC_MODE_DIVIDE);
  // ABS is the one mode whose destination may have another element type than src1, as the type
  // test in the loop is skipped for it. It also works without src2.
  const bool converts = ctrl->mode == ZQYRA_ALG_UTILS_ARITHMETIC_MODE_ABS;
  if (!converts && ctrl->mode != ZQYRA_ALG_UTILS_ARITHMETIC_MODE_BITNOT) ALG_CHECK(src2 != NULL);
  if (ctrl->mode == ZQYRA_ALG_UTILS_ARITHMETIC_MODE_ADDWEIGHTED) {
    ALG_CHECK(ctrl->alpha >= 0 && ctrl->alpha <= 1);
    ALG_CHECK(ctrl->beta >= 0 && ctrl->beta <= 1);
    // The sum is compared exactly, without a tolerance: 0.25 and 0.75 pass, 0.5 and 0.25 do not.
    ALG_CHECK((ctrl->alpha + ctrl->beta) == 1);
  }
  ALG_CHECK_RESERVED(ctrl);
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK_SAME_SHAPE(src1[i], dst[i]);
    // A src2 that is given must match src1 even in the modes that do not require it.
    if (src2) {
      ALG_CHECK_SAME_SHAPE(src1[i], src2[i]);
      ALG_CHECK(KEPO_Matrix_Type(src1[i]) == KEPO_Matrix_Type(src2[i]));
    }
    if (!converts) ALG_CHECK(KEPO_Matrix_Type(src1[i]) == KEPO_Matrix_Type(dst[i]));
  }
  ALG_CHECK_ALL_ROWS(src1, num);
  // Needs no test for a null src2, since the loop in the macro ends at once on a null list.
  ALG_CHECK_ALL_ROWS(src2, num);
  ALG_CHECK_ALL_ROWS(dst, num);
  return algutils::run(handle, &AlgUtilsPlatform::Arithmetic, src1, src2, num, dst, ctrl);
}

// The count comes after dst here, whereas LinearMapping and LutMapping take it before dst. The
// call to run keeps the same order.
int ZQYRA_ALG_Utils_Thresh(void *handle, const kepo_matrix_t *src, kepo_matrix_t *dst, uint32_t num,
                           zqyra_alg_utils_thresh_param_tag *ctrl) {
  ALG_CHECK_BATCH_AND_RECORD(handle, src, num, dst, ctrl);
  // Relies on the modes being numbered in one run from BINARY to ORI_MID_ORI; a new mode outside
  // that run would be refused.
  ALG_CHECK(ctrl->mode >= ZQYRA_ALG_UTILS_THRESH_MODE_BINARY && ctrl->mode <= ZQYRA_ALG_UTILS_THRESH_MODE_ORI_MID_ORI);
  ALG_CHECK_WHOLE(src, num);
  ALG_CHECK_WHOLE(dst, num);
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK_TEXT(KEPO_Matrix_Cols(src[i]) == KEPO_Matrix_Cols(dst[i]), "src_cols == dst_cols");
    ALG_CHECK_TEXT(KEPO_Matrix_Rows(src[i]) == KEPO_Matrix_Rows(dst[i]), "src_rols == dst_rols");
  }
  ALG_CHECK_ALL_ROWS(src, num);
  ALG_CHECK_ALL_ROWS(dst, num);
  return algutils::run(handle, &AlgUtilsPlatform::img_thresh_base, src, dst, num, ctrl);
}

// Serves two operations: bit16_range picks the 16-to-8-bit conversion, and 0 picks the mapping
// between 8U planes with optional masks.
int ZQYRA_ALG_Utils_LinearMapping(void *handle, const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *mask,
                                  uint32_t maskNum, kepo_matrix_t *dst,
                                  zqyra_alg_utils_linear_mapping_param_tag *ctrl) {
  ALG_CHECK_BATCH_AND_RECORD(handle, src, num, dst, ctrl);
  ALG_CHECK_RESERVED(ctrl);
  // Must come before the checks below, which would refuse valid conversions: they limit scale to 1
  // or -1 and require 8U planes on both sides.
  if (ctrl->bit16_range != 0) return narrowTo8Bits(YRA_HERE, handle, src, num, mask, maskNum, dst, ctrl);
  const float bias = ctrl->bias;
  const uint32_t wrap_mode = ctrl->wrap_mode;
  ALG_CHECK(ctrl->scale == 1.0f || ctrl->scale == -1.0f);
  ALG_CHECK_TEXT(isWhole(bias) && bias >= -255 && bias <= 255, "(int)bias == bias && bias >= -255 && bias <= 255");
  // checkMasks indexes the list on the strength of this rule, so it has to be tested before
  // CHECK_MASKED_PAIRS.
  ALG_CHECK(maskNum == 0 || maskNum == 1 || maskNum == num);
  ALG_CHECK(wrap_mode == ZQYRA_ALG_UTILS_DATA_WRAP_MODE_SATURATE ||
            wrap_mode == ZQYRA_ALG_UTILS_DATA_WRAP_MODE_TRUNCATE || wrap_mode == ZQYRA_ALG_UTILS_DATA_WRAP_MODE_ZIGZAG);
  // Guards the reads of mask[0] and mask[i] inside CHECK_MASKED_PAIRS. The opposite case, a list
  // with a count of 0, can wait until after it because checkMasks then returns without touching
  // the list.
  if (maskNum != 0) ALG_CHECK(mask != NULL);
  CHECK_MASKED_PAIRS(src, num, mask, maskNum, dst);
  if (maskNum == 0) ALG_CHECK(mask == NULL);
  ALG_CHECK_ALL_ROWS(src, num);
  ALG_CHECK_ALL_ROWS(dst, num);
  ALG_CHECK_ALL_ROWS(mask, maskNum);
  return algutils::run(handle, &AlgUtilsPlatform::LinearMapping, src, num, mask, maskNum, dst, ctrl);
}

// One table serves all pairs, so it is checked once, outside the loop over the planes.
int ZQYRA_ALG_Utils_LutMapping(void *handle, const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *mask,
                               uint32_t maskNum, kepo_matrix_t *dst, kepo_matrix_t lut) {
  ALG_CHECK_BATCH(handle, src, num, dst);
  ALG_CHECK(maskNum == 0 || maskNum == 1 || maskNum == num);
  ALG_CHECK(KEPO_Matrix_Is_Valid(lut));
  ALG_CHECK(KEPO_Matrix_Type(lut) == KEPO_MATRIX_8U);
  // The last dimension holds the 256 entries in both accepted forms: dimension 0 of a vector,
  // dimension 1 of a 1 x 256 row. A 256 x 1 column is refused.
  const int lut_ndim = KEPO_Matrix_Ndims(lut);
  CHECK_256_ENTRIES(lut, lut_ndim);
  ALG_CHECK_OPTIONAL(mask, maskNum);
  CHECK_MASKED_PAIRS(src, num, mask, maskNum, dst);
  // A step of 1 along the last dimension means that the entries lie next to each other, with no
  // gaps between them.
  ALG_CHECK(KEPO_Matrix_Stepi(lut, lut_ndim - 1) == 1);
  ALG_CHECK_ALL_ROWS(src, num);
  ALG_CHECK_ALL_ROWS(dst, num);
  ALG_CHECK_ALL_ROWS(mask, maskNum);
  return algutils::run(handle, &AlgUtilsPlatform::LutMapping, src, num, mask, maskNum, dst, lut);
}

// Reads height and width from the scope where it is used, so both must be declared before it.
#define CHECK_MASK_SIZE(MATRIX)                    \
  do {                                             \
    ALG_CHECK(KEPO_Matrix_Rows(MATRIX) == height); \
    ALG_CHECK(KEPO_Matrix_Cols(MATRIX) == width);  \
  } while (0)

// A single mask applies to the whole batch, so sources, destinations and reference planes must all
// have its size. The reference is either planes (ref) or numbers (refValue), with one for all
// pairs or one for each.
int ZQYRA_ALG_Utils_MaskHideOut(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t mask,
                                kepo_matrix_t *dst, const kepo_matrix_t *ref, uint32_t refNum, const float *refValue,
                                uint32_t refValueNum, kepo_matrix_t maskValue) {
  const yra::Where here = YRA_HERE;
  ALG_CHECK_BATCH(handle, src, num, dst);
  ALG_CHECK(refNum == 0 || refNum == 1 || refNum == num);
  ALG_CHECK(refValueNum == 0 || refValueNum == 1 || refValueNum == num);
  // Each comparison counts as 0 or 1, so exactly one kind of reference must be given. Counts of 3
  // and 0 add up to 1 and pass; 0 and 0 give 0, 1 and 1 give 2, and both are refused.
  ALG_CHECK((refNum != 0) + (refValueNum != 0) == 1);
  ALG_CHECK_OPTIONAL(ref, refNum);
  ALG_CHECK_OPTIONAL(refValue, refValueNum);
  ALG_CHECK(KEPO_Matrix_Is_Valid(maskValue));
  ALG_CHECK(KEPO_Matrix_Ndims(maskValue) == 1);
  ALG_CHECK(KEPO_Matrix_Type(maskValue) == KEPO_MATRIX_8U);
  // Size 0 is the whole length because the matrix was just found to have one dimension.
  const int maskValueNum = KEPO_Matrix_Size(maskValue, 0);
  ALG_CHECK(maskValueNum > 0 && maskValueNum <= 8);
  ALG_CHECK(KEPO_Matrix_Is_Valid(mask));
  ALG_CHECK(KEPO_Matrix_Ndims(mask) == 2);
  ALG_CHECK(KEPO_Matrix_Type(mask) == KEPO_MATRIX_8U);
  const int height = KEPO_Matrix_Rows(mask), width = KEPO_Matrix_Cols(mask);
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK_GREY_PAIR(src[i], dst[i]);
    CHECK_MASK_SIZE(src[i]);
    CHECK_MASK_SIZE(dst[i]);
    // Skips when there are no reference planes or one shared by several pairs; the shared one is
    // tested after the loop. With num 1 and refNum 1, ref[0] is tested in both places, which
    // changes nothing.
    if (refNum != num) continue;
    ALG_CHECK_GREY(here, ref[i]);
    CHECK_MASK_SIZE(ref[i]);
  }
  if (refNum == 1) {
    ALG_CHECK_GREY(here, ref[0]);
    CHECK_MASK_SIZE(ref[0]);
  }
  ALG_CHECK_ROWS(mask);
  ALG_CHECK_ALL_ROWS(src, num);
  ALG_CHECK_ALL_ROWS(dst, num);
  ALG_CHECK_ALL_ROWS(ref, refNum);
  return algutils::run(handle, &AlgUtilsPlatform::MaskHideOut, src, num, mask, dst, ref, refNum, refValue, refValueNum,
                       maskValue);
}

int ZQYRA_ALG_Utils_CalcHist(void *handle, const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *mask,
                             uint32_t maskNum, kepo_matrix_t *pHistOut, zqyra_alg_utils_calchist_info_tag *ctrl) {
  using yra_uint32_t = uint32_t;
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(pHistOut != NULL);
  ALG_CHECK(ctrl != NULL);
  ALG_CHECK(num > 0 && num <= 1024);
  ALG_CHECK(maskNum == 0 || maskNum == 1 || maskNum == num);
  ALG_CHECK_OPTIONAL(mask, maskNum);
  ALG_CHECK_RESERVED(ctrl);
  // Together with the tests in the loop this bounds each step from 1 to one less than the side. A
  // width of 640 allows steps 1 to 639, and a picture one pixel wide cannot pass.
  ALG_CHECK(ctrl->uiWSampStepM > 0 && ctrl->uiHSampStepN > 0);
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK(KEPO_Matrix_Is_Valid(src[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(pHistOut[i]));
    ALG_CHECK(KEPO_Matrix_Type(src[i]) == KEPO_MATRIX_8U);
    ALG_CHECK_TEXT(KEPO_Matrix_Type(pHistOut[i]) == KEPO_MATRIX_32S, "dst_type == KEPO_MATRIX_32S");
    ALG_CHECK_TEXT(KEPO_Matrix_Ndims(src[i]) == 2, "src_ndim == 2");
    ALG_CHECK(ctrl->uiWSampStepM < (yra_uint32_t)KEPO_Matrix_Cols(src[i]));
    ALG_CHECK(ctrl->uiHSampStepN < (yra_uint32_t)KEPO_Matrix_Rows(src[i]));
    const int dst_ndim = KEPO_Matrix_Ndims(pHistOut[i]);
    CHECK_256_ENTRIES(pHistOut[i], dst_ndim);
  }
  // Runs after the loop because it reads the rows and columns of the sources, which the loop has
  // by then found to be valid and two-dimensional.
  ALG_CHECK_STATUS(checkMasks(YRA_HERE, src, num, mask, maskNum, "mask_width == KEPO_Matrix_Size(src[i], src_ndim - 1)",
                              "mask_height == KEPO_Matrix_Size(src[i], src_ndim - 2)"));
  ALG_CHECK_ALL_ROWS(src, num);
  ALG_CHECK_ALL_ROWS(mask, maskNum);
  return algutils::run(handle, &AlgUtilsPlatform::calc_hist, src, num, mask, maskNum, pHistOut, ctrl);
}

int ZQYRA_ALG_Utils_CLAHE(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                          zqyra_alg_utils_CLAHE_param_tag *ctrl) {
  ALG_CHECK_BATCH(handle, src, num, dst);
  // The record is tested after the count here, hence the batch macro without a record.
  ALG_CHECK(ctrl != NULL);
  ALG_CHECK(ctrl->min_val >= 0 && ctrl->max_val <= 255);
  // With the line above this gives 0 <= min_val < max_val <= 255, so both values lie in the 8-bit
  // range without a test of each end.
  ALG_CHECK(ctrl->min_val < ctrl->max_val);
  ALG_CHECK(ctrl->number_x >= 2 && ctrl->number_x <= 64);
  ALG_CHECK(ctrl->number_y >= 2 && ctrl->number_y <= 64);
  ALG_CHECK(ctrl->number_bin >= 2 && ctrl->number_bin <= 256);
  // The upper limit follows number_bin: with 64 bins a limit of 64 passes and 65 does not.
  ALG_CHECK(ctrl->clip_limit > 1.0f && ctrl->clip_limit <= ctrl->number_bin);
  ALG_CHECK_RESERVED(ctrl);
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK_GREY_PAIR(src[i], dst[i]);
    const int height = KEPO_Matrix_Rows(src[i]), width = KEPO_Matrix_Cols(src[i]);
    ALG_CHECK(height == KEPO_Matrix_Rows(dst[i]));
    ALG_CHECK(width == KEPO_Matrix_Cols(dst[i]));
    // The grid must divide the picture evenly: with number_x 8 a width of 640 gives 80 columns
    // each, while 650 leaves 2 over and is refused. The lower limit of 2 above also keeps the
    // divisor from being 0.
    ALG_CHECK(width % ctrl->number_x == 0);
    ALG_CHECK(height % ctrl->number_y == 0);
  }
  ALG_CHECK_ALL_ROWS(src, num);
  ALG_CHECK_ALL_ROWS(dst, num);
  return algutils::run(handle, &AlgUtilsPlatform::CLAHE, src, num, dst, ctrl);
}

// Works on picture descriptors instead of matrices. Only the pointers and the count are tested
// here; the fields of the pictures and of the rectangle go on unread.
int ZQYRA_ALG_Utils_LElowlight(void *handle, const zqvis_pic_v2_tag *imageSrcVec, zqvis_pic_v2_tag *imageDstVec,
                               uint32_t uiImageNum, zqyra_rect_tag *rectRoi) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(imageSrcVec != NULL);
  ALG_CHECK(imageDstVec != NULL);
  ALG_CHECK(rectRoi != NULL);
  ALG_CHECK(uiImageNum > 0 && uiImageNum <= 1024);
  return algutils::run(handle, &AlgUtilsPlatform::IE_lowLight, imageSrcVec, imageDstVec, uiImageNum, rectRoi);
}
