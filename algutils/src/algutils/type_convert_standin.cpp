// Stands in for the conversion of data types until it has its own file, whose definition the linker prefers: copies
// between matrices of one type.
#include <cstring>

#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/zqyra_alg_utils.h"

__attribute__((weak)) int ZQYRA_ALG_Utils_DataTypeConvert(void *, const kepo_matrix_t *src, uint32_t num,
                                                          kepo_matrix_t *dst) {
  for (uint32_t i = 0; i < num; ++i) {
    const auto from = yra::readView<uint8_t>(src[i], yra::Extent::active);
    const auto to = yra::writeView<uint8_t>(dst[i], yra::Extent::active);
    if (!from || !to || from.type() != to.type() || from.ndims() != 4) return -1;
    const size_t rowBytes = size_t(to.size(3)) * KEPO_Matrix_ElementSize(dst[i]);
    for (int n = 0; n < to.size(0); ++n) {
      for (int c = 0; c < to.size(1); ++c) {
        for (int h = 0; h < to.size(2); ++h) memcpy(to.at(n, c, h), from.at(n, c, h), rowBytes);
      }
    }
  }
  return 0;
}
