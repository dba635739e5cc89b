/*
 * Checks that starts and stops of the core are counted, so that it runs until the last user has
 * stopped it, and that small helpers pace frames and route debug requests. Whether the core runs
 * is seen from outside: makeQueue succeeds while it does, and creating a queue fails after the
 * last stop.
 */
#include "sdk/core/core.h"

#include <gtest/gtest.h>

#include "sdk/core/memory/utils_mem.h"
#include "sdk/core/osa/osa_que.h"
#include "sdk/core/utils/utils.h"
#include "tests/support/log_capture.h"

namespace {

// A value-returning function cannot use ASSERT, so a failed creation is reported here and the
// caller goes on with what que then holds.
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
  // One stop too many still returns 0; the log line is its sole trace.
  EXPECT_EQ(ZQYRA_SDK_DeInit(), 0);
  EXPECT_TRUE(log.has("Call Num of ZQYRA_SDK_DeInit > ZQYRA_SDK_DeInit"));

  zqyra_osa_que_prm_s prm{};
  prm.maxLen = 1;
  zqyra_osa_que_obj_s *que = nullptr;
  EXPECT_NE(ZQYRA_SDK_Osa_QueCreate(&que, &prm), 0);
  EXPECT_TRUE(log.has("Call ZQYRA_SDK_Init First And ZQYRA_SDK_Deinit when destroy!!"));
}

TEST(Core, ALayerStartedOnceMoreKeepsRunningWhenThatStartIsUndone) {
  LogCapture log;
  ASSERT_EQ(ZQYRA_SDK_Init(), 0);
  ASSERT_EQ(ZQYRA_SDK_Osa_Init(), 0);
  // The extra Osa_Init is undone by two calls, this one and the memory service's. The queue made
  // next shows that the start by ZQYRA_SDK_Init still holds.
  EXPECT_EQ(ZQYRA_SDK_Osa_DeInit(), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_DeInit(), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_QueDelete(makeQueue("still running")), 0);
  EXPECT_EQ(ZQYRA_SDK_DeInit(), 0);
  EXPECT_FALSE(log.has("ERROR")) << log.all();
}

// At 3:2 frames 1 and 4 are held back and 2, 3, 5 and 6 pass. Frame number 0 and an input rate of
// 0 both give 0.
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

// Here 1 means dropped, the reverse of Frame_Extract. At 5:2 calls 1, 4, 6 and 9 of ten pass, and
// an output rate above the input rate drops nothing.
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
