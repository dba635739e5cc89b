// What an ellipse fit needs of its matrices. The entry point and the kernel both ask.
#pragma once

#include "algutils/include/alg_log.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/records/common.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace algutils {

// The points have three dimensions; their numbers may be null. 0 or -2.
inline int checkEllipseMatrices(const yra::Where &where, kepo_matrix_t points_coord, kepo_matrix_t points_num,
                                kepo_matrix_t result) {
  using yra::filter::elementCount, yra::filter::isDense;
  constexpr int64_t kRecord = sizeof(zqyra_alg_utils_rotated_rect_tag);
  const int sets = KEPO_Matrix_Size(points_coord, 0);
  ALG_CHECK_AT(where, KEPO_Matrix_Size(points_coord, 2) == 2, "KEPO_Matrix_Size(points_coord, 2) == 2");
  ALG_CHECK_AT(where,
               KEPO_Matrix_Is_Valid(result) && isDense(result) &&
                   elementCount(result) * KEPO_Matrix_ElementSize(result) >= kRecord * sets,
               "result is dense and holds 32 bytes for each set");
  if (!points_num) return 0;
  ALG_CHECK_AT(
      where, KEPO_Matrix_Type(points_num) == KEPO_MATRIX_32S && isDense(points_num) && elementCount(points_num) >= sets,
      "points_num is dense and holds a KEPO_MATRIX_32S for each set");
  return 0;
}

}  // namespace algutils
