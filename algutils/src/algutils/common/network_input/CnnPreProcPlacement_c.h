// Where the pictures of a network's input come from and where they go. All units place them with these functions.
//
// "align" other than 0 asks for even places and sizes, as colour spaces need them whose pixels share chroma. All answer
// 0 where nothing else is said.
#pragma once

#include "algutils/include/kepo_types.h"
#include "algutils/include/records/network.h"

extern "C" {

// The part of picture i that is taken: its rectangle; without rectangles all of it, or its region of interest.
int get_src_rect(KEPO_Rect_t *rect, const kepo_image_t *images, const KEPO_Rect_t *rects, int32_t i,
                 int32_t disable_roi, int32_t align);
// Whether source and destination need aligned places. Colour spaces are KEPO_YRA_COLORSPACE_*.
int get_cvt_flags(uint32_t *src_need_align, uint32_t *dst_need_align, int32_t src_cs, int32_t dst_cs,
                  uint32_t is_cvt_first);
// The place in the destination for a picture that keeps its shape; the mode is an is_fixed_scale.
int calc_fixed_scale_rect(int32_t mode, int32_t align, int32_t src_w, int32_t src_h, uint32_t dst_w, uint32_t dst_h,
                          uint32_t *x, uint32_t *y, uint32_t *w, uint32_t *h);
int rect_to_roi(const KEPO_Rect_t *rect, uint32_t align, uint32_t *x, uint32_t *y, uint32_t *w, uint32_t *h);

// Narrows a picture to a rectangle within it. Only those of gray, YUV 4:2:0 and RGB in any order get another start.
int crop_picture(zqyra_pic_tag *picture, uint32_t x, uint32_t y, uint32_t w, uint32_t h);

// Tells the caller, in dst_fill_result, what kind of border the input may have got.
int set_dst_fill_flag(const kepo_image_t *images, const CNNPreProcessParam *param,
                      zqyra_alg_utils_cnnpre_param_tag *ctrl);
// 1: all images, two or more, are one picture in the same memory.
int allImagesShareBuffers(const kepo_image_t *images, int32_t count);

}  // extern "C"

namespace yra {

// The rectangles of a call, by its dst_rect_flag. Null: there are none.
struct InputRects {
  const KEPO_Rect_t *src;
  const KEPO_Rect_t *dst;

  InputRects(const KEPO_Rect_t *rects, uint32_t num, uint32_t flag)
      : src(flag == 1 ? nullptr : rects),
        dst(flag == 1            ? rects
            : flag == 2 && rects ? rects + num
                                 : nullptr) {}
};

}  // namespace yra
