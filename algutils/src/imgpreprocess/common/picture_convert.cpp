// Copies and converts pictures on the CPU. convertPictures takes the pairs in list order: equal
// colour spaces go to copyPicture, others to the kernel that the given finder names, which
// runConversion calls on the size common to both pictures. The copy entries reach copyPicture
// without a finder, and ZQYRA_ImageConvert_c goes through ZQYRA_ImageConvertExt_c with a colour
// mode from the environment. A failure stops the list, so the pairs before it are already written.
#define ALG_LOG_TAG "vorpane"
#include <algorithm>
#include <cstring>
#include <optional>
#include <string>

#include "algutils/include/alg_log.h"
#include "algutils/include/rgb_yuv.h"
#include "algutils/src/imgpreprocess/common/image.h"
#include "algutils/src/imgpreprocess/common/picture_walk.h"
#include "algutils/src/imgpreprocess/common/work_array.h"
#include "sdk/core/env.h"

namespace {

using yra::Conversion;
using yra::isPackedRgb;
using yra::isPlanarRgb;
using yra::narrowed;
using yra::Plane;
using yra::Planes;
using yra::Where;

int copyPicture(Where where, const zqyra_pic_tag &src, const zqyra_pic_tag &dst) {
  const zqyra_image_info_tag &from = src.image_info, &to = dst.image_info;
  // Where isGrayOfYuv holds, both pictures are laid out by the target's space, so only the planes
  // that the target has are copied. Otherwise the source's space lays out both.
  const uint32_t space = yra::isGrayOfYuv(from.color_space, to.color_space) ? to.color_space : from.color_space;
  const bool isWide = space == ZQYRA_COLORSPACE_GRAY16 || space == 26;
  // One layout serves both pictures, so packed and planar RGB cannot be paired.
  const bool mixesLayouts =
      (isPackedRgb(space) && isPlanarRgb(to.color_space)) || (isPlanarRgb(space) && isPackedRgb(to.color_space));
  if ((!yra::isKnownPicture(space) && !isWide) || mixesLayouts) {
    ALG_LOG_ERR_AT(where, "Not support color space:%d\n", from.color_space);
    return -1;
  }
  // The target's size alone decides how much is moved, so the source must offer at least as many
  // rows and columns from its start point.
  const int width = to.width, height = to.height;
  const Planes source = yra::planesOf(src, space, {from.start_x, from.start_y, width, height});
  const Planes target = yra::planesOf(dst, space, {to.start_x, to.start_y, width, height});
  if (!source.complete() || !target.complete()) {
    ALG_LOG_ERR_AT(where, "picture without CPU address. src color:%d dst color:%d\n", from.color_space, to.color_space);
    return -2;
  }
  // A width of zero or below moves nothing; a negative byte count would become a huge size_t in
  // memmove. memmove also lets a row overlap its own target.
  for (int k = 0; k < source.count && width > 0; ++k) {
    const Plane &s = source.plane[k], &t = target.plane[k];
    for (int y = 0; y < s.rows; ++y) memmove(t.row(y), s.row(y), s.bytesTouched);
  }
  return 0;
}

int checkPlanes(Where where, const char *which, int32_t index, const zqyra_pic_tag &pic) {
  if (yra::hasCpuPlanes(pic)) return 0;
  const zqyra_pic_addr_tag &planes = pic.buffer_addr1;
  ALG_LOG_ERR_AT(where, "invalid %s buffer[%d]. color:%d buffer:[%p %p %p]\n", which, index, pic.image_info.color_space,
                 planes.addr1, planes.addr2, planes.addr3);
  return -2;
}

// Whole pictures of one size keep their own start points; else the rectangles tell what is copied.
int copyInstead(Where where, const zqyra_pic_tag &src, const zqyra_rect_tag *srcRect, const zqyra_pic_tag &dst,
                const zqyra_rect_tag *dstRect) {
  const int status = yra::sameSize(src, dst) ? copyPicture(where, src, dst)
                                             : copyPicture(where, narrowed(src, srcRect), narrowed(dst, dstRect));
  if (status != 0) ALG_LOG_ERR_AT(where, "ImageCopy failed, ret:%d\n", status);
  return status;
}

int runConversion(const Conversion &conversion, const zqyra_pic_tag &src, const zqyra_pic_tag &dst,
                  const zqyra_image_resize_param_tag &param) {
  const zqyra_pic_tag source = yra::unified(src), target = yra::unified(dst);
  if (!yra::hasCpuPlanes(source) || !yra::hasCpuPlanes(target)) return -2;  // they start before their planes
  if (!conversion.offers(param.csc_mode)) return -1;
  // The kernels know what to do with half a pair at the end of a YUYV row.
  const uint32_t srcWidth = (src.image_info.color_space == ZQYRA_COLORSPACE_YUYV ? src : source).image_info.width;
  const int32_t width = std::min<int32_t>(srcWidth, dst.image_info.width);
  const int32_t height = std::min<int32_t>(source.image_info.height, dst.image_info.height);
  const yra::KernelPlanes from(source), to(target);
  const yra::PlaneLayout &layout = yra::pictureLayout(dst.image_info.color_space);
  // Rounds the size up to the chroma grid and asks whether the target is that large: 5 on a grid
  // of 2 becomes 6, which a target of 5 lacks and one of 6 has.
  const auto hasRoom = [](int64_t size, int64_t grid, uint32_t room) {
    return (size + grid - 1) / grid * grid <= room;
  };
  if (layout.planes < 2 || (hasRoom(width, layout.gridCols, dst.image_info.width) &&
                            hasRoom(height, layout.gridRows, dst.image_info.height))) {
    return conversion.convert(from.data, from.strides, to.data, to.strides, width, height, &param);
  }

  // The kernels give an odd last column or row chroma, for which a whole picture has no memory. So they write each row
  // of it apart.
  thread_local yra::WorkArray<uint8_t> work;
  // Two chroma rows, one for each chroma plane, the first alone being used where chroma is
  // interleaved. The extra byte is for an odd width: 5 columns give 3 pairs of 2 bytes, 6 in all.
  const size_t rowBytes = size_t(width) + 1;
  uint8_t *const chroma = work.get(2 * rowBytes);
  if (!chroma) return -1;
  // Each step covers the rows that share one chroma row. Height 5 with a grid of 2 gives bands of
  // 2, 2 and 1 rows.
  for (int32_t y = 0; y < height; y += layout.gridRows) {
    const int32_t rows = std::min(layout.gridRows, height - y);
    zqyra_pic_tag band = source;
    // The band begins as a copy of the source and gets plane addresses moved down to row y, so the
    // kernel sees a small picture of its own.
    Image_GetPlaneAddr(&source, 0, y, &band.buffer_addr1);
    const yra::KernelPlanes in(band);
    uint8_t *const out[] = {to.data[0] + int64_t{to.strides[0]} * y, chroma, chroma + rowBytes};
    const int status = conversion.convert(in.data, in.strides, out, to.strides, width, rows, &param);
    if (status != 0) return status;
    // Chroma of a last band with too few rows is dropped: of height 5 on a grid of 2, chroma rows
    // 0 and 1 are kept and the third is not.
    for (int k = 1; k < layout.planes && rows == layout.gridRows; ++k) {
      const yra::PlaneShape &shape = layout.plane[k];
      // The division comes first and cuts off the odd column: width 5, colDivisor 2 and 2 channels
      // copy 4 bytes, though the kernel gave 6. With a rowDivisor of 2, y = 2 lands on chroma row
      // 1.
      memcpy(to.data[k] + int64_t{to.strides[k]} * (y / shape.rowDivisor), out[k],
             width / shape.colDivisor * shape.channels);
    }
  }
  return 0;
}

int convertPicture(Where where, const zqyra_pic_tag &src, const zqyra_rect_tag *srcRect, const zqyra_pic_tag &dst,
                   const zqyra_rect_tag *dstRect, const zqyra_image_resize_param_tag &param,
                   yra::ConversionFinder find) {
  const uint32_t from = src.image_info.color_space, to = dst.image_info.color_space;
  // Equal colour spaces never reach the finder, so it need not know them.
  if (from == to) return copyInstead(where, src, srcRect, dst, dstRect);
  const Conversion *const conversion = find(from, to);
  if (!conversion) {
    ALG_LOG_ERR_AT(where, "Not support color %d -> %d.\n", from, to);
    return -3;
  }
  const int status = runConversion(*conversion, narrowed(src, srcRect), narrowed(dst, dstRect), param);
  if (status != 0) ALG_LOG_ERR_AT(where, "convert failed. %d -> %d ret:%d\n", from, to, status);
  return status;
}

}  // namespace

