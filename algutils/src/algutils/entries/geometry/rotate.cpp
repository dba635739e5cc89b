// The entry points that turn images: by quarters, by any angle, and about a diagonal or an axis.
#include <cmath>

#include "algutils/include/colorspace.h"
#include "algutils/src/algutils/common/geometry/orientation.h"
#include "algutils/src/algutils/common/warp/coefficients.h"
#include "algutils/src/algutils/entries/entry.h"
#include "algutils/src/algutils/entries/image_check.h"

namespace {

using yra::Where;
using RotateParam = zqyra_alg_utils_rotate_image_param_tag;

// Compares the sizes of pair i, crosswise if the operation exchanges the sides: a source of 640 x
// 480 then needs a destination of 480 x 640, and otherwise one of 640 x 480.
int checkSizes(Where where, const kepo_image_t *src, const kepo_image_t *dst, uint32_t i, bool exchanged) {
  if (exchanged) {
    ALG_CHECK_IN(where, KEPO_Image_Height(src[i]) == KEPO_Image_Width(dst[i]));
    ALG_CHECK_IN(where, KEPO_Image_Width(src[i]) == KEPO_Image_Height(dst[i]));
  } else {
    ALG_CHECK_IN(where, KEPO_Image_Width(src[i]) == KEPO_Image_Width(dst[i]));
    ALG_CHECK_IN(where, KEPO_Image_Height(src[i]) == KEPO_Image_Height(dst[i]));
  }
  return 0;
}

// Requires that the region of interest of both images in pair i is as large as the image itself.
int checkWholeRegions(Where where, const kepo_image_t *src, const kepo_image_t *dst, uint32_t i) {
  KEPO_Rect_t rect{};
  KEPO_Image_GetROI(src[i], &rect);
  // Both corners belong to the rectangle, hence the + 1: columns 0 to 639 make a width of 640.
  ALG_CHECK_IN(where, (rect.lr.x - rect.ul.x + 1) == KEPO_Image_Width(src[i]));
  ALG_CHECK_IN(where, (rect.lr.y - rect.ul.y + 1) == KEPO_Image_Height(src[i]));
  KEPO_Image_GetROI(dst[i], &rect);
  ALG_CHECK_IN(where, (rect.lr.x - rect.ul.x + 1) == KEPO_Image_Width(dst[i]));
  ALG_CHECK_IN(where, (rect.lr.y - rect.ul.y + 1) == KEPO_Image_Height(dst[i]));
  return 0;
}

// All pairs are like the first.
int checkTurnByAngle(Where where, const kepo_image_t *src, uint32_t num, const kepo_image_t *dst,
                     const RotateParam *ctrl) {
  // A range test on the enumeration, so the border modes that lie between constant and replicate
  // pass too.
  ALG_CHECK_IN(where, ctrl->border_type >= ZQYRA_ALG_UTILS_BORDER_CONSTANT &&
                          ctrl->border_type <= ZQYRA_ALG_UTILS_BORDER_REPLICATE);
  // Source and destination each have a size of their own here, as a turn by any angle may go into
  // a larger or smaller picture. What is fixed is that the later pairs repeat the sizes and matrix
  // counts of the first.
  const int src_width = KEPO_Image_Width(src[0]), src_height = KEPO_Image_Height(src[0]);
  const int dst_width = KEPO_Image_Width(dst[0]), dst_height = KEPO_Image_Height(dst[0]);
  const int src_matrix_num = KEPO_Image_MatrixNumber(src[0]), dst_matrix_num = KEPO_Image_MatrixNumber(dst[0]);
  const int firstSpace = KEPO_Image_ColorSpace(src[0]);
  // These formats keep luma and interleaved chroma apart, and turnByAngle turns plane by plane, so
  // both images must have the two matrices.
  if (firstSpace == KEPO_YRA_COLORSPACE_YUV420SP || firstSpace == KEPO_YRA_COLORSPACE_YUV420SP_VU) {
    ALG_CHECK_IN(where, src_matrix_num == 2 && dst_matrix_num == 2);
  }
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK_IN(where, src_width == KEPO_Image_Width(src[i]));
    ALG_CHECK_IN(where, src_height == KEPO_Image_Height(src[i]));
    ALG_CHECK_IN(where, dst_width == KEPO_Image_Width(dst[i]));
    ALG_CHECK_IN(where, dst_height == KEPO_Image_Height(dst[i]));
    // Looking at the source is enough, because the entry point has already found the destination's
    // colour space equal to it.
    const int cs = KEPO_Image_ColorSpace(src[i]);
    ALG_CHECK_IN(where, KEPO_YRA_COLORSPACE_RGB == cs || KEPO_YRA_COLORSPACE_BGR == cs || KEPO_YRA_COLORSPACE_Y == cs ||
                            KEPO_YRA_COLORSPACE_ARGB == cs || KEPO_YRA_COLORSPACE_ABGR == cs ||
                            KEPO_YRA_COLORSPACE_RGBA == cs || KEPO_YRA_COLORSPACE_BGRA == cs ||
                            KEPO_YRA_COLORSPACE_YUV420SP == cs || KEPO_YRA_COLORSPACE_YUV420SP_VU == cs);
    ALG_CHECK_IN(where, src_matrix_num == KEPO_Image_MatrixNumber(src[i]));
    ALG_CHECK_IN(where, dst_matrix_num == KEPO_Image_MatrixNumber(dst[i]));
  }
  // NaN or infinity would spread into the coefficients of the map.
  ALG_CHECK_IN(where, std::isfinite(ctrl->angle));
  return 0;
}

