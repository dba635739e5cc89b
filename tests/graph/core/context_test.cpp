// Contexts: the platform's configuration and its switches.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>

#include "graph/include/kepo_grv.h"
#include "tests/support/alg_log_capture.h"

namespace {

using Switches = std::array<uint32_t, 5>;

// Gives each test a fresh default context and checks that it can be destroyed at the end, also
// after refused calls.
class ContextFunctions : public testing::Test {
 protected:
  ContextFunctions() { EXPECT_EQ(KEPO_GRV_Ctx_CreateDefault(&ctx_), 0); }
  ~ContextFunctions() override { EXPECT_EQ(KEPO_GRV_Ctx_Destroy(ctx_), 0); }

  const kepo_grv_platform_config_t &config() { return *KEPO_GRV_Ctx_GetCfg(ctx_); }
  // Copies the switches into an array, which can be compared as a whole.
  Switches switches() {
    Switches copy;
    std::copy_n(config().device_switch, copy.size(), copy.begin());
    return copy;
  }

  AlgLogCapture log_;
  kepo_ctx_t ctx_ = nullptr;
};

}  // namespace

TEST_F(ContextFunctions, CopiesItsConfiguration) {
  EXPECT_EQ(config().struct_size, 76u);
  EXPECT_EQ(config().platform_type, 92);
  EXPECT_EQ(config().batch_size, 1u);
  // Lets warnings through for this test. The level belongs to the log module, not to the context,
  // so the former one is put back at the end.
  const uint32_t level = ZQYRA_ALG_Log_SetModuleLevel("zqgrv", ZQYRA_ALG_LOG_WARNING);
  struct Case {
    int32_t type;
    int32_t kept;
    const char *log;
  };
  // A platform that does not fit is logged, but the context is still created. Type 10 is turned
  // into 9, also in the caller's record.
  for (const Case &c : {Case{92, 92, ""},
                        {10, 9, "platform_type:9 is not equal to PLATFORM_TYPE:92\n"},
                        {0, 0, "platform_type:0 is not equal to PLATFORM_TYPE:92\n"}}) {
    kepo_grv_platform_config_t record{};
    record.platform_type = c.type;
    record.batch_size = 7;
    log_.take();
    kepo_ctx_t ctx = nullptr;
    ASSERT_EQ(KEPO_GRV_Ctx_Create(&ctx, &record), 0);
    const std::string log = log_.take();
    EXPECT_NE(log.find(c.log), std::string::npos) << log;
    EXPECT_EQ(log.empty(), *c.log == 0);
    EXPECT_EQ(record.platform_type, c.kept);
    // Changing the record afterwards must not reach the context, which keeps its 7.
    record.batch_size = 8;
    EXPECT_EQ(KEPO_GRV_Ctx_GetCfg(ctx)->platform_type, c.kept);
    EXPECT_EQ(KEPO_GRV_Ctx_GetCfg(ctx)->batch_size, 7u);
    EXPECT_EQ(KEPO_GRV_Ctx_Destroy(ctx), 0);
  }
  ZQYRA_ALG_Log_SetModuleLevel("zqgrv", level);
}

TEST_F(ContextFunctions, Devices) {
  struct Case {
    uint32_t type, flag, mask;
    int32_t status;
    Switches switches;
    const char *log;
  };
  // The cases share one context, so their order counts: each row lists the switches left by all
  // rows so far. 0x600 with mask 6 sets the first two to 1 and 6, 0x300 puts its mask 2 in the
  // last, and 0x100 with flag 0 clears only the first. 0x500 changes core_mask instead, and 0x700
  // fails without a message.
  for (const Case &c : {Case{0x500, 0, 5, -1, {}, "not support switch_flag==0\n"},
                        {0x500, 1, 0, -1, {}, "Unsupported core_mask:0x0\n"},
                        {0x500, 1, 3, 0, {}, ""},
                        {0x700, 1, 1, -1, {}, ""},
                        {0x100, 2, 1, -1, {}, "switch_flag is 2 which only support 0/1\n"},
                        {0x600, 1, 6, 0, {1, 6, 0, 0, 0}, ""},
                        {0x601, 0, 0xFF, 0, {1, 6, 0, 0, 0}, ""},
                        {0x300, 1, 2, 0, {1, 6, 0, 0, 2}, ""},
                        {0x100, 0, 1, 0, {0, 6, 0, 0, 2}, ""}}) {
    log_.take();
    EXPECT_EQ(KEPO_GRV_Ctx_SetDevice(ctx_, c.type, c.flag, c.mask), c.status) << std::hex << c.type;
    EXPECT_EQ(switches(), c.switches) << std::hex << c.type;
    const std::string log = log_.take();
    EXPECT_NE(log.find(c.log), std::string::npos) << log;
    // An empty text is found in any log, so silence needs a check of its own.
    EXPECT_EQ(log.empty(), *c.log == 0) << log;
  }
  EXPECT_EQ(config().core_mask, 3u);
  // The mask 6 has bit 1 set and bit 0 clear: asking for core 1 gives 2, for core 0 gives 0.
  EXPECT_EQ(KEPO_GRV_Ctx_GetDeviceStatus(ctx_, 0x600, 1), 2);
  EXPECT_EQ(KEPO_GRV_Ctx_GetDeviceStatus(ctx_, 0x600, 0), 0);
}

