// What stands in for kernels that have no file: weak definitions, which the linker drops for a kernel's own.
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"

namespace {

template <class... Arguments>
int notAvailable(const Arguments &...) {
  return -1;
}

}  // namespace

#define OPERATION(NAME, ID, DISPATCH, UNITS, LISTED, PARAMETERS, ARGUMENTS)                                            \
  __attribute__((weak)) int AlgUtilsACCUnit::NAME PARAMETERS {                                                         \
    return notAvailable ARGUMENTS;                                                                                     \
  }                                                                                                                    \
  ALG_KERNEL_OF_ARM(                                                                                                   \
      UNITS,                                                                                                           \
      __attribute__((weak)) int AlgUtilsACCUnit_ARM::NAME PARAMETERS { return AlgUtilsACCUnit::NAME ARGUMENTS; })      \
  ALG_KERNEL_OF_NUE2(                                                                                                  \
      UNITS,                                                                                                           \
      __attribute__((weak)) int AlgUtilsACCUnit_NVT_NUE2::NAME PARAMETERS { return AlgUtilsACCUnit::NAME ARGUMENTS; }) \
  ALG_KERNEL_OF_IVE(                                                                                                   \
      UNITS,                                                                                                           \
      __attribute__((weak)) int AlgUtilsACCUnit_NVT_IVE::NAME PARAMETERS { return AlgUtilsACCUnit::NAME ARGUMENTS; })
#include "algutils/include/inner/algutils/operations.def"
