// Copies between layouts. Source and destination must not overlap, unless they are the same elements.
#pragma once

#include "algutils/include/kepo_access.h"

namespace yra {

// Each element to the same index of a window with elements of the same size. What is dense in both goes in one piece.
void copy_strided_dims(const MatrixWindow &src, const MatrixWindow &dst);

// The active part of src, which begins at index 0 and fits, becomes that of dst: dimension d there is axis[d] here.
// False when an access is refused.
bool transposeActive(kepo_matrix_t src, kepo_matrix_t dst, const uint32_t *axis);

// Rows x cols elements of four bytes become cols x rows. The steps are those from row to row, in bytes.
void transposeWords(const uint8_t *src, int64_t srcStep, uint8_t *dst, int64_t dstStep, int64_t rows, int64_t cols);

}  // namespace yra