// No device has been set here, so these are the defaults. An unknown type gives -1, which differs
// from the 0 of a device that is off.
TEST_F(ContextFunctions, DevicesAtFirst) {
  EXPECT_EQ(KEPO_GRV_Ctx_GetDeviceStatus(ctx_, 0x500, 9), 1);
  EXPECT_EQ(KEPO_GRV_Ctx_GetDeviceStatus(ctx_, 0x100, 0), 1);
  EXPECT_EQ(KEPO_GRV_Ctx_GetDeviceStatus(ctx_, 0x100, 1), 0);
  EXPECT_EQ(KEPO_GRV_Ctx_GetDeviceStatus(ctx_, 0x602, 0), 0);
  EXPECT_EQ(KEPO_GRV_Ctx_GetDeviceStatus(ctx_, 0x501, 0), -1);
}

TEST_F(ContextFunctions, Npu) {
  // A mask is refused while the scheduling policy is 0, so policy 1 has to be set first. Policy 2
  // is accepted too, but the configuration then shows 0.
  EXPECT_EQ(KEPO_GRV_Ctx_SetNpuMask(ctx_, 3), -1);
  EXPECT_NE(log_.take().find("npu_sched:0x0 invalid!"), std::string::npos);
  EXPECT_EQ(KEPO_GRV_Ctx_SetNpuSchedPolicy(ctx_, 1), 0);
  EXPECT_EQ(KEPO_GRV_Ctx_SetNpuMask(ctx_, 3), 0);
  EXPECT_EQ(config().core_mask, 3u);
  EXPECT_EQ(KEPO_GRV_Ctx_SetNpuSchedPolicy(ctx_, 2), 0);
  EXPECT_EQ(config().npu_sched, 0u);

  EXPECT_EQ(KEPO_GRV_Ctx_SetNpuType(ctx_, 0x500), 0);
  EXPECT_EQ(KEPO_GRV_Ctx_SetNpuType(ctx_, 1), -1);
  EXPECT_EQ(KEPO_GRV_Ctx_SetChipId(ctx_, 0), 0);
  EXPECT_EQ(KEPO_GRV_Ctx_SetChipId(ctx_, 1), -1);
  // Starts at 9, so that a call which writes nothing is noticed.
  uint32_t chip = 9;
  EXPECT_EQ(KEPO_GRV_Ctx_GetChipId(ctx_, &chip), 0);
  EXPECT_EQ(chip, 0u);
}

TEST_F(ContextFunctions, Refusals) {
  for (const int32_t batch : {0, -3}) EXPECT_EQ(KEPO_GRV_Ctx_SetBatchSize(ctx_, batch), -1);
  EXPECT_EQ(config().batch_size, 1u);
  EXPECT_EQ(KEPO_GRV_Ctx_SetBatchSize(nullptr, 1), -1);
  EXPECT_NE(log_.take().find("input ctx is null\n"), std::string::npos);
  EXPECT_EQ(KEPO_GRV_Ctx_GetCfg(nullptr), nullptr);

  // Zeroed memory that is no context: a handle must be recognised by its content, not only by
  // being non-null.
  uint64_t foreign[64] = {};
  for (void *const handle : {static_cast<void *>(nullptr), static_cast<void *>(foreign)}) {
    EXPECT_EQ(KEPO_GRV_Ctx_Destroy(static_cast<kepo_ctx_t>(handle)), -1);
    EXPECT_NE(log_.take().find("param platform_context is null or invalid\n"), std::string::npos);
  }
}
