// Records of the operations that move pixels and points.
#pragma once

#include "algutils/include/records/common.h"

enum : uint32_t {
  ZQYRA_ALG_UTILS_WARP_INTER_MASK = 7,    // bits of the interpolation, ZQYRA_ALG_UTILS_INTERP_MODE_*
  ZQYRA_ALG_UTILS_WARP_INVERSE_MAP = 16,  // the matrix leads from the destination to the source
  ZQYRA_ALG_UTILS_WARP_POINT_PAIRS = 32,  // the matrix holds points and where they must land
};

struct zqyra_alg_utils_warp_param_tag {
  uint32_t flags;
  uint32_t borderType;  // constant or replicated
  double borderValue[4];
  uint32_t reserved[6];
};
static_assert(sizeof(zqyra_alg_utils_warp_param_tag) == 64);

struct zqyra_alg_utils_image_flip_param_tag {
  uint32_t vertical_flip;
  uint32_t horizontal_flip;
  uint32_t src_roi;  // 1: take the image's region only
  uint32_t dst_roi;
  uint32_t reserved[4];
};
static_assert(sizeof(zqyra_alg_utils_image_flip_param_tag) == 32);

enum : uint32_t {
  ZQYRA_ALG_UTILS_ROTATE_90_CLOCKWISE = 0,
  ZQYRA_ALG_UTILS_ROTATE_180 = 1,
  ZQYRA_ALG_UTILS_ROTATE_90_COUNTERCLOCKWISE = 2,
  ZQYRA_ALG_UTILS_ROTATE_ANGLE = 3,
  ZQYRA_ALG_UTILS_ROTATE_ANGLE_ANCHOR = 4,  // refused
  ZQYRA_ALG_UTILS_ROTATE_MODE_NUM = 5,
};

struct zqyra_alg_utils_rotate_image_param_tag {
  uint32_t mode;
  uint32_t src_roi_flag;
  uint32_t dst_roi_flag;
  float angle;  // degrees; this and the border hold in mode ANGLE
  uint32_t reserved0[4];
  uint32_t border_type;
  float border_value[4];
  uint32_t reserved1[3];
};
static_assert(sizeof(zqyra_alg_utils_rotate_image_param_tag) == 64);

enum : uint32_t {
  ZQYRA_ALG_UTILS_TRANSFORM_ROTATE_90 = 0,
  ZQYRA_ALG_UTILS_TRANSFORM_ROTATE_180 = 1,
  ZQYRA_ALG_UTILS_TRANSFORM_ROTATE_270 = 2,
  ZQYRA_ALG_UTILS_TRANSFORM_FLIP_HORIZONTAL = 3,
  ZQYRA_ALG_UTILS_TRANSFORM_FLIP_VERTICAL = 4,
  ZQYRA_ALG_UTILS_TRANSFORM_TRANSPOSE = 5,   // about the main diagonal
  ZQYRA_ALG_UTILS_TRANSFORM_TRANSVERSE = 6,  // about the other one
  ZQYRA_ALG_UTILS_TRANSFORM_MODE_NUM = 7,
};

enum : int32_t {
  ZQYRA_ALG_UTILS_TRANSFORM_TYPE_HOMOGRAPHY = 0,
  ZQYRA_ALG_UTILS_TRANSFORM_TYPE_AFFINE = 1,
  ZQYRA_ALG_UTILS_TRANSFORM_TYPE_AFFINE_PARTIAL = 2,  // turn, scale and shift
  ZQYRA_ALG_UTILS_TRANSFORM_TYPE_NUM = 3,
};

enum : int32_t { ZQYRA_ALG_UTILS_ESTIMATE_METHOD_ALL_POINTS = 0, ZQYRA_ALG_UTILS_ESTIMATE_METHOD_RANSAC = 1 };

