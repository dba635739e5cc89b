// The test with which the entry points for pairs of images begin.
#pragma once

#include "algutils/src/algutils/entries/entry.h"

namespace algutils {

// Pair i is two valid images of 8-bit samples. Answers 0, or -2 in the caller's name.
inline int checkByteImages(yra::Where where, const kepo_image_t *src, const kepo_image_t *dst, uint32_t i) {
  ALG_CHECK_IN(where, KEPO_Image_Is_Valid(src[i]));
  ALG_CHECK_IN(where, KEPO_Image_Is_Valid(dst[i]));
  ALG_CHECK_IN(where, KEPO_Image_Type(src[i]) == KEPO_MATRIX_8U);
  ALG_CHECK_IN(where, KEPO_Image_Type(dst[i]) == KEPO_MATRIX_8U);
  return 0;
}

}  // namespace algutils
