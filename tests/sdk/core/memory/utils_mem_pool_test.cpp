/*
 * Checks a memory pool that places blocks inside a range the caller supplies, here 4096 bytes of
 * the fixture paired with a chosen physical base. The helpers take and give work with offsets into
 * that range, so placement can be compared with plain numbers. Each block is preceded by 32 bytes,
 * which puts the first at offset 32 and limits the largest to 4064. TearDown deletes the pool and
 * expects 0, so a test gives back what it took.
 */
#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

#include "tests/sdk/core/memory/mem_fixture.h"

namespace {

class UtilsMemPool : public MemService {
 protected:
  void SetUp() override {
    MemService::SetUp();
    pool_ = make(reinterpret_cast<uintptr_t>(range_), 0x50000000);
  }
  void TearDown() override {
    EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Delete(pool_), 0) << log_.all();
    MemService::TearDown();
  }

  static zqyra_utils_mem_hndl_s *make(uint64_t virt, uint64_t phys, uint32_t size = 4096) {
    zqyra_utils_mem_prm_s prm{1, "pool", ZQYRA_SDK_MEMORY_TYPE_POOL, virt, size, phys, {}};
    zqyra_utils_mem_hndl_s *hndl = nullptr;
    ZQYRA_SDK_Utils_Mem_Create(&hndl, &prm);
    return hndl;
  }

  // Where in the range the block lies; negative: the status.
  int take(int32_t size, uint32_t align = 1, uint32_t waitMs = 0) {
    zqyra_utils_mem_blk_s blk{};
    blk.size = size;
    blk.align = align;
    blk.poolWaitMs = waitMs;
    const int status = ZQYRA_SDK_Utils_Mem_Alloc(pool_, &blk);
    if (status != 0) return status;
    const int offset = static_cast<int>(static_cast<uint8_t *>(blk.virt) - range_);
    EXPECT_EQ(blk.phys, 0x50000000u + offset);
    return offset;
  }
  int give(int offset) { return ZQYRA_SDK_Utils_Mem_Free(pool_, range_ + offset, 0); }

  alignas(4096) uint8_t range_[4096];
  zqyra_utils_mem_hndl_s *pool_ = nullptr;
};

// 100 bytes at 32 end at 132, so the next block lies at 132 + 32 = 164. That one ends at 172, and
// behind another 32 bytes the aligned block could start at 204, which rounds up to 256.
TEST_F(UtilsMemPool, PlacesBlocksOneAfterAnother) {
  EXPECT_EQ(take(4065), -1);
  EXPECT_TRUE(log_.has("total size 4096, used 0,alloc size 4065, mem pool max free size :4064\n")) << log_.all();
  EXPECT_EQ(take(4064), 32);
  EXPECT_EQ(take(1), -1);
  EXPECT_TRUE(log_.has("total size 4096, used 4064,alloc size 1, mem pool max free size :0\n")) << log_.all();
  EXPECT_EQ(give(32), 0);

  EXPECT_EQ(take(100), 32);
  EXPECT_EQ(take(8), 164);
  EXPECT_EQ(take(8, 64), 256);
  EXPECT_EQ(give(164), 0);
  EXPECT_EQ(take(20), 164);  // the padding before the aligned block had come to the block in front of it
  for (const int offset : {32, 164, 256}) EXPECT_EQ(give(offset), 0);
}

TEST_F(UtilsMemPool, IsWholeAgainInWhateverOrderBlocksComeBack) {
  std::vector<int> order{0, 1, 2};
  do {
    const int blocks[] = {take(500, 1024), take(700), take(900, 256)};
    for (const int i : order) EXPECT_EQ(give(blocks[i]), 0);
    // Succeeds only if the three freed blocks and the gaps left by alignment have merged into one
    // piece, in each of the six orders.
    EXPECT_EQ(take(4064), 32) << order[0] << order[1] << order[2];
    EXPECT_EQ(give(32), 0);
  } while (std::next_permutation(order.begin(), order.end()));
}

TEST_F(UtilsMemPool, QueryTakesNothing) {
  zqyra_utils_mem_blk_s blk{};
  blk.size = 4064;
  blk.poolQuery = 1;
  blk.virt = range_;  // left over from an earlier use of the record
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_CAlloc(pool_, &blk), 0);
  EXPECT_EQ(blk.virt, nullptr);
  EXPECT_EQ(take(4064), 32);
  EXPECT_EQ(give(32), 0);
}

TEST_F(UtilsMemPool, WaitEndsAtItsDeadlineOrWithRoom) {
  const int block = take(4000);
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(take(500, 1, 50), -2);
  EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(50));

  // Of the two that wait, only the second fits at first. It must not stay asleep beside free memory.
  int large = 0, small = 0;
  std::thread first([&] { large = take(4064, 1, 0xFFFFFFFF); });
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  std::thread second([&] { small = take(3900, 1, 0xFFFFFFFF); });
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  // Keeps the tail occupied: freeing the first block opens 4000 bytes at offset 32, enough for
  // 3900 but not for 4064. The large request fits once rest and small are back.
  const int rest = take(20);
  EXPECT_EQ(give(block), 0);
  second.join();
  EXPECT_EQ(give(rest), 0);
  EXPECT_EQ(give(small), 0);
  first.join();
  EXPECT_EQ(give(large), 0);
}

TEST_F(UtilsMemPool, StaysWhileAThreadWaitsForRoom) {
  std::atomic<bool> asks{false};
  std::thread waiting([&] {
    asks = true;
    EXPECT_EQ(take(5000, 1, 500), -2);
  });
  while (!asks) std::this_thread::yield();
  // The flag is set before the call, so the pause gives the thread time to start waiting. Its
  // request for 5000 can never fit and ends with -2 after 500 ms.
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Delete(pool_), -1);
  waiting.join();
}

// With no virtual address, a block is known by its physical one: 0x1000 + 32 = 0x1020, and a free
// must name exactly that start. A size of 1 << 32 must be refused, not cut to its low 32 bits,
// which are 0. A range of 32 bytes has no room behind the bookkeeping.
TEST_F(UtilsMemPool, RangeThatOnlyDevicesSeeIsNeverTouched) {
  zqyra_utils_mem_hndl_s *const pool = make(0, 0x1000);
  zqyra_utils_mem_blk_s blk{};
  blk.size64 = 100;
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Alloc(pool, &blk), 0);
  EXPECT_EQ(blk.virt, nullptr);
  EXPECT_EQ(blk.phys, 0x1020u);
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Free(pool, nullptr, 0x1021), -1);
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Free(pool, nullptr, 0x1020), 0);
  blk.size64 = 1ull << 32;
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Alloc(pool, &blk), -1);
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Delete(pool), 0);

  EXPECT_EQ(make(0, 0), nullptr);
  EXPECT_EQ(make(0, 0x1000, 32), nullptr);
}

}  // namespace
