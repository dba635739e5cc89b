// A call that fails on one unit goes to the next as a whole. Once it has overwritten a source, in place or as the
// destination of another pair, that unit would work on results. So a kernel that fails after its first write tells it
// here, and dispatch then tries no other unit.
#pragma once

#include "algutils/include/kepo_types.h"

namespace yra {

// For the lists of a batch. It counts only where a destination shares memory with a source.
void failedAfterWrite(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *dst);
void failedAfterWrite(const kepo_image_t *src, uint32_t num, const kepo_image_t *dst);

// How often that has happened in this thread.
uint32_t spoiltCalls();

}  // namespace yra
