#include "platform/novatek/startup.h"

#include <errno.h>
#include <fcntl.h>
#include <sys/auxv.h>
#include <sys/file.h>
#include <unistd.h>

#include <bitset>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <mutex>

#include "platform/novatek/memory.h"
#include "platform/novatek/novatek_api.h"
#include "platform/novatek/preprocess_op.h"
#include "platform/novatek/print.h"
#include "sdk/core/env.h"
#include "sdk/core/sync.h"

namespace {

using nvt::checked;

constexpr char kLockFile[] = "/var/nova_file.lock";
constexpr int kBuildNumber = 1539409;

// --- Counts. A child process inherits the variables but not the services, and so does a program that is executed in
// place of another, so they count only for the one that has written them. Lowering one needs no memory, so that a stop
// never fails for the lack of it.

using Count = yra::env::NumberVariable;
Count initCount("NOVA_HD_INIT_COUNT"), gfxCount("NOVA_GFX_INIT_COUNT"), countOwner("NOVA_INIT_PID");

// The system draws these bytes anew for each program that it executes. They are read when this library is loaded, since
// the runtime of another one may overwrite them later. The C library keeps secrets in either half, so they are told
// only combined.
const uint32_t ownImage = [] {
  uint32_t drawn[4] = {};
  if (const auto *const bytes = reinterpret_cast<const void *>(getauxval(AT_RANDOM)))
    memcpy(drawn, bytes, sizeof drawn);
  return drawn[0] ^ drawn[1] ^ drawn[2] ^ drawn[3];
}();

// Older copies of this layer tell only the process.
bool countsAreInherited() {
  char owner[64];
  yra::env::copy(countOwner.name, owner, sizeof owner);
  int pid = getpid();
  uint32_t image = ownImage;
  sscanf(owner, "%d %u", &pid, &image);
  return pid != getpid() || image != ownImage;
}

uint32_t readCount(const Count &variable) {
  return countsAreInherited() ? 0 : static_cast<uint32_t>(yra::env::number(variable.name));
}

int writeCount(const char *function, Count &variable, uint32_t count) {
  if (countsAreInherited()) {
    yra::env::unset(initCount.name);
    yra::env::unset(gfxCount.name);
  }
  if (!countOwner.set(getpid(), ownImage) || !variable.set(count)) {
    NVT_ERROR_IN(function, "setenv %s failed !!!! s32Ret: %d\n\n", variable.name, -1);
    return -1;
  }
  NVT_PRINT_IN(function, Plain, "[set] %s val:%u tmpStr:%u\n", variable.name, count, count);
  return 0;
}

// --- Services of the vendor, each with its start and its stop. They answer 0 or the vendor's failure.

int startCommon(uint32_t freePid) {
  return checked(NVT_CALL(hd_common_init, freePid | NVT_COMMON_INIT_FLAG), "IT_SDK_Init", "hd_common_init fail=%d\n\n");
}

int stopCommon() {
  return checked(NVT_CALL(hd_common_uninit), "IT_SDK_DeInit", "hd_common_uninit Failed! Err: %x\n\n");
}

int startMemory(uint32_t freePid) {
  const nvt_mem_config_s config{{0, 1, 1024, 1}};
  return checked(NVT_CALL(hd_common_mem_init, freePid == 0 ? &config : nullptr), "IT_SDK_Init",
                 "hd_common_mem_init fail=%d\n\n");
}

int stopMemory() {
  return checked(NVT_CALL(hd_common_mem_uninit), "IT_SDK_DeInit", "hd_common_mem_uninit Failed! Err: %x\n\n");
}

int startNpu(uint32_t) {
  const nvt_ai_dev_config_s config{};
  const int status = checked(NVT_CALL(vendor_ai3_dev_init, &config), "IT_SDK_Init", "vendor_ai_init fail=%d\n\n");
  if (status != 0) return status;
  const uint32_t on = 1;
  NVT_CALL(vendor_ai3_dev_set, NVT_AI_OPTION_23, &on);
  NVT_CALL(vendor_ai3_dev_set, NVT_AI_OPTION_24, &on);
  return 0;
}

int stopNpu() {
  return checked(NVT_CALL(vendor_ai3_dev_uninit), "IT_SDK_DeInit", "vendor_ai3_dev_uninit fail=%d\n\n");
}

// The buffer that the NPU asks for at the start; size 0 when it needs none.
nvt_mem_s shadowBuffer;

int giveBackShadowBuffer() {
  if (shadowBuffer.size == 0) return 0;
  const int status = IT_SDK_memFree(shadowBuffer.phys, reinterpret_cast<void *>(shadowBuffer.virt), shadowBuffer.size);
  if (status != 0) {
    NVT_ERROR_IN("IT_SDK_DeInit", "IT_SDK_memFree shadow_ub_mem_ failed, please check!\n\n");
    return status;
  }
  shadowBuffer = {};
  return 0;
}

int takeShadowBuffer(uint32_t) {
  shadowBuffer = {};
  nvt_ai_shadow_s shadow{};
  int status = checked(NVT_CALL(vendor_ai3_dev_get, NVT_AI_SHADOW_BUFFER, &shadow), "IT_SDK_Init",
                       "vendor_ai3_dev_get(SHADOW_UB) fail=%d\n\n");
  const uint32_t size = shadow.memory.size;
  if (status != 0 || size == 0) return status;

  printf("SHADOW_UB get => SHADOW_UB size = %d \r\n", size);
  void *virt = nullptr;
  status = IT_SDK_memAlloc(&shadow.memory.phys, &virt, size, IT_SDK_MEM_NAMED, "shadw_ub");
  if (status != 0) {
    NVT_ERROR_IN("IT_SDK_Init", "IT_SDK_memAlloc shadow_ubuf fail size=%d\n\n", size);
    return status;
  }
  shadow.valid = 1;
  shadow.memory.virt = reinterpret_cast<uint64_t>(virt);
  shadowBuffer = shadow.memory;
  status = checked(NVT_CALL(vendor_ai3_dev_set, NVT_AI_SHADOW_BUFFER, &shadow), "IT_SDK_Init",
                   "vendor_ai3_dev_set(SHADOW_UB) fail=%d\n\n");
  if (status != 0) giveBackShadowBuffer();
  return status;
}

bool gfxStartedHere = false;

int startGfx(uint32_t) {
  gfxStartedHere = get_nova_gfx_init_cnt() == 0;
  if (!gfxStartedHere) return 0;
  const int status = checked(NVT_CALL(hd_gfx_init), "IT_SDK_Init", "hd_gfx_init fail=%d\n\n");
  if (status != 0 || set_nova_gfx_init_cnt(1) == 0) return status;
  NVT_CALL(hd_gfx_uninit);
  return -1;
}

int stopGfx() {
  const uint32_t count = get_nova_gfx_init_cnt();
  if (count == 0) return 0;
  if (count == 1) {
    const int status = checked(NVT_CALL(hd_gfx_uninit), "IT_SDK_DeInit", "hd_gfx_uninit fail=%d\n\n");
    if (status != 0) return status;
  }
  return set_nova_gfx_init_cnt(count - 1);
}

int undoGfx() {
  return gfxStartedHere ? stopGfx() : 0;
}

int startIve(uint32_t) {
  return checked(NVT_CALL(vendor_ive_init), "IT_SDK_Init", "vendor_ive_init fail=%d\n\n");
}

int stopIve() {
  return checked(NVT_CALL(vendor_ive_uninit), "IT_SDK_DeInit", "vendor_ive_uninit fail=%d\n\n");
}

int releaseOperations() {
  const int status = Del_Op_ProcId(NVT_OP_RELEASE_ALL);
  return checked(status, "IT_SDK_DeInit", "Del_Op_ProcId 0xffff failed, ret=%d\n\n") == 0 ? 0 : -1;
}

// --- Start and stop of them all

struct Service {
  int (*start)(uint32_t freePid);
  int (*undo)();
};

constexpr Service kServices[] = {
    {startCommon, stopCommon}, {startMemory, stopMemory}, {startNpu, stopNpu}, {takeShadowBuffer, giveBackShadowBuffer},
    {startGfx, undoGfx},       {startIve, stopIve},
};

// Starts and counts the first user. 0, or the failure of one step after the services before it are stopped again.
int startServices() {
  uint32_t freePid = 0;
  int status = checked(NVT_CALL(vendor_common_get, NVT_COMMON_FREE_PID, &freePid), "IT_SDK_Init",
                       "vendor_common_get Free PID fail=%d\n\n");
  if (status != 0) return status;

  const Service *service = std::begin(kServices);
  for (; service != std::end(kServices); ++service) {
    status = service->start(freePid);
    if (status != 0) break;
  }
  if (status == 0) status = set_sdk_init_cnt(1);
  if (status == 0) return 0;
  while (service != std::begin(kServices)) (--service)->undo();
  return status;
}

constexpr int (*kStops[])() = {stopGfx, stopIve,    releaseOperations, giveBackShadowBuffer,
                               stopNpu, stopMemory, stopCommon};

// Those that a failed stop of the platform has left undone.
std::bitset<std::size(kStops)> pendingStops;

int runStop(size_t index) {
  const int status = kStops[index]();
  pendingStops[index] = status != 0;
  return status;
}

// What a failed stop has left up would be in the way of a new start.
void finishFailedStop() {
  for (size_t i = 0; i < std::size(kStops); ++i) {
    if (pendingStops[i]) runStop(i);
  }
}

// Held over a whole start or stop: the file puts processes in a row, the mutex orders the memory of threads.
class PlatformLock {
 public:
  explicit PlatformLock(const char *function) : threads_(mutex), file_(file_lock()) {
    if (file_ < 0) NVT_ERROR_IN(function, "get mutex file failed\n\n");
  }
  ~PlatformLock() {
    if (file_ >= 0) file_unlock(file_);
  }
  PlatformLock(const PlatformLock &) = delete;
  PlatformLock &operator=(const PlatformLock &) = delete;
  explicit operator bool() const { return file_ >= 0; }

