// What stands in for kernels that have no file: weak definitions, which the linker drops for a kernel's own.
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"

namespace {

template <class... Arguments>
int notAvailable(const Arguments &...) {
  return -1;
}

}  // namespace

// Where the units are tried in turn, the portable kernel has its own turn: run here as well, it would work twice on a
// batch that it leaves half done. Where one unit is chosen, nobody else would run it.
#define STAND_IN_TRY_ALL(NAME) notAvailable
#define STAND_IN_SINGLE(NAME) AlgUtilsACCUnit::NAME

#define DEFAULT(UNIT, NAME, PARAMETERS, CALL)       \
  __attribute__((weak)) int UNIT::NAME PARAMETERS { \
    return CALL;                                    \
  }

#define OPERATION(NAME, ID, DISPATCH, UNITS, LISTED, PARAMETERS, ARGUMENTS)                                     \
  DEFAULT(AlgUtilsACCUnit, NAME, PARAMETERS, notAvailable ARGUMENTS)                                            \
  ALG_KERNEL_OF_ARM(UNITS, DEFAULT(AlgUtilsACCUnit_ARM, NAME, PARAMETERS, STAND_IN_##DISPATCH(NAME) ARGUMENTS)) \
  ALG_KERNEL_OF_NUE2(UNITS, DEFAULT(AlgUtilsACCUnit_NVT_NUE2, NAME, PARAMETERS, notAvailable ARGUMENTS))        \
  ALG_KERNEL_OF_IVE(UNITS, DEFAULT(AlgUtilsACCUnit_NVT_IVE, NAME, PARAMETERS, notAvailable ARGUMENTS))
#include "algutils/include/inner/algutils/operations.def"
