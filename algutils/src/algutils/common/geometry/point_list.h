// Matrices of any shape that are read as one list, of points or of a value for each point.
#pragma once

#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/filter/planes.h"

inline bool is_matrix_continuous(kepo_matrix_t matrix) {
  return yra::filter::isDense(matrix);
}

// The product of the active lengths.
inline int64_t get_matrix_elem_num(kepo_matrix_t matrix) {
  int64_t count = 1;
  for (int d = 0; d < KEPO_Matrix_Ndims(matrix); ++d) count *= yra::activeRange(matrix, d).length;
  return count;
}
