// Contexts and their plain functions.
#include "graph/src/utils/log.h"

#include "graph/include/inner/core/Context.h"

#include <algorithm>
#include <iterator>
#include <memory>

namespace KEPO::GRV {

namespace {

// The devices that can be switched, in the order of their words in the configuration.
struct DeviceSwitch {
  uint32_t device_type;
  uint32_t otherwise;  // while the configuration has no values
};
constexpr DeviceSwitch kSwitches[] = {
    {GRV_DEVICE_ARM, 1}, {GRV_DEVICE_NUE2, 1}, {GRV_DEVICE_GFX, 0}, {GRV_DEVICE_IVE, 0}, {GRV_DEVICE_DSP, 0},
};
static_assert(std::size(kSwitches) == std::size(kepo_grv_platform_config_t{}.device_switch));

constexpr size_t kNoSwitch = std::size(kSwitches);

size_t switchOf(uint32_t device_type) {
  const auto found = std::find_if(std::begin(kSwitches), std::end(kSwitches),
                                  [=](const DeviceSwitch &each) { return each.device_type == device_type; });
  return static_cast<size_t>(found - kSwitches);
}

bool isDevice(uint32_t device_type) {
  return device_type == GRV_SPP_NPU || switchOf(device_type) != kNoSwitch;
}

}  // namespace

Context::~Context() {
  *const_cast<volatile uint32_t *>(&m_magic) = DEAD;  // a handle that is used once more shall be refused
}

int32_t Context::get_device_status(uint32_t device_type, uint32_t chip_index) {
  if (device_type == GRV_SPP_NPU) return 1;
  const size_t i = switchOf(device_type);
  if (i == kNoSwitch) return -1;
  const bool set = m_platform_config.device_switch_set == 1;
  const uint32_t chips = set ? m_platform_config.device_switch[i] : kSwitches[i].otherwise;
  return static_cast<int32_t>(chips & 1u << chip_index % 32);
}

int32_t Context::set_chip_id(uint32_t chip_id) {
  if (chip_id == 0) return KEPO_GRV_SOK;
  ALG_LOG_WARN("platform %d only support soc mode, so set chip id(%u) doesn't work\n", m_platform_config.platform_type,
               chip_id);
  return -1;
}

int32_t Context::get_chip_id() {
  return 0;
}

int32_t Context::activate() {
  get_chip_id();
  return KEPO_GRV_SOK;
}

int32_t Context::set_npu_type(uint32_t type) {
  if (type == GRV_SPP_NPU) return KEPO_GRV_SOK;
  ALG_LOG_WARN("platform %d only have type GRV_SPP_NPU, so set npu-type (%d) doesn't work\n",
               m_platform_config.platform_type, static_cast<int>(type));
  return -1;
}

class novatekDevice : public Context {
 public:
  novatekDevice() {
    m_platform_config.struct_size = sizeof m_platform_config;
    m_platform_config.platform_type = PLATFORM_TYPE;
    m_platform_config.batch_size = 1;
  }
  explicit novatekDevice(const kepo_grv_platform_config_t &config) { m_platform_config = config; }

  int32_t set_device(uint32_t device_type, uint32_t switch_flag, uint32_t mask) override;
  int32_t set_npu_sched_policy(uint32_t policy) override {
    m_platform_config.npu_sched = policy == NPU_SCHED_POLICY_MASK;
    return KEPO_GRV_SOK;
  }
  int32_t set_npu_mask(uint32_t mask) override;
};

int32_t novatekDevice::set_device(uint32_t device_type, uint32_t switch_flag, uint32_t mask) {
  if (device_type == GRV_SPP_NPU) {
    if (mask == 0) {
      ALG_LOG_ERR("Unsupported core_mask:0x%x\n", mask);
      return -1;
    }
    m_platform_config.core_mask = mask;
    return KEPO_GRV_SOK;
  }
  const size_t i = switchOf(device_type);
  if (i == kNoSwitch) {
    ALG_LOG_ERR("Unsupported case:%x\n", device_type);
    return -1;
  }
  if (m_platform_config.device_switch_set != 1) {
    m_platform_config.device_switch_set = 1;
    std::transform(std::begin(kSwitches), std::end(kSwitches), m_platform_config.device_switch,
                   [](const DeviceSwitch &each) { return each.otherwise; });
  }
  m_platform_config.device_switch[i] = switch_flag ? mask : 0;
  return KEPO_GRV_SOK;
}

int32_t novatekDevice::set_npu_mask(uint32_t mask) {
  if (m_platform_config.npu_sched == 1) return set_device(GRV_SPP_NPU, 1, mask);
  ALG_LOG_ERR("npu_sched:0x%x invalid! Please call GRV_Ctx_SetNpuSchedPolicy(NPU_SCHED_POLICY_MASK) first\n",
              m_platform_config.npu_sched);
  return -1;
}

}  // namespace KEPO::GRV

