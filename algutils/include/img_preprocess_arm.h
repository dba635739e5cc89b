// The picture library on ARM's vector unit: bilinear resize and conversion of 8-bit pictures. Its bytes differ a little
// from the portable ones. The entries of img_preprocess.h call it when they are given a platform, and do their portable
// work where a build has no such unit.
#pragma once

#include "algutils/include/img_preprocess.h"

#define YRA_OPTIONAL __attribute__((weak))

extern "C" {

// The pictures' own start points and sizes. Always bilinear, as the next one.
int ZQYRA_ImageResize_arm(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void *platform) YRA_OPTIONAL;
int ZQYRA_ImageResizeExt_arm(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, zqyra_pic_tag *dst,
                             const zqyra_rect_tag *dst_rects, int32_t num,
                             const zqyra_image_resize_param_tag *param) YRA_OPTIONAL;
int ZQYRA_ImageConvert_arm(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num,
                           const void *platform) YRA_OPTIONAL;
// A null record: BT.601.
int ZQYRA_ImageConvertExt_arm(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, zqyra_pic_tag *dst,
                              const zqyra_rect_tag *dst_rects, int32_t num, const zqyra_image_resize_param_tag *param,
                              const void *platform) YRA_OPTIONAL;

// One plane of 1 to 3 channels.
void ResizeBilinear_Single_armv8(const uint8_t *src, uint64_t src_w, uint64_t src_h, uint64_t src_stride, uint8_t *dst,
                                 uint64_t dst_w, uint64_t dst_h, uint64_t dst_stride, uint64_t channels) YRA_OPTIONAL;
// The picture at an index of both arrays.
int BilinearResize_arm(const zqyra_pic_tag *src_pics, const zqyra_pic_tag *dst_pics, int32_t index) YRA_OPTIONAL;
cvt_cs_func find_cvt_cs_func_arm(uint32_t src_color_space, uint32_t dst_color_space) YRA_OPTIONAL;

// Of another chip: they refuse.
int ZQYRA_ImageResizeAndConvert_other(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num,
                                      const void *platform) YRA_OPTIONAL;
int ZQYRA_ImageCopy_other(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void *platform) YRA_OPTIONAL;
int ZQYRA_SubmeanNormalize_other(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const float *mean_value,
                                 uint32_t mean_mode, uint32_t norm_mode, const void *platform) YRA_OPTIONAL;

}  // extern "C"

#undef YRA_OPTIONAL
