/*
 * Counts the users of the platform, starting the chip through IT_SDK_Init for the first and
 * stopping it through IT_SDK_DeInit for the last. The configuration object made by the first start
 * stays in platform until the last stop; later callers only raise the count, and their iniFile is
 * ignored. Each successful init needs a deinit of its own. Count and pointer change under
 * platformLock, which is released before anything is logged.
 */
#include "platform/novatek/platform_start.h"

#include <cstdint>
#include <mutex>

#include "platform/novatek/startup.h"
#include "sdk/core/module.h"
#include "sdk/core/sync.h"
#include "sdk/core/utils/utils_cfg.h"
#include "sdk/core/utils_log.h"

namespace {

// Started while it has users.
struct Platform {
  uint32_t refCnt;
  zqyra_utils_cfg_s *cfg;
} platform;
yra::Mutex platformLock;  // held over a whole start or stop

char cfgRoot[512];
yra::Mutex cfgRootLock;

int createConfiguration(zqyra_utils_cfg_s **cfg, const char *iniFile) {
  // cfg keeps the caller's null, which deleteConfiguration takes as nothing to delete.
  if (!iniFile) return 0;
  zqyra_utils_cfg_prm_s prm{};
  prm.cfgFile = iniFile;
  return ZQYRA_SDK_Utils_Cfg_Create(cfg, &prm);
}

void deleteConfiguration(zqyra_utils_cfg_s *cfg, yra::Where where) {
  const int status = cfg ? ZQYRA_SDK_Utils_Cfg_Delete(cfg) : 0;
  if (status != 0) LOG_ERR_AT(where, "Module plat cfg destroy failed:%d\n", status);
}

}  // namespace

int ZQYRA_SDK_PlatformInit(const char *iniFile) {
  std::unique_lock<yra::Mutex> guard(platformLock);
  if (platform.refCnt > 0) {
    // Copied under the lock, since another thread may change the count before it is logged.
    const uint32_t users = ++platform.refCnt;
    guard.unlock();
    LOG_INFO("Module plat refCnt:%d\n", users);
    return 0;
  }
  zqyra_utils_cfg_s *cfg = nullptr;
  int status = createConfiguration(&cfg, iniFile);
  if (status != 0) return status;
  status = IT_SDK_Init();
  if (status == 0) {
    // Set only once both steps have succeeded, so after a failed start the next call tries again
    // from 0.
    platform = {1, cfg};
    return 0;
  }
  guard.unlock();
  const yra::Where where{"platInit", __LINE__};
  LOG_ERR_AT(where, "IT_SDK_Init Faided!!! ErrorNo:%d\n", status);
  deleteConfiguration(cfg, where);
  return status;
}

int ZQYRA_SDK_PlatformDeinit(void) {
  std::unique_lock<yra::Mutex> guard(platformLock);
  if (platform.refCnt == 0) {
    guard.unlock();
    LOG_WARN("invalid refCnt:%d\n", 0);
    return -1;
  }
  if (platform.refCnt > 1) {
    const uint32_t users = --platform.refCnt;
    guard.unlock();
    LOG_WARN("pModule->refCnt:%u\n", users);
    return 0;
  }
  const int status = IT_SDK_DeInit();
  // Taken out before the reset, so that this thread alone holds the object and can delete it
  // without the lock.
  zqyra_utils_cfg_s *const cfg = platform.cfg;
  platform = {};
  guard.unlock();

  LOG_INFO("pModule->refCnt:%u\n", 0u);
  const yra::Where where{"platDeInit", __LINE__};
  // The count is already 0 by now, and the caller gets 0 even after this failure.
  if (status != 0) LOG_ERR_AT(where, "IT_SDK_DeInit Faided!!! ErrorNo:%d\n", status);
  deleteConfiguration(cfg, YRA_HERE);
  LOG_INFO("Module plat Deinited!\n");
  return 0;
}

int ZQYRA_SDK_PlatformSetCfgRoot(const char *root) {
  std::lock_guard<yra::Mutex> guard(cfgRootLock);
  yra::copyName(cfgRoot, root);
  return 0;
}
