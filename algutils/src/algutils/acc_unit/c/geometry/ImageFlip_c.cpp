// Mirrors images of bytes from left to right, from top to bottom, or both.
#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/batch.h"
#include "algutils/src/algutils/common/geometry/orientation.h"

// Goes through the batch image by image. A colour space that isFlipped turns down is logged and
// answered with -2; the others go to flipImage, together with the caller's record and the table of
// row reversers, which does the mirroring.
int AlgUtilsACCUnit::ImageFlip(const kepo_image_t *src, uint32_t num, kepo_image_t *dst,
                               zqyra_alg_utils_image_flip_param_tag *ctrl) {
  using namespace yra::orientation;
  return yra::forEachInBatch({src}, num, dst, [&, where = YRA_HERE](uint32_t i) {
    const int colorSpace = KEPO_Image_ColorSpace(src[i]);
    if (!isFlipped(colorSpace)) {
      ALG_LOG_ERR_AT(where, "kepo_yra_colorspace %d not support \n", colorSpace);
      return -2;
    }
    return flipImage(src[i], dst[i], *ctrl, kReverseRows);
  });
}