namespace yra {

int convertPictures(Where where, const zqyra_pic_tag *src, const zqyra_rect_tag *srcRects, const zqyra_pic_tag *dst,
                    const zqyra_rect_tag *dstRects, int32_t num, const zqyra_image_resize_param_tag &param,
                    ConversionFinder find) {
  for (int32_t i = 0; i < num; ++i) {
    ALG_CHECK_STATUS(checkPlanes(where, "src", i, src[i]));
    ALG_CHECK_STATUS(checkPlanes(where, "dst", i, dst[i]));
    ALG_CHECK_STATUS(convertPicture(where, src[i], rectAt(srcRects, i), dst[i], rectAt(dstRects, i), param, find));
  }
  return 0;
}

uint32_t cscModeFromEnvironment(uint32_t otherwise) {
  const std::optional<std::string> name = env::get("IMAGE_DECODE_CSC_MODE");
  // An unset variable compares unequal to every name, so it gives the fallback, as does a name not
  // listed here.
  return name == "BT601" ? 1 : name == "JPEG" ? 2 : name == "BT709" ? 3 : otherwise;
}

zqyra_image_resize_param_tag paramFromEnvironment() {
  zqyra_image_resize_param_tag param{};
  param.csc_mode = cscModeFromEnvironment(0);
  return param;
}

}  // namespace yra

int ZQYRA_ImageCopy_c(const zqyra_pic_tag *src, const zqyra_pic_tag *dst, int32_t num, const void * /*platform*/) {
  int status = 0;
  for (int32_t i = 0; i < num && status == 0; ++i) status = copyPicture(YRA_HERE, src[i], dst[i]);
  return status;
}

int ZQYRA_ImageCopyExt_c(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, const zqyra_pic_tag *dst,
                         const zqyra_rect_tag *dst_rects, int32_t num, const void *platform) {
  // Sending the pairs one at a time lets the log name the index that failed.
  for (int32_t i = 0; i < num; ++i) {
    const zqyra_pic_tag from = narrowed(src[i], yra::rectAt(src_rects, i));
    const zqyra_pic_tag to = narrowed(dst[i], yra::rectAt(dst_rects, i));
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
  // Without param all fields are zero, and the environment is not consulted; ZQYRA_ImageConvert_c
  // does that before it calls.
  const zqyra_image_resize_param_tag used = param ? *param : zqyra_image_resize_param_tag{};
  return yra::convertPictures(YRA_HERE, src, src_rects, dst, dst_rects, num, used, yra::findConversion);
}

int ZQYRA_ImageConvert_c(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void *platform) {
  const zqyra_image_resize_param_tag param = yra::paramFromEnvironment();
  return ZQYRA_ImageConvertExt_c(src, nullptr, dst, nullptr, num, &param, platform);
}
