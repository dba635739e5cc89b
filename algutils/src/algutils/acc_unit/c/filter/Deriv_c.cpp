// Sobel derivatives, the Laplacian, and the Laplacian of a blurred picture. None takes the unit's scratch memory.
#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/filter/derivative.h"

namespace {

using namespace yra;
using namespace yra::filter;

// Applies one derivative, row by row, to 8-bit pictures and stores signed 16-bit results. Sobel
// and Laplacian differ only in the Derivative they build; both hand it to derive, which answers -1
// when that optional is empty and refuses a pair that is not 8U in and 16S out. LoG runs Blur into
// the caller's tmp and then Laplacian from tmp into dst, so tmp has to meet the 8U rule as a
// source.
int derive(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, const std::optional<Derivative> &derivative) {
  if (!derivative) return -1;
  const auto pair = [&](const MatrixWindow &from, const MatrixWindow &to, uint32_t) {
    if (from.type != KEPO_MATRIX_8U || to.type != KEPO_MATRIX_16S) return -1;
    const GreyView picture(from);
    const MatrixView<int16_t> result(to);
    for (int y = 0; y < picture.rows(); ++y) derivative->row(picture, y, result.row(y));
    return 0;
  };
  return forEachPlanePair(src, num, dst, InPlace::needsCopy, pair);
}

}  // namespace

int AlgUtilsACCUnit::Sobel(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, int32_t dx, int32_t dy,
                           zqyra_alg_utils_sobel_param_tag *ctrl) {
  return derive(src, num, dst, Derivative::sobel(dx, dy, *ctrl));
}

int AlgUtilsACCUnit::Laplacian(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                               zqyra_alg_utils_laplace_param_tag *param) {
  return derive(src, num, dst, Derivative::laplacian(*param));
}

int AlgUtilsACCUnit::LoG(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *tmp, kepo_matrix_t *dst,
                         zqyra_alg_utils_blur_param_tag *blur_param, zqyra_alg_utils_laplace_param_tag *laplace_param) {
  int status = Blur(src, num, tmp, blur_param);
  if (status != 0) {
    ALG_LOG_ERR("blur failed , ret: %d\n", status);
    return status;
  }
  status = Laplacian(tmp, num, dst, laplace_param);
  if (status != 0) {
    ALG_LOG_ERR("Laplacian failed, ret: %d\n", status);
    // By now tmp holds the blurred pictures although the call as a whole fails; a failed Blur has
    // returned above and does not get here.
    failedAfterWrite(src, num, tmp);
  }
  return status;
}
