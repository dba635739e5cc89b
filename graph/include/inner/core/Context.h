// The platform that an engine runs on: its configuration, and the switches of its devices.
#pragma once

#include <cstdint>
#include <cstring>

#include "graph/include/kepo_grv.h"

namespace KEPO::GRV {

class Context {
 public:
  Context() = default;
  virtual ~Context();
  Context(const Context &) = delete;
  Context &operator=(const Context &) = delete;

  virtual int32_t set_device(uint32_t device_type, uint32_t switch_flag, uint32_t mask) = 0;
  virtual int32_t get_device_status(uint32_t device_type, uint32_t chip_index);
  virtual int32_t set_chip_id(uint32_t chip_id);
  virtual int32_t get_chip_id();
  // Called before every operation of an engine.
  virtual int32_t activate();
  virtual int32_t set_npu_type(uint32_t type);
  virtual int32_t set_npu_sched_policy(uint32_t policy) = 0;
  virtual int32_t set_npu_mask(uint32_t mask) = 0;

  enum : uint32_t { MAGIC = 0xFE14AA33, DEAD = 0x01EB55CC };
  // The handle may lead to a foreign block, which is no more than bytes.
  __attribute__((no_sanitize("vptr"))) static bool valid(const Context *context) {
    uint32_t magic;
    memcpy(&magic, &context->m_magic, sizeof magic);
    return magic == MAGIC;
  }

  kepo_grv_platform_config_t m_platform_config{};

 private:
  uint32_t m_magic = MAGIC;
};

}  // namespace KEPO::GRV
