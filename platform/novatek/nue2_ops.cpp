// Resizes on the NPU's pre-processing engine.
#include "platform/novatek/novatek_api.h"
#include "platform/novatek/npu_perf.h"
#include "platform/novatek/picture_part.h"
#include "platform/novatek/preprocess_op.h"

using nvt::PicturePart;

namespace {

constexpr uint32_t kSmallestSide = 2;
constexpr uint32_t kLargestSide = 4096;
constexpr uint32_t kLargestWidthToEnlarge = 2048;
constexpr uint32_t kLargestRatio = 128;

uint32_t ratio(uint32_t a, uint32_t b) {
  return b ? a / b : 0;
}

// The luma or only plane, or the chroma plane of half the columns and rows.
nvt_ai_buf_s planeOf(const PicturePart &part, int plane) {
  nvt_ai_buf_s buffer{};
  buffer.signature = NVT_AI_BUF_SIGNATURE;
  buffer.phys = part.phys[plane];
  buffer.virt = part.virt[plane];
  buffer.size = part.width * part.height >> plane;
  buffer.format = plane ? NVT_PIXEL_UV8 : NVT_PIXEL_Y8;
  buffer.width = part.width >> plane;
  buffer.height = part.height >> plane;
  buffer.channels = 1;
  buffer.batch = 1;
  buffer.lineOffset = part.stride[plane];
  return buffer;
}

nvt_ai_op_picture_s planesOf(const PicturePart &part, uint32_t colorSpace) {
  nvt_ai_op_picture_s picture{};
  picture.planes[0] = planeOf(part, 0);
  if (colorSpace == ZQYRA_COLORSPACE_NV12) picture.planes[1] = planeOf(part, 1);
  return picture;
}

int resize(uint32_t op, uint32_t colorSpace, const PicturePart &src, const PicturePart &dst) {
  const nvt_ai_op_picture_s from = planesOf(src, colorSpace), to = planesOf(dst, colorSpace);
  const nvt_ai_op_param_s param{dst.width, dst.height, {}};
  return nvt::checked(NVT_CALL(vendor_ai3_op_do_preprocess, op, &from, &to, &param), "ImageResizeNue2_ROI",
                      "vendor_ai3_op_do_preprocess failed, ret=%d\n\n");
}

}  // namespace

int nvt::checkResizes(const zqyra_pic_tag *src, const nvt_roi_t *src_roi, const zqyra_pic_tag *dst,
                      const nvt_roi_t *dst_roi, uint32_t num) {
  int status = 0;
  for (uint32_t i = 0; i < num; ++i) {
    const int16_t *const from = regionAt(src_roi, i), *const to = regionAt(dst_roi, i);
    if (!checkRegions("NUE2_ResizeCheck", src[i], from, dst[i], to, true)) return -1;
    const PicturePart srcPart(src[i], from), dstPart(dst[i], to);
    const bool enlarges = srcPart.width < dstPart.width || srcPart.height < dstPart.height;
    if (NUE2_ResizeCheckParam(&src[i], &dst[i], enlarges) != 0) status = -1;
  }
  return status;
}

int ImageResizeNue2_ROI(const zqyra_pic_tag *src, const nvt_roi_t *src_roi, const zqyra_pic_tag *dst,
                        const nvt_roi_t *dst_roi, uint32_t num) {
  if (!nvt::checkArrays(__func__, src, dst, num)) return -1;
  if (nvt::checkResizes(src, src_roi, dst, dst_roi, num) != 0) return -1;

  const int32_t op = Get_Op_ProcId();
  if (op < 0) {
    NVT_ERROR("Get_Op_ProcId get invalid proc_id=%d, please check!!\n\n", op);
    return -1;
  }
  const bool isProfiled = Environment::get_npu_profile_switch();
  const double start = isProfiled ? get_cur_time_us() : 0;
  for (uint32_t i = 0; i < num; ++i) {
    const PicturePart srcPart(src[i], nvt::regionAt(src_roi, i)), dstPart(dst[i], nvt::regionAt(dst_roi, i));
    const int status = resize(op, src[i].image_info.color_space, srcPart, dstPart);
    if (status != 0) return status;
  }
  if (isProfiled) {
    NVT_PLAIN("vendor_ai3_op_do_preprocess[%d] cost %0.2f ms\n\n", num, (get_cur_time_us() - start) / 1000);
  }
  return 0;
}

