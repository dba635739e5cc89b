// What the model classes write for one picture: detections, a segmentation, or a classification with its features.
#pragma once

#include "models/include/zqyra_od_records.h"

// ---- Detection

struct zqyra_od_output_v2_t {
  uint32_t size;  // 128
  int32_t num;
  zqyra_od_obj_info_v2_t *objects;  // the caller's, with room for the model's limit
  uint64_t extension;               // zeroed with the output
  uint64_t reserved[13];
};
static_assert(sizeof(zqyra_od_output_v2_t) == 128);

// Version 1 of an object and of a picture's list. Small numbers have 16 bits here.
struct zqyra_od_obj_info_v1_t {
  zqyra_rect_tag rect;
  float score;
  int32_t bold_type;
  int32_t cellId;
  int16_t layerid, anchorId, det_type, sub_type;
  int16_t detmode;
  uint16_t word_after_score, words_after_sub_type[2];
  uint32_t reserved;
};

struct zqyra_od_result_v1_t {
  uint32_t num;
  zqyra_od_obj_info_v1_t objects[200];
};
static_assert(sizeof(zqyra_od_result_v1_t) == 8004);

// How a YOLO layer decodes.
struct zqyra_od_anchors_data_t {
  int32_t size;     // 512
  int32_t version;  // 519; 110: the model names no layers, and nothing else is filled
  int32_t anchor_num;
  int32_t class_num;
  float anchors[8][2];  // width and height
  int32_t bold_type[32];
  int32_t sub_type[32];
  int32_t scale_mode;
  int32_t is_nhwc;
  int32_t activate_type;
  int32_t stride;           // of the blob, in elements
  zqyra_rect_tag roi_rect;  // on the grid of 1024 by 1024
  int32_t roi_enable;
  int32_t merges_motors;  // bit 0 of the model's business logic
  int32_t reserved[36];
};
static_assert(sizeof(zqyra_od_anchors_data_t) == 512);
static_assert(offsetof(zqyra_od_anchors_data_t, bold_type) == 20 * 4);
static_assert(offsetof(zqyra_od_anchors_data_t, scale_mode) == 84 * 4);
static_assert(offsetof(zqyra_od_anchors_data_t, roi_enable) == 90 * 4);

// The feature map of one layer for one picture. The caller gives the three buffers and both lengths.
struct zqyra_od_feature_t {
  uint32_t h, w, c;
  uint32_t reserved0;
  float *aux_data;
  int32_t aux_data_len;
  int32_t net_width, net_height;
  int32_t anchor_num;
  int32_t layer_num;  // of the YOLO node that holds the layer, like the next two
  int32_t class_num;
  int32_t coords;
  uint32_t reserved1;
  float *feat_data;
  int32_t feat_data_len;  // in: the room, in values; out: c * h * w
  zqyra_od_anchors_data_t *anchors_data;
  int32_t marker;  // 128
  int32_t thresh;  // of the first class, in percent
};

// ---- Segmentation

// One class index for each pixel.
struct zqyra_alg_os_mask_t {
  uint32_t size;  // 128
  uint32_t reserved0;
  int32_t width;
  int32_t height;
  int32_t depth;   // bits
  int32_t stride;  // bytes
  uint8_t *data;   // the segmentation task's
  uint64_t reserved1[12];
};
static_assert(sizeof(zqyra_alg_os_mask_t) == 128);

struct zqyra_alg_os_instance_t {
  uint64_t reserved0;
  zqyra_rect_tag rect;  // pixels
  int32_t obj_type;
  int32_t sub_type;
  float score;
  int32_t instance_id;
  uint64_t reserved1;
  zqyra_alg_polygon_t *polygon;
  uint64_t reserved2[10];
};
static_assert(sizeof(zqyra_alg_os_instance_t) == 128);
static_assert(offsetof(zqyra_alg_os_instance_t, polygon) == 40);

struct zqyra_alg_os_output_t {
  uint32_t size;  // 128
  uint32_t reserved0;
  zqyra_alg_os_mask_t *mask;           // the caller's; filled by semantic models
  zqyra_alg_os_instance_t *instances;  // set by instance models; they hold until the next call
  uint32_t num_instances;
  uint32_t reserved1[25];
};
static_assert(sizeof(zqyra_alg_os_output_t) == 128);

// ---- Classification

enum : int32_t { DROV_OC_MAX_CLASSES = 32, DROV_OC_MAX_FEATURES = 28 };

// The answer of one head: its best class, then its first classes one by one.
struct zqyra_drov_oc_attr_t {
  uint32_t reserved0;
  int32_t attr_type;
  int32_t bold_type;
  int32_t sub_type;
  float conf;
  int32_t class_num;
  int32_t out_type[DROV_OC_MAX_CLASSES];
  int32_t out_sub_type[DROV_OC_MAX_CLASSES];
  float out_conf[DROV_OC_MAX_CLASSES];
  uint32_t reserved1[26];
};
static_assert(sizeof(zqyra_drov_oc_attr_t) == 512);

struct zqyra_drov_oc_feature_t {
  uint32_t size;  // 128
  uint32_t reserved0;
  int32_t height;
  int32_t width;
  int32_t channels;
  int32_t feature_type;
  int32_t feature_norm;
  uint32_t reserved1;
  float *data;  // the caller's
  uint64_t reserved2[11];
};
static_assert(sizeof(zqyra_drov_oc_feature_t) == 128);
static_assert(offsetof(zqyra_drov_oc_feature_t, data) == 32);

struct zqyra_drov_oc_obj_t {
  uint32_t size;  // 256
  int32_t id;
  zqyra_rect_tag rect;
  int32_t type;  // of the best class
  int32_t sub_type;
  float conf;
  int32_t feature_num;
  zqyra_drov_oc_feature_t *features;  // the caller's, one for each head
  zqyra_drov_oc_attr_t *attrs;        // likewise
  uint32_t reserved0[21];
  int32_t attr_num;
  uint32_t reserved1[30];
};
static_assert(sizeof(zqyra_drov_oc_obj_t) == 256);
static_assert(offsetof(zqyra_drov_oc_obj_t, attr_num) == 132);

// The classified objects of one picture.
struct zqyra_drov_oc_output_vx_t {
  uint32_t size;
  int32_t num;
  zqyra_drov_oc_obj_t *objects;
  uint64_t reserved[14];
};

// What the results of classification models need. Each model that is asked adds its share.
struct zqyra_drov_oc_output_vx_mem_t {
  uint32_t reserved[2];
  uint32_t attr_num;
  uint32_t feature_num;
  uint32_t feature_size[DROV_OC_MAX_FEATURES];  // bytes
};
static_assert(sizeof(zqyra_drov_oc_output_vx_mem_t) == 128);
