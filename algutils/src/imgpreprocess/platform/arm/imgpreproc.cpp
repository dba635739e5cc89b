// The entries of the NEON back end.
#include "algutils/include/alg_log.h"
#include "algutils/include/img_preprocess_arm.h"
#include "algutils/src/imgpreprocess/common/image.h"
#include "algutils/src/imgpreprocess/platform/arm/back_end.h"

namespace {

// Resizes one pair. The callers index the arrays themselves and pass single pictures, hence the
// count of 1 below.
int resizePicture(const zqyra_pic_tag &src, const zqyra_rect_tag *srcRect, const zqyra_pic_tag &dst,
                  const zqyra_rect_tag *dstRect, const zqyra_image_resize_param_tag &param) {
  // The name is fixed, so messages read the same whether the call came through BilinearResize_arm
  // or ZQYRA_ImageResizeExt_arm.
  const yra::Where where{"BilinearResize_arm", __LINE__};
  if (!yra::neon::canResize(src.image_info.color_space)) {
    ALG_LOG_ERR_AT(where, "Not support color space:%d\n", dst.image_info.color_space);
    return -1;
  }
  return yra::resizePictures(where, &src, srcRect, &dst, dstRect, 1, param, yra::neon::kResizer);
}

// convertPictures gets this function as its lookup, and find_cvt_cs_func_arm calls it too, so a
// missing pair is logged in the same words on both paths.
const yra::Conversion *findOrReport(uint32_t from, uint32_t to) {
  const yra::Conversion *const conversion = yra::neon::findConversion(from, to);
  const yra::Where where{"find_cvt_cs_func_arm", __LINE__};
  if (!conversion) ALG_LOG_ERR_AT(where, "Not support convert color %d -> %d\n", from, to);
  return conversion;
}

int notSupported(yra::Where where) {
  ALG_LOG_ERR_AT(where, "Not support.\n");
  return -1;
}

}  // namespace

// What counts is the number of interleaved channels in a plane: one for grey, Y and separate
// planes, two for the chroma of NV12 and NV21, three for packed RGB. kResizer takes just these.
bool yra::neon::canResize(uint32_t colorSpace) {
  return colorSpace == ZQYRA_COLORSPACE_GRAY || colorSpace == ZQYRA_COLORSPACE_I420 ||
         colorSpace == ZQYRA_COLORSPACE_NV12 || colorSpace == ZQYRA_COLORSPACE_NV21 || isPackedRgb(colorSpace) ||
         isPlanarRgb(colorSpace);
}

// Returns the converter without its mask of modes, so a caller that needs to know the modes has to
// use findConversion.
cvt_cs_func find_cvt_cs_func_arm(uint32_t src_color_space, uint32_t dst_color_space) {
  const yra::Conversion *const conversion = findOrReport(src_color_space, dst_color_space);
  return conversion ? conversion->convert : nullptr;
}

// There is no status to return: on a refusal the reason is only logged and dst stays as it was.
void ResizeBilinear_Single_armv8(const uint8_t *src, size_t srcWidth, size_t srcHeight, size_t srcStride, uint8_t *dst,
                                 size_t dstWidth, size_t dstHeight, size_t dstStride, size_t channelCount) {
  const yra::PlaneResize<uint8_t> plane{src, srcWidth, srcHeight, srcStride, dst, dstWidth, dstHeight, dstStride};
  if (channelCount < 1 || channelCount > 3) {
    ALG_LOG_ERR("channelCount only support[1,3], current is %zu\n", channelCount);
  } else if (std::min({srcWidth, srcHeight, dstWidth, dstHeight}) < 2) {
    // Each output sample blends two columns and two rows, hence the minimum of 2 for the source.
    ALG_LOG_ERR("srcWidth: %ld, srcHeight: %ld, dstWidth: %ld, dstHeight: %ld must be greater than or equal to 2 \n",
                srcWidth, srcHeight, dstWidth, dstHeight);
  } else if (!yra::neon::kResizer.reserve(plane, channelCount)) {
    ALG_LOG_ERR("no work memory\n");
  } else {
    // reserve must have succeeded first, on this thread and with the same sizes. The tables lie in
    // thread-local memory, and resize fetches them again without testing for null.
    yra::neon::kResizer.resize(plane, channelCount);
  }
}

