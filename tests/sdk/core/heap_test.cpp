/*
 * Checks the heap's refusals and its bookkeeping. The figures come from heapFigures, and tests
 * compare differences between two readings, since other code in the process may hold blocks too.
 * They cover blocks that outlive a stop of the memory service and blocks freed by another thread
 * than the one that allocated them.
 */
#include "sdk/core/heap.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "sdk/core/memory/utils_mem.h"
#include "tests/support/log_capture.h"

namespace {

zqyra_utils_mem_stat_s heapFigures() {
  zqyra_utils_mem_stat_s entry{};
  // Room for one entry goes in, and the number filled in comes back.
  uint32_t count = 1;
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_GetDebugStats(&entry, &count), 0);
  EXPECT_EQ(count, 1u);
  EXPECT_STREQ(entry.name, "Default");
  return entry;
}

TEST(Heap, RefusesWhatItCannotGive) {
  LogCapture log;
  EXPECT_EQ(ZQYRA_SDK_MemAlloc(0), nullptr);
  EXPECT_TRUE(log.has("Invalid Size:0\n"));
  EXPECT_EQ(ZQYRA_SDK_MemCalloc(0), nullptr);
  EXPECT_TRUE(log.has("unsupported size :0\n"));
  EXPECT_EQ(ZQYRA_SDK_MemAlloc(UINT64_MAX), nullptr);
  EXPECT_TRUE(log.has("malloc failed!\n"));
  EXPECT_EQ(ZQYRA_SDK_MemFree(nullptr), -1);
  EXPECT_TRUE(log.has("ASSERT (ZQYRA_SDK_MemFree|"));
}

TEST(Heap, BooksBalanceForBlocksFromOutsideTheServicesTime) {
  LogCapture log;
  void *const before = ZQYRA_SDK_MemAlloc(1 << 20);
  ASSERT_EQ(ZQYRA_SDK_Utils_Mem_Init(), 0);
  // A block from before the start is in use at once, yet nothing counts as freed.
  EXPECT_EQ(heapFigures().freed, 0u);
  const uint32_t atStart = heapFigures().inUse;
  EXPECT_GE(atStart, 1u << 20);

  ZQYRA_SDK_MemFree(before);
  void *const after = ZQYRA_SDK_MemAlloc(1 << 16);
  // One MiB went and 64 KiB came; the limit of 128 KiB leaves room for overhead.
  EXPECT_LT(heapFigures().inUse, atStart - (1u << 20) + (1u << 17));
  ASSERT_EQ(ZQYRA_SDK_Utils_Mem_DeInit(), 0);
  // Freed while the service is stopped; the next start must not find it in use.
  ZQYRA_SDK_MemFree(after);

  ASSERT_EQ(ZQYRA_SDK_Utils_Mem_Init(), 0);
  EXPECT_LE(heapFigures().inUse, atStart - (1u << 20));
  ASSERT_EQ(ZQYRA_SDK_Utils_Mem_DeInit(), 0);
}

// Frees a block when the thread's last objects are destroyed, after the heap has closed its own.
struct FreesLate {
  ~FreesLate() { ZQYRA_SDK_MemFree(block); }
  void *block = nullptr;
};

TEST(Heap, CountsEveryBlockOfThreadsThatComeAndGo) {
  const zqyra_utils_mem_stat_s start = heapFigures();
  constexpr int kThreads = 8, kBlocks = 2000;
  for (int round = 0; round < 3; ++round) {
    std::vector<void *> blocks(kThreads * kBlocks);
    std::vector<std::thread> threads;
    for (int t = 0; t < kThreads; ++t) {
      threads.emplace_back([&blocks, t] {
        // Constructed before this thread's first MemAlloc, and thread-local objects are destroyed
        // in reverse order, so its block is freed very late.
        thread_local FreesLate late;
        late.block = ZQYRA_SDK_MemAlloc(100);
        for (int i = 0; i < kBlocks; ++i) blocks[t * kBlocks + i] = ZQYRA_SDK_MemAlloc(1 + i % 300);
      });
    }
    for (int i = 0; i < 100; ++i) {
      const zqyra_utils_mem_stat_s now = heapFigures();
      // A reading taken in mid-run must not show more freed than allocated.
      EXPECT_GE(now.allocated - start.allocated, now.freed - start.freed);
    }
    for (std::thread &thread : threads) thread.join();
    for (void *block : blocks) ZQYRA_SDK_MemFree(block);
  }
  const zqyra_utils_mem_stat_s end = heapFigures();
  // 3 rounds of 8 threads with 2001 blocks make 48024.
  EXPECT_EQ(end.allocCount - start.allocCount, 3u * kThreads * (kBlocks + 1));
  EXPECT_EQ(end.freeCount - start.freeCount, 3u * kThreads * (kBlocks + 1));
  EXPECT_EQ(end.inUse, start.inUse);
}

}  // namespace
