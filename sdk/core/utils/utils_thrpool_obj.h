// The record behind a pool's handle, for the thread pool's own sources.
#pragma once

#include <atomic>

#include "sdk/core/heap.h"
#include "sdk/core/module.h"
#include "sdk/core/osa/osa_thr.h"
#include "sdk/core/osa/queue_object.h"
#include "sdk/core/sync.h"
#include "sdk/core/utils/utils_thrpool.h"

namespace yra {
struct PoolJob;
struct PoolLane;
}  // namespace yra

// What the table and the monitor see of a worker.
struct zqyra_utils_thrpool_status_s {
  uint32_t jobsDone;
  uint32_t pid;
  uint32_t tid;
  uint64_t startMs;  // of the last job
  uint64_t endMs;
  const yra::PoolJob *job;  // null: idle
};

namespace yra {

struct PoolJob : zqyra_utils_thrpool_job_s {
  PoolLane *home;       // where it returns, whichever pool has run it
  PoolJob *behind;      // in a queue or among the free ones
  PoolJob *lastOfRank;  // of the first job of each rank in a queue
  uint32_t rank;
  char text[128];  // the name: a job's owner may go when the job has done its work, before the worker is through
};

// The highest rank first, equal ones in the order in which they came. Costs as many steps as ranks are in use.
class PoolQueue {
 public:
  void push(PoolJob *job);
  PoolJob *pop();

 private:
  PoolJob *first_ = nullptr;
};

// The jobs and job records of one CPU, or of any. All lanes of a pool share its lock, so that a chain gets its records
// in one step and a job costs its worker one turn at a lock; the queue tables show them like any other queue.
struct PoolLane {
  zqyra_utils_thrpool_s *pool = nullptr;
  PoolQueue queue;
  PoolJob *freeJobs = nullptr;
  uint32_t wanted = 0;  // scratch of shortLane()
  uint32_t workers = 0;
  uint32_t asleep = 0;  // of these, the ones that wait for work
  bool waking = false;  // one of them has been woken and has not looked at the queue yet
  LateCondition work;
  QueueFigures fullQ;   // of the queue; records of other lanes may take it beyond its length
  QueueFigures emptyQ;  // of the free records
};

struct PoolWorker : zqyra_utils_thrpool_status_s {
  zqyra_utils_thrpool_s *pool;
  uint32_t index;
  uint32_t cpu;
  zqyra_osa_thr_obj_s *thread;
};

constexpr uint32_t kMaxPoolCpus = 16;

}  // namespace yra

struct zqyra_utils_thrpool_s : yra::ModuleObject {
  uint32_t laneCount = 0;
  uint32_t workerCount = 0;
  bool priorityQueues = false;

  // Guards all below. What every job changes comes first, so that it travels between the cores with the lock.
  yra::Mutex lock;
  // Why the record must stay: its owner, every job record that is not at home, and every thread that waits.
  uint32_t holders = 1;
  uint32_t busy = 0;
  uint32_t pending = 0;      // jobs queued or running
  bool wantRecords = false;  // somebody waits for one
  bool growing = false;      // workers are being made
  bool closing = false;
  yra::PoolLane lanes[1 + yra::kMaxPoolCpus];  // the first one is for any CPU
  yra::HeapArray<yra::PoolJob> jobs;
  yra::HeapArray<yra::PoolWorker> workers;
  uint32_t created = 0;  // workers that have a thread
  uint32_t started = 0;  // of these, the ones in their loop
  yra::Condition freed, idle, changed;
};

namespace yra {

extern Module<zqyra_utils_thrpool_s> thrPoolModule;
extern std::atomic<bool> latePoolBinding;  // new pools start without the workers of each CPU

// Holds a pool's lock. The last one to leave a deleted pool frees it.
class PoolLock {
 public:
  explicit PoolLock(zqyra_utils_thrpool_s *pool) : pool_(pool) { pool_->lock.lock(); }
  ~PoolLock() {
    const bool last = pool_->holders == 0;
    pool_->lock.unlock();
    if (last) heapDelete(pool_);
  }
  PoolLock(const PoolLock &) = delete;
  PoolLock &operator=(const PoolLock &) = delete;

 private:
  zqyra_utils_thrpool_s *const pool_;
};

// Makes the pool's workers up to this number and returns when all have started. -1: a thread could not be made.
int startPoolWorkers(zqyra_utils_thrpool_s *pool, uint32_t until, uint32_t policy, uint32_t priority, Where where);

}  // namespace yra