int NUE2_ResizeCheckParam(const zqyra_pic_tag *src, const zqyra_pic_tag *dst, int32_t scaleup_flag) {
  const zqyra_image_info_tag &s = src->image_info, &d = dst->image_info;
  const bool isNv12 = s.color_space == ZQYRA_COLORSPACE_NV12;
  if ((!isNv12 && s.color_space != ZQYRA_COLORSPACE_GRAY) || s.color_space != d.color_space) {
    NVT_ERROR("CS = %d invalid! NUE2 support NV12 Gray (RGBP)\n\n", s.color_space);
    return -1;
  }
  if (s.width > (scaleup_flag ? kLargestWidthToEnlarge : kLargestSide)) {
    return NVT_REFUSE("scaleup_flag=%d,imageSrc width(%d) more then 4096(scaleup 2048), preprocessed by arm!\n\n",
                      scaleup_flag, s.width);
  }
  const auto isTooSmall = [](uint32_t side) { return side < kSmallestSide; };
  const auto isTooLarge = [](uint32_t side) { return side > kLargestSide; };
  const auto isTooFar = [](uint32_t a, uint32_t b) { return ratio(a, b) > kLargestRatio; };
  const zqyra_pic_addr_tag &srcVirt = src->buffer_addr1, &srcPhys = src->buffer_addr2;
  const zqyra_pic_addr_tag &dstVirt = dst->buffer_addr1, &dstPhys = dst->buffer_addr2;
  const struct {
    bool isBroken;
    const char *text;
    uint32_t a, b;
  } limits[] = {
      {isTooLarge(s.height), "imageSrc height(%d) more then 4096, preprocessed by arm!\n\n", s.height, 0},
      {isTooLarge(d.width), "imageDst width(%d) more then 4096, preprocessed by arm!\n\n", d.width, 0},
      {isTooLarge(d.height), "imageDst height(%d) more then 4096, preprocessed by arm!\n\n", d.height, 0},
      {isTooSmall(s.width), "imageSrc width(%d) less then 2, preprocessed by arm!\n\n", s.width, 0},
      {isTooSmall(s.height), "imageSrc height(%d) less then 2, preprocessed by arm!\n\n", s.height, 0},
      {isTooSmall(d.width), "imageDst width(%d) less then 2, preprocessed by arm!\n\n", d.width, 0},
      {isTooSmall(d.height), "imageDst height(%d) less then 2, preprocessed by arm!\n\n", d.height, 0},
      {isTooFar(s.width, d.width),
       "imageSrc.width(%d)/imageDst.width(%d) scale more then 128, preprocessed by arm!\n\n", s.width, d.width},
      {isTooFar(s.height, d.height),
       "imageSrc.height(%d)/imageDst.height(%d) scale more then 128, preprocessed by arm!\n\n\n", s.height, d.height},
      {isTooFar(d.width, s.width),
       "imageDst.width(%d)/imageSrc.width(%d) scale more then 128, preprocessed by arm!\n\n\n", d.width, s.width},
      {isTooFar(d.height, s.height),
       "imageDst.height(%d)/imageSrc.height(%d) scale more then 128, preprocessed by arm!\n\n", d.height, s.height},
      {s.width % 2 != 0, "imageSrc width(%d) should be even\n\n", s.width, 0},
      {s.height % 2 != 0, "imageSrc height(%d) should be even\n\n", s.height, 0},
      {d.width % 2 != 0, "imageDst width(%d) should be even\n\n", d.width, 0},
      {d.height % 2 != 0, "imageDst height(%d) should be even\n\n", d.height, 0},
      {s.stride % 2 != 0, "imageSrc stride(%d) should be 2 align\n\n", s.stride, 0},
      {d.stride % 2 != 0, "imageDst stride(%d) should be 2 align\n\n", d.stride, 0},
      {!srcVirt.addr1, "imageSrc.buffer_addr1.addr1 is null\n\n", 0, 0},
      {!srcPhys.addr1, "imageSrc.buffer_addr2.addr1 is null\n\n", 0, 0},
      {!dstVirt.addr1, "imageDst.buffer_addr1.addr1 is null\n\n", 0, 0},
      {!dstPhys.addr1, "imageDst.buffer_addr2.addr1 is null\n\n", 0, 0},
      {isNv12 && !dstVirt.addr2, "imageDst(cs:%d).buffer_addr1.addr2 is null\n\n", s.color_space, 0},
      {isNv12 && !dstPhys.addr2, "imageDst(cs:%d)..buffer_addr2.addr2 is null\n\n", s.color_space, 0},
      {isNv12 && !srcVirt.addr2, "imageSrc(cs:%d)..buffer_addr1.addr2 is null\n\n", s.color_space, 0},
      {isNv12 && !srcPhys.addr2, "imageSrc(cs:%d)..buffer_addr2.addr2 is null\n\n", s.color_space, 0},
  };
  for (const auto &limit : limits) {
    if (limit.isBroken) return NVT_REFUSE(limit.text, limit.a, limit.b);
  }
  return 0;
}
