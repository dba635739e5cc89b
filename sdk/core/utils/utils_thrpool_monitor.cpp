// Start and stop of the module, and the thread that watches the jobs of all pools.
#include <algorithm>
#include <mutex>
#include <string>
#include <vector>

#include "sdk/core/osa/osa_sem.h"
#include "sdk/core/osa/osa_time.h"
#include "sdk/core/utils/utils_thrpool_obj.h"

namespace {

using yra::thrPoolModule;

// Lower bound for both times of a registration. With an interval of 0 the monitor would walk the
// pools without a pause.
constexpr int32_t kShortestMs = 10;

// Exist while the module is started.
zqyra_osa_sem_obj_s *registered = nullptr;
// Null also means that nothing is watched: startMonitor() makes a thread only then, and new
// registrations are refused.
zqyra_osa_thr_obj_s *monitor = nullptr;

// The number tells registrations apart, so that the end of an old one does not switch off its
// successor.
struct Registration {
  zqyra_osa_except_cb_s record{};
  uint32_t number = 0;
  bool active = false;
};
yra::Mutex registrationLock;
Registration registration;

// Returns a copy, so that the lock is free while the callback runs and the callback may register
// anew.
Registration currentRegistration() {
  std::lock_guard<yra::Mutex> guard(registrationLock);
  return registration;
}

// Owns the job's name, because the job may end and its record be used again before the report is
// made.
struct Overdue {
  zqyra_osa_except_info_s info;
  std::string name;
};

std::vector<Overdue> findOverdue(uint32_t timeoutMs) {
  std::vector<Overdue> found;
  thrPoolModule.each([&](zqyra_utils_thrpool_s &pool) {
    // Read before the pool is locked, so a job may have started later than this. The comparison
    // below skips it, and the subtraction for elapsedMs can't go below zero.
    const uint64_t nowMs = ZQYRA_SDK_Osa_GetCurMsTime64();
    std::lock_guard<yra::Mutex> guard(pool.lock);
    // Goes up to created and not workerCount: while a pool grows, or before its CPU workers are
    // made, the rest have no thread.
    for (uint32_t i = 0; i < pool.created; ++i) {
      const yra::PoolWorker &worker = pool.workers[i];
      // With a time-out of 1000 and a start at 5000, a job is passed over at 6000 and reported at
      // 6001 with 1001 ms.
      if (!worker.job || nowMs <= worker.startMs + timeoutMs) continue;
      zqyra_osa_except_info_s info{};
      info.pid = worker.pid;
      info.tid = worker.tid;
      info.jobId = static_cast<uint32_t>(worker.job->id);
      info.elapsedMs = static_cast<uint32_t>(nowMs - worker.startMs);
      // jobName stays null here, since the strings may move while the vector grows; report() sets
      // it just before the call.
      found.push_back({info, worker.job->text});
    }
  });
  return found;
}

// False when the callback wants no more reports.
bool report(const zqyra_osa_except_cb_s &to) try {
  const yra::Where as{"ZQYRA_SDK_Utils_ThrPool_MonitoringThreads", __LINE__};
  for (Overdue &job : findOverdue(to.timeoutMs)) {
    job.info.jobName = job.name.c_str();
    LOG_WARN_AT(as, "Thread timeout:pid:%d tid:%d,id:%d %s timeout threshold:%d consumeMs:%d\n", job.info.pid,
                job.info.tid, job.info.jobId, job.info.jobName, to.timeoutMs, job.info.elapsedMs);
    // The first result other than 0 also drops the overdue jobs that are left in this pass.
    if (to.callback && to.callback(to.arg, &job.info) != 0) return FATAL_REPORT_AT(as, false);
  }
  return true;
} catch (const std::bad_alloc &) {
  return FATAL_REPORT(true);  // the next pass tries again
}

// If the callback of registration 3 registers anew and then returns 1, the current number is 4 and
// the new registration stays active.
void endRegistration(uint32_t number) {
  std::lock_guard<yra::Mutex> guard(registrationLock);
  if (registration.number == number) registration.active = false;
}

// The outer loop sleeps until something is registered, the inner one makes a pass per interval
// while it is active. The registration is read again for each pass, so a new one takes effect
// after the current sleep at the latest.
void *watch(void *) {
  const yra::Where as{"ZQYRA_SDK_Utils_ThrPool_MonitorTsk", __LINE__};
  const uint32_t pid = ZQYRA_SDK_Osa_GetPid(), tid = ZQYRA_SDK_Osa_GetTid();
  ZQYRA_SDK_Osa_ThrSetPid(monitor, pid);
  ZQYRA_SDK_Osa_ThrGetAttributes(monitor, tid);
  LOG_INFO_AT(as, " monitor task pid%d tid:%d\n", pid, tid);

  while (ZQYRA_SDK_Osa_SemPend(registered, yra::kForever) == 0) {
    for (Registration current = currentRegistration(); current.active; current = currentRegistration()) {
      if (!report(current.record)) endRegistration(current.number);
      ZQYRA_SDK_Osa_ThrIncRunCnt(monitor);
      if (yra::sleepUnlessStopped(current.record.intervalMs) != 0) return nullptr;
    }
  }
  // The wait also fails when the thread is to end, which is no error and is not reported.
  if (!yra::shallEnd()) (void)FATAL_REPORT_AT(as, -1);
  return nullptr;
}

int startMonitor() {
  if (monitor) return 0;
  // Forgets the callback of an earlier start. No lock is needed: there is no monitor yet, and
  // without one nobody can register.
  registration = {};
  zqyra_osa_sem_prm_s semaphore{};
  semaphore.statFlag = 1;
  // One is enough, because the wake-up carries no data; the monitor reads the latest registration
  // itself.
  semaphore.maxCount = 1;
  yra::copyName(semaphore.name, "exceptSem");
  // Made before the thread, which waits on it at once.
  if (ZQYRA_SDK_Osa_SemCreate(&registered, &semaphore) != 0) return -1;

  zqyra_osa_thr_prm_s thread{};
  thread.entry = watch;
  thread.priority = yra::middlePriority();
  yra::copyName(thread.name, "TskMonitor");
  if (ZQYRA_SDK_Osa_ThrCreate(&monitor, &thread) == 0) return 0;
  monitor = nullptr;
  ZQYRA_SDK_Osa_SemDelete(registered);
  return -1;
}

// -1, and nothing is stopped, when the monitor's own callback asks for it.
int stopMonitor() {
  const yra::Where as{"ZQYRA_SDK_Utils_ThrPool_MonitorTskDelete", __LINE__};
  int status = monitor ? ZQYRA_SDK_Osa_ThrDelete(monitor, 1) : 0;
  if (status != 0) LOG_WARN_AT(as, " Delete Monitor thr failed:%d\n", status);
  // A negative result means that the thread goes on, so its semaphore must stay. A positive one is
  // only logged, and the thread counts as gone.
  if (status < 0) return -1;
  monitor = nullptr;
  status = ZQYRA_SDK_Osa_SemDelete(registered);
  if (status != 0) {
    LOG_WARN_AT(as, " Delete Monitor Sem failed:%d\n", status);
  } else {
    LOG_INFO_AT(as, "Monitor thread delete ok!\n");
  }
  return 0;
}

int reportLeak(const std::vector<std::string> &names, yra::Where where) {
  LOG_ERR_AT(where, " Thread pool leak, pls check...\n");
  for (const std::string &name : names) {
    LOG_WARN_AT((yra::Where{"ZQYRA_SDK_Utils_ThrPool_PrintObjName", __LINE__}), " obj name:%s\n", name.c_str());
  }
  return -1;
}

}  // namespace

