// Integral images: the sums of a picture's elements, or of their squares, above and to the left of each place.
#pragma once

#include "algutils/src/algutils/common/filter/planes.h"

namespace yra::filter {

// Whether the sums are a plane of 32S, 32F or 64F apart from the 8U picture, and either of its size or a row and a
// column larger.
bool canIntegrate(const MatrixWindow &picture, const MatrixWindow &sums);

// The larger sums begin with a row and a column of zeros. Each row is summed up in the type of the sums, where 32S
// wraps around, and added to the row above.
void integrate(const MatrixWindow &picture, const MatrixWindow &sums, bool squares);

}  // namespace yra::filter
