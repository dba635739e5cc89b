/*
 * Checks handles to host and platform memory: creation, allocation, release, cache operations and
 * the global handle. FakePlatform stands in for the platform's calls, records them and can be told
 * to fail. A handle counts the blocks it has out, so a Delete that returns 0 at the end of a test
 * also shows that allocations and releases balanced. The log text is compared along with the
 * status, since -1 stands for many reasons.
 */
#include "sdk/core/memory/utils_mem.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <thread>
#include <vector>

#include "tests/sdk/core/memory/mem_fixture.h"

namespace {

using UtilsMem = MemService;
using Handle = zqyra_utils_mem_hndl_s;

zqyra_utils_mem_blk_s block(int32_t size, uint32_t memType = 0) {
  zqyra_utils_mem_blk_s blk{};
  blk.size = size;
  blk.memType = memType;
  return blk;
}

// A handle of type ANY needs to be told which memory an address belongs to, so the plain calls
// send the caller to the Ext variants, which take the type. A handle of one type rejects another.
TEST_F(UtilsMem, RefusesByTypeWithTheReason) {
  Handle *const any = make(ZQYRA_SDK_MEMORY_TYPE_ANY);
  Handle *const cpu = make(ZQYRA_SDK_MEMORY_TYPE_HOST_CPU);
  Handle *const platform = make(ZQYRA_SDK_MEMORY_TYPE_HW_HOST);
  char from[8] = {}, to[8];
  const auto alloc = [](Handle *hndl, zqyra_utils_mem_blk_s blk) { return ZQYRA_SDK_Utils_Mem_Alloc(hndl, &blk); };
  const struct {
    std::function<int()> call;
    const char *reason;
  } cases[] = {
      {[&] { return alloc(any, block(0)); }, "unsupported size :0  0\n"},
      {[&] { return alloc(any, block(-5)); }, "unsupported size :-5  0\n"},
      {[&] { return alloc(any, block(8, 1)); }, "unsupported memTYPE :1\n"},
      {[&] { return alloc(any, block(8, 4)); }, "Invalid memTYPE :4\n"},
      {[&] { return ZQYRA_SDK_Utils_Mem_Free(any, from, 0); }, "please call ZQYRA_SDK_Utils_Mem_FreeExt\n"},
      {[&] { return ZQYRA_SDK_Utils_Mem_Copy(any, from, to, 8, 0); }, "please call ZQYRA_SDK_Utils_Mem_CopyExt\n"},
      {[&] { return ZQYRA_SDK_Utils_Mem_Copy(any, from, to, 0, 0); }, "unsupported size :0\n"},
      {[&] { return ZQYRA_SDK_Utils_Mem_Map(any, 0, 0); }, "please call ZQYRA_SDK_Utils_Mem_MapExt\n"},
      {[&] { return ZQYRA_SDK_Utils_Mem_UnMap(any, 0); }, "unsupported unmap function\n"},
      {[&] { return ZQYRA_SDK_Utils_Mem_FlushCache(any, 8, to, 0); }, "please call ZQYRA_SDK_Utils_Mem_CacheOpExt\n"},
      {[&] { return ZQYRA_SDK_Utils_Mem_FreeExt(cpu, from, 0, 2); }, "type(2) is not the same with create type(0)\n"},
      {[&] { return ZQYRA_SDK_Utils_Mem_FreeCpu(platform, from); }, "unsupported memTYPE of cpu\n"},
      {[&] { return ZQYRA_SDK_Utils_Mem_AllocCpu(platform, 8) ? 0 : -1; }, "unsupported memTYPE :0\n"},
      {[&] { return ZQYRA_SDK_Utils_Mem_Map(cpu, 0, 0); }, "ASSERT (ZQYRA_SDK_Utils_Mem_Map_Inner|"},
      {[&] { return ZQYRA_SDK_Utils_Mem_FreeCpu(nullptr, from); }, "ASSERT (ZQYRA_SDK_Utils_Mem_FreeCpu|"},
  };
  for (const auto &c : cases) {
    // Emptied for each case, so a reason logged earlier cannot satisfy a later one.
    log_.clear();
    EXPECT_EQ(c.call(), -1) << c.reason;
    EXPECT_TRUE(log_.has(c.reason)) << c.reason << "\nlogged:\n" << log_.all();
  }
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Map(platform, 0, 0), 0);
  for (Handle *hndl : {any, cpu, platform}) EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Delete(hndl), 0);
}

