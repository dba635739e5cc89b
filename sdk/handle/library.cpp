// The exported functions, but for ZQYRA_KMT_CreateHandle: the library's start and stop, its capabilities and version.
#include "sdk/handle/library.h"

#include <cstring>
#include <mutex>

#include "algutils/include/alg_log.h"
#include "platform/novatek/platform_start.h"
#include "sdk/core/build_info.h"
#include "sdk/core/core.h"
#include "sdk/core/osa/osa_time.h"
#include "sdk/core/utils/utils_cfg.h"
#include "sdk/handle/config.h"
#include "sdk/handle/debug/debug.h"
#include "sdk/handle/log.h"
#include "sdk/handle/obj_types.h"
#include "sdk/handle/storage.h"

namespace yra::opu {

namespace {

// Static storage, so that the exported functions can use it before a start and after a stop. The
// assertion below stops the build as soon as a member brings in a destructor.
zqyra_opu_global_s global;
static_assert(std::is_trivially_destructible_v<zqyra_opu_global_s>);

// Taken by ZQYRA_KMT_Init and ZQYRA_KMT_UnInit for their whole run, so a start and a stop can't
// overlap. It has to work while the core is not started, which is why neither of the module's own
// locks could stand in for it.
struct GlobalMutex {
  GlobalMutex() { ZQYRA_SDK_Osa_GlobalMutexLock(); }
  ~GlobalMutex() { ZQYRA_SDK_Osa_GlobalMutexUnlock(); }
  GlobalMutex(const GlobalMutex &) = delete;
  GlobalMutex &operator=(const GlobalMutex &) = delete;
};

// Both locks stay with local owners until the second one exists. If that fails, the first is given
// back on return and the global state is untouched. After the release they belong to the global
// state, until stop() deletes them.
int createLocks(Where where) {
  NamedMutex lock, cfgLock;
  if (const int status = lock.create("Module_OPU"))
    return OPU_FAIL_AT(where, status, "create opu module global lock failed, status:%d", status);
  if (const int status = cfgLock.create("Module_OPU_Cfg"))
    return OPU_FAIL_AT(where, status, "create opu module global cfg lock failed, status:%d", status);
  global.lock = lock.release();
  global.cfgLock = cfgLock.release();
  return 0;
}

// Each failure undoes just what was begun before it: a failed configuration takes the core down
// again, failed locks take down the configuration and then the core.
int start(Where where) {
  if (const int status = ZQYRA_SDK_Init())
    return OPU_FAIL_AT(where, status, "ZQYRA Core Initial failed, status:%d", status);
  int status = ZQYRA_SDK_Utils_Cfg_Init();
  if (status != 0) {
    OPU_ERR_AT(where, "ZQYRA cfg Initial failed, status:%d", status);
  } else if ((status = createLocks(where)) != 0) {
    ZQYRA_SDK_Utils_Cfg_DeInit();
  }
  // The comma keeps the first failure as the answer; how the clean-up went is not reported.
  if (status != 0) return ZQYRA_SDK_DeInit(), status;
  global.handle_serial = 0;
  registerLibraryCommands();
  // Set last, since ZQYRA_KMT_GetCap reads it without the global mutex and must not find a
  // half-started library.
  global.inited = true;
  return 0;
}

// The flag is taken and cleared under the lock, but the log functions are called after the unlock,
// so that settingsLock is not held while they run. Without a writer of the application there is
// nothing to restore.
void forgetSettings() {
  std::unique_lock<Mutex> guard(global.settingsLock);
  global.cfgFile[0] = 0;
  global.exceptCb = {};
  global.logWriter = {};
  const bool hadWriter = std::exchange(global.logWriterSet, false);
  guard.unlock();
  if (!hadWriter) return;
  ZQYRA_SDK_Utils_LogRestoreWriter();
  ZQYRA_ALG_Log_RegOutput(nullptr);
}

// Goes on after a failure, so that one bad step doesn't keep the rest alive. A platform failure is
// just logged; the answer is the configuration's failure, or else the core's.
int stop(Where where) {
  if (std::exchange(global.platformInited, false)) {
    if (const int status = ZQYRA_SDK_PlatformDeinit())
      OPU_ERR_AT(where, "platform deinitialize failed, status:%d", status);
  }
  global.inited = false;
  ZQYRA_SDK_Osa_MutexDelete(std::exchange(global.lock, nullptr));
  ZQYRA_SDK_Osa_MutexDelete(std::exchange(global.cfgLock, nullptr));
  freeObjTypeMaps();
  const int cfgStatus = ZQYRA_SDK_Utils_Cfg_DeInit();
  if (cfgStatus != 0) OPU_ERR_AT(where, "ZQYRA Cfg deinit failed, status:%d", cfgStatus);
  const int coreStatus = ZQYRA_SDK_DeInit();
  if (coreStatus != 0) OPU_ERR_AT(where, "ZQYRA Core deinit failed, status:%d", coreStatus);
  // Comes last, so that the errors logged above can still reach the application's writer.
  forgetSettings();
  return cfgStatus != 0 ? cfgStatus : coreStatus;
}

// The count includes handles that are still being made or destroyed, so these hold off a stop too.
// Needs global.lock, thus a started library.
bool anyHandle() {
  const OsaLock guard(global.lock);
  return global.handleCount > 0;
}

// Puts the text together once from the build date. Month and day are padded to two digits, so
// month 3 reads 03.
struct PackageText {
  PackageText() {
    zqyra_osa_date_rec_s date{};
    readBuildDate(kBuildDate, &date);
    snprintf(text, sizeof text, "General_KMT_V1.0.0.0.R.%04u%02u%02u.%u", date.year, date.month, date.day,
             kSourceRevision);
  }
  char text[64];
};

}  // namespace

zqyra_opu_global_s &ZQYRA_OPU_GetGlobal() {
  return global;
}

// The copy is made before the guard is released, so a later change of the path doesn't touch it.
std::string storedCfgFile() {
  std::lock_guard<Mutex> guard(global.settingsLock);
  return global.cfgFile;
}

void ZQYRA_GetSdkVersion(const char **text) {
  *text = "{sdk_version: [nt98539][1.0.0][000]}";
}

// Built by the first call and kept for the life of the process, so the pointer handed out stays
// valid.
void ZQYRA_GetAlgPackageVersion(const char **text) {
  static const PackageText package;
  *text = package.text;
}

}  // namespace yra::opu

