// Copies, dilation and erosion on the IVE engine.
#include <algorithm>

#include "platform/novatek/novatek_api.h"
#include "platform/novatek/npu_perf.h"
#include "platform/novatek/picture_part.h"

using nvt::PicturePart;

namespace {

// Narrower rows are refused with -1 and left to the CPU.
constexpr uint32_t kSmallestCopy = 32;  // bytes of a row
constexpr uint32_t kSmallestMorph = 16;
constexpr uint32_t kInstant = 1;

// Chroma rows are as long as luma rows, and half as many.
nvt_ive_image_s planeOf(const PicturePart &part, int plane) {
  // The shift halves the rows for plane 1 alone: 1080 rows of luma give 540 of chroma.
  return {0, 0, part.phys[plane], part.virt[plane], part.width, part.height >> plane, part.stride[plane], 0};
}

// Whether the chroma's rows go on where the luma's end.
bool isOneBlock(const PicturePart &part) {
  // Widened to 64 bits before multiplying. With 1080 rows 1920 bytes apart, chroma must begin
  // 2073600 bytes after luma, in physical and virtual addresses alike.
  const uint64_t luma = uint64_t(part.height) * part.stride[0];
  return part.stride[0] == part.stride[1] && part.height % 2 == 0 && part.phys[0] + luma == part.phys[1] &&
         part.virt[0] + luma == part.virt[1];
}

int checkWidth(const char *function, const char *side, const nvt_ive_image_s &image, uint32_t smallest) {
  if (image.width >= smallest) return 0;
  return NVT_REFUSE_IN(function, "%s_realwidth (%d) less then %d, preprocessed by arm!\n\n", side, image.width,
                       smallest);
}

// Whether the engine can reach both images, and the rows of one fit the other; 0 or -1.
int checkImages(const char *function, const char *plane, const nvt_ive_image_s &src, const nvt_ive_image_s &dst) {
  if (src.width != dst.width || src.height != dst.height) {
    return NVT_REFUSE_IN(function, "dst_realwidth != src_realwidth, preprocessed by arm!\n\n");
  }
  // Pairs each image with its name, so that the two loops below can say which side failed.
  const struct {
    const char *side;
    const nvt_ive_image_s &image;
  } images[] = {{"src", src}, {"dst", dst}};
  for (const auto &[side, image] : images) {
    if (image.virt != 0 && image.virt % 4 == 0) continue;
    return NVT_REFUSE_IN(function, "%s%s_va (%p) need aligned 4byte!, preprocessed by arm!\n\n", plane, side,
                         reinterpret_cast<void *>(image.virt));
  }
  // The test for rows also protects overlap(), where height - 1 would wrap around for an image
  // without any.
  for (const auto &[side, image] : images) {
    if (image.phys != 0 && image.height > 0 && image.stride >= image.width) continue;
    return NVT_REFUSE_IN(function, "%s%s_pa %#llx, %d rows %d bytes apart, preprocessed by arm!\n\n", plane, side,
                         static_cast<unsigned long long>(image.phys), image.height, image.stride);
  }
  return 0;
}

// Compares physical ranges, each from the first byte to the end of the last row's pixels; the
// padding after that row does not count. Two rows of 32 bytes, 64 apart, at 0x1000 end at 0x1060,
// and an image that begins there does not overlap. Images whose rows interleave within one range
// do count as overlapping.
bool overlap(const nvt_ive_image_s &a, const nvt_ive_image_s &b) {
  const auto end = [](const nvt_ive_image_s &image) {
    return image.phys + uint64_t{image.height - 1} * image.stride + image.width;
  };
  return a.phys < end(b) && b.phys < end(a);
}

// A copy goes through its transfers twice: to test them all, then to have them done. Each pass answers 0 or -1.
using Pass = int (*)(const char *function, const char *plane, const nvt_ive_image_s &src, const nvt_ive_image_s &dst);

int checkTransfer(const char *function, const char *plane, const nvt_ive_image_s &src, const nvt_ive_image_s &dst) {
  if (checkWidth(function, "src", src, kSmallestCopy) != 0 || checkWidth(function, "dst", dst, kSmallestCopy) != 0) {
    return -1;
  }
  return checkImages(function, plane, src, dst);
}

// Has the signature of a Pass, but needs no name for the plane. It tests nothing itself and relies
// on checkTransfer having accepted the same images. Whatever the engine's failure, the answer is
// -1.
int transfer(const char *function, const char *, const nvt_ive_image_s &src, const nvt_ive_image_s &dst) {
  nvt_ive_dma_s control{};
  control.mode = 2;
  control.horizontal = 1;
  control.vertical = 2;
  uint32_t handle = 0;
  const int status = NVT_CALL(NVT_IVE_DMA, &handle, &src, &dst, &control, kInstant);
  return nvt::checked(status, function, "NVT_IVE_DMA failed! iRet=%d\n\n") == 0 ? 0 : -1;
}

// The order matters: testing has to be finished for all entries before the first transfer writes.
constexpr Pass kPasses[] = {checkTransfer, transfer};

// Runs once in each pass for every entry and works out the same transfers both times, so what was
// tested is what gets copied. It hands one or two pairs of planes to the pass.
int copyPicture(const char *function, Pass pass, const zqyra_pic_tag &srcPicture, const int16_t *srcRegion,
                const zqyra_pic_tag &dstPicture, const int16_t *dstRegion) {
  const uint32_t colorSpace = srcPicture.image_info.color_space;
  const bool hasChroma = colorSpace == ZQYRA_COLORSPACE_NV12 || colorSpace == ZQYRA_COLORSPACE_NV21;
  if ((!hasChroma && colorSpace != ZQYRA_COLORSPACE_GRAY) || colorSpace != dstPicture.image_info.color_space) {
    NVT_ERROR_IN(function, "ColorSpace (%d) should be not Support! or\n\n", colorSpace);
    return -1;
  }
  if (!nvt::checkRegions(function, srcPicture, srcRegion, dstPicture, dstRegion, hasChroma)) return -1;

  const PicturePart src(srcPicture, srcRegion), dst(dstPicture, dstRegion);
  nvt_ive_image_s from = planeOf(src, 0), to = planeOf(dst, 0);
  // When chroma follows luma directly on both sides, one transfer does for both: 1080 rows of luma
  // and 540 of chroma go as 1620 rows. If either side has a gap, the planes go separately.
  const bool atOnce = hasChroma && isOneBlock(src) && isOneBlock(dst);
  if (atOnce) {
    from.height += src.height / 2;
    to.height += dst.height / 2;
  }
  const int status = pass(function, "", from, to);
  // Stops here after a failure, after a joint transfer, or for gray, which has no second plane.
  if (status != 0 || atOnce || !hasChroma) return status;
  return pass(function, "uv ", planeOf(src, 1), planeOf(dst, 1));
}

// Turns negative numbers into 0, which the tests then refuse; a plain cast would make 4294967295
// of -1 and let it pass as a huge size. Numbers too large stop at UINT32_MAX.
uint32_t positive(int64_t value) {
  return static_cast<uint32_t>(std::clamp<int64_t>(value, 0, UINT32_MAX));
}

// The row's length is counted in bytes and multiplied in 64 bits: 100 columns of 4 bytes make a
// width of 400.
nvt_ive_image_s imageOf(const nvt_data_2d_s &data) {
  return {0,
          0,
          data.phys,
          reinterpret_cast<uint64_t>(data.virt),
          positive(int64_t{data.cols} * data.element_size),
          positive(data.rows),
          positive(data.step),
          0};
}

}  // namespace

