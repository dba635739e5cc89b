/*
 * Describes an image, or a region of it, as a picture that points into the image's matrices.
 * KEPO_Image_Construct_ZqyraPicImg_Local checks the image against its colour space, finds the
 * planes, moves them to the region's corner and then has the addresses filled in. The variant with
 * a rectangle stores it as the image's ROI and takes the same path. The V2 variant converts the
 * finished picture and adds the size of each plane.
 */
#include <algorithm>

#include "algutils/include/kepo_image.h"
#include "algutils/src/kepo/image_planes.h"
#include "algutils/src/kepo/kepo_image_helper/picture_addresses.h"
#include "algutils/src/kepo/plain_functions.h"

namespace {

using yra::Where;

// A picture has one stride, and one for subsampled planes.
int checkSteps(Where where, const SyncImage &image, const yra::PlaneLayout &layout) {
  static constexpr const char *kTexts[] = {
      "sync_image->sync_matrix(0)->step() == sync_image->sync_matrix(1)->step()",
      "sync_image->sync_matrix(1)->step() == sync_image->sync_matrix(2)->step()",
  };
  // With another number of matrices, these do not correspond to planes one by one, so there are no
  // pairs to compare.
  if (image.num_matrix() != layout.planes) return 0;
  for (int i = 1; i < layout.planes; ++i) {
    // Neighbours with different column divisors have separate strides in the picture, so luma is
    // not compared with subsampled chroma.
    if (layout.plane[i - 1].colDivisor != layout.plane[i].colDivisor) continue;
    ALG_CHECK_AT(where, image.sync_matrix(i - 1)->step() == image.sync_matrix(i)->step(), kTexts[i - 1]);
  }
  return 0;
}

int checkImage(Where where, const SyncImage &image, const yra::ColorSpace &space) {
  const uint32_t mat_type = image.type();
  if (space.picture & yra::kSamples16) {
    ALG_CHECK_AT(where, mat_type == KEPO_MATRIX_16U, "mat_type == KEPO_MATRIX_16U");
  } else {
    ALG_CHECK_AT(where, mat_type == KEPO_MATRIX_8U, "mat_type == KEPO_MATRIX_8U");
  }
  if (!(space.picture & yra::kToPicture)) {
    ALG_LOG_ERR_AT(where, "unknown color_space = %d.\n", image.color_space());
    return -1;
  }
  // Has to precede checkSteps, which uses the matrices without testing them.
  ALG_CHECK_STATUS(yra::checkPlaneCount(where, space.layout, image.num_matrix()));
  for (int i = 0; i < image.num_matrix(); ++i) {
    ALG_CHECK_AT(where, SyncMatrix::valid(image.sync_matrix(i)), "KEPO_Matrix_Is_Valid(matrix[i]) != 0");
  }
  return checkSteps(where, image, space.layout);
}

// The planes' first pixel becomes that of the region.
void moveTo(const KEPO_Point_t &corner, const yra::PlaneLayout &layout, int sampleSize, yra::PlanePlaces &places) {
  for (int i = 0; i < places.count; ++i) {
    yra::PlanePlace &place = places.plane[i];
    // The division comes first, so an odd corner falls back to the chroma sample that covers it: y
    // = 101 gives row 50. Likewise x = 101 gives 50 * 2 = 100 bytes for interleaved 8-bit chroma.
    place.offset += corner.y / layout.plane[i].rowDivisor * place.step;
    place.offset += int64_t{corner.x / layout.plane[i].colDivisor} * place.channels * sampleSize;
  }
}

// Its name stands in the log.
int KEPO_Image_Construct_ZqyraPicImg_Local(kepo_image_t image, zqyra_pic_tag *yra_img, uint32_t flag, bool use_roi) {
  ALG_CHECK(KEPO_Image_Is_Valid(image) != 0);
  ALG_CHECK_TEXT(yra_img != nullptr, "yra_img != NULL");
  ALG_CHECK_STATUS(yra::checkAddressFlag(YRA_HERE, flag));
  uint32_t color_space = image->color_space();
  // checkImage derives the expected sample type from the colour space, so 16-bit gray needs the
  // colour space made for it.
  if (color_space == ZQYRA_COLORSPACE_GRAY && image->type() == KEPO_MATRIX_16U) color_space = ZQYRA_COLORSPACE_GRAY16;
  const yra::ColorSpace &space = yra::colorSpace(color_space);
  ALG_CHECK_STATUS(checkImage(YRA_HERE, *image, space));
  yra::PlanePlaces places = yra::findPlanes(*image);
  // moveTo pairs places and layout planes by index, so their numbers must agree.
  if (places.count != space.layout.planes) {
    ALG_LOG_ERR("pictures have no gaps between columns\n");
    return -1;
  }

  zqyra_pic_tag picture{};
  zqyra_image_info_tag &info = picture.image_info;
  // The lower right corner is inclusive: a width of 640 gives 639, and 639 - 0 + 1 is 640 again.
  const KEPO_Rect_t region = use_roi ? image->roi() : KEPO_Rect_t{{0, 0}, {image->width() - 1, image->height() - 1}};
  info.width = region.lr.x - region.ul.x + 1;
  info.height = region.lr.y - region.ul.y + 1;
  info.stride = static_cast<uint32_t>(places.plane[0].step);
  if (space.picture & yra::kFromPicture) info.channels = yra::channelsOf(space.layout);  // others have no count
  info.color_space = space.code;
  // The comparison serves as the index: plane 1 if there is one, else plane 0.
  if (space.picture & yra::kUvStride) info.uv_stride = static_cast<uint32_t>(places.plane[places.count > 1].step);
  // Must happen before fillAddresses, which turns the offsets into addresses.
  moveTo(region.ul, space.layout, SyncMatrix::element_size(image->type()), places);

  SyncMatrix *matrix[SyncImage::max_matrix];
  for (int i = 0; i < SyncImage::max_matrix; ++i) matrix[i] = image->sync_matrix(i);
  ALG_CHECK_STATUS(yra::fillAddresses(YRA_HERE, matrix, places, flag, picture));
  *yra_img = picture;
  return 0;
}

// Of the planes, in the order of their addresses.
int fillSizes(const zqyra_image_info_tag &info, uint32_t flag, zqvis_pic_v2_tag &picture) {
  const yra::ColorSpace &space = yra::colorSpace(info.color_space);
  if (yra::imageType(space) == KEPO_MATRIX_16U) {
    ALG_LOG_ERR("unknown color_space = %d.\n", info.color_space);
    return -1;
  }
  for (int i = 0; i < space.layout.planes; ++i) {
    const yra::PlaneShape &shape = space.layout.plane[i];
    const uint64_t step = shape.colDivisor > 1 ? info.uv_stride : info.stride;
    // Multiplied in 64 bits so that the check below sees the true size. 480 rows of stride 640
    // give 307200 bytes, and 240 chroma rows of uv_stride 320 give 76800.
    const uint64_t size = info.height / shape.rowDivisor * step;
    ALG_CHECK(size <= UINT32_MAX);
    // KEPO_PIC_ADDR_PRESENT fills both size arrays, so a size does not prove that the view has an
    // address.
    if (flag & (KEPO_PIC_ADDR_CPU | KEPO_PIC_ADDR_PRESENT)) picture.buffer_size1[i] = static_cast<uint32_t>(size);
    if (flag & (KEPO_PIC_ADDR_HW | KEPO_PIC_ADDR_PRESENT)) picture.buffer_size2[i] = static_cast<uint32_t>(size);
  }
  return 0;
}

}  // namespace

