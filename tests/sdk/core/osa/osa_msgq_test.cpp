#include "sdk/core/osa/osa_msgq.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "sdk/core/core.h"
#include "sdk/core/heap.h"
#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/osa/osa_que.h"
#include "tests/support/log_capture.h"
#include "tests/support/stoppable_thread.h"

namespace {

class OsaMsgQ : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_EQ(ZQYRA_SDK_Osa_MutexInit(), 0);
    ASSERT_EQ(ZQYRA_SDK_Osa_QueInit(), 0);
    ASSERT_EQ(ZQYRA_SDK_Osa_MsgQInit(), 0);
  }
  void TearDown() override {
    EXPECT_EQ(ZQYRA_SDK_Osa_MsgQDeInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Osa_QueDeInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Osa_MutexDeInit(), 0);
  }

  static zqyra_osa_msgq_obj_s *make(const char *name, uint32_t capacity) {
    zqyra_osa_msgq_prm_s prm{};
    snprintf(prm.name, sizeof prm.name, "%s", name);
    prm.capacity = capacity;
    zqyra_osa_msgq_obj_s *que = nullptr;
    EXPECT_EQ(ZQYRA_SDK_Osa_MsgQCreate(&que, &prm), 0);
    return que;
  }

  static int send(zqyra_osa_msgq_obj_s *que, uint32_t cmd, uint32_t priority = 0) {
    return ZQYRA_SDK_Osa_MsgQAllocMsgHndl(que, nullptr, cmd, nullptr, 0, nullptr, priority);
  }

  static std::vector<uint32_t> drain(zqyra_osa_msgq_obj_s *que) {
    std::vector<uint32_t> cmds;
    for (zqyra_osa_msg_s *msg = nullptr; ZQYRA_SDK_Osa_MsgQRecv(que, &msg, 0) == 0;) {
      cmds.push_back(ZQYRA_SDK_Osa_MsgGetCmd(msg));
      EXPECT_EQ(ZQYRA_SDK_Osa_MsgQFreeMsgHndl(msg), 0);
    }
    return cmds;
  }

  bool tableHas(zqyra_osa_msgq_obj_s *que, const char *text) {
    zqyra_sdk_debug_prm_s request{};
    request.cmd = ZQYRA_SDK_DEBUG_PRINT;
    log_.clear();
    EXPECT_EQ(ZQYRA_SDK_Osa_MsgQDebug(que, &request), 0);
    return log_.has(text);
  }

  LogCapture log_;
};

using Cmds = std::vector<uint32_t>;

TEST_F(OsaMsgQ, MessagesOvertakeByPriorityAndCommandsAreCut) {
  zqyra_osa_msgq_obj_s *const que = make("q", 4);
  EXPECT_EQ(send(que, 1), 0);
  EXPECT_EQ(send(que, 0x12345), 0);
  EXPECT_EQ(send(que, 3, 2), 0);
  zqyra_osa_msg_s *head = nullptr;
  EXPECT_EQ(ZQYRA_SDK_Osa_MsgQPeek(que, &head), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_MsgGetCmd(head), 3u);
  EXPECT_EQ(drain(que), (Cmds{3, 1, 0x2345}));
  EXPECT_EQ(ZQYRA_SDK_Osa_MsgQPeek(que, &head), -1);
  EXPECT_EQ(ZQYRA_SDK_Osa_MsgQDelete(que), 0);
}

TEST_F(OsaMsgQ, WithoutAFreeMessageNothingIsSentOrCounted) {
  zqyra_osa_msgq_obj_s *const que = make("q", 2);
  EXPECT_EQ(send(que, 1), 0);
  EXPECT_EQ(send(que, 2), 0);
  EXPECT_EQ(send(que, 3), -1);
  EXPECT_TRUE(tableHas(que, "|    2|\033[0;32;31m    2\033[m|         2|         2|\033[m         0( 0%)\033[m|"))
      << log_.all();
  EXPECT_EQ(drain(que), (Cmds{1, 2}));
  EXPECT_EQ(ZQYRA_SDK_Osa_MsgQDelete(que), 0);
}