int ImageCopyIve_ROI(const zqyra_pic_tag *src, const nvt_roi_t *src_roi, const zqyra_pic_tag *dst,
                     const nvt_roi_t *dst_roi, uint32_t num) {
  if (!nvt::checkArrays(__func__, src, dst, num)) return -1;
  // The passes are the outer loop, so a bad last entry is refused before any entry is copied. Only
  // a failure of the engine in the second pass can leave part of the array done.
  for (const Pass pass : kPasses) {
    for (uint32_t i = 0; i < num; ++i) {
      const int16_t *const from = nvt::regionAt(src_roi, i), *const to = nvt::regionAt(dst_roi, i);
      if (copyPicture(__func__, pass, src[i], from, dst[i], to) != 0) return -1;
    }
  }
  return 0;
}

int Data2DCopy_Ive(const nvt_data_2d_s *src, const nvt_data_2d_s *dst, int32_t num) {
  if (!nvt::checkArrays(__func__, src, dst, num)) return -1;
  // The same two passes as for pictures, with one transfer for each entry and no regions or
  // chroma.
  for (const Pass pass : kPasses) {
    for (int32_t i = 0; i < num; ++i) {
      if (pass(__func__, "", imageOf(src[i]), imageOf(dst[i])) != 0) return -1;
    }
  }
  return 0;
}

