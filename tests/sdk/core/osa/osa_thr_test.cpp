/*
 * Drives the thread module through the life of its threads: creation with a mapped scheduling
 * policy, stop, join, detach, binding and the watchdog. The fixture starts mutexes, semaphores and
 * threads in that order and stops them in reverse; the stop must succeed, so each test has to
 * delete or join what it made. Many threads run sleepUntilStopped, which ends on the request that
 * ThrDelete sends. Tests wait for a thread's progress by polling with waitFor, and log lines show
 * which path the module took.
 */
#include "sdk/core/osa/osa_thr.h"

#include <gtest/gtest.h>
#include <linux/capability.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cinttypes>
#include <functional>
#include <memory>
#include <thread>

#include "sdk/core/core.h"
#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/osa/osa_sem.h"
#include "sdk/core/sync.h"
#include "tests/support/log_capture.h"

namespace {

// Inside this namespace it hides pause() of unistd.h, which would sleep until a signal comes.
void pause() {
  yra::sleepUnlessStopped(1);
}

void waitFor(const std::function<bool()> &condition) {
  while (!condition()) pause();
}

// What a thread of a given create record runs with.
struct Scheduling {
  // SCHED_OTHER is 0, so -1 shows that the thread never filled this in.
  int policy = -1;
  int priority = -1;
  uint32_t told = 0;  // what the record holds afterwards

  bool operator==(const Scheduling &o) const { return policy == o.policy && priority == o.priority && told == o.told; }
};

std::ostream &operator<<(std::ostream &out, const Scheduling &s) {
  return out << "policy " << s.policy << ", priority " << s.priority << ", told " << s.told;
}

class OsaThr : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_EQ(ZQYRA_SDK_Osa_MutexInit(), 0);
    ASSERT_EQ(ZQYRA_SDK_Osa_SemInit(), 0);
    ASSERT_EQ(ZQYRA_SDK_Osa_ThrInit(), 0);
  }
  void TearDown() override {
    EXPECT_EQ(ZQYRA_SDK_Osa_ThrDeInit(), 0) << log_.all();
    EXPECT_EQ(ZQYRA_SDK_Osa_SemDeInit(), 0) << log_.all();
    EXPECT_EQ(ZQYRA_SDK_Osa_MutexDeInit(), 0) << log_.all();
  }

  static zqyra_osa_thr_obj_s *make(zqyra_osa_thr_entry_fn entry, void *arg, const char *name = "worker") {
    zqyra_osa_thr_prm_s prm{};
    prm.entry = entry;
    prm.arg = arg;
    // Policy 1 becomes SCHED_OTHER, so these threads need no right to real-time scheduling.
    prm.policy = 1;
    snprintf(prm.name, sizeof prm.name, "%s", name);
    zqyra_osa_thr_obj_s *thr = nullptr;
    EXPECT_EQ(ZQYRA_SDK_Osa_ThrCreate(&thr, &prm), 0);
    return thr;
  }

  static Scheduling scheduled(uint32_t policy, uint32_t priority) {
    Scheduling result;
    zqyra_osa_thr_prm_s prm{};
    prm.policy = policy;
    prm.priority = priority;
    prm.arg = &result;
    prm.entry = [](void *arg) -> void * {
      sched_param param{};
      pthread_getschedparam(pthread_self(), &static_cast<Scheduling *>(arg)->policy, &param);
      static_cast<Scheduling *>(arg)->priority = param.sched_priority;
      return nullptr;
    };
    zqyra_osa_thr_obj_s *thr = nullptr;
    EXPECT_EQ(ZQYRA_SDK_Osa_ThrCreate(&thr, &prm), 0);
    // The thread writes into result on this stack, so it must have ended before result is read or
    // returned.
    EXPECT_EQ(ZQYRA_SDK_Osa_ThrJoin(thr), 0);
    // ThrCreate changes the record: a request of 200 reads 99 here, and 64 reads 0 where real-time
    // scheduling was refused.
    result.told = prm.priority;
    return result;
  }

  // Of the calling thread, and of those that it makes.
  static void dropRights() {
    __user_cap_header_struct header{_LINUX_CAPABILITY_VERSION_3, 0};
    // Version 3 carries 64-bit sets in two 32-bit halves, hence two elements; all zero gives up
    // every capability.
    __user_cap_data_struct none[2]{};
    ASSERT_EQ(syscall(SYS_capset, &header, none), 0);
  }

  LogCapture log_;
};

