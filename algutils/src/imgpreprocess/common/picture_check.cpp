// Tests the arguments of resize, convert and copy before samples are touched, and answers 0 or the
// code of the first failure. The three entries at the end differ only in the Operation they hand
// to checkPairs, which runs checkPair on the pairs in list order. checkPair tests the rectangles
// against the whole pictures, then narrows its own copies and tests the planes and sizes of what
// is left. The Caller passed down keeps each log line in the entry's name.
#define ALG_LOG_TAG "vorpane"
#include "algutils/src/imgpreprocess/common/picture_check.h"

#include "algutils/src/imgpreprocess/common/image.h"

namespace {

using yra::Caller;

enum class Operation { resize, convert, copy };

// A copy moves bytes, whatever the order of R, G and B in them.
bool canBeCopied(uint32_t from, uint32_t to) {
  // RGB24 to BGR24 passes and keeps its byte order, while packed to planar is refused, since
  // moving bytes cannot split them into planes.
  return from == to || (yra::isPackedRgb(from) && yra::isPackedRgb(to)) ||
         (yra::isPlanarRgb(from) && yra::isPlanarRgb(to));
}

int checkWithin(const Caller &caller, const char *which, const zqyra_rect_tag *rect, const zqyra_pic_tag &pic,
                const char *lineEnd) {
  if (!rect || yra::isWithin(*rect, pic)) return 0;
  PICTURE_LOG_ERR(caller, "%s rect[%d,%d][%d,%d] is out of image size[%d,%d%s", which, rect->ul.x, rect->ul.y,
                  rect->lr.x, rect->lr.y, pic.image_info.width, pic.image_info.height, lineEnd);
  return -5;
}

int checkValid(const Caller &caller, const zqyra_pic_tag &src, const zqyra_pic_tag &dst) {
  const int status = image_valid_check(&src, &dst);
  if (status != 0) PICTURE_LOG_ERR(caller, "image_valid_check ret:%d\n", status);
  return status;
}

// No plane of the one may be one of the other. Pictures without first CPU planes count as one.
int checkApart(const Caller &caller, const zqyra_pic_tag &src, const zqyra_pic_tag &dst) {
  const auto same = [](const void *a, const void *b) { return a && a == b; };
  const zqyra_pic_addr_tag &sc = src.buffer_addr1, &dc = dst.buffer_addr1;
  const zqyra_pic_addr_tag &sp = src.buffer_addr2, &dp = dst.buffer_addr2;
  // Planes are compared slot by slot and by start address, the first CPU plane without the null
  // test.
  const bool shared = sc.addr1 == dc.addr1 || same(sc.addr2, dc.addr2) || same(sc.addr3, dc.addr3) ||
                      same(sp.addr1, dp.addr1) || same(sp.addr2, dp.addr2) || same(sp.addr3, dp.addr3);
  if (!shared) return 0;
  PICTURE_LOG_ERR(caller, "copy addr should be different: buffer1[%p %p %p | %p %p %p], buffer2[%p %p %p | %p %p %p]\n",
                  sc.addr1, sc.addr2, sc.addr3, dc.addr1, dc.addr2, dc.addr3, sp.addr1, sp.addr2, sp.addr3, dp.addr1,
                  dp.addr2, dp.addr3);
  return -2;
}

// The order of the tests decides which code a pair with several faults gets: a copy between unfit
// colour spaces answers -3 before its rectangles are looked at, whereas a resize learns of
// differing colour spaces only after rectangles, planes and addresses have passed.
int checkPair(const Caller &caller, Operation operation, zqyra_pic_tag src, const zqyra_rect_tag *srcRect,
              zqyra_pic_tag dst, const zqyra_rect_tag *dstRect) {
  // These refer to the function's own copies, so after the narrowing below they show the narrowed
  // width and height, and the size message at the end prints those.
  const zqyra_image_info_tag &from = src.image_info, &to = dst.image_info;
  if (operation == Operation::copy && !canBeCopied(from.color_space, to.color_space)) {
    PICTURE_LOG_ERR(caller, "src cs:%d, dst cs:%d must be the same!!!!!!!!!\n", from.color_space, to.color_space);
    return -3;
  }
  // Of a copy the source's line has no last bracket.
  ALG_CHECK_STATUS(checkWithin(caller, "src", srcRect, src, operation == Operation::copy ? "\n" : "]\n"));
  ALG_CHECK_STATUS(yra::checkRect(caller, "dst", dstRect, dst));
  // Between pictures of one colour space and size, a conversion copies the whole of them, whatever the rectangles say.
  const bool copiesWhole =
      operation == Operation::convert && from.color_space == to.color_space && yra::sameSize(src, dst);
  // The whole pictures must be valid too, because the check after the narrowing sees only the
  // regions.
  if (copiesWhole) ALG_CHECK_STATUS(checkValid(caller, src, dst));
  src = yra::narrowed(src, srcRect);
  dst = yra::narrowed(dst, dstRect);
  ALG_CHECK_STATUS(checkValid(caller, src, dst));
  ALG_CHECK_STATUS(checkApart(caller, src, dst));
  ALG_CHECK_STATUS(yra::checkCpuPlanes(caller, src, dst));
  if (operation == Operation::resize && from.color_space != to.color_space) {
    PICTURE_LOG_ERR(caller, "color space not same. src color:%d dst color:%d\n", from.color_space, to.color_space);
    return -3;
  }
  // Only a resize may change the size. A 640x480 source narrowed to 320x240 may be copied to a
  // 320x240 target, but not to a 320x200 one.
  if (operation != Operation::resize && !yra::sameSize(src, dst)) {
    PICTURE_LOG_ERR(caller, "image size not same: src [%d,%d]  dst [%d,%d]\n", from.width, from.height, to.width,
                    to.height);
    return -2;
  }
  return 0;
}

int checkPairs(const Caller &caller, Operation operation, const zqyra_pic_tag *src, const zqyra_rect_tag *srcRects,
               const zqyra_pic_tag *dst, const zqyra_rect_tag *dstRects, int32_t num) {
  ALG_CHECK_STATUS(yra::checkLists(caller, src, dst, num));
  for (int32_t i = 0; i < num; ++i) {
    ALG_CHECK_STATUS(checkPair(caller, operation, src[i], yra::rectAt(srcRects, i), dst[i], yra::rectAt(dstRects, i)));
  }
  return 0;
}

}  // namespace

