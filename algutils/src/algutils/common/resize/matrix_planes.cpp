/*
 * Tests the matrices for the resize kernels and moves the pixels of a nearest-neighbour row,
 * turning a pixel size known only at run time into a loop with a fixed one.
 */
#include "algutils/src/algutils/common/resize/matrix_planes.h"

#include <algorithm>

#include "algutils/include/kepo_matrix.h"

namespace yra::resize {

bool haveSamePlanes(kepo_matrix_t src, kepo_matrix_t dst) {
  const int ndims = KEPO_Matrix_Ndims(src);
  if (ndims < 2 || ndims > 4 || KEPO_Matrix_Ndims(dst) != ndims) return false;
  const int32_t *const sizes = KEPO_Matrix_Sizes(src);
  // Only the sizes before rows and columns count: {3, 480, 640} and {3, 240, 320} match, and with
  // two dimensions nothing is left to compare.
  return KEPO_Matrix_Type(src) == KEPO_Matrix_Type(dst) && std::equal(sizes, sizes + ndims - 2, KEPO_Matrix_Sizes(dst));
}

bool hasDenseRows(kepo_matrix_t matrix) {
  const int ndims = KEPO_Matrix_Ndims(matrix), pixelBytes = KEPO_Matrix_ElementSize(matrix);
  if (ndims < 1) return false;
  const int sampleBytes = pixelBytes / KEPO_MATRIX_TYPE_CHANNEL(KEPO_Matrix_Type(matrix));
  const int32_t *const steps = KEPO_Matrix_Steps(matrix);
  // Three floats make a 12-byte pixel with 4-byte samples, so the last step must be 12 and the
  // others multiples of 4.
  return steps[ndims - 1] == pixelBytes &&
         std::all_of(steps, steps + ndims, [=](int32_t step) { return step % sampleBytes == 0; });
}

void gatherRow(const uint8_t *src, const int32_t *offsets, uint8_t *dst, int cols, int pixelBytes) {
  switch (pixelBytes) {
    case 1:
      return gatherRow<1>(src, offsets, dst, cols);
    case 2:
      return gatherRow<2>(src, offsets, dst, cols);
    case 3:
      return gatherRow<3>(src, offsets, dst, cols);
    case 4:
      return gatherRow<4>(src, offsets, dst, cols);
    case 6:
      return gatherRow<6>(src, offsets, dst, cols);
    default:
      for (int x = 0; x < cols; ++x) memcpy(dst + x * pixelBytes, src + offsets[x], pixelBytes);
  }
}

}  // namespace yra::resize
