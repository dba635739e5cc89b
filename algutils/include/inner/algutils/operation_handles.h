// The records behind operations that keep something between calls. Callers hold them as opaque handles.
#pragma once

#include <cstdint>

#include "algutils/include/kepo_owner.h"
#include "algutils/include/zqyra_alg_utils_types.h"

class AlgUtilsACCUnit;

// A gallery of features, one in each row.
struct FeatureMatchHandle {
  kepo_matrix_t base;
  void *algutils_handle;
};

// The kernel reads the parameters from the leading part.
struct ProposalHandle {
  zqyra_alg_utils_proposal_param_tag param;
  yra::OwnedMatrix ratios;
  yra::OwnedMatrix scales;
  yra::OwnedMatrix anchors;    // base anchors: x1, y1, x2, y2
  yra::OwnedMatrix keep;       // indices of the boxes that are kept
  yra::OwnedMatrix proposals;  // a row for each anchor and position
  uint32_t mem_size;
};

// The map holds, for each pixel of the corrected picture, x and y in the source: unsigned, in eighths of a pixel.
struct DewarpMapHandle {
  AlgUtilsACCUnit *accunit;  // made it, and serves all later calls
  kepo_matrix_t map;
  uint32_t dst_width, dst_height;
  uint32_t src_width, src_height;
  uint32_t color_space;
  uint32_t mode;
  DewarpMapHandle *resize_map;  // may be null
  uint32_t use_resize_map;
};

struct RayIntersectAccelHandle {
  AlgUtilsACCUnit *accunit;
  void *algutils_handle;
  kepo_matrix_t triangles;
  uint32_t build_type;
};

struct SuperPixelHandle {
  void *algutils_handle;
  uint32_t method;
  int32_t region_size;
  uint32_t thick_line;
  int32_t width, height;
  int32_t channels;
  int32_t iterations;
  int32_t numlabels;
  kepo_matrix_t chvec[4];  // one plane for each channel
  kepo_matrix_t kseedsx, kseedsy;
  kepo_matrix_t kseeds[4];
  float *kseeds_data[4];
  kepo_matrix_t m_edgemag, m_dx, m_dy, m_sum_dx, m_sum_dy;
  kepo_matrix_t m_dist, m_distchans;
};

// What follows the unit is the unit's own.
struct KcfTrackerHandle {
  AlgUtilsACCUnit *accunit;
};

struct ThinPlateSplineHandle;

// States of the background segmentations. The caller fills them and owns their buffers.
struct gmm_seq_i {
  float mixture_num;  // components of each pixel
  float init_variance;
  uint32_t reserved;
  float min_variance;
  float var_threshold;
  float background_ratio;
  kepo_buffer_t bgmodels;  // sort key, weight, mean and variance of each component
};

struct gmm2_seq_i {
  float mixture_num;  // most components of each pixel
  float init_variance;
  float max_variance;
  float min_variance;
  float var_threshold;      // for background and shadow
  float var_threshold_gen;  // for belonging to a component
  float background_ratio;
  uint32_t reserved0;
  float complexity_reduction;
  float shadow_threshold;
  float shadow_value;
  float detect_shadows;
  uint32_t reserved1[4];
  kepo_buffer_t gmm2_models;  // weight and variance of each component
  kepo_buffer_t bg_mean;
  kepo_buffer_t modes_used;
  kepo_buffer_t mask_buffer;  // made by the kernel when rectangles are given
};

struct vibe_seq_i {
  int32_t reserved0;
  int32_t width, height;
  int32_t channels;    // 1 or 3
  int32_t sample_num;  // 4 history images and the samples of the history buffer
  int32_t match_threshold;
  int32_t match_num;
  int32_t reserved1;
  kepo_buffer_t history_images;
  kepo_buffer_t history_buffer;
  int32_t last_swapped;
};

struct vibe_plus_seq_i {
  int32_t width, height;
  int32_t channels;  // 1 or 3
  int32_t sample_num;
  int32_t min_threshold;
  int32_t match_num;
  float threshold_scale;
  int32_t fg_count_threshold;
  kepo_buffer_t samples;
  kepo_buffer_t color_samples;
  kepo_buffer_t deviation_map;
  kepo_buffer_t fg_count;
  kepo_buffer_t match_count;
  kepo_buffer_t thresholds;
};