// A 0 in the last three fields selects their defaults.
struct zqyra_alg_utils_estimate_transform_param_tag {
  int32_t type;
  int32_t method;
  float ransacReprojThreshold;  // how far from its place a point may land
  float confidence;
  int32_t maxIters;
  uint32_t reserved[11];
};
static_assert(sizeof(zqyra_alg_utils_estimate_transform_param_tag) == 64);

struct zqyra_alg_utils_stereo_mapping_param_tag {
  int32_t width, height;             // of the disparity map
  uint32_t proj_width, proj_height;  // of the projection's target
  int32_t line_num;                  // epipolar lines
  float rect_fx, rect_fy, rect_cx, rect_cy;
  float disp_shift_a, disp_shift_b;
  float focal;
  float baseline;
  float reproj_cx, reproj_cy;
  float proj_fx, proj_fy, proj_cx, proj_cy;
  float homography[9];
  float projection[12];
};
static_assert(sizeof(zqyra_alg_utils_stereo_mapping_param_tag) == 160);

struct zqyra_alg_utils_opticalflow_pyrlk_param_tag {
  int32_t winSizeX, winSizeY;
  int32_t maxLevel;
  uint32_t inputIsPyramid;  // other than 0: the caller gives all levels
  int32_t maxIters;         // 0: 30
  float epsilon;            // 0: 0.01
  float minEigThreshold;
  uint32_t flags;
};
static_assert(sizeof(zqyra_alg_utils_opticalflow_pyrlk_param_tag) == 32);

// No unit has this flow; only the size has a meaning.
struct zqyra_alg_utils_opticalflow_farneback_parm_tag {
  uint32_t reserved[8];
  int32_t flow_width, flow_height;
};

enum : uint32_t { ZQYRA_ALG_UTILS_FACES_INTERPOLATION_TRIANGLE_PLANE = 0 };

struct zqyra_alg_utils_faces_interpolation_param_tag {
  uint32_t mode;
};

struct zqyra_alg_utils_fitellipse_param_tag {
  uint32_t reserved[8];
};

enum zqyra_alg_utils_ray_intersect_build_type : uint32_t {
  ZQYRA_ALG_UTILS_RAY_INTERSECT_BUILD_TYPE_TRIANGLE_DIRECT = 0,
};

struct zqyra_alg_utils_dewarp_create_param_tag {
  uint32_t dst_width, dst_height;  // of the corrected picture and of the map
  uint32_t src_width, src_height;
  uint32_t color_space;  // KEPO_YRA_COLORSPACE_YUV420 or _YUV420SP
  uint32_t mode;         // ZQYRA_ALG_UTILS_INTERP_MODE_BILINEAR
  uint32_t reserved[2];
};
static_assert(sizeof(zqyra_alg_utils_dewarp_create_param_tag) == 32);

// What an update of a dewarp map builds. Up to 10 it fills the rectangle without its last row and column, in 15 with
// them; 12 and 13 fill the whole map. The modes 0 to 8 are views of an equidistant fisheye lens.
enum : int32_t {
  ZQYRA_DEWARP_WALL_180_SINE = 0,     // half a turn of a camera on a wall, the height by the sine of the elevation
  ZQYRA_DEWARP_PANORAMA_TOP_RIM = 1,  // a whole turn, with the rim of the image circle at the top
  ZQYRA_DEWARP_PANORAMA_BOTTOM_RIM = 2,
  ZQYRA_DEWARP_WALL_180 = 3,
  ZQYRA_DEWARP_DOUBLE_PANORAMA_TOP_RIM = 4,  // two strips of half a turn
  ZQYRA_DEWARP_DOUBLE_PANORAMA_BOTTOM_RIM = 5,
  ZQYRA_DEWARP_PTZ_UPRIGHT = 6,  // perspective views (pan, tilt, zoom); these three and 13 give an outline
  ZQYRA_DEWARP_PTZ_RIM_UP = 7,
  ZQYRA_DEWARP_PTZ_RIM_DOWN = 8,
  ZQYRA_DEWARP_ROTATE_DOUBLE_PANORAMA = 9,  // turns what the rectangle holds
  ZQYRA_DEWARP_ROTATE_PANORAMA = 10,
  ZQYRA_DEWARP_RESET = 11,            // without rectangle and record
  ZQYRA_DEWARP_UNDISTORT = 12,        // radial distortion
  ZQYRA_DEWARP_FISHEYE_RECTIFY = 13,  // a calibrated fisheye camera
  ZQYRA_DEWARP_RESIZE = 14,           // without rectangle: the map serves smaller images until the next update
  ZQYRA_DEWARP_EQUIRECTANGULAR = 15,  // a perspective view of a panorama
};

