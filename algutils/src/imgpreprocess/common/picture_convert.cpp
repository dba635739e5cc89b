#define ALG_LOG_TAG "vorpane"
#include <array>
#include <cstring>
#include <optional>
#include <string>

#include "algutils/include/alg_log.h"
#include "algutils/src/imgpreprocess/common/image.h"
#include "algutils/src/imgpreprocess/common/picture_walk.h"
#include "sdk/core/env.h"

namespace {

using yra::Conversion;
using yra::Plane;
using yra::Planes;
using yra::Where;

zqyra_pic_tag narrowed(const zqyra_pic_tag &pic, const zqyra_rect_tag *rect) {
  zqyra_pic_tag region = pic;
  if (!rect) return region;
  region.image_info.start_x = rect->ul.x;
  region.image_info.start_y = rect->ul.y;
  region.image_info.width = rect->lr.x - rect->ul.x + 1;
  region.image_info.height = rect->lr.y - rect->ul.y + 1;
  return region;
}

bool isPackedRgb(uint32_t space) {
  return space == ZQYRA_COLORSPACE_RGB24 || space == ZQYRA_COLORSPACE_BGR24;
}
bool isPlanarRgb(uint32_t space) {
  return space == ZQYRA_COLORSPACE_RGB24P || space == ZQYRA_COLORSPACE_BGR24P;
}

bool isGrayOfYuv(uint32_t from, uint32_t to) {
  if (to != ZQYRA_COLORSPACE_GRAY) return false;
  return from == ZQYRA_COLORSPACE_I420 || from == ZQYRA_COLORSPACE_I422 || from == ZQYRA_COLORSPACE_NV12 ||
         from == ZQYRA_COLORSPACE_NV21;
}

int copyPicture(Where where, const zqyra_pic_tag &src, const zqyra_pic_tag &dst) {
  const zqyra_image_info_tag &from = src.image_info, &to = dst.image_info;
  const uint32_t space = isGrayOfYuv(from.color_space, to.color_space) ? to.color_space : from.color_space;
  const bool isWide = space == ZQYRA_COLORSPACE_GRAY16 || space == 26;
  const bool mixesLayouts =
      (isPackedRgb(space) && isPlanarRgb(to.color_space)) || (isPlanarRgb(space) && isPackedRgb(to.color_space));
  if ((!yra::isKnownPicture(space) && !isWide) || mixesLayouts) {
    ALG_LOG_ERR_AT(where, "Not support color space:%d\n", from.color_space);
    return -1;
  }
  const int width = to.width, height = to.height;
  const Planes source = yra::planesOf(src, space, {from.start_x, from.start_y, width, height});
  const Planes target = yra::planesOf(dst, space, {to.start_x, to.start_y, width, height});
  if (!source.complete() || !target.complete()) {
    ALG_LOG_ERR_AT(where, "picture without CPU address. src color:%d dst color:%d\n", from.color_space, to.color_space);
    return -2;
  }
  for (int k = 0; k < source.count && width > 0; ++k) {
    const Plane &s = source.plane[k], &t = target.plane[k];
    for (int y = 0; y < s.rowsTouched; ++y) memmove(t.row(y), s.row(y), s.bytesTouched);
  }
  return 0;
}

void logMissing(Where where, const char *which, int32_t index, const zqyra_pic_tag &pic) {
  const zqyra_pic_addr_tag &planes = pic.buffer_addr1;
  ALG_LOG_ERR_AT(where, "invalid %s buffer[%d]. color:%d buffer:[%p %p %p]\n", which, index, pic.image_info.color_space,
                 planes.addr1, planes.addr2, planes.addr3);
}

// Whole pictures of one size keep their own start points; else the rectangles tell what is copied.
int copyInstead(Where where, const zqyra_pic_tag &src, const zqyra_rect_tag *srcRect, const zqyra_pic_tag &dst,
                const zqyra_rect_tag *dstRect) {
  const bool sameSize = src.image_info.width == dst.image_info.width && src.image_info.height == dst.image_info.height;
  const int status =
      sameSize ? copyPicture(where, src, dst) : copyPicture(where, narrowed(src, srcRect), narrowed(dst, dstRect));
  if (status != 0) ALG_LOG_ERR_AT(where, "ImageCopy failed, ret:%d\n", status);
  return status;
}

int runConversion(const Conversion &conversion, const zqyra_pic_tag &src, const zqyra_pic_tag &dst,
                  const zqyra_image_resize_param_tag &param) {
  const auto planesOf = [](const zqyra_pic_addr_tag &planes) {
    return std::array<uint8_t *, 3>{static_cast<uint8_t *>(planes.addr1), static_cast<uint8_t *>(planes.addr2),
                                    static_cast<uint8_t *>(planes.addr3)};
  };
  const std::array<uint8_t *, 3> from = planesOf(src.buffer_addr1), to = planesOf(dst.buffer_addr1);
  uint32_t srcStrides[4], dstStrides[4];
  Image_Stride(&src, srcStrides);
  Image_Stride(&dst, dstStrides);
  return conversion.convert(from.data(), srcStrides, to.data(), dstStrides, src.image_info.width, src.image_info.height,
                            &param);
}

int convertPicture(Where where, const zqyra_pic_tag &src, const zqyra_rect_tag *srcRect, const zqyra_pic_tag &dst,
                   const zqyra_rect_tag *dstRect, const zqyra_image_resize_param_tag &param,
                   yra::ConversionFinder find) {
  const uint32_t from = src.image_info.color_space, to = dst.image_info.color_space;
  if (from == to) return copyInstead(where, src, srcRect, dst, dstRect);
  const Conversion *const conversion = find(from, to);
  if (!conversion) {
    ALG_LOG_ERR_AT(where, "Not support color %d -> %d.\n", from, to);
    return -3;
  }
  int status = -1;
  if (conversion->offers(param.csc_mode)) {
    zqyra_pic_tag source, target;
    convert_to_unified_image(&src, srcRect, &source);
    convert_to_unified_image(&dst, dstRect, &target);
    status = runConversion(*conversion, source, target, param);
  }
  if (status != 0) ALG_LOG_ERR_AT(where, "convert failed. %d -> %d ret:%d\n", from, to, status);
  return status;
}

}  // namespace

