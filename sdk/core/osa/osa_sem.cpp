/*
 * Lets threads wait for a count to rise above 0 and take one from it. Pend, post and set all work
 * on the count under the semaphore's own mutex, and its waiters are woken from there. Objects are
 * registered with a module, which must be started before the first creation and through which the
 * debug call reaches them.
 */
#include "sdk/core/osa/osa_sem.h"

#include <algorithm>
#include <atomic>
#include <mutex>

#include "sdk/core/heap.h"
#include "sdk/core/module_debug.h"
#include "sdk/core/osa/waiters.h"

struct zqyra_osa_sem_obj_s : yra::ModuleObject {
  // Guarded by mutex. Creation and posts keep it at or below maxCount; ZQYRA_SDK_Osa_SemSetCount
  // stores its value as given.
  uint32_t count = 0;
  uint32_t maxCount = 1;
  yra::Mutex mutex;
  yra::Waiters waiters;
  std::atomic<uint32_t> statFlag{0};
};

namespace {

yra::Module<zqyra_osa_sem_obj_s> module("Module_Sem", "ZQYRA_SDK_Osa_SemPrintObjName");

uint32_t countOf(const zqyra_osa_sem_obj_s *sem) {
  uint32_t count = 0;
  module.each(sem, [&](zqyra_osa_sem_obj_s &) { ++count; });
  return count;
}

void setFlag(const zqyra_osa_sem_obj_s *sem, const zqyra_sdk_debug_prm_s &request) {
  const yra::Where as{"ZQYRA_SDK_Osa_SemDebugSetEn", __LINE__};
  LOG_INFO_AT(as, "Total Sem cnt:%d\n", module.count());
  yra::setStatFlag(module, sem, request);
}

// Semaphores keep no counters: resetting and printing them only tells how many there are.
void reset(const zqyra_osa_sem_obj_s *sem) {
  const yra::Where as{"ZQYRA_SDK_Osa_SemDebugResetObj", __LINE__};
  LOG_TABLE("[Reset] Sem cnt:%d\n", module.count());
  // The objects are counted first and the lines logged afterwards, so no logging happens inside
  // module.each.
  for (uint32_t left = countOf(sem); left > 0; --left) LOG_WARN_AT(as, "FIXME!\n");
}

void print(const zqyra_osa_sem_obj_s *sem) {
  const yra::Where as{"ZQYRA_SDK_Osa_SemDebugPrint", __LINE__};
  const yra::Where asObject{"ZQYRA_SDK_Osa_SemDebugPrintObj", __LINE__};
  LOG_WARN_AT(as, "Total Sem cnt:%d\n", module.count());
  for (uint32_t left = countOf(sem); left > 0; --left) LOG_WARN_AT(asObject, "FIXME...\n");
}

}  // namespace

int ZQYRA_SDK_Osa_SemInit(void) {
  return module.start(YRA_HERE);
}

int ZQYRA_SDK_Osa_SemDeInit(void) {
  return module.stop(YRA_HERE);
}

int ZQYRA_SDK_Osa_SemCreate(zqyra_osa_sem_obj_s **out, const zqyra_osa_sem_prm_s *prm) {
  if (!out || !prm) return FATAL_REPORT(-1);
  if (!module.requireStarted(YRA_HERE)) return -1;
  auto *const sem = yra::heapNew<zqyra_osa_sem_obj_s>();
  if (!sem) return FATAL_REPORT(-1);
  yra::copyName(sem->name, prm->name);
  sem->statFlag = prm->statFlag;
  // The ceiling has to be settled before the count is cut to it: maxCount 0 and initCount 5 give 1
  // and 1, maxCount 3 and initCount 5 give 3 and 3.
  sem->maxCount = std::max(prm->maxCount, 1u);
  sem->count = std::min(prm->initCount, sem->maxCount);
  module.add(sem);
  *out = sem;
  return 0;
}

int ZQYRA_SDK_Osa_SemPend(zqyra_osa_sem_obj_s *sem, uint32_t timeout) {
  if (!sem) return FATAL_REPORT(-1);
  std::unique_lock<yra::Mutex> lock(sem->mutex);
  const int status = sem->waiters.await(
      sem->mutex, timeout, [&] { return sem->count > 0; }, [] {});
  // The mutex is still held after the wait, so no other thread can take the unit between the test
  // and this step.
  if (status == 0) --sem->count;
  lock.unlock();
  return yra::waitResult(status, timeout, YRA_HERE);
}

int ZQYRA_SDK_Osa_SemPost(zqyra_osa_sem_obj_s *sem) {
  if (!sem) return FATAL_REPORT(-1);
  std::lock_guard<yra::Mutex> guard(sem->mutex);
  if (sem->count >= sem->maxCount) return 0;
  ++sem->count;
  // One post adds one unit, which serves one waiter.
  sem->waiters.wakeOne();
  return 0;
}

int ZQYRA_SDK_Osa_SemSetCount(zqyra_osa_sem_obj_s *sem, uint32_t value) {
  if (!sem) return FATAL_REPORT(-1);
  std::lock_guard<yra::Mutex> guard(sem->mutex);
  sem->count = value;
  // The new value may serve several waiters, so all are woken. Each tests the count again, and
  // those that find 0 go on waiting.
  sem->waiters.wakeAll();
  return 0;
}

int ZQYRA_SDK_Osa_SemDelete(zqyra_osa_sem_obj_s *sem) {
  if (!sem) return FATAL_REPORT(-1);
  std::unique_lock<yra::Mutex> lock(sem->mutex);
  const bool busy = !sem->waiters.none();
  // The mutex is part of the semaphore, so it must be released before the object is freed below.
  lock.unlock();
  if (busy) {
    LOG_ERR("failed by %d[EBUSY:%d EAGAIN:%d]\n", EBUSY, EBUSY, EAGAIN);
    return FATAL_REPORT(-1);
  }
  module.remove(sem);
  yra::heapDelete(sem);
  return 0;
}

int ZQYRA_SDK_Osa_SemDebug(zqyra_osa_sem_obj_s *sem, zqyra_sdk_debug_prm_s *request) {
  return yra::answerDebug(
      module, request, YRA_HERE, [&] { setFlag(sem, *request); }, [&] { reset(sem); }, [&] { print(sem); });
}
