// Several arrays in the scratch memory of one kernel call:
//
//   float *scores;
//   Candidate *candidates;
//   if (!yra::takeScratch(unit, yra::span(scores, classes), yra::span(candidates, 100))) return -1;
//
// Their content is undefined. The next call that takes scratch memory from the unit may end them.
#pragma once

#include <cstdint>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"

namespace yra {

template <class T>
struct ScratchSpan {
  T *&begin;
  uint64_t count;
};

template <class T>
ScratchSpan<T> span(T *&begin, uint64_t count) {
  return {begin, count};
}

// False when there is not so much memory; then no array may be touched.
template <class... T>
bool takeScratch(AlgUtilsACCUnit &unit, ScratchSpan<T>... spans) {
  constexpr uint64_t kAlignment = 64, kTooMuch = UINT64_MAX / 2;
  uint64_t size = 0;
  const auto reserve = [&size](uint64_t count, uint64_t elementSize) {
    const uint64_t begin = (size + kAlignment - 1) / kAlignment * kAlignment;
    size = count > (kTooMuch - begin) / elementSize ? kTooMuch : begin + count * elementSize;
    return begin;
  };
  const uint64_t offsets[] = {reserve(spans.count, sizeof(T))...};
  auto *const block = size < kTooMuch ? unit.scratch<uint8_t>(size) : nullptr;
  if (!block) return false;
  const uint64_t *offset = offsets;
  ((spans.begin = reinterpret_cast<T *>(block + *offset++)), ...);
  return true;
}

}  // namespace yra
