// Full-resolution YUV planes that lie side by side become NV12, in place:
//
//   Y U   two thirds of the rows          Y U
//   V V   one third: even rows, odd rows  UV
#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_matrix.h"

namespace {

uint8_t blockMean(const uint8_t *upper, const uint8_t *lower, int x) {
  return (upper[x] + upper[x + 1] + lower[x] + lower[x + 1] + 2) >> 2;
}

// The chroma row holds the upper row of V at first.
void reorderRow(const uint8_t *__restrict upperU, const uint8_t *__restrict lowerU, const uint8_t *__restrict lowerV,
                uint8_t *__restrict chroma, int width) {
  for (int x = 0; x < width; x += 2) {
    const uint8_t v = blockMean(chroma, lowerV, x);
    chroma[x] = blockMean(upperU, lowerU, x);
    chroma[x + 1] = v;
  }
}

}  // namespace

int AlgUtilsACCUnit::CustomYuvReorder(const kepo_matrix_t *src_mat, uint32_t num) {
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK(KEPO_Matrix_Step(src_mat[i]) > 0);
    ALG_CHECK(KEPO_Matrix_Cols(src_mat[i]) % 4 == 0);
  }
  for (uint32_t i = 0; i < num; ++i) {
    const auto matrix = yra::updateView<uint8_t>(src_mat[i]);
    if (!matrix) return -1;
    const int width = matrix.cols() / 2, chromaRows = matrix.rows() / 3;
    for (int y = 0; y < chromaRows; ++y) {
      uint8_t *const chroma = matrix.row(2 * chromaRows + y);
      reorderRow(matrix.row(2 * y) + width, matrix.row(2 * y + 1) + width, chroma + width, chroma, width);
    }
  }
  return 0;
}
