// The blur of bytes in fixed point, with replicated borders. A template of small whole numbers with a power of two for
// its divisor is exact in 16 bits; any other is quantised. Either kind takes two passes where it is separable.
#include <cmath>
#include <numeric>
#include <optional>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/acc_unit/arm/filter/BlurKernels_arm.h"
#include "algutils/src/algutils/acc_unit/arm/pair_fallback.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace {

using namespace yra;
using namespace yra::arm;
using namespace yra::filter;
using Param = zqyra_alg_utils_blur_param_tag;
using Kernels = BlurKernelTable_arm;

// The largest coefficients, with which no sum leaves its type.
constexpr float kLargestOfPass = 2048, kLargestOfWindow = 16384;

template <class T>
using Lanes = std::array<T, kBlurMaxSide * kBlurLanes>;

// Rows of `width` values, times 2^shift, as rows of lanes. One row with the anchor 0 is the table of a vertical pass.
template <class T>
Lanes<T> quantize_kernel_lanes(const float *values, int width, int rows, int anchor, int shift) {
  Lanes<T> lanes{};
  for (int j = 0; j < rows; ++j) {
    for (int i = 0; i < width; ++i) {
      lanes[j * kBlurLanes + blurLane(i - anchor)] = roundTo<T>(std::ldexp(values[j * width + i], shift));
    }
  }
  return lanes;
}

// 0 and the divisor's logarithm for a template whose sums of bytes are exact in 16 bits, else -1.
int check_int_kernel(const float *templates, int kernel_x, int kernel_y, int alpha, uint32_t &shift) {
  const float *const end = templates + kernel_x * kernel_y;
  const auto isByte = [](float tap) { return tap == saturate<uint8_t>(tap); };
  if (!std::all_of(templates, end, isByte) || std::accumulate(templates, end, 0.f) > 256) return -1;
  if (alpha < 1 || alpha > 256 || (alpha & (alpha - 1)) != 0) return -1;
  shift = __builtin_ctz(alpha);
  return 0;
}

// A template as the product of a row and a column.
struct Factors {
  float row[kBlurMaxSide], column[kBlurMaxSide];
};

// The row is the template's first in lowest terms. A zero in it rules out all but the template of zeros.
std::optional<Factors> wholeFactors(const float *taps, const Aperture &aperture) {
  const auto tap = [&](int j, int i) { return static_cast<int>(taps[j * aperture.width + i]); };
  int divisor = std::max(tap(0, 0), 1);
  for (int i = 1; i < aperture.width; ++i) divisor = std::gcd(divisor, tap(0, i));
  Factors factors{};
  for (int j = 0; j < aperture.height; ++j) {
    const int multiple = tap(0, 0) == 0 ? 0 : tap(j, 0) / (tap(0, 0) / divisor);
    for (int i = 0; i < aperture.width; ++i) {
      const int factor = tap(0, i) / divisor;
      if (tap(j, i) != multiple * factor || (factor == 0 && multiple != 0)) return std::nullopt;
      factors.row[i] = static_cast<float>(factor);
    }
    factors.column[j] = static_cast<float>(multiple);
  }
  return factors;
}

// The first tap of the largest magnitude.
int findPivot(const float *taps, const Aperture &aperture) {
  const auto smaller = [](float a, float b) { return std::abs(a) < std::abs(b); };
  return static_cast<int>(std::max_element(taps, taps + aperture.width * aperture.height, smaller) - taps);
}

// The longest shift that keeps a magnitude within the limit; nothing for 0, or when it is beyond the limit already.
std::optional<int> fractionBits(float magnitude, float limit) {
  if (magnitude == 0 || magnitude > limit) return std::nullopt;
  return 31 - __builtin_clz(saturate<uint32_t>(limit / magnitude));
}

struct SeparableKernel {
  Lanes<int16_t> horizontal, vertical;
  int horizontalShift, verticalShift;
};

// The row is the pivot's, and the column the pivot's divided by the pivot.
std::optional<SeparableKernel> get_separable_kernel(const float *taps, const Aperture &aperture) {
  const int width = aperture.width, pivot = findPivot(taps, aperture);
  constexpr int kLongestShift = Kernels::fractionalHorizontal.size() - 1, kColumnBits = 11;
  static_assert(1 << kColumnBits == kLargestOfPass);
  const std::optional<int> rowBits = fractionBits(std::abs(taps[pivot]), kLargestOfPass);
  if (!rowBits || *rowBits > kLongestShift) return std::nullopt;
  const float *const row = taps + pivot / width * width;
  float column[kBlurMaxSide];
  for (int j = 0; j < aperture.height; ++j) {
    column[j] = taps[j * width + pivot % width] / taps[pivot];
    for (int i = 0; i < width; ++i) {
      const float tap = taps[j * width + i];
      if (row[i] == 0 ? tap != 0 : std::abs(tap / row[i] - column[j]) > 1e-5) return std::nullopt;
    }
  }
  // The vertical pass comes first and drops 8 bits, so that its results fit into 16.
  const int bits = *rowBits + kColumnBits, horizontalShift = std::min(bits - 8, kLongestShift);
  return SeparableKernel{quantize_kernel_lanes<int16_t>(row, width, 1, aperture.left, *rowBits),
                         quantize_kernel_lanes<int16_t>(column, aperture.height, 1, 0, kColumnBits), horizontalShift,
                         bits - horizontalShift};
}

// The stages of the plans for one aperture, and the batch that they run over.
class Job {
 public:
  Job(AlgUtilsACCUnit &unit, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, Param &ctrl,
      const Aperture &aperture)
      : unit_(unit), src_(src), dst_(dst), num_(num), ctrl_(ctrl), aperture_(aperture) {}