// The type is checked before the name, which is still empty in the loop. The log prints the type
// as signed, so 0xFFFFFFFE shows as -2. The 128 x fill the name field and leave no terminator, so
// the length has to be counted within the field.
TEST_F(UtilsMem, RefusesToCreateAndLeavesNothingBehind) {
  zqyra_utils_mem_prm_s prm{};
  Handle *hndl = nullptr;
  for (const uint32_t memType : {3u, 4u, 0xFFFFFFFEu}) {
    prm.memType = memType;
    EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Create(&hndl, &prm), -1);
    EXPECT_TRUE(log_.has("Invalid memTYPE :" + std::to_string(static_cast<int>(memType)) + "\n")) << log_.all();
  }
  prm.memType = ZQYRA_SDK_MEMORY_TYPE_ANY;
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Create(&hndl, &prm), -1);
  EXPECT_TRUE(log_.has("Invalid name len:0\n")) << log_.all();
  memset(prm.name, 'x', sizeof prm.name);
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Create(&hndl, &prm), -1);
  EXPECT_TRUE(log_.has("Invalid name len:128\n")) << log_.all();
}

TEST_F(UtilsMem, CpuBlocksAreAlignedAndCleared) {
  Handle *const hndl = make(ZQYRA_SDK_MEMORY_TYPE_HOST_CPU);
  for (const uint64_t align : {0, 1, 4, 128, 4096}) {
    // Soils the heap, so that memory which merely happens to be new is told from memory that was cleared.
    void *const soiled = ZQYRA_SDK_Utils_Mem_AllocCpu(hndl, 5000);
    memset(soiled, 0xAA, 5000);
    EXPECT_EQ(ZQYRA_SDK_Utils_Mem_FreeCpu(hndl, soiled), 0);
    auto *const memory = static_cast<uint8_t *>(ZQYRA_SDK_Utils_Mem_CallocAllignCpu(hndl, 1000, align));
    ASSERT_NE(memory, nullptr);
    // An alignment of 0 stands for 64. 1 and 4 must work as well, although posix_memalign itself
    // refuses values below the size of a pointer.
    EXPECT_EQ(reinterpret_cast<uintptr_t>(memory) % (align ? align : 64), 0u);
    EXPECT_EQ(std::count(memory, memory + 1000, 0), 1000);
    EXPECT_EQ(ZQYRA_SDK_Utils_Mem_FreeCpu(hndl, memory), 0);
  }
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_CallocAllignCpu(hndl, 8, 3), nullptr);
  EXPECT_TRUE(log_.has("failed:22 virt:")) << log_.all();
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Delete(hndl), 0);
}

// A block stays on record until the platform has really freed it: the failed free leaves it in
// place, the second removes it, and the third is refused before it reaches the platform, so the
// calls show two frees. The caller passes no size; the 300 comes from the record.
TEST_F(UtilsMem, PlatformBlocksGoBackOnceAndWithTheirSize) {
  Handle *const hndl = make(ZQYRA_SDK_MEMORY_TYPE_ANY);
  zqyra_utils_mem_blk_s blk = block(0, ZQYRA_SDK_MEMORY_TYPE_HW_HOST);
  blk.size64 = 300;
  blk.platformKind = 1;
  memcpy(blk.name, "sixteen letters!", 16);  // fills the field, without an end
  ASSERT_EQ(ZQYRA_SDK_Utils_Mem_Alloc(hndl, &blk), 0);
  EXPECT_EQ(blk.phys, reinterpret_cast<uintptr_t>(blk.virt) + FakePlatform::kOffset);

  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Delete(hndl), -1);
  EXPECT_TRUE(log_.has("test memleak[300 byte]: alloc:300 byte, free:0 byte! allocCnt:1 freeCnt:0\n")) << log_.all();

  FakePlatform::failFree = 7;
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_FreeExt(hndl, blk.virt, blk.phys, blk.memType), -1);
  FakePlatform::failFree = 0;
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_FreeExt(hndl, blk.virt, blk.phys, blk.memType), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_FreeExt(hndl, blk.virt, blk.phys, blk.memType), -1);
  EXPECT_EQ(FakePlatform::calls, "alloc 300 1 YRA_sixteen letters!\nfree 300\nfree 300\n");

  blk = block(0, ZQYRA_SDK_MEMORY_TYPE_HW_HOST);
  // Must be refused: cut to 32 bits the size would be 0.
  blk.size64 = 1ull << 32;
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Alloc(hndl, &blk), -1);
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Delete(hndl), 0);
}