namespace yra {

int convertPictures(Where where, const zqyra_pic_tag *src, const zqyra_rect_tag *srcRects, const zqyra_pic_tag *dst,
                    const zqyra_rect_tag *dstRects, int32_t num, const zqyra_image_resize_param_tag &param,
                    ConversionFinder find) {
  for (int32_t i = 0; i < num; ++i) {
    if (!hasCpuPlanes(src[i])) return logMissing(where, "src", i, src[i]), -2;
    if (!hasCpuPlanes(dst[i])) return logMissing(where, "dst", i, dst[i]), -2;
    const int status = convertPicture(where, src[i], srcRects ? &srcRects[i] : nullptr, dst[i],
                                      dstRects ? &dstRects[i] : nullptr, param, find);
    if (status != 0) return status;
  }
  return 0;
}

uint32_t cscModeFromEnvironment(uint32_t otherwise) {
  const std::optional<std::string> name = env::get("IMAGE_DECODE_CSC_MODE");
  if (!name) return otherwise;
  return *name == "JPEG" ? 2 : *name == "BT601" ? 1 : *name == "BT709" ? 3 : otherwise;
}

}  // namespace yra

int ZQYRA_ImageCopy_c(const zqyra_pic_tag *src, const zqyra_pic_tag *dst, int32_t num, const void * /*platform*/) {
  int status = 0;
  for (int32_t i = 0; i < num && status == 0; ++i) status = copyPicture(YRA_HERE, src[i], dst[i]);
  return status;
}

int ZQYRA_ImageCopyExt_c(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, const zqyra_pic_tag *dst,
                         const zqyra_rect_tag *dst_rects, int32_t num, const void *platform) {
  for (int32_t i = 0; i < num; ++i) {
    const zqyra_pic_tag from = narrowed(src[i], src_rects ? &src_rects[i] : nullptr);
    const zqyra_pic_tag to = narrowed(dst[i], dst_rects ? &dst_rects[i] : nullptr);
    const int status = ZQYRA_ImageCopy_c(&from, &to, 1, platform);
    if (status == 0) continue;
    ALG_LOG_ERR("copy i:%d failed. ret:%d\n", i, status);
    return status;
  }
  return 0;
}

int ZQYRA_ImageConvertExt_c(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, zqyra_pic_tag *dst,
                            const zqyra_rect_tag *dst_rects, int32_t num, const zqyra_image_resize_param_tag *param,
                            const void * /*platform*/) {
  const zqyra_image_resize_param_tag used = param ? *param : zqyra_image_resize_param_tag{};
  return yra::convertPictures(YRA_HERE, src, src_rects, dst, dst_rects, num, used, yra::findConversion);
}

int ZQYRA_ImageConvert_c(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void *platform) {
  zqyra_image_resize_param_tag param{};
  param.csc_mode = yra::cscModeFromEnvironment(0);
  return ZQYRA_ImageConvertExt_c(src, nullptr, dst, nullptr, num, &param, platform);
}
