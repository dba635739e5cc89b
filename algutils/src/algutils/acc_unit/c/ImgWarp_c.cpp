// Affine and perspective warps, with positions in 32nds of a pixel.
#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/warp/warp.h"

namespace {

using namespace yra::warp;

// Goes through the whole batch before any warp starts, so one unsuited source stops them all. The
// caller hands in its own position, so that the log names the public method and not this helper.
int checkTypes(yra::Where where, const kepo_matrix_t *src, uint32_t num) {
  for (uint32_t i = 0; i < num; ++i) {
    const uint32_t type = KEPO_Matrix_Type(src[i]);
    if (isServed(type)) continue;
    ALG_LOG_ERR_AT(where, "support datatype 8UC1,8UC2,8UC3,8UC4,32FC1,32FC3, current index[%d] datatype is %d\n", i,
                   type);
    return -2;
  }
  return 0;
}

}  // namespace

int AlgUtilsACCUnit::WarpAffine(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *M, kepo_matrix_t *dst,
                                zqyra_alg_utils_warp_param_tag *ctrl) {
  ALG_CHECK_STATUS(checkTypes((YRA_HERE), src, num));
  // The two warps share everything but the kind, which tells warpMatrices how to treat the
  // matrices in M; remap is handed over as the function for the pixels.
  return warpMatrices(src, num, M, dst, *ctrl, Kind::affine, remap);
}

int AlgUtilsACCUnit::WarpPerspective(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *M, kepo_matrix_t *dst,
                                     zqyra_alg_utils_warp_param_tag *ctrl) {
  ALG_CHECK_STATUS(checkTypes((YRA_HERE), src, num));
  return warpMatrices(src, num, M, dst, *ctrl, Kind::perspective, remap);
}
