#include "platform/novatek/memory.h"

#include <gtest/gtest.h>

#include <cstring>

#include "platform/host/device_memory.h"
#include "platform/novatek/novatek_api.h"
#include "sdk/core/memory/utils_mem.h"
#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/utils/utils_rbtree.h"
#include "tests/support/platform.h"

namespace {

struct Memory {
  uint64_t phys = 0;
  void *virt = nullptr;
  uint32_t size = 0;

  int take(uint32_t bytes, uint32_t kind = IT_SDK_MEM_NAMED) {
    size = bytes;
    return IT_SDK_memAlloc(&phys, &virt, bytes, kind, "test");
  }
  int giveBack() { return IT_SDK_memFree(phys, virt, size); }
  uint8_t *cpu() const { return static_cast<uint8_t *>(virt); }
  uint8_t *device() const { return nvt_host::deviceView(phys, size); }
};

TEST(PlatformMemory, ViewsMeetOnlyWhenFlushed) {
  const Platform platform;
  Memory memory;
  ASSERT_EQ(memory.take(200), 0);

  memory.cpu()[0] = 1;
  memory.device()[130] = 2;
  EXPECT_NE(memory.device()[0], 1);
  EXPECT_NE(memory.cpu()[130], 2);
  EXPECT_EQ(IT_SDK_memFlush(memory.phys, memory.virt, 200), 0);
  EXPECT_EQ(memory.device()[0], 1);
  EXPECT_EQ(memory.cpu()[130], 2);

  // The flush takes the lines that the range touches, and no others.
  memory.device()[0] = 3;
  memory.device()[70] = 4;
  EXPECT_EQ(IT_SDK_memFlush(memory.phys + 80, memory.cpu() + 80, 1), 0);
  EXPECT_EQ(memory.cpu()[0], 1);
  EXPECT_EQ(memory.cpu()[70], 4);
  EXPECT_EQ(memory.giveBack(), 0);
}

TEST(PlatformMemory, AFlushMayBeTheFirstUseOfTheDevicesView) {
  const Platform platform;
  Memory memory;
  ASSERT_EQ(memory.take(200), 0);
  const uint8_t unset = memory.cpu()[199];
  memory.cpu()[0] = 0;
  EXPECT_EQ(IT_SDK_memFlush(memory.phys, memory.virt, 200), 0);
  EXPECT_EQ(memory.device()[0], 0);
  EXPECT_NE(unset, 0);
  EXPECT_EQ(memory.device()[199], unset);
  EXPECT_EQ(memory.giveBack(), 0);
}

TEST(PlatformMemory, PoolBlocksAreUncachedAndGoBackToThePool) {
  const Platform platform;
  Memory memory;
  ASSERT_EQ(memory.take(100, IT_SDK_MEM_POOL_BLOCK), 0);
  memory.cpu()[99] = 7;
  EXPECT_EQ(memory.device()[99], 7);
  EXPECT_EQ(IT_SDK_memFlush(memory.phys, memory.virt, 100), 0);
  EXPECT_EQ(nvt_host::calls("hd_common_mem_flush_cache"), 0u);

  uint64_t phys = 0;
  uint32_t cached = 1;
  EXPECT_EQ(IT_SDK_memGetVirtInfo(memory.cpu() + 10, &phys, &cached), 0);
  EXPECT_EQ(phys, memory.phys + 10);
  EXPECT_EQ(cached, 0u);

  EXPECT_EQ(memory.giveBack(), 0);
  EXPECT_EQ(nvt_host::calls("hd_common_mem_release_block"), 1u);
  EXPECT_EQ(nvt_host::usage().blocks, 0u);
}

TEST(PlatformMemory, OtherDdrsAreTriedWhenTheNamedOneIsFull) {
  for (const uint32_t kind : {IT_SDK_MEM_NAMED, IT_SDK_MEM_POOL_BLOCK}) {
    const char *const take = kind == IT_SDK_MEM_NAMED ? "hd_common_mem_alloc" : "hd_common_mem_get_block";
    nvt_host::Chip chip;
    chip.ddrs = 3;
    chip.ddrBytes = 1000;
    chip.preferredDdr = 1;
    nvt_host::setChip(chip);
    {
      const Platform platform;
      Memory blocks[4];
      for (int i = 0; i < 3; ++i) EXPECT_EQ(blocks[i].take(600, kind), 0);
      EXPECT_EQ(nvt_host::calls(take), 1u + 2u + 3u);
      EXPECT_EQ(blocks[3].take(600, kind), -1);
      EXPECT_EQ(blocks[3].virt, nullptr);
      for (int i = 0; i < 3; ++i) EXPECT_EQ(blocks[i].giveBack(), 0);
    }
    chip.ddrs = 1;
    chip.preferredDdr = 0;
    nvt_host::setChip(chip);
    {
      const Platform platform;
      Memory tooLarge;
      EXPECT_EQ(tooLarge.take(1001, kind), -1);
      EXPECT_EQ(nvt_host::calls(take), 1u);
    }
    nvt_host::setChip({});
  }
}

TEST(PlatformMemory, AFailingStepLeavesNoBlockTaken) {
  const Platform platform;
  for (const uint32_t kind : {IT_SDK_MEM_NAMED, IT_SDK_MEM_POOL_BLOCK}) {
    int status = -1;
    for (uint32_t step = 0; status != 0; ++step) {
      ASSERT_LT(step, 20u);
      nvt_host::reset();
      nvt_host::failCalls(nullptr, step);
      Memory memory;
      status = memory.take(64, kind);
      if (status == 0) {
        nvt_host::reset();
        EXPECT_EQ(memory.giveBack(), 0);
      }
      EXPECT_EQ(nvt_host::usage().blocks, 0u) << "kind " << kind << ", step " << step;
      EXPECT_EQ(nvt_host::usage().mappings, 0u) << "kind " << kind << ", step " << step;
    }
  }
}

TEST(PlatformMemory, RefusesWhatIsNoPlatformMemory) {
  const Platform platform;
  uint64_t phys = 5;
  uint32_t cached = 5;
  void *virt = nullptr;
  char heap[64];
  nvt_host::reset();
  EXPECT_EQ(IT_SDK_memAlloc(&phys, &virt, 0, IT_SDK_MEM_NAMED, "x"), -1);
  EXPECT_EQ(IT_SDK_memAlloc(nullptr, &virt, 8, IT_SDK_MEM_NAMED, "x"), -1);
  EXPECT_EQ(IT_SDK_memAlloc(&phys, nullptr, 8, IT_SDK_MEM_NAMED, "x"), -1);
  EXPECT_EQ(IT_SDK_memFree(1, nullptr, 8), -1);
  EXPECT_EQ(IT_SDK_memFlush(0, heap, 8), -1);
  EXPECT_EQ(nvt_host::calls(), 0u);

  EXPECT_EQ(IT_SDK_memFree(1, heap, 8), -1);
  EXPECT_EQ(IT_SDK_memFreeVa(heap), -1);
  EXPECT_EQ(IT_SDK_memFlush(1, heap, 8), -1);
  EXPECT_EQ(IT_SDK_memGetVirtInfo(heap, &phys, &cached), -1);
  EXPECT_EQ(phys, 5u);
  EXPECT_EQ(cached, 5u);
  EXPECT_EQ(IT_SDK_memMap(12345, 8), nullptr);
  EXPECT_EQ(IT_SDK_memInvalidate(0, nullptr, 0), 0);
}

TEST(PlatformMemory, RefusesBeforeThePlatformIsStarted) {
  Memory memory;
  EXPECT_EQ(memory.take(64), -1);
  EXPECT_EQ(memory.virt, nullptr);
  char heap[8];
  EXPECT_EQ(IT_SDK_memFlush(1, heap, 8), -1);
}

TEST(PlatformMemory, MapsRangesAndFreesByAddressAlone) {
  const Platform platform;
  Memory memory;
  ASSERT_EQ(memory.take(4096), 0);
  void *const mapped = IT_SDK_memMap(memory.phys + 100, 50);
  ASSERT_NE(mapped, nullptr);
  memset(mapped, 9, 50);
  EXPECT_EQ(memory.device()[149], 9);
  EXPECT_EQ(IT_SDK_memUnMap(mapped, 50), 0);
  EXPECT_NE(IT_SDK_memUnMap(mapped, 50), 0);
  EXPECT_EQ(IT_SDK_memFreeVa(memory.virt), 0);
}

TEST(PlatformMemory, ServesTheCoresMemoryHandles) {
  ASSERT_EQ(ZQYRA_SDK_Utils_Mem_Init(), 0);
  ASSERT_EQ(ZQYRA_SDK_Osa_MutexInit(), 0);
  ASSERT_EQ(ZQYRA_SDK_Utils_RbTreeInit(), 0);
  zqyra_utils_mem_prm_s prm{};
  prm.treeMode = 1;
  prm.memType = ZQYRA_SDK_MEMORY_TYPE_HW_HOST;
  strcpy(prm.name, "test");
  zqyra_utils_mem_hndl_s *handle = nullptr;
  ASSERT_EQ(ZQYRA_SDK_Utils_Mem_Create(&handle, &prm), 0);
  zqyra_utils_mem_blk_s block{};
  block.size = 100;
  block.platformKind = IT_SDK_MEM_NAMED;
  EXPECT_NE(ZQYRA_SDK_Utils_Mem_Alloc(handle, &block), 0);
  {
    const Platform platform;
    ASSERT_EQ(ZQYRA_SDK_Utils_Mem_Alloc(handle, &block), 0);
    static_cast<char *>(block.virt)[99] = 5;
    EXPECT_EQ(ZQYRA_SDK_Utils_Mem_FlushCache(handle, 100, block.virt, block.phys), 0);
    EXPECT_EQ(nvt_host::deviceView(block.phys, 100)[99], 5);
    EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Free(handle, block.virt, block.phys), 0);
  }
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Delete(handle), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_RbTreeDeInit(), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_MutexDeInit(), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_DeInit(), 0);
}

}  // namespace
