// What arenas and arena pools share: objects that lie in a CPU memory handle of their own, and how their modules start
// and stop.
#pragma once

#include <memory>
#include <new>

#include "sdk/core/memory/utils_mem.h"
#include "sdk/core/module.h"

namespace yra {

struct CpuMemoryDeleter {
  void operator()(zqyra_utils_mem_hndl_s *memory) const { ZQYRA_SDK_Utils_Mem_Delete(memory); }
};
using CpuMemory = std::unique_ptr<zqyra_utils_mem_hndl_s, CpuMemoryDeleter>;

// Null, and a debug line, when there can be none.
CpuMemory makeCpuMemory(const char *name);

template <class T>
T *memoryNew(zqyra_utils_mem_hndl_s *memory) {
  void *const place = ZQYRA_SDK_Utils_Mem_AllocCpu(memory, sizeof(T));
  return place ? new (place) T : nullptr;
}

template <class T>
void memoryDelete(zqyra_utils_mem_hndl_s *memory, T *object) {
  object->~T();
  ZQYRA_SDK_Utils_Mem_FreeCpu(memory, object);
}

int startArenaModule(ModuleBase &module, Where where);

struct ArenaStopTexts {
  const char *initName;
  const char *leak;
  bool asErrors;  // else a stop that went wrong is told in debug lines
};

int stopArenaModule(ModuleBase &module, Where where, const ArenaStopTexts &texts);

}  // namespace yra
