// Checks that the entry points of the filters and mappings share.
#pragma once

#include "algutils/src/algutils/entries/entry.h"

// How an operation on NUM pairs of sources and destinations begins.
#define ALG_CHECK_BATCH(HANDLE, SRC, NUM, DST) \
  do {                                         \
    ALG_CHECK(HANDLE != NULL);                 \
    ALG_CHECK(SRC != NULL);                    \
    ALG_CHECK(DST != NULL);                    \
    ALG_CHECK(NUM > 0 && NUM <= 1024);         \
  } while (0)

// The same for one whose control record is tested before the count.
#define ALG_CHECK_BATCH_AND_RECORD(HANDLE, SRC, NUM, DST, RECORD) \
  do {                                                            \
    ALG_CHECK(HANDLE != NULL);                                    \
    ALG_CHECK(SRC != NULL);                                       \
    ALG_CHECK(DST != NULL);                                       \
    ALG_CHECK(RECORD != NULL);                                    \
    ALG_CHECK(NUM > 0 && NUM <= 1024);                            \
  } while (0)

// An optional list is given exactly when its count is not 0.
#define ALG_CHECK_OPTIONAL(LIST, COUNT)      \
  do {                                       \
    if (COUNT != 0) ALG_CHECK(LIST != NULL); \
    if (COUNT == 0) ALG_CHECK(LIST == NULL); \
  } while (0)

// The window of a blur, a dilation or an erosion. An anchor of -1 is the centre, which only an odd side has.
#define ALG_CHECK_WINDOW(P)                                                                         \
  do {                                                                                              \
    ALG_CHECK(P->point_x < P->kernel_x && 0 < P->kernel_x && P->kernel_x < 16 && P->point_x >= -1); \
    ALG_CHECK(P->point_y < P->kernel_y && 0 < P->kernel_y && P->kernel_y < 16 && P->point_y >= -1); \
    if (P->point_x == -1 || P->point_y == -1) {                                                     \
      ALG_CHECK((P->kernel_x & 1) == 1);                                                            \
      ALG_CHECK((P->kernel_y & 1) == 1);                                                            \
    }                                                                                               \
  } while (0)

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
