// Records of the operations that find, describe and compare shapes and features.
#pragma once

#include <cstddef>

#include "algutils/include/records/common.h"

enum : uint32_t {
  ZQYRA_ALG_UTILS_FEATURE_MATCH_TYPE_COS = 0,
  ZQYRA_ALG_UTILS_FEATURE_MATCH_TYPE_HAMMING = 1,
  ZQYRA_ALG_UTILS_FEATURE_MATCH_TYPE_EUCLID = 2,
};

enum : uint32_t { ZQYRA_ALG_UTILS_FEATURE_MATCH_TABLE_NEAREST_NEIGHBOUR = 0 };

struct zqyra_alg_utils_feature_match_param_tag {
  uint32_t mode;
  uint32_t match_size;  // leading elements that are compared; 0: all
  uint32_t table_mode;
  uint32_t reserved[5];
};
static_assert(sizeof(zqyra_alg_utils_feature_match_param_tag) == 32);

struct zqyra_alg_utils_feature_match_create_param_tag {
  uint32_t mode;  // ZQYRA_ALG_UTILS_FEATURE_MATCH_TYPE_COS
  uint32_t feature_length;
  uint32_t data_type;  // KEPO_MATRIX_16S or _32F
  uint32_t reserved;
  uint32_t base_max_num;  // features that fit in
};

enum : int32_t {
  ZQYRA_ALG_UTILS_FEATURE_TYPE_SURF = 0,
  ZQYRA_ALG_UTILS_FEATURE_TYPE_ORB = 1,
  ZQYRA_ALG_UTILS_FEATURE_TYPE_NUM = 3,
};

struct zqyra_alg_utils_feature_detect_param_tag {
  int32_t type;
  uint32_t useProvidedKeypoints;  // other than 0: describe the keypoints given
  uint32_t reserved[2];
  union {
    struct {
      float threshold;
      int32_t nOctaves;
      int32_t nOctaveLayers;
      uint32_t extended;  // other than 0: 128 values for each keypoint, else 64
      uint32_t upright;   // other than 0: no orientation
    } surf;
    // A 0 selects the default, where one is told.
    struct {
      int32_t nfeatures;      // 500
      float scaleFactor;      // 1.2
      int32_t nlevels;        // 8
      int32_t edgeThreshold;  // 31, no other
      int32_t firstLevel;
      int32_t wta_k;          // 2, no other
      int32_t scoreType;      // 0: Harris; 1: FAST
      int32_t patchSize;      // 31, no other
      int32_t fastThreshold;  // 20
    } orb;
  };
};
static_assert(sizeof(zqyra_alg_utils_feature_detect_param_tag) == 52);

// No unit has this operation.
struct zqyra_alg_utils_image_feature_point_match_param_tag {
  uint32_t reserved[8];
};

enum : uint32_t {
  ZQYRA_ALG_UTILS_CONTOUR_RETR_EXTERNAL = 0,   // the outermost only
  ZQYRA_ALG_UTILS_CONTOUR_RETR_LIST = 1,       // all, without nesting
  ZQYRA_ALG_UTILS_CONTOUR_RETR_TWO_LEVEL = 2,  // outlines, and the holes in each
  ZQYRA_ALG_UTILS_CONTOUR_RETR_TREE = 3,
  ZQYRA_ALG_UTILS_CONTOUR_RETR_FLOODFILL = 4,  // refused
};

enum : uint32_t {
  ZQYRA_ALG_UTILS_CONTOUR_APPROX_NONE = 1,
  ZQYRA_ALG_UTILS_CONTOUR_APPROX_SIMPLE = 2,  // the ends of straight runs
  ZQYRA_ALG_UTILS_CONTOUR_APPROX_TC89_L1 = 3,
  ZQYRA_ALG_UTILS_CONTOUR_APPROX_TC89_KCOS = 4,
};

struct zqyra_alg_utils_find_contours_param_tag {
  uint32_t mode;
  uint32_t method;
  KEPO_Point_t offset;  // added to each point
  uint32_t reserved[4];
};
static_assert(sizeof(zqyra_alg_utils_find_contours_param_tag) == 32);

// Neighbours in the tree are indices of contours, -1 for none.
struct zqyra_alg_utils_contour_tag {
  KEPO_Point_t *points;
  int32_t num;
  int32_t next, prev;
  int32_t first_child, parent;
  uint32_t reserved;
};
static_assert(sizeof(zqyra_alg_utils_contour_tag) == 32);

// Points into the buffer that the caller gave.
struct zqyra_alg_utils_find_contours_result_tag {
  zqyra_alg_utils_contour_tag *contours;
  int32_t num;
  uint32_t reserved[5];
};
static_assert(sizeof(zqyra_alg_utils_find_contours_result_tag) == 32);

enum : uint32_t { ZQYRA_ALG_UTILS_LINE_DETECT_TYPE_HOUGH = 0, ZQYRA_ALG_UTILS_LINE_DETECT_TYPE_HOUGHP = 1 };

struct zqyra_alg_utils_line_detect_info_param_tag {
  uint32_t mode;
  uint32_t max_line_number;       // lowered to what the result can hold
  uint32_t detected_line_number;  // out
  float *hough_rho_theta_table;   // out in mode HOUGH: two values for each line
};
static_assert(offsetof(zqyra_alg_utils_line_detect_info_param_tag, hough_rho_theta_table) == 16);

struct zqyra_alg_utils_plate_gray_edge_param_tag {
  uint32_t src_cs;           // KEPO_YRA_COLORSPACE_*
  uint32_t normalize_range;  // of a 32F result: 0 from -1 to 1; 1 from 0 to 1
  uint32_t reserved[6];
};
static_assert(sizeof(zqyra_alg_utils_plate_gray_edge_param_tag) == 32);

enum : uint32_t { ZQYRA_ALG_UTILS_SUPER_PIXEL_SLICO = 1 };
enum : int32_t { SUPER_PIXEL_SLIC_MAX_HEIGHT = 1920, SUPER_PIXEL_SLIC_MAX_WIDTH = 1080 };

struct zqyra_alg_utils_super_pixel_param_tag {
  uint32_t method;
  int32_t region_size;  // step of the grid in pixels, 1 to 40
  uint32_t thick_line;  // other than 0: outlines two pixels wide
  uint32_t reserved[5];
};
static_assert(sizeof(zqyra_alg_utils_super_pixel_param_tag) == 32);
