/*
 * Makes the CPU memory handles that arenas and pools lie in, and turns what a module reports on
 * entering or leaving into log lines and a status. The same two functions serve both modules,
 * which differ only in the texts they pass.
 */
#include "sdk/core/memory/arena_support.h"

#include <string>

#include "sdk/core/core.h"
#include "sdk/core/memory/utils_arena.h"

namespace yra {

CpuMemory makeCpuMemory(const char *name) {
  zqyra_utils_mem_prm_s prm{};
  prm.treeMode = 1;
  copyName(prm.name, name);
  prm.memType = ZQYRA_SDK_MEMORY_TYPE_HOST_CPU;
  zqyra_utils_mem_hndl_s *memory = nullptr;
  if (ZQYRA_SDK_Utils_Mem_Create(&memory, &prm) == 0) return CpuMemory(memory);
  LOG_TABLE("create mem handle err\n");
  return nullptr;
}

int startArenaModule(ModuleBase &module, Where where) {
  const ModuleChange change = module.enter();
  if (change.kind == ModuleChange::Joined) LOG_INFO_AT(where, " refValue:%d\n", change.users);
  return change.status;
}

int stopArenaModule(ModuleBase &module, Where where, const ArenaStopTexts &texts) {
  const auto report = [&](const std::string &line) {
    texts.asErrors ? LOG_ERR_AT(where, "%s", line.c_str()) : LOG_TABLE("%s", line.c_str());
  };
  const ModuleChange change = module.leave();
  switch (change.kind) {
    case ModuleChange::NotStarted:
      LOG_WARN_AT(where, "Call %s First!\n", texts.initName);
      // A stop without a start is only warned about and counts as success.
      return 0;
    case ModuleChange::NoUsers:
      report(" Invalid refCnt:0\n ");
      return 0;
    case ModuleChange::ObjectsAlive: {
      report(texts.leak);
      // Objects still alive make the stop fail. The table lists every arena even when the pool
      // module is the one that stops, since pools are made of arenas.
      zqyra_sdk_debug_prm_s all{};
      all.cmd = ZQYRA_UTILS_ARENA_DEBUG_ALL;
      ZQYRA_SDK_Utils_Arena_Debug(nullptr, &all);
      return -1;
    }
    case ModuleChange::Stopped:
      break;
    default:
      return 0;
  }
  if (change.status != 0) {
    report("Destroy Monitor mutex faield:" + std::to_string(change.status) + "\n");
    return change.status;
  }
  LOG_INFO_AT(where, "Module Deinited!\n");
  return 0;
}

}  // namespace yra
