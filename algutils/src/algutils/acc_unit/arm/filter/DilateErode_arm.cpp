// Dilation and erosion of bytes with a rectangle: the extreme of each column of the window, then the extreme of those.
#include <algorithm>
#include <array>
#include <utility>

#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/acc_unit/arm/ParamChecker_arm.h"
#include "algutils/src/algutils/acc_unit/arm/filter/RowPipeline_arm.h"
#include "algutils/src/algutils/acc_unit/arm/pair_fallback.h"
#include "algutils/src/algutils/common/filter/planes.h"
#include "algutils/src/algutils/common/structuring_element.h"

namespace {

using namespace yra::arm;
using yra::MatrixWindow;
using yra::StructuringElement;

using Bytes = uint8_t __attribute__((vector_size(16)));
// One step of a kernel covers 64 bytes. Its loop has no tail for a shorter rest: with n = 70 it
// takes two steps and reads and writes 128 bytes, so each stage below names kBlock to the
// pipeline.
constexpr int kVectors = 4, kBlock = kVectors * sizeof(Bytes);

// The context is the anchor along the direction of the pass.
template <bool kDilate, bool kVertical, int kTaps>
void extremeOfTaps(const RowTable *inputs, const RowTable *outputs, int x0, int y, int n, void *context) {
  const int anchor = *static_cast<const int *>(context);
  const uint8_t *taps[kTaps];
  // The vertical pass takes kTaps successive rows from y - anchor on; the horizontal one takes a
  // single row at kTaps successive byte offsets. With three taps and an anchor of 1, the latter
  // start at x0 - 1, x0 and x0 + 1.
  for (int k = 0; k < kTaps; ++k) taps[k] = x0 + (kVertical ? inputs[0][y - anchor + k] : inputs[0][y] - anchor + k);
  uint8_t *const out = outputs[0][y] + x0;
  for (int64_t x = 0; x < n; x += kBlock) {
    Bytes best[kVectors];
    // The first tap seeds the result, so a side of 1 skips the loop below and becomes a plain
    // copy.
    for (int i = 0; i < kVectors; ++i) best[i] = yra::load<Bytes>(taps[0] + x + i * sizeof(Bytes));
    for (int k = 1; k < kTaps; ++k) {
      for (int i = 0; i < kVectors; ++i) {
        const Bytes next = yra::load<Bytes>(taps[k] + x + i * sizeof(Bytes)), last = best[i];
        // The comparison works lane by lane on unsigned bytes, and the choice follows its mask.
        best[i] = kDilate ? (next > last ? next : last) : (next < last ? next : last);
      }
    }
    for (int i = 0; i < kVectors; ++i) yra::store(out + x + i * sizeof(Bytes), best[i]);
  }
}

template <bool kDilate, bool kVertical, int... kIndex>
constexpr auto rowFunctions(std::integer_sequence<int, kIndex...>) {
  // Entry i holds the kernel for i + 1 taps, because the sequence starts at 0 and a window has at
  // least one tap.
  return std::array<RowKernelFn, sizeof...(kIndex)>{extremeOfTaps<kDilate, kVertical, kIndex + 1>...};
}

// By the window's side - 1.
template <bool kDilate, bool kVertical>
constexpr auto dilate_erode_kernels_arm =
    rowFunctions<kDilate, kVertical>(std::make_integer_sequence<int, StructuringElement::kMaxSide>());

template <bool kDilate>
int filterBytes(const MatrixWindow &src, const MatrixWindow &dst, StructuringElement element) {
  // Border pixels take the value that cannot beat a byte of the picture: 0 under a maximum, 255
  // under a minimum. The result near an edge thus comes from the pixels inside alone.
  static constexpr uint8_t kNeverWins = kDilate ? 0 : 255;
  const uint32_t width = element.width, height = element.height, left = element.anchorX, top = element.anchorY;
  const RowPipelineInputDesc column{1, 1, height, 0, top, ZQYRA_ALG_UTILS_BORDER_CONSTANT, &kNeverWins};
  const RowPipelineInputDesc row{1, width, 1, left, 0, ZQYRA_ALG_UTILS_BORDER_CONSTANT, &kNeverWins};
  // Two passes cost height + width taps per pixel instead of their product: 8 rather than 15 for 5
  // by 3. The sides index the tables unchecked, so they must lie in 1 to kMaxSide. The stages
  // point into the by-value element, which outlives the run.
  const RowPipelineStageDesc stages[] = {
      {dilate_erode_kernels_arm<kDilate, true>[height - 1], kBlock, &element.anchorY, {column}, {1}},
      {dilate_erode_kernels_arm<kDilate, false>[width - 1], kBlock, &element.anchorX, {row}, {1}}};
  return RowPipeline(stages).run(src, dst);
}

constexpr auto dilate_u8_arm = filterBytes<true>, erode_u8_arm = filterBytes<false>;

// Stricter than the kernel, which also takes a mask that admits every element.
int ParamCheck_DilateErode_arm(std::string *text, int describe, ...) {
  yra::CheckList list(text, describe);
  va_list arguments;
  va_start(arguments, describe);
  const auto src = list.next<const kepo_matrix_t *>(arguments);
  const auto num = list.next<uint32_t>(arguments);
  // Arguments must be fetched in the order of DilateErode's parameters; dst is read only to reach
  // ctrl behind it.
  list.next<kepo_matrix_t *>(arguments);
  const auto ctrl = list.next<const zqyra_alg_utils_dilate_erode_param_tag *>(arguments);
  va_end(arguments);
  PARAM_REQUIRE(list, ctrl->templates == NULL);
  list.forEach(num, [&](uint32_t i) { PARAM_REQUIRE(list, KEPO_Matrix_Type(src[i]) == KEPO_MATRIX_8U); });
  return list.status();
}

const RegisterParamChecker_arm register_DilateErode_checker_arm("DilateErode", ParamCheck_DilateErode_arm);

}  // namespace

int AlgUtilsACCUnit_ARM::DilateErode(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                                     zqyra_alg_utils_dilate_erode_param_tag *ctrl, int32_t dilate) {
  const StructuringElement element(*ctrl);
  const auto holdsBytes = [](kepo_matrix_t matrix) { return KEPO_Matrix_Type(matrix) == KEPO_MATRIX_8U; };
  // One matrix of another type turns down the whole batch, before anything is written.
  if (!element.isValid() || !element.isRectangle() || !std::all_of(src, src + num, holdsBytes)) return -1;
  const auto filter = [&](const MatrixWindow &from, const MatrixWindow &to, uint32_t) {
    return (dilate ? dilate_u8_arm : erode_u8_arm)(from, to, element);
  };
  return forEachPairWithFallback(
      src, num, dst,
      [&](uint32_t i) {
        // A window reads neighbours of the pixel being written, hence needsCopy.
        return yra::filter::forEachPlanePair(src + i, 1, dst + i, yra::filter::InPlace::needsCopy, filter);
      },
      [&](uint32_t i) { return AlgUtilsACCUnit::DilateErode(src + i, 1, dst + i, ctrl, dilate); });
}
