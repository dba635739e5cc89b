// The NEON back end of the picture library. Arguments and results are those of the entries with the suffix _c in
// img_preprocess.h, but the bytes differ: weights are sixteenths, colour factors have 6 or 7 bits and their sums are
// cut, and the chroma of a block is that of its last pixel. They are the same on every processor.
#pragma once

#include "algutils/include/img_preprocess.h"

extern "C" {

// Always bilinear; for grey, 4:2:0 and 24-bit RGB pictures, else -1.
int ZQYRA_ImageResize_arm(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void *platform);
int ZQYRA_ImageResizeExt_arm(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, zqyra_pic_tag *dst,
                             const zqyra_rect_tag *dst_rects, int32_t num, const zqyra_image_resize_param_tag *param);
int BilinearResize_arm(const zqyra_pic_tag *src_pics, const zqyra_pic_tag *dst_pics, int32_t index);
// One plane of 1 to 3 channels. Bad sizes are logged, and the destination is untouched.
void ResizeBilinear_Single_armv8(const uint8_t *src, size_t srcWidth, size_t srcHeight, size_t srcStride, uint8_t *dst,
                                 size_t dstWidth, size_t dstHeight, size_t dstStride, size_t channelCount);

// Between NV21 and packed RGB the csc mode is BT.601 or full range, and another one gives -1. All other conversions are
// BT.601, whatever the mode. The first entry checks all pairs before it converts one.
int ZQYRA_ImageConvert_arm(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void *platform);
int ZQYRA_ImageConvertExt_arm(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, zqyra_pic_tag *dst,
                              const zqyra_rect_tag *dst_rects, int32_t num, const zqyra_image_resize_param_tag *param,
                              const void *platform);
// Null, and a line in the log: there is none for the pair. These kernels take a null record too.
cvt_cs_func find_cvt_cs_func_arm(uint32_t src_color_space, uint32_t dst_color_space);

// Entries of another chip: -1.
int ZQYRA_ImageResizeAndConvert_other(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void *platform);
int ZQYRA_ImageCopy_other(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void *platform);
int ZQYRA_SubmeanNormalize_other(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const float *mean_value,
                                 uint32_t mean_mode, uint32_t norm_mode, const void *platform);

}  // extern "C"
