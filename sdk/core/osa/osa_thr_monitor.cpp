// The watchdog of threads: one thread that calls back when another stays busy for longer than its owner allows.
#include <algorithm>

#include "sdk/core/heap.h"
#include "sdk/core/osa/osa_sem.h"
#include "sdk/core/osa/osa_thr_obj.h"
#include "sdk/core/osa/osa_time.h"
#include "sdk/core/osa/waiters.h"

namespace {

using Thread = zqyra_osa_thr_obj_s;
using yra::thrModule;

// The pause between checks while no registered watchdog names an interval; without it the loop
// would spin.
constexpr uint32_t kShortestPauseMs = 10;

struct Monitor {
  // Holds the monitor back until the first watchdog is registered, so it costs nothing where none
  // is used.
  zqyra_osa_sem_obj_s *firstWatchdog = nullptr;
  zqyra_osa_thr_obj_s *thread = nullptr;
};

Monitor *monitor = nullptr;  // changes while the module starts or stops

// The thread whose callback runs on this very thread, otherwise null. ZQYRA_SDK_Osa_ThrDelete asks
// for it through inWatchdogOf, as a delete from inside the callback would wait for itself.
thread_local const Thread *inWatchdog = nullptr;

// All that a callback needs, copied out under the lock. The report's name still points into the
// record, which the hold keeps alive.
struct Overdue {
  yra::HeldThr thr;
  zqyra_osa_thr_monitor_s watchdog{};
  zqyra_osa_thr_timeout_s report{};
};

// The first thread from this id on that is busy for too long.
Overdue nextOverdue(uint32_t firstId) {
  Overdue found;
  // The walk can't be left early, so after a hit the remaining threads are passed over.
  thrModule.each([&](Thread &thr) {
    if (found.thr || thr.id < firstId) return;
    const yra::OsaLock guard(thr.lock);
    if (!thr.busy || !thr.watchdog.callback) return;
    const uint64_t elapsed = ZQYRA_SDK_Osa_GetMonotonicMs() - thr.busySinceMs;
    // Exactly the time-out is still allowed: with 100 ms, 100 passes and 101 is reported.
    if (elapsed <= thr.watchdog.timeoutMs) return;
    found.thr = yra::holdThr(thr);
    found.watchdog = thr.watchdog;
    found.report = {thr.pid, thr.tid, thr.name, static_cast<uint32_t>(std::min<uint64_t>(elapsed, UINT32_MAX))};
  });
  return found;
}

// The callback runs without a lock. Its thread may go on and become idle meanwhile, but stays until it has returned.
void reportOverdue() {
  // One round over the overdue threads, with a fresh search after each callback because the list
  // may have changed. With 3 and 7 overdue the searches start at 0, 4 and 8, and the last finds
  // none. The rising id lets the round end though the threads stay busy.
  for (uint32_t id = 0;;) {
    Overdue overdue = nextOverdue(id);
    if (!overdue.thr) return;
    inWatchdog = overdue.thr.get();
    overdue.watchdog.callback(overdue.watchdog.arg, &overdue.report);
    inWatchdog = nullptr;
    id = overdue.thr->id + 1;
  }
}

uint32_t longestInterval() {
  uint32_t interval = 0;
  thrModule.each([&](Thread &thr) {
    const yra::OsaLock guard(thr.lock);
    interval = std::max(interval, thr.watchdog.intervalMs);
  });
  return interval;
}

// The entry of the monitor's thread. Its own handle is already in the argument, since a creation
// stores the handle before the entry runs.
void *monitorThreads(void *arg) {
  const Monitor &self = *static_cast<Monitor *>(arg);
  ZQYRA_SDK_Osa_ThrSetPid(self.thread, ZQYRA_SDK_Osa_GetPid());
  ZQYRA_SDK_Osa_ThrGetAttributes(self.thread, ZQYRA_SDK_Osa_GetTid());

  int status = ZQYRA_SDK_Osa_SemPend(self.firstWatchdog, yra::kForever);
  // A wait that ended because of a stop request is the normal way out and isn't reported.
  if (status != 0 && !yra::shallEnd()) (void)FATAL_REPORT(-1);
  uint32_t interval = 0;
  while (status == 0) {
    reportOverdue();
    // The longest interval counts, and it never shrinks: watchdogs with 100 and 500 ms are both
    // checked every 500 ms, also after the second has gone.
    interval = std::max(interval, longestInterval());
    status = yra::sleepUnlessStopped(interval != 0 ? interval : kShortestPauseMs);
  }
  self.thread->exited = 1;
  return nullptr;
}

}  // namespace