 private:
  static inline yra::Mutex mutex;
  std::lock_guard<yra::Mutex> threads_;
  const int file_;
};

int stopLastUser() {
  yra::env::unset(initCount.name);
  pendingStops.set();
  for (size_t i = 0; i < std::size(kStops); ++i) {
    const int status = runStop(i);
    if (status == 0) continue;
    if (kStops[i] != releaseOperations) NVT_ERROR_IN("IT_SDK_DeInit", "SDK free Failed!!! InitCnt:%d\n", 0);
    return status;
  }
  NVT_PRINT_IN("IT_SDK_DeInit", Warning, "SDK free Success!!! InitCnt:%d\n", 0);
  return 0;
}

}  // namespace

int IT_SDK_Init(void) {
  const PlatformLock lock(__func__);
  if (!lock) return -1;
  Environment::env_init();

  const uint32_t users = get_sdk_init_cnt();
  if (users != 0) {
    if (set_sdk_init_cnt(users + 1) != 0) return -1;
    NVT_WARN("SDK_Init is already inited !!!  InitCnt:%d\n", users + 1);
    return 0;
  }
  finishFailedStop();
  const int status = startServices();
  if (status != 0) return status;
  pendingStops.reset();
  NVT_WARN("init_cnt=%d, SVN Version=%d\n\n", get_sdk_init_cnt(), kBuildNumber);
  return 0;
}

