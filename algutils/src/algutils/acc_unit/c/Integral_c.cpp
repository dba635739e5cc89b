// Integral images of the elements and of their squares. It takes no scratch memory.
#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/filter/integral.h"

namespace {

using namespace yra;
using namespace yra::filter;

// Either result may be null.
int integral_dispatch(kepo_matrix_t src, const kepo_matrix_t *sum, const kepo_matrix_t *sqsum) {
  const MatrixWindow picture = openMatrix(src, Access::read, Extent::whole);
  const MatrixWindow sums = sum ? openMatrix(*sum, Access::write, Extent::whole) : MatrixWindow{};
  const MatrixWindow squares = sqsum ? openMatrix(*sqsum, Access::write, Extent::whole) : MatrixWindow{};
  // Both results are checked before either is written, so an unsuited sqsum does not leave a
  // finished sum behind.
  if ((sum && !canIntegrate(picture, sums)) || (sqsum && !canIntegrate(picture, squares))) return -1;
  // At least one result is required. The two may not share memory, because the second pass would
  // overwrite what the first has written.
  if ((!sum && !sqsum) || overlap(sums, squares)) return -1;
  if (sum) integrate(picture, sums, false);
  if (sqsum) integrate(picture, squares, true);
  return 0;
}

}  // namespace

int AlgUtilsACCUnit::Integral(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *sum, kepo_matrix_t *sqsum) {
  // A null array means that this result is not wanted for any picture. It is passed on as null,
  // since null + i would no longer compare as null.
  const int status = forEachInBatch(
      num, [&](uint32_t i) { return integral_dispatch(src[i], sum ? sum + i : nullptr, sqsum ? sqsum + i : nullptr); });
  if (status != 0) ALG_LOG_WARN("integral process failed.\n");
  return status;
}
