/*
 * Turns each element of a source into a run of zeros with a single one at the element's class.
 * onehot_ext refuses types above KEPO_MATRIX_32S and picks the instance of expand for the two
 * types. expand walks the dimensions that both matrices share, and the destination's next
 * dimension holds the classes.
 */
#include <algorithm>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/batch.h"
#include "algutils/src/algutils/common/element_types.h"
#include "algutils/src/algutils/common/tensor/shared_rows.h"

namespace {

using yra::MatrixWindow;

// A class that there is not counts as the nearest one.
template <class S, class D>
void expand(const MatrixWindow &src, const MatrixWindow &dst) {
  const int64_t depth = dst.sizes[src.ndims], step = dst.steps[src.ndims];
  yra::forEachSharedRow(src, dst, [=](const uint8_t *s, uint8_t *d, yra::SharedAxis row) {
    for (int64_t i = 0; i < row.count; ++i) {
      uint8_t *const classes = d + i * row.dstStep;
      // Classes without gaps are cleared in one go. Otherwise the bytes between them are not this
      // element's and must stay untouched.
      if (step == sizeof(D)) {
        memset(classes, 0, depth * sizeof(D));
      } else {
        for (int64_t k = 0; k < depth; ++k) yra::store<D>(classes + k * step, 0);
      }
      // With a depth of 4 the classes -2, 2 and 9 set places 0, 2 and 3.
      yra::store<D>(classes + std::clamp<int64_t>(yra::load<S>(s + i * row.srcStep), 0, depth - 1) * step, 1);
    }
  });
}

int onehot_ext(const MatrixWindow &src, const MatrixWindow &dst) {
  constexpr uint32_t kLast = KEPO_MATRIX_32S;
  if (src.type > kLast) {
    ALG_LOG_ERR("invalid src data type: %d.\n", src.type);
    return -3;
  }
  if (dst.type > kLast) {
    ALG_LOG_ERR("invalid dst data type: %d.\n", dst.type);
    return -3;
  }
  yra::visitElement<kLast>(src.type, [&](auto from) {
    yra::visitElement<kLast>(dst.type, [&](auto to) { expand<decltype(from), decltype(to)>(src, dst); });
  });
  return 0;
}

}  // namespace

// A pair whose types do not suit is left out.
int AlgUtilsACCUnit::OneHot(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst) {
  return yra::forEachPair(src, num, dst, onehot_ext);
}
