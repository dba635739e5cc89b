/*
 * Checks mailboxes through which threads send commands and, if they ask for it, wait for the
 * receiver's status. A message is lent from the receiving mailbox's fixed stock, lies in its queue
 * until taken, and goes back when it is acknowledged or freed; the answer reaches the sender
 * through the ack queue of its own mailbox. Tests with several threads poll counters and debug
 * rows to learn how far the others have come before they take the next step.
 */
#include "sdk/core/osa/osa_mbx.h"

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

// kWait makes a send block until the receiver answers and return that status; kFree has the
// payload released to the library's heap afterwards.
constexpr uint32_t kWait = ZQYRA_OSA_MSG_WAIT_ACK, kFree = ZQYRA_OSA_MSG_FREE_PRM;

class OsaMbx : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_EQ(ZQYRA_SDK_Osa_MutexInit(), 0);
    ASSERT_EQ(ZQYRA_SDK_Osa_QueInit(), 0);
    ASSERT_EQ(ZQYRA_SDK_Osa_MsgQInit(), 0);
    ASSERT_EQ(ZQYRA_SDK_Osa_MbxInit(), 0);
    from_ = make("sender");
    to_ = make("receiver");
  }
  void TearDown() override {
    EXPECT_EQ(ZQYRA_SDK_Osa_MbxDelete(from_), 0);
    // A test that deletes the receiver itself sets to_ to null. Messages still lying in a mailbox
    // do not make its delete fail.
    if (to_) {
      EXPECT_EQ(ZQYRA_SDK_Osa_MbxDelete(to_), 0);
    }
    EXPECT_EQ(ZQYRA_SDK_Osa_MbxDeInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Osa_MsgQDeInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Osa_QueDeInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Osa_MutexDeInit(), 0);
  }

  static zqyra_osa_mbx_obj_s *make(const char *name, uint32_t capacity = 4) {
    zqyra_osa_mbx_prm_s prm{{}, capacity, 1};
    snprintf(prm.name, sizeof prm.name, "%s", name);
    zqyra_osa_mbx_obj_s *mbx = nullptr;
    EXPECT_EQ(ZQYRA_SDK_Osa_MbxCreate(&mbx, &prm), 0);
    return mbx;
  }

  int send(uint32_t cmd, uint32_t flags = 0, void *prm = nullptr) {
    return ZQYRA_SDK_Osa_MbxSendMsg(to_, from_, cmd, prm, flags);
  }

  static zqyra_osa_msg_s *receive(zqyra_osa_mbx_obj_s *mbx) {
    zqyra_osa_msg_s *msg = nullptr;
    EXPECT_EQ(ZQYRA_SDK_Osa_MbxRecvMsg(mbx, &msg), 0);
    return msg;
  }
  // Receives one message and answers it.
  static uint32_t serve(zqyra_osa_mbx_obj_s *mbx, int32_t status) {
    zqyra_osa_msg_s *const msg = receive(mbx);
    // Read before the answer, which gives the message back and ends the right to look into it.
    const uint32_t cmd = ZQYRA_SDK_Osa_MsgGetCmd(msg);
    EXPECT_EQ(ZQYRA_SDK_Osa_MbxAckOrFreeMsg(msg, status), 0);
    return cmd;
  }
  static void awaitCount(zqyra_osa_mbx_obj_s *mbx, uint32_t count) {
    while (ZQYRA_SDK_Osa_MbxGetRecvCount(mbx) != count) yra::sleepUnlessStopped(1);
  }
  // Until so many have asked a mailbox for one of its 4 messages; those who got none wait until one comes back.
  void awaitAsked(int asked) {
    zqyra_sdk_debug_prm_s request{};
    request.cmd = ZQYRA_SDK_DEBUG_PRINT;
    char row[80];
    // Describes a stock with none of its 4 messages left: 4 have been handed out, so requests
    // beyond 4 are still waiting.
    snprintf(row, sizeof row, "|         4|         4|\033[m         0( 0%%)\033[m|%10d|         4|", asked);
    while (!log_.has(row)) {
      yra::sleepUnlessStopped(1);
      ZQYRA_SDK_Osa_QueDebug(nullptr, &request);
    }
  }

  LogCapture log_;
  zqyra_osa_mbx_obj_s *from_ = nullptr, *to_ = nullptr;
};

