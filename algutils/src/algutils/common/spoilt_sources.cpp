/*
 * Keeps a count for each thread of failed calls whose destinations share memory with their
 * sources, so that comparing spoiltCalls() before and after a call shows whether its sources may
 * have been overwritten.
 */
#include "algutils/src/algutils/common/spoilt_sources.h"

#include <algorithm>

#include "algutils/include/kepo_image.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace yra {
namespace {

thread_local uint32_t spoilt = 0;

using filter::shareMemory;

bool shareMemory(kepo_image_t a, kepo_image_t b) {
  for (int i = 0; i < KEPO_Image_MatrixNumber(a); ++i) {
    for (int j = 0; j < KEPO_Image_MatrixNumber(b); ++j) {
      if (shareMemory(KEPO_Image_Matrix(a, i), KEPO_Image_Matrix(b, j))) return true;
    }
  }
  return false;
}

template <class Handle>
void countShared(const Handle *src, uint32_t num, const Handle *dst) {
  // Every source is compared with every destination, not just its own partner, yet a batch adds at
  // most one.
  const auto share = [](Handle a, Handle b) { return shareMemory(a, b); };
  if (std::find_first_of(src, src + num, dst, dst + num, share) != src + num) ++spoilt;
}

}  // namespace

void failedAfterWrite(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *dst) {
  countShared(src, num, dst);
}

void failedAfterWrite(const kepo_image_t *src, uint32_t num, const kepo_image_t *dst) {
  countShared(src, num, dst);
}

uint32_t spoiltCalls() {
  return spoilt;
}

}  // namespace yra
