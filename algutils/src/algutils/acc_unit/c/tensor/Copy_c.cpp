// Copies of the regions of images, and of the active parts of matrices.
#include "algutils/include/img_preprocess.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_image.h"
#include "algutils/src/algutils/common/batch.h"
#include "algutils/src/algutils/common/tensor/strided_copy.h"

namespace {

// The region of interest as a picture of its own: the corners of a picture's rectangle have only 16 bits.
bool openRegion(kepo_image_t image, yra::Access access, zqyra_pic_tag &picture) {
  return yra::openImage(image, access) && KEPO_Image_Construct_ZqyraPicImg(image, &picture, KEPO_PIC_ADDR_CPU, 1) == 0;
}

}  // namespace

int AlgUtilsACCUnit::ImageCopy(const kepo_image_t *src, uint32_t num, kepo_image_t *dst) {
  return yra::forEachInBatch({src}, num, dst, [&](uint32_t i) {
    zqyra_pic_tag from, to;
    if (!openRegion(src[i], yra::Access::read, from) || !openRegion(dst[i], yra::Access::write, to)) return -1;
    return ZQYRA_ImageCopyExt_c(&from, nullptr, &to, nullptr, 1, nullptr);
  });
}

int AlgUtilsACCUnit::MatrixCopy(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst) {
  const auto copy = [](const yra::MatrixWindow &from, const yra::MatrixWindow &to) {
    yra::copy_strided_dims(from, to);
    return 0;
  };
  return yra::forEachPair(src, num, dst, {yra::Extent::active, yra::Extent::active}, copy);
}
