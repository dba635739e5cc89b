/*
 * Keeps one pool of worker threads for the process, together with a stock of job records, and
 * counts its users. The first SharedPool builds it from its own link's settings, later ones only
 * raise the count, and the destructor that brings the count to zero deletes it. Construction,
 * destruction and requestCpuWorkers take poolLock. threads, takeJob and giveBack do without it, so
 * they need a living SharedPool, which keeps the pool in place.
 */
#include "sdk/pipeline/log.h"

#include <algorithm>
#include <mutex>

#include "sdk/core/module.h"
#include "sdk/core/osa/osa_system.h"
#include "sdk/pipeline/base_link/job.h"
#include "sdk/pipeline/link_task.h"

namespace yra::pipeline {

namespace {

constexpr int kMostCpus = 255;  // that count for the size of the pool
constexpr uint32_t kRecordsPerWorker = 8;
constexpr uint32_t kMaxWorkersPerCpu = 16;
constexpr uint32_t kDefaultWorkersPerCpu = 2;

struct Pool {
  Pool(const zqyra_sdk_baselink_prm_s &link, uint32_t workers, uint32_t workersPerCpu, uint32_t jobCount)
      : records(static_cast<Job *>(ZQYRA_SDK_MemCalloc(uint64_t{jobCount} * sizeof(Job)))),
        freeJobs(nameOf("FrameInfoQue_%.127s", link.name), jobCount) {
    need(records != nullptr);
    for (uint32_t i = 0; i < jobCount; ++i) freeJobs.put(new (&records[i]) Job);

    zqyra_utils_thrpool_prm_s prm{};
    copyName(prm.name, "ThrPool_baselink");
    prm.workers = workers;
    prm.jobs = workers * kRecordsPerWorker;
    prm.workersPerCpu = workersPerCpu;
    prm.priority = link.poolPriority;
    prm.policy = link.poolPolicy;
    prm.priorityQueues = link.poolQueFlag;
    zqyra_utils_thrpool_s *made = nullptr;
    need(ZQYRA_SDK_Utils_ThrPool_Create(&made, &prm) == 0);
    threads.reset(made);
  }

  // Members are destroyed from the last to the first, so the threads go before the queue and the
  // records.
  HeapArray<Job> records;
  PointerQueue<Job> freeJobs;
  OwnedPool threads;
  uint32_t users = 0;
  bool cpuWorkersRequested = false;
};

Mutex poolLock;
Pool *pool = nullptr;  // Its users read this without the lock: it only changes while there are none.

HeapPtr<Pool> makePool(const zqyra_sdk_baselink_prm_s &prm) {
  const int online = ZQYRA_SDK_Osa_System_GetCpuNum();
  need(online >= 1);
  const auto cpus = static_cast<uint32_t>(std::min(online, kMostCpus));
  const auto within = [](uint32_t value, uint32_t highest) { return value >= 1 && value <= highest; };
  // A setting out of range is replaced by the default, not clamped: with 4 CPUs, 64 is taken as it
  // is, but 0 and 65 both give 8.
  const uint32_t workers =
      within(prm.poolThreads, kMaxWorkersPerCpu * cpus) ? prm.poolThreads : kDefaultWorkersPerCpu * cpus;
  const uint32_t perCpu =
      within(prm.poolThreadsPerCpu, kMaxWorkersPerCpu) ? prm.poolThreadsPerCpu : kDefaultWorkersPerCpu;
  // With 4 CPUs and both settings 0: 8 workers, 2 per CPU and (8 + 2 x 4) x 8 = 128 records.
  return makeOnHeap<Pool>(prm, workers, perCpu, (workers + perCpu * cpus) * kRecordsPerWorker);
}

}  // namespace

SharedPool::SharedPool(const zqyra_sdk_baselink_prm_s &prm) {
  const std::lock_guard<Mutex> guard(poolLock);
  if (!pool) pool = makePool(prm).release();
  ++pool->users;
}

SharedPool::~SharedPool() {
  const std::lock_guard<Mutex> guard(poolLock);
  if (--pool->users == 0) heapDelete(std::exchange(pool, nullptr));
}

zqyra_utils_thrpool_s *SharedPool::threads() const {
  return pool->threads.get();
}

void SharedPool::requestCpuWorkers() {
  const std::lock_guard<Mutex> guard(poolLock);
  if (pool->cpuWorkersRequested) return;
  zqyra_sdk_debug_prm_s request{};
  request.cmd = ZQYRA_SDK_DEBUG_THRPOOL_BIND;
  // After a failure the flag stays false, so the next call asks again.
  pool->cpuWorkersRequested = ZQYRA_SDK_Utils_ThrPoolDebug(threads(), &request) == 0;
}

// Blocks while all records are taken, until giveBack returns one.
Job *SharedPool::takeJob() {
  return pool->freeJobs.take(kForever);
}

void SharedPool::giveBack(Job &job) {
  pool->freeJobs.put(&job);
}

}  // namespace yra::pipeline
