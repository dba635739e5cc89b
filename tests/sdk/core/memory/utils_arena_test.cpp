/*
 * Checks the arena allocator and the pool that lends arenas to threads. The fixture starts the
 * services bottom up and stops them in reverse, and every stop must return 0, so a test has to
 * destroy its own arenas. Sizes are read through the arena's debug command, and a waiting thread
 * is noticed by a row in the captured log. The expected figures rest on 32 bytes of bookkeeping
 * per page or block and on pieces rounded up to 8 bytes.
 */
#include "sdk/core/memory/utils_arena.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <thread>
#include <vector>

#include "sdk/core/core.h"
#include "sdk/core/memory/utils_mem.h"
#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/utils/utils_rbtree.h"
#include "tests/support/log_capture.h"

namespace {

class Arena : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_EQ(ZQYRA_SDK_Utils_Mem_Init(), 0);
    ASSERT_EQ(ZQYRA_SDK_Osa_MutexInit(), 0);
    ASSERT_EQ(ZQYRA_SDK_Utils_RbTreeInit(), 0);
    ASSERT_EQ(ZQYRA_SDK_Utils_Arena_Init(), 0);
    ASSERT_EQ(ZQYRA_SDK_Utils_ArenaPool_Init(), 0);
  }
  void TearDown() override {
    EXPECT_EQ(ZQYRA_SDK_Utils_ArenaPool_DeInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Utils_Arena_DeInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Utils_RbTreeDeInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Osa_MutexDeInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Utils_Mem_DeInit(), 0);
  }

  static zqyra_utils_arena_s *make(int32_t initialSize) {
    zqyra_utils_arena_prm_s prm{};
    snprintf(prm.name, sizeof prm.name, "results");
    prm.initialSize = initialSize;
    zqyra_utils_arena_s *arena = nullptr;
    EXPECT_EQ(ZQYRA_SDK_Utils_Arena_Create(&arena, &prm), 0);
    return arena;
  }

  static zqyra_utils_arenapool_s *makePool(int32_t number) {
    zqyra_utils_arenapool_prm_s prm{};
    snprintf(prm.name, sizeof prm.name, "pool");
    prm.number = number;
    prm.initialSize = 64;
    zqyra_utils_arenapool_s *pool = nullptr;
    EXPECT_EQ(ZQYRA_SDK_Utils_ArenaPool_Create(&pool, &prm), 0);
    return pool;
  }

  // Bytes the arena has taken, bookkeeping included, not the bytes handed out: an arena made for
  // 100 bytes answers 136 after its first piece.
  static uint64_t taken(zqyra_utils_arena_s *arena) {
    zqyra_utils_arena_sum_s sum{};
    zqyra_sdk_debug_prm_s request{};
    request.cmd = ZQYRA_UTILS_ARENA_DEBUG_ADD;
    request.args = reinterpret_cast<uint32_t *>(&sum);
    EXPECT_EQ(ZQYRA_SDK_Utils_Arena_Debug(arena, &request), 0);
    return sum.taken;
  }

  std::string table(zqyra_utils_arena_s *arena, uint32_t command) {
    log_.clear();
    zqyra_sdk_debug_prm_s request{};
    request.cmd = command;
    EXPECT_EQ(ZQYRA_SDK_Utils_Arena_Debug(arena, &request), 0);
    return log_.all();
  }

  LogCapture log_;
};

// The first page counts 136: 100 rounded up to 104, plus 32. A later page is 4096 including its
// 32, so 4064 are usable; after pieces of 100 and 2048 there remain 4064 - 104 - 2048 = 1912, and
// the next byte needs a new page. From 2049 on a piece gets a block of its own.
TEST_F(Arena, TakesPagesForSmallPiecesAndABlockForEachLargeOne) {
  zqyra_utils_arena_s *const arena = make(100);
  const struct {
    int32_t size;
    uint64_t taken;
  } steps[] = {
      {100, 136},                      // the initial page
      {100, 136 + 4096},               // it is full: a page
      {2048, 136 + 4096},              // the largest small piece
      {2049, 136 + 4096 + 2049 + 32},  // a block
      {1912, 136 + 4096 + 2081},       // fills the page to the last byte
      {1, 136 + 4096 + 2081 + 4096},
  };
  for (const auto &step : steps) {
    EXPECT_NE(ZQYRA_SDK_Utils_Arena_Alloc(arena, step.size), nullptr);
    EXPECT_EQ(taken(arena), step.taken) << step.size;
  }
  auto *const one = static_cast<uint8_t *>(ZQYRA_SDK_Utils_Arena_Alloc(arena, 1));
  EXPECT_EQ(ZQYRA_SDK_Utils_Arena_Alloc(arena, 1), one + 8);

  // Three pages and one block make 4. The bytes in use are the sizes as asked for, unrounded: 100
  // + 100 + 2048 + 2049 + 1912 + 3 * 1 = 6212.
  const std::string blocks = table(arena, ZQYRA_UTILS_ARENA_DEBUG_BLOCKS);
  for (const char *line : {"PageBlockFree 0   :", "PageBlockBusy 1   :", "PageBlockBusy 2   :", "BigBlock 3   :",
                           "Total Cnts                 =          4\n", "Total Using Bytes          =       6212\n"}) {
    EXPECT_NE(blocks.find(line), std::string::npos) << line << "\n" << blocks;
  }
  EXPECT_EQ(ZQYRA_SDK_Utils_Arena_Destroy(arena), 0);
}

