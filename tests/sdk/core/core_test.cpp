#include "sdk/core/core.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "sdk/core/osa_que.h"
#include "sdk/core/osa_tsk.h"
#include "sdk/core/utils.h"
#include "sdk/core/utils_arena.h"
#include "sdk/core/utils_mem.h"
#include "sdk/core/utils_thrpool.h"
#include "tests/support/log_capture.h"

namespace {

zqyra_osa_que_obj_s *makeQueue(const char *name) {
  zqyra_osa_que_prm_s prm{};
  prm.maxLen = 4;
  snprintf(prm.name, sizeof prm.name, "%s", name);
  zqyra_osa_que_obj_s *que = nullptr;
  EXPECT_EQ(ZQYRA_SDK_Osa_QueCreate(&que, &prm), 0);
  return que;
}

TEST(Core, CountsItsUsers) {
  LogCapture log;
  ASSERT_EQ(ZQYRA_SDK_Init(), 0);
  ASSERT_EQ(ZQYRA_SDK_Init(), 0);
  EXPECT_EQ(ZQYRA_SDK_DeInit(), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_QueDelete(makeQueue("still running")), 0);
  EXPECT_EQ(ZQYRA_SDK_DeInit(), 0);

  log.clear();
  EXPECT_EQ(ZQYRA_SDK_DeInit(), 0);
  EXPECT_TRUE(log.has("Call Num of ZQYRA_SDK_DeInit > ZQYRA_SDK_DeInit"));

  zqyra_osa_que_prm_s prm{};
  prm.maxLen = 1;
  zqyra_osa_que_obj_s *que = nullptr;
  EXPECT_NE(ZQYRA_SDK_Osa_QueCreate(&que, &prm), 0);
  EXPECT_TRUE(log.has("Call ZQYRA_SDK_Init First And ZQYRA_SDK_Deinit when destroy!!"));
}

TEST(Core, StartsAgainAfterAStopThatFoundALeak) {
  LogCapture log;
  for (int round = 0; round < 3; ++round) {
    ASSERT_EQ(ZQYRA_SDK_Init(), 0);
    zqyra_osa_que_obj_s *const que = makeQueue("forgotten");
    log.clear();
    EXPECT_EQ(ZQYRA_SDK_DeInit(), -1);
    EXPECT_TRUE(log.has(" obj name:forgotten\n")) << log.all();
    EXPECT_TRUE(log.has("ZQYRA_SDK_Osa_QueDeInit() return error! code:-1")) << log.all();

    ASSERT_EQ(ZQYRA_SDK_Init(), 0);
    zqyra_utils_mem_hndl_s *global = nullptr;
    EXPECT_EQ(ZQYRA_SDK_Utils_Mem_GetGlobalHdl(&global), 0);
    EXPECT_EQ(ZQYRA_SDK_Osa_QuePut(que, 1, 0), 0);
    EXPECT_EQ(ZQYRA_SDK_Osa_QueDelete(que), 0);
    EXPECT_EQ(ZQYRA_SDK_DeInit(), 0);
  }
}

void acknowledge(zqyra_osa_tsk_obj_s *, zqyra_osa_msg_s *msg) { ZQYRA_SDK_Osa_TskAckOrFreeMsg(msg, 0); }

void countJob(void *arg, zqyra_utils_thrpool_job_s *) { ++*static_cast<std::atomic<int> *>(arg); }

// One use of most modules between a start and a stop.
void useTheCore(std::atomic<int> &jobs) {
  ASSERT_EQ(ZQYRA_SDK_Init(), 0);
  zqyra_osa_que_obj_s *const que = makeQueue("q");
  uint64_t value = 0;
  EXPECT_EQ(ZQYRA_SDK_Osa_QuePut(que, 42, 0), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_QueGet(que, &value, 0), 0);
  EXPECT_EQ(value, 42u);
  EXPECT_EQ(ZQYRA_SDK_Osa_QueDelete(que), 0);

  zqyra_osa_tsk_prm_s taskPrm{};
  taskPrm.handler = acknowledge;
  snprintf(taskPrm.name, sizeof taskPrm.name, "task");
  zqyra_osa_tsk_obj_s *task = nullptr;
  ASSERT_EQ(ZQYRA_SDK_Osa_TskCreate(&task, &taskPrm), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_TskSendMsg(task, nullptr, 1, nullptr, 0), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_TskDelete(task), 0);

  zqyra_utils_thrpool_prm_s poolPrm{};
  poolPrm.workers = 1;
  poolPrm.jobs = 4;
  snprintf(poolPrm.name, sizeof poolPrm.name, "pool");
  zqyra_utils_thrpool_s *pool = nullptr;
  ASSERT_EQ(ZQYRA_SDK_Utils_ThrPool_Create(&pool, &poolPrm), 0);
  zqyra_utils_thrpool_jobinfo_s info{};
  EXPECT_EQ(ZQYRA_SDK_Utils_ThrPool_AddWorkWithOneJob(pool, countJob, &jobs, nullptr, -1, &info), 0);
  ZQYRA_SDK_Utils_ThrPool_Wait(pool);
  EXPECT_EQ(ZQYRA_SDK_Utils_ThrPool_Delete(pool), 0);

  zqyra_utils_mem_hndl_s *memory = nullptr;
  ASSERT_EQ(ZQYRA_SDK_Utils_Mem_GetGlobalHdl(&memory), 0);
  void *const block = ZQYRA_SDK_Utils_Mem_AllocCpu(memory, 1000);
  EXPECT_NE(block, nullptr);
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_FreeCpu(memory, block), 0);
  EXPECT_EQ(ZQYRA_SDK_DeInit(), 0);
}

