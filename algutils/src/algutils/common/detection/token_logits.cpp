/*
 * Finds which dimension of a logits matrix holds the tokens, and opens a matrix of three or four
 * dimensions for float reads.
 */
#include "algutils/src/algutils/common/detection/token_logits.h"

#include "algutils/src/algutils/common/detection/detection.h"

namespace {

int tokenDimensionOf(kepo_matrix_t logits) {
  return KEPO_Matrix_Size(logits, 3) > 1 ? 3 : 2;
}

}  // namespace

int64_t TokenLogits::cellsOf(kepo_matrix_t matrix) {
  // Sizes 2, 10, 20, 80 give 2 * 10 * 20 = 400 cells; sizes 2, 200, 80, 1 give 2 * 200.
  return int64_t{KEPO_Matrix_Size(matrix, 1)} * (tokenDimensionOf(matrix) == 3 ? KEPO_Matrix_Size(matrix, 2) : 1);
}

bool TokenLogits::open(yra::Where where, kepo_matrix_t matrix) {
  if (KEPO_Matrix_Ndims(matrix) != 3 && KEPO_Matrix_Ndims(matrix) != 4) {
    ALG_LOG_ERR_AT(where, "dot_product ndims is err\n");
    return false;
  }
  view_ = yra::readView<float>(matrix);
  tokenDimension_ = tokenDimensionOf(matrix);
  return static_cast<bool>(view_);
}
