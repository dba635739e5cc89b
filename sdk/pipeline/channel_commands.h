// The requests that a container passes on to its links: about a channel, and about the algorithm instances in it.
// A channel is one input stream, known by a pointer of its owner's choice.
#pragma once

#include <cstddef>
#include <cstdint>

enum : uint32_t { ZQYRA_SDK_CHL_MAX_REQUESTS = 64, ZQYRA_SDK_CONTAINER_MAX_CAMERAS = 256 };

enum zqyra_sdk_flush_mode_e : uint32_t {
  ZQYRA_SDK_FLUSH_PAUSE = 0,  // the channel's frames pass unprocessed
  ZQYRA_SDK_FLUSH_DATA = 1,   // a diff-inout algorithm gives back the frames that it holds
  ZQYRA_SDK_FLUSH_RESUME = 0xFFFFFFFF,
};

enum zqyra_sdk_container_cmd_e : uint32_t {
  ZQYRA_SDK_CONTAINER_CMD_BIND_CPU = 1,
  ZQYRA_SDK_CONTAINER_CMD_BIND_CAMERA = 2,
  ZQYRA_SDK_CONTAINER_CMD_ADD_ALGCHL = 3,
  ZQYRA_SDK_CONTAINER_CMD_SET_ALG_EN = 4,
  ZQYRA_SDK_CONTAINER_CMD_SET_SCHEDULE = 5,
  ZQYRA_SDK_CONTAINER_CMD_CONFIG_ALGHDL = 6,
  ZQYRA_SDK_CONTAINER_CMD_GET_BIND_CAMERA = 7,  // links answer it; a container refuses it
};

enum zqyra_sdk_schedule_e : uint32_t { ZQYRA_SDK_SCHEDULE_BY_TYPE = 0, ZQYRA_SDK_SCHEDULE_BY_INSTANCE = 1 };

extern "C" {

// Of the thread of an instance that has one of its own.
struct zqyra_sdk_alg_thread_s {
  uint32_t reserved0[2];
  uint32_t policy;
  uint32_t priority;
  uint32_t reserved1[28];
};
static_assert(sizeof(zqyra_sdk_alg_thread_s) == 128);

struct zqyra_sdk_chl_alg_info_s {
  uint32_t size;
  uint32_t algId;
  uint32_t cameraId;     // or ZQYRA_SDK_NO_CAMERA
  uint32_t oldCameraId;  // update: the camera whose instance goes, or ZQYRA_SDK_NO_CAMERA
  void *param;           // for the algorithm's Create or Control; CheckCameraInfo: the camera information
  void *handle;          // in: the instance meant, null for any; out: the instance made
  uint32_t later;        // create: 1 leaves the instance to ZQYRA_SDK_CONTAINER_CMD_ADD_ALGCHL
  uint32_t infoSize;     // CheckCameraInfo: bytes at param; 0 means 512
  const zqyra_sdk_alg_thread_s *thread;  // or null
  uint32_t exclusive;                    // 1: the instance runs on a thread of its own
  uint32_t reserved[19];
};
static_assert(sizeof(zqyra_sdk_chl_alg_info_s) == 128);

struct zqyra_sdk_chl_info_s {
  void *chnHandle;
  union {
    uint32_t reqNum;
    uint32_t flushMode;  // between container and link; req[0].cameraId tells whose frames
  };
  zqyra_sdk_chl_alg_info_s req[ZQYRA_SDK_CHL_MAX_REQUESTS];
};

struct zqyra_sdk_cfg_bind_cpu_s {
  void *chnHandle;
  void *handle;
  uint32_t algId;
  uint32_t cpuId;
};

struct zqyra_sdk_cfg_bind_camera_s {
  void *chnHandle;
  void *handle;
  uint32_t *cameras;  // ZQYRA_SDK_CONTAINER_CMD_GET_BIND_CAMERA writes the first bound one here
  uint32_t camNum;
  uint32_t algId;
  uint32_t op;  // 1 binds, anything else unbinds
};

// Makes an instance, makes one anew or deletes one. The link then schedules by instance.
struct zqyra_sdk_cfg_add_algchl_s {
  void *chnHandle;
  void *param;                              // for the algorithm's Create
  void *handle;                             // in: the instance to replace or delete, or null; out: the one made
  zqyra_sdk_cfg_bind_camera_s *bindCamera;  // for the new instance, or null
  zqyra_sdk_cfg_bind_cpu_s *bindCpu;        // likewise
  uint32_t algId;
  uint32_t op;  // 1 deletes
  const zqyra_sdk_alg_thread_s *thread;
  uint32_t exclusive;
};

struct zqyra_sdk_cfg_alg_en_s {
  uint32_t algId;
  uint32_t enable;
  void *chnHandle;
  void *handle;  // null: every instance of the algorithm
};

struct zqyra_sdk_cfg_alghdl_s {
  uint32_t algId;
  void *chnHandle;
  void *handle;  // null: every instance of the algorithm
  void *param;   // for the algorithm's Control
};

struct zqyra_sdk_container_cfg_s {
  uint32_t size;
  uint32_t cfgCmd;  // zqyra_sdk_container_cmd_e
  union {
    uint8_t bytes[120];  // first, so that {} clears them all
    zqyra_sdk_cfg_bind_cpu_s bindCpu;
    zqyra_sdk_cfg_bind_camera_s bindCamera;
    zqyra_sdk_cfg_add_algchl_s addAlgChl;
    zqyra_sdk_cfg_alg_en_s algEn;
    uint32_t scheduleType;
    zqyra_sdk_cfg_alghdl_s configAlgHdl;
  };
};
static_assert(sizeof(zqyra_sdk_container_cfg_s) == 128);
static_assert(offsetof(zqyra_sdk_container_cfg_s, addAlgChl.algId) == 48);

}  // extern "C"
