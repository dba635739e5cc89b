// The threshold of integers, a vector at a time. Floats are left to the portable unit.
#include <algorithm>
#include <array>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/acc_unit/arm/elementwise.h"
#include "algutils/src/algutils/common/ImgThresh_common.h"

namespace {

using namespace yra::thresh;
using Kernels = std::array<img_thresh_kernel_fn, kTypes>;

// Adapts mapRow to the form that kernel expects: the rule itself is the function applied to the
// elements.
template <class T, uint32_t kMode>
void applyToRow(const T *from, T *to, size_t count, const Rule<T, kMode> &rule) {
  yra::arm::mapRow(to, count, rule, from);
}

template <uint32_t kMode, class... T>
constexpr Kernels kOfTypes = {kernel<T, kMode, applyToRow<T, kMode>>..., nullptr};
// The types stand in the order of the matrix type codes, by which the table is indexed; the null
// entry after them is that of floats.
template <uint32_t kMode>
constexpr Kernels kOf = kOfTypes<kMode, uint8_t, int8_t, uint16_t, int16_t, int32_t>;

constexpr Kernels img_thresh_kernels_arm[kModes] = {kOf<0>, kOf<1>, kOf<2>, kOf<3>, kOf<4>, kOf<5>, kOf<6>, kOf<7>};

// A mode of kModes or above leaves the integer entries of the table as they were. The float entry
// is cleared and 0 returned in either case.
int get_thresh_funcs_arm(uint32_t mode, img_thresh_kernel_fn *table) {
  if (mode < kModes) std::copy_n(img_thresh_kernels_arm[mode].data(), kTypes, table);
  table[KEPO_MATRIX_32F] = nullptr;
  return 0;
}

}  // namespace

int AlgUtilsACCUnit_ARM::img_thresh_base(const kepo_matrix_t *src, kepo_matrix_t *dst, uint32_t num,
                                         zqyra_alg_utils_thresh_param_tag *ctrl) {
  constexpr uint32_t kCpuAccess = 1;
  // The qualified name reaches the shared function; unqualified, it would find this member.
  return yra::thresh::img_thresh_base(src, dst, num, ctrl, get_thresh_funcs_arm, kCpuAccess);
}
