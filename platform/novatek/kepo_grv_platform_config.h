// The description of the platform that a caller hands to a context, an engine or a utility handle.
#pragma once

#include <cstddef>
#include <cstdint>

enum : int32_t { PLATFORM_TYPE = 92 };  // the only platform that this library is built for

// Copied as a whole wherever it goes.
struct kepo_grv_platform_config_t {
  uint32_t struct_size;
  int32_t platform_type;  // 0: no accelerators
  char engine_graph_name[16];
  uint32_t batch_size;
  uint32_t npu_sched;  // 1: core_mask holds
  uint32_t core_mask;
  uint32_t reserved0;
  uint32_t device_switch_set;  // 1: the words of device_switch hold; else the defaults do
  uint32_t device_switch[5];   // one bit for each chip, in the order of the device types
  uint32_t reserved1[3];
};
static_assert(sizeof(kepo_grv_platform_config_t) == 76);
static_assert(offsetof(kepo_grv_platform_config_t, batch_size) == 24);
static_assert(offsetof(kepo_grv_platform_config_t, device_switch_set) == 40);
