// The entry points of motion and frequency: optical flow, the tracker of objects and the Fourier transform. Only the
// sparse flow has a unit that carries it out.
#include "algutils/include/inner/algutils/operation_handles.h"
#include "algutils/src/algutils/entries/entry.h"

namespace {

using yra::Where;

// Covers the first picture of each array, which is the full size one. Both must be 8-bit matrices
// of two dimensions with the same size.
int checkFullPictures(Where where, const kepo_matrix_t *prev_img, const kepo_matrix_t *next_img) {
  ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(*prev_img));
  ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(*next_img));
  ALG_CHECK_IN(where, KEPO_Matrix_Type(*prev_img) == KEPO_MATRIX_8U);
  ALG_CHECK_IN(where, KEPO_Matrix_Type(*next_img) == KEPO_MATRIX_8U);
  ALG_CHECK_IN(where, KEPO_Matrix_Ndims(*prev_img) == 2);
  ALG_CHECK_IN(where, KEPO_Matrix_Ndims(*next_img) == 2);
  const int level0_cols = KEPO_Matrix_Cols(*prev_img), level0_rows = KEPO_Matrix_Rows(*prev_img);
  ALG_CHECK_IN(where, KEPO_Matrix_Cols(*next_img) == level0_cols);
  ALG_CHECK_IN(where, KEPO_Matrix_Rows(*next_img) == level0_rows);
  return 0;
}

// Expects checkFullPictures to have passed, because it measures each level against the first
// picture without checking that one again.
int checkLevel(Where where, const kepo_matrix_t *prev_img, const kepo_matrix_t *next_img, int level) {
  ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(prev_img[level]));
  ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(next_img[level]));
  ALG_CHECK_IN(where, KEPO_Matrix_Type(prev_img[level]) == KEPO_MATRIX_8U);
  ALG_CHECK_IN(where, KEPO_Matrix_Type(next_img[level]) == KEPO_MATRIX_8U);
  ALG_CHECK_IN(where, KEPO_Matrix_Ndims(prev_img[level]) == 2);
  ALG_CHECK_IN(where, KEPO_Matrix_Ndims(next_img[level]) == 2);
  const int64_t cols = KEPO_Matrix_Cols(prev_img[level]), rows = KEPO_Matrix_Rows(prev_img[level]);
  ALG_CHECK_IN(where, KEPO_Matrix_Cols(next_img[level]) == cols);
  ALG_CHECK_IN(where, KEPO_Matrix_Rows(next_img[level]) == rows);
  const int level0_cols = KEPO_Matrix_Cols(*prev_img), level0_rows = KEPO_Matrix_Rows(*prev_img);
  // Each level must be an exact halving of the one before, with no rounding. For 640x480, level 3
  // has to be 80x60. A height of 1080 cannot have a level 4, since 1080 / 16 is 67.5 and no whole
  // number of rows multiplies back to it. The 64-bit sizes keep the product from wrapping.
  ALG_CHECK_IN(where, (cols * (1 << level)) == level0_cols && (rows * (1 << level)) == level0_rows);
  return 0;
}

}  // namespace

// Follows points from one picture to the next. The caller passes either two single pictures or two
// arrays that already hold the pyramids, and inputIsPyramid says which.
int ZQYRA_ALG_Utils_OpticalFlowPyrLK(void *handle, const kepo_matrix_t *prev_img, const kepo_matrix_t *next_img,
                                     kepo_matrix_t prev_pts, kepo_matrix_t next_pts, kepo_matrix_t status,
                                     kepo_matrix_t err, zqyra_alg_utils_opticalflow_pyrlk_param_tag *ctrl) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(prev_img != NULL);
  ALG_CHECK(next_img != NULL);
  ALG_CHECK(prev_pts != NULL);
  ALG_CHECK(status != NULL);
  ALG_CHECK(ctrl != NULL);
  // An odd window has a middle pixel, so it can be centred on a point.
  ALG_CHECK(ctrl->winSizeX >= 3 && ctrl->winSizeY >= 3 && (ctrl->winSizeX % 2) && (ctrl->winSizeY % 2));
  // The upper limit also bounds the shift in checkLevel to 1 << 5.
  ALG_CHECK(ctrl->maxLevel >= 0 && ctrl->maxLevel <= 5);
  ALG_CHECK(ctrl->flags == 0);
  ALG_CHECK_STATUS(checkFullPictures(YRA_HERE, prev_img, next_img));
  // Level 0 has been checked above, so the loop starts at 1. A maxLevel of 3 means four matrices
  // in each array. Without inputIsPyramid the loop body never runs and nothing beyond the first
  // element is read here.
  for (int level = 1; ctrl->inputIsPyramid && level <= ctrl->maxLevel; ++level) {
    ALG_CHECK_STATUS(checkLevel(YRA_HERE, prev_img, next_img, level));
  }
  ALG_CHECK(KEPO_Matrix_Is_Valid(prev_pts));
  ALG_CHECK(KEPO_Matrix_Is_Valid(next_pts));
  // One element is a pair of floats, the x and y of a point.
  ALG_CHECK(KEPO_Matrix_Type(prev_pts) == KEPO_MATRIX_32FC2);
  ALG_CHECK(KEPO_Matrix_Type(next_pts) == KEPO_MATRIX_32FC2);
  ALG_CHECK(KEPO_Matrix_Is_Valid(status));
  ALG_CHECK(KEPO_Matrix_Type(status) == KEPO_MATRIX_8U);
  // The error output is optional, and its checks apply only when the caller asks for it.
  if (err) {
    ALG_CHECK(KEPO_Matrix_Is_Valid(err));
    ALG_CHECK(KEPO_Matrix_Type(err) == KEPO_MATRIX_32F);
  }
  return algutils::run(handle, &AlgUtilsPlatform::OpticalFlowPyrLK, prev_img, next_img, prev_pts, next_pts, status, err,
                       ctrl);
}

