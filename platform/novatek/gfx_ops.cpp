// Copies on the GFX engine.
#include "platform/novatek/novatek_api.h"
#include "platform/novatek/picture_part.h"

using nvt::PicturePart;

namespace {

// Describes the picture without its region, which the copy passes separately as offsets. The
// second plane is filled in for NV12 only.
nvt_gfx_image_s imageOf(const zqyra_pic_tag &picture, uint32_t format) {
  const PicturePart whole(picture);
  nvt_gfx_image_s image{};
  image.width = whole.width;
  image.height = whole.height;
  image.format = format;
  for (int plane = 0; plane < (format == NVT_PIXEL_NV12 ? 2 : 1); ++plane) {
    image.phys[plane] = whole.phys[plane];
    image.lineOffset[plane] = whole.stride[plane];
  }
  return image;
}

}  // namespace

uint32_t ImageGetHDPXLFMT(uint32_t color_space) {
  switch (color_space) {
    case ZQYRA_COLORSPACE_NV12:
      return NVT_PIXEL_NV12;
    case ZQYRA_COLORSPACE_GRAY:
      return NVT_PIXEL_Y8;
    default:
      NVT_ERROR("tmpColorSpaceid(%d) should be not Support!\n\n", color_space);
      return 0;
  }
}

// Entries are tested and copied one after the other. If entry 2 is refused, entries 0 and 1 are
// already copied, and the answer is still -1.
int ImageCopyGfx_ROI(const zqyra_pic_tag *src, const nvt_roi_t *src_roi, const zqyra_pic_tag *dst,
                     const nvt_roi_t *dst_roi, uint32_t num) {
  if (!nvt::checkArrays(__func__, src, dst, num)) return -1;
  for (uint32_t i = 0; i < num; ++i) {
    const uint32_t format = ImageGetHDPXLFMT(src[i].image_info.color_space);
    // Nothing is converted here: both sides need the same format, and 0 means that the source has
    // none.
    if (format == 0 || ImageGetHDPXLFMT(dst[i].image_info.color_space) != format) return -1;
    const int16_t *const from = nvt::regionAt(src_roi, i), *const to = nvt::regionAt(dst_roi, i);
    if (!nvt::checkRegions(__func__, src[i], from, dst[i], to, format == NVT_PIXEL_NV12)) return -1;
    const PicturePart srcPart(src[i], from), dstPart(dst[i], to);
    // Nor is anything scaled, so the parts must agree in size once the regions are applied.
    if (!haveSameSize(srcPart, dstPart)) return -1;

    nvt_gfx_copy_s copy{};
    copy.src = imageOf(src[i], format);
    copy.dst = imageOf(dst[i], format);
    // Without regions these fields stay 0. If only one side has a region, the other side's part is
    // its whole picture. The destination gets just a position, as its size was found equal above.
    if (from || to) {
      copy.srcX = srcPart.left;
      copy.srcY = srcPart.top;
      copy.srcWidth = srcPart.width;
      copy.srcHeight = srcPart.height;
      copy.dstX = dstPart.left;
      copy.dstY = dstPart.top;
    }
    copy.alpha = 0xFF;
    const int status = NVT_CALL(vendor_gfx_copy_no_flush_eng2, &copy);
    if (nvt::checked(status, __func__, "vendor_gfx_copy_no_flush Failed, iRet=%d!\n\n") != 0) return -1;
  }
  return 0;
}
