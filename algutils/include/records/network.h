// Records of what stands before and behind a network: its input, and the decoding of its outputs.
#pragma once

#include <cstddef>

#include "algutils/include/records/common.h"

enum : int32_t { ZQYRA_CSC_MODE_NUM = 4 };

// How pictures are resized and converted.
struct zqyra_image_resize_param_tag {
  uint32_t size;            // 128
  uint32_t csc_mode;        // 0 and 1: BT.601, limited range; 2: full range; 3: BT.709
  uint32_t is_cvt_first;    // 1: convert the colours, then resize; 0: resize first
  uint32_t is_fixed_scale;  // 0: stretch; else keep the shape: 1 centred, 2 at the bottom, above at the top left
  uint32_t fill_color;      // of what a kept shape leaves free: the first component in the lowest byte
  int32_t resize_mode;      // 0: bilinear; 1: area
  uint32_t reserved[26];
};
static_assert(sizeof(zqyra_image_resize_param_tag) == 128);

typedef zqyra_image_resize_param_tag CNNPreProcessCscParam;

enum : uint32_t {
  CNN_PREPROCESS_DEST_DEFAULT = 0,  // refused
  CNN_PREPROCESS_DEST_32F = 1,
  CNN_PREPROCESS_DEST_8BIT = 2,
  CNN_PREPROCESS_DEST_32S_Q12 = 3,
  CNN_PREPROCESS_DEST_16F = 4,
  CNN_PREPROCESS_DEST_8U_ONLY = 255,  // as 8BIT, but only 8U matrices are quantised
};

struct CNNPreProcessParam {
  uint32_t size;       // 128
  uint32_t mean_mode;  // 0: none; 1: the first mean for all channels; 2: one mean each
  const float *mean;   // R, G, B
  uint32_t norm_mode;  // 0: 1.0; 1: 1/255; 2: 1/128; 3: the first value for all channels; 4: one value each
  uint64_t reserved0;
  uint64_t reserved1;
  uint32_t default_fixed_scale;      // holds without csc_param: 1 keeps the shape, centred on grey
  CNNPreProcessCscParam *csc_param;  // may be null
  const float *normalize_value;      // R, G, B
  uint32_t dest_data_type;
  uint32_t reserved[15];
};
static_assert(sizeof(CNNPreProcessParam) == 128);
static_assert(offsetof(CNNPreProcessParam, default_fixed_scale) == 40);
static_assert(offsetof(CNNPreProcessParam, csc_param) == 48);
static_assert(offsetof(CNNPreProcessParam, dest_data_type) == 64);

struct zqyra_alg_utils_cnnpre_param_tag {
  uint32_t dst_cs;           // KEPO_YRA_COLORSPACE_*
  uint32_t disable_roi;      // 1: without source rectangles take the whole image, not its region
  uint32_t dst_fill_result;  // out: 0 nothing was padded; 2 padded in YUV 4:2:0; 1 in another colour space
  uint32_t dst_rect_flag;    // the rectangles are: 0 of the sources; 1 of the destinations; 2 first those, then these
  uint32_t dst_fill_flag;    // 0: leave what lies outside the rectangle; 1: fill it; 2: fill all, draw nothing
  uint32_t dst_matrix_num;   // 0: one matrix; else so many, one for each plane
  uint32_t reserved[10];
};
static_assert(sizeof(zqyra_alg_utils_cnnpre_param_tag) == 64);

enum : uint32_t {
  ZQYRA_ALG_UTILS_YOLOPOST_YoloV2 = 2,
  ZQYRA_ALG_UTILS_YOLOPOST_YoloV3 = 3,
  ZQYRA_ALG_UTILS_YOLOPOST_YoloV2_Gaussian = 4,
  ZQYRA_ALG_UTILS_YOLOPOST_YoloV3_Gaussian = 5,
  ZQYRA_ALG_UTILS_YOLOPOST_YoloV4 = 6,
  ZQYRA_ALG_UTILS_YOLOPOST_YoloV5 = 7,
  ZQYRA_ALG_UTILS_YOLOPOST_YoloV5_Rot180 = 8,
  ZQYRA_ALG_UTILS_YOLOPOST_Yolo_Poly = 9,
  ZQYRA_ALG_UTILS_YOLOPOST_YoloV7 = 10,
  ZQYRA_ALG_UTILS_YOLOPOST_YoloX = 11,
  ZQYRA_ALG_UTILS_YOLOPOST_YoloV8 = 12,
  ZQYRA_ALG_UTILS_YOLOPOST_YoloV10 = 13,
  ZQYRA_ALG_UTILS_YOLOPOST_YoloV3_Softmax = 14,
  ZQYRA_ALG_UTILS_YOLOPOST_YoloV8_OBB = 15,
  ZQYRA_ALG_UTILS_YOLOPOST_YoloV26 = 16,
};