void *sleepUntilStopped(void *) {
  while (yra::sleepUnlessStopped(yra::kForever) == 0) {
  }
  return nullptr;
}

TEST_F(OsaThr, MapsPolicyAndPriority) {
  sched_param lowest{};
  lowest.sched_priority = sched_get_priority_min(SCHED_RR);
  bool allowed = false;
  std::thread([&] { allowed = pthread_setschedparam(pthread_self(), SCHED_RR, &lowest) == 0; }).join();
  if (!allowed) GTEST_SKIP() << "no right to real-time scheduling";

  // Policies 0, 2 and 7 end as SCHED_RR, 1 as SCHED_OTHER, 3 as SCHED_FIFO. Real-time priorities
  // are held within 1 to 99: 0 becomes 1, 200 becomes 99, and 0x80000000 also becomes 99, so it is
  // not taken for a negative number.
  const struct {
    uint32_t policy, priority;
    Scheduling expected;
  } cases[] = {{0, 0, {SCHED_RR, 1, 1}},     {0, 64, {SCHED_RR, 64, 64}},           {1, 50, {SCHED_OTHER, 0, 0}},
               {2, 200, {SCHED_RR, 99, 99}}, {3, 0x80000000, {SCHED_FIFO, 99, 99}}, {7, 5, {SCHED_RR, 5, 5}}};
  for (const auto &c : cases) EXPECT_EQ(scheduled(c.policy, c.priority), c.expected) << c.policy << ' ' << c.priority;
  EXPECT_EQ(log_.count("Set sched policy to :SCHED_RR"), 1);
}

TEST_F(OsaThr, RunsWithoutTheRightToRealTimeScheduling) {
  log_.clear();  // the monitor may have had to do without it too
  std::thread([&] {
    dropRights();
    EXPECT_EQ(scheduled(0, 64), (Scheduling{SCHED_OTHER, 0, 0}));
  }).join();
  EXPECT_EQ(log_.count("No permission to set the scheduling policy"), 1) << log_.all();
}

// As in the idle class, or where a filter of system calls refuses all of them.
TEST_F(OsaThr, RunsAsItsCreatorWhereNoSchedulingMayBeSet) {
  log_.clear();
  rlimit nice{};
  ASSERT_EQ(getrlimit(RLIMIT_NICE, &nice), 0);
  // Without rights, a thread may leave SCHED_IDLE only as far as RLIMIT_NICE lets it, so a soft
  // limit of 0 shuts that way. The hard limit stays, so that the old value can be put back.
  const rlimit none{0, nice.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_NICE, &none), 0);
  std::thread([&] {
    const sched_param param{};
    ASSERT_EQ(pthread_setschedparam(pthread_self(), SCHED_IDLE, &param), 0);
    dropRights();
    EXPECT_EQ(scheduled(0, 64), (Scheduling{SCHED_IDLE, 0, 0}));
    EXPECT_EQ(scheduled(1, 0), (Scheduling{SCHED_IDLE, 0, 0}));
  }).join();
  // The limit belongs to the whole process. A failed ASSERT in the lambda leaves only the lambda,
  // so this line still runs.
  EXPECT_EQ(setrlimit(RLIMIT_NICE, &nice), 0);
  EXPECT_EQ(log_.count("ASSERT"), 0) << log_.all();
}