TEST_F(Arena, PiecesAreZeroAfterEveryReset) {
  zqyra_utils_arena_s *const arena = make(0);
  for (int round = 0; round < 3; ++round) {
    for (const int32_t size : {1, 7, 2000, 2048, 1500, 3000, 5000}) {
      auto *const piece = static_cast<uint8_t *>(ZQYRA_SDK_Utils_Arena_Alloc(arena, size));
      ASSERT_NE(piece, nullptr);
      EXPECT_TRUE(std::all_of(piece, piece + size, [](uint8_t byte) { return byte == 0; })) << round << " " << size;
      // Soils the piece, so the later rounds pass only if reused memory is cleared. Sizes on both
      // sides of 2048 cover pages and blocks.
      memset(piece, 0xA5, size);
    }
    EXPECT_EQ(ZQYRA_SDK_Utils_Arena_Reset(arena), 0);
  }
  EXPECT_EQ(ZQYRA_SDK_Utils_Arena_Destroy(arena), 0);
}

// A reset keeps a block used in the cycle just ended and drops one that lay idle. The 5000 bytes
// count 5000 + 32 = 5032 for two cycles; in the third only 5001 is asked for, so the reset leaves
// 5001 + 32 = 5033.
TEST_F(Arena, LargeBlocksLiveForOneCycleWithoutUse) {
  zqyra_utils_arena_s *const arena = make(0);
  void *const first = ZQYRA_SDK_Utils_Arena_Alloc(arena, 5000);
  ZQYRA_SDK_Utils_Arena_Reset(arena);
  EXPECT_EQ(ZQYRA_SDK_Utils_Arena_Alloc(arena, 5000), first);
  EXPECT_EQ(taken(arena), 5032u);
  ZQYRA_SDK_Utils_Arena_Reset(arena);
  EXPECT_EQ(taken(arena), 5032u);
  EXPECT_NE(ZQYRA_SDK_Utils_Arena_Alloc(arena, 5001), nullptr) << "only a block of exactly that size is taken again";
  ZQYRA_SDK_Utils_Arena_Reset(arena);
  EXPECT_EQ(taken(arena), 5033u);
  EXPECT_EQ(ZQYRA_SDK_Utils_Arena_Destroy(arena), 0);
}

TEST_F(Arena, RefusesSizesBelowOne) {
  zqyra_utils_arena_s *const arena = make(0);
  EXPECT_EQ(ZQYRA_SDK_Utils_Arena_Alloc(arena, 0), nullptr);
  EXPECT_EQ(ZQYRA_SDK_Utils_Arena_Alloc(arena, -8), nullptr);
  EXPECT_TRUE(log_.has("arean illegal size:0\n"));
  EXPECT_TRUE(log_.has("arean illegal size:-8\n"));
  EXPECT_EQ(ZQYRA_SDK_Utils_Arena_Destroy(arena), 0);
}

// The refused stop leaves the service running: the arena can still be destroyed, and the stop in
// TearDown then succeeds.
TEST_F(Arena, StopFindsALiveArena) {
  zqyra_utils_arena_s *const arena = make(0);
  log_.clear();
  EXPECT_EQ(ZQYRA_SDK_Utils_Arena_DeInit(), -1);
  EXPECT_TRUE(log_.has("Arean leak, pls check...\n"));
  EXPECT_TRUE(log_.has("results                  Arena:\n")) << log_.all();
  EXPECT_EQ(ZQYRA_SDK_Utils_Arena_Init(), 0);
  EXPECT_TRUE(log_.has("(ZQYRA_SDK_Utils_Arena_Init): refValue:1\n"));
  EXPECT_EQ(ZQYRA_SDK_Utils_Arena_Destroy(arena), 0);
}

