// What the debug functions of modules have in common.
#pragma once

#include <cstdio>

#include "sdk/core/core.h"
#include "sdk/core/module.h"

namespace yra {

// Sets the statistics flag of one object, or of every object when it is null, to the request's first argument.
template <class Object>
void setStatFlag(Module<Object> &module, const Object *one, const zqyra_sdk_debug_prm_s &request) {
  const uint32_t flag = request.args ? request.args[0] : 0;
  uint32_t changed = 0;
  module.each(one, [&](Object &object) {
    object.statFlag = flag;
    ++changed;
  });
  for (uint32_t i = 0; !one && i < changed; ++i) printf("%d ", i);
}

}  // namespace yra
