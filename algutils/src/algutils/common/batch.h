// The loop over the batch of a kernel call. A pair that fails is left out and the others are still done; the call
// answers with the first failure.
//
//   return yra::forEachPair(src, num, dst, [&](const yra::MatrixWindow &from, const yra::MatrixWindow &to) {
//     return from.type == KEPO_MATRIX_8U ? invert(from, to) : -3;
//   });
//
// A unit that may pass the call on to another tests the whole batch before it comes here.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <type_traits>

#include "algutils/include/kepo_access.h"
#include "algutils/src/algutils/common/spoilt_sources.h"

namespace yra {

// work(i) answers 0 or a failure. For batches of other things than pairs of matrices.
template <class Work>
int forEachInBatch(uint32_t num, const Work &work) {
  int firstFailure = 0;
  for (uint32_t i = 0; i < num; ++i) {
    const int status = work(i);
    if (firstFailure == 0) firstFailure = status;
  }
  return firstFailure;
}

// For batches that may work in place: where some pairs are done and others failed, dispatch is told if a source is
// overwritten. Each list of sources has as many entries as there are destinations, or is null.
template <class Handle, class Work>
int forEachInBatch(std::initializer_list<std::common_type_t<const Handle *>> sources, uint32_t num, const Handle *dst,
                   const Work &work) {
  uint32_t done = 0;
  const int firstFailure = forEachInBatch(num, [&](uint32_t i) -> int {
    const int status = work(i);
    if (status == 0) ++done;
    return status;
  });
  if (firstFailure == 0 || done == 0) return firstFailure;
  for (const Handle *const src : sources) {
    if (src) failedAfterWrite(src, num, dst);
  }
  return firstFailure;
}

struct PairAccess {
  Extent src = Extent::whole;
  Extent dst = Extent::whole;
  Access dstAccess = Access::write;  // readWrite where some elements keep their values
};

// Opens src[i] for reading and dst[i] for writing, then calls work(from, to) or work(from, to, i), which answers 0 or a
// failure. A pair with a null address fails with -1.
template <class Work>
int forEachPair(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *dst, PairAccess access, const Work &work) {
  return forEachInBatch({src}, num, dst, [&](uint32_t i) -> int {
    const MatrixWindow from = openMatrix(src[i], Access::read, access.src);
    const MatrixWindow to = openMatrix(dst[i], access.dstAccess, access.dst);
    if (!from.data || !to.data) return -1;
    if constexpr (std::is_invocable_v<Work, MatrixWindow, MatrixWindow, uint32_t>) {
      return work(from, to, i);
    } else {
      return work(from, to);
    }
  });
}

template <class Work>
int forEachPair(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *dst, const Work &work) {
  return forEachPair(src, num, dst, PairAccess{}, work);
}

}  // namespace yra
