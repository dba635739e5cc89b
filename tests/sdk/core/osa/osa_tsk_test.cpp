/*
 * Sends commands to tasks and checks what their handlers see and what the senders get back. A
 * Noting task records each command under a lock and acknowledges it with the command's own number;
 * the command kHold keeps it busy so that later messages queue up in its mailbox. The fixture
 * starts the modules from mutexes up to tasks and stops them in exactly the reverse order, so
 * tasks must be deleted before TearDown.
 */
#include "sdk/core/osa/osa_tsk.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <mutex>
#include <thread>
#include <vector>

#include "sdk/core/core.h"
#include "sdk/core/heap.h"
#include "sdk/core/osa/osa_que.h"
#include "sdk/core/osa/osa_sem.h"
#include "sdk/core/sync.h"
#include "tests/support/log_capture.h"

namespace {

constexpr uint32_t kHold = 100;  // keeps the task busy until it is let go

// A task that notes its commands and answers each with the command's number.
class Noting {
 public:
  explicit Noting(const char *name = "noting") {
    zqyra_osa_tsk_prm_s prm{};
    prm.handler = handle;
    // The handler finds its object through this pointer, so a Noting must stay where it was made.
    prm.ctx = this;
    snprintf(prm.name, sizeof prm.name, "%s", name);
    EXPECT_EQ(ZQYRA_SDK_Osa_TskCreate(&tsk, &prm), 0);
  }
  ~Noting() {
    // TskDelete waits for the handler, and a held handler waits for letGo, so this has to come
    // first.
    letGo = true;
    // tsk is null where the test has deleted the task itself.
    EXPECT_TRUE(!tsk || ZQYRA_SDK_Osa_TskDelete(tsk) == 0);
  }

  // Returns once the task is busy, so that what is sent next stays in its mailbox.
  void hold() {
    EXPECT_EQ(ZQYRA_SDK_Osa_TskSendMsg(tsk, nullptr, kHold, nullptr, 0), 0);
    waitFor(1);
  }
  void waitFor(size_t count) const {
    while (commands().size() < count) yra::sleepUnlessStopped(1);
  }
  std::vector<uint32_t> commands() const {
    // Handlers append from the task's own thread, so the list is copied under the lock.
    const std::lock_guard<std::mutex> guard(lock_);
    return commands_;
  }

  zqyra_osa_tsk_obj_s *tsk = nullptr;
  std::atomic<bool> letGo{false};

 private:
  static void handle(zqyra_osa_tsk_obj_s *tsk, zqyra_osa_msg_s *msg) {
    auto &self = *static_cast<Noting *>(ZQYRA_SDK_Osa_TskGetCtx(tsk));
    // Read before the acknowledgement, after which the message may be gone.
    const uint32_t cmd = ZQYRA_SDK_Osa_MsgGetCmd(msg);
    {
      // Released before the holding loop, so that commands() can be read while the task is busy.
      const std::lock_guard<std::mutex> guard(self.lock_);
      self.commands_.push_back(cmd);
    }
    while (cmd == kHold && !self.letGo) usleep(1000);
    ZQYRA_SDK_Osa_TskAckOrFreeMsg(msg, static_cast<int32_t>(cmd));
  }

  mutable std::mutex lock_;
  std::vector<uint32_t> commands_;
};

class OsaTsk : public testing::Test {
 protected:
  using Step = int (*)();
  static constexpr Step kStart[] = {ZQYRA_SDK_Osa_MutexInit, ZQYRA_SDK_Osa_QueInit, ZQYRA_SDK_Osa_MsgQInit,
                                    ZQYRA_SDK_Osa_MbxInit,   ZQYRA_SDK_Osa_SemInit, ZQYRA_SDK_Osa_ThrInit,
                                    ZQYRA_SDK_Osa_TskInit};
  static constexpr Step kStop[] = {ZQYRA_SDK_Osa_TskDeInit,  ZQYRA_SDK_Osa_ThrDeInit,  ZQYRA_SDK_Osa_SemDeInit,
                                   ZQYRA_SDK_Osa_MbxDeInit,  ZQYRA_SDK_Osa_MsgQDeInit, ZQYRA_SDK_Osa_QueDeInit,
                                   ZQYRA_SDK_Osa_MutexDeInit};
  void SetUp() override {
    for (const Step step : kStart) ASSERT_EQ(step(), 0);
  }
  void TearDown() override {
    for (const Step step : kStop) EXPECT_EQ(step(), 0) << log_.all();
  }