using namespace KEPO::GRV;

#define CHECK_CTX(ctx) GRV_CHECK_TEXT(ctx, "input ctx is null")

int32_t KEPO_GRV_Ctx_Create(kepo_ctx_t *ctx, kepo_grv_platform_config_t *config) {
  if (!ctx || !config) return -1;
  if (config->platform_type == 10) config->platform_type = 9;
  if (config->platform_type != PLATFORM_TYPE) {
    ALG_LOG_WARN("platform_config.platform_type:%d is not equal to PLATFORM_TYPE:%d\n", config->platform_type,
                 PLATFORM_TYPE);
  }
  return guarded([=] {
    *ctx = new novatekDevice(*config);
    return int{KEPO_GRV_SOK};
  });
}

int32_t KEPO_GRV_Ctx_CreateDefault(kepo_ctx_t *ctx) {
  if (!ctx) return -1;
  return guarded([=] {
    *ctx = new novatekDevice;
    return int{KEPO_GRV_SOK};
  });
}

int32_t KEPO_GRV_Ctx_Destroy(kepo_ctx_t platform_context) {
  GRV_CHECK_TEXT(platform_context && Context::valid(platform_context), "param platform_context is null or invalid");
  delete platform_context;
  return KEPO_GRV_SOK;
}

kepo_grv_platform_config_t *KEPO_GRV_Ctx_GetCfg(kepo_ctx_t ctx) {
  if (ctx) return &ctx->m_platform_config;
  ALG_LOG_ERR("input ctx is null\n");
  return nullptr;
}

int32_t KEPO_GRV_Ctx_SetBatchSize(kepo_ctx_t ctx, int32_t batch_size) {
  CHECK_CTX(ctx);
  if (batch_size <= 0) {
    ALG_LOG_ERR("param batch_size:%d <= 0\n", batch_size);
    return -1;
  }
  ctx->m_platform_config.batch_size = static_cast<uint32_t>(batch_size);
  return KEPO_GRV_SOK;
}

int32_t KEPO_GRV_Ctx_SetDevice(kepo_ctx_t ctx, uint32_t device_type, uint32_t switch_flag, uint32_t mask) {
  CHECK_CTX(ctx);
  GRV_CHECK_TEXT(device_type != GRV_SPP_NPU || switch_flag != 0,
                 "platform only support 1 npu , not support switch_flag==0");
  if (!isDevice(device_type)) return -1;
  if (switch_flag > 1) {
    ALG_LOG_ERR("switch_flag is %d which only support 0/1\n", static_cast<int>(switch_flag));
    return -1;
  }
  return ctx->set_device(device_type, switch_flag, mask);
}

int32_t KEPO_GRV_Ctx_GetDeviceStatus(kepo_ctx_t ctx, uint32_t device_type, uint32_t chip_index) {
  CHECK_CTX(ctx);
  return ctx->get_device_status(device_type, chip_index);
}

int32_t KEPO_GRV_Ctx_SetChipId(kepo_ctx_t ctx, uint32_t chip_id) {
  CHECK_CTX(ctx);
  return ctx->set_chip_id(chip_id);
}

int32_t KEPO_GRV_Ctx_GetChipId(kepo_ctx_t ctx, uint32_t *chip_id) {
  CHECK_CTX(ctx);
  if (!chip_id) return -1;
  *chip_id = static_cast<uint32_t>(ctx->get_chip_id());
  return KEPO_GRV_SOK;
}

int32_t KEPO_GRV_Ctx_SetNpuType(kepo_ctx_t ctx, uint32_t npu_type) {
  CHECK_CTX(ctx);
  return ctx->set_npu_type(npu_type);
}

int32_t KEPO_GRV_Ctx_SetNpuSchedPolicy(kepo_ctx_t ctx, uint32_t policy) {
  CHECK_CTX(ctx);
  return ctx->set_npu_sched_policy(policy);
}

int32_t KEPO_GRV_Ctx_SetNpuMask(kepo_ctx_t ctx, uint32_t mask) {
  CHECK_CTX(ctx);
  return ctx->set_npu_mask(mask);
}