TEST(Core, EightThreadsStartUseAndStopIt) {
  LogCapture log;
  constexpr int kThreads = 8;
  constexpr int kRounds = 1000 / kThreads;
  std::atomic<int> jobs{0};
  std::vector<std::thread> threads;
  for (int t = 0; t < kThreads; ++t) {
    threads.emplace_back([&] {
      for (int round = 0; round < kRounds; ++round) useTheCore(jobs);
    });
  }
  for (std::thread &thread : threads) thread.join();
  EXPECT_EQ(jobs, kThreads * kRounds);
  EXPECT_FALSE(log.has("ASSERT"));
  EXPECT_FALSE(log.has("ERROR"));
}

TEST(Utils, FramesPassEvenly) {
  const struct {
    uint32_t in, out;
    const char *passed;  // frames 1, 2, ...
  } cases[] = {{3, 1, "001001"}, {3, 2, "011011"}, {2, 1, "010101"}, {2, 2, "111111"}};
  for (const auto &c : cases) {
    std::string passed;
    for (uint32_t frame = 1; frame <= 6; ++frame) passed += '0' + ZQYRA_SDK_Utils_Frame_Extract(frame, c.in, c.out);
    EXPECT_EQ(passed, c.passed) << c.in << ":" << c.out;
  }
  EXPECT_EQ(ZQYRA_SDK_Utils_Frame_Extract(0, 2, 1), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_Frame_Extract(1, 0, 1), 0);
}

TEST(Utils, FrameRateIsControlledWithoutFrameNumbers) {
  const struct {
    uint32_t in, out;
    const char *dropped;
  } cases[] = {{3, 1, "011011"}, {5, 2, "0110101101"}, {2, 3, "000000"}};
  for (const auto &c : cases) {
    zqyra_utils_frame_ctrl_s state{c.in, c.out, 1, 9, 9, 9};
    std::string dropped;
    for (size_t i = 0; i < strlen(c.dropped); ++i) dropped += '0' + ZQYRA_SDK_Utils_FrameRateCtrl(&state);
    EXPECT_EQ(dropped, c.dropped) << c.in << ":" << c.out;
  }
}

TEST(Utils, DebugRequestsFindTheirModule) {
  LogCapture log;
  zqyra_sdk_debug_prm_s request{};
  request.subModule = ZQYRA_SDK_UTILS_FRAMEBUF;
  EXPECT_EQ(ZQYRA_SDK_Utils_Debug(&request), 0);
  request.subModule = ZQYRA_SDK_UTILS_METABUF;
  EXPECT_EQ(ZQYRA_SDK_Utils_Debug(&request), -1);
  EXPECT_TRUE(log.has("Invalid Utils module:3"));

  char words[4][8] = {"osa", "0", "2", "12345"};
  char *argv[] = {words[0], words[1], words[2], words[3]};
  EXPECT_EQ(ZQYRA_SDK_Osa_DebugRt(3, argv), -1);
  EXPECT_EQ(ZQYRA_SDK_Utils_DebugRt(3, argv), -1);
  ASSERT_EQ(ZQYRA_SDK_Init(), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_DebugRt(4, argv), 0) << "an address that is no object is passed over";
  EXPECT_EQ(ZQYRA_SDK_DeInit(), 0);
}

}  // namespace
