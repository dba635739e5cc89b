// What the debug functions of modules have in common.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <new>

#include "sdk/core/core.h"
#include "sdk/core/module.h"

namespace yra {

// The request of the four words "<layer's name> <subModule> <cmd> <hndl>".
inline zqyra_sdk_debug_prm_s requestOfWords(uint32_t layer, char **words) {
  zqyra_sdk_debug_prm_s request{};
  request.layer = layer;
  request.subModule = static_cast<uint32_t>(strtoul(words[1], nullptr, 10));
  request.cmd = static_cast<uint32_t>(strtoul(words[2], nullptr, 10));
  request.object = reinterpret_cast<void *>(strtoull(words[3], nullptr, 10));
  return request;
}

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

// Runs what the request's command asks for: one of the three actions that every module has.
template <class SetFlag, class Reset, class Print>
int answerDebug(const ModuleBase &module, const zqyra_sdk_debug_prm_s *request, Where where, SetFlag setFlag,
                Reset reset, Print print) try {
  if (!request) return FATAL_REPORT_AT(where, -1);
  if (!module.requireStarted(where)) return -1;
  switch (request->cmd) {
    case ZQYRA_SDK_DEBUG_SET_FLAG:
      setFlag();
      return 0;
    case ZQYRA_SDK_DEBUG_RESET:
      reset();
      return 0;
    case ZQYRA_SDK_DEBUG_PRINT:
      print();
      return 0;
    default:
      LOG_ERR_AT(where, "Invalid cmd:0x%x\n", request->cmd);
      return -1;
  }
} catch (const std::bad_alloc &) {
  return FATAL_REPORT_AT(where, -1);
}

}  // namespace yra