// A stop that comes before, in or after the wait ends the thread all the same.
TEST_F(OsaThr, StopIsNeverMissed) {
  for (int i = 0; i < 300; ++i) {
    zqyra_osa_thr_obj_s *const thr = make(sleepUntilStopped, nullptr);
    // The delay grows from 0 to 29900 turns, which moves the stop across the thread's start and
    // its wait. The empty asm keeps the compiler from dropping the loop.
    for (int spin = 0; spin < i * 100; ++spin) asm volatile("");
    ASSERT_EQ(ZQYRA_SDK_Osa_ThrDelete(thr, 1), 0);
  }
  EXPECT_EQ(log_.count("cancel thread"), 300);
}

TEST_F(OsaThr, StopWaitsForTheJobInHand) {
  std::atomic<int> step{0};
  zqyra_osa_thr_obj_s *const thr = make(
      [](void *arg) -> void * {
        auto &at = *static_cast<std::atomic<int> *>(arg);
        at = 1;
        usleep(50000);
        at = 2;
        return sleepUntilStopped(nullptr);
      },
      &step);
  // Makes sure that the job has begun, so that the stop cannot end the thread before it.
  waitFor([&] { return step == 1; });
  EXPECT_EQ(ZQYRA_SDK_Osa_ThrDelete(thr, 1), 0);
  EXPECT_EQ(step, 2);
}

TEST_F(OsaThr, DeleteJoinsAThreadThatLeftByItself) {
  // The entry finds its own handle where the creator wanted it.
  zqyra_osa_thr_prm_s prm{};
  zqyra_osa_thr_obj_s *thr = nullptr;
  prm.arg = &thr;
  prm.entry = [](void *arg) -> void * {
    auto *const self = *static_cast<zqyra_osa_thr_obj_s **>(arg);
    EXPECT_EQ(ZQYRA_SDK_Osa_ThrDelete(self, 1), -1);  // it would wait for itself
    ZQYRA_SDK_Osa_ThrExit(self, reinterpret_cast<void *>(42));
    return nullptr;
  };
  ASSERT_EQ(ZQYRA_SDK_Osa_ThrCreate(&thr, &prm), 0);
  // Waiting for the exit first leaves the delete below nothing to cancel, which the missing cancel
  // message confirms.
  waitFor([&] { return ZQYRA_SDK_Osa_ThrIsExited(thr) == 1; });
  EXPECT_EQ(ZQYRA_SDK_Osa_ThrDelete(thr, 1), 0);
  EXPECT_TRUE(log_.has("ok returnVal:42")) << log_.all();
  EXPECT_FALSE(log_.has("cancel thread"));

  zqyra_osa_thr_obj_s *const detached = make(sleepUntilStopped, nullptr);
  EXPECT_EQ(ZQYRA_SDK_Osa_ThrDetach(detached), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_ThrDelete(detached, 1), 0);
}

TEST_F(OsaThr, BindingAnEndedThreadDoesNotBindTheCaller) {
  cpu_set_t before, after;
  ASSERT_EQ(sched_getaffinity(0, sizeof before, &before), 0);
  zqyra_osa_thr_obj_s *const thr = make([](void *) -> void * { return nullptr; }, nullptr);
  const auto cpu = static_cast<uint32_t>(sched_getcpu());
  // Binding succeeds until the thread has ended; at most 5000 tries with pauses of 1 ms bound the
  // wait.
  for (int i = 0; i < 5000 && ZQYRA_SDK_Osa_ThrBind(thr, cpu) == 0; ++i) pause();
  EXPECT_EQ(ZQYRA_SDK_Osa_ThrSetPriority(thr, 1), ESRCH);
  EXPECT_EQ(ZQYRA_SDK_Osa_ThrJoin(thr), 0);
  ASSERT_EQ(sched_getaffinity(0, sizeof after, &after), 0);
  // The kernel takes thread id 0 for the caller. A bind through a cleared id of the ended thread
  // would therefore show up here as a narrower set.
  EXPECT_TRUE(CPU_EQUAL(&before, &after));
}

