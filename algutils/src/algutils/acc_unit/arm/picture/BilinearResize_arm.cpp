// Images, or their regions of interest, stretched to the size of others.
#include "algutils/include/alg_log.h"
#include "algutils/include/colorspace.h"
#include "algutils/include/img_preprocess.h"
#include "algutils/src/algutils/acc_unit/arm/picture/resize_planes.h"
#include "algutils/src/algutils/common/batch.h"
#include "algutils/src/algutils/common/resize/picture_pair.h"

namespace {

using yra::resize::PicturePair;

constexpr const char *kSizeTag = "vorpane";  // the module under which a size that is too small is logged

bool isResized420(uint32_t space) {
  return space == ZQYRA_COLORSPACE_I420 || space == ZQYRA_COLORSPACE_NV12 || space == ZQYRA_COLORSPACE_NV21;
}

bool isResized(uint32_t space) {
  return isResized420(space) || space == ZQYRA_COLORSPACE_GRAY || space == ZQYRA_COLORSPACE_RGB24 ||
         space == ZQYRA_COLORSPACE_BGR24 || space == ZQYRA_COLORSPACE_RGB24P || space == ZQYRA_COLORSPACE_BGR24P;
}

// Of a 4:2:0 source, a grey destination takes the luma.
uint32_t resizedSpace(const PicturePair &pair) {
  // NV12 to grey gives grey, which has one plane. In other cases the source's own space comes
  // back, and canResize then demands that the destination has the same.
  const uint32_t from = pair.src.image_info.color_space, to = pair.dst.image_info.color_space;
  return isResized420(from) && to == ZQYRA_COLORSPACE_GRAY ? to : from;
}

// Every plane needs two samples in both directions.
bool canResize(const PicturePair &pair) {
  const yra::Where where{"AlgUtilsImageResize_arm", __LINE__};
  const zqyra_image_info_tag &src = pair.src.image_info, &dst = pair.dst.image_info;
  // Chroma has half the width and height, so 4 is the least side that leaves it two samples. For
  // NV12 to grey the destination decides, and 2 is enough.
  const bool subsampled = isResized420(dst.color_space);
  if (std::min({src.width, src.height, dst.width, dst.height}) < (subsampled ? 4 : 2)) {
    // The level decides about the message alone; the pair is refused either way.
    if (ZQYRA_ALG_Log_GetModuleLevel(kSizeTag) < ZQYRA_ALG_LOG_INFO) return false;
    ZQYRA_ALG_Log_Print(kSizeTag, "Info", __FILE__, __LINE__, where.function,
                        subsampled ? "src_cs:%d dst_cs:%d src width:%d src height:%d dst width:%d dst height:%d, must "
                                     "be greater than or equal to 4\n"
                                   : "src_cs:%d dst_cs:%d src_width:%d src_height:%d dst_width:%d dst_height:%d, must "
                                     "be greater than or equal to 2\n",
                        src.color_space, dst.color_space, src.width, src.height, dst.width, dst.height);
    return false;
  }
  if (isResized(src.color_space) && resizedSpace(pair) == dst.color_space) return true;
  ALG_LOG_ERR_AT(where, "Not support color space:%d\n", src.color_space);
  return false;
}

// The addresses of a picture that describes an image are those of its region.
yra::MatrixWindow planeOf(const zqyra_pic_tag &picture, int index, const yra::PlaneShape &shape) {
  // Describes one plane as a matrix of two dimensions. For a 640 by 480 NV12 picture, plane 1
  // becomes 240 rows of 320 columns with two channels, and its row step is uv_stride, because its
  // columns are divided.
  const zqyra_image_info_tag &info = picture.image_info;
  void *const planes[] = {picture.buffer_addr1.addr1, picture.buffer_addr1.addr2, picture.buffer_addr1.addr3};
  return {static_cast<uint8_t *>(planes[index]),
          2,
          static_cast<uint32_t>(KEPO_MATRIX_MAKETYPE(KEPO_MATRIX_8U, shape.channels)),
          shape.channels,
          {static_cast<int>(info.height) / shape.rowDivisor, static_cast<int>(info.width) / shape.colDivisor},
          {shape.colDivisor > 1 ? info.uv_stride : info.stride, shape.channels}};
}

int AlgUtilsImageResize_arm(AlgUtilsACCUnit &unit, const PicturePair &pair) {
  // One layout serves both pictures. From NV12 to grey it has the luma plane alone, so the chroma
  // of the source is not read.
  const yra::PlaneLayout &layout = yra::planeLayout(resizedSpace(pair));
  for (int p = 0; p < layout.planes; ++p) {
    const yra::MatrixWindow from = planeOf(pair.src, p, layout.plane[p]), to = planeOf(pair.dst, p, layout.plane[p]);
    // A missing address is noticed when its plane is reached, by which time earlier planes may
    // have been written.
    if (!from.data || !to.data) return -1;
    ALG_CHECK_STATUS(yra::arm::resize_plane_arm(unit, from, to, ZQYRA_ALG_UTILS_INTERP_MODE_BILINEAR));
  }
  return 0;
}

}  // namespace

int AlgUtilsACCUnit_ARM::BilinearResize(const kepo_image_t *src, uint32_t num, kepo_image_t *dst, int32_t src_roi,
                                        int32_t dst_roi) {
  // A region counts when its flag is exactly 1; any other value is passed on as false.
  const auto describe = [&](uint32_t i) { return yra::resize::describe(src[i], src_roi == 1, dst[i], dst_roi == 1); };
  // No destination is written until each pair has passed. Pairs of equal size skip canResize,
  // since they are copied rather than resized, and so its limits on size and colour space do not
  // apply to them.
  for (uint32_t i = 0; i < num; ++i) {
    const auto pair = describe(i);
    if (!pair || !(pair->haveSameSize() || canResize(*pair))) return -1;
  }
  return yra::forEachInBatch({src}, num, dst, [&](uint32_t i) {
    // The pair is described afresh after announce instead of being kept from the loop above. If
    // announce answers false, there is no description and the pair fails.
    const auto pair = yra::resize::announce(src[i], dst[i]) ? describe(i) : std::nullopt;
    if (!pair) return -1;
    // Pairs of equal size must take the copy: they have not been through canResize, and the resize
    // relies on its checks.
    const int status = pair->haveSameSize() ? ZQYRA_ImageCopy_c(&pair->src, &pair->dst, 1, nullptr)
                                            : AlgUtilsImageResize_arm(*this, *pair);
    // Callers see 0 or -1, whatever the copy or the resize reported.
    return status == 0 ? 0 : -1;
  });
}
