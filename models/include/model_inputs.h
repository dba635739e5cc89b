// What tasks are made from and are given.
#pragma once

#include "algutils/include/kepo_types.h"
#include "models/include/zqyra_od_records.h"

// What the pointers lead to is copied.
struct zqyra_alg_os_create_t {
  uint64_t reserved0;
  const char *model_path;  // a model file (".grv"), or the folder of the models
  const kepo_grv_platform_config_t *platform_config_ptr;
  const zqyra_alg_scene_t *scene;
  uint32_t max_det_num;  // not read: a segmentation task reports up to DROV_OS_MAX_OBJ_NUM
  uint32_t reserved1[23];
};
static_assert(sizeof(zqyra_alg_os_create_t) == 128);

struct zqyra_alg_oc_create_t {
  uint64_t reserved0;
  const char *model_path;
  const kepo_grv_platform_config_t *platform_config_ptr;
  const zqyra_alg_scene_t *scene;
  uint64_t reserved1[12];
};

struct zqyra_drov_clip_create_t {
  uint64_t reserved0;
  const char *model_path;
  const kepo_grv_platform_config_t *platform_config_ptr;
  const zqyra_alg_scene_t *scene;
  uint32_t mode;
  uint32_t reserved1[23];
};

// One picture for a detection or a segmentation task. The latter runs nothing but the picture.
struct zqyra_od_input_v2_t {
  uint32_t size;  // 128
  zqvis_pic_v2_tag *pic_v2;
  zqyra_rect_tag *rects;  // on the grid of 1024 by 1024
  uint32_t *rect_words;
  int32_t rect_num;
  KEPO_Rect_t *rects_s32;
  uint64_t reserved[10];
};
static_assert(sizeof(zqyra_od_input_v2_t) == 128);

// An object that is to be classified.
struct zqyra_alg_oc_object_t {
  uint32_t size;
  int32_t id;
  zqyra_rect_tag rect;
  int32_t type;
  int32_t sub_type;
  uint32_t reserved[50];
};
static_assert(sizeof(zqyra_alg_oc_object_t) == 224);

struct zqyra_alg_oc_metadata_t {
  uint32_t size;
  int32_t num;
  zqyra_alg_oc_object_t *objects;
  uint64_t reserved[14];
};

struct zqyra_alg_oc_input_t {
  uint32_t size;
  zqyra_alg_oc_metadata_t *metadata;
  zqvis_pic_v2_tag *pic_v2;
  uint64_t reserved[13];
};

enum zqyra_axis_coordinate_e : uint32_t {
  ZQYRA_AXIS_COORDINATE_DEFAULT = 0,  // as the next one, but tested to lie on the grid
  ZQYRA_AXIS_COORDINATE_NORM_1024 = 1,
  ZQYRA_AXIS_COORDINATE_NORM_8192 = 2,
  ZQYRA_AXIS_COORDINATE_NORM_NO = 3,  // pixels
};

struct zqyra_alg_roi_t {
  uint64_t reserved0;
  const zqyra_rect_tag *rect;
  uint32_t channel;    // 0xFFFFFFFF: all
  uint32_t axis_type;  // zqyra_axis_coordinate_e
  uint64_t reserved1[13];
};
static_assert(sizeof(zqyra_alg_roi_t) == 128);

struct zqyra_alg_roi_list_t {
  const zqyra_alg_roi_t *rois;
  int32_t num;
};