enum : uint32_t {
  ZQYRA_ALG_UTILS_YOLOPOST_ACT_LOGISTIC = 0,
  ZQYRA_ALG_UTILS_YOLOPOST_ACT_SMOOTH_LOGISTIC = 1,
};

enum : uint32_t {
  YOLOPOST_INPUT_GENERAL = 0,
  YOLOPOST_INPUT_PICO = 1,
  YOLOPOST_INPUT_MATRIX = 2,  // box counts, anchors and thresholds are matrices, passed where else arrays stand
};

enum : uint32_t { YOLOPOST_OPT_COMMON = 0, YOLOPOST_OPT_NMS_NEAR = 1 };

struct zqyra_alg_utils_yolopost_config_tag {
  uint32_t proc_type;
  uint32_t activate_type;
  uint32_t multi_objects;  // 1: a row for each class above its threshold; 0: for the best one
  uint32_t coords;         // box channels of each anchor, 4 or 8
  int32_t classes;
  float nms_all;                    // overlap from which boxes of any class suppress each other
  float *nms_class;                 // the same within each class; may be null
  float *thresh;                    // least score of each class
  int32_t orig_width, orig_height;  // the region of the picture to which boxes are mapped
  int32_t net_width, net_height;
  int32_t maxObjectNum;                // rows for each group
  int32_t batch_group_size;            // images of a group; 0: all
  int32_t batch_current, batch_start;  // images to process; both 0: all active ones
  int32_t correct_align_size;          // of a kept shape: 0 exact, 1 whole, 2 even pixels
  uint32_t user_data_chn_num;          // further channels of each anchor, copied behind its row
  uint32_t fixed_scale;                // placement of a kept shape
  uint32_t input_protocol;
  int32_t active_class_num;  // 0: all classes
  uint32_t opt_mode;
  uint32_t reserved[3];
};
static_assert(offsetof(zqyra_alg_utils_yolopost_config_tag, thresh) == 32);
static_assert(sizeof(zqyra_alg_utils_yolopost_config_tag) == 112);

// A detection. Boxes are parts of the picture's region, 0 to 1. The user channels stand behind it.
struct zqyra_alg_utils_yolopost_result_t {
  float x, y;  // centre
  float width, height;
  float score;
  uint32_t class_id;
  uint32_t image;
  uint32_t layer;
  uint32_t cell;
  uint32_t anchor;
  float angle;
  uint32_t user_data_offset;  // in bytes from the row's begin; 0: none
  uint32_t reserved[7];
};
static_assert(sizeof(zqyra_alg_utils_yolopost_result_t) == 76);

struct zqyra_alg_utils_yolopost_poly_result_t {
  zqyra_alg_utils_point2f_tag points[4];
  float score;
  uint32_t class_id;
  uint32_t image;
  uint32_t layer;
  uint32_t cell;
  uint32_t anchor;
  uint32_t user_data_offset;
  uint32_t reserved[8];
};
static_assert(sizeof(zqyra_alg_utils_yolopost_poly_result_t) == 92);

struct zqyra_alg_utils_detr_config_tag {
  int32_t classes;
  float nms_all;
  kepo_matrix_t nms_class;  // may be null
  kepo_matrix_t thresh;     // one row, a score for each class
  int32_t orig_width, orig_height;
  int32_t net_width, net_height;
  int32_t maxObjectNum;
  int32_t batch_group_size;
  int32_t batch_current, batch_start;
  int32_t correct_align_size;
  int32_t fixed_scale;
  uint32_t reserved[10];
};
static_assert(sizeof(zqyra_alg_utils_detr_config_tag) == 104);

// The head of a row of the result, which may be longer. The box is in parts of the picture's region, 0 to 1.
struct zqyra_alg_utils_detr_result_t {
  float x, y;  // centre
  float width, height;
  float score;
  int32_t class_id;
  int32_t image;
};
static_assert(sizeof(zqyra_alg_utils_detr_result_t) == 28);

