/*
 * Takes an instance through its life in a channel's table: the handle is made first and then
 * entered under tableLock, and on deletion it is taken out under that lock before the algorithm's
 * Delete runs. Readers of the table therefore never wait for an algorithm's Create or Delete. A
 * replacement calls deleteInstance and then createInstance on the same position; clearPosition
 * follows deletion only when the position is to become free.
 */
#include "sdk/pipeline/log.h"

#include "sdk/pipeline/base_link/instances.h"

#include <mutex>

#include "sdk/core/osa/osa_time.h"

namespace yra::pipeline {

namespace {

constexpr uint32_t kPollMs = 5;
constexpr uint32_t kExclusiveRecords = 8;

// Null when it cannot be made; the instance then runs on the shared pool.
OwnedPool ZQYRA_BaseLink_CreateExclusiveThr(const Algorithm &alg, const zqyra_sdk_alg_thread_s *thread) {
  zqyra_utils_thrpool_prm_s prm{};
  snprintf(prm.name, sizeof prm.name, "ThrPool_exclusive_%s", alg.name);
  prm.workers = 1;
  prm.jobs = kExclusiveRecords;
  prm.policy = thread ? thread->policy : 0;
  prm.priority = thread ? thread->priority : middlePriority();
  zqyra_utils_thrpool_s *pool = nullptr;
  return OwnedPool(ZQYRA_SDK_Utils_ThrPool_Create(&pool, &prm) == 0 ? pool : nullptr);
}

}  // namespace

int createInstance(Link &link, Channel &channel, Instance &position, const InstanceRequest &request) {
  const Algorithm &alg = request.alg;
  REQUIRE(alg.Create && alg.Delete && alg.Process);
  const auto makeLock = [&] { return &position.algLock.emplace(nameOf("%s_algLock_%d", link.name(), position.index)); };
  // The lock is made once and outlives the instance, so a reused position keeps it.
  REQUIRE(position.algLock || guarded(makeLock));

  void *handle = nullptr;
  const uint32_t startMs = ZQYRA_SDK_Osa_GetCurMsTime();
  const int status = guarded([&] { return alg.Create(&handle, request.param); });
  // Success without a handle counts as failure, reported as -1.
  if (status != 0 || !handle) return status != 0 ? status : -1;
  const uint32_t elapsedMs = ZQYRA_SDK_Osa_GetCurMsTime() - startMs;
  ZQYRA_BaseLink_Debug_CreateTime(link, handle, elapsedMs, alg.name, request.cameraId);
  LOG_WARN("algId[%d]:%s created used:%d ms\n", alg.algId, alg.name, elapsedMs);
  if (request.exclusive == 1) position.exclusivePool = ZQYRA_BaseLink_CreateExclusiveThr(alg, request.thread);

  const std::lock_guard<Mutex> guard(link.tableLock);
  position.alg = &alg;
  position.handle = handle;
  position.bypass = false;
  position.algHdlType = request.algHdlType;
  position.cameraId = request.cameraId;
  // Filling position 3 of a table with three used raises the count to 4; refilling position 1
  // leaves it alone.
  if (position.index >= channel.algChlNum) channel.algChlNum = position.index + 1;
  return 0;
}

int deleteInstance(Link &link, Channel &channel, Instance &instance) {
  // Jobs in flight use the handle, the algorithm and the exclusive pool, so they must finish
  // before any of these goes.
  waitForJobs(link, channel);
  if (link.runs(ZQYRA_SDK_RUNMODE_DIFF_INOUT) && instance.handle && instance.alg->Flush) {
    ZQYRA_BaseLink_FlushDataOut(link, instance);
  }
  void *handle;
  {
    const std::lock_guard<Mutex> guard(link.tableLock);
    // From here usable() is false; alg stays, as deleteHandle needs it.
    handle = std::exchange(instance.handle, nullptr);
    instance.boundCpu.reset();
  }
  instance.exclusivePool.reset();
  // A position whose instance could not be remade has no handle, and deleting it succeeds with 0.
  return handle ? deleteHandle(instance, handle) : 0;
}

void clearPosition(Link &link, Instance &position) {
  const std::lock_guard<Mutex> guard(link.tableLock);
  position.alg = nullptr;
  position.bypass = true;
  position.cameraId = ZQYRA_SDK_NO_CAMERA;
  position.camNum = 0;
  position.cameras.reset();
  position.runCnt = 0;
  position.bypassCnt = 0;
}

void setBypass(Link &link, Instance &instance, bool bypass) {
  const std::lock_guard<Mutex> guard(link.tableLock);
  instance.bypass = bypass;
}

int controlInstance(Instance &instance, void *param) {
  if (!instance.alg->Control) return -1;
  // Waits for a Process call under way on this handle, so the two never overlap.
  const std::lock_guard<NamedMutex> guard(*instance.algLock);
  return guarded([&] { return instance.alg->Control(instance.handle, param); });
}

void waitForJobs(const Link &link, Channel &channel) {
  // Each count takes and releases jobsLock, which lets workers unlink finished jobs between polls;
  // the link's task serves no commands meanwhile.
  while (const uint32_t jobs = channel.inflight()) {
    LOG_WARN("%s Wait pending data process done[ref:%d]...\n", link.name(), jobs);
    ZQYRA_SDK_Osa_Msleep(kPollMs);
  }
}

}  // namespace yra::pipeline