int KEPO_Image_Construct_ZqyraPicImg(kepo_image_t image, zqyra_pic_tag *yra_img, uint32_t flag, int32_t use_roi) {
  return KEPO_Image_Construct_ZqyraPicImg_Local(image, yra_img, flag, use_roi != 0);
}

int KEPO_Image_Construct_ZqyraPicImg_Rect(kepo_image_t image, zqyra_pic_tag *yra_img, uint32_t flag,
                                          const KEPO_Rect_t *pRect) {
  ALG_CHECK_TEXT(pRect != nullptr, "pRect != NULL");
  // As the corners are inclusive, the strict comparison asks for at least two columns and two
  // rows.
  ALG_CHECK(pRect->ul.x < pRect->lr.x && pRect->ul.y < pRect->lr.y);
  ALG_CHECK(KEPO_Image_Is_Valid(image) != 0);
  const int img_width = image->width(), img_height = image->height();
  ALG_CHECK(pRect->ul.x >= 0 && pRect->lr.x < img_width);
  ALG_CHECK(pRect->ul.y >= 0 && pRect->lr.y < img_height);
  // The ROI stays set on the image after the call, and later calls with use_roi will see it.
  ALG_CHECK(KEPO_Image_SetROI(image, pRect) == 0);
  return KEPO_Image_Construct_ZqyraPicImg(image, yra_img, flag, 1);
}

int KEPO_Image_Construct_ZqyraPicV2Img(kepo_image_t image, zqvis_pic_v2_tag *yra_img, uint32_t flag, int32_t use_roi) {
  ALG_CHECK_TEXT(yra_img != nullptr, "yra_img != NULL");
  zqyra_pic_tag picture;
  const int ret = KEPO_Image_Construct_ZqyraPicImg(image, &picture, flag, use_roi);
  ALG_CHECK(ret == 0);
  *yra_img = {};
  yra_img->size = sizeof *yra_img;
  yra_img->image_info = picture.image_info;
  const zqyra_pic_addr_tag &cpu = picture.buffer_addr1, &device = picture.buffer_addr2;
  void *const addresses[][3] = {{cpu.addr1, cpu.addr2, cpu.addr3}, {device.addr1, device.addr2, device.addr3}};
  std::copy_n(addresses[0], 3, yra_img->buffer_addr1);
  std::copy_n(addresses[1], 3, yra_img->buffer_addr2);
  // The caller's structure has been overwritten by now, so a failure here leaves it partly filled,
  // unlike one in the conversion above.
  return fillSizes(picture.image_info, flag, *yra_img);
}