// The lens. Lens space has square pixels: x there is 1024 * x of the source / widthDistortionRatio.
struct zqyra_alg_utils_dewarp_general_param_tag {
  uint32_t widthDistortionRatio;
  uint32_t heightDistortionRatio;
  int32_t radius;  // of the image circle
  int32_t center_x, center_y;
  float lens_rotate;  // degrees
  uint32_t reserved[2];
};
static_assert(sizeof(zqyra_alg_utils_dewarp_general_param_tag) == 32);

// Modes 0 and 3.
struct zqyra_alg_utils_dewarp_wall_180_param_tag {
  zqyra_alg_utils_dewarp_general_param_tag general;
  float startDegree;
  float endDegree;
  uint32_t reserved[6];
};
static_assert(sizeof(zqyra_alg_utils_dewarp_wall_180_param_tag) == 64);

// Modes 6, 7 and 8.
struct zqyra_alg_utils_dewarp_part_param_tag {
  zqyra_alg_utils_dewarp_general_param_tag general;
  int32_t len;       // The view has its two angles when this is the radius; more zooms in.
  float phi, theta;  // where it looks: around the axis and away from it, in degrees
  float horizontal_angle, vertical_angle;
  uint32_t reserved[3];
};
static_assert(sizeof(zqyra_alg_utils_dewarp_part_param_tag) == 64);

// Modes 9 and 10.
struct zqyra_alg_utils_dewarp_rotate_param_tag {
  float degree;
  uint32_t reserved[7];
};
static_assert(sizeof(zqyra_alg_utils_dewarp_rotate_param_tag) == 32);

// Mode 12.
struct zqyra_alg_utils_dewarp_two_iter_opt_param_tag {
  float center_x, center_y;
  uint32_t scale_mode;
  uint32_t distort_model;
  const float *distort_param;
  uint32_t distort_param_size;
  uint32_t reserved[1];
};
static_assert(sizeof(zqyra_alg_utils_dewarp_two_iter_opt_param_tag) == 32);

// Mode 13.
struct zqyra_alg_utils_dewarp_fisheye_rsp_param_tag {
  kepo_matrix_t K, D, R, P;
  uint32_t reserved[8];
};
static_assert(sizeof(zqyra_alg_utils_dewarp_fisheye_rsp_param_tag) == 64);

// Mode 14.
struct zqyra_alg_utils_dewarp_resize_param_tag {
  int32_t src_act_width, src_act_height;
  int32_t dst_act_width, dst_act_height;
  uint32_t reserved[12];
};
static_assert(sizeof(zqyra_alg_utils_dewarp_resize_param_tag) == 64);

enum : int32_t { ZQYRA_EQUIRECTANGULAR_VIEW_NUMBER = 3 };

// Mode 15.
struct zqyra_alg_utils_dewarp_equirectangular_param_tag {
  int32_t complete_width, complete_height;
  int32_t offset_x, offset_y;
  float fovx, fovy;
  float start_longitude;
  int32_t view_mode;
  uint32_t reserved[8];
};
static_assert(sizeof(zqyra_alg_utils_dewarp_equirectangular_param_tag) == 64);
