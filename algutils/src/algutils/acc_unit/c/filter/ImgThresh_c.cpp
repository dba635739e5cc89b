// The threshold: a kernel for each mode and type.
#include <algorithm>
#include <array>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/ImgThresh_common.h"

namespace {

using namespace yra::thresh;
using Kernels = std::array<img_thresh_kernel_fn, kTypes>;

// Thresholds a row with a Rule whose mode and element type are fixed at compile time. The
// templates below unfold it into kKernels, one list of kernels for each mode, and get_thresh_funcs
// copies the list of the wanted mode. img_thresh_base hands that function to the shared code.
template <class T, uint32_t kMode>
void applyToRow(const T *from, T *to, size_t count, const Rule<T, kMode> rule) {
#pragma GCC ivdep
  for (size_t x = 0; x < count; ++x) to[x] = rule(from[x]);
}

template <uint32_t kMode, class... T>
constexpr Kernels kOfTypes = {kernel<T, kMode, applyToRow<T, kMode>>...};
// A type's place in this list is its kernel's place in the table, so reordering them hands out
// other kernels.
template <uint32_t kMode>
constexpr Kernels kOf = kOfTypes<kMode, uint8_t, int8_t, uint16_t, int16_t, int32_t, float>;

constexpr Kernels kKernels[kModes] = {kOf<0>, kOf<1>, kOf<2>, kOf<3>, kOf<4>, kOf<5>, kOf<6>, kOf<7>};

int get_thresh_funcs(uint32_t mode, img_thresh_kernel_fn *table) {
  if (mode < kModes) std::copy_n(kKernels[mode].data(), kTypes, table);
  return 0;
}

}  // namespace

int AlgUtilsACCUnit::img_thresh_base(const kepo_matrix_t *src, kepo_matrix_t *dst, uint32_t num,
                                     zqyra_alg_utils_thresh_param_tag *ctrl) {
  return yra::thresh::img_thresh_base(src, dst, num, ctrl, get_thresh_funcs, 0);
}