TEST_F(OsaMsgQ, EveryFiveThousandthRefusalIsLogged) {
  zqyra_osa_msgq_obj_s *const full = make("full", 1), *const other = make("other", 1);
  EXPECT_EQ(send(full, 1), 0);
  EXPECT_EQ(send(other, 77), 0);
  zqyra_osa_msg_s *msg = nullptr;
  ASSERT_EQ(ZQYRA_SDK_Osa_MsgQRecv(other, &msg, 0), 0);
  log_.clear();
  for (int i = 0; i < 4999; ++i) ASSERT_EQ(ZQYRA_SDK_Osa_MsgQSend(full, msg, 0, 0), -1);
  EXPECT_EQ(log_.all(), "");
  for (int i = 0; i < 4999; ++i) ASSERT_EQ(ZQYRA_SDK_Osa_MsgQSend(full, msg, 0, 0), -1);
  EXPECT_EQ(log_.count("full full, send msg[77] failed!\n"), 1) << log_.all();
  EXPECT_EQ(ZQYRA_SDK_Osa_MsgQFreeMsgHndl(msg), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_MsgQDelete(full), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_MsgQDelete(other), 0);
}

TEST_F(OsaMsgQ, OnlyAnExpectedHeadIsTaken) {
  zqyra_osa_msgq_obj_s *const que = make("q", 4);
  const uint32_t expected[] = {5, 7};
  zqyra_osa_msg_s *msg = nullptr;
  EXPECT_EQ(ZQYRA_SDK_Osa_MsgQRecvExpected(que, &msg, expected, 2), -1);
  for (uint32_t cmd : {5, 3, 7}) EXPECT_EQ(send(que, cmd, 10 - cmd), 0);  // 3 stands first
  EXPECT_EQ(ZQYRA_SDK_Osa_MsgQRecvExpected(que, &msg, expected, 2), -1);
  EXPECT_EQ(send(que, 7, 9), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_MsgQRecvExpected(que, &msg, expected, 0), -1);
  EXPECT_EQ(ZQYRA_SDK_Osa_MsgQRecvExpected(que, &msg, expected, 2), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_MsgGetCmd(msg), 7u);
  EXPECT_EQ(ZQYRA_SDK_Osa_MsgQFreeMsgHndl(msg), 0);
  EXPECT_EQ(drain(que), (Cmds{3, 5, 7}));
  EXPECT_EQ(ZQYRA_SDK_Osa_MsgQDelete(que), 0);
}

TEST_F(OsaMsgQ, AThreadThatShallEndReceivesNothingMore) {
  zqyra_osa_msgq_obj_s *const que = make("q", 2);
  zqyra_osa_msg_s *msg = nullptr;
  int waiting = 0, again = 0;
  StoppableThread receiver([&] {
    waiting = ZQYRA_SDK_Osa_MsgQRecv(que, &msg, yra::kForever);
    send(que, 1);
    again = ZQYRA_SDK_Osa_MsgQRecv(que, &msg, yra::kForever);
  });
  receiver.stop();
  EXPECT_EQ(waiting, -1);
  EXPECT_EQ(again, -1);
  EXPECT_EQ(drain(que), Cmds{1});
  EXPECT_EQ(ZQYRA_SDK_Osa_MsgQDelete(que), 0);
}

TEST_F(OsaMsgQ, IsNotDeletedUnderAWaitingThread) {
  zqyra_osa_msgq_obj_s *const que = make("q", 1);
  std::thread receiver([&] {
    zqyra_osa_msg_s *msg = nullptr;
    EXPECT_EQ(ZQYRA_SDK_Osa_MsgQRecv(que, &msg, yra::kForever), 0);
    EXPECT_EQ(ZQYRA_SDK_Osa_MsgQFreeMsgHndl(msg), 0);
  });
  // One get, none done: the receiver sleeps.
  while (!tableHas(que, "|         1|         0|\033")) yra::sleepUnlessStopped(1);
  EXPECT_EQ(ZQYRA_SDK_Osa_MsgQDelete(que), -1);
  EXPECT_TRUE(log_.has("pthread_cond_destroy condRd failed:16 [EBUSY:16 EINVAL:22]\n")) << log_.all();
  EXPECT_EQ(send(que, 1), 0);
  receiver.join();
  EXPECT_EQ(ZQYRA_SDK_Osa_MsgQDelete(que), 0);
}

TEST_F(OsaMsgQ, ADeletedQueueReleasesItsMessagesAndOutlivesThoseThatAreOut) {
  zqyra_osa_msgq_obj_s *const que = make("q", 2);
  EXPECT_EQ(send(que, 1), 0);
  zqyra_osa_msg_s *held = nullptr;
  ASSERT_EQ(ZQYRA_SDK_Osa_MsgQRecv(que, &held, 0), 0);
  void *const payload = ZQYRA_SDK_MemAlloc(16);  // the address sanitiser looks for it
  EXPECT_EQ(ZQYRA_SDK_Osa_MsgQAllocMsgHndl(que, nullptr, 2, payload, ZQYRA_OSA_MSG_FREE_PRM, nullptr, 0), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_MsgQDelete(que), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_MsgQFreeMsgHndl(held), 0);
}

}  // namespace
