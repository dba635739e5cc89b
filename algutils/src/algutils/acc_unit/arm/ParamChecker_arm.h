// The ARM unit's registry of parameter checkers. One static object enters a checker while the library loads:
//
//   const RegisterParamChecker_arm register_Invert_checker_arm("Invert", ParamCheck_Invert_arm);
#pragma once

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/param_check.h"

struct RegisterParamChecker_arm {
  RegisterParamChecker_arm(const char *name, ParamChecker checker) {
    RegisterParamChecker(name, checker, ACC_UNIT_ARM);
  }
};