// An image need not hold a plane as a 2-D matrix of its own, which is what the warp takes.
int showPlane(yra::OwnedMatrix &matrix, const yra::ImagePlane &plane) {
  // The matrix is laid over plane.data with the plane's own step, so padding at the end of a row
  // is stepped over. The channel count comes from the plane: interleaved chroma gives a matrix of
  // two channels.
  return KEPO_Matrix_SmartCreate(matrix.slot(), plane.rows, plane.cols, plane.step,
                                 KEPO_MATRIX_MAKETYPE(KEPO_MATRIX_8U, plane.channels), plane.data, nullptr,
                                 KEPO_BUFFER_F_PTR);
}

// The plane's samples take the border values from firstSample on.
int turnPlane(void *handle, const yra::ImagePlane &from, const yra::ImagePlane &to, const RotateParam &ctrl,
              int firstSample) {
  // The three matrices belong to the platform behind the handle and are bound by reference, so
  // each plane sets up the same three anew. What they held for the plane before is gone after
  // this.
  auto &[src, map, dst] = algutils::platformOf(handle)->turnMatrices;
  // Six doubles for a 2 x 3 map, the shape that checkAffineMap in warp.cpp asks for when no point
  // pairs are given.
  double coefficients[6] = {};
  ALG_CHECK_STATUS(showPlane(src, from));
  ALG_CHECK_STATUS(showPlane(dst, to));
  ALG_CHECK_STATUS(
      KEPO_Matrix_SmartCreate(map.slot(), 2, 3, 0, KEPO_MATRIX_64F, coefficients, nullptr, KEPO_BUFFER_F_PTR));
  // The sizes are those of the plane, not of the image, so a chroma plane of half the width and
  // height gets a map that fits it. The scale of 1.0 turns without resizing.
  ALG_CHECK_STATUS(get_rotate_matrix(from.cols, from.rows, to.cols, to.rows, map, ctrl.angle, 1.0));
  // Flags of 0 set neither the inverse map nor the point pairs. The empty braces zero the border
  // values, of which the copy below may fill just a part, and what follows them.
  zqyra_alg_utils_warp_param_tag warp{0, ctrl.border_type, {}, {}};
  // The image's border values are listed across its planes. With firstSample 1, border_value[1]
  // and border_value[2] land in borderValue[0] and borderValue[1], which are the two chroma
  // samples of a YUV420SP image; the places left at the end stay 0.
  std::copy(ctrl.border_value + firstSample, std::end(ctrl.border_value), warp.borderValue);
  // This calls the kernel directly and not through ZQYRA_ALG_Utils_WarpAffine, so the checks of
  // that entry point do not run. The matrices built above have to meet the kernel's needs by
  // themselves.
  return algutils::run(handle, &AlgUtilsPlatform::WarpAffine, src.slot(), 1u, map.slot(), dst.slot(), &warp);
}

// A plane that fails does not stop the others.
int turnByAngle(void *handle, const kepo_image_t *src, uint32_t num, const kepo_image_t *dst, const RotateParam &ctrl) {
  // Results are joined by OR, so 0 comes out just when everything succeeded. After several
  // failures the value may match none of them: -2 | -3 is -1.
  int status = 0;
  for (uint32_t i = 0; i < num; ++i) {
    // Both views are made inside the loop and so live until the planes of this pair have been
    // turned.
    const yra::ImageView from = yra::openImage(src[i], yra::Access::read);
    const yra::ImageView to = yra::openImage(dst[i], yra::Access::write);
    if (!from || !to) status |= -1;
    // The plane index k also serves as the first border value. That fits the accepted formats,
    // where a plane after the first occurs in YUV420SP and comes after a single sample of luma.
    for (int k = 0; k < std::min(from.count, to.count); ++k) {
      status |= turnPlane(handle, from.planes[k], to.planes[k], ctrl, k);
    }
  }
  return status;
}

}  // namespace

