// Records of the operations on the elements and neighbourhoods of 2-D matrices.
#pragma once

#include "algutils/include/records/common.h"

enum : uint32_t {
  ZQYRA_ALG_UTILS_ARITHMETIC_MODE_ADD = 0,
  ZQYRA_ALG_UTILS_ARITHMETIC_MODE_ADDWEIGHTED = 1,
  ZQYRA_ALG_UTILS_ARITHMETIC_MODE_SUBTRACT = 2,
  ZQYRA_ALG_UTILS_ARITHMETIC_MODE_ABSDIFF = 3,
  ZQYRA_ALG_UTILS_ARITHMETIC_MODE_MULTIPLY = 4,  // refused
  ZQYRA_ALG_UTILS_ARITHMETIC_MODE_DIVIDE = 5,    // refused
  ZQYRA_ALG_UTILS_ARITHMETIC_MODE_BITAND = 6,
  ZQYRA_ALG_UTILS_ARITHMETIC_MODE_BITOR = 7,
  ZQYRA_ALG_UTILS_ARITHMETIC_MODE_BITXOR = 8,
  ZQYRA_ALG_UTILS_ARITHMETIC_MODE_BITNOT = 9,
  ZQYRA_ALG_UTILS_ARITHMETIC_MODE_ABS = 10,
  ZQYRA_ALG_UTILS_ARITHMETIC_MODE_MULACC = 11,
  ZQYRA_ALG_UTILS_ARITHMETIC_MODE_NUMBER = 12,
};

struct zqyra_alg_utils_arithmetic_param_tag {
  uint32_t mode;
  float alpha;  // ADDWEIGHTED: weight of the first source; MULACC: factor of the product
  float beta;   // ADDWEIGHTED: weight of the second source; MULACC: factor of the old destination
  uint32_t reserved[9];
};
static_assert(sizeof(zqyra_alg_utils_arithmetic_param_tag) == 48);

struct zqyra_alg_utils_weighted_sum_param_tag {
  uint32_t reserved[8];
};

struct zqyra_alg_utils_calchist_info_tag {
  uint32_t uiWSampStepM;  // every so many columns are counted
  uint32_t uiHSampStepN;  // every so many rows
  uint32_t reserved[14];
};
static_assert(sizeof(zqyra_alg_utils_calchist_info_tag) == 64);

// The names give what becomes of the elements up to low_thresh, up to high_thresh and above; ORI leaves them.
// The first three modes know low_thresh only.
enum : uint32_t {
  ZQYRA_ALG_UTILS_THRESH_MODE_BINARY = 0,
  ZQYRA_ALG_UTILS_THRESH_MODE_ORI_MAX = 1,
  ZQYRA_ALG_UTILS_THRESH_MODE_MIN_ORI = 2,
  ZQYRA_ALG_UTILS_THRESH_MODE_MIN_MID_MAX = 3,
  ZQYRA_ALG_UTILS_THRESH_MODE_ORI_MID_MAX = 4,
  ZQYRA_ALG_UTILS_THRESH_MODE_MIN_MID_ORI = 5,
  ZQYRA_ALG_UTILS_THRESH_MODE_MIN_ORI_MAX = 6,
  ZQYRA_ALG_UTILS_THRESH_MODE_ORI_MID_ORI = 7,
};

struct zqyra_alg_utils_thresh_param_tag {
  uint32_t mode;
  float high_thresh;
  float low_thresh;
  float min_val;
  float mid_val;
  float max_val;
  uint32_t reserved[6];
};
static_assert(sizeof(zqyra_alg_utils_thresh_param_tag) == 48);

enum : uint32_t {
  ZQYRA_ALG_UTILS_BLUR_BORDER_MODE_COPY = 2,        // elements whose window leaves the matrix are copied
  ZQYRA_ALG_UTILS_BLUR_BORDER_MODE_SRC_BORDER = 3,  // every element is filtered, outside by src_border
};

struct zqyra_alg_utils_blur_param_tag {
  const float *templates;  // kernel_y rows of kernel_x weights
  uint32_t mode;
  int32_t kernel_x, kernel_y;
  int32_t point_x, point_y;  // the window's anchor; negative: its centre
  int32_t alpha;             // divisor of each weighted sum
  uint32_t src_border;
  int32_t reserved[3];
};
static_assert(sizeof(zqyra_alg_utils_blur_param_tag) == 48);

struct zqyra_alg_utils_medianblur_param_tag {
  const uint8_t *templates;  // kernel_y rows of kernel_x bytes, 0 leaves an element out; null: all count
  uint32_t mode;             // as of the blur
  int32_t kernel_x, kernel_y;
  int32_t point_x, point_y;
  int32_t reserved[5];
};
static_assert(sizeof(zqyra_alg_utils_medianblur_param_tag) == 48);

struct zqyra_alg_utils_dilate_erode_param_tag {
  const uint8_t *templates;  // kernel_y rows of kernel_x bytes, 1 or 255 takes an element in; null: all count
  int32_t kernel_x, kernel_y;
  int32_t point_x, point_y;  // -1: the centre
  int32_t binary_value;      // 0 to 255, other than 0 for 8-bit matrices only
  uint32_t reserved[5];
};
static_assert(sizeof(zqyra_alg_utils_dilate_erode_param_tag) == 48);

