#include "sdk/core/utils/utils.h"

#include <gtest/gtest.h>

#include "sdk/core/core.h"
#include "sdk/core/memory/utils_arena.h"
#include "sdk/core/memory/utils_mem.h"
#include "sdk/core/utils/utils_bitbuf.h"
#include "sdk/core/utils/utils_console.h"
#include "sdk/core/utils/utils_rbtree.h"
#include "tests/support/allocation_count.h"
#include "tests/support/log_capture.h"

namespace {

TEST(Utils, StopEndsAtTheFirstModuleThatRefuses) {
  LogCapture log;
  ASSERT_EQ(ZQYRA_SDK_Init(), 0);
  const zqyra_utils_rbtree_prm_s prm{1, "forgotten", nullptr};
  zqyra_utils_rbtree_s *tree = nullptr;
  ASSERT_EQ(ZQYRA_SDK_Utils_RbTreeCreate(&tree, &prm), 0);

  log.clear();
  EXPECT_EQ(ZQYRA_SDK_DeInit(), -1);
  EXPECT_TRUE(log.has("ZQYRA_SDK_Utils_RbTreeDeInit() return error! code:-1\n")) << log.all();
  EXPECT_TRUE(log.has("(ZQYRA_SDK_Utils_BitBufDeInit):Module Deinited!\n"));
  for (const char *later : {"VppDeInit", "RingBufferDeInit", "VioDeInit", "Arena_DeInit", "ArenaPool_DeInit"}) {
    EXPECT_FALSE(log.has(later)) << later;
  }

  EXPECT_EQ(ZQYRA_SDK_Utils_RbTreeDelete(tree), 0);
  ASSERT_EQ(ZQYRA_SDK_Init(), 0);
  EXPECT_EQ(ZQYRA_SDK_DeInit(), 0);
  EXPECT_TRUE(log.has("(ZQYRA_SDK_Utils_ArenaPool_DeInit):Module Deinited!\n"));
}

// The stop at the end finds out about a lock that is still held or a queue that was left behind.
TEST(Utils, AnExhaustedHeapIsAFailureAndNoException) {
  LogCapture log;
  ASSERT_EQ(ZQYRA_SDK_Init(), 0);
  const zqyra_utils_arenapool_prm_s poolPrm{"pool", 1, 0};
  zqyra_utils_arenapool_s *pool = nullptr;
  ASSERT_EQ(ZQYRA_SDK_Utils_ArenaPool_Create(&pool, &poolPrm), 0);

  uint32_t table = 0;
  zqyra_sdk_debug_prm_s memory{}, arenas{}, pools{};
  memory.cmd = ZQYRA_SDK_DEBUG_PRINT;
  memory.args = &table;
  arenas.cmd = ZQYRA_UTILS_ARENA_DEBUG_ALL;
  const zqyra_utils_bitbuf_prm_s bitbufPrm{2, 4, "bb", 0};
  zqyra_utils_bitbuf_s *bitbuf = nullptr;
  char line[] = "help";

  const zqyra_utils_log_write_fn silent = [](uint32_t, uint32_t, const char *, va_list) { return 0; };
  ZQYRA_SDK_Utils_LogRegister(&silent);
  {
    const NoMemory noMemory;
    EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Debug(nullptr, &memory), -1);
    EXPECT_EQ(ZQYRA_SDK_Utils_Arena_Debug(nullptr, &arenas), -1);
    EXPECT_EQ(ZQYRA_SDK_Utils_ArenaPool_Debug(nullptr, &pools), -1);
    EXPECT_EQ(ZQYRA_SDK_Utils_BitBufCreate(&bitbuf, &bitbufPrm), -1);
    EXPECT_EQ(ZQYRA_SDK_Utils_ConsoleDispatch(line), -1);
  }
  EXPECT_EQ(ZQYRA_SDK_Utils_ArenaPool_Delete(pool), 0);
  EXPECT_EQ(ZQYRA_SDK_DeInit(), 0);
}

}  // namespace