  int runInteger(const float *taps, uint32_t shift) {
    const std::optional<Factors> factors = wholeFactors(taps, aperture_);
    if (!factors) {
      const auto lanes = quantize_kernel_lanes<uint8_t>(taps, aperture_.width, aperture_.height, aperture_.left, 0);
      return run({window(Kernels::integer2D[shift], kBlurBlock, lanes.data())});
    }
    const auto row = quantize_kernel_lanes<uint8_t>(factors->row, aperture_.width, 1, aperture_.left, 0);
    const auto column = quantize_kernel_lanes<uint16_t>(factors->column, aperture_.height, 1, 0, 0);
    return run({horizontal(blur_h_u8_u16_arm, kBlurBlock, row.data(), 1, 2),
                vertical(Kernels::integerVertical[shift], column.data(), 2, 1)});
  }

  int runFractional(const float *taps) {
    if (const auto kernel = get_separable_kernel(taps, aperture_)) {
      return run({vertical(Kernels::fractionalVertical[kernel->verticalShift], kernel->vertical.data(), 1, 2),
                  horizontal(Kernels::fractionalHorizontal[kernel->horizontalShift], kBlurShortBlock,
                             kernel->horizontal.data(), 2, 1)});
    }
    const std::optional<int> shift = fractionBits(std::abs(taps[findPivot(taps, aperture_)]), kLargestOfWindow);
    if (!shift || *shift >= static_cast<int>(Kernels::fractional2D.size())) return -1;
    const auto lanes = quantize_kernel_lanes<int16_t>(taps, aperture_.width, aperture_.height, aperture_.left, *shift);
    return run({window(Kernels::fractional2D[*shift], kBlurShortBlock, lanes.data())});
  }

 private:
  static constexpr uint32_t kBorder = ZQYRA_ALG_UTILS_BORDER_REPLICATE;

  RowPipelineStageDesc horizontal(RowKernelFn row, uint32_t block, const void *lanes, uint32_t in, uint32_t out) {
    const uint32_t taps = aperture_.width, anchor = aperture_.left;
    across_ = {taps, anchor, lanes};
    return {row, block, &across_, {{in, taps, 1, anchor, 0, kBorder}}, {out}};
  }
  RowPipelineStageDesc vertical(RowKernelFn row, const void *table, uint32_t in, uint32_t out) {
    const uint32_t taps = aperture_.height, anchor = aperture_.top;
    down_ = {taps, anchor, table};
    return {row, kBlurBlock, &down_, {{in, 1, taps, 0, anchor, kBorder}}, {out}};
  }
  RowPipelineStageDesc window(RowKernelFn row, uint32_t block, const void *lanes) {
    const uint32_t width = aperture_.width, height = aperture_.height, left = aperture_.left, top = aperture_.top;
    window_ = {width, height, left, top, lanes};
    return {row, block, &window_, {{1, width, height, left, top, kBorder}}, {1}};
  }

  int run(std::initializer_list<RowPipelineStageDesc> stages) const {
    RowPipeline pipeline;
    pipeline.init(stages.begin(), stages.size());
    const auto pair = [&](const MatrixWindow &from, const MatrixWindow &to, uint32_t) {
      return pipeline.run(from, to);
    };
    return forEachPairWithFallback(
        src_, num_, dst_, [&](uint32_t i) { return forEachPlanePair(src_ + i, 1, dst_ + i, InPlace::needsCopy, pair); },
        [&](uint32_t i) { return unit_.AlgUtilsACCUnit::Blur(src_ + i, 1, dst_ + i, &ctrl_); });
  }

  AlgUtilsACCUnit &unit_;
  const kepo_matrix_t *const src_;
  kepo_matrix_t *const dst_;
  const uint32_t num_;
  Param &ctrl_;
  const Aperture aperture_;
  BlurPassContext across_{}, down_{};
  Blur2DContext window_{};
};

int blur_sep_u8_arm(AlgUtilsACCUnit &unit, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, Param &ctrl) {
  const Aperture aperture(ctrl.kernel_x, ctrl.kernel_y, ctrl.point_x, ctrl.point_y);
  if (!aperture.valid() || aperture.height > kBlurMaxSide) return -1;
  if (aperture.left > kBlurReach || aperture.width - 1 - aperture.left > kBlurReach) return -1;
  Job job(unit, src, num, dst, ctrl, aperture);
  uint32_t shift = 0;
  if (check_int_kernel(ctrl.templates, aperture.width, aperture.height, ctrl.alpha, shift) == 0) {
    return job.runInteger(ctrl.templates, shift);
  }
  float taps[kBlurMaxSide * kBlurMaxSide] = {};
  for (int k = 0; k < aperture.width * aperture.height; ++k) {
    taps[k] = ctrl.templates[k] / static_cast<float>(ctrl.alpha);
    if (!std::isfinite(taps[k])) return -1;
  }
  return job.runFractional(taps);
}

}  // namespace

int AlgUtilsACCUnit_ARM::Blur(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, Param *ctrl) {
  const bool replicates =
      ctrl->mode == ZQYRA_ALG_UTILS_BLUR_BORDER_MODE_SRC_BORDER && ctrl->src_border == ZQYRA_ALG_UTILS_BORDER_REPLICATE;
  if (ctrl->mode != 0 && !replicates) return -1;
  if (!arePlanesOf(src, num, KEPO_MATRIX_8U) || !arePlanesOf(dst, num, KEPO_MATRIX_8U)) return -1;
  return blur_sep_u8_arm(*this, src, num, dst, *ctrl);
}