using namespace yra;
using namespace yra::opu;

// Null clears the stored path. An empty path is refused, as is one of 1024 characters or more,
// since the terminator needs the last byte: 1023 is the longest. Once the library is started, the
// path stays as it is and the answer is still 0.
int ZQYRA_KMT_SetCfgFile(const char *path) {
  if (global.inited) return OPU_WARN("OPU is already inited!"), 0;
  const size_t length = path ? strlen(path) : 0;
  if (path && (length == 0 || length >= sizeof global.cfgFile))
    return OPU_FAIL(kBadParam, "cfg file len(%d) is outof range!", static_cast<int>(length));
  std::lock_guard<Mutex> guard(global.settingsLock);
  copyName(global.cfgFile, path ? path : "");
  return 0;
}

// Calls nest: the first one starts the library, later ones just count. A failed start returns
// before the count is raised, so it needs no ZQYRA_KMT_UnInit.
int ZQYRA_KMT_Init(void) {
  const GlobalMutex guard;
  OPU_WARN("opu Compiled info: revision:%d, date:%s, time:%s", kSourceRevision, kBuildDate, kBuildTime);
  if (global.inited) {
    OPU_INFO("Already Inited!");
  } else if (const int status = guarded([where = YRA_HERE] { return start(where); })) {
    return status;
  }
  ++global.initCount;
  return 0;
}

int ZQYRA_KMT_UnInit(void) {
  const GlobalMutex guard;
  if (!global.inited) return OPU_WARN("Module OPU has been uninitialized yet"), 0;
  // After two inits the first call goes from 2 to 1 and leaves the library running, and the second
  // goes on to the stop. If handles hold that off, the count is already 0; the clamp keeps it
  // there, so a repeated call gets this far again.
  global.initCount = std::max(global.initCount - 1, 0);
  if (global.initCount > 0) return OPU_WARN("uninit operation is not last:%d", global.initCount), 0;
  if (anyHandle()) return OPU_WARN("Deinit fail! All yra_handle_t must be deleted before UnInit!"), kFailed;
  OPU_WARN("OPU Uninitializing!");
  return guarded([where = YRA_HERE] { return stop(where); });
}

// Works on a local record that takes over three fields of the caller's, so the caller's record is
// overwritten only after success.
int ZQYRA_KMT_GetCap(zqyra_kmt_caps_t *caps) {
  if (!caps || !global.inited)
    return OPU_FAIL(kBadParam, "param caps(%p) is null or Initial function has not been called", ptr(caps));
  zqyra_kmt_caps_t read{};
  read.alg_caps = caps->alg_caps;
  read.cfg_file = caps->cfg_file;
  read.reserved_word = caps->reserved_word;
  memset(read.reserved_block, 0xFF, sizeof read.reserved_block);
  if (const int status = guarded([&] { return ZQYRA_OPU_GetCaps(read.cfg_file, read); }))
    return OPU_FAIL(status, "get cfg error:%d!", status);
  *caps = read;
  return 0;
}

int ZQYRA_KMT_GetVersion(zqyra_kmt_version_t *version) {
  if (!version) return OPU_FAIL(kBadParam, "param error!");
  // The size is compared before anything is written, because the clearing below covers the whole
  // record and would overrun a smaller one. It also wipes byte_size, which is therefore set again.
  constexpr uint32_t kSize = sizeof *version;
  if (version->byte_size != kSize)
    return OPU_FAIL(kBadParam, "invalid byte_size[%d],must be:%d", version->byte_size, kSize);
  *version = {};
  version->byte_size = kSize;
  version->revision = kSourceRevision;
  copyName(version->version, "1.0.0");
  copyName(version->date, kBuildDate);
  copyName(version->time, kBuildTime);
  const char *package = nullptr;
  ZQYRA_GetAlgPackageVersion(&package);
  copyName(version->alg_package, package);
  return 0;
}

// Marks all entries as related without looking at the other arguments. A count of zero or less
// writes nothing, and related may then be null.
int ZQYRA_KMT_CheckRelations(const void *, const void *, int32_t count, const void *, uint32_t *related) {
  if (count > 0 && !related) return OPU_FAIL(kBadParam, "param error!");
  std::fill_n(related, std::max(count, 0), 1);
  return 0;
}
