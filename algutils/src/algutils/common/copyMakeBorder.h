// What lies outside a matrix, by the ZQYRA_ALG_UTILS_BORDER_* modes and yra::kBorderWrap.
#pragma once

#include <cstdint>

#include "algutils/include/records/common.h"

extern "C" {

// The index in [0, len) that p stands for. -1 outside under the constant mode or an unknown one; -2 for len < 1.
int borderInterpolate(int32_t p, int32_t len, int32_t mode);

// Makes *dst_mat: the 2-D matrix src_mat[0] inside a border of the given widths. value is one element, for the constant
// mode; null: zeros. The flag 16 of the mode is ignored. -2 for bad arguments, -1 for an unknown mode or without
// memory. Whatever the answer, a matrix that was made is the caller's to destroy.
int copyMakeBorder(const kepo_matrix_t *src_mat, kepo_matrix_t *dst_mat, int32_t top, int32_t bottom, int32_t left,
                   int32_t right, int32_t mode, const void *value);

}  // extern "C"

namespace yra {

constexpr uint32_t kBorderWrap = 3;  // bcd|abcd|abc

// Filters accept a flag beside the mode, which means nothing to them.
constexpr uint32_t borderMode(uint32_t borderType) {
  return borderType & ~16u;
}
constexpr bool isBorderMode(uint32_t mode) {
  return mode <= ZQYRA_ALG_UTILS_BORDER_REFLECT_101;
}

// borderInterpolate for a length from 1 on. It takes the same time however far outside p is.
inline int borderIndex(int64_t p, int length, uint32_t mode) {
  if (p >= 0 && p < length) return static_cast<int>(p);
  const auto phase = [p](int64_t period) { return p % period + (p % period < 0 ? period : 0); };
  switch (mode) {
    case ZQYRA_ALG_UTILS_BORDER_REPLICATE:
      return p < 0 ? 0 : length - 1;
    case kBorderWrap:
      return static_cast<int>(phase(length));
    case ZQYRA_ALG_UTILS_BORDER_REFLECT: {
      const int64_t period = 2 * int64_t{length}, at = phase(period);
      return static_cast<int>(at < length ? at : period - 1 - at);
    }
    case ZQYRA_ALG_UTILS_BORDER_REFLECT_101: {
      if (length == 1) return 0;
      const int64_t period = 2 * int64_t{length} - 2, at = phase(period);
      return static_cast<int>(at < length ? at : period - at);
    }
    default:
      return -1;
  }
}

// A row of elements that goes on without end to both sides.
struct EndlessRow {
  const uint8_t *data;
  int cols;
  int elementSize;  // bytes
  uint32_t mode;
  const void *value = nullptr;  // the element outside under the constant mode; null: zeros
  // For mirrored runs, where there is a faster way than element by element.
  void (*reverse)(const uint8_t *src, uint8_t *dst, int64_t count) = nullptr;

  // Writes so many elements from column `first` on, to other memory than the row's.
  void copy(int64_t first, int64_t count, uint8_t *to) const;
};

}  // namespace yra