TEST_F(UtilsMem, ThreadsShareAHandle) {
  Handle *const hndl = make(ZQYRA_SDK_MEMORY_TYPE_ANY);
  std::vector<std::thread> threads;
  for (int t = 0; t < 8; ++t) {
    threads.emplace_back([hndl, t] {
      // Starts at 1, since size 0 is refused. Odd threads use host memory and even ones platform
      // memory, so each kind is used by four threads at once.
      for (int i = 1; i < 300; ++i) {
        zqyra_utils_mem_blk_s blk = block(i, t % 2 ? ZQYRA_SDK_MEMORY_TYPE_HOST_CPU : ZQYRA_SDK_MEMORY_TYPE_HW_HOST);
        EXPECT_EQ(ZQYRA_SDK_Utils_Mem_CAlloc(hndl, &blk), 0);
        EXPECT_EQ(ZQYRA_SDK_Utils_Mem_FreeExt(hndl, blk.virt, blk.phys, blk.memType), 0);
      }
    });
  }
  for (std::thread &thread : threads) thread.join();
  // An update lost between threads would leave the counts unbalanced and make this fail.
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Delete(hndl), 0) << log_.all();
}

// Operation 0 flushes, 1 invalidates, 2 does both in that order, and 3 is refused. When the flush
// fails, its status is returned unchanged and the invalidate is left out, which could otherwise
// discard data not yet written back.
TEST_F(UtilsMem, CacheOperationsReportAFailedFlush) {
  Handle *const hndl = make(ZQYRA_SDK_MEMORY_TYPE_ANY);
  char memory[8];
  const struct {
    uint32_t operation;
    int failFlush, status;
    const char *calls;
  } cases[] = {
      {0, 0, 0, "flush 8\n"},   {1, 0, 0, "invalidate 8\n"}, {2, 0, 0, "flush 8\ninvalidate 8\n"},
      {0, -3, -3, "flush 8\n"}, {2, -3, -3, "flush 8\n"},    {3, 0, -1, ""},
  };
  for (const auto &c : cases) {
    FakePlatform::calls.clear();
    FakePlatform::failFlush = c.failFlush;
    EXPECT_EQ(ZQYRA_SDK_Utils_Mem_CacheOpExt(hndl, 8, memory, 1, c.operation, 2), c.status) << c.operation;
    EXPECT_EQ(FakePlatform::calls, c.calls) << c.operation;
  }
  FakePlatform::failFlush = 0;
  EXPECT_TRUE(log_.has("unsupport cache op:3\n"));
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_CacheOpExt(hndl, 8, memory, 0, 2, ZQYRA_SDK_MEMORY_TYPE_HOST_CPU), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Delete(hndl), 0);
}

// The global handle is available between Postinit and PreDeinit. With a block out, PreDeinit is
// refused and the same handle remains, so the block can be freed and the call repeated.
TEST_F(UtilsMem, GlobalHandleStaysWhileItsBlocksAreOut) {
  Handle *hndl = nullptr;
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_GetGlobalHdl(&hndl), -1);
  EXPECT_TRUE(log_.has("please call ZQYRA_SDK_Init first\n"));
  ASSERT_EQ(ZQYRA_SDK_Utils_Mem_Postinit(), 0);
  ASSERT_EQ(ZQYRA_SDK_Utils_Mem_GetGlobalHdl(&hndl), 0);
  void *const memory = ZQYRA_SDK_Utils_Mem_AllocCpu(hndl, 8);

  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_PreDeinit(), -1);
  Handle *still = nullptr;
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_GetGlobalHdl(&still), 0);
  EXPECT_EQ(still, hndl);
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_FreeCpu(hndl, memory), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_PreDeinit(), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_GetGlobalHdl(&still), -1);
}

// No fixture here, so the service is not running. The parameters are empty as well, yet the log
// asks for the start: that check comes first.
TEST(UtilsMemStopped, AsksForTheStart) {
  LogCapture log;
  zqyra_utils_mem_prm_s prm{};
  Handle *hndl = nullptr;
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Create(&hndl, &prm), -1);
  EXPECT_TRUE(log.has("Call ZQYRA_SDK_Init First")) << log.all();
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_GetGlobalHdl(&hndl), -1);
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_DeInit(), -1);
}

}  // namespace