// Command 3 is sent last but taken first, because its sender waits. Commands 1 and 2 have no
// waiting sender, so the 7 given for them goes to nobody and the messages are just released.
TEST_F(OsaMbx, AWaitedCommandOvertakesAndReturnsTheReceiversStatus) {
  EXPECT_EQ(send(1), 0);
  EXPECT_EQ(send(2), 0);
  void *const payload = ZQYRA_SDK_MemAlloc(16);
  std::thread sender([&] { EXPECT_EQ(send(3, kWait | kFree, payload), 7); });
  awaitCount(to_, 3);
  EXPECT_EQ(serve(to_, 7), 3u);
  sender.join();
  EXPECT_EQ(serve(to_, 7), 1u);
  EXPECT_EQ(serve(to_, 7), 2u);
  EXPECT_TRUE(log_.has("ERROR  (ZQYRA_SDK_Osa_MbxSendMsg|")) << log_.all();
  EXPECT_TRUE(log_.has("cmd 3, result 7\n")) << log_.all();
  EXPECT_TRUE(log_.has("Send From sender To receiver\n")) << log_.all();
}

// Without kWait a full mailbox answers -1 at once. The refusal of command 4 leaves no log line,
// that of command 5 does.
TEST_F(OsaMbx, AFullMailboxRefusesNewDataQuietly) {
  for (uint32_t i = 0; i < 4; ++i) EXPECT_EQ(send(4), 0);
  log_.clear();
  EXPECT_EQ(send(4), -1);
  EXPECT_EQ(log_.all(), "");
  EXPECT_EQ(send(5), -1);
  EXPECT_TRUE(log_.has("cmd 5, result -1\n")) << log_.all();
}

TEST_F(OsaMbx, RefusesCallsThatCannotEndWell) {
  zqyra_osa_mbx_obj_s *two[] = {to_, to_, nullptr};
  std::vector<zqyra_osa_mbx_obj_s *> ten(10, to_);
  ten.push_back(nullptr);
  log_.clear();
  EXPECT_EQ(ZQYRA_SDK_Osa_MbxSendMsg(nullptr, from_, 1, nullptr, 0), -1);
  EXPECT_EQ(ZQYRA_SDK_Osa_MbxSendMsg(to_, nullptr, 1, nullptr, kWait), -1);
  EXPECT_EQ(ZQYRA_SDK_Osa_MbxBroadcastMsg(nullptr, from_, 1, nullptr, 0), -1);
  EXPECT_EQ(ZQYRA_SDK_Osa_MbxBroadcastMsg(two, nullptr, 1, nullptr, kWait), -1);
  // A broadcast with kFree but without kWait is refused: the payload could be released while
  // receivers still use it.
  EXPECT_EQ(ZQYRA_SDK_Osa_MbxBroadcastMsg(two, from_, 1, &two, kFree), -1);
  EXPECT_EQ(ZQYRA_SDK_Osa_MbxBroadcastMsg(ten.data(), from_, 1, nullptr, 0), -1);
  EXPECT_EQ(log_.count("[zqyra_utils] ASSERT (ZQYRA_SDK_Osa_Mbx"), 6) << log_.all();
  EXPECT_EQ(ZQYRA_SDK_Osa_MbxGetRecvCount(to_), 0u);
}

TEST_F(OsaMbx, ABroadcastReturnsTheFirstFailureAndFreesThePayloadOnce) {
  zqyra_osa_mbx_obj_s *list[] = {to_, make("b"), make("c"), nullptr};
  void *const payload = ZQYRA_SDK_MemAlloc(16);
  std::thread sender([&] { EXPECT_EQ(ZQYRA_SDK_Osa_MbxBroadcastMsg(list, from_, 6, payload, kWait | kFree), 5); });
  const int32_t answers[] = {0, 5, 9};
  for (int i = 0; i < 3; ++i) {
    // The next mailbox is served once the sender has taken this acknowledgement, so the answers
    // arrive in list order: 0, 5, 9, of which 5 is the first that is not 0.
    EXPECT_EQ(serve(list[i], answers[i]), 6u);
    while (ZQYRA_SDK_Osa_MbxGetAckCount(from_) > 0) yra::sleepUnlessStopped(1);
  }
  sender.join();
  for (int i = 1; i < 3; ++i) EXPECT_EQ(ZQYRA_SDK_Osa_MbxDelete(list[i]), 0);
}

TEST_F(OsaMbx, ABroadcastReachesTheOthersWhenOneMailboxIsFull) {
  zqyra_osa_mbx_obj_s *list[] = {make("full", 1), to_, nullptr};
  EXPECT_EQ(ZQYRA_SDK_Osa_MbxSendMsg(list[0], nullptr, 1, nullptr, 0), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_MbxBroadcastMsg(list, nullptr, 2, nullptr, 0), -1);
  EXPECT_EQ(serve(to_, 0), 2u);
  EXPECT_EQ(ZQYRA_SDK_Osa_MbxDelete(list[0]), 0);
}

