// Canny's edge detector in 16 bits, as a pipeline of rows: the vertical half of the Sobel filters, the magnitude and
// direction of the gradient, and non-maximum suppression. The Euclidean magnitude is an estimate of about eight bits.
#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/acc_unit/arm/blocks.h"
#include "algutils/src/algutils/acc_unit/arm/filter/RowPipeline_arm.h"
#include "algutils/src/algutils/acc_unit/arm/filter/root_estimate.h"
#include "algutils/src/algutils/common/filter/edge_map.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace {

using namespace yra;
using namespace yra::arm;
using namespace yra::filter;
using Param = zqyra_alg_utils_canny_param_tag;

using Words = int16_t __attribute__((vector_size(16)));
using EightBytes = uint8_t __attribute__((vector_size(8)));
constexpr int kLanes = 8;

Words wordsAt(const int16_t *from) {
  return load<Words>(reinterpret_cast<const uint8_t *>(from));
}
void storeWords(int16_t *to, Words words) {
  store(reinterpret_cast<uint8_t *>(to), words);
}
Words absolute(Words words) {
  return words < 0 ? -words : words;
}
Words larger(Words a, Words b) {
  return a > b ? a : b;
}

#if defined(__ARM_NEON)
int highest(Words words) {
  return vmaxvq_s16(words);
}
Words timesTan22(Words words) {
  return vqdmulhq_n_s16(words, kTan22);
}
// For 0 the product is NaN, which converts to 0.
Words euclidean(Words dx, Words dy) {
  const auto root = [](int32x4_t square) {
    const float32x4_t value = vcvtq_f32_s32(square);
    return vcvtq_s32_f32(value * vrsqrteq_f32(value));
  };
  const int16x4_t lowX = vget_low_s16(dx), lowY = vget_low_s16(dy);
  return vmovn_high_s32(vmovn_s32(root(vmlal_s16(vmull_s16(lowX, lowX), lowY, lowY))),
                        root(vmlal_high_s16(vmull_high_s16(dx, dx), dy, dy)));
}
#else
int highest(Words words) {
  int most = words[0];
  for (int i = 1; i < kLanes; ++i) most = std::max<int>(most, words[i]);
  return most;
}
Words timesTan22(Words words) {
  for (int i = 0; i < kLanes; ++i) words[i] = static_cast<int16_t>(words[i] * kTan22 >> 15);
  return words;
}
Words euclidean(Words dx, Words dy) {
  Words roots = {};
  for (int i = 0; i < kLanes; ++i) {
    const auto value = static_cast<float>(dx[i] * dx[i] + dy[i] * dy[i]);
    if (value > 0) roots[i] = saturate<int16_t>(value * reciprocalRootEstimate(value));
  }
  return roots;
}
#endif

// No magnitude reaches 32767, so that stands for all thresholds above it.
struct Thresholds {
  int16_t low, high;
};

// Of the gradient. A falling one runs from the upper left to the lower right.
enum Direction : int16_t { kHorizontal = 0, kFalling = 1, kVertical = 2, kRising = 3 };

// The two factors of a Sobel filter; at(k) is the value k steps from the centre.
template <int kAperture, class At>
auto smooth(const At &at) {
  if constexpr (kAperture == 3) {
    return at(-1) + at(1) + 2 * at(0);
  } else {
    return at(-2) + at(2) + 4 * (at(-1) + at(1)) + 6 * at(0);
  }
}
template <int kAperture, class At>
auto differ(const At &at) {
  if constexpr (kAperture == 3) {
    return at(1) - at(-1);
  } else {
    return 2 * (at(1) - at(-1)) + (at(2) - at(-2));
  }
}

template <int kAperture>
void deriveColumns(const RowTable *inputs, const RowTable *outputs, int x0, int y, int n, void *) {
  const uint8_t *rows[kAperture];
  for (int k = 0; k < kAperture; ++k) rows[k] = inputs[0][y + k - kAperture / 2] + x0;
  int16_t *const smoothed = rowOf<int16_t>(outputs[0], y) + x0, *const derived = rowOf<int16_t>(outputs[1], y) + x0;
#pragma GCC ivdep
  for (int x = 0; x < (n & ~15); ++x) {
    const auto at = [&](int k) { return rows[k + kAperture / 2][x]; };
    const int sum = smooth<kAperture>(at), difference = differ<kAperture>(at);
    smoothed[x] = static_cast<int16_t>(sum);
    derived[x] = static_cast<int16_t>(difference);
  }
}

// |dx| tan 22.5 degrees is whole only for 0, so its floor decides as the exact product would.
Words directionOf(Words dx, Words dy) {
  const Words run = absolute(dx), rise = absolute(dy), flat = timesTan22(run);
  const Words diagonal = ((dx ^ dy) >> 15 & int16_t{kRising}) | int16_t{kFalling};
  return (rise > flat) & (rise > flat + 2 * run ? Words{} + int16_t{kVertical} : diagonal);
}

// Directions are written only for groups with a candidate, since no others are read.
template <int kAperture, bool kL2>
void measureGradients(const RowTable *inputs, const RowTable *outputs, int x0, int y, int n, void *context) {
  const int low = static_cast<const Thresholds *>(context)->low;
  const int16_t *const smoothed = rowOf<int16_t>(inputs[0], y), *const derived = rowOf<int16_t>(inputs[1], y);
  int16_t *const magnitudes = rowOf<int16_t>(outputs[0], y), *const directions = rowOf<int16_t>(outputs[1], y);
  for (int64_t x = x0; x < x0 + n; x += kLanes) {
    const Words dx = differ<kAperture>([&](int k) { return wordsAt(smoothed + x + k); });
    const Words dy = smooth<kAperture>([&](int k) { return wordsAt(derived + x + k); });
    const Words magnitude = kL2 ? euclidean(dx, dy) : absolute(dx) + absolute(dy);
    storeWords(magnitudes + x, magnitude);
    if (highest(magnitude) > low) storeWords(directions + x, directionOf(dx, dy));
  }
}

