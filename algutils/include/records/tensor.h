// Records of the operations on tensors.
#pragma once

#include "algutils/include/records/common.h"

struct zqyra_alg_utils_matrix_multiply_param_tag {
  uint32_t transA, transB;  // 1: take the matrix transposed
  float alpha;              // factor of the product
  float beta;               // factor of what the result held before
  uint32_t reserved[4];
};
static_assert(sizeof(zqyra_alg_utils_matrix_multiply_param_tag) == 32);

enum : uint32_t {
  ZQYRA_ALG_UTILS_REDUCE_ARG_MAX = 0,
  ZQYRA_ALG_UTILS_REDUCE_ARG_MIN = 1,
  ZQYRA_ALG_UTILS_REDUCE_MAX = 2,
  ZQYRA_ALG_UTILS_REDUCE_MIN = 3,
};

struct zqyra_alg_utils_reduce_param_tag {
  uint32_t mode;
  int32_t axis;
  uint32_t use_multi_axis;     // 1: all dimensions from axis on are reduced as one
  uint32_t select_last_index;  // 1: of equal elements the last wins
};

enum zqyra_alg_utils_softmax_approximate_mode_tag : uint32_t {
  ZQYRA_ALG_UTILS_SOFTMAX_EXACT_EXPF = 0,
  ZQYRA_ALG_UTILS_SOFTMAX_APPRO_N256 = 1,  // (1 + x / 256) to the power of 256
  ZQYRA_ALG_UTILS_SOFTMAX_APPRO_POW2 = 2,  // a power of two, its mantissa linear
};

struct zqyra_alg_utils_conv2d_param_tag {
  int32_t pad_h, pad_w;
  int32_t stride_h, stride_w;  // 0 counts as 1, as in the three below
  int32_t dilation_h, dilation_w;
  int32_t group_num;
  uint32_t reserved[9];
};
static_assert(sizeof(zqyra_alg_utils_conv2d_param_tag) == 64);

struct zqyra_alg_utils_interpolate_param_tag {
  int32_t out_h, out_w;  // hold when the scale is 0
  float scale;           // above 0: the output's size is the input's times this
  uint32_t interp_method;
  uint32_t align_corners;
  uint32_t align_mode;  // bilinear only
};

enum : uint32_t { ZQYRA_ALG_UTILS_GRIDSAMPLE_BILINEAR = 0 };
enum : uint32_t { ZQYRA_ALG_UTILS_GRIDSAMPLE_PADDING_MODE_ZEROS = 0 };

struct zqyra_alg_utils_gridsample_param_tag {
  uint32_t mode;
  uint32_t padding_mode;
  uint32_t align_corners;  // must be 1
};

// One special token of a word dictionary.
struct zqyra_alg_utils_dict_special_tag {
  int32_t slot;  // 0: stands for unknown words; 1: for padding; 2: an added word
  int32_t word_id;
  int32_t index;  // -1: the next free one
  int32_t reserved[5];
};
static_assert(sizeof(zqyra_alg_utils_dict_special_tag) == 32);
