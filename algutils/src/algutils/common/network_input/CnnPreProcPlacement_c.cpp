/*
 * Works out which rectangle of a source is read, where it lands in the network's input and how a
 * picture's addresses move to a rectangle. get_cvt_flags tells which side needs even places, the
 * question behind the align arguments of the rectangle functions. KEPO_Rect_t has inclusive
 * corners, while x, y, w and h are a start and a size. No state is kept between calls.
 */
#include "algutils/src/algutils/common/network_input/CnnPreProcPlacement_c.h"

#include <initializer_list>

#include "algutils/include/colorspace.h"
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/letterbox.h"

namespace {

using yra::isKepoYuv420;

// Corners are inclusive: an even place is one to begin at, an odd one to end at.
void alignCorners(KEPO_Rect_t &rect) {
  // The upper left can only move outwards and the lower right only inwards: columns 5 to 8 become
  // 4 to 7, and 4 to 7 stay.
  rect.ul.x &= ~1;
  rect.ul.y &= ~1;
  rect.lr.x = ((rect.lr.x + 1) & ~1) - 1;
  rect.lr.y = ((rect.lr.y + 1) & ~1) - 1;
}

bool isPlain(int32_t colorSpace) {
  return colorSpace == KEPO_YRA_COLORSPACE_Y ||
         (colorSpace >= KEPO_YRA_COLORSPACE_RGB && colorSpace <= KEPO_YRA_COLORSPACE_BGRP);
}

void move(void *&address, size_t bytes) {
  // A null address stays null, so an absent plane does not turn into a wild address.
  if (address) address = static_cast<uint8_t *>(address) + bytes;
}

// How far the first sample lies from the plane's begin, for the first plane and the others.
struct PlaneOffsets {
  size_t first = 0;
  size_t others = 0;
};

PlaneOffsets offsetsOf(const zqyra_image_info_tag &info, size_t x, size_t y) {
  // y is halved before the multiplication, so that the offset is a whole number of chroma rows: y
  // = 5 gives row 2.
  const size_t row = y * info.stride, chromaRow = y / 2 * info.uv_stride;
  switch (info.color_space) {
    case ZQYRA_COLORSPACE_I420:
      return {row + x, chromaRow + x / 2};
    case ZQYRA_COLORSPACE_NV12:
    case ZQYRA_COLORSPACE_NV21:
      // U and V lie in pairs, one pair for two columns, so x bytes lead to the right pair when x
      // is even; an odd x would begin in the middle of one.
      return {row + x, chromaRow + x};
    case ZQYRA_COLORSPACE_GRAY:
    case ZQYRA_COLORSPACE_RGB24P:
    case ZQYRA_COLORSPACE_BGR24P:
      return {row + x, row + x};
    case ZQYRA_COLORSPACE_RGB24:
    case ZQYRA_COLORSPACE_BGR24:
      return {row + 3 * x, 0};
    case ZQYRA_COLORSPACE_ARGB:
    case ZQYRA_COLORSPACE_RGBA:
    case ZQYRA_COLORSPACE_ABGR:
    case ZQYRA_COLORSPACE_BGRA:
      return {row + 4 * x, 0};
    default:
      return {};
  }
}

bool shareBuffers(kepo_matrix_t a, kepo_matrix_t b) {
  const auto cpu = [](kepo_matrix_t m) { return KEPO_Matrix_Has_Ptr(m) ? KEPO_Matrix_Ptr2(m, nullptr) : nullptr; };
  const auto hw = [](kepo_matrix_t m) { return KEPO_Matrix_Has_Ptr_HW(m) ? KEPO_Matrix_Ptr2_HW(m, nullptr) : nullptr; };
  return cpu(a) == cpu(b) && hw(a) == hw(b);
}

bool shareBuffers(kepo_image_t a, kepo_image_t b) {
  for (const auto property : {KEPO_Image_ColorSpace, KEPO_Image_Height, KEPO_Image_Width, KEPO_Image_MatrixNumber}) {
    if (property(a) != property(b)) return false;
  }
  for (int plane = 0; plane < KEPO_Image_MatrixNumber(a); ++plane) {
    if (!shareBuffers(KEPO_Image_Matrix(a, plane), KEPO_Image_Matrix(b, plane))) return false;
  }
  return true;
}

}  // namespace

