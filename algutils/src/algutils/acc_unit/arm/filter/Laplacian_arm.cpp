// The Laplacian of bytes, and that of a blurred picture, with a border of zeros or a replicated one.
#include <cmath>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/acc_unit/arm/filter/RowPipeline_arm.h"
#include "algutils/src/algutils/acc_unit/arm/pair_fallback.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace {

using namespace yra;
using namespace yra::arm;
using namespace yra::filter;
using Param = zqyra_alg_utils_laplace_param_tag;

constexpr int kBlock = 16;

struct Scaling {
  float scale, delta;
};

// Aperture 3 takes the four diagonal neighbours, aperture 1 the other four. A scaled result keeps its low 16 bits.
template <bool kDiagonal, bool kScaled>
void laplacianRow(const RowTable *inputs, const RowTable *outputs, int x0, int y, int n, void *context) {
  const auto [scale, delta] = *static_cast<const Scaling *>(context);
  const uint8_t *const above = inputs[0][y - 1] + x0, *const here = inputs[0][y] + x0;
  const uint8_t *const below = inputs[0][y + 1] + x0;
  int16_t *const out = rowOf<int16_t>(outputs[0], y) + x0;
#pragma GCC ivdep
  for (int64_t x = 0; x < (n & -kBlock); ++x) {
    const int around = kDiagonal ? (above[x - 1] + above[x + 1]) + (below[x - 1] + below[x + 1])
                                 : (above[x] + below[x]) + (here[x - 1] + here[x + 1]);
    const auto sum = static_cast<int16_t>((around - 4 * here[x]) * (kDiagonal ? 2 : 1));
    out[x] = kScaled ? static_cast<int16_t>(saturate<int32_t>(std::fma(scale, static_cast<float>(sum), delta))) : sum;
  }
}

// By whether the aperture is 3, then by whether the result is scaled.
constexpr RowKernelFn laplacian_kernels_arm[2][2] = {{laplacianRow<false, false>, laplacianRow<false, true>},
                                                     {laplacianRow<true, false>, laplacianRow<true, true>}};

int laplacian_pipeline_arm(const MatrixWindow &src, const MatrixWindow &dst, const Param &param) {
  Scaling scaling{param.scale, param.delta};
  const RowKernelFn row = laplacian_kernels_arm[param.ksize == 3][param.scale != 1 || param.delta != 0];
  const RowPipelineStageDesc stages[] = {{row, kBlock, &scaling, {{1, 3, 3, 1, 1, param.border_type}}, {2}}};
  return RowPipeline(stages).run(src, dst);
}

bool covers(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *dst, const Param &param) {
  return (param.ksize == 1 || param.ksize == 3) && param.border_type <= ZQYRA_ALG_UTILS_BORDER_REPLICATE &&
         arePlanesOf(src, num, KEPO_MATRIX_8U) && arePlanesOf(dst, num, KEPO_MATRIX_16S);
}

int laplacian_arm(AlgUtilsACCUnit &unit, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, Param &param) {
  const auto pair = [&](const MatrixWindow &from, const MatrixWindow &to, uint32_t) {
    return laplacian_pipeline_arm(from, to, param);
  };
  return forEachPairWithFallback(
      src, num, dst, [&](uint32_t i) { return forEachPlanePair(src + i, 1, dst + i, InPlace::needsCopy, pair); },
      [&](uint32_t i) { return unit.AlgUtilsACCUnit::Laplacian(src + i, 1, dst + i, &param); });
}

}  // namespace

int AlgUtilsACCUnit_ARM::Laplacian(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, Param *param) {
  return covers(src, num, dst, *param) ? laplacian_arm(*this, src, num, dst, *param) : -1;
}

// The second step is tested first: tmp may be the source, and once that is blurred, no other unit can serve.
int AlgUtilsACCUnit_ARM::LoG(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *tmp, kepo_matrix_t *dst,
                             zqyra_alg_utils_blur_param_tag *blur_param, Param *laplace_param) {
  if (!covers(tmp, num, dst, *laplace_param)) return -1;
  if (const int status = Blur(src, num, tmp, blur_param)) return status;
  const int status = laplacian_arm(*this, tmp, num, dst, *laplace_param);
  if (status != 0) failedAfterWrite(src, num, tmp);
  return status;
}
