// The front end of the threshold, for all units: it tests a batch and its values, then calls the unit's kernel for the
// element type.
#pragma once

#include <cmath>
#include <cstdint>
#include <type_traits>

#include "algutils/include/records/filter.h"

struct img_thresh_param_t {
  zqyra_alg_utils_thresh_param_tag base_param;
  uint32_t src_type;  // set by the front end
  uint32_t dst_type;
  uint32_t reserved[18];
};
static_assert(sizeof(img_thresh_param_t) == 128);

// The active window of a matrix.
struct img_thresh_desc_t {
  uint32_t img_w, img_h;
  uint32_t stride;  // elements
  uint32_t pix_type;
  uint32_t dims;
  void *ptr;
  void *ptr_hw;  // null without device access
};

// Entry k of each array describes matrix k; strides are in elements.
typedef int (*img_thresh_kernel_fn)(void *const src[], void *const dst[], void *const src_hw[], void *const dst_hw[],
                                    const uint32_t src_w[], const uint32_t src_h[], const uint32_t src_stride[],
                                    const uint32_t dst_w[], const uint32_t dst_h[], const uint32_t dst_stride[],
                                    uint32_t num, const img_thresh_param_t *param);

extern "C" {

// For up to 32 pairs of one type. The kernels are those of param's mode, for 8U to 32F. A sync_mode of 2 announces a
// device's access, any other the CPU's. Answers the kernel's status, -1 when it is null, or -2 for a failed check.
int img_thresh(const kepo_matrix_t *src, kepo_matrix_t *dst, uint32_t num, img_thresh_param_t param,
               const img_thresh_kernel_fn kernels[6], uint32_t sync_mode);

// 0; -1000 or -1001 for values or thresholds in the wrong order; -1 for a value below lo or no number, -2 above hi.
int check_thresh_param(const zqyra_alg_utils_thresh_param_tag *param, float lo, float hi);

}  // extern "C"

namespace yra::thresh {

constexpr uint32_t kTypes = 6, kModes = 8;

// A unit's whole operation: the checks of its arguments, the unit's kernels for the mode, and img_thresh.
int img_thresh_base(const kepo_matrix_t *srcImage, kepo_matrix_t *dstImage, uint32_t num,
                    const zqyra_alg_utils_thresh_param_tag *ctrl, int (*getKernels)(uint32_t, img_thresh_kernel_fn *),
                    uint32_t syncMode);

// What a mode makes of an element. The front end has seen to it that all values lie in the range of T.
template <class T, uint32_t kMode>
class Rule {
 public:
  explicit Rule(const zqyra_alg_utils_thresh_param_tag &param)
      : low_(threshold(param.low_thresh)),
        high_(threshold(param.high_thresh)),
        min_(static_cast<T>(param.min_val)),
        mid_(static_cast<T>(param.mid_val)),
        max_(static_cast<T>(param.max_val)) {}

  // Of an element or a vector of them.
  template <class V>
  V operator()(V value) const {
    const auto band = [value](char kind, T replacement) { return kind == 'o' ? value : V(replacement - V{}); };
    const V lowest = band(kBands[0], min_), middle = band(kBands[1], mid_), highest = band(kBands[2], max_);
    if (kBands[1] == '-') return value <= low_ ? lowest : highest;
    const V upper = value <= high_ ? middle : highest;
    return value <= low_ ? lowest : upper;
  }

 private:
  // The three bands of each mode: the original, a replacement, or no such band.
  static constexpr char kAllBands[kModes][4] = {"r-r", "o-r", "r-o", "rrr", "orr", "rro", "ror", "oro"};
  static constexpr const char *kBands = kAllBands[kMode];

  // A whole number is above a threshold exactly when it is above that threshold's floor.
  static T threshold(float value) { return static_cast<T>(std::is_integral_v<T> ? std::floor(value) : value); }

  T low_, high_, min_, mid_, max_;
};

// The img_thresh_kernel_fn of a type and a mode. A unit brings kRow(from, to, count, rule), which must work in place.
template <class T, uint32_t kMode, auto kRow>
int kernel(void *const src[], void *const dst[], void *const[], void *const[], const uint32_t[], const uint32_t[],
           const uint32_t srcStride[], const uint32_t width[], const uint32_t height[], const uint32_t dstStride[],
           uint32_t num, const img_thresh_param_t *param) {
  const Rule<T, kMode> rule(param->base_param);
  for (uint32_t i = 0; i < num; ++i) {
    for (size_t y = 0; y < height[i]; ++y) {
      kRow(static_cast<const T *>(src[i]) + y * srcStride[i], static_cast<T *>(dst[i]) + y * dstStride[i], width[i],
           rule);
    }
  }
  return 0;
}

}  // namespace yra::thresh