struct zqyra_alg_utils_sobel_param_tag {
  int32_t ksize;
  float scale;
  float delta;
  uint32_t border_type;
};

struct zqyra_alg_utils_laplace_param_tag {
  int32_t ksize;
  float scale;
  float delta;
  uint32_t border_type;
};

struct zqyra_alg_utils_canny_param_tag {
  float low_thresh;
  float high_thresh;
  int32_t aperture_size;
  int32_t L2gradient;  // 0: |dx| + |dy|; else the Euclidean magnitude
};

struct zqyra_alg_utils_CLAHE_param_tag {
  int32_t min_val, max_val;     // the grey levels that are equalised
  uint32_t number_x, number_y;  // tiles
  uint32_t number_bin;
  float clip_limit;
  int32_t reserved[6];
};
static_assert(sizeof(zqyra_alg_utils_CLAHE_param_tag) == 48);

struct zqyra_alg_utils_ccl2_param_tag {
  int32_t connectivity;  // 4 or 8
  uint16_t ccl_step;
  uint16_t init_area;
  int32_t min_area;  // smaller regions get no label
  int32_t max_area;
};
static_assert(sizeof(zqyra_alg_utils_ccl2_param_tag) == 16);

// One region; the caller's buffer holds an array of them.
struct zqyra_alg_utils_CCL_output_label_info_t {
  uint32_t label;  // from 1
  int16_t left, top;
  int16_t right, bottom;  // one past the last column and row
  int32_t area;
  uint32_t reserved[4];
};
static_assert(sizeof(zqyra_alg_utils_CCL_output_label_info_t) == 32);

enum : uint32_t {
  ZQYRA_ALG_UTILS_DATA_WRAP_MODE_SATURATE = 0,
  ZQYRA_ALG_UTILS_DATA_WRAP_MODE_TRUNCATE = 1,
  ZQYRA_ALG_UTILS_DATA_WRAP_MODE_ZIGZAG = 2,
  ZQYRA_ALG_UTILS_DATA_WRAP_MODE_NUMBER = 3,
};

struct zqyra_alg_utils_linear_mapping_param_tag {
  float scale;
  float bias;
  uint32_t bit16_range;  // 0: map 8-bit elements; else convert 16-bit to 8-bit ones by scale / bit16_range
  uint32_t wrap_mode;
  uint32_t reserved[4];
};
static_assert(sizeof(zqyra_alg_utils_linear_mapping_param_tag) == 32);

struct zqyra_alg_utils_clip_rectangle_param_tag {
  int32_t src_left, src_top;  // may lie outside the source
  uint32_t border_type;
  uint32_t reserved[5];
};
static_assert(sizeof(zqyra_alg_utils_clip_rectangle_param_tag) == 32);

enum : int32_t {
  ZQYRA_ALG_UTILS_CVT_COLOR_RGB2LAB = 0,
  ZQYRA_ALG_UTILS_CVT_COLOR_BGR2LAB = 1,
  ZQYRA_ALG_UTILS_CVT_COLOR_RGB2HSV = 2,
  ZQYRA_ALG_UTILS_CVT_COLOR_BGR2HSV = 3,
  ZQYRA_ALG_UTILS_CVT_COLOR_HSV2RGB = 4,
  ZQYRA_ALG_UTILS_CVT_COLOR_HSV2BGR = 5,
};

struct zqyra_alg_utils_cvt_color_param_tag {
  int32_t code;
  uint32_t reserved[3];
  union {
    const float *coeffs;     // Lab: the 3 x 3 matrix from RGB to XYZ; null: the built-in one
    int32_t hue_full_range;  // HSV: 0 for hues of 0 to 179, else 0 to 255
  };
  const float *whitepoint;  // Lab: X, Y, Z; null: the built-in one
};
static_assert(sizeof(zqyra_alg_utils_cvt_color_param_tag) == 32);

struct zqyra_alg_utils_mag_and_ang_param_tag {
  uint16_t mag_thresh;  // smaller magnitudes are written as 0
  uint16_t reserved;
  int32_t ksize;
  uint32_t mag_calc_flag;  // 0: |dx| + |dy|; 1: the Euclidean magnitude
  uint32_t ang_calc_flag;  // 0: eight sectors; 1: 256 steps
};
static_assert(sizeof(zqyra_alg_utils_mag_and_ang_param_tag) == 16);

struct zqyra_alg_utils_datascatter_param_tag {
  float scale;
  float offset;
  float fill;  // what the destination holds where nothing is scattered
  uint32_t reserved[9];
};
static_assert(sizeof(zqyra_alg_utils_datascatter_param_tag) == 48);

enum : uint32_t { ZQYRA_ALG_UTILS_FFT_FORWARD = 0, ZQYRA_ALG_UTILS_FFT_INVERSE = 1 };

// No unit has a Fourier transform; the words after the direction have no meaning.
struct zqyra_alg_utils_fft_param_tag {
  uint32_t direction;
  uint32_t reserved[7];
};

// No unit has this background model; of the fields before the number of models none has a meaning.
struct zqyra_alg_utils_gmm2_ive_param_tag {
  uint8_t reserved[27];
  uint8_t model_num;
};
static_assert(sizeof(zqyra_alg_utils_gmm2_ive_param_tag) == 28);