// A pixel must exceed both its neighbours along the gradient. Of two equal ones in a row or a column the first counts.
void suppress(const RowTable *inputs, const RowTable *outputs, int x0, int y, int n, void *context) {
  const auto [low, high] = *static_cast<const Thresholds *>(context);
  const int16_t *const above = rowOf<int16_t>(inputs[0], y - 1), *const here = rowOf<int16_t>(inputs[0], y);
  const int16_t *const below = rowOf<int16_t>(inputs[0], y + 1), *const directions = rowOf<int16_t>(inputs[1], y);
  uint8_t *const out = outputs[0][y];
  for (int64_t x = x0; x < x0 + n; x += kLanes) {
    const Words magnitude = wordsAt(here + x);
    Words states = Words{} + int16_t{EdgeMap::kNone};
    if (highest(magnitude) > low) {
      const Words direction = wordsAt(directions + x);
      Words rival = larger(wordsAt(here + x - 1), wordsAt(here + x + 1) - 1);
      rival = direction == int16_t{kVertical} ? larger(wordsAt(above + x), wordsAt(below + x) - 1) : rival;
      rival = direction == int16_t{kFalling} ? larger(wordsAt(above + x - 1), wordsAt(below + x + 1)) : rival;
      rival = direction == int16_t{kRising} ? larger(wordsAt(above + x + 1), wordsAt(below + x - 1)) : rival;
      static_assert(EdgeMap::kWeak == 0);
      states = magnitude > larger(rival, Words{} + low) ? (magnitude > high) & int16_t{EdgeMap::kEdge} : states;
    }
    store(out + x, __builtin_convertvector(states, EightBytes));
  }
}

// By aperture / 2 - 1; the magnitudes then for the sum and for the Euclidean length.
struct CannyKernelTable_arm {
  static constexpr RowKernelFn derivative[2] = {deriveColumns<3>, deriveColumns<5>};
  static constexpr RowKernelFn magnitude[2][2] = {{measureGradients<3, false>, measureGradients<3, true>},
                                                  {measureGradients<5, false>, measureGradients<5, true>}};
};

// Fills the map with the state of each pixel.
int canny_pipeline_arm(const MatrixWindow &src, const EdgeMap &map, Thresholds thresholds, uint32_t aperture, bool L2) {
  constexpr uint32_t kReplicate = ZQYRA_ALG_UTILS_BORDER_REPLICATE, kZeros = ZQYRA_ALG_UTILS_BORDER_CONSTANT;
  const uint32_t radius = aperture / 2;
  const RowPipelineInputDesc column{1, 1, aperture, 0, radius, kReplicate}, row{2, aperture, 1, radius, 0, kReplicate};
  const RowPipelineInputDesc magnitudes{2, 3, 3, 1, 1, kZeros}, direction{2, 1, 1, 0, 0, kReplicate};
  const RowPipelineStageDesc stages[] = {
      {CannyKernelTable_arm::derivative[radius - 1], 2 * kLanes, nullptr, {column}, {2, 2}},
      {CannyKernelTable_arm::magnitude[radius - 1][L2], 2 * kLanes, &thresholds, {row, row}, {2, 2}},
      {suppress, kLanes, &thresholds, {magnitudes, direction}, {1}}};
  MatrixWindow states = src;
  states.data = map.row(0);
  states.steps[0] = map.row(1) - map.row(0);
  return RowPipeline(stages).run(src, states);
}

int canny_arm(AlgUtilsACCUnit &unit, const MatrixWindow &src, const MatrixWindow &dst, const Param &param) {
  uint8_t *states;
  uint32_t *stack;
  const uint64_t size = EdgeMap::sizeFor(src.sizes[0], src.sizes[1]);
  if (!takeScratch(unit, span(states, size), span(stack, size))) {
    ALG_LOG_ERR("KEPO_Matrix_Create failed\n");
    return -1;
  }
  EdgeMap map(src.sizes[0], src.sizes[1], states, stack);
  const auto [low, high] = std::minmax(param.low_thresh, param.high_thresh);
  const Thresholds thresholds{saturate<int16_t>(low), saturate<int16_t>(high)};
  if (canny_pipeline_arm(src, map, thresholds, param.aperture_size, param.L2gradient != 0) != 0) return -1;
  map.writeEdges(MatrixView<uint8_t>(dst));
  return 0;
}

}  // namespace

// No other unit is tried after this one, so it hands the widest aperture on. A destination is written when its source
// has been read, so it may be that source.
int AlgUtilsACCUnit_ARM::Canny(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, Param *ctrl) {
  if (ctrl->aperture_size != 3 && ctrl->aperture_size != 5) return AlgUtilsACCUnit::Canny(src, num, dst, ctrl);
  const auto inRange = [](float threshold) { return threshold >= 0 && threshold <= 65535; };
  if (!inRange(ctrl->low_thresh) || !inRange(ctrl->high_thresh)) return -1;
  if (!arePlanesOf(src, num, KEPO_MATRIX_8U) || !arePlanesOf(dst, num, KEPO_MATRIX_8U)) return -1;
  return forEachPair(src, num, dst, [&](const MatrixWindow &from, const MatrixWindow &to) {
    if (to.sizes[0] < from.sizes[0] || to.sizes[1] < from.sizes[1]) return -1;
    return canny_arm(*this, from, to, *ctrl);
  });
}
