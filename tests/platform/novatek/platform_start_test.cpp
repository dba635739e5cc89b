#include "platform/novatek/platform_start.h"

#include <gtest/gtest.h>

#include <cstdio>

#include "platform/host/nvt_host.h"
#include "sdk/core/osa/osa_mutex.h"
#include "tests/support/log_capture.h"

namespace {

class PlatformStart : public testing::Test {
 protected:
  void SetUp() override {
    nvt_host::reset();
    ASSERT_EQ(ZQYRA_SDK_Osa_MutexInit(), 0);
  }
  void TearDown() override {
    EXPECT_EQ(nvt_host::usage().services, 0u);
    EXPECT_EQ(ZQYRA_SDK_Osa_MutexDeInit(), 0);  // -1 when a configuration object is left
  }
  LogCapture log_;
};

struct IniFile {
  IniFile() {
    FILE *const file = fopen(path, "w");
    fputs("[platform]\nkey = 1\n", file);
    fclose(file);
  }
  ~IniFile() { remove(path); }
  const char *path = "platform_start_test.ini";
};

TEST_F(PlatformStart, RunsUntilTheLastUserLeaves) {
  const IniFile file;
  EXPECT_EQ(ZQYRA_SDK_PlatformDeinit(), -1);
  EXPECT_TRUE(log_.has("invalid refCnt:0\n"));
  EXPECT_EQ(ZQYRA_SDK_PlatformInit(file.path), 0);
  // The second start needs no file and raises the count to 2, so the first stop below must leave
  // services running.
  EXPECT_EQ(ZQYRA_SDK_PlatformInit(nullptr), 0);
  EXPECT_TRUE(log_.has("(ZQYRA_SDK_PlatformInit):Module plat refCnt:2\n"));
  EXPECT_EQ(ZQYRA_SDK_PlatformDeinit(), 0);
  EXPECT_NE(nvt_host::usage().services, 0u);
  EXPECT_EQ(ZQYRA_SDK_PlatformDeinit(), 0);
  EXPECT_EQ(ZQYRA_SDK_PlatformDeinit(), -1);
}

TEST_F(PlatformStart, AFailedStartCanBeTriedAgain) {
  const IniFile file;
  EXPECT_EQ(ZQYRA_SDK_PlatformInit("missing.ini"), -1);
  // Only the first such call fails, and its status has to reach the caller unchanged. The start
  // after that succeeds.
  nvt_host::failCalls("vendor_ive_init", 0, 1, -33);
  EXPECT_EQ(ZQYRA_SDK_PlatformInit(file.path), -33);
  EXPECT_TRUE(log_.has("(platInit|"));
  EXPECT_EQ(ZQYRA_SDK_PlatformInit(nullptr), 0);
  EXPECT_EQ(ZQYRA_SDK_PlatformDeinit(), 0);
}

}  // namespace