TEST_F(Arena, PoolGetWaitsForAPut) {
  zqyra_utils_arenapool_s *const pool = makePool(2);
  zqyra_utils_arena_s *first = nullptr;
  zqyra_utils_arena_s *second = nullptr;
  ASSERT_EQ(ZQYRA_SDK_Utils_ArenaPool_Get(pool, &first), 0);
  ASSERT_EQ(ZQYRA_SDK_Utils_ArenaPool_Get(pool, &second), 0);
  EXPECT_NE(ZQYRA_SDK_Utils_ArenaPool_Alloc(first, 40), nullptr);

  zqyra_utils_arena_s *third = nullptr;
  std::thread waiting([&] { EXPECT_EQ(ZQYRA_SDK_Utils_ArenaPool_Get(pool, &third), 0); });
  // In the awaited row the 3 between two 2s is the third Get, counted but not yet served. Without
  // the wait, Delete could run before the thread is inside the pool.
  zqyra_sdk_debug_prm_s request{};
  while (!log_.has("|    2|    2|         2|         3|         2|")) ZQYRA_SDK_Utils_ArenaPool_Debug(pool, &request);
  // Refused because a thread waits in Get. Arenas merely lent do not hold the pool back: the
  // Delete at the end succeeds although second and third were not returned.
  EXPECT_EQ(ZQYRA_SDK_Utils_ArenaPool_Delete(pool), -1);
  EXPECT_EQ(ZQYRA_SDK_Utils_ArenaPool_Put(pool, first), 0);
  waiting.join();
  EXPECT_EQ(third, first);

  log_.clear();
  EXPECT_EQ(ZQYRA_SDK_Utils_ArenaPool_Debug(nullptr, &request), 0);
  EXPECT_TRUE(log_.has("|    2|    2|         3|         3|         3|       192|         0|         2|\n"))
      << log_.all();
  EXPECT_EQ(ZQYRA_SDK_Utils_ArenaPool_Delete(pool), 0);
}

// Put takes an arena only from the pool that lent it and only while it is out. A refusal leaves a
// standalone arena as it was, so single can still be destroyed.
TEST_F(Arena, PoolTakesOnlyWhatItHasLent) {
  zqyra_utils_arenapool_s *const pool = makePool(2);
  zqyra_utils_arenapool_s *const other = makePool(1);
  zqyra_utils_arena_s *const single = make(0);
  zqyra_utils_arena_s *lent = nullptr;
  zqyra_utils_arena_s *foreign = nullptr;
  ASSERT_EQ(ZQYRA_SDK_Utils_ArenaPool_Get(pool, &lent), 0);
  ASSERT_EQ(ZQYRA_SDK_Utils_ArenaPool_Get(other, &foreign), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_ArenaPool_Put(pool, nullptr), -1);
  EXPECT_EQ(ZQYRA_SDK_Utils_ArenaPool_Put(pool, foreign), -1);
  EXPECT_EQ(ZQYRA_SDK_Utils_ArenaPool_Put(pool, single), -1);
  EXPECT_EQ(ZQYRA_SDK_Utils_ArenaPool_Put(pool, lent), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_ArenaPool_Put(pool, lent), -1) << "it is back already";
  EXPECT_EQ(ZQYRA_SDK_Utils_Arena_Destroy(single), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_ArenaPool_Delete(other), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_ArenaPool_Delete(pool), 0);
}

// Puts that follow each other closely must each wake a getter, or the last round never ends.
TEST_F(Arena, PoolServesMoreThreadsThanItHasArenas) {
  zqyra_utils_arenapool_s *const pool = makePool(2);
  std::atomic<int> users{0};
  std::vector<std::thread> threads;
  for (int t = 0; t < 6; ++t) {
    threads.emplace_back([&] {
      for (int round = 0; round < 2000; ++round) {
        zqyra_utils_arena_s *arena = nullptr;
        ASSERT_EQ(ZQYRA_SDK_Utils_ArenaPool_Get(pool, &arena), 0);
        // The counter falls before Put. If it fell afterwards, another thread could already hold
        // the arena and raise the count to 3 though the pool lends only 2.
        EXPECT_LE(++users, 2);
        auto *const piece = static_cast<int *>(ZQYRA_SDK_Utils_ArenaPool_Alloc(arena, sizeof(int)));
        // Leaves a 1 behind, so the next user reads 0 only if the piece has been cleared in
        // between.
        EXPECT_EQ((*piece)++, 0);
        --users;
        ASSERT_EQ(ZQYRA_SDK_Utils_ArenaPool_Put(pool, arena), 0);
      }
    });
  }
  for (std::thread &thread : threads) thread.join();
  EXPECT_EQ(ZQYRA_SDK_Utils_ArenaPool_Delete(pool), 0);
}

}  // namespace
