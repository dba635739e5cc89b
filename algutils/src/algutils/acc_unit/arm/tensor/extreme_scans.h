// The largest or smallest float along an axis, or its position, found in vectors: what arg-max and reduction share.
#pragma once

#include "algutils/include/kepo_access.h"

namespace yra::arm {

// Blocks of length x columns floats, with one result for each column. A block's results lie side by side.
struct ExtremeScan {
  int64_t blocks, length, columns;
  int64_t srcBlockStep, srcRowStep, dstBlockStep;  // bytes
  bool largest = true;
  bool takesLast = false;     // of equal extremes
  bool firstNanWins = false;  // a NaN that is not the first element never does
};

// A destination of 8U, 16U or 32S gets positions, one of 32F values. The length is not 0.
void scanExtremes(const ExtremeScan &scan, const MatrixWindow &src, const MatrixWindow &dst);

// The product of the sizes of the dimensions from first up to, but not including, end.
int64_t elementsOf(kepo_matrix_t matrix, int first, int end);

}  // namespace yra::arm
