// The checked entries.
#include "algutils/include/alg_log.h"
#include "algutils/include/img_preprocess_arm.h"

namespace {

int refused(yra::Where where, int status) {
  ALG_LOG_ERR_AT(where, "param invalid\n");
  return status;
}

}  // namespace

int ZQYRA_ImageResize(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void *platform) {
  const int status = image_resize_param_check(src, nullptr, dst, nullptr, num);
  if (status != 0) return refused(YRA_HERE, status);
  if (platform && ZQYRA_ImageResize_arm) return ZQYRA_ImageResize_arm(src, dst, num, platform);
  return ZQYRA_ImageResize_c(src, dst, num, platform);
}

int ZQYRA_ImageResizeExt(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, zqyra_pic_tag *dst,
                         const zqyra_rect_tag *dst_rects, int32_t num, const zqyra_image_resize_param_tag *param,
                         const void *platform) {
  const int status = param ? image_resize_param_check(src, src_rects, dst, dst_rects, num) : -2;
  if (status != 0) return refused(YRA_HERE, status);
  const zqyra_image_resize_param_tag own = *param;
  if (platform && ZQYRA_ImageResizeExt_arm) return ZQYRA_ImageResizeExt_arm(src, src_rects, dst, dst_rects, num, &own);
  return ZQYRA_ImageResizeExt_c(src, src_rects, dst, dst_rects, num, &own, platform);
}

int ZQYRA_ImageCopy(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void *platform) {
  const int status = image_copy_param_check(src, nullptr, dst, nullptr, num);
  return status != 0 ? refused(YRA_HERE, status) : ZQYRA_ImageCopy_c(src, dst, num, platform);
}

int ZQYRA_ImageCopyExt(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, zqyra_pic_tag *dst,
                       const zqyra_rect_tag *dst_rects, int32_t num, const void *platform) {
  const int status = image_copy_param_check(src, src_rects, dst, dst_rects, num);
  if (status != 0) return refused(YRA_HERE, status);
  return ZQYRA_ImageCopyExt_c(src, src_rects, dst, dst_rects, num, platform);
}

int ZQYRA_ImageConvert(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void *platform) {
  const int status = image_convert_param_check(src, nullptr, dst, nullptr, num);
  if (status != 0) return refused(YRA_HERE, status);
  if (platform && ZQYRA_ImageConvert_arm) return ZQYRA_ImageConvert_arm(src, dst, num, platform);
  return ZQYRA_ImageConvert_c(src, dst, num, nullptr);
}

int ZQYRA_ImageConvertExt(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, zqyra_pic_tag *dst,
                          const zqyra_rect_tag *dst_rects, int32_t num, const zqyra_image_resize_param_tag *param,
                          const void *platform) {
  const int status = param ? image_convert_param_check(src, src_rects, dst, dst_rects, num) : -2;
  if (status != 0) return refused(YRA_HERE, status);
  const zqyra_image_resize_param_tag own = *param;
  if (platform && ZQYRA_ImageConvertExt_arm) {
    return ZQYRA_ImageConvertExt_arm(src, src_rects, dst, dst_rects, num, &own, platform);
  }
  return ZQYRA_ImageConvertExt_c(src, src_rects, dst, dst_rects, num, &own, nullptr);
}
