// Threads and their watchdog. The only place in the library that makes operating-system threads.
#pragma once

#include <cstdint>

struct zqyra_sdk_debug_prm_s;

extern "C" {

typedef struct zqyra_osa_thr_obj_s zqyra_osa_thr_obj_s;
typedef void *(*zqyra_osa_thr_entry_fn)(void *arg);

struct zqyra_osa_thr_prm_s {
  zqyra_osa_thr_entry_fn entry;
  uint32_t priority;   // after creation: the priority in use
  uint32_t stackSize;  // bytes; 0: the system's default
  void *arg;
  void *ctx;
  char name[128];
  uint32_t reserved;
  uint32_t policy;  // 0 SCHED_RR, 1 SCHED_OTHER, 2 SCHED_RR, 3 SCHED_FIFO
};

struct zqyra_osa_thr_timeout_s {
  uint32_t pid;
  uint32_t tid;
  const char *name;
  uint32_t elapsedMs;
};

// Calls back, again at every check, while the thread has been busy for longer than the time-out. The callback runs on
// the monitor's thread without any lock. The argument lives until the thread is deleted, which waits for the callback;
// so the callback itself can't delete that thread.
struct zqyra_osa_thr_monitor_s {
  int (*callback)(void *arg, zqyra_osa_thr_timeout_s *report);
  void *arg;
  uint32_t intervalMs;
  uint32_t timeoutMs;
};

// A debug request of this module's own: object is the address of a thread id, the argument words are {0, priority} or
// {1, CPU}.
enum : uint32_t { ZQYRA_SDK_DEBUG_THR_CFG = 3 };

int ZQYRA_SDK_Osa_ThrInit(void);
int ZQYRA_SDK_Osa_ThrDeInit(void);
// *out is set before the entry runs. Without the right to real-time scheduling the thread gets the normal one, and
// where the process may set none at all, its creator's.
int ZQYRA_SDK_Osa_ThrCreate(zqyra_osa_thr_obj_s **out, zqyra_osa_thr_prm_s *prm);
// Waits until the thread has ended. With cancel 1 the thread is asked to end: its blocking waits answer with a
// failure, and what it is working on is finished first. A thread can't delete itself.
int ZQYRA_SDK_Osa_ThrDelete(zqyra_osa_thr_obj_s *thr, uint32_t cancel);
int ZQYRA_SDK_Osa_ThrJoin(zqyra_osa_thr_obj_s *thr);
// Ends the calling thread, whose handle it takes.
void ZQYRA_SDK_Osa_ThrExit(zqyra_osa_thr_obj_s *thr, void *value);
int ZQYRA_SDK_Osa_ThrDetach(zqyra_osa_thr_obj_s *thr);
// Ends the calling thread if it has been asked to end.
void ZQYRA_SDK_Osa_ThrTestCancel(void);
int ZQYRA_SDK_Osa_ThrSetCancelState(uint32_t state, int *old);
int ZQYRA_SDK_Osa_ThrSetCancelType(uint32_t type, int *old);
int ZQYRA_SDK_Osa_ThrBind(zqyra_osa_thr_obj_s *thr, uint32_t cpu);
int ZQYRA_SDK_Osa_ThrSetPriority(zqyra_osa_thr_obj_s *thr, uint32_t priority);
int ZQYRA_SDK_Osa_ThrRegMonitor(zqyra_osa_thr_obj_s *thr, const zqyra_osa_thr_monitor_s *monitor);
// Mark the thread busy and idle for its watchdog.
int ZQYRA_SDK_Osa_ThrMonitorStart(zqyra_osa_thr_obj_s *thr);
int ZQYRA_SDK_Osa_ThrMonitorStop(zqyra_osa_thr_obj_s *thr);
int ZQYRA_SDK_Osa_ThrIncRunCnt(zqyra_osa_thr_obj_s *thr);
uint32_t ZQYRA_SDK_Osa_ThrGetRunCnt(zqyra_osa_thr_obj_s *thr);
uint32_t ZQYRA_SDK_Osa_ThrGetCount(void);
void *ZQYRA_SDK_Osa_ThrGetCtx(zqyra_osa_thr_obj_s *thr);
const char *ZQYRA_SDK_Osa_ThrGetName(zqyra_osa_thr_obj_s *thr);
uint32_t ZQYRA_SDK_Osa_ThrIsExited(zqyra_osa_thr_obj_s *thr);
// A thread calls these two on itself when it starts: what the "thread" table shows of it.
int ZQYRA_SDK_Osa_ThrSetPid(zqyra_osa_thr_obj_s *thr, uint32_t pid);
int ZQYRA_SDK_Osa_ThrGetAttributes(zqyra_osa_thr_obj_s *thr, uint32_t tid);
uint32_t ZQYRA_SDK_Osa_GetTid(void);
uint32_t ZQYRA_SDK_Osa_GetPid(void);
int ZQYRA_SDK_Osa_ThrDebug(zqyra_osa_thr_obj_s *thr, zqyra_sdk_debug_prm_s *request);
int ZQYRA_SDK_Osa_ThrDebugCfg(const uint32_t *tid, const uint32_t *typeAndValue);

}  // extern "C"

namespace yra {

// The request of a delete, without the wait for the end. Threads that may wait for each other are all asked before the
// first one is deleted.
void askToEnd(zqyra_osa_thr_obj_s *thr);

// Of real-time scheduling, for threads whose owner names none.
uint32_t middlePriority();

}  // namespace yra