int IT_SDK_DeInit(void) {
  const PlatformLock lock(__func__);
  if (!lock) return -1;
  Environment::env_init();

  const uint32_t users = get_sdk_init_cnt();
  if (users == 0) {
    NVT_WARN("sdk_already been deinit!!! InitCnt:%d\n", 0);
    NVT_ERROR("SDK free Failed!!! InitCnt:%d\n", 0);
    return 0;
  }
  if (users == 1) return stopLastUser();

  if (checked(Del_Op_ProcId(NVT_OP_RELEASE_ENDED), __func__, "Del_Op_ProcId 0xff00 failed, ret=%d\n\n") != 0) return -1;
  if (set_sdk_init_cnt(users - 1) != 0) return -1;
  NVT_WARN("Other algrithms is still using npu!!! InitCnt:%d\n", users - 1);
  return 0;
}

uint32_t get_sdk_init_cnt(void) {
  return readCount(initCount);
}

int set_sdk_init_cnt(uint32_t count) {
  return writeCount(__func__, initCount, count);
}

uint32_t get_nova_gfx_init_cnt(void) {
  return readCount(gfxCount);
}

int set_nova_gfx_init_cnt(uint32_t count) {
  return writeCount(__func__, gfxCount, count);
}

int file_lock(void) {
  const int file = open(kLockFile, O_RDWR | O_CREAT | O_CLOEXEC, 0644);
  if (file < 0) {
    NVT_ERROR("Open file: %s error! Please check read/write\n", kLockFile);
    return -1;
  }
  while (flock(file, LOCK_EX) != 0) {
    if (errno == EINTR) continue;
    close(file);
    return -1;
  }
  NVT_PLAIN("file lock success by ppid:%d\n", getppid());
  return file;
}

void file_unlock(int descriptor) {
  flock(descriptor, LOCK_UN);
  NVT_PLAIN("file unlock success by ppid:%d\n", getppid());
  close(descriptor);
}

int npu_get_lib_version(const char **version) {
  if (!version) return -1;
  static constexpr char kBanner[] = "[npu] V1.0.0.1539409";
  *version = kBanner;
  return 0;
}

void kepo_get_platform_sdk_version(uint32_t *majorMinorPatch, const char **text, uint32_t *innerCheck) {
  if (!majorMinorPatch || !text || !innerCheck) {
    NVT_ERROR("invalid param(major_minor_patch:%p, buf:%p, inner_check_flg:%p)\n\n", majorMinorPatch, text, innerCheck);
    return;
  }
  *majorMinorPatch = 0x1000000;
  *text = "1.0.0.nt9839_sdk_3.05.103_mapper_V1.0.0";
  *innerCheck = 0;
}
