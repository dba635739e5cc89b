#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/kepo/matrix_files.h"
#include "algutils/src/kepo/plain_functions.h"

namespace {

void printImage(kepo_image_t image, FILE *file) {
  static constexpr const char *kNames[] = {"YUV420", "Y", "YUV420SP", "YUV420SP_VU", "RGB", "RGBP", "BGR", "BGRP"};
  const int color_space = KEPO_Image_ColorSpace(image);
  KEPO_Rect_t region{{0, 0}, {image->width() - 1, image->height() - 1}};
  if (KEPO_Image_HasValidROI(image) == 1) region = image->roi();
  fprintf(file,
          "width = %d, height = %d, roi ul.x = %d, ul.y = %d, lr.x = %d, lr.y = %d, color_space = %s(%d), "
          "matrix_number = %d\n",
          image->width(), image->height(), region.ul.x, region.ul.y, region.lr.x, region.lr.y,
          color_space <= KEPO_YRA_COLORSPACE_BGRP ? kNames[color_space] : "UNKNOWN", color_space, image->num_matrix());
}

// Does it for all planes, each with its file; -1 when one failed.
int forEachFile(yra::Where where, kepo_image_t image, const char *filename, int (*fn)(kepo_matrix_t, const char *)) {
  int status = 0;
  for (int i = 0; i < image->num_matrix(); ++i) {
    yra::FileName name;
    if (!yra::formatName(name, "%s.m%d", filename, i)) {
      ALG_LOG_WARN_AT(where, "file name is too long to generate mat file.\n");
      return -1;
    }
    if (fn(image->sync_matrix(i), name) != 0) status = -1;
  }
  return status;
}

}  // namespace

int KEPO_Image_SaveBinary(kepo_image_t image, const char *filename) {
  CHECK_HANDLE(KEPO_Image_, image);
  ALG_CHECK_TEXT(filename != nullptr, "filename != NULL");
  yra::FileName name;
  yra::File file = yra::openInfoFile(YRA_HERE, filename, name);
  if (!file) return -1;
  printImage(image, file.get());
  for (int i = 0; i < image->num_matrix(); ++i) save_matrix_info(image->sync_matrix(i), file.get());
  const int described = yra::finish(YRA_HERE, std::move(file), name);
  const int saved = forEachFile(YRA_HERE, image, filename, save_matrix_bin);
  return described != 0 ? described : saved;
}

int KEPO_Image_LoadBinary(kepo_image_t image, const char *filename) {
  CHECK_HANDLE(KEPO_Image_, image);
  ALG_CHECK_TEXT(filename != nullptr, "filename != NULL");
  return forEachFile(YRA_HERE, image, filename, KEPO_Matrix_LoadBinary);
}