// The braces pass value-initialised parameters, as ZQYRA_ImageResizeExt_arm does when its param is
// null.
int BilinearResize_arm(const zqyra_pic_tag *src_pics, const zqyra_pic_tag *dst_pics, int32_t index) {
  return resizePicture(src_pics[index], nullptr, dst_pics[index], nullptr, {});
}

// Stops at the first picture that fails. Those before it have already been resized.
int ZQYRA_ImageResize_arm(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void * /*platform*/) {
  for (int32_t i = 0; i < num; ++i) ALG_CHECK_STATUS(BilinearResize_arm(src, dst, i));
  return 0;
}

int ZQYRA_ImageResizeExt_arm(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, zqyra_pic_tag *dst,
                             const zqyra_rect_tag *dst_rects, int32_t num, const zqyra_image_resize_param_tag *param) {
  const zqyra_image_resize_param_tag used = param ? *param : zqyra_image_resize_param_tag{};
  for (int32_t i = 0; i < num; ++i) {
    const int status = resizePicture(src[i], yra::rectAt(src_rects, i), dst[i], yra::rectAt(dst_rects, i), used);
    if (status == 0) continue;
    // Logs the index too, since the status alone doesn't tell which picture of the batch failed.
    ALG_LOG_ERR("resize i:%d failed. ret:%d\n", i, status);
    return status;
  }
  return 0;
}

int ZQYRA_ImageConvert_arm(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void * /*platform*/) {
  // This entry has no argument for parameters, so they come from paramFromEnvironment(), once for
  // the whole batch.
  const zqyra_image_resize_param_tag param = yra::paramFromEnvironment();
  // All pairs are checked before the first is converted, so a bad pair at index 3 is refused while
  // pictures 0 to 2 are still untouched. Checking inside the conversion loop would lose that.
  for (int32_t i = 0; i < num; ++i) {
    const int status = image_valid_check(&src[i], &dst[i]);
    if (status == 0) continue;
    ALG_LOG_ERR("image_valid_check ret:%d\n", status);
    return status;
  }
  return yra::convertPictures(YRA_HERE, src, nullptr, dst, nullptr, num, param, findOrReport);
}

int ZQYRA_ImageConvertExt_arm(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, zqyra_pic_tag *dst,
                              const zqyra_rect_tag *dst_rects, int32_t num, const zqyra_image_resize_param_tag *param,
                              const void * /*platform*/) {
  // The copy gives convertPictures a structure to read even when the caller passes null.
  const zqyra_image_resize_param_tag used = param ? *param : zqyra_image_resize_param_tag{};
  return yra::convertPictures(YRA_HERE, src, src_rects, dst, dst_rects, num, used, findOrReport);
}

// This entry and the two below it ignore their arguments, write nothing to dst, and return -1.
int ZQYRA_ImageResizeAndConvert_other(const zqyra_pic_tag *, zqyra_pic_tag *, int32_t, const void *) {
  return notSupported(YRA_HERE);
}

int ZQYRA_ImageCopy_other(const zqyra_pic_tag *, zqyra_pic_tag *, int32_t, const void *) {
  return notSupported(YRA_HERE);
}

// YRA_HERE is written in each entry and not in notSupported, so the log points to the entry that
// was called.
int ZQYRA_SubmeanNormalize_other(const zqyra_pic_tag *, zqyra_pic_tag *, int32_t, const float *, uint32_t, uint32_t,
                                 const void *) {
  return notSupported(YRA_HERE);
}
