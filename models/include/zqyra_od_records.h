// The records that cross the border of the model wrappers: what a detector is made from, its inputs and results, and
// the payloads of its commands. All are zeroed as a whole before they are filled.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/novatek/kepo_grv_platform_config.h"
#include "sdk/core/debug_cmd.h"
#include "sdk/include/zqyra_kmt.h"

// The failures of the model wrappers. Other negative values come from the layers below.
enum : int {
  DROV_FAILED = -1,
  DROV_UNKNOWN = -2,       // no such command, kind or selector
  DROV_UNSUPPORTED = -6,   // no such sub-command
  DROV_REFUSED = -15,      // a bad argument, a damaged handle, no memory, a blob of the wrong type or count
  DROV_NO_CLASS = -58,     // a class code without an index
  DROV_NO_ENUM_TYPE = -59  // a numbering of classes that does not exist
};

enum : int32_t {
  DROV_OX_MAX_BATCH_SIZE = 32,   // pictures in one call
  DROV_OD_MAX_DETECT_NUM = 800,  // objects of one picture, in any list
  DROV_OS_MAX_OBJ_NUM = 100,     // objects of one picture that the detection interface reports
  DROV_POLYGON_MAX_POINTS = 30,
  DROV_MAX_SIZE_FILTERS = 10,
};

// ---- Creation

enum zqyra_alg_func_type_e : uint32_t { ZQYRA_ALG_FUNC_TYPE_OVRIX = 3, ZQYRA_ALG_FUNC_TYPE_OM = 15 };

// What the camera looks at, and what for. It selects the model where the path names a folder.
struct zqyra_alg_scene_t {
  uint32_t size;  // 256
  uint32_t reserved0;
  uint32_t scene;
  uint32_t func;  // zqyra_alg_func_type_e
  uint32_t reserved1[3];
  uint32_t imagelight;
  uint32_t daynight;
  uint32_t reserved2[8];
  uint32_t sub_func;
  uint32_t sub_scene;
  uint32_t channels;
  uint32_t reserved3[44];
};
static_assert(sizeof(zqyra_alg_scene_t) == 256);
static_assert(offsetof(zqyra_alg_scene_t, scene) == 2 * 4);
static_assert(offsetof(zqyra_alg_scene_t, imagelight) == 7 * 4);
static_assert(offsetof(zqyra_alg_scene_t, sub_func) == 17 * 4);

// What the pointers lead to is copied.
struct zqyra_od_algorithm_info_t {
  uint32_t size;  // 176
  uint32_t daynight;
  uint32_t scene_type;
  const char *weight_path;  // a model file (".grv"), or the folder of the models
  uint64_t reserved0;
  kepo_grv_platform_config_t *platform_config_ptr;
  uint32_t sensity;
  uint32_t check_result;
  uint32_t image_type;
  zqyra_alg_scene_t *scene;
  uint32_t max_det_num;
  uint32_t reserved1[27];
};
static_assert(sizeof(zqyra_od_algorithm_info_t) == 176);
static_assert(offsetof(zqyra_od_algorithm_info_t, weight_path) == 16);
static_assert(offsetof(zqyra_od_algorithm_info_t, platform_config_ptr) == 32);
static_assert(offsetof(zqyra_od_algorithm_info_t, sensity) == 40);
static_assert(offsetof(zqyra_od_algorithm_info_t, image_type) == 48);
static_assert(offsetof(zqyra_od_algorithm_info_t, scene) == 56);
static_assert(offsetof(zqyra_od_algorithm_info_t, max_det_num) == 64);

// ---- Inputs

struct zqyra_od_input_ext_t {
  uint64_t reserved0[2];
  uint64_t value;
  uint64_t reserved1[13];
};

// One picture. The detection interface reads nothing but `pic`.
struct zqyra_od_input_t {
  uint32_t size;  // 128
  const zqvis_pic_v2_tag *pic;
  const zqyra_od_input_ext_t *ext;  // or null
  uint64_t reserved[13];
};
static_assert(sizeof(zqyra_od_input_t) == 128);
static_assert(offsetof(zqyra_od_input_t, pic) == 8);

// ---- Objects

// In pixels of the picture, where nothing else is said.
struct zqyra_alg_polygon_t {
  uint32_t point_num;
  zqyra_point_tag points[DROV_POLYGON_MAX_POINTS];
};
static_assert(sizeof(zqyra_alg_polygon_t) == 124);

// The second word of a record that can be one of several.
enum zqyra_alg_struct_type_e : uint32_t {
  ZQYRA_ALG_STRUCT_ATTR_LIST = 5,       // zqyra_alg_attr_list_t
  ZQYRA_ALG_STRUCT_BOX_PAIR = 18,       // zqyra_alg_box_pair_t
  ZQYRA_ALG_STRUCT_OBJECT = 21,         // zqyra_od_obj_info_v2_t
  ZQYRA_ALG_STRUCT_POLYGON_ATTR = 141,  // zqyra_alg_polygon_attr_t
};

// What all such records begin with.
struct zqyra_alg_struct_head_t {
  uint32_t size;
  uint32_t struct_type;
};

struct zqyra_alg_attr_list_t {
  uint32_t size;
  uint32_t struct_type;
  void *attrs[10];  // each begins with a zqyra_alg_struct_head_t
  uint32_t count;
  uint32_t reserved[9];
};
static_assert(sizeof(zqyra_alg_attr_list_t) == 128);
static_assert(offsetof(zqyra_alg_attr_list_t, count) == 88);

struct zqyra_alg_box_pair_t {
  uint32_t size;
  uint32_t struct_type;
  uint32_t vectors[2][3];
};

