#include <gtest/gtest.h>

#include <vector>

#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/utils/utils_vio.h"
#include "sdk/core/utils/utils_vpp.h"
#include "tests/support/log_capture.h"

namespace {

std::string calls;
int createStatus = 0;
int context = 0;

int note(const char *call) {
  calls += call;
  return 0;
}

const zqyra_utils_vio_ops_s kVio = {
    [] { return note("init "); },
    [] { return note("deinit "); },
    [](void **out, const void *) {
      *out = &context;
      note("create ");
      return createStatus;
    },
    [](void *of) { return of == &context ? note("destroy ") : -1; },
    [](void *of, void *) { return of == &context ? note("config ") : -1; },
    [](void *, void *frame) { return frame ? note("frame ") : -1; },
};

const zqyra_utils_vpp_ops_s kVpp = {
    [] { return note("init "); },
    [](void **, const void *) { return note("create "); },
    [](void *, const zqyra_utils_vpp_request_s *) { return note("process "); },
    [](void *, void *a, void *, void *, void *d) { return a < d ? note("cut ") : -1; },
    [](void *, void *, void *) { return note("release "); },
};

class FrontEnds : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_EQ(ZQYRA_SDK_Osa_MutexInit(), 0);
    ASSERT_EQ(ZQYRA_SDK_Utils_Vio_Init(), 0);
    ASSERT_EQ(ZQYRA_SDK_Utils_Vpp_Init(), 0);
    calls.clear();
    createStatus = 0;
  }
  void TearDown() override {
    yra::vioBackEnds[1] = nullptr;
    yra::vppBackEnds[2] = nullptr;
    EXPECT_EQ(ZQYRA_SDK_Utils_VppDeInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Utils_VioDeInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Osa_MutexDeInit(), 0);
  }

  LogCapture log_;
};

TEST_F(FrontEnds, CreateNothingWithoutABackEnd) {
  for (uint32_t type = 0; type < 6; ++type) {
    zqyra_utils_vio_s *vio = nullptr;
    zqyra_utils_vpp_s *vpp = nullptr;
    log_.clear();
    EXPECT_EQ(ZQYRA_SDK_Utils_Vio_Create(&vio, &type), -1);
    EXPECT_EQ(ZQYRA_SDK_Utils_Vpp_Create(&vpp, &type), -1);
    EXPECT_TRUE(log_.has("ASSERT (ZQYRA_SDK_Utils_Vio_Create|"));
    EXPECT_TRUE(log_.has("ASSERT (ZQYRA_SDK_Utils_Vpp_Create|"));
    EXPECT_EQ(log_.has("ASSERT (ZQYRA_SDK_Utils_Vio_GetFunc|"), type >= 2);
    EXPECT_EQ(log_.has("ASSERT (ZQYRA_SDK_Utils_Vpp_GetFunc|"), type >= 4);
  }
}

TEST_F(FrontEnds, VioDrivesItsBackEnd) {
  yra::vioBackEnds[1] = &kVio;
  const uint32_t type = 1;
  zqyra_utils_vio_s *vio = nullptr;
  createStatus = 5;
  EXPECT_EQ(ZQYRA_SDK_Utils_Vio_Create(&vio, &type), -1);
  EXPECT_EQ(calls, "init create deinit ");

  calls.clear();
  createStatus = 0;
  ASSERT_EQ(ZQYRA_SDK_Utils_Vio_Create(&vio, &type), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_Vio_Config(vio, nullptr), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_Vio_SendFrame(vio, vio), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_Vio_SendFrame(vio, nullptr), -1);
  EXPECT_EQ(ZQYRA_SDK_Utils_Vio_Delete(vio), -1);
  EXPECT_EQ(calls, "init create config frame destroy deinit ");
}

TEST_F(FrontEnds, VppRefusesRotationsThatDoNotFit) {
  yra::vppBackEnds[2] = &kVpp;
  const uint32_t type = 2;
  zqyra_utils_vpp_s *vpp = nullptr;
  ASSERT_EQ(ZQYRA_SDK_Utils_Vpp_Create(&vpp, &type), 0);

  const struct {
    int32_t inNums;
    uint32_t mode, width, height;
    int result;
  } cases[] = {
      {0, 0, 640, 480, -1}, {1, 0, 640, 480, 0},  {1, 1, 640, 480, 0}, {1, 2, 480, 640, -1}, {1, 3, 480, 640, 0},
      {1, 7, 640, 480, -1}, {1, 8, 640, 480, -1}, {1, 8, 100, 100, 0}, {2, 8, 640, 480, 0},
  };
  for (const auto &c : cases) {
    const uint32_t source[8] = {640, 480, 0, 0, 0, 0, 0, c.mode};
    const uint32_t destination[2] = {c.width, c.height};
    calls.clear();
    EXPECT_EQ(ZQYRA_SDK_Utils_Vpp_Process(vpp, c.inNums, source, destination), c.result) << c.mode << " " << c.width;
    EXPECT_EQ(calls, c.result == 0 ? "process " : "");
  }
  EXPECT_TRUE(log_.has("UnSupport rotate mode:8\n"));
  EXPECT_EQ(ZQYRA_SDK_Utils_Vpp_Delete(vpp), -1);
}

}  // namespace
