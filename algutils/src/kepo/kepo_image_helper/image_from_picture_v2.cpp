// Pictures of version 2. Most have the planes of a version-1 picture; those whose chroma has a shape of its own are
// copied into an image with planes of full size.
#include <algorithm>
#include <cstring>

#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_image.h"
#include "algutils/src/kepo/kepo_image_helper/picture_planes.h"
#include "algutils/src/kepo/plain_functions.h"

namespace {

using yra::Where;

constexpr uint32_t kHalfSecond = 188;  // three planes, the second one of half the height
constexpr int kComponents = 3;

// One source plane. The stride is in bytes, and the ratios say how many picture pixels one sample
// covers across and down: with ratio_w 2, a picture 1920 wide has 960 samples in a row.
struct Component {
  const uint8_t *data;
  uint32_t stride;
  uint32_t ratio_w;
  uint32_t ratio_h;
};

int readDescriptor(Where where, const zqvis_pic_v2_tag &picture, Component components[]) {
  const zqyra_pic_desc *const desc = picture.desc;
  ALG_CHECK_AT(where, desc, "desc != NULL");
  if (desc->format != 1) {
    ALG_LOG_ERR_AT(where, "only support YUV formate, current is %d\n", desc->format);
    return -1;
  }
  if (memcmp(desc->magic, "ZQIV", sizeof desc->magic) != 0) {
    ALG_LOG_ERR_AT(where, "magiv_num not equal ZQIV\n");
    return -1;
  }
  // The count is bounded before it serves as an index. A fourth component may be present: its
  // ratios are tested like the others, but only the first three components are used.
  ALG_CHECK_AT(where, desc->component_num <= 4, "component_num <= 4");
  for (int i = 0; i < desc->component_num; ++i) {
    // The ratios become divisors in readComponents and copy, so a zero must not get past this
    // loop.
    ALG_CHECK_AT(where, desc->comp_info[i].sampling_ratio_h != 0, "desc->comp_info[i].sampling_ratio_h != 0");
    ALG_CHECK_AT(where, desc->comp_info[i].sampling_ratio_w != 0, "desc->comp_info[i].sampling_ratio_w != 0");
  }
  if (desc->component_num < kComponents) {
    ALG_LOG_ERR_AT(where, "component_num must be more than matrix_num, current component_num is %d, matrix_num is %d\n",
                   desc->component_num, kComponents);
    return -1;
  }
  for (int i = 0; i < kComponents; ++i) {
    const zqyra_pic_comp_info_tag &info = desc->comp_info[i];
    components[i] = {static_cast<const uint8_t *>(picture.buffer_addr1[i]), info.stride, info.sampling_ratio_w,
                     info.sampling_ratio_h};
  }
  return 0;
}

int readComponents(Where where, const zqvis_pic_v2_tag &picture, Component components[]) {
  const zqyra_image_info_tag &info = picture.image_info;
  ALG_CHECK_STATUS(yra::checkPictureSize(where, info));
  if (info.color_space == ZQYRA_COLORSPACE_DESCRIBED) {
    ALG_CHECK_STATUS(readDescriptor(where, picture, components));
  } else {
    for (uint32_t i = 0; i < kComponents; ++i) {
      // Without a descriptor the planes share one stride and full width, and only the second is
      // halved in height: 1080 picture rows give it 540.
      components[i] = {static_cast<const uint8_t *>(picture.buffer_addr1[i]), info.stride, 1, i == 1 ? 2u : 1u};
    }
  }
  for (int i = 0; i < kComponents; ++i) {
    const Component &component = components[i];
    // Both divisions round down: a width of 7 with ratio 3 counts 2 whole samples. The pixels left
    // over are filled by widen and copy.
    const uint32_t cols = info.width / component.ratio_w, rows = info.height / component.ratio_h;
    ALG_CHECK_AT(where, component.data, "yra_img->buffer_addr1[i] != NULL");
    // A ratio larger than the picture gives 0 here. It has to be refused, since widen reads sample
    // cols - 1 and copy reads row last, both of which would be -1.
    ALG_CHECK_AT(where, cols > 0 && rows > 0, "cols > 0 && rows > 0");
    ALG_CHECK_AT(where, component.stride >= cols && component.stride <= INT32_MAX, "stride >= cols");
  }
  return 0;
}

// Each sample `ratio` times; the last one fills what is left of the row.
inline void widen(uint8_t *__restrict to, int width, const uint8_t *__restrict from, int ratio) {
  const int64_t cols = width / ratio;
  for (int64_t x = 0; x < cols; ++x) {
    for (int i = 0; i < ratio; ++i) to[x * ratio + i] = from[x];
  }
  // For a width of 7 and ratio 3 the loop writes aaabbb from the samples a and b, and this adds
  // one more b. When the width divides evenly the length is 0.
  memset(to + cols * ratio, from[cols - 1], width - cols * ratio);
}

void copy(const Component &from, const yra::ImagePlane &to) {
  const int ratio_w = static_cast<int>(from.ratio_w), ratio_h = static_cast<int>(from.ratio_h);
  // The last whole source row, repeated for what is left at the bottom. With 5 rows and ratio 2 it
  // is 1, so the rows come from 0, 0, 1, 1, 1.
  const int last = to.rows / ratio_h - 1;
  int copied = -1;
  for (int y = 0; y < to.rows; ++y) {
    const int row = std::min(y / ratio_h, last);
    const uint8_t *const samples = from.data + int64_t{row} * from.stride;
    // The row above was made from the same samples, so it is copied instead of widened again. The
    // start value -1 matches no row, which keeps the first pass from reading above the image.
    if (row == copied) {
      memcpy(to.row(y), to.row(y - 1), to.cols);
    } else if (ratio_w == 1) {
      memcpy(to.row(y), samples, to.cols);
    } else if (ratio_w == 2) {
      widen(to.row(y), to.cols, samples, 2);  // its own loop, which vectorises
    } else {
      widen(to.row(y), to.cols, samples, ratio_w);
    }
    copied = row;
  }
}

int createCopy(Where where, kepo_image_t *image, const zqvis_pic_v2_tag &picture) {
  Component components[kComponents];
  // The source is tested in full before an image is made, so copy can rely on its addresses,
  // ratios and strides.
  ALG_CHECK_STATUS(readComponents(where, picture, components));
  const auto width = static_cast<int>(picture.image_info.width), height = static_cast<int>(picture.image_info.height);
  kepo_image_t made = nullptr;
  const int status = KEPO_Image_Create(&made, width, height, KEPO_YRA_COLORSPACE_YUV444, KEPO_MATRIX_8U, nullptr, 0, 0);
  // Frees the image on the early return; release hands it to the caller only after all planes are
  // filled.
  std::unique_ptr<SyncImage> owner(made);
  // Opening for writing announces the access to the buffers before copy writes through the view.
  // It is skipped when no image was made.
  const yra::ImageView view = status == 0 ? yra::openImage(made, yra::Access::write) : yra::ImageView{};
  if (!view) {
    ALG_LOG_ERR_AT(where, "create image failed\n");
    return -1;
  }
  for (int i = 0; i < kComponents; ++i) copy(components[i], view.planes[i]);
  *image = owner.release();
  return 0;
}

zqyra_pic_tag toVersion1(const zqvis_pic_v2_tag &picture) {
  // The braces set all fields to zero, so what is not assigned below has a defined value. Of each
  // address list the first three entries are carried over.
  zqyra_pic_tag result{};
  result.image_info = picture.image_info;
  result.index = picture.index;
  result.buffer_addr1 = {picture.buffer_addr1[0], picture.buffer_addr1[1], picture.buffer_addr1[2]};
  result.buffer_addr2 = {picture.buffer_addr2[0], picture.buffer_addr2[1], picture.buffer_addr2[2]};
  result.timestamp_low = picture.timestamp_low;
  result.timestamp_hight = picture.timestamp_hight;
  result.private_data = picture.private_data;
  return result;
}

}  // namespace

int KEPO_Image_Create_FromZqyraPicV2Img(kepo_image_t *image, const zqvis_pic_v2_tag *yra_img, uint32_t flag) {
  ALG_CHECK_TEXT(image != nullptr, "image != NULL");
  *image = nullptr;
  ALG_CHECK_TEXT(yra_img != nullptr, "yra_img != NULL");
  const uint32_t color_space = yra_img->image_info.color_space;
  // On this path the pixels go into memory of the new image, so the flag has no effect.
  if (color_space == kHalfSecond || color_space == ZQYRA_COLORSPACE_DESCRIBED) {
    return createCopy(YRA_HERE, image, *yra_img);
  }
  const zqyra_pic_tag picture = toVersion1(*yra_img);
  // Whatever status the inner call fails with becomes -1 here, while createCopy above passes on
  // the status of a failed test.
  if (KEPO_Image_Create_FromZqyraPicImg(image, &picture, flag) == 0) return 0;
  ALG_LOG_ERR("create image failed\n");
  return -1;
}
