// What buffers, matrices and images need to have memory: the core's memory service and the chip's, on the stand-in. A
// test that leaves something taken fails.
#pragma once

#include "sdk/core/memory/utils_mem.h"
#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/utils/utils_rbtree.h"
#include "tests/support/platform.h"

class DataTypes {
 public:
  DataTypes() {
    EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Init(), 0);
    EXPECT_EQ(ZQYRA_SDK_Osa_MutexInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Utils_RbTreeInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Postinit(), 0);
  }
  ~DataTypes() {
    EXPECT_EQ(ZQYRA_SDK_Utils_Mem_PreDeinit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Utils_RbTreeDeInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Osa_MutexDeInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Utils_Mem_DeInit(), 0);
  }
  DataTypes(const DataTypes &) = delete;
  DataTypes &operator=(const DataTypes &) = delete;

 private:
  Platform platform_;
};
