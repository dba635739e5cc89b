#include "sdk/core/osa/osa_sem.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "sdk/core/core.h"
#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/osa/osa_time.h"
#include "tests/support/log_capture.h"
#include "tests/support/stoppable_thread.h"

namespace {

class OsaSem : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_EQ(ZQYRA_SDK_Osa_MutexInit(), 0);
    ASSERT_EQ(ZQYRA_SDK_Osa_SemInit(), 0);
  }
  void TearDown() override {
    EXPECT_EQ(ZQYRA_SDK_Osa_SemDeInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Osa_MutexDeInit(), 0);
  }

  static zqyra_osa_sem_obj_s *make(uint32_t maxCount, uint32_t initCount) {
    const zqyra_osa_sem_prm_s prm{1, maxCount, initCount, "sem"};
    zqyra_osa_sem_obj_s *sem = nullptr;
    EXPECT_EQ(ZQYRA_SDK_Osa_SemCreate(&sem, &prm), 0);
    return sem;
  }

  static uint32_t unitsLeft(zqyra_osa_sem_obj_s *sem) {
    uint32_t units = 0;
    while (ZQYRA_SDK_Osa_SemPend(sem, 0) == 0) ++units;
    return units;
  }

  LogCapture log_;
};

TEST_F(OsaSem, CountStaysBelowTheCeiling) {
  const struct {
    uint32_t maxCount, initCount, posts, units;
  } cases[] = {{0, 5, 0, 1}, {1, 0, 2, 1}, {3, 1, 1, 2}, {3, 3, 4, 3}};
  for (const auto &c : cases) {
    zqyra_osa_sem_obj_s *const sem = make(c.maxCount, c.initCount);
    for (uint32_t i = 0; i < c.posts; ++i) EXPECT_EQ(ZQYRA_SDK_Osa_SemPost(sem), 0);
    EXPECT_EQ(unitsLeft(sem), c.units) << c.maxCount << ' ' << c.initCount;
    EXPECT_EQ(ZQYRA_SDK_Osa_SemDelete(sem), 0);
  }
}

TEST_F(OsaSem, SetCountPassesTheCeiling) {
  zqyra_osa_sem_obj_s *const sem = make(2, 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_SemSetCount(sem, 4), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_SemPost(sem), 0);
  EXPECT_EQ(unitsLeft(sem), 4u);
  EXPECT_EQ(ZQYRA_SDK_Osa_SemDelete(sem), 0);
}

TEST_F(OsaSem, AWaitHasOneDeadlineHoweverOftenItIsWoken) {
  zqyra_osa_sem_obj_s *const sem = make(1, 0);
  std::atomic<bool> done{false};
  std::thread waker([&] {
    while (!done) {
      ZQYRA_SDK_Osa_SemSetCount(sem, 0);
      yra::sleepUnlessStopped(5);
    }
  });
  const uint64_t start = ZQYRA_SDK_Osa_GetMonotonicMs();
  EXPECT_EQ(ZQYRA_SDK_Osa_SemPend(sem, 60), -2);
  EXPECT_GE(ZQYRA_SDK_Osa_GetMonotonicMs() - start, 59u);
  done = true;
  waker.join();
  EXPECT_EQ(ZQYRA_SDK_Osa_SemDelete(sem), 0);
}

TEST_F(OsaSem, AsManyWaitersGoOnAsUnitsWereGiven) {
  zqyra_osa_sem_obj_s *const sem = make(1000000, 0);
  constexpr int kThreads = 4, kUnitsEach = 2000;
  std::vector<std::thread> threads;
  for (int i = 0; i < kThreads; ++i) {
    threads.emplace_back([&] {
      for (int k = 0; k < kUnitsEach; ++k) EXPECT_EQ(ZQYRA_SDK_Osa_SemPend(sem, 60000), 0);
    });
  }
  for (int i = 0; i < kThreads * kUnitsEach; ++i) ZQYRA_SDK_Osa_SemPost(sem);
  for (std::thread &thread : threads) thread.join();
  EXPECT_EQ(unitsLeft(sem), 0u);
  EXPECT_EQ(ZQYRA_SDK_Osa_SemDelete(sem), 0);
}

TEST_F(OsaSem, AStopRequestEndsTheWaitQuietly) {
  zqyra_osa_sem_obj_s *const sem = make(1, 0);
  int status = 0;
  log_.clear();
  StoppableThread waiter([&] { status = ZQYRA_SDK_Osa_SemPend(sem, yra::kForever); });
  yra::sleepUnlessStopped(10);
  EXPECT_FALSE(waiter.ended());
  waiter.stop();
  EXPECT_EQ(status, -1);
  EXPECT_EQ(log_.all(), "");
  ZQYRA_SDK_Osa_SemPost(sem);
  EXPECT_EQ(unitsLeft(sem), 1u);
  EXPECT_EQ(ZQYRA_SDK_Osa_SemDelete(sem), 0);
}

TEST_F(OsaSem, DebugPrintNamesNoTable) {
  zqyra_osa_sem_obj_s *const sems[] = {make(1, 0), make(1, 0)};
  zqyra_sdk_debug_prm_s request{};
  request.cmd = ZQYRA_SDK_DEBUG_PRINT;
  log_.clear();
  EXPECT_EQ(ZQYRA_SDK_Osa_SemDebug(nullptr, &request), 0);
  EXPECT_TRUE(log_.has("Total Sem cnt:2\n")) << log_.all();
  EXPECT_EQ(log_.count("(ZQYRA_SDK_Osa_SemDebugPrintObj|"), 2) << log_.all();
  log_.clear();
  EXPECT_EQ(ZQYRA_SDK_Osa_SemDebug(sems[0], &request), 0);
  EXPECT_EQ(log_.count("FIXME...\n"), 1) << log_.all();
  request.cmd = 9;
  EXPECT_EQ(ZQYRA_SDK_Osa_SemDebug(nullptr, &request), -1);
  EXPECT_TRUE(log_.has("Invalid cmd:0x9\n"));
  for (auto *sem : sems) EXPECT_EQ(ZQYRA_SDK_Osa_SemDelete(sem), 0);
}

}  // namespace