// Leads two ways. The fixed turns go to the RotateImage kernel as one batch; a turn by any angle
// is made here out of affine warps, one for each plane.
int ZQYRA_ALG_Utils_RotateImage(void *handle, const kepo_image_t *src, uint32_t num, kepo_image_t *dst,
                                zqyra_alg_utils_rotate_image_param_tag *ctrl) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(dst != NULL);
  ALG_CHECK(ctrl != NULL);
  // Regions are not taken by this entry point, neither for the source nor for the destination.
  ALG_CHECK(ctrl->src_roi_flag == 0);
  ALG_CHECK(ctrl->dst_roi_flag == 0);
  ALG_CHECK(ctrl->mode >= ZQYRA_ALG_UTILS_ROTATE_90_CLOCKWISE && ctrl->mode < ZQYRA_ALG_UTILS_ROTATE_ANGLE_ANCHOR);
  ALG_CHECK(num > 0 && num <= 1024);
  const bool byAngle = ctrl->mode == ZQYRA_ALG_UTILS_ROTATE_ANGLE;
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK_STATUS(algutils::checkByteImages(YRA_HERE, src, dst, i));
    ALG_CHECK(KEPO_Image_ColorSpace(src[i]) == KEPO_Image_ColorSpace(dst[i]));
    // A fixed turn determines the size of the destination, while a turn by an angle leaves it to
    // the caller, so the comparison is made for the first kind alone.
    if (!byAngle) ALG_CHECK_STATUS(checkSizes(YRA_HERE, src, dst, i, yra::orientation::isQuarterTurn(ctrl->mode)));
  }
  if (!byAngle) return algutils::run(handle, &AlgUtilsPlatform::RotateImage, src, num, dst, ctrl);
  // This reads the first pair before its own loop, so it must come after the loop above, which has
  // found the images valid.
  ALG_CHECK_STATUS(checkTurnByAngle(YRA_HERE, src, num, dst, ctrl));
  return turnByAngle(handle, src, num, dst, *ctrl);
}

// Turns, flips or transposes a batch by one mode. Unlike ZQYRA_ALG_Utils_RotateImage it has no
// flags for regions, and instead requires that the images' regions cover them.
int ZQYRA_ALG_Utils_TransformImage(void *handle, const kepo_image_t *src, uint32_t num, kepo_image_t *dst,
                                   uint32_t mode) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(dst != NULL);
  ALG_CHECK(mode >= ZQYRA_ALG_UTILS_TRANSFORM_ROTATE_90 && mode < ZQYRA_ALG_UTILS_TRANSFORM_MODE_NUM);
  ALG_CHECK(num > 0 && num <= 1024);
  // The order of the enumeration counts here: the transpose and each mode numbered above it is
  // taken to exchange width and height.
  const bool exchangesSides = yra::orientation::isQuarterTurn(mode) || mode >= ZQYRA_ALG_UTILS_TRANSFORM_TRANSPOSE;
  bool anyFlipped = false;
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK_STATUS(algutils::checkByteImages(YRA_HERE, src, dst, i));
    const int src_colorspace = KEPO_Image_ColorSpace(src[i]), dst_colorspace = KEPO_Image_ColorSpace(dst[i]);
    ALG_CHECK(src_colorspace == dst_colorspace);
    ALG_CHECK_STATUS(checkSizes(YRA_HERE, src, dst, i, exchangesSides));
    ALG_CHECK_STATUS(checkWholeRegions(YRA_HERE, src, dst, i));
    // One such image is enough to send the whole batch the other way below, since a batch goes to
    // a single kernel.
    anyFlipped |= yra::orientation::isFlipped(src_colorspace);
  }
  zqyra_alg_utils_image_flip_param_tag flip{};
  // The mode equals at most one of the two constants, so at most one flag is set, and for turns
  // and transposes none is.
  flip.vertical_flip = mode == ZQYRA_ALG_UTILS_TRANSFORM_FLIP_VERTICAL;
  flip.horizontal_flip = mode == ZQYRA_ALG_UTILS_TRANSFORM_FLIP_HORIZONTAL;
  // A plain flip of colour spaces that isFlipped picks out goes to the ImageFlip kernel. With any
  // other mode the same images stay with TransformImage.
  if (anyFlipped && (flip.vertical_flip || flip.horizontal_flip)) {
    return algutils::run(handle, &AlgUtilsPlatform::ImageFlip, src, num, dst, &flip);
  }
  return algutils::run(handle, &AlgUtilsPlatform::TransformImage, src, num, dst, mode);
}
