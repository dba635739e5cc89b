#include "sdk/core/utils/utils_thrpool.h"

#include <gtest/gtest.h>
#include <pthread.h>
#include <sched.h>
#include <unistd.h>

#include <atomic>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

#include "sdk/core/core.h"
#include "sdk/core/memory/utils_mem_inner.h"
#include "sdk/core/osa/osa_que.h"
#include "sdk/core/osa/osa_system.h"
#include "sdk/core/osa/osa_thr.h"
#include "sdk/core/sync.h"
#include "tests/support/log_capture.h"

namespace {

using Job = zqyra_utils_thrpool_job_s;
constexpr uint32_t kAny = ZQYRA_THRPOOL_ANY_CPU;

void waitFor(const std::function<bool()> &condition) {
  while (!condition()) yra::sleepUnlessStopped(1);
}

void count(void *arg, Job *) {
  ++*static_cast<std::atomic<int> *>(arg);
}

bool has(const std::string &text, const std::string &part) {
  return text.find(part) != std::string::npos;
}

// Keeps a worker busy until it is opened.
struct Gate {
  std::atomic<int> inside{0};
  std::atomic<bool> open{false};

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
    hasBoundWorkers = prm.workersPerCpu > 0;
  }
  ~Pool() { remove(); }

  void remove() {
    EXPECT_TRUE(!handle || ZQYRA_SDK_Utils_ThrPool_Delete(handle) == 0);
    handle = nullptr;
  }
  int add(zqyra_utils_thrpool_fn function, void *arg, uint64_t priority = 0) {
    const zqyra_utils_thrpool_jobinfo_s info{1, "job", priority};
    return ZQYRA_SDK_Utils_ThrPool_AddWorkWithOneJob(handle, function, arg, nullptr, -1, &info);
  }
  int reserve(zqyra_utils_thrpool_fn function, void *arg, const std::vector<uint32_t> &cpus) {
    const zqyra_utils_thrpool_jobinfo_s info{1, "chain", 0};
    return ZQYRA_SDK_Utils_ThrPool_AddWork(handle, function, arg, cpus.size(), cpus.data(), &info);
  }

  zqyra_utils_thrpool_s *handle = nullptr;
  bool hasBoundWorkers = false;
};

// A chain of jobs that goes back and forth between two pools.
struct Relay {
  zqyra_utils_thrpool_s *pools[2];
  std::atomic<int> legs{0};

  template <int Here>
  static void run(void *arg, Job *next) {
    auto &relay = *static_cast<Relay *>(arg);
    const zqyra_utils_thrpool_jobinfo_s info{2, "leg", 0};
    if (next) ZQYRA_SDK_Utils_ThrPool_AddWorkWithOneJob(relay.pools[1 - Here], run<1 - Here>, arg, next, -1, &info);
    ++relay.legs;
  }
};

class ThrPool : public testing::Test {
 protected:
  void SetUp() override { ASSERT_EQ(ZQYRA_SDK_Init(), 0); }
  void TearDown() override {
    EXPECT_EQ(ZQYRA_SDK_DeInit(), 0) << log_.all();
    EXPECT_EQ(yra::heapUsage().inUse(), heapBefore_);
  }

  // What the debug function prints.
  template <class Object>
  std::string table(int (*debug)(Object *, zqyra_sdk_debug_prm_s *)) {
    zqyra_sdk_debug_prm_s request{};
    request.cmd = ZQYRA_SDK_DEBUG_PRINT;
    log_.clear();
    EXPECT_EQ(debug(nullptr, &request), 0);
    return log_.all();
  }

  const uint64_t heapBefore_ = yra::heapUsage().inUse();
  LogCapture log_;
};

TEST_F(ThrPool, WaitReturnsWhenAllJobsHaveEnded) {
  Pool pool(4, 8);
  EXPECT_EQ(ZQYRA_SDK_Utils_ThrPool_Wait(pool.handle), 0);
  std::atomic<int> done{0};
  for (int round = 1; round <= 20; ++round) {
    for (int i = 0; i < 50; ++i) {
      ASSERT_EQ(pool.add(count, &done), 0);
    }
    ASSERT_EQ(ZQYRA_SDK_Utils_ThrPool_Wait(pool.handle), 0);
    ASSERT_EQ(done, 50 * round);
  }
  EXPECT_EQ(ZQYRA_SDK_Utils_ThrPool_GetBusyNum(pool.handle), 0u);
}

