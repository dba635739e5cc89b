/*
 * Checks that frames and model buffers have the expected shape and size before they are used.
 */
#include "algutils/src/algutils/common/filter/background.h"

#include "algutils/include/kepo_matrix.h"

namespace yra::filter {

bool isPicture(kepo_matrix_t matrix, int rows, int cols, int channels) {
  return KEPO_Matrix_Is_Valid(matrix) && KEPO_Matrix_Type(matrix) == KEPO_MATRIX_MAKETYPE(KEPO_MATRIX_8U, channels) &&
         KEPO_Matrix_Step(matrix) > 0 && KEPO_Matrix_Rows(matrix) == rows && KEPO_Matrix_Cols(matrix) == cols;
}

bool holdsBytes(kepo_buffer_t buffer, std::initializer_list<int64_t> factors) {
  if (!KEPO_Buffer_Is_Valid(buffer)) return false;
  uint64_t size = KEPO_Buffer_Size(buffer);
  // Dividing avoids the overflow that a product could have. For factors 7 and 5, 100 bytes leave
  // 14, then 2, and suffice; 30 leave 4, then 0, and do not.
  for (const int64_t factor : factors) size /= factor;
  return size > 0;
}

}  // namespace yra::filter
