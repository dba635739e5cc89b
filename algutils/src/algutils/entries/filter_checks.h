// Checks that the entry points of the filters and mappings share.
#pragma once

#include "algutils/src/algutils/entries/entry.h"

// SRC and DST are valid 8U matrices of two dimensions.
#define ALG_CHECK_GREY_PAIR(SRC, DST)                   \
  do {                                                  \
    ALG_CHECK(KEPO_Matrix_Is_Valid(SRC));               \
    ALG_CHECK(KEPO_Matrix_Is_Valid(DST));               \
    ALG_CHECK(KEPO_Matrix_Type(SRC) == KEPO_MATRIX_8U); \
    ALG_CHECK(KEPO_Matrix_Type(DST) == KEPO_MATRIX_8U); \
    ALG_CHECK(KEPO_Matrix_Ndims(SRC) == 2);             \
    ALG_CHECK(KEPO_Matrix_Ndims(DST) == 2);             \
  } while (0)

#define ALG_CHECK_GREY(WHERE, MATRIX)                                \
  do {                                                               \
    ALG_CHECK_IN(WHERE, KEPO_Matrix_Is_Valid(MATRIX));               \
    ALG_CHECK_IN(WHERE, KEPO_Matrix_Type(MATRIX) == KEPO_MATRIX_8U); \
    ALG_CHECK_IN(WHERE, KEPO_Matrix_Ndims(MATRIX) == 2);             \
  } while (0)

#define ALG_CHECK_SAME_SIZE(A, B)                          \
  do {                                                     \
    ALG_CHECK(KEPO_Matrix_Rows(A) == KEPO_Matrix_Rows(B)); \
    ALG_CHECK(KEPO_Matrix_Cols(A) == KEPO_Matrix_Cols(B)); \
  } while (0)

// ALG_CHECK_ROWS for a whole list, which may be null.
#define ALG_CHECK_ALL_ROWS(LIST, NUM)                                                          \
  do {                                                                                         \
    for (uint32_t i = 0; LIST && i < static_cast<uint32_t>(NUM); ++i) ALG_CHECK_ROWS(LIST[i]); \
  } while (0)