// How the scores of the words of a phrase make the score of a class.
enum : uint32_t {
  ZQYRA_ALG_UTILS_VL_SCORE_MEAN = 1,
  ZQYRA_ALG_UTILS_VL_SCORE_MAX = 2,
  ZQYRA_ALG_UTILS_VL_SCORE_POWER = 3,  // geometric mean
  ZQYRA_ALG_UTILS_VL_SCORE_SUM = 4,
  ZQYRA_ALG_UTILS_VL_SCORE_INDEX_SELECT = 5,
  ZQYRA_ALG_UTILS_VL_SCORE_NONZERO = 6,
  ZQYRA_ALG_UTILS_VL_SCORE_POWER2 = 7,
};

// In the table of words: ends a phrase; at the begin of one, the phrases of the class.
enum : int32_t { ZQYRA_ALG_UTILS_VL_TOKEN_END = -5555 };

struct zqyra_alg_utils_vl_fusion_head_config_tag {
  uint32_t score_cvt_method;
  int32_t classes;
  int32_t pre_nms_top_n;             // candidates kept of each layer and image
  int32_t disable_minus_one;         // 0: the numbers of the class list begin at 1
  const kepo_matrix_t *token_index;  // two matrices: the class list, and the words of each class's phrases
  int32_t min_box_w, min_box_h;
  float nms_all;
  kepo_matrix_t nms_class;  // may be null
  kepo_matrix_t thresh;     // one or two rows, a score for each class
  int32_t orig_width, orig_height;
  int32_t net_width, net_height;
  int32_t maxObjectNum;
  int32_t batch_group_size;
  int32_t batch_current, batch_start;
  int32_t correct_align_size;
  uint32_t fixed_scale;
  uint32_t reserved[10];
};
static_assert(sizeof(zqyra_alg_utils_vl_fusion_head_config_tag) == 136);

struct zqyra_alg_utils_vl_fusion_head_result_t {
  float x, y;  // centre
  float width, height;
  float score;
  int32_t class_id;
  int32_t image;
  int32_t layer;
  uint32_t reserved[8];
};
static_assert(sizeof(zqyra_alg_utils_vl_fusion_head_result_t) == 64);

// The head of a row of best entries. Behind it stand topNumber indices within the split, then as many values, falling.
struct topn_result_row {
  uint32_t batchIndex, splitIndex;
  uint32_t topNumber;  // found
  uint32_t capacity;   // asked for
};
static_assert(sizeof(topn_result_row) == 16);

struct zqyra_alg_utils_roialign_param_tag {
  int32_t pooled_h, pooled_w;
  float spatial_scale;     // from the boxes' coordinates to the feature map's
  int32_t sampling_ratio;  // samples on a side of each cell; 0: by the box's size
};

struct zqyra_alg_utils_multiclass_nms_param_tag {
  int32_t background_class;
  int32_t pre_nms_topn;  // negative: no limit
  float nms_thresh;
  float score_thresh;
  float nms_decay;
  int32_t post_nms_topn;      // negative: no limit
  int32_t coords_normalized;  // 0: corners are pixels, both inclusive
  int32_t output_index;       // other than 0: the index matrix is written
};
static_assert(sizeof(zqyra_alg_utils_multiclass_nms_param_tag) == 32);

struct zqyra_alg_utils_proposal_param_tag {
  uint32_t ratio_size;
  uint32_t scale_size;
  const float *ratio;  // height by width
  const float *scale;
  uint32_t feat_stride;  // of the feature map, in pixels of the input
  uint32_t base_size;    // side of the base anchor in pixels
  int32_t min_size;
  uint32_t pre_nms_topn;
  uint32_t post_nms_topn;
  float nms_thresh;
  uint32_t only_positive;                 // 0 or 1
  uint32_t bottom_item_w, bottom_item_h;  // size of the score map
};

struct zqyra_alg_utils_pointpillars_points2features_param_tag {
  uint32_t max_points_per_pillar;
  uint32_t min_points_per_pillar;  // a cell needs more points than this
  uint32_t max_pillars;
  float x_min, x_max;
  float y_min, y_max;
  float z_min, z_max;
  uint32_t grid_x, grid_y;
};
static_assert(sizeof(zqyra_alg_utils_pointpillars_points2features_param_tag) == 44);
