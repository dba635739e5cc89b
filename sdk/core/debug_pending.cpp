// Serves the modules that are there until the start of the core brings the full dispatchers. Delete this file then.
#include "sdk/core/core.h"
#include "sdk/core/osa_mutex.h"
#include "sdk/core/osa_thr.h"
#include "sdk/core/utils.h"
#include "sdk/core/utils_arena.h"

__attribute__((weak)) int ZQYRA_SDK_Osa_Debug(zqyra_sdk_debug_prm_s *request) {
  if (request->subModule == ZQYRA_SDK_OSA_THR)
    return ZQYRA_SDK_Osa_ThrDebug(static_cast<zqyra_osa_thr_obj_s *>(request->object), request);
  return request->subModule == ZQYRA_SDK_OSA_MUTEX ? ZQYRA_SDK_Osa_MutexDebug(nullptr, request) : 0;
}

__attribute__((weak)) int ZQYRA_SDK_Utils_Debug(zqyra_sdk_debug_prm_s *request) {
  return request->subModule == ZQYRA_SDK_UTILS_ARENA ? ZQYRA_SDK_Utils_Arena_Debug(nullptr, request) : -1;
}