// With an empty list kFree has no effect; otherwise a stack address would be handed to the heap.
TEST_F(OsaMbx, ABroadcastToNobodyLeavesThePayloadAlone) {
  zqyra_osa_mbx_obj_s *nobody[] = {nullptr};
  int notOfTheHeap = 0;
  EXPECT_EQ(ZQYRA_SDK_Osa_MbxBroadcastMsg(nobody, from_, 1, &notOfTheHeap, kWait | kFree), 0);
}

TEST_F(OsaMbx, AMessageIsReleasedOnlyOnce) {
  EXPECT_EQ(send(1), 0);
  EXPECT_EQ(send(2), 0);
  zqyra_osa_msg_s *const msg = receive(to_);
  EXPECT_EQ(ZQYRA_SDK_Osa_MbxFreeMsg(msg), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_MbxFreeMsg(msg), -1);
}

TEST_F(OsaMbx, WaitingForACommandReleasesTheOthers) {
  for (uint32_t cmd : {1, 3, 3}) EXPECT_EQ(send(cmd), 0);
  zqyra_osa_msg_s *msg = nullptr;
  EXPECT_EQ(ZQYRA_SDK_Osa_MbxWaitCmd(to_, &msg, 3), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_MsgGetCmd(msg), 3u);
  EXPECT_EQ(ZQYRA_SDK_Osa_MbxAckOrFreeMsg(msg, 0), 0);
  // With no place to put the message, the call releases the second 3 itself. Four sends then fit,
  // so the whole stock of 4 is back.
  EXPECT_EQ(ZQYRA_SDK_Osa_MbxWaitCmd(to_, nullptr, 3), 0);
  for (uint32_t i = 0; i < 4; ++i) EXPECT_EQ(send(4), 0) << "a message was not given back";
}

TEST_F(OsaMbx, FlushAnswersWhoeverWaits) {
  std::thread sender([&] { EXPECT_EQ(send(1, kWait), 0); });
  awaitCount(to_, 1);
  EXPECT_EQ(ZQYRA_SDK_Osa_MbxFlush(to_), 0);
  sender.join();
}

// The receiver still works with the payload, which stands on the sender's stack.
TEST_F(OsaMbx, AStopRequestDoesNotEndTheWaitForAnAcknowledgement) {
  int status = 0;
  StoppableThread sender([&] {
    int payload = 41;
    send(1, kWait, &payload);
    status = payload;
  });
  zqyra_osa_msg_s *const msg = receive(to_);
  for (int i = 0; i < 20; ++i) {
    sender.requestStop();
    yra::sleepUnlessStopped(1);
  }
  EXPECT_FALSE(sender.ended());
  // Changes the sender's stack while send is still waiting. Had the stop request ended the wait,
  // the payload could be gone by now; the 42 shows that send returned after the change.
  ++*static_cast<int *>(ZQYRA_SDK_Osa_MsgGetPrm(msg));
  EXPECT_EQ(ZQYRA_SDK_Osa_MbxAckOrFreeMsg(msg, 0), 0);
  sender.join();
  EXPECT_EQ(status, 42);
}

TEST_F(OsaMbx, ADeletedMailboxAnswersAllWhoWaitAtIt) {
  zqyra_osa_mbx_obj_s *const to = std::exchange(to_, nullptr);
  std::vector<zqyra_osa_mbx_obj_s *> own;
  std::vector<std::thread> senders;
  for (int i = 0; i < 7; ++i) {
    own.push_back(make("own"));
    // Capturing by value gives the thread its own copy of the vector, which the loop goes on
    // extending.
    senders.emplace_back([=] { EXPECT_EQ(ZQYRA_SDK_Osa_MbxSendMsg(to, own[i], 1, nullptr, kWait), -1); });
  }
  // 7 have asked and 4 messages lie in the mailbox, so 3 threads wait for room and 4 for an
  // answer. The delete must end both kinds of wait with -1.
  awaitAsked(7);
  awaitCount(to, 4);
  EXPECT_EQ(ZQYRA_SDK_Osa_MbxDelete(to), 0);
  for (std::thread &sender : senders) sender.join();
  for (zqyra_osa_mbx_obj_s *mbx : own) EXPECT_EQ(ZQYRA_SDK_Osa_MbxDelete(mbx), 0);
}