TEST_F(ThrPool, ABurstOfJobsReachesEverySleepingWorker) {
  Pool pool(6, 6);
  for (int round = 0; round < 50; ++round) {
    Gate gate;
    for (int i = 0; i < 6; ++i) ASSERT_EQ(pool.add(Gate::pass, &gate), 0);
    for (int waited = 0; gate.inside < 6 && waited < 10000; ++waited) yra::sleepUnlessStopped(1);
    const int sideBySide = gate.inside;
    gate.open = true;
    ASSERT_EQ(ZQYRA_SDK_Utils_ThrPool_Wait(pool.handle), 0);
    ASSERT_EQ(sideBySide, 6);
  }
}

TEST_F(ThrPool, TakesTheHighestPriorityFirst) {
  struct Noted {
    std::vector<uint64_t> *order;
    uint64_t priority;
  };
  for (const bool byPriority : {true, false}) {
    Gate gate;
    std::vector<uint64_t> order;
    std::vector<Noted> jobs;
    for (const uint64_t priority : {2, 9, 4, 7, 9 /* as they came */, 1}) jobs.push_back({&order, priority});
    Pool pool(1, 8, 0, byPriority);
    ASSERT_EQ(pool.add(Gate::pass, &gate), 0);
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

TEST_F(ThrPool, RefusesAChainThatItCanNeverReserve) {
  Pool pool(1, 4);
  const auto nothing = [](void *, Job *) {};
  EXPECT_EQ(pool.reserve(nothing, nullptr, {kAny, kAny, kAny, kAny, kAny}), -1);
  EXPECT_EQ(pool.reserve(nothing, nullptr, {kAny, 16}), -1);
  EXPECT_EQ(pool.reserve(nothing, nullptr, {}), -1);
}

// Every chain needs more than half of the records, and the other pool has no room for them.
TEST_F(ThrPool, ChainsGetTheirRecordsAtOnceAndSendThemHomeFromAnotherPool) {
  Pool home(2, 4), other(1, 1);
  Relay relay{{home.handle, other.handle}};
  const auto addChains = [&] {
    for (int i = 0; i < 200; ++i) ASSERT_EQ(home.reserve(Relay::run<0>, &relay, {kAny, kAny, kAny}), 0);
  };
  std::thread second(addChains);
  addChains();
  second.join();
  waitFor([&] { return relay.legs == 2 * 200 * 3; });
}

TEST_F(ThrPool, ADeletedPoolLastsUntilItsRecordsAreHome) {
  for (const bool dropped : {false, true}) {
    Gate gate;
    Pool home(1, 2), other(1, 1);
    Relay relay{{home.handle, other.handle}};
    ASSERT_EQ(other.add(Gate::pass, &gate), 0);
    ASSERT_EQ(home.reserve(Relay::run<0>, &relay, {kAny, kAny}), 0);
    waitFor([&] { return relay.legs == 1; });
    home.remove();
    if (dropped) {
      std::thread deleting([&] { other.remove(); });
      waitFor([&] { return !has(table(ZQYRA_SDK_Osa_QueDebug), "pool_fullQ"); });
      gate.open = true;
      deleting.join();
    } else {
      gate.open = true;
      waitFor([&] { return relay.legs == 2; });
    }
  }
}

TEST_F(ThrPool, DeleteFinishesTheJobInHandDropsTheRestAndLetsWaitersGo) {
  Gate gate;
  std::atomic<int> done{0};
  Pool pool(1, 2);
  ASSERT_EQ(pool.add(Gate::pass, &gate), 0);
  ASSERT_EQ(pool.add(count, &done), 0);
  waitFor([&] { return gate.inside == 1; });
  EXPECT_EQ(ZQYRA_SDK_Utils_ThrPool_GetBusyNum(pool.handle), 1u);

  // The running job keeps the pool alive for these two, whether they come before the delete or in it.
  std::thread adding([&] { EXPECT_EQ(pool.add(count, &done), -1); });
  std::thread waiting([&] { EXPECT_EQ(ZQYRA_SDK_Utils_ThrPool_Wait(pool.handle), -1); });
  std::thread opening([&] {
    adding.join();
    waiting.join();
    gate.open = true;
  });
  usleep(20000);
  pool.remove();
  EXPECT_TRUE(gate.open);
  opening.join();
  EXPECT_EQ(done, 0);
}

// Whichever worker sleeps with the lock, the others stand behind it and can't end before it has.
TEST_F(ThrPool, DeleteEndsAJobThatSleepsWithALockThatOthersWaitFor) {
  struct Shared {
    std::mutex lock;
    std::atomic<int> begun{0}, ended{0};
  };
  const auto sleepLocked = [](void *arg, Job *) {
    auto &shared = *static_cast<Shared *>(arg);
    ++shared.begun;
    const std::lock_guard<std::mutex> guard(shared.lock);
    shared.ended += yra::sleepUnlessStopped(yra::kForever) == ECANCELED;
  };
  for (int round = 0; round < 50; ++round) {
    Shared shared;
    Pool pool(4, 4);
    for (int i = 0; i < 4; ++i) ASSERT_EQ(pool.add(sleepLocked, &shared), 0);
    waitFor([&] { return shared.begun == 4; });
    pool.remove();
    ASSERT_EQ(shared.ended, 4);
  }
}

TEST_F(ThrPool, AJobCanNeitherDeleteNorWaitForItsOwnPool) {
  Pool pool(1, 1);
  const auto refused = [](void *arg, Job *) {
    EXPECT_EQ(ZQYRA_SDK_Utils_ThrPool_Wait(static_cast<zqyra_utils_thrpool_s *>(arg)), -1);
    EXPECT_EQ(ZQYRA_SDK_Utils_ThrPool_Delete(static_cast<zqyra_utils_thrpool_s *>(arg)), -1);
  };
  ASSERT_EQ(pool.add(refused, pool.handle), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_ThrPool_Wait(pool.handle), 0);
}

// The CPUs on which the worker may run that gets a job for this CPU.
cpu_set_t cpusOfAJobFor(Pool &pool, uint32_t cpu) {
  cpu_set_t set{};
  const auto note = [](void *arg, Job *) { sched_getaffinity(0, sizeof(cpu_set_t), static_cast<cpu_set_t *>(arg)); };
  EXPECT_EQ(pool.reserve(note, &set, {cpu}), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_ThrPool_Wait(pool.handle), 0);
  return set;
}

TEST_F(ThrPool, JobsRunOnTheirCpuOnceItHasWorkers) {
  const uint32_t cpus = ZQYRA_SDK_Osa_System_GetCpuNum(), cpu = sched_getcpu();
  for (uint32_t late : {0, 1}) {
    zqyra_sdk_debug_prm_s request{};
    request.cmd = ZQYRA_SDK_DEBUG_THRPOOL_LATE_BINDING;
    request.args = &late;
    ASSERT_EQ(ZQYRA_SDK_Utils_ThrPoolDebug(nullptr, &request), 0);
    const uint32_t threads = ZQYRA_SDK_Osa_ThrGetCount();
    Pool pool(3, 4, 2);
    ASSERT_EQ(pool.hasBoundWorkers, cpus >= 2 && cpus <= 16);
    if (!pool.hasBoundWorkers) GTEST_SKIP() << "no workers for each of " << cpus << " CPUs";

    if (late) {
      EXPECT_EQ(ZQYRA_SDK_Osa_ThrGetCount(), threads + 3);
      const cpu_set_t before = cpusOfAJobFor(pool, cpu), any = cpusOfAJobFor(pool, kAny);
      EXPECT_TRUE(CPU_EQUAL(&before, &any));
      request.cmd = ZQYRA_SDK_DEBUG_THRPOOL_BIND;
      request.args = reinterpret_cast<uint32_t *>(pool.handle);
      EXPECT_EQ(ZQYRA_SDK_Utils_ThrPoolDebug(nullptr, &request), 0);
      EXPECT_EQ(ZQYRA_SDK_Utils_ThrPoolDebug(pool.handle, &request), 0) << "a second time makes none";
    }
    EXPECT_EQ(ZQYRA_SDK_Osa_ThrGetCount(), threads + 3 + 2 * cpus);
    const cpu_set_t set = cpusOfAJobFor(pool, cpu);
    EXPECT_TRUE(CPU_COUNT(&set) == 1 && CPU_ISSET(cpu, &set));
    EXPECT_TRUE(has(table(ZQYRA_SDK_Osa_QueDebug), "|pool_fullQ_CPU" + std::to_string(cpus - 1) + " "));
  }
}

TEST_F(ThrPool, BindsOneOfItsWorkers) {
  const uint32_t cpus = ZQYRA_SDK_Osa_System_GetCpuNum(), cpu = sched_getcpu();
  Pool pool(1, 1);
  EXPECT_EQ(ZQYRA_SDK_Utils_ThrPool_BindCpu(pool.handle, 1, cpu), -1);
  EXPECT_EQ(ZQYRA_SDK_Utils_ThrPool_BindCpu(pool.handle, 0, cpus + 1), -1);
  EXPECT_TRUE(log_.has("cpu id bigger then cpu size."));
  if (cpu > cpus) GTEST_SKIP() << "the online CPUs have gaps";
  EXPECT_EQ(ZQYRA_SDK_Utils_ThrPool_BindCpu(pool.handle, 0, cpu), 0);
  const cpu_set_t set = cpusOfAJobFor(pool, 15);  // it has no workers of its own
  EXPECT_TRUE(CPU_COUNT(&set) == 1 && CPU_ISSET(cpu, &set));
}

// The system refuses a thread as soon as two workers have been made: by then its stack would be larger than all memory.
TEST_F(ThrPool, ACreateThatGetsNoThreadEndsThoseThatItHasMade) {
  static std::atomic<int> made;
  made = 0;
  pthread_attr_t usual;
  ASSERT_EQ(pthread_getattr_default_np(&usual), 0);
  const zqyra_utils_log_write_fn refuseTheThird = [](uint32_t, uint32_t, const char *format, va_list) {
    if (!strstr(format, "Set sched policy") || ++made != 3) return 0;
    pthread_attr_t huge;
    pthread_attr_init(&huge);
    pthread_attr_setstacksize(&huge, size_t{1} << 60);
    pthread_setattr_default_np(&huge);
    return pthread_attr_destroy(&huge);
  };
  ZQYRA_SDK_Utils_LogRegister(&refuseTheThird);

  const uint32_t threads = ZQYRA_SDK_Osa_ThrGetCount();
  zqyra_utils_thrpool_prm_s prm{4, 4, 0, 1, 7 /* is logged for every thread */, "pool", 0};
  zqyra_utils_thrpool_s *pool = nullptr;
  EXPECT_EQ(ZQYRA_SDK_Utils_ThrPool_Create(&pool, &prm), -1);
  pthread_setattr_default_np(&usual);
  pthread_attr_destroy(&usual);
  EXPECT_EQ(made, 3);
  EXPECT_EQ(ZQYRA_SDK_Osa_ThrGetCount(), threads);
}

TEST_F(ThrPool, MonitorReportsALongJobUntilTheCallbackRefuses) {
  struct Reports {
    std::atomic<int> count{0}, lastWanted{3};
    uint32_t elapsedMs = 10;  // the shortest time-out
  };
  Reports reports;
  Gate gate;
  Pool pool(1, 1);
  ASSERT_EQ(pool.add(Gate::pass, &gate), 0);

  zqyra_osa_except_cb_s registration{};
  registration.timeoutMs = 5;
  registration.arg = &reports;
  registration.callback = [](void *arg, zqyra_osa_except_info_s *report) -> int {
    auto &seen = *static_cast<Reports *>(arg);
    EXPECT_EQ(report->pid, ZQYRA_SDK_Osa_GetPid());
    EXPECT_EQ(report->jobId, 1u);
    EXPECT_STREQ(report->jobName, "job");
    EXPECT_GT(report->elapsedMs, seen.elapsedMs);
    seen.elapsedMs = report->elapsedMs;
    Pool(1, 1).remove();  // no lock is held
    const int last = seen.lastWanted;
    return ++seen.count >= last;
  };
  for (const int wanted : {3, 4}) {
    reports.lastWanted = wanted;
    ASSERT_EQ(ZQYRA_SDK_Utils_ThrPool_RegExceptCb(&registration), 0);
    waitFor([&] { return reports.count >= wanted; });
    usleep(50000);
    EXPECT_EQ(reports.count, wanted);
  }
  EXPECT_EQ(log_.count(",id:1 job timeout threshold:10 consumeMs:"), 4) << log_.all();
  gate.open = true;
}

TEST_F(ThrPool, TablesShowWorkersAndQueues) {
  for (const bool byPriority : {false, true}) {
    Gate gate;
    std::atomic<int> done{0};
    Pool pool(1, 5, 0, byPriority);
    ASSERT_EQ(pool.add(Gate::pass, &gate), 0);
    for (int i = 0; i < 2; ++i) ASSERT_EQ(pool.add(count, &done), 0);
    waitFor([&] { return gate.inside == 1; });

    std::string workers = table(ZQYRA_SDK_Utils_ThrPoolDebug);
    EXPECT_TRUE(has(workers, "|     1|job ") && has(workers, " running|")) << workers;
    const std::string queues = byPriority ? table(ZQYRA_SDK_Osa_QuePriDebug) : table(ZQYRA_SDK_Osa_QueDebug);
    const std::string fiveWithTwoInRed = "|    5|\033[0;32;31m    2\033[m|";
    EXPECT_TRUE(has(queues, "|pool_fullQ" + std::string(70, ' ') + fiveWithTwoInRed + "         3|")) << queues;
    EXPECT_TRUE(has(queues, "|pool_emptyQ" + std::string(69, ' ') + fiveWithTwoInRed + "         5|")) << queues;

    gate.open = true;
    EXPECT_EQ(ZQYRA_SDK_Utils_ThrPool_Wait(pool.handle), 0);
    workers = table(ZQYRA_SDK_Utils_ThrPoolDebug);
    EXPECT_TRUE(has(workers, "|    -1| ") && has(workers, " waiting|") && has(workers, "|     3|\n")) << workers;
  }
}

}  // namespace
