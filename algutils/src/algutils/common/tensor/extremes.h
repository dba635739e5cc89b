// The largest or smallest element along an axis, or its position: what arg-max and reduction share.
#pragma once

#include "algutils/include/kepo_access.h"
#include "algutils/include/records/tensor.h"

namespace yra {

// Whether findExtremes reads and writes the type: 8U to 64F, with one channel and no fraction bits.
constexpr bool hasExtremes(uint32_t type) {
  return type <= KEPO_MATRIX_64F;
}

// The destination has the source's dimensions without the reduced ones, of which none is empty. Several reduced
// dimensions have no gaps between them. A NaN wins only as the first element.
void findExtremes(const MatrixWindow &src, const MatrixWindow &dst, const zqyra_alg_utils_reduce_param_tag &param);

}  // namespace yra
