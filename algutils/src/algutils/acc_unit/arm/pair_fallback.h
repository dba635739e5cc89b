// When the ARM unit fails, the portable one gets the whole batch, unless a source has been overwritten. So that work in
// place survives a failure too, a pair that fails here, for want of memory or of an access, goes to the portable kernel
// alone.
#pragma once

#include "algutils/src/algutils/common/batch.h"

namespace yra::arm {

// Both functions take the index of a pair and answer 0 or a failure.
template <class Handle, class Own, class Portable>
int forEachPairWithFallback(const Handle *src, uint32_t num, const Handle *dst, const Own &own,
                            const Portable &portable) {
  return forEachInBatch({src}, num, dst, [&](uint32_t i) -> int {
    const uint32_t spoilt = spoiltCalls();
    const int status = own(i);
    return status == 0 || spoiltCalls() != spoilt ? status : portable(i);
  });
}

}  // namespace yra::arm
