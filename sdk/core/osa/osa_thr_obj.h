// The record behind a thread's handle, for the thread module's own sources.
#pragma once

#include <pthread.h>
#include <sched.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

#include "sdk/core/module.h"
#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/osa/osa_thr.h"

namespace yra {

struct StackRange {
  size_t guardSize = 0;
  size_t size = 0;
  char *start = nullptr;
};

}  // namespace yra

struct zqyra_osa_thr_obj_s : yra::ModuleObject {
  pthread_t handle{};
  zqyra_osa_thr_entry_fn entry = nullptr;
  void *arg = nullptr;
  void *ctx = nullptr;
  yra::StopRequest stop;
  std::atomic<int> policy{SCHED_OTHER};
  std::atomic<uint32_t> priority{0};
  std::atomic<uint32_t> exited{0};
  std::atomic<bool> detached{false};
  std::atomic<uint32_t> runCount{0};
  std::atomic<uint32_t> pid{0};
  std::atomic<uint32_t> tid{0};
  std::atomic<uint32_t> cpuMask{0};
  std::atomic<uint32_t> lastPrintMs{0};

  // Guards the four below. Who needs the module lock as well takes that one first.
  zqyra_osa_mutex_obj_s *lock = nullptr;
  yra::StackRange stack;
  zqyra_osa_thr_monitor_s watchdog{};
  uint64_t busySinceMs = 0;
  bool busy = false;

  // The record may go when the thread has ended and nobody else works with it.
  yra::Mutex lifeLock;
  yra::Condition lifeChanged;
  bool ended = false;
  uint32_t holders = 0;
};

namespace yra {

extern Module<zqyra_osa_thr_obj_s> thrModule;

// Keeps a record while it is used outside the module lock: a delete waits until it is let go.
struct LetGo {
  void operator()(zqyra_osa_thr_obj_s *thr) const;
};
using HeldThr = std::unique_ptr<zqyra_osa_thr_obj_s, LetGo>;
// To be called under the module lock.
HeldThr holdThr(zqyra_osa_thr_obj_s &thr);

// Runs a system call on the thread's handle; ESRCH when the thread has ended. Its handle then stands for the calling
// thread or for nothing.
template <class Call>
int whileAlive(zqyra_osa_thr_obj_s &thr, Call call) {
  std::lock_guard<Mutex> guard(thr.lifeLock);
  return thr.ended ? ESRCH : call();
}

// The thread that calls the watchdogs of the others.
int startThrMonitor();
int stopThrMonitor();
// Whether the calling thread is in the thread's watchdog callback.
bool inWatchdogOf(const zqyra_osa_thr_obj_s *thr);

}  // namespace yra
