// Integral images of the elements and of their squares. It takes no scratch memory.
#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/filter/integral.h"

namespace {

using namespace yra;
using namespace yra::filter;

// Either list of results may be null.
int integral_dispatch(const kepo_matrix_t *src, const kepo_matrix_t *sum, const kepo_matrix_t *sqsum, uint32_t i) {
  Integrals entry;
  if (!entry.open(src, sum, sqsum, i) || (!sum && !sqsum)) return -1;
  if (sum) integrate(entry.picture, entry.sums, false);
  if (sqsum) integrate(entry.picture, entry.squares, true);
  return 0;
}

}  // namespace

int AlgUtilsACCUnit::Integral(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *sum, kepo_matrix_t *sqsum) {
  const int status = forEachInBatch(num, [&](uint32_t i) { return integral_dispatch(src, sum, sqsum, i); });
  if (status != 0) ALG_LOG_WARN("integral process failed.\n");
  return status;
}
