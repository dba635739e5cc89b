#include "algutils/src/algutils/common/param_check.h"

#include <cstdio>

void RegisterParamChecker(const char *name, ParamChecker checker, int unitType) {
  GetParamCheckerRegistry(unitType)[name] = checker;
}

void yra::CheckList::tell(const std::string &line) {
  if (text_) text_->append(4 * depth_, ' ').append(line).append("\n");
}

void yra::CheckList::fail(const char *condition) {
  printf("Check: %s\n", condition);
  status_ = -2;
}
