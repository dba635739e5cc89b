// What the handles of a process share.
#pragma once

#include <atomic>
#include <string>

#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/sync.h"
#include "sdk/include/zqyra_kmt.h"

namespace yra::opu {

struct zqyra_opu_obj_s;
struct ObjTypeMaps;

constexpr int kMaxHandles = 16;

// It has no destructor, since an application may stop the library while its process exits.
struct zqyra_opu_global_s {
  std::atomic<bool> inited{false};
  int32_t initCount = 0;  // under the core's global mutex

  zqyra_osa_mutex_obj_s *lock = nullptr;  // "Module_OPU", for the four below
  int32_t handleCount = 0;                // with those that are being made or destroyed
  uint32_t handle_serial = 0;
  int32_t listed = 0;
  zqyra_opu_obj_s *handles[kMaxHandles] = {};  // the oldest first

  zqyra_osa_mutex_obj_s *cfgLock = nullptr;  // "Module_OPU_Cfg", for changes of the two below
  bool platformInited = false;
  std::atomic<ObjTypeMaps *> objTypeMaps{nullptr};

  Mutex settingsLock;  // for the rest, which is also used while the library is stopped
  char cfgFile[1024] = {};
  zqyra_kmt_log_cb_t logWriter = {};
  bool logWriterSet = false;
  zqyra_kmt_except_cb_t exceptCb = {};
};

zqyra_opu_global_s &ZQYRA_OPU_GetGlobal();

// The path of ZQYRA_KMT_SetCfgFile, or an empty one.
std::string storedCfgFile();

void ZQYRA_GetSdkVersion(const char **text);
void ZQYRA_GetAlgPackageVersion(const char **text);

}  // namespace yra::opu