// Dense flow: each pair of pictures gets a matrix with the same columns and rows and two floats
// per pixel. A pair of 1920x1080 needs a matrix of 1080 rows and 1920 columns.
int ZQYRA_ALG_Utils_OpticalFlowFarneback(void *handle, const kepo_image_t *src_prev, uint32_t num,
                                         const kepo_image_t *src_next, kepo_matrix_t *optical_flow,
                                         zqyra_alg_utils_opticalflow_farneback_parm_tag *ctrl) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(num >= 1);
  ALG_CHECK(src_prev != NULL);
  ALG_CHECK(src_next != NULL);
  ALG_CHECK(optical_flow != NULL);
  ALG_CHECK(ctrl != NULL);
  ALG_CHECK(ctrl->flow_width >= 1 && ctrl->flow_height >= 1);
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK(src_prev[i] != NULL);
    ALG_CHECK(src_next[i] != NULL);
    ALG_CHECK(optical_flow[i] != NULL);
    ALG_CHECK(KEPO_Matrix_Is_Valid(optical_flow[i]));
    ALG_CHECK(KEPO_Image_Width(src_prev[i]) == KEPO_Image_Width(src_next[i]));
    ALG_CHECK(KEPO_Image_Height(src_prev[i]) == KEPO_Image_Height(src_next[i]));
    ALG_CHECK(KEPO_Image_Width(src_prev[i]) == KEPO_Matrix_Cols(optical_flow[i]));
    ALG_CHECK(KEPO_Image_Height(src_prev[i]) == KEPO_Matrix_Rows(optical_flow[i]));
    ALG_CHECK(KEPO_Image_Type(src_prev[i]) == KEPO_MATRIX_8U);
    ALG_CHECK(KEPO_Image_Type(src_prev[i]) == KEPO_Image_Type(src_next[i]));
    ALG_CHECK(KEPO_Matrix_Type(optical_flow[i]) == KEPO_MATRIX_32FC2);
    // Both pictures are inputs. The name dst_cs stands for the colour space of the second one.
    const int src_cs = KEPO_Image_ColorSpace(src_prev[i]), dst_cs = KEPO_Image_ColorSpace(src_next[i]);
    ALG_CHECK(src_cs == dst_cs);
    // Testing the first picture is enough, as the line above has made the two equal.
    ALG_CHECK(src_cs == KEPO_YRA_COLORSPACE_Y || src_cs == KEPO_YRA_COLORSPACE_YUV420SP ||
              src_cs == KEPO_YRA_COLORSPACE_YUV420SP_VU || src_cs == KEPO_YRA_COLORSPACE_YUV420);
  }
  return algutils::run(handle, &AlgUtilsPlatform::OpticalFlow_Farneback, src_prev, num, src_next, optical_flow, ctrl);
}

// Source and destination agree in shape and element type for both directions, so a forward result
// has the form that an inverse call accepts.
int ZQYRA_ALG_Utils_FFT2D(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                          zqyra_alg_utils_fft_param_tag *ctrl) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(num >= 1);
  ALG_CHECK(src != NULL);
  ALG_CHECK(dst != NULL);
  ALG_CHECK(ctrl != NULL);
  ALG_CHECK(ctrl->direction == ZQYRA_ALG_UTILS_FFT_FORWARD || ctrl->direction == ZQYRA_ALG_UTILS_FFT_INVERSE);
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK_SAME_SHAPE(src[i], dst[i]);
    ALG_CHECK(KEPO_Matrix_Type(src[i]) == KEPO_Matrix_Type(dst[i]));
  }
  return algutils::run(handle, &AlgUtilsPlatform::FFT2D, src, num, dst, ctrl);
}

// Binds the process and destroy operations before it creates the tracker, because the two
// functions below skip the platform and call the slots of the tracker's own unit. The arguments
// are passed on as they come.
int ZQYRA_ALG_Utils_KCF_Create(void *arg1, void *arg2, void *algutils_handle) {
  ALG_CHECK(algutils_handle != NULL);
  algutils::platformOf(algutils_handle)->lazy_bind_kcf_process();
  algutils::platformOf(algutils_handle)->lazy_bind_kcf_destory();
  return algutils::run(algutils_handle, &AlgUtilsPlatform::kcf_create, arg1, arg2);
}

// Stays with the unit that the tracker names, even if the platform has bound the operation to
// another one since. The arguments go through unread.
int ZQYRA_ALG_Utils_KCF_Process(KcfTrackerHandle *tracker, void *arg1, void *arg2, void *arg3, int32_t arg4, void *arg5,
                                int32_t arg6) {
  ALG_CHECK(tracker != NULL);
  IAlgUtils &slots = *tracker->accunit;
  return algutils::guarded([&] { return slots.kcf_process(tracker, arg1, arg2, arg3, arg4, arg5, arg6); });
}

// Like the process call, this needs no library handle, as the tracker leads to its unit.
int ZQYRA_ALG_Utils_KCF_Destroy(KcfTrackerHandle *tracker) {
  ALG_CHECK(tracker != NULL);
  IAlgUtils &slots = *tracker->accunit;
  return algutils::guarded([&] { return slots.kcf_destory(tracker); });
}
