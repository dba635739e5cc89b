/*
 * Tests a pool of worker threads that takes single jobs or reserves chains of them. A small
 * wrapper creates the pool and deletes it on leaving the scope, and the fixture brings up mutexes,
 * semaphores, threads and the pool module beneath it. Where the order of jobs matters, a gate
 * holds the only worker back until all jobs are queued.
 */
#include "sdk/core/utils_thrpool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <mutex>
#include <vector>

#include "sdk/core/osa_mutex.h"
#include "sdk/core/osa_sem.h"
#include "sdk/core/osa_thr.h"
#include "sdk/core/sync.h"
#include "tests/support/log_capture.h"

namespace {

using Job = zqyra_utils_thrpool_job_s;
constexpr uint32_t kAny = ZQYRA_THRPOOL_ANY_CPU;

// There is no time limit: a condition that never comes true keeps the test waiting.
void waitFor(const std::function<bool()> &condition) {
  while (!condition()) yra::sleepUnlessStopped(1);
}

// Keeps a worker busy until it is opened.
struct Gate {
  std::atomic<int> inside{0};
  std::atomic<bool> open{false};

  // Static so that it fits the pool's function type. The gate comes in as the job's argument and
  // must outlive the job, which looks at it until it is opened.
  static void pass(void *arg, Job *) {
    auto &gate = *static_cast<Gate *>(arg);
    ++gate.inside;
    while (!gate.open) usleep(500);
  }
};

struct Pool {
  explicit Pool(uint32_t workers, uint32_t jobs, uint32_t workersPerCpu = 0, bool byPriority = false) {
    zqyra_utils_thrpool_prm_s prm{};
    prm.workers = workers;
    prm.jobs = jobs;
    prm.workersPerCpu = workersPerCpu;
    prm.policy = 1;
    prm.priorityQueues = byPriority;
    snprintf(prm.name, sizeof prm.name, "pool");
    EXPECT_EQ(ZQYRA_SDK_Utils_ThrPool_Create(&handle, &prm), 0);
  }
  ~Pool() { remove(); }

  // Clears the handle so that the destructor does not delete a pool twice. A null handle, as after
  // a failed creation, is passed over.
  void remove() {
    EXPECT_TRUE(!handle || ZQYRA_SDK_Utils_ThrPool_Delete(handle) == 0);
    handle = nullptr;
  }
  int add(zqyra_utils_thrpool_fn function, void *arg, uint64_t priority = 0) {
    const zqyra_utils_thrpool_jobinfo_s info{1, "job", priority};
    return ZQYRA_SDK_Utils_ThrPool_AddWorkWithOneJob(handle, function, arg, nullptr, -1, &info);
  }
  // The chain has as many jobs as there are entries in cpus, each naming the processor for one
  // job.
  int reserve(zqyra_utils_thrpool_fn function, void *arg, const std::vector<uint32_t> &cpus) {
    const zqyra_utils_thrpool_jobinfo_s info{1, "chain", 0};
    return ZQYRA_SDK_Utils_ThrPool_AddWork(handle, function, arg, cpus.size(), cpus.data(), &info);
  }

  zqyra_utils_thrpool_s *handle = nullptr;
};

class ThrPool : public testing::Test {
 protected:
  using Step = int (*)();
  static constexpr Step kStart[] = {ZQYRA_SDK_Osa_MutexInit, ZQYRA_SDK_Osa_SemInit, ZQYRA_SDK_Osa_ThrInit,
                                    ZQYRA_SDK_Utils_ThrPoolInit};
  // The exact reverse of kStart, so each module stops before those that were started ahead of it.
  static constexpr Step kStop[] = {ZQYRA_SDK_Utils_ThrPoolDeInit, ZQYRA_SDK_Osa_ThrDeInit, ZQYRA_SDK_Osa_SemDeInit,
                                   ZQYRA_SDK_Osa_MutexDeInit};
  void SetUp() override {
    for (const Step step : kStart) ASSERT_EQ(step(), 0);
  }
  void TearDown() override {
    // EXPECT instead of ASSERT, so that the remaining modules are stopped even if one fails.
    for (const Step step : kStop) EXPECT_EQ(step(), 0) << log_.all();
  }

  LogCapture log_;
};

// Waiting on an idle pool returns at once. Each round adds 50 jobs to a pool that has 8, so adding
// has to go on working when all are in use. The count must be complete right after Wait, which
// rules out a job still running.
TEST_F(ThrPool, WaitReturnsWhenAllJobsHaveEnded) {
  Pool pool(4, 8);
  EXPECT_EQ(ZQYRA_SDK_Utils_ThrPool_Wait(pool.handle), 0);
  std::atomic<int> done{0};
  for (int round = 1; round <= 20; ++round) {
    for (int i = 0; i < 50; ++i) {
      ASSERT_EQ(pool.add([](void *arg, Job *) { ++*static_cast<std::atomic<int> *>(arg); }, &done), 0);
    }
    ASSERT_EQ(ZQYRA_SDK_Utils_ThrPool_Wait(pool.handle), 0);
    ASSERT_EQ(done, 50 * round);
  }
  EXPECT_EQ(ZQYRA_SDK_Utils_ThrPool_GetBusyNum(pool.handle), 0u);
}

// The same jobs run once with priority queues and once without, where they must come out in the
// order they were added.
TEST_F(ThrPool, TakesTheHighestPriorityFirst) {
  struct Noted {
    std::vector<uint64_t> *order;
    uint64_t priority;
  };
  for (const bool byPriority : {true, false}) {
    Gate gate;
    std::vector<uint64_t> order;
    // Filled completely before the pool gets pointers to its elements, because growing would move
    // them.
    std::vector<Noted> jobs;
    for (const uint64_t priority : {2, 9, 4, 7, 9 /* as they came */, 1}) jobs.push_back({&order, priority});
    // One worker makes the order observable. The gate's job and the six others fit into 8 jobs, so
    // no add has to wait while the gate is closed.
    Pool pool(1, 8, 0, byPriority);
    ASSERT_EQ(pool.add(Gate::pass, &gate), 0);
    // Until the worker is inside the gate, its job of priority 0 might still be queued and be
    // overtaken by the others.
    waitFor([&] { return gate.inside == 1; });
    for (Noted &job : jobs) {
      pool.add(
          [](void *arg, Job *) { static_cast<Noted *>(arg)->order->push_back(static_cast<Noted *>(arg)->priority); },
          &job, job.priority);
    }
    gate.open = true;
    EXPECT_EQ(ZQYRA_SDK_Utils_ThrPool_Wait(pool.handle), 0);
    EXPECT_EQ(order,
              byPriority ? (std::vector<uint64_t>{9, 9, 7, 4, 2, 1}) : (std::vector<uint64_t>{2, 9, 4, 7, 9, 1}));
  }
}

// Five jobs are more than the pool of 4 has, processor 16 is turned down, and a chain needs at
// least one job. The call must refuse at once instead of waiting for jobs to become free.
TEST_F(ThrPool, RefusesAChainThatItCanNeverReserve) {
  Pool pool(1, 4);
  const auto nothing = [](void *, Job *) {};
  EXPECT_EQ(pool.reserve(nothing, nullptr, {kAny, kAny, kAny, kAny, kAny}), -1);
  EXPECT_EQ(pool.reserve(nothing, nullptr, {kAny, 16}), -1);
  EXPECT_EQ(pool.reserve(nothing, nullptr, {}), -1);
}

}  // namespace