// Shared between the test and the callback, which run on different threads. thr is set before the
// callback is registered and needs no atomic.
struct Watched {
  zqyra_osa_thr_obj_s *thr = nullptr;
  std::atomic<int> reports{0};
  std::atomic<bool> inside{false};
  std::atomic<uint32_t> elapsedMs{0};
};

TEST_F(OsaThr, WatchdogReportsUntilTheThreadIsIdle) {
  Watched watched;
  watched.thr = make(sleepUntilStopped, nullptr, "slow");
  zqyra_osa_thr_monitor_s monitor{};
  monitor.arg = &watched;
  monitor.intervalMs = 5;
  monitor.timeoutMs = 30;
  EXPECT_EQ(ZQYRA_SDK_Osa_ThrRegMonitor(watched.thr, &monitor), 0);  // without a callback: nothing
  monitor.callback = [](void *arg, zqyra_osa_thr_timeout_s *report) {
    auto &w = *static_cast<Watched *>(arg);
    EXPECT_STREQ(report->name, "slow");
    EXPECT_GT(report->elapsedMs, 30u);
    EXPECT_GE(report->elapsedMs, w.elapsedMs);
    w.elapsedMs = report->elapsedMs;
    ++w.reports;
    return 1;
  };
  EXPECT_EQ(ZQYRA_SDK_Osa_ThrRegMonitor(watched.thr, &monitor), 0);
  // Longer than the timeout of 30 ms, yet no report may come before ThrMonitorStart.
  usleep(40000);
  EXPECT_EQ(watched.reports, 0);

  EXPECT_EQ(ZQYRA_SDK_Osa_ThrMonitorStart(watched.thr), 0);
  waitFor([&] { return watched.reports >= 3; });
  EXPECT_EQ(ZQYRA_SDK_Osa_ThrMonitorStop(watched.thr), 0);
  const int reports = watched.reports;
  usleep(60000);
  EXPECT_LE(watched.reports, reports + 1);  // one may have been on its way
  EXPECT_EQ(ZQYRA_SDK_Osa_ThrDelete(watched.thr, 1), 0);
}

// The callback may use the module, and its argument is the owner's again once the thread is deleted.
TEST_F(OsaThr, DeleteWaitsForTheWatchdog) {
  // Owned on the heap so that reset() really ends its life; a callback still running then would
  // touch freed memory.
  auto watched = std::make_unique<Watched>();
  watched->thr = make(sleepUntilStopped, nullptr);
  zqyra_osa_thr_monitor_s monitor{};
  monitor.arg = watched.get();
  monitor.callback = [](void *arg, zqyra_osa_thr_timeout_s *) {
    auto &w = *static_cast<Watched *>(arg);
    w.inside = true;
    zqyra_sdk_debug_prm_s request{};
    request.cmd = ZQYRA_SDK_DEBUG_PRINT;
    // A module that kept its lock during the callback would block here.
    EXPECT_EQ(ZQYRA_SDK_Osa_ThrDebug(nullptr, &request), 0);
    // Refused, because the delete would wait for the very callback that makes the call.
    EXPECT_EQ(ZQYRA_SDK_Osa_ThrDelete(w.thr, 1), -1);
    usleep(30000);
    w.inside = false;
    return 0;
  };
  EXPECT_EQ(ZQYRA_SDK_Osa_ThrMonitorStart(watched->thr), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_ThrRegMonitor(watched->thr, &monitor), 0);
  waitFor([&] { return watched->inside.load(); });
  EXPECT_EQ(ZQYRA_SDK_Osa_ThrDelete(watched->thr, 1), 0);
  EXPECT_FALSE(watched->inside);
  watched.reset();
}

