// A module's counted start and stop with their log lines. The functions are static, so that the lines carry the tag of
// the file that includes them.
#pragma once

#include <new>
#include <string>

#include "sdk/core/module.h"

namespace yra {

static inline int startModule(ModuleBase &module, Where where) {
  const ModuleChange change = module.enter();
  if (change.kind == ModuleChange::Joined) LOG_INFO_AT(where, "Module refCnt:%d\n", change.users);
  if (change.kind == ModuleChange::Started) LOG_INFO_AT(where, "Moduel inited!\n");
  return change.status;
}

static inline int stopModule(ModuleBase &module, Where where) try {
  const ModuleChange change = module.leave();
  if (change.kind == ModuleChange::Left) {
    LOG_WARN_AT(where, "pModule->refCnt:%u\n", change.users);
    return 0;
  }
  if (change.kind == ModuleChange::ObjectsAlive) {
    LOG_ERR_AT(where, " res leak,pls check...\n");
    for (const std::string &name : change.alive) {
      LOG_WARN_AT((Where{module.leakFunction(), __LINE__}), " obj name:%s\n", name.c_str());
    }
    return -1;
  }
  if (change.kind != ModuleChange::Stopped) {
    LOG_WARN_AT(where, "invalid refCnt:%d\n", 0);
    return 0;
  }
  LOG_INFO_AT(where, "pModule->refCnt:%u\n", 0u);
  if (change.status != 0) {
    LOG_ERR_AT(where, "Module mutext destroy failed:%d\n", change.status);
    return change.status;
  }
  LOG_INFO_AT(where, "Module Deinited!\n");
  return 0;
} catch (const std::bad_alloc &) {
  return FATAL_REPORT_AT(where, -1);
}

}  // namespace yra
