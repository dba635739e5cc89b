// Softmax over the last dimensions of a tensor, summed element by element.
#include <algorithm>

#include "algutils/include/alg_log.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/tensor/softmax.h"

namespace {

using namespace yra::softmax;

// Subtracting the largest value first keeps the exponents at or below 0, so large values do not
// overflow: 1000 and 1000 become 0 and 0, then 1 and 1, and finally 0.5 each. The count must be at
// least 1, since values[0] is read unasked.
template <float (*exponential)(float)>
void normalise(const float *values, float *results, int64_t count) {
  float largest = values[0];
  for (int64_t i = 1; i < count; ++i) largest = std::max(largest, values[i]);
  for (int64_t i = 0; i < count; ++i) results[i] = exponential(values[i] - largest);
  float sum = 0;
  for (int64_t i = 0; i < count; ++i) sum += results[i];
  const float factor = 1 / sum;
  for (int64_t i = 0; i < count; ++i) results[i] *= factor;
}

}  // namespace

int AlgUtilsACCUnit::Approximate_SoftMax(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, int32_t axis,
                                         zqyra_alg_utils_softmax_approximate_mode_tag mode) {
  // The types of all pairs are checked before any work, so one that does not suit leaves every
  // destination untouched.
  for (uint32_t i = 0; i < num; ++i) {
    if (takesTypes(src[i], dst[i])) continue;
    ALG_LOG_ERR("Data type not supported: %d %d\n", KEPO_Matrix_Type(src[i]), KEPO_Matrix_Type(dst[i]));
    return -3;
  }
  // Any mode other than the two approximations gets the exact exponential.
  const Normalise work = mode == ZQYRA_ALG_UTILS_SOFTMAX_APPRO_N256   ? normalise<bySquaring>
                         : mode == ZQYRA_ALG_UTILS_SOFTMAX_APPRO_POW2 ? normalise<byBits>
                                                                      : normalise<exact>;
  return forEachGroup(*this, src, num, dst, axis, work);
}