  LogCapture log_;
};

TEST_F(OsaTsk, HandsEveryCommandToItsHandlerAndItsStatusBack) {
  const Noting sender;
  const Noting receiver;
  // Only the low 16 bits of a command travel: 0x12345 arrives as 0x2345.
  for (const uint32_t cmd : {0u, 3u, 0xFFFFu, 0x12345u}) {
    EXPECT_EQ(ZQYRA_SDK_Osa_TskSendMsg(receiver.tsk, sender.tsk, cmd, nullptr, ZQYRA_OSA_MSG_WAIT_ACK),
              static_cast<int>(cmd & 0xFFFF));
  }
  EXPECT_EQ(receiver.commands(), (std::vector<uint32_t>{0, 3, 0xFFFF, 0x2345}));
}

TEST_F(OsaTsk, BroadcastsToNineTasks) {
  std::vector<std::unique_ptr<Noting>> tasks;
  std::vector<zqyra_osa_tsk_obj_s *> list;
  for (int i = 0; i < 10; ++i) {
    tasks.push_back(std::make_unique<Noting>());
    list.push_back(tasks.back()->tsk);
  }
  list.push_back(nullptr);
  // Ten tasks before the closing null are refused as a whole, as the empty record of task 0 shows
  // below; nine are accepted, and a list that starts with the null is no error.
  EXPECT_EQ(ZQYRA_SDK_Osa_TskBroadcastMsg(list.data(), nullptr, 1, nullptr, 0), -1);
  EXPECT_EQ(ZQYRA_SDK_Osa_TskBroadcastMsg(&list[10], nullptr, 2, nullptr, 0), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_TskBroadcastMsg(&list[1], nullptr, 3, nullptr, 0), 0);
  for (int i = 1; i < 10; ++i) tasks[i]->waitFor(1);
  for (int i = 0; i < 10; ++i) {
    EXPECT_EQ(tasks[i]->commands(), i == 0 ? std::vector<uint32_t>{} : std::vector<uint32_t>{3}) << i;
  }
}

TEST_F(OsaTsk, FlushDropsExpectedCommandsUpToTheFirstOther) {
  Noting task;
  task.hold();
  // They leave in the order 5, 7, 3, 5.
  for (const uint32_t cmd : {5, 5, 3, 7}) EXPECT_EQ(ZQYRA_SDK_Osa_TskSendMsg(task.tsk, nullptr, cmd, nullptr, 0), 0);
  const uint32_t expected[] = {5, 7, 3};
  EXPECT_EQ(ZQYRA_SDK_Osa_TskFlushExpectedMsg(task.tsk, expected, 0), 0);
  // Looks for 5 and 7 only. The flush drops 5 and 7, stops at 3, and so leaves the last 5 in
  // place.
  EXPECT_EQ(ZQYRA_SDK_Osa_TskFlushExpectedMsg(task.tsk, expected, 2), 0);
  task.letGo = true;
  task.waitFor(3);
  EXPECT_EQ(task.commands(), (std::vector<uint32_t>{kHold, 3, 5}));
}

// Commands that nobody will handle any more are answered with a failure and their payloads freed.
TEST_F(OsaTsk, DeleteFinishesTheCommandInHandAndAnswersTheRest) {
  Noting task;
  const Noting sender;
  task.hold();
  EXPECT_EQ(ZQYRA_SDK_Osa_TskSendMsg(task.tsk, nullptr, 1, ZQYRA_SDK_MemAlloc(100), ZQYRA_OSA_MSG_FREE_PRM), 0);
  int answer = 0;
  // This send blocks until it is answered, so it needs its own thread.
  std::thread waiting(
      [&] { answer = ZQYRA_SDK_Osa_TskSendMsg(task.tsk, sender.tsk, 2, nullptr, ZQYRA_OSA_MSG_WAIT_ACK); });
  while (ZQYRA_SDK_Osa_MbxGetRecvCount(ZQYRA_SDK_Osa_TskGetMbx(task.tsk)) < 2) yra::sleepUnlessStopped(1);

  // Lets the delete begin while the handler is still busy.
  std::thread letGo([&] {
    usleep(30000);
    task.letGo = true;
  });
  EXPECT_EQ(ZQYRA_SDK_Osa_TskDelete(task.tsk), 0);
  EXPECT_TRUE(task.letGo);
  // Keeps the destructor from deleting the task again.
  task.tsk = nullptr;
  waiting.join();
  letGo.join();
  EXPECT_EQ(answer, -1);
  EXPECT_EQ(task.commands(), (std::vector<uint32_t>{kHold}));
}

// Links receive in a loop of their own inside the handler.
TEST_F(OsaTsk, DeleteEndsAHandlerThatReceivesByItself) {
  std::atomic<int> received{0};
  zqyra_osa_tsk_prm_ex_s prm{};
  prm.policy = 1;
  prm.ctx = &received;
  prm.handler = [](zqyra_osa_tsk_obj_s *tsk, zqyra_osa_msg_s *msg) {
    // The first message is handed in; the rest are fetched here until TskRecvMsg fails, which the
    // delete brings about.
    do {
      ++*static_cast<std::atomic<int> *>(ZQYRA_SDK_Osa_TskGetCtx(tsk));
      ZQYRA_SDK_Osa_TskAckOrFreeMsg(msg, 0);
    } while (ZQYRA_SDK_Osa_TskRecvMsg(tsk, &msg) == 0);
  };
  zqyra_osa_tsk_obj_s *tsk = nullptr;
  ASSERT_EQ(ZQYRA_SDK_Osa_TskCreateEx(&tsk, &prm), 0);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(ZQYRA_SDK_Osa_TskSendMsg(tsk, nullptr, 1, nullptr, 0), 0);
  while (received < 3) yra::sleepUnlessStopped(1);
  EXPECT_EQ(ZQYRA_SDK_Osa_TskDelete(tsk), 0);
  EXPECT_FALSE(log_.has("ASSERT")) << log_.all();
}

TEST_F(OsaTsk, ARefusedDeleteCanBeRepeated) {
  const Noting task;
  {
    const yra::OsaLock held(ZQYRA_SDK_Osa_TskGetMutex(task.tsk));
    EXPECT_EQ(ZQYRA_SDK_Osa_TskDelete(task.tsk), -1);
  }
  // The refused delete has already closed the task to new messages. The destructor then repeats
  // the delete and expects success.
  EXPECT_EQ(ZQYRA_SDK_Osa_TskSendMsg(task.tsk, nullptr, 1, nullptr, 0), -1);
}

TEST_F(OsaTsk, TaskWithoutAHandlerIsRefused) {
  zqyra_osa_tsk_prm_s prm{};
  zqyra_osa_tsk_obj_s *tsk = nullptr;
  EXPECT_EQ(ZQYRA_SDK_Osa_TskCreate(&tsk, &prm), -1);
  EXPECT_EQ(tsk, nullptr);
}

TEST_F(OsaTsk, TableShowsThreadAndMailbox) {
  const Noting task("one task");
  zqyra_sdk_debug_prm_s request{};
  request.cmd = ZQYRA_SDK_DEBUG_PRINT;
  EXPECT_EQ(ZQYRA_SDK_Osa_TskDebug(nullptr, &request), 0);
  EXPECT_TRUE(log_.has("Total thread cnt:1\n"));
  // The blank after the name tells the thread's row from the mailbox's, whose name is the task's
  // with _recv added.
  EXPECT_TRUE(log_.has("|one task ") && log_.has("|one task_recv ")) << log_.all();
}

}  // namespace
