// Regions of pictures, or all but them, painted in one colour.
#define ALG_LOG_TAG "vorpane"
#include <algorithm>

#include "algutils/include/alg_log.h"
#include "algutils/src/imgpreprocess/common/image.h"

namespace {

using yra::Where;

// Points 0 and 2 are opposite corners, which holds once checkRegions has passed: (10,20), (50,20),
// (50,40), (10,40) gives the rectangle from (10,20) to (50,40).
zqyra_rect_tag rectOf(const zqyra_image_region_tag &regions, int k) {
  return {regions.region[k].point[0], regions.region[k].point[2]};
}

int checkPicture(Where where, const zqyra_pic_tag *pics, int32_t i) {
  const int status = image_valid_check(&pics[i], &pics[i]);
  if (status != 0) {
    ALG_LOG_ERR_AT(where, "image_valid_check i:%d ret:%d\n", i, status);
    return status;
  }
  if (!yra::hasCpuPlanes(pics[i])) {
    ALG_LOG_ERR_AT(where, "check_buffer_addr false. i:%d\n", i);
    return -1;
  }
  // checkRegions and cvtColorValue see only the first picture, so the others must match it in size
  // and colour space.
  if (!yra::sameSize(pics[i], pics[0]) || pics[i].image_info.color_space != pics[0].image_info.color_space) {
    ALG_LOG_ERR_AT(where, "size or color space differs from the first image. i:%d\n", i);
    return -2;
  }
  return 0;
}

int checkRegions(Where where, const zqyra_image_region_tag &regions, const zqyra_pic_tag &pic) {
  // The count comes first because it bounds the index into region[].
  if (regions.region_nr > ZQYRA_IMAGE_REGION_MAX) {
    ALG_LOG_ERR_AT(where, "region_nr(%d) must be less than max region nr(%d)\n", regions.region_nr,
                   ZQYRA_IMAGE_REGION_MAX);
    return -2;
  }
  for (int k = 0; k < regions.region_nr; ++k) {
    const int count = regions.region[k].point_num;
    const zqyra_point_tag *const p = regions.region[k].point;
    // The points must go round the rectangle: 0 and 1 share a y, 1 and 2 an x, 2 and 3 a y, 3 and
    // 0 an x.
    if (count != 4 || p[3].x != p[0].x || p[1].x != p[2].x || p[1].y != p[0].y || p[3].y != p[2].y) {
      ALG_LOG_ERR_AT(where, "region%d are not a rectangle with (%d) points (%d,%d),(%d,%d),(%d,%d),(%d,%d)\n", k, count,
                     p[0].x, p[0].y, p[1].x, p[1].y, p[2].x, p[2].y, p[3].x, p[3].y);
      return -2;
    }
    if (!yra::isWithin(rectOf(regions, k), pic)) {
      ALG_LOG_ERR_AT(where, "region%d left_top point(%d,%d) or right_bottom point(%d,%d) is invalid\n", k, p[0].x,
                     p[0].y, p[2].x, p[2].y);
      return -2;
    }
  }
  return 0;
}

int fill(Where where, const zqyra_pic_tag &pic, uint32_t color) {
  const int status = fill_image(&pic, color);
  if (status != 0) ALG_LOG_ERR_AT(where, "fill_image failed\n");
  return status;
}

// Nothing is painted and the call counts as a success.
int nothingToKeep(Where where) {
  ALG_LOG_WARN_AT(where, "[WARN!!!]pRegion is NULL with isReverseFill set\n");
  return 0;
}

// The regions go to the painted canvas, and all of it comes back.
int keepRegions(const zqyra_pic_tag &pic, const zqyra_image_region_tag &regions, const zqyra_pic_tag &canvas) {
  // The count is cut to the maximum because ZQYRA_ImageReverseFill_c may be called without
  // checkRegions before it.
  for (int k = 0; k < std::min<int>(regions.region_nr, ZQYRA_IMAGE_REGION_MAX); ++k) {
    const zqyra_rect_tag rect = rectOf(regions, k);
    const zqyra_pic_tag from = yra::unified(pic, &rect), to = yra::unified(canvas, &rect);
    ALG_CHECK_STATUS(ZQYRA_ImageCopy_c(&from, &to, 1, nullptr));
  }
  return ZQYRA_ImageCopy_c(&canvas, &pic, 1, nullptr);
}

}  // namespace

// The colour is taken as samples of the picture's colour space, which is how ZQYRA_ImageFill
// passes it on, not as the value that ZQYRA_ImageFill itself was given.
int ZQYRA_ImageReverseFill_c(zqyra_pic_tag *pics, const zqyra_image_region_tag *regions, uint32_t color, int32_t num,
                             const void * /*platform*/) {
  if (!regions) return nothingToKeep(YRA_HERE);
  // Must come before pics[0] is read.
  if (num <= 0) return 0;
  const zqyra_image_info_tag &info = pics[0].image_info;
  yra::OwnedPicture canvas;
  const int status = ZQYRA_ImageCreateEmpty(&canvas.picture, info.width, info.height, info.color_space, 0);
  if (status != 0) {
    ALG_LOG_ERR("ImageCreateEmpty failed\n");
    return status;
  }
  ALG_CHECK_STATUS(fill(YRA_HERE, canvas.picture, color));
  // One canvas serves the whole list: all pictures have the same regions, so each overwrites what
  // the one before left there. For this they must share the size and colour space of pics[0].
  for (int32_t i = 0; i < num; ++i) ALG_CHECK_STATUS(keepRegions(yra::unified(pics[i]), *regions, canvas.picture));
  return 0;
}

int ZQYRA_ImageFill(zqyra_pic_tag *pics, const zqyra_image_region_tag *regions, uint32_t color, int32_t is_reverse_fill,
                    int32_t num, const void *platform) {
  if (!pics || num == 0) {
    ALG_LOG_ERR("Null error. imageSrc:%p imageNum:%d\n", pics, num);
    return -2;
  }
  if (!regions && is_reverse_fill) return nothingToKeep(YRA_HERE);
  if (num < 0) return 0;
  // All pictures and regions are checked before the first is painted, so a failed check leaves
  // every picture as it was.
  for (int32_t i = 0; i < num; ++i) ALG_CHECK_STATUS(checkPicture(YRA_HERE, pics, i));
  if (regions) ALG_CHECK_STATUS(checkRegions(YRA_HERE, *regions, pics[0]));
  // The top byte of the colour is dropped, and 0xFFFFFFFF from cvtColorValue is taken as a
  // refusal.
  const uint32_t samples = cvtColorValue(color & 0xFFFFFF, pics[0].image_info.color_space);
  if (samples == 0xFFFFFFFF) return -3;

  // With a region_nr of 0 a reverse fill paints the whole picture, while the loop below then
  // paints nothing.
  if (is_reverse_fill) return ZQYRA_ImageReverseFill_c(pics, regions, samples, num, platform);
  for (int32_t i = 0; i < num; ++i) {
    const zqyra_pic_tag pic = yra::unified(pics[i]);
    if (!regions) ALG_CHECK_STATUS(fill(YRA_HERE, pic, samples));
    for (int k = 0; regions && k < regions->region_nr; ++k) {
      const zqyra_rect_tag rect = rectOf(*regions, k);
      ALG_CHECK_STATUS(fill(YRA_HERE, yra::unified(pic, &rect), samples));
    }
  }
  return 0;
}