// Makes the semaphore before the thread that waits on it. Until all has succeeded the HeapPtr owns
// the record, and the global pointer stays null.
int yra::startThrMonitor() {
  if (monitor) return 0;
  HeapPtr<Monitor> starting(heapNew<Monitor>());
  if (!starting) return -1;
  zqyra_osa_sem_prm_s semPrm{};
  semPrm.statFlag = 1;
  semPrm.maxCount = 1;
  copyName(semPrm.name, "ThrMonitorExceptSem");
  if (ZQYRA_SDK_Osa_SemCreate(&starting->firstWatchdog, &semPrm) != 0) return -1;

  zqyra_osa_thr_prm_s thrPrm{};
  thrPrm.entry = monitorThreads;
  thrPrm.arg = starting.get();
  thrPrm.priority = middlePriority();
  copyName(thrPrm.name, "scheduleThrMonitor");
  if (ZQYRA_SDK_Osa_ThrCreate(&starting->thread, &thrPrm) != 0) {
    ZQYRA_SDK_Osa_SemDelete(starting->firstWatchdog);
    return -1;
  }
  // The release hands over the pointer without moving the object, so the address the thread got as
  // its argument stays valid.
  monitor = starting.release();
  return 0;
}

int yra::stopThrMonitor() {
  if (!monitor) return 0;
  // Refused when a watchdog stops the module: the monitor can't wait for its own end.
  if (ZQYRA_SDK_Osa_ThrDelete(monitor->thread, 1) < 0) return -1;
  // The semaphore and the record go only now that the thread, which uses both, has ended.
  const int status = ZQYRA_SDK_Osa_SemDelete(monitor->firstWatchdog);
  if (status != 0) LOG_ERR_AT((Where{"ZQYRA_SDK_Osa_ThrDeInit", __LINE__}), "thr monitor delete failed:%d\n", status);
  heapDelete(monitor);
  monitor = nullptr;
  return status;
}

bool yra::inWatchdogOf(const Thread *thr) {
  return inWatchdog == thr;
}

// Sets the watchdog of a thread, replacing an earlier one. Without a callback nothing changes and
// the answer is 0, so an existing watchdog can't be removed this way.
int ZQYRA_SDK_Osa_ThrRegMonitor(zqyra_osa_thr_obj_s *thr, const zqyra_osa_thr_monitor_s *watchdog) {
  if (!thr || !watchdog) return FATAL_REPORT(-1);
  if (!watchdog->callback) return 0;
  if (!monitor) return FATAL_REPORT(-1);
  ZQYRA_SDK_Osa_MutexLock(thr->lock);
  thr->watchdog = *watchdog;
  ZQYRA_SDK_Osa_MutexUnlock(thr->lock);
  return ZQYRA_SDK_Osa_SemPost(monitor->firstWatchdog);
}

int ZQYRA_SDK_Osa_ThrMonitorStart(zqyra_osa_thr_obj_s *thr) {
  if (!thr) return FATAL_REPORT(-1);
  const yra::OsaLock guard(thr->lock);
  // Time and flag change under one lock, so the monitor can't pair a new flag with an old time. A
  // repeated call starts the time anew.
  thr->busySinceMs = ZQYRA_SDK_Osa_GetMonotonicMs();
  thr->busy = true;
  return 0;
}

int ZQYRA_SDK_Osa_ThrMonitorStop(zqyra_osa_thr_obj_s *thr) {
  if (!thr) return FATAL_REPORT(-1);
  const yra::OsaLock guard(thr->lock);
  thr->busySinceMs = 0;
  thr->busy = false;
  return 0;
}
