// The memory service with what it needs, and platform memory that is ordinary memory.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <mutex>
#include <string>

#include "sdk/core/memory/utils_mem.h"
#include "sdk/core/memory/utils_mem_backend.h"
#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/utils/utils_rbtree.h"
#include "tests/support/log_capture.h"

// Replaces the platform's memory functions for its lifetime and restores the former ones
// afterwards. Blocks come from malloc, and the calls are written down as text for tests to
// compare.
class FakePlatform {
 public:
  // The member is initialised before the body runs, so it holds the functions that were registered
  // earlier, or null if there were none.
  FakePlatform() : before_(registered()) { ZQYRA_SDK_Utils_Mem_RegPlatform(&kFunctions); }
  ~FakePlatform() { ZQYRA_SDK_Utils_Mem_RegPlatform(before_); }

  static constexpr uint64_t kOffset = 0x1000000000;  // from an address for the processor to one for devices

  inline static std::string calls;
  // A value other than 0 is returned as the error of free or flush. SetUp does not reset them, so
  // a test that sets one has to put it back.
  inline static int failFree = 0, failFlush = 0;

 private:
  // The functions themselves are what the back end makes for a handle.
  static const zqyra_utils_mem_platform_s *registered() {
    const zqyra_utils_mem_ops_s *ops = nullptr;
    void *functions = nullptr;
    ZQYRA_SDK_Utils_Mem_GetFunc(ZQYRA_SDK_MEMORY_TYPE_HW_HOST, &ops);
    if (ops) ops->create(&functions, nullptr);
    return static_cast<const zqyra_utils_mem_platform_s *>(functions);
  }
  static void note(const std::string &call) {
    // One lock for the process, as calls is shared and blocks may be handled by several threads.
    static std::mutex lock;
    std::lock_guard<std::mutex> guard(lock);
    calls += call + "\n";
  }
  static int alloc(uint64_t *phys, void **virt, uint32_t size, uint32_t kind, const char *name) {
    note("alloc " + std::to_string(size) + " " + std::to_string(kind) + " " + name);
    *virt = malloc(size);
    *phys = reinterpret_cast<uintptr_t>(*virt) + kOffset;
    return 0;
  }
  static int free(uint64_t, void *virt, uint32_t size) {
    note("free " + std::to_string(size));
    // Returns before the memory is released, so after a failed free the block is still valid.
    if (failFree) return failFree;
    ::free(virt);
    return 0;
  }
  static int flush(uint64_t, void *, uint32_t size) {
    note("flush " + std::to_string(size));
    return failFlush;
  }
  static int invalidate(uint64_t, void *, uint32_t size) {
    note("invalidate " + std::to_string(size));
    return 0;
  }
  static constexpr zqyra_utils_mem_platform_s kFunctions{alloc, free, flush, invalidate};

  const zqyra_utils_mem_platform_s *const before_;
};

class MemService : public testing::Test {
 protected:
  void SetUp() override {
    FakePlatform::calls.clear();
    ASSERT_EQ(ZQYRA_SDK_Utils_Mem_Init(), 0);
    ASSERT_EQ(ZQYRA_SDK_Osa_MutexInit(), 0);
    ASSERT_EQ(ZQYRA_SDK_Utils_RbTreeInit(), 0);
  }
  void TearDown() override {
    EXPECT_EQ(ZQYRA_SDK_Utils_RbTreeDeInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Osa_MutexDeInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Utils_Mem_DeInit(), 0);
  }

  // Names that are too long are cut to the field.
  static zqyra_utils_mem_hndl_s *make(uint32_t memType, const char *name = "test") {
    zqyra_utils_mem_prm_s prm{};
    prm.treeMode = 1;
    snprintf(prm.name, sizeof prm.name, "%s", name);
    prm.memType = memType;
    zqyra_utils_mem_hndl_s *hndl = nullptr;
    EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Create(&hndl, &prm), 0);
    return hndl;
  }

  // Members are built before SetUp and destroyed after TearDown, so the fake functions stay
  // registered until the service has stopped, and the log is captured throughout.
  LogCapture log_;
  FakePlatform platform_;
};
