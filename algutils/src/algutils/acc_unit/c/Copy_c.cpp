// Copies of the regions of images, and of the active parts of matrices.
#include "algutils/include/img_preprocess.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_image.h"
#include "algutils/src/algutils/common/strided_copy.h"

namespace {

// The region of interest as a picture of its own: the corners of a picture's rectangle have only 16 bits.
bool openRegion(kepo_image_t image, yra::Access access, zqyra_pic_tag &picture) {
  return yra::openImage(image, access) && KEPO_Image_Construct_ZqyraPicImg(image, &picture, KEPO_PIC_ADDR_CPU, 1) == 0;
}

}  // namespace

int AlgUtilsACCUnit::ImageCopy(const kepo_image_t *src, uint32_t num, kepo_image_t *dst) {
  for (uint32_t i = 0; i < num; ++i) {
    zqyra_pic_tag from, to;
    if (!openRegion(src[i], yra::Access::read, from) || !openRegion(dst[i], yra::Access::write, to)) return -1;
    const int status = ZQYRA_ImageCopyExt_c(&from, nullptr, &to, nullptr, 1, nullptr);
    if (status != 0) return status;
  }
  return 0;
}

int AlgUtilsACCUnit::MatrixCopy(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst) {
  for (uint32_t i = 0; i < num; ++i) {
    const yra::MatrixWindow from = yra::openMatrix(src[i], yra::Access::read, yra::Extent::active);
    const yra::MatrixWindow to = yra::openMatrix(dst[i], yra::Access::write, yra::Extent::active);
    if (!from.data || !to.data) return -1;
    yra::copy_strided_dims(from, to);
  }
  return 0;
}
