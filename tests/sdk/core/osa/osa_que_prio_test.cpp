#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "sdk/core/core.h"
#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/osa/osa_que.h"
#include "tests/support/log_capture.h"
#include "tests/support/stoppable_thread.h"

namespace {

class OsaQuePrio : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_EQ(ZQYRA_SDK_Osa_MutexInit(), 0);
    ASSERT_EQ(ZQYRA_SDK_Osa_QueInit(), 0);
    ASSERT_EQ(ZQYRA_SDK_Osa_QuePriInit(), 0);
  }
  void TearDown() override {
    EXPECT_EQ(ZQYRA_SDK_Osa_QuePriDeInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Osa_QueDeInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Osa_MutexDeInit(), 0);
  }

  static zqyra_osa_que_prio_s *make(uint32_t maxLen, uint32_t prioMode) {
    const zqyra_osa_que_prio_prm_s prm{maxLen, "jobs", 1, prioMode};
    zqyra_osa_que_prio_s *que = nullptr;
    EXPECT_EQ(ZQYRA_SDK_Osa_QueCreateWithPrio(&que, &prm), 0);
    return que;
  }

  static std::string drain(zqyra_osa_que_prio_s *que, size_t count) {
    std::string values;
    for (uint64_t value = 0; values.size() < count; values += static_cast<char>(value)) {
      EXPECT_EQ(ZQYRA_SDK_Osa_QueGetWithPrio(que, &value, 0), 0);
    }
    return values;
  }

  LogCapture log_;
};

TEST_F(OsaQuePrio, HighestPriorityLeavesFirstAndEqualOnesInTheHeapsOrder) {
  const struct {
    uint32_t prioMode;
    std::vector<uint32_t> priorities;  // of A, B, C...
    const char *order;
  } cases[] = {
      {1, {1, 5, 3, 7}, "DBCA"},     {1, {0, 0, 0}, "ACB"},
      {1, {0, 0, 0, 0, 0}, "AEDCB"}, {1, {2, 0, 0xFFFFFFFF, 2, 1, 9}, "CFADEB"},
      {0, {1, 5, 3, 7}, "ABCD"},
  };
  for (const auto &c : cases) {
    zqyra_osa_que_prio_s *const que = make(6, c.prioMode);
    for (size_t i = 0; i < c.priorities.size(); ++i) {
      EXPECT_EQ(ZQYRA_SDK_Osa_QuePutWithPrio(que, 'A' + i, 0, c.priorities[i]), 0);
    }
    EXPECT_EQ(drain(que, c.priorities.size()), c.order);
    EXPECT_EQ(ZQYRA_SDK_Osa_QueDeleteWithPrio(que), 0);
  }
}

// Takes a value when it hears that the queue is full, as an application's log writer might.
zqyra_osa_que_prio_s *fullQueue = nullptr;
int makeRoom(uint32_t, uint32_t, const char *format, va_list) {
  uint64_t value = 0;
  if (strstr(format, "msgq is full!!!")) ZQYRA_SDK_Osa_QueGetWithPrio(fullQueue, &value, 0);
  return 0;
}

TEST_F(OsaQuePrio, AFullQueueIsReportedWithoutItsLock) {
  fullQueue = make(1, 1);
  const zqyra_utils_log_write_fn writer = makeRoom;
  ZQYRA_SDK_Utils_LogRegister(&writer);
  EXPECT_EQ(ZQYRA_SDK_Osa_QuePutWithPrio(fullQueue, 'A', 0, 1), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_QuePutWithPrio(fullQueue, 'B', 0, 1), 0);
  EXPECT_EQ(drain(fullQueue, 1), "B");
  EXPECT_EQ(ZQYRA_SDK_Osa_QueDeleteWithPrio(fullQueue), 0);
}

TEST_F(OsaQuePrio, AStopRequestEndsWaitsForValuesAndForRoom) {
  zqyra_osa_que_prio_s *const empty = make(1, 1), *const full = make(1, 1);
  EXPECT_EQ(ZQYRA_SDK_Osa_QuePutWithPrio(full, 'A', 0, 0), 0);
  uint64_t value = 0;
  int gotten = 0, putted = 0;
  StoppableThread getter([&] { gotten = ZQYRA_SDK_Osa_QueGetWithPrio(empty, &value, 0); });
  StoppableThread putter([&] { putted = ZQYRA_SDK_Osa_QuePutWithPrio(full, 'B', 0, 9); });
  getter.stop();
  putter.stop();
  EXPECT_EQ(gotten, -1);
  EXPECT_EQ(putted, -1);
  EXPECT_EQ(drain(full, 1), "A");
  EXPECT_EQ(ZQYRA_SDK_Osa_QueDeleteWithPrio(empty), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_QueDeleteWithPrio(full), 0);
}

TEST_F(OsaQuePrio, ResetLetsPuttersIn) {
  zqyra_osa_que_prio_s *const que = make(1, 1);
  EXPECT_EQ(ZQYRA_SDK_Osa_QuePutWithPrio(que, 'A', 0, 5), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_QuePriIsFull(que->byPriority), 1);
  std::thread putter([&] { EXPECT_EQ(ZQYRA_SDK_Osa_QuePutWithPrio(que, 'B', 0, 1), 0); });
  while (!log_.has("msgq is full!!!, jobs wait until ok!")) yra::sleepUnlessStopped(1);
  EXPECT_EQ(ZQYRA_SDK_Osa_QuePriReset(que->byPriority), 0);
  putter.join();
  EXPECT_EQ(ZQYRA_SDK_Osa_QuePriGetCount(que->byPriority), 1u);
  EXPECT_EQ(drain(que, 1), "B");
  EXPECT_EQ(ZQYRA_SDK_Osa_QueDeleteWithPrio(que), 0);
}

}  // namespace
