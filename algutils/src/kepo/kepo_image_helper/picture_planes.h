// The planes of an application's picture, as matrices can hold them. A picture may say anything: what does not hold is
// logged in the name of the calling function and refused.
#pragma once

#include "algutils/include/alg_log.h"
#include "algutils/include/colorspace.h"
#include "algutils/src/algutils/SyncMatrix.h"

namespace yra {

// What every picture must fulfil, whatever its colour space; else -2.
int checkPicture(Where where, const zqyra_pic_tag &picture);
int checkPictureSize(Where where, const zqyra_image_info_tag &info);

struct PicturePlane {
  MatrixLayout layout;
  void *ptr = nullptr;
  void *ptr_HW = nullptr;
};

struct PicturePlanes {
  int count = 0;
  PicturePlane plane[3];

  // -1 for a plane without pixels, and for rows that are longer than their step.
  int read(Where where, const zqyra_pic_tag &picture);
  // For planes that become matrices of their own: -1 when one lacks an address that the first one has.
  int checkAddresses(Where where, uint32_t color_space) const;
  // In one of the views that the picture has.
  bool overlap(int a, int b) const;
};

}  // namespace yra