TEST_F(OsaThr, StopWithAThreadLeftNamesItAndCanBeRepeated) {
  zqyra_osa_thr_obj_s *const thr = make(sleepUntilStopped, nullptr, "left over");
  EXPECT_EQ(ZQYRA_SDK_Osa_ThrDeInit(), -1);
  EXPECT_EQ(log_.count(" obj name:"), 1) << log_.all();
  EXPECT_TRUE(log_.has("(ZQYRA_SDK_Osa_ThrPrintObjName|") && log_.has(" obj name:left over\n")) << log_.all();

  // A refused stop must not spoil the handle: after a new start the old thread is watched and
  // deleted as usual, which TearDown needs in order to succeed.
  ASSERT_EQ(ZQYRA_SDK_Osa_ThrInit(), 0);
  std::atomic<bool> reported{false};
  zqyra_osa_thr_monitor_s monitor{};
  monitor.arg = &reported;
  monitor.callback = [](void *arg, zqyra_osa_thr_timeout_s *) {
    *static_cast<std::atomic<bool> *>(arg) = true;
    return 0;
  };
  EXPECT_EQ(ZQYRA_SDK_Osa_ThrRegMonitor(thr, &monitor), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_ThrMonitorStart(thr), 0);
  waitFor([&] { return reported.load(); });
  EXPECT_EQ(ZQYRA_SDK_Osa_ThrDelete(thr, 1), 0);
}

TEST_F(OsaThr, IsConfiguredByItsThreadId) {
  std::atomic<uint32_t> tid{0};
  zqyra_osa_thr_prm_s prm{};
  struct Start {
    zqyra_osa_thr_obj_s *thr;
    std::atomic<uint32_t> *tid;
  } start{nullptr, &tid};
  prm.arg = &start;
  prm.policy = 1;
  snprintf(prm.name, sizeof prm.name, "configured");
  prm.entry = [](void *arg) -> void * {
    const auto &s = *static_cast<Start *>(arg);
    // Done before the id is published, so that once tid is not 0 the test knows this call is over.
    EXPECT_EQ(ZQYRA_SDK_Osa_ThrGetAttributes(s.thr, ZQYRA_SDK_Osa_GetTid()), 0);
    *s.tid = ZQYRA_SDK_Osa_GetTid();
    return sleepUntilStopped(nullptr);
  };
  ASSERT_EQ(ZQYRA_SDK_Osa_ThrCreate(&start.thr, &prm), 0);
  waitFor([&] { return tid != 0; });

  cpu_set_t allowed;
  ASSERT_EQ(sched_getaffinity(0, sizeof allowed, &allowed), 0);
  uint32_t cpu = 0;
  while (!CPU_ISSET(cpu, &allowed)) ++cpu;
  uint32_t words[] = {1, cpu};
  uint32_t id = tid;
  zqyra_sdk_debug_prm_s request{};
  request.cmd = ZQYRA_SDK_DEBUG_THR_CFG;
  request.object = &id;
  request.args = words;
  EXPECT_EQ(ZQYRA_SDK_Osa_ThrDebug(nullptr, &request), 0);

  request.cmd = ZQYRA_SDK_DEBUG_PRINT;
  request.object = nullptr;
  EXPECT_EQ(ZQYRA_SDK_Osa_ThrDebug(start.thr, &request), 0);
  char row[256];
  // For CPU 3 the mask column reads 0x8 and seven blanks; a CPU from 32 on shows as 0.
  snprintf(row, sizeof row, "|%8u|   0|SCHED_OTHER|         0|0x%-8x|", id, cpu < 32 ? 1u << cpu : 0u);
  EXPECT_TRUE(log_.has(row)) << row << '\n' << log_.all();

  id = 0;
  request.cmd = ZQYRA_SDK_DEBUG_THR_CFG;
  request.object = &id;
  // An unknown id is only logged; the call still returns 0.
  EXPECT_EQ(ZQYRA_SDK_Osa_ThrDebug(nullptr, &request), 0);
  EXPECT_TRUE(log_.has("tid:0 not found"));
  EXPECT_EQ(ZQYRA_SDK_Osa_ThrDelete(start.thr, 1), 0);
}

}  // namespace
