// The records of the object-detection algorithm: what an instance is made from, its commands and its results.
#pragma once

#include <cstddef>
#include <cstdint>

#include "models/include/zqyra_od_records.h"
#include "platform/novatek/kepo_grv_platform_config.h"
#include "sdk/core/memory/utils_arena.h"
#include "sdk/include/zqyra_kmt.h"

enum : uint32_t { ZQYRA_SDK_OD_MAX_OBJECTS = 100 };

enum zqyra_sdk_od_control_type_e : uint32_t {
  ZQYRA_SDK_OD_CONTROL_COMMAND = 0,
  ZQYRA_SDK_OD_CONTROL_FLUSH = 1,  // cmd is the camera, and the record may end after it
};

// With what param points to. A segmentation task takes restart, flush and size filter, and answers the rest with -2.
enum zqyra_sdk_od_cmd_e : uint32_t {
  ZQYRA_SDK_OD_CMD_RESTART = 0,        // zqyra_sdk_od_yra_cnn_create_s
  ZQYRA_SDK_OD_CMD_REGION_FILTER = 1,  // zqyra_kmt_region_filter_t
  ZQYRA_SDK_OD_CMD_FLUSH_DATA = 2,
  ZQYRA_SDK_OD_CMD_UPDATE_PARAM = 3,  // zqyra_sdk_od_param_s
  ZQYRA_SDK_OD_CMD_REBUILD = 4,       // zqyra_sdk_od_rebuild_s
  ZQYRA_SDK_OD_CMD_SKIP_FRAMES = 5,   // zqyra_sdk_od_param_s
  ZQYRA_SDK_OD_CMD_ALG_RECTS = 6,
  ZQYRA_SDK_OD_CMD_FEATURE_SIZE = 7,  // zqyra_od_get_feature_size_t
  ZQYRA_SDK_OD_CMD_SIZE_FILTER = 8,   // zqyra_alg_bbox_filter_t
  ZQYRA_SDK_OD_CMD_UPDATE_RULE = 9,   // zqyra_opu_frame_rule_cfg_s
  ZQYRA_SDK_OD_CMD_GET_INFO = 256,    // zqyra_sdk_od_yra_cnn_create_s, out: what the detector is made from
};

extern "C" {

struct zqyra_sdk_od_yra_cnn_create_s {
  uint32_t multiImageType;  // bit k: a detector for image type k; 0: one, for imageType
  uint32_t imageType;       // 0 to 3, see ZQYRA_SDK_GetAlgImageType
  uint32_t daynight;
  uint32_t sceneType;
  const char *modelPath;  // borrowed for as long as the instance lives
  uint64_t reserved0;
  kepo_grv_platform_config_t platformConfig;  // its batch_size limits the pictures of one detector call
  uint32_t sensitivity;
  uint32_t reserved1[4];
  uint32_t batchSize;  // times maxPicNum: the results that may be out at once
  uint32_t maxPicNum;
  uint32_t maxDetNum;  // 1 to 100, else 100
  uint32_t minWidth;
  uint32_t minHeight;
  uint32_t detMode;        // other than 0: an object's type follows from its detection mode
  uint32_t confThreshold;  // percent
  uint32_t reserved2;
  uint32_t saveOutRegionObj;  // 1: objects outside the frame's regions are flagged, not dropped
  uint32_t reserved3[3];
  uint32_t sceneValid;  // 1: the detector is told scene and function
  uint32_t funcType;
  uint32_t subFuncType;
  uint8_t usePicExt;  // a frame of another image type may be served by its alternate picture
  uint8_t reserved4[3];
  uint32_t skipFrames;
  char name[32];  // out
  uint32_t subScene;
  uint32_t channels;
  uint32_t reserved5[2];
  uint32_t outputInstanceSeg;  // other than 0: objects keep their outlines
  uint32_t updateRule;         // with sourceCode 1: a frame's rules go to the detector before it does
  uint32_t sourceCode;
};
static_assert(sizeof(zqyra_sdk_od_yra_cnn_create_s) == 256);
static_assert(offsetof(zqyra_sdk_od_yra_cnn_create_s, sensitivity) == 108);
static_assert(offsetof(zqyra_sdk_od_yra_cnn_create_s, sceneValid) == 176);
static_assert(offsetof(zqyra_sdk_od_yra_cnn_create_s, name) == 196);

struct zqyra_sdk_alg_od_control_s {
  uint32_t size;  // 24
  uint32_t type;  // zqyra_sdk_od_control_type_e
  uint32_t cmd;   // zqyra_sdk_od_cmd_e
  uint32_t reserved;
  void *param;
};
static_assert(sizeof(zqyra_sdk_alg_od_control_s) == 24);

struct zqyra_sdk_od_param_s {
  uint32_t reserved0[2];
  uint32_t sensitivity;
  uint32_t reserved1;
  uint32_t skipFrames;
};

// The detector answers a camera's description in the scene and the flag.
struct zqyra_sdk_od_rebuild_s {
  uint32_t size;  // 128
  const zqyra_kmt_camera_info_t *cameraInfo;
  const zqyra_alg_scene_t *scene;
  uint32_t rebuild_flag;  // 2: make the detector anew, for the scene's sub_scene
  uint32_t reserved[25];
};
static_assert(sizeof(zqyra_sdk_od_rebuild_s) == 128);

struct zqyra_sdk_od_yra_cnn_obj_s {
  uint32_t reserved0;
  int32_t obj_id;       // its place among the detector's objects, before the filters
  zqyra_rect_tag rect;  // pixels
  uint32_t type;
  float conf;  // 0 to 1
  uint32_t detectorWords[4];
  uint32_t detmode_type;
  uint32_t outsideRegion;  // 1: kept although it lies outside the frame's regions
  uint32_t sub_type;
  uint32_t subTypeWords[2];
  uint32_t hasBoxPair;
  uint32_t boxPair[2][3];
  zqyra_alg_attr_list_t *attrs;  // null, or a list of zqyra_alg_polygon_attr_t in the result's arena
  uint64_t reserved1;
};

// For algorithms that add features to the objects. The three blocks are of the accounted heap, and go with the result.
struct zqyra_sdk_od_feature_s {
  void *block0;
  uint64_t words0[4];
  void *block1;
  uint64_t word1;
  void *block2;
  uint64_t words2[5];
};
static_assert(sizeof(zqyra_sdk_od_feature_s) == 13 * 8);

// ZQYRA_SDK_DATA_OD_YRA_CNN.
struct zqyra_sdk_od_yra_cnn_result_s {
  zqyra_sdk_od_feature_s features[8];
  uint32_t count;
  zqyra_sdk_od_yra_cnn_obj_s objects[ZQYRA_SDK_OD_MAX_OBJECTS];
  uint32_t imageType;
  uint32_t sceneSize;  // 256
  uint32_t sceneType;
  uint32_t funcType;
  uint32_t subFuncType;
  uint32_t subScene;
  zqyra_utils_arena_s *arena;  // or null
};

}  // extern "C"
