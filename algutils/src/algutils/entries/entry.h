// The frame of the checked entry points: first the checks, then one operation.
//
//   int ZQYRA_ALG_Utils_Laplacian(void *handle, const kepo_matrix_t *src, int32_t num, kepo_matrix_t *dst, ...) {
//     ALG_CHECK(handle != NULL);
//     ALG_CHECK(src != NULL);
//     ...
//     ALG_CHECK(num > 0 && num <= 1024);
//     for (int32_t i = 0; i < num; ++i) {
//       ALG_CHECK_SAME_SHAPE(src[i], dst[i]);
//       ALG_CHECK_ROWS(src[i]);
//       ...
//     }
//     return algutils::run(handle, &AlgUtilsPlatform::Laplacian, src, num, dst, param);
//   }
//
// The log shows conditions as they are written, so write them as the caller shall read them.
#pragma once

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsPlatform.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "sdk/core/guard.h"

// Ranges are written with both ends, also where the lower one is 0 and the value unsigned.
#pragma GCC diagnostic ignored "-Wtype-limits"

// Whether one of the matrices is active only in part.
extern "C" bool Matrix_Has_Active(const kepo_matrix_t *matrices, int32_t num);

namespace algutils {

inline void logException(const char *what) {
  ALG_LOG_ERR("Standard exception: %s\n", what);
}
inline constexpr yra::Guard guarded(logException);

inline AlgUtilsPlatform *platformOf(void *handle) {
  return static_cast<AlgUtilsPlatform *>(handle);
}

// An operation of a utility handle. The dispatcher has caught what a kernel throws.
template <class... Params, class... Args>
int run(void *handle, int (AlgUtilsPlatform::*operation)(Params...), Args... args) {
  return (platformOf(handle)->*operation)(args...);
}

// Rows of whole elements, one after the other. (The step of a matrix with gaps between its columns is -1.)
inline bool hasPlainRows(kepo_matrix_t matrix) {
  const int32_t step = KEPO_Matrix_Step(matrix);
  return step > 0 && step % KEPO_Matrix_ElementSize(matrix) == 0;
}

}  // namespace algutils

// For checks in a function of their own, in the entry point's name.
#define ALG_CHECK_IN(where, condition) ALG_CHECK_AT(where, condition, #condition)

#define ALG_CHECK_RESERVED(RECORD)                               \
  do {                                                           \
    for (size_t i = 0; i < std::size((RECORD)->reserved); ++i) { \
      ALG_CHECK(RECORD->reserved[i] == 0);                       \
    }                                                            \
  } while (0)

// Two valid matrices of two dimensions, with the same rows and columns.
#define ALG_CHECK_SAME_SHAPE(A, B)                         \
  do {                                                     \
    ALG_CHECK(KEPO_Matrix_Is_Valid(A));                    \
    ALG_CHECK(KEPO_Matrix_Is_Valid(B));                    \
    ALG_CHECK(KEPO_Matrix_Ndims(A) == 2);                  \
    ALG_CHECK(KEPO_Matrix_Ndims(B) == 2);                  \
    ALG_CHECK(KEPO_Matrix_Rows(A) == KEPO_Matrix_Rows(B)); \
    ALG_CHECK(KEPO_Matrix_Cols(A) == KEPO_Matrix_Cols(B)); \
  } while (0)

#define ALG_CHECK_ROWS(MATRIX)                   \
  ALG_CHECK_TEXT(algutils::hasPlainRows(MATRIX), \
                 "KEPO_Matrix_Step(" #MATRIX ") % KEPO_Matrix_ElementSize(" #MATRIX ") == 0")

// For operations that work on whole matrices only.
#define ALG_CHECK_WHOLE(LIST, NUM) ALG_CHECK(Matrix_Has_Active((kepo_matrix_t *)LIST, NUM) == false)