// The outline of an object.
struct zqyra_alg_polygon_attr_t {
  uint32_t size;
  uint32_t struct_type;
  zqyra_rect_tag rect;
  int32_t type;
  int32_t sub_type;
  int32_t score;  // percent
  uint32_t reserved0[3];
  zqyra_alg_polygon_t *polygon;
  uint64_t reserved1[10];
};
static_assert(sizeof(zqyra_alg_polygon_attr_t) == 128);
static_assert(offsetof(zqyra_alg_polygon_attr_t, score) == 24);
static_assert(offsetof(zqyra_alg_polygon_attr_t, polygon) == 40);

struct zqyra_od_obj_info_v2_t {
  uint32_t size;  // the detection models leave both words alone
  uint32_t struct_type;
  zqyra_rect_tag rect;  // pixels
  int32_t detmode;
  float score;
  uint32_t word_after_score;
  int32_t bold_type;  // the object's type
  int32_t cellId;     // where a YOLO network found it: cell, layer and anchor
  int32_t layerid;
  int32_t anchorId;
  int32_t det_type;  // the layer's detection mode
  void *metadata;    // null, or a record that begins with a zqyra_alg_struct_head_t
  int32_t sub_type;
  uint32_t words_after_sub_type[2];
  int32_t index;  // its place in the list when it was written
  uint32_t word_after_index;
  uint32_t reserved[13];
};
static_assert(sizeof(zqyra_od_obj_info_v2_t) == 128);
static_assert(offsetof(zqyra_od_obj_info_v2_t, score) == 20);
static_assert(offsetof(zqyra_od_obj_info_v2_t, metadata) == 48);
static_assert(offsetof(zqyra_od_obj_info_v2_t, reserved) == 76);

// The objects of one picture, from the detection interface.
struct zqyra_od_result_t {
  uint32_t size;  // 128
  int32_t num;
  zqyra_od_obj_info_v2_t *objects;  // the caller's, with room for DROV_OS_MAX_OBJ_NUM
  uint64_t reserved[14];
};
static_assert(sizeof(zqyra_od_result_t) == 128);

// ---- Commands of a detector

enum zqyra_alg_cmd_e : uint32_t {
  ZQYRA_ALG_CMD_GET_VERSION = 5,     // zqyra_alg_version_s
  ZQYRA_ALG_CMD_FLUSH = 7,           // zqyra_alg_flush_t
  ZQYRA_ALG_CMD_REG_DEBUG_CMD = 8,   // zqyra_alg_debugcmd_reg_t; needs no handle
  ZQYRA_ALG_CMD_BBOX_FILTER = 1033,  // zqyra_alg_bbox_filter_t

  // The detection module sends these too. A segmentation task answers them with DROV_UNKNOWN.
  ZQYRA_ALG_CMD_GET_REBUILD_INFO = 26,
  ZQYRA_ALG_CMD_GET_FEATURE_SIZE = 1024,
  ZQYRA_ALG_CMD_SET_RECTS = 1025,
  ZQYRA_ALG_CMD_UPDATE_RULE = 1027,
  ZQYRA_ALG_CMD_REGION_FILTER = 1034,
  ZQYRA_ALG_CMD_SKIP_FRAMES = 1037,
};

struct zqyra_alg_version_s {
  uint32_t size;
  const char *version;  // out; lives as long as the process
  uint64_t reserved[14];
};
static_assert(sizeof(zqyra_alg_version_s) == 128);

struct zqyra_alg_flush_t {
  uint32_t size;  // 128
  int32_t channel_id;
  uint32_t option_type;
  uint32_t reserved[29];
};
static_assert(sizeof(zqyra_alg_flush_t) == 128);

struct zqyra_alg_debugcmd_reg_t {
  uint32_t size;  // 128
  int (*cbFunc)(const zqyra_sdk_debugcmd_s *command);
  uint64_t reserved[14];
};
static_assert(sizeof(zqyra_alg_debugcmd_reg_t) == 128);

// Sizes of boxes that pass, on the grid of 1024 by 1024.
struct zqyra_alg_bbox_filter_entry_t {
  uint32_t reserved0;
  int32_t min_width;
  int32_t max_width;
  int32_t min_height;
  int32_t max_height;
  int32_t off;  // not 0: the entry does not count
  uint32_t reserved1[26];
};
static_assert(sizeof(zqyra_alg_bbox_filter_entry_t) == 128);

// An object passes when one entry lets it, or when none counts.
struct zqyra_alg_bbox_filter_t {
  uint64_t reserved;
  const zqyra_alg_bbox_filter_entry_t *entries;  // copied
  uint32_t num;                                  // up to DROV_MAX_SIZE_FILTERS
  int32_t camera_id;                             // -1: all cameras
};
static_assert(offsetof(zqyra_alg_bbox_filter_t, num) == 16);

struct zqyra_od_feature_size_t {
  uint32_t count;  // c * h * w
  uint32_t w, h, c;
};

// How large the feature map of a detection layer is, for one picture.
struct zqyra_od_get_feature_size_t {
  uint32_t size;
  uint32_t layer_id;  // in
  zqyra_od_feature_size_t det;
  uint32_t layer_num;
  uint32_t reserved0[27];
  zqyra_od_feature_size_t feat;
  uint32_t reserved1[28];
  zqyra_od_feature_size_t description;
  uint32_t reserved2[26];
};
static_assert(offsetof(zqyra_od_get_feature_size_t, layer_num) == 6 * 4);
static_assert(offsetof(zqyra_od_get_feature_size_t, feat) == 34 * 4);
static_assert(offsetof(zqyra_od_get_feature_size_t, description) == 66 * 4);
