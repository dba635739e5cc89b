// What the checked entries ask of their arguments.
#define ALG_LOG_TAG "vorpane"
#include "algutils/include/alg_log.h"
#include "algutils/src/imgpreprocess/common/image.h"

namespace {

using Info = zqyra_image_info_tag;
using yra::Where;

struct PairRules {
  bool sameFamily;      // equal colour spaces, or RGB with other places of its bytes
  bool sameColorSpace;  // else the sizes must be equal
};

constexpr bool isPackedRgb(uint32_t space) {
  return space == ZQYRA_COLORSPACE_RGB24 || space == ZQYRA_COLORSPACE_BGR24;
}
constexpr bool isPlanarRgb(uint32_t space) {
  return space == ZQYRA_COLORSPACE_RGB24P || space == ZQYRA_COLORSPACE_BGR24P;
}

bool canBeCopied(uint32_t from, uint32_t to) {
  return from == to || (isPackedRgb(from) && isPackedRgb(to)) || (isPlanarRgb(from) && isPlanarRgb(to));
}

bool narrow(Where where, const char *which, const zqyra_rect_tag *rect, Info &info, const char *end = "]") {
  if (!rect) return true;
  const int x0 = rect->ul.x, y0 = rect->ul.y, x1 = rect->lr.x, y1 = rect->lr.y;
  const int width = static_cast<int>(info.width), height = static_cast<int>(info.height);
  if (x0 < 0 || y0 < 0 || x0 > x1 || x1 >= width || y0 > y1 || y1 >= height) {
    ALG_LOG_ERR_AT(where, "%s rect[%d,%d][%d,%d] is out of image size[%d,%d%s\n", which, x0, y0, x1, y1, width, height,
                   end);
    return false;
  }
  info.width = x1 - x0 + 1;
  info.height = y1 - y0 + 1;
  info.start_x = x0;
  info.start_y = y0;
  return true;
}

// No plane of the one may be one of the other. Pictures without first CPU planes count as one.
bool sharesPlanes(const zqyra_pic_tag &a, const zqyra_pic_tag &b) {
  const auto same = [](const void *x, const void *y) { return x && x == y; };
  const zqyra_pic_addr_tag &ac = a.buffer_addr1, &bc = b.buffer_addr1, &ap = a.buffer_addr2, &bp = b.buffer_addr2;
  return ac.addr1 == bc.addr1 || same(ac.addr2, bc.addr2) || same(ac.addr3, bc.addr3) || same(ap.addr1, bp.addr1) ||
         same(ap.addr2, bp.addr2) || same(ap.addr3, bp.addr3);
}

int checkPair(Where where, zqyra_pic_tag src, const zqyra_rect_tag *srcRect, zqyra_pic_tag dst,
              const zqyra_rect_tag *dstRect, const PairRules &rules) {
  Info &from = src.image_info, &to = dst.image_info;
  if (rules.sameFamily && !canBeCopied(from.color_space, to.color_space)) {
    ALG_LOG_ERR_AT(where, "src cs:%d, dst cs:%d must be the same!!!!!!!!!\n", from.color_space, to.color_space);
    return -3;
  }
  // Of a copy the source's line has never had its last bracket.
  if (!narrow(where, "src", srcRect, from, rules.sameFamily ? "" : "]") || !narrow(where, "dst", dstRect, to))
    return -5;
  const int status = image_valid_check(&src, &dst);
  if (status != 0) {
    ALG_LOG_ERR_AT(where, "image_valid_check ret:%d\n", status);
    return status;
  }
  const zqyra_pic_addr_tag &sc = src.buffer_addr1, &dc = dst.buffer_addr1, &sp = src.buffer_addr2,
                           &dp = dst.buffer_addr2;
  if (sharesPlanes(src, dst)) {
    ALG_LOG_ERR_AT(where, "copy addr should be different: buffer1[%p %p %p | %p %p %p], buffer2[%p %p %p | %p %p %p]\n",
                   sc.addr1, sc.addr2, sc.addr3, dc.addr1, dc.addr2, dc.addr3, sp.addr1, sp.addr2, sp.addr3, dp.addr1,
                   dp.addr2, dp.addr3);
    return -2;
  }
  if (!yra::hasCpuPlanes(src) || !yra::hasCpuPlanes(dst)) {
    ALG_LOG_ERR_AT(where, "picture without CPU address: src[%p %p %p] dst[%p %p %p]\n", sc.addr1, sc.addr2, sc.addr3,
                   dc.addr1, dc.addr2, dc.addr3);
    return -2;
  }
  if (rules.sameColorSpace && from.color_space != to.color_space) {
    ALG_LOG_ERR_AT(where, "color space not same. src color:%d dst color:%d\n", from.color_space, to.color_space);
    return -3;
  }
  if (!rules.sameColorSpace && (from.width != to.width || from.height != to.height)) {
    ALG_LOG_ERR_AT(where, "image size not same: src [%d,%d]  dst [%d,%d]\n", from.width, from.height, to.width,
                   to.height);
    return -2;
  }
  return 0;
}

int checkPairs(Where where, const zqyra_pic_tag *src, const zqyra_rect_tag *srcRects, const zqyra_pic_tag *dst,
               const zqyra_rect_tag *dstRects, int32_t num, const PairRules &rules) {
  if (!dst || num == 0 || !src) {
    ALG_LOG_ERR_AT(where, "Null error. imageSrc:%p imageDst:%p imageNum:%d\n", src, dst, num);
    return -2;
  }
  for (int32_t i = 0; i < num; ++i) {
    const int status =
        checkPair(where, src[i], srcRects ? &srcRects[i] : nullptr, dst[i], dstRects ? &dstRects[i] : nullptr, rules);
    if (status != 0) return status;
  }
  return 0;
}

}  // namespace

int image_resize_param_check(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, const zqyra_pic_tag *dst,
                             const zqyra_rect_tag *dst_rects, int32_t num) {
  return checkPairs(YRA_HERE, src, src_rects, dst, dst_rects, num, {false, true});
}

int image_convert_param_check(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, const zqyra_pic_tag *dst,
                              const zqyra_rect_tag *dst_rects, int32_t num) {
  return checkPairs(YRA_HERE, src, src_rects, dst, dst_rects, num, {false, false});
}

int image_copy_param_check(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, const zqyra_pic_tag *dst,
                           const zqyra_rect_tag *dst_rects, int32_t num) {
  return checkPairs(YRA_HERE, src, src_rects, dst, dst_rects, num, {true, false});
}