int get_src_rect(KEPO_Rect_t *rect, const kepo_image_t *images, const KEPO_Rect_t *rects, int32_t i,
                 int32_t disable_roi, int32_t align) {
  if (rects) {
    *rect = rects[i];
  } else if (disable_roi) {
    *rect = {{0, 0}, {KEPO_Image_Width(images[i]) - 1, KEPO_Image_Height(images[i]) - 1}};
  } else {
    KEPO_Image_GetROI(images[i], rect);
  }
  if (align) alignCorners(*rect);
  return 0;
}

// From RGB to YUV 4:2:0 the destination is aligned in either order, the source only when the
// conversion comes first. From YUV 4:2:0 to RGB the source is aligned in either order, the
// destination only when the conversion comes last.
int get_cvt_flags(uint32_t *src_need_align, uint32_t *dst_need_align, int32_t src_cs, int32_t dst_cs,
                  uint32_t is_cvt_first) {
  const bool fromYuv = isKepoYuv420(src_cs), toYuv = isKepoYuv420(dst_cs);
  *src_need_align = *dst_need_align = 0;
  // Y has no chroma and the plain spaces share none between pixels, so any place will do.
  if ((fromYuv && dst_cs == KEPO_YRA_COLORSPACE_Y) || (isPlain(src_cs) && isPlain(dst_cs))) return 0;
  // Whatever is resized in the source's colour space has the source's needs.
  *src_need_align = fromYuv || (is_cvt_first && toYuv);
  *dst_need_align = toYuv || (!is_cvt_first && fromYuv);
  return 0;
}

int calc_fixed_scale_rect(int32_t mode, int32_t align, int32_t src_w, int32_t src_h, uint32_t dst_w, uint32_t dst_h,
                          uint32_t *x, uint32_t *y, uint32_t *w, uint32_t *h) {
  yra::Letterbox box = yra::letterbox(mode, align, src_w, src_h, dst_w, dst_h);
  if (mode != 0 && src_w == 0 && src_h == 0) box.width = 0;  // it has no shape to keep
  *x = box.x;
  *y = box.y;
  *w = box.width;
  *h = box.height;
  return 0;
}

int rect_to_roi(const KEPO_Rect_t *rect, uint32_t align, uint32_t *x, uint32_t *y, uint32_t *w, uint32_t *h) {
  // Works on a copy, so the caller's rectangle stays unaligned. With align, 5 to 8 gives a start
  // of 4 and a size of 7 - 4 + 1 = 4.
  KEPO_Rect_t aligned = *rect;
  if (align) alignCorners(aligned);
  *x = aligned.ul.x;
  *y = aligned.ul.y;
  *w = aligned.lr.x - aligned.ul.x + 1;
  *h = aligned.lr.y - aligned.ul.y + 1;
  return 0;
}

int crop_picture(zqyra_pic_tag *picture, uint32_t x, uint32_t y, uint32_t w, uint32_t h) {
  const PlaneOffsets offsets = offsetsOf(picture->image_info, x, y);
  // Both sets of addresses move by the same offsets. The strides stay, so a second crop counts
  // from the start of the first.
  for (zqyra_pic_addr_tag *planes : {&picture->buffer_addr1, &picture->buffer_addr2}) {
    move(planes->addr1, offsets.first);
    move(planes->addr2, offsets.others);
    move(planes->addr3, offsets.others);
  }
  picture->image_info.width = w;
  picture->image_info.height = h;
  return 0;
}

int set_dst_fill_flag(const kepo_image_t *images, const CNNPreProcessParam *param,
                      zqyra_alg_utils_cnnpre_param_tag *ctrl) {
  const CNNPreProcessCscParam *const csc = param->csc_param;
  const bool keepsShape = csc ? csc->is_fixed_scale != 0 : param->default_fixed_scale != 0;
  if (!keepsShape) {
    ctrl->dst_fill_result = 0;
    return 0;
  }
  const bool isFilledLast = csc && csc->is_cvt_first;
  // With is_cvt_first the border is in the destination's colour space, else in that of the first
  // image, which stands for all.
  const int32_t filled = isFilledLast ? static_cast<int32_t>(ctrl->dst_cs) : KEPO_Image_ColorSpace(images[0]);
  ctrl->dst_fill_result = isKepoYuv420(filled) ? 2 : 1;
  return 0;
}

int allImagesShareBuffers(const kepo_image_t *images, int32_t count) {
  if (!images || count < 2 || KEPO_Image_MatrixNumber(images[0]) > 4) return 0;
  // Comparing with the first image is enough, since equality carries over to the others.
  for (int32_t i = 1; i < count; ++i) {
    if (!shareBuffers(images[0], images[i])) return 0;
  }
  return 1;
}
