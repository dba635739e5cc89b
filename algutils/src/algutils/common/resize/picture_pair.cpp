/*
 * Prepares two images for the picture library: announce declares the CPU access, and describe
 * fills a picture for each, giving nothing unless both succeed.
 */
#include "algutils/src/algutils/common/resize/picture_pair.h"

#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"

namespace yra::resize {

// The source comes first; if it is refused, the destination is not announced.
bool announce(kepo_image_t src, kepo_image_t dst) {
  return KEPO_Image_ForEachMatrix(src, KEPO_Matrix_Read, 0) == 0 &&
         KEPO_Image_ForEachMatrix(dst, KEPO_Matrix_Write, 0) == 0;
}

std::optional<PicturePair> describe(kepo_image_t src, bool srcRegion, kepo_image_t dst, bool dstRegion) {
  PicturePair pair{};
  if (KEPO_Image_Construct_ZqyraPicImg(src, &pair.src, KEPO_PIC_ADDR_CPU, srcRegion) != 0 ||
      KEPO_Image_Construct_ZqyraPicImg(dst, &pair.dst, KEPO_PIC_ADDR_CPU, dstRegion) != 0) {
    return std::nullopt;
  }
  return pair;
}

}  // namespace yra::resize
