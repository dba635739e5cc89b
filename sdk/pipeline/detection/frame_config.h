// What a frame may bring along for its algorithms, beside its picture. The records are those of whoever put the frame.
#pragma once

#include <cstdint>

#include "sdk/include/zqyra_kmt.h"

enum : uint32_t { ZQYRA_SDK_MAX_REGION_FILTERS = 6 };

extern "C" {

// ZQYRA_SDK_DATA_REGION_FILTER. The points are in pixels.
struct zqyra_sdk_region_table_s {
  uint32_t cameraId;
  uint32_t count;
  zqyra_kmt_region_filter_t entries[ZQYRA_SDK_MAX_REGION_FILTERS];
};

struct zqyra_opu_frame_rule_cfg_s {
  uint32_t size;  // 128
  uint32_t value;
  zqyra_kmt_rule_t *rules;
  uint32_t rule_num;
  uint32_t reserved[27];
};
static_assert(sizeof(zqyra_opu_frame_rule_cfg_s) == 128);

enum zqyra_opu_frame_mode_e : uint32_t {
  ZQYRA_OPU_FRAME_MODE_VIDEO = 4,
  ZQYRA_OPU_FRAME_MODE_PICTURE = 8,  // objects outside the regions are never kept
};

// ZQYRA_SDK_DATA_ALG_COMMON. Any pointer may be null.
struct zqyra_opu_alg_comm_s {
  uint32_t mode;  // zqyra_opu_frame_mode_e
  void *radar;
  zqyra_opu_frame_rule_cfg_s *rule_cfg;
  uint32_t ext_valid;
  uint64_t ext_value;  // for the detector
  uint32_t ext_word;
  zqyra_kmt_region_filter_t *region_filter;
};

}  // extern "C"
