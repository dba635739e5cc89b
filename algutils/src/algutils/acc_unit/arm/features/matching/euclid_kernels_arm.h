// The Euclidean distances of float features on the ARM unit.
#pragma once

#include "algutils/src/algutils/common/matching/matching.h"

namespace yra::matching {

// One query whose length and number of base rows are multiples of 4 is summed in four lanes; all other pairs are
// summed in element order. One query needs no work memory.
void euclid_dist_float_arm(const Pairing &pairing, float *work);
uint64_t euclidWorkFloats(const Pairing &pairing);

}  // namespace yra::matching
