// How long the algorithm instances of a container took to run and to be made.
#pragma once

#include <cstdint>

extern "C" {

// Per frame. Free while algId is 0.
struct zqyra_sdk_debug_run_time_s {
  char algName[128];
  uint32_t algId;
  uint32_t cameraId;
  uint32_t minTimeMs;
  uint32_t maxTimeMs;
  uint32_t avgTimeMs;
  uint32_t reserved[27];
};
static_assert(sizeof(zqyra_sdk_debug_run_time_s) == 256);

// Free while the handle is null.
struct zqyra_sdk_debug_create_time_s {
  char algName[128];
  uint32_t cameraId;
  uint32_t createTimeMs;
  void *handle;
  uint32_t reserved[28];
};
static_assert(sizeof(zqyra_sdk_debug_create_time_s) == 256);

struct zqyra_sdk_debug_time_s {
  zqyra_sdk_debug_run_time_s run[64];
  zqyra_sdk_debug_create_time_s create[64];
};

}  // extern "C"
