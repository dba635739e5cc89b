// What the interpolation kernels rely on, for every entry point that leads to them.
#pragma once

#include "algutils/src/algutils/entries/entry.h"

namespace algutils {

// Pair i, of valid matrices, is N x C x H x W and N x C x out_h x out_w of 32F. Answers 0, or -2 in the caller's name.
inline int checkInterpolation(yra::Where where, const kepo_matrix_t *src, const kepo_matrix_t *dst, int32_t i,
                              int32_t out_h, int32_t out_w) {
  for (int j = 0; j < 2; ++j) ALG_CHECK_IN(where, KEPO_Matrix_Size(src[i], j) == KEPO_Matrix_Size(dst[i], j));
  ALG_CHECK_IN(where, KEPO_Matrix_Ndims(src[i]) == 4 && KEPO_Matrix_Ndims(dst[i]) == 4);
  ALG_CHECK_IN(where, KEPO_MATRIX_32F == KEPO_Matrix_Type(src[i]));
  ALG_CHECK_IN(where, KEPO_MATRIX_32F == KEPO_Matrix_Type(dst[i]));
  ALG_CHECK_IN(where, KEPO_Matrix_Size(dst[i], 2) == out_h);
  ALG_CHECK_IN(where, KEPO_Matrix_Size(dst[i], 3) == out_w);
  return 0;
}

}  // namespace algutils
