/*
 * Turns a picture and an optional region into plane addresses, sizes and strides, and checks
 * regions and arrays for the operations. A region is four int16 values, left, top, right and
 * bottom, and its last column and row belong to it. PicturePart does no bounds check of its own,
 * so a region must pass checkRegions first.
 */
#include "platform/novatek/picture_part.h"

namespace nvt {

namespace {

uint64_t advance(const void *address, uint64_t bytes) {
  // Without the test a null plane would become the bare offset and no longer read as absent.
  return address ? reinterpret_cast<uint64_t>(address) + bytes : 0;
}

bool isInside(const int16_t *region, const zqyra_image_info_tag &picture, bool even) {
  const int left = region[0], top = region[1], right = region[2], bottom = region[3];
  if (even && (left % 2 != 0 || top % 2 != 0 || left == right || top == bottom)) return false;
  // The first four tests keep negative values away from the unsigned casts. In a picture 640 wide,
  // right may be 639 but not 640.
  return left >= 0 && top >= 0 && left <= right && top <= bottom && uint32_t(right) < picture.width &&
         uint32_t(bottom) < picture.height;
}

void printRegion(const char *function, const char *format, const zqyra_image_info_tag &picture, const int16_t *region) {
  NVT_PRINT_IN(function, Error, format, picture.width, picture.height, region[0], region[1], region[2], region[3]);
}

}  // namespace

PicturePart::PicturePart(const zqyra_pic_tag &picture, const int16_t *region) {
  const zqyra_image_info_tag &info = picture.image_info;
  width = info.width;
  height = info.height;
  if (region) {
    left = region[0];
    top = region[1];
    // Both edges count: columns 10 to 19 give 19 - 10 + 1 = 10.
    width = region[2] - region[0] + 1;
    height = region[3] - region[1] + 1;
  }
  stride[0] = info.stride;
  stride[1] = info.uv_stride ? info.uv_stride : info.stride;
  // Chroma has half the rows, but its interleaved pairs make the offset across equal to left. With
  // left 4, top 6 and strides of 640, luma is 6 * 640 + 4 = 3844 and chroma 3 * 640 + 4 = 1924.
  const uint64_t luma = uint64_t(top) * stride[0] + left, chroma = uint64_t(top / 2) * stride[1] + left;
  virt[0] = advance(picture.buffer_addr1.addr1, luma);
  virt[1] = advance(picture.buffer_addr1.addr2, chroma);
  phys[0] = advance(picture.buffer_addr2.addr1, luma);
  phys[1] = advance(picture.buffer_addr2.addr2, chroma);
}

bool checkRegions(const char *function, const zqyra_pic_tag &src, const int16_t *srcRegion, const zqyra_pic_tag &dst,
                  const int16_t *dstRegion, bool even) {
  const bool srcFits = !srcRegion || isInside(srcRegion, src.image_info, even);
  const bool dstFits = !dstRegion || isInside(dstRegion, dst.image_info, even);
  if (srcFits && dstFits) return true;
  if (srcRegion && dstRegion) {
    printRegion(function, "Src_wh[%d %d] Roi[%d %d %d %d] invalid!?\n\n", src.image_info, srcRegion);
    printRegion(function, "Dst_wh[%d %d] Roi[%d %d %d %d] invalid!?\n\n", dst.image_info, dstRegion);
  } else if (srcRegion) {
    printRegion(function, "Src_wh[%d %d] Roi[%d %d %d %d] invalid!\n\n", src.image_info, srcRegion);
  } else {
    // A null region fits, so dstRegion cannot be null here.
    printRegion(function, "Dst_wh[%d %d] Roi[%d %d %d %d] invalid!\n\n", dst.image_info, dstRegion);
  }
  return false;
}

bool checkArrays(const char *function, const void *src, const void *dst, int64_t num) {
  if (src && dst && num > 0) return true;
  NVT_ERROR_IN(function, "imageSrc=%p, imageDst=%p, imageNum=%d\n\n", src, dst, static_cast<int>(num));
  return false;
}

}  // namespace nvt
