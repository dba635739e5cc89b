// The entry points that keep a picture's size: flips and changes of colour space.
#include "algutils/src/algutils/entries/entry.h"
#include "algutils/src/algutils/entries/image_check.h"
#include "algutils/src/algutils/entries/overlap_check.h"

namespace {

using yra::Where;

struct Size {
  int32_t width, height;
};

// Both corners belong to the region, hence the 1: from x = 10 to x = 19 it is 10 wide. The region
// starts as zeros, so if KEPO_Image_GetROI writes nothing the size comes out as 1 x 1.
Size sizeOf(kepo_image_t image, bool ofRegion) {
  if (!ofRegion) return {KEPO_Image_Width(image), KEPO_Image_Height(image)};
  KEPO_Rect_t region{};
  KEPO_Image_GetROI(image, &region);
  return {region.lr.x - region.ul.x + 1, region.lr.y - region.ul.y + 1};
}

// The caller passes its own place in the code, so that a failure is tied to the entry point and
// not to this helper.
int checkSameSize(Where where, Size src, Size dst) {
  ALG_CHECK_AT(where, src.width == dst.width, "src_width == dst_width");
  ALG_CHECK_AT(where, src.height == dst.height, "src_height == dst_height");
  return 0;
}

int checkFlippedSpace(Where where, int src_cs, int dst_cs) {
  // Once the two are known to be equal, looking up the source's colour space in the list settles
  // the destination's as well.
  ALG_CHECK_IN(where, src_cs == dst_cs);
  ALG_CHECK_IN(where, src_cs == KEPO_YRA_COLORSPACE_YUV420SP || src_cs == KEPO_YRA_COLORSPACE_YUV420SP_VU ||
                          src_cs == KEPO_YRA_COLORSPACE_RGB || src_cs == KEPO_YRA_COLORSPACE_BGR ||
                          src_cs == KEPO_YRA_COLORSPACE_RGBP || src_cs == KEPO_YRA_COLORSPACE_BGRP ||
                          src_cs == KEPO_YRA_COLORSPACE_YUV420 || src_cs == KEPO_YRA_COLORSPACE_Y ||
                          src_cs == KEPO_YRA_COLORSPACE_BGRA || src_cs == KEPO_YRA_COLORSPACE_RGBA ||
                          src_cs == KEPO_YRA_COLORSPACE_ARGB || src_cs == KEPO_YRA_COLORSPACE_ABGR);
  return 0;
}

}  // namespace

int ZQYRA_ALG_Utils_ImageFlip(void *handle, const kepo_image_t *src, uint32_t num, kepo_image_t *dst,
                              zqyra_alg_utils_image_flip_param_tag *ctrl) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(dst != NULL);
  ALG_CHECK(ctrl != NULL);
  ALG_CHECK(num > 0 && num <= 1024);
  // The flags are held to 0 and 1 before sizeOf takes them as booleans. Both flips may be 0.
  ALG_CHECK(ctrl->src_roi == 0 || ctrl->src_roi == 1);
  ALG_CHECK(ctrl->dst_roi == 0 || ctrl->dst_roi == 1);
  ALG_CHECK(ctrl->vertical_flip == 0 || ctrl->vertical_flip == 1);
  ALG_CHECK(ctrl->horizontal_flip == 0 || ctrl->horizontal_flip == 1);
  ALG_CHECK_RESERVED(ctrl);
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK_STATUS(algutils::checkByteImages(YRA_HERE, src, dst, i));
    // This has to precede sizeOf, which reads the region without looking at the result of
    // KEPO_Image_GetROI. An image whose region is not in use need not have a valid one.
    if (ctrl->src_roi) ALG_CHECK(KEPO_Image_HasValidROI(src[i]) == 1);
    if (ctrl->dst_roi) ALG_CHECK(KEPO_Image_HasValidROI(dst[i]) == 1);
    // Each side is measured by its own flag, so a 64 x 64 region of a larger picture may be
    // flipped into a whole picture of 64 x 64.
    ALG_CHECK_STATUS(checkSameSize(YRA_HERE, sizeOf(src[i], ctrl->src_roi), sizeOf(dst[i], ctrl->dst_roi)));
    ALG_CHECK_STATUS(checkFlippedSpace(YRA_HERE, KEPO_Image_ColorSpace(src[i]), KEPO_Image_ColorSpace(dst[i])));
  }
  return algutils::run(handle, &AlgUtilsPlatform::ImageFlip, src, num, dst, ctrl);
}

int ZQYRA_ALG_Utils_MatrixCvtColor(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                                   zqyra_alg_utils_cvt_color_param_tag *ctrl) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(dst != NULL);
  ALG_CHECK(ctrl != NULL);
  ALG_CHECK(num > 0 && num <= 1024);
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK_SAME_SHAPE(src[i], dst[i]);
    const uint32_t src_type = KEPO_Matrix_Type(src[i]), dst_type = KEPO_Matrix_Type(dst[i]);
    // Equal types and a source of 8UC3 together mean that both sides hold three bytes per pixel.
    ALG_CHECK(src_type == dst_type);
    ALG_CHECK(src_type == KEPO_MATRIX_8UC3);
    ALG_CHECK(KEPO_Matrix_Step(src[i]) > 0);
    ALG_CHECK(KEPO_Matrix_Step(dst[i]) > 0);
  }
  return algutils::run(handle, &AlgUtilsPlatform::MatrixCvtColor, src, num, dst, ctrl);
}

int ZQYRA_ALG_Utils_ConvertCS(void *handle, const kepo_image_t *src, uint32_t num, kepo_image_t *dst, int32_t src_roi,
                              int32_t dst_roi, int32_t csc_mode) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(dst != NULL);
  ALG_CHECK(num > 0 && num <= 1024);
  ALG_CHECK(src_roi == 0 || src_roi == 1);
  ALG_CHECK(dst_roi == 0 || dst_roi == 1);
  ALG_CHECK(csc_mode >= 0 && csc_mode < ZQYRA_CSC_MODE_NUM);
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK_STATUS(algutils::checkByteImages(YRA_HERE, src, dst, i));
    ALG_CHECK_STATUS(checkSameSize(YRA_HERE, sizeOf(src[i], src_roi), sizeOf(dst[i], dst_roi)));
    // Overlap is judged on the areas that the flags select, not always on the whole pictures, so
    // the two flags must go with their own images.
    ALG_CHECK(!algutils::spoils(dst[i], dst_roi, src[i], src_roi));
  }
  // The batch takes one csc_mode, so all sources must share a colour space, and all destinations
  // another or the same. Entry 0 is the yardstick: num > 0 guarantees that it exists, and the loop
  // above has checked it by now.
  const int src_cs = KEPO_Image_ColorSpace(src[0]), dst_cs = KEPO_Image_ColorSpace(dst[0]);
  for (uint32_t i = 1; i < num; ++i) {
    ALG_CHECK(src_cs == KEPO_Image_ColorSpace(src[i]));
    ALG_CHECK(dst_cs == KEPO_Image_ColorSpace(dst[i]));
  }
  return algutils::run(handle, &AlgUtilsPlatform::ConvertCS, src, num, dst, src_roi, dst_roi, csc_mode);
}
