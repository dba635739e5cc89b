// Which pictures a network can take.
#pragma once

#include "algutils/include/kepo_types.h"

namespace yra {

// Whether an input can hold pictures of a colour space, a KEPO_YRA_COLORSPACE_*, all planes in this one matrix. Each
// run of ZQYRA_ALG_Utils_CnnPreProcess asks the same. A refusal is logged.
bool takesColorSpace(kepo_matrix_t input, uint32_t dst_cs);

}  // namespace yra