namespace yra {

int checkLists(const Caller &caller, const zqyra_pic_tag *src, const zqyra_pic_tag *dst, int32_t num) {
  // Zero is the only count refused. A negative one passes, the loops of checkPairs and
  // checkWholePairs then run no times, and the answer is 0.
  if (src && dst && num != 0) return 0;
  PICTURE_LOG_ERR(caller, "Null error. imageSrc:%p imageDst:%p imageNum:%d\n", src, dst, num);
  return -2;
}

int checkRect(const Caller &caller, const char *which, const zqyra_rect_tag *rect, const zqyra_pic_tag &pic) {
  return checkWithin(caller, which, rect, pic, "]\n");
}

int checkCpuPlanes(const Caller &caller, const zqyra_pic_tag &src, const zqyra_pic_tag &dst) {
  if (hasCpuPlanes(src) && hasCpuPlanes(dst)) return 0;
  const zqyra_pic_addr_tag &from = src.buffer_addr1, &to = dst.buffer_addr1;
  PICTURE_LOG_ERR(caller, "picture without CPU address: src[%p %p %p] dst[%p %p %p]\n", from.addr1, from.addr2,
                  from.addr3, to.addr1, to.addr2, to.addr3);
  return -2;
}

// The rectangles are only tested for lying within their pictures. Nothing is narrowed, so validity
// and planes are judged on whole pictures, and checkApart is not asked, so shared planes are not
// looked for.
int checkWholePairs(const Caller &caller, const zqyra_pic_tag *src, const zqyra_rect_tag *srcRects,
                    const zqyra_pic_tag *dst, const zqyra_rect_tag *dstRects, int32_t num) {
  ALG_CHECK_STATUS(checkLists(caller, src, dst, num));
  for (int32_t i = 0; i < num; ++i) {
    ALG_CHECK_STATUS(checkValid(caller, src[i], dst[i]));
    ALG_CHECK_STATUS(checkRect(caller, "src", rectAt(srcRects, i), src[i]));
    ALG_CHECK_STATUS(checkRect(caller, "dst", rectAt(dstRects, i), dst[i]));
    ALG_CHECK_STATUS(checkCpuPlanes(caller, src[i], dst[i]));
  }
  return 0;
}

}  // namespace yra

int image_resize_param_check(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, const zqyra_pic_tag *dst,
                             const zqyra_rect_tag *dst_rects, int32_t num) {
  // PICTURE_CALLER has to be expanded in the entry itself, since YRA_HERE takes the function and
  // line from where it stands.
  return checkPairs(PICTURE_CALLER, Operation::resize, src, src_rects, dst, dst_rects, num);
}

int image_convert_param_check(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, const zqyra_pic_tag *dst,
                              const zqyra_rect_tag *dst_rects, int32_t num) {
  return checkPairs(PICTURE_CALLER, Operation::convert, src, src_rects, dst, dst_rects, num);
}

int image_copy_param_check(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, const zqyra_pic_tag *dst,
                           const zqyra_rect_tag *dst_rects, int32_t num) {
  return checkPairs(PICTURE_CALLER, Operation::copy, src, src_rects, dst, dst_rects, num);
}
