// The records that come with a network from the layers above.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/novatek/kepo_grv_platform_config.h"

constexpr uint32_t GRV_MEM_EXTEND_GUARD = 0x13245768;

// Stands in platform memory directly in front of every network blob.
struct grv_mem_extend_head_s {
  uint64_t virt;  // of this head, which is the start of the block
  uint64_t phys;
  uint32_t guard;
  uint32_t reserved[11];
};
static_assert(sizeof(grv_mem_extend_head_s) == 64);

// How an inference engine is to be made. Zeroed as a whole before it is filled.
struct fyn_infer_cfg_t {
  const kepo_grv_platform_config_t *platform_config;  // may be null
  uint64_t reserved0[3];
  void *plat_priv;  // of the graph's node
  int32_t time_steps;
  uint32_t outputDatatype;  // 0, or 1: fixed-point outputs
  int32_t max_roi_frame_cnt;
  int32_t model_priority;
  void *algutils_handle;  // converts data types; may be null
  int32_t is_llm;
  uint32_t reserved1[15];
};
static_assert(sizeof(fyn_infer_cfg_t) == 128);
static_assert(offsetof(fyn_infer_cfg_t, plat_priv) == 32);
static_assert(offsetof(fyn_infer_cfg_t, outputDatatype) == 44);
static_assert(offsetof(fyn_infer_cfg_t, algutils_handle) == 56);

// What an engine can do.
struct NpuCaps {
  uint32_t head[4];
  uint32_t reserved0[512];
  uint32_t tail0;
  uint32_t data_order;  // above 1: not supported by the graph
  uint32_t tail1[2];
  uint32_t reserved1[120];
};
static_assert(sizeof(NpuCaps) == 2560);
static_assert(offsetof(NpuCaps, data_order) == 2068);