int nvt::checkDilateErode(const zqyra_pic_tag &src, const zqyra_pic_tag &dst) {
  // Spelled out because __func__ would name this test in the messages and not the operation that
  // was asked for.
  constexpr char function[] = "IVE_ImageProc_DilateErode";
  for (const uint32_t colorSpace : {src.image_info.color_space, dst.image_info.color_space}) {
    if (colorSpace == ZQYRA_COLORSPACE_GRAY) continue;
    return NVT_REFUSE_IN(function, "CS=%d only support Y, preprocessed by arm!\n\n", colorSpace);
  }
  const nvt_ive_image_s from = planeOf(PicturePart(src), 0), to = planeOf(PicturePart(dst), 0);
  // The source's width is enough to test, since checkImages demands the same of the destination.
  // overlap() comes last because it needs images that have rows.
  if (checkWidth(function, "src", from, kSmallestMorph) != 0 || checkImages(function, "", from, to) != 0) return -1;
  // The engine would read rows that it has written.
  return overlap(from, to) ? NVT_REFUSE_IN(function, "src and dst overlap, preprocessed by arm!\n\n") : 0;
}

int IVE_ImageProc_DilateErode(const zqyra_pic_tag *src, const zqyra_pic_tag *dst, const uint8_t *mask,
                              int32_t is_dilate) {
  if (!src || !dst || !mask) {
    NVT_ERROR("imageSrc=%p, imageDst=%p, u8Mask=%p, Invalid params!\n\n", src, dst, mask);
    return -1;
  }
  if (nvt::checkDilateErode(*src, *dst) != 0) return -1;
  const nvt_ive_image_s from = planeOf(PicturePart(*src), 0), to = planeOf(PicturePart(*dst), 0);
  NVT_INFO("src img: type %d, w %d, h %d, stride %d\n\r\n", from.type, from.width, from.height, from.stride);
  NVT_INFO("dst img: type %d, w %d, h %d, stride %d\n\r\n", to.type, to.width, to.height, to.stride);

  nvt_ive_morph_s control;
  // Reads as many bytes as control.mask holds, so the caller's mask must be at least that long.
  std::copy_n(mask, sizeof control.mask, control.mask);
  // Read once, so that a switch changed during the run cannot lead to a printed time without a
  // start.
  const bool isProfiled = Environment::get_npu_profile_switch();
  const double start = isProfiled ? get_cur_time_us() : 0;
  uint32_t handle = 0;
  // Any value but 0 dilates. Both calls take the same images and mask, so they share the handling
  // of failures below.
  const int status = is_dilate ? NVT_CALL(NVT_IVE_Dilate, &handle, &from, &to, &control, kInstant)
                               : NVT_CALL(NVT_IVE_Erode, &handle, &from, &to, &control, kInstant);
  if (status != 0) {
    NVT_ERROR("NVT_IVE_Dilate/NVT_IVE_Erode failed! isDilate=%d ,iRet=%d\n\n", is_dilate, status);
    return -1;
  }
  if (isProfiled) {
    NVT_PLAIN("NVT_IVE_Dilate/NVT_IVE_Erode[%d] cost %0.2f ms\n\n", is_dilate, (get_cur_time_us() - start) / 1000);
  }
  return 0;
}
