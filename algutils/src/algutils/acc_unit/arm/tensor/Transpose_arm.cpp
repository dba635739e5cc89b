// Transpositions of four dimensions that move the innermost one, which go in squares of 4 x 4 through vector registers.
#include <algorithm>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/batch.h"
#include "algutils/src/algutils/common/tensor/strided_copy.h"

namespace {

constexpr int kDims = 4, kInnermost = kDims - 1, kElement = 4;

bool isPermutation(const uint32_t *axis) {
  constexpr uint32_t kAll[kDims] = {0, 1, 2, 3};
  return std::is_permutation(kAll, kAll + kDims, axis);
}

bool isCovered(kepo_matrix_t src, kepo_matrix_t dst, const uint32_t *axis) {
  if (KEPO_Matrix_Ndims(src) != kDims || KEPO_Matrix_Ndims(dst) != kDims || axis[kInnermost] == kInnermost)
    return false;
  for (int d = 0; d < kDims; ++d) {
    const yra::ActiveRange range = yra::activeRange(src, axis[d]);
    if (range.start != 0 || range.length > KEPO_Matrix_Size(dst, d)) return false;
  }
  return KEPO_Matrix_Stepi(src, kInnermost) == kElement && KEPO_Matrix_Stepi(dst, kInnermost) == kElement;
}

}  // namespace

// The pairs that are not covered go to the portable kernel, unless they are all.
int AlgUtilsACCUnit_ARM::Transpose(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, const uint32_t *axis) {
  const auto hasFourDimensions = [](kepo_matrix_t matrix) { return KEPO_Matrix_Ndims(matrix) == kDims; };
  if (std::any_of(src, src + num, hasFourDimensions) && !isPermutation(axis)) return -2;
  uint32_t covered = 0;
  for (uint32_t i = 0; i < num; ++i) covered += isCovered(src[i], dst[i], axis);
  if (covered == 0) return -1;
  return yra::forEachInBatch({src}, num, dst, [&](uint32_t i) {
    if (!isCovered(src[i], dst[i], axis)) return AlgUtilsACCUnit::Transpose(src + i, 1, dst + i, axis);
    return yra::transposeActive(src[i], dst[i], axis) ? 0 : -1;
  });
}
