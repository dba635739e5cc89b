// When the ARM unit fails, the portable one gets the whole batch, and would repeat the pairs that were done in place.
// So a pair that fails here, for want of memory or of an access, goes to the portable kernel alone.
#pragma once

#include "algutils/src/algutils/common/batch.h"

namespace yra::arm {

// Both functions take the index of a pair and answer 0 or a failure; own(i) fails before its first write.
template <class Own, class Portable>
int forEachPairWithFallback(uint32_t num, const Own &own, const Portable &portable) {
  return forEachInBatch(num, [&](uint32_t i) { return own(i) == 0 ? 0 : portable(i); });
}

}  // namespace yra::arm
