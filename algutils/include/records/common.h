// What several families of utility operations share, and the record that makes a utility handle.
#pragma once

#include <cstdint>

#include "algutils/include/kepo_types.h"
#include "platform/novatek/kepo_grv_platform_config.h"

struct zqyra_alg_utils_create_param_tag {
  const kepo_grv_platform_config_t *platform_config;  // copied
  const char *name;                                   // copied; may be null
  zqyra_utils_mem_hndl_s *mem_handle;                 // null: the handle makes one of its own
  uint32_t run_stat;                                  // print the call counts every so many calls; 0: by environment
  uint32_t time_avgnum;                               // log the mean time of so many calls; 0: by environment
  uint32_t reserved[8];                               // must be 0
};

// What a filter or a warp reads outside its source.
enum : uint32_t {
  ZQYRA_ALG_UTILS_BORDER_CONSTANT = 0,
  ZQYRA_ALG_UTILS_BORDER_REPLICATE = 1,    // aaa|abcd|ddd
  ZQYRA_ALG_UTILS_BORDER_REFLECT = 2,      // cba|abcd|dcb
  ZQYRA_ALG_UTILS_BORDER_REFLECT_101 = 4,  // dcb|abcd|cba
};

enum : uint32_t {
  ZQYRA_ALG_UTILS_INTERP_MODE_BILINEAR = 0,
  ZQYRA_ALG_UTILS_INTERP_MODE_NEAREST = 1,
  ZQYRA_ALG_UTILS_INTERP_MODE_FLOOR = 3,
};

struct zqyra_alg_utils_point2f_tag {
  float x, y;
};

struct zqyra_alg_utils_rotated_rect_tag {
  float center_x, center_y;
  float width, height;  // the width lies along the angle
  float angle;          // degrees
  uint32_t reserved[3];
};
static_assert(sizeof(zqyra_alg_utils_rotated_rect_tag) == 32);