// One of them waits for room at the receiver, the other for its turn.
TEST_F(OsaMbx, AMailboxFromWhichThreadsSendIsNotDeleted) {
  // These 4 messages use up the receiver's stock. One thread then makes request 5 and waits for
  // room; the other does not show in that row, hence the pause. The six serves answer 4 + 2
  // messages.
  for (int i = 0; i < 4; ++i) EXPECT_EQ(send(4), 0);
  std::vector<std::thread> senders;
  for (int i = 0; i < 2; ++i) senders.emplace_back([&] { EXPECT_EQ(send(1, kWait), 7); });
  awaitAsked(5);
  yra::sleepUnlessStopped(50);
  EXPECT_EQ(ZQYRA_SDK_Osa_MbxDelete(from_), -1);
  for (int i = 0; i < 6; ++i) serve(to_, 7);
  for (std::thread &sender : senders) sender.join();
}

// The broadcast is held up at the full receiver while the next one is deleted. It still delivers
// to the first, then returns -1 because the second is gone.
TEST_F(OsaMbx, AReceiverMayGoBeforeABroadcastGetsToIt) {
  for (int i = 0; i < 4; ++i) EXPECT_EQ(send(4), 0);
  zqyra_osa_mbx_obj_s *list[] = {to_, make("next"), nullptr};
  std::thread sender([&] { EXPECT_EQ(ZQYRA_SDK_Osa_MbxBroadcastMsg(list, from_, 1, nullptr, kWait), -1); });
  awaitAsked(5);
  EXPECT_EQ(ZQYRA_SDK_Osa_MbxDelete(list[1]), 0);
  for (int i = 0; i < 5; ++i) serve(to_, 0);
  sender.join();
}

TEST_F(OsaMbx, TwoThreadsThatSendFromOneMailboxGetTheirOwnAnswers) {
  zqyra_osa_mbx_obj_s *const other = make("other");
  std::vector<std::thread> threads;
  for (zqyra_osa_mbx_obj_s *to : {to_, other}) {
    // 0 for one receiver and 1 for the other, so an acknowledgement that reaches the wrong sender
    // shows as a wrong status.
    const int32_t answer = to == other;
    threads.emplace_back([=] {
      for (int i = 0; i < 500; ++i) EXPECT_EQ(ZQYRA_SDK_Osa_MbxSendMsg(to, from_, 4, nullptr, kWait), answer);
    });
    threads.emplace_back([=] {
      for (int i = 0; i < 500; ++i) serve(to, answer);
    });
  }
  for (std::thread &thread : threads) thread.join();
  EXPECT_EQ(ZQYRA_SDK_Osa_MbxDelete(other), 0);
}

TEST_F(OsaMbx, AStrayAcknowledgementIsReportedAndTheOwnOneAwaited) {
  int status = 0;
  std::thread sender([&] { status = send(1, kWait); });
  zqyra_osa_msg_s *const msg = receive(to_);
  // Puts a foreign message into the ack queue; the loop below waits until the sender has taken it,
  // before the real answer follows. The send goes on waiting for its own acknowledgement but
  // returns -1, and the next send gives 0 again.
  EXPECT_EQ(ZQYRA_SDK_Osa_MsgQAllocMsgHndl(msg->ackQueue, nullptr, 99, nullptr, 0, nullptr, 0), 0);
  while (ZQYRA_SDK_Osa_MbxGetAckCount(from_) > 0) yra::sleepUnlessStopped(1);
  EXPECT_EQ(ZQYRA_SDK_Osa_MbxAckOrFreeMsg(msg, 0), 0);
  sender.join();
  EXPECT_EQ(status, -1);
  EXPECT_TRUE(log_.has("acknowledgement out of order: expected 1, received 99\n")) << log_.all();
  sender = std::thread([&] { status = send(2, kWait); });
  serve(to_, 0);
  sender.join();
  EXPECT_EQ(status, 0);
}

// The two tables are the mailbox's receive and ack queues, named after it; the sender's queues
// must not appear.
TEST_F(OsaMbx, PrintShowsBothQueues) {
  zqyra_sdk_debug_prm_s request{};
  request.cmd = ZQYRA_SDK_DEBUG_PRINT;
  log_.clear();
  EXPECT_EQ(ZQYRA_SDK_Osa_MbxDebug(to_, &request), 0);
  EXPECT_EQ(log_.count("Osa Debug Start:msgq"), 2) << log_.all();
  EXPECT_TRUE(log_.has("|receiver_recv "));
  EXPECT_TRUE(log_.has("|receiver_ack  "));
  EXPECT_FALSE(log_.has("|sender_"));
}

}  // namespace
