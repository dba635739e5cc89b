// The threshold: a kernel for each mode and type.
#include <algorithm>
#include <array>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/ImgThresh_common.h"

namespace {

using namespace yra::thresh;
using Kernels = std::array<img_thresh_kernel_fn, kTypes>;

// The place of a kernel in the list is its type index, so this order has to agree with the one the
// shared code uses.
template <uint32_t kMode>
constexpr Kernels kOf = {kernel<uint8_t, kMode>, kernel<int8_t, kMode>,  kernel<uint16_t, kMode>,
                         kernel<int16_t, kMode>, kernel<int32_t, kMode>, kernel<float, kMode>};

// The mode is the index here, so kOf<n> must stand at place n.
constexpr Kernels kKernels[kModes] = {kOf<0>, kOf<1>, kOf<2>, kOf<3>, kOf<4>, kOf<5>, kOf<6>, kOf<7>};

// Fills kTypes entries for one mode. A mode of kModes or more leaves the table as it came, and the
// result is 0 all the same.
int get_thresh_funcs(uint32_t mode, img_thresh_kernel_fn *table) {
  if (mode < kModes) std::copy_n(kKernels[mode].data(), kTypes, table);
  return 0;
}

}  // namespace

int AlgUtilsACCUnit::img_thresh_base(const kepo_matrix_t *src, kepo_matrix_t *dst, uint32_t num,
                                     zqyra_alg_utils_thresh_param_tag *ctrl) {
  return yra::thresh::img_thresh_base(src, dst, num, ctrl, get_thresh_funcs, 0);
}