int ZQYRA_SDK_Utils_ThrPoolInit(void) {
  const yra::ModuleChange change = thrPoolModule.enter();
  if (change.status != 0) return change.status;
  if (startMonitor() != 0) {
    // Gives back the use that enter() counted, so that a failed start needs no DeInit.
    thrPoolModule.leave();
    return FATAL_REPORT_AT((yra::Where{"ZQYRA_SDK_Utils_ThrPool_MonitorTskCreate", __LINE__}), -1);
  }
  if (change.kind == yra::ModuleChange::Started) {
    yra::latePoolBinding = false;
    LOG_INFO("Create monitor!\n");
  } else {
    LOG_INFO(" refValue:%d\n", change.users);
  }
  return 0;
}

// The monitor is stopped ahead of leave() only for the last user and when no pool is left. With
// pools alive it goes on watching, and their names are logged as leaks.
int ZQYRA_SDK_Utils_ThrPoolDeInit(void) try {
  // The monitor needs the module's lock to the end.
  if (thrPoolModule.users() == 1 && thrPoolModule.count() == 0 && stopMonitor() != 0) return -1;
  const yra::ModuleChange change = thrPoolModule.leave();
  switch (change.kind) {
    case yra::ModuleChange::NotStarted:
      LOG_WARN("Call ZQYRA_SDK_Utils_ThrPoolInit First!\n");
      return 0;
    case yra::ModuleChange::NoUsers:
      LOG_ERR(" Invalid refCnt:%d\n", 0);
      return 0;
    case yra::ModuleChange::ObjectsAlive:
      return reportLeak(change.alive, YRA_HERE);
    case yra::ModuleChange::Stopped:
      if (change.status != 0) {
        LOG_ERR("Destroy Monitor mutex faield:%d\n", change.status);
        return change.status;
      }
      LOG_INFO("Module Deinited!\n");
      return 0;
    default:
      return 0;
  }
} catch (const std::bad_alloc &) {
  return FATAL_REPORT(-1);
}

int ZQYRA_SDK_Utils_ThrPool_RegExceptCb(const zqyra_osa_except_cb_s *record) {
  if (!record || !monitor) return FATAL_REPORT(-1);
  // 3 becomes 10 and 500 stays. Values above 2147483647 turn negative in the cast and become 10 as
  // well.
  const auto longEnough = [](uint32_t ms) { return std::max(static_cast<int32_t>(ms), kShortestMs); };
  {
    std::lock_guard<yra::Mutex> guard(registrationLock);
    registration.record = *record;
    registration.record.intervalMs = longEnough(record->intervalMs);
    registration.record.timeoutMs = longEnough(record->timeoutMs);
    registration.active = true;
    ++registration.number;
  }
  // Posted after the record is in place, so that the woken monitor finds it active.
  return ZQYRA_SDK_Osa_SemPost(registered) == 0 ? 0 : FATAL_REPORT(-1);
}
