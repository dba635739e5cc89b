// The median of a square of 3, 5 or 7 bytes or floats, with replicated borders. Each column of the window is sorted
// once for all windows that share it. When the rows are sorted too, only a band along the anti-diagonal can hold the
// median.
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/acc_unit/arm/filter/RowPipeline_arm.h"
#include "algutils/src/algutils/common/filter/planes.h"
#include "algutils/src/algutils/common/filter/sorting_network.h"
#include "algutils/src/algutils/common/float4.h"

namespace {

using namespace yra;
using namespace yra::arm;
using namespace yra::float4;
using namespace yra::filter;

using Bytes = uint8_t __attribute__((vector_size(16)));

template <class Vector>
constexpr int kLanes = sizeof(Vector) / sizeof(Vector{}[0]);

struct Order {
  void operator()(Bytes &low, Bytes &high) const {
    const Bytes a = low, b = high;
    low = a < b ? a : b;
    high = a < b ? b : a;
  }
  // A NaN goes to both sides, and -0 is below +0.
  void operator()(Float4 &low, Float4 &high) const {
    const Float4 a = low, b = high;
#if defined(__ARM_NEON)
    low = vminq_f32(a, b);
    high = vmaxq_f32(a, b);
#else
    // The two choices differ only for zeros and NaN. Their bits together are a negative zero or a NaN if one is.
    const auto least = [](Float4 p, Float4 q) { return Float4(Uint4(p < q ? p : q) | Uint4(q < p ? q : p)); };
    low = least(a, b);
    high = -least(-a, -b);
#endif
  }
};

// The lanes from kFirst on of two vectors side by side.
template <int kFirst, class Vector, int... kLane>
Vector extract(Vector a, Vector b, std::integer_sequence<int, kLane...>) {
  return shuffle<(kFirst + kLane)...>(a, b);
}

// For each lane of the middle block, the value kDistance columns to its right.
template <int kDistance, class Vector>
Vector neighbours(Vector left, Vector middle, Vector right) {
  constexpr auto kAll = std::make_integer_sequence<int, kLanes<Vector>>();
  if constexpr (kDistance < 0) {
    return extract<kLanes<Vector> + kDistance>(left, middle, kAll);
  } else {
    return extract<kDistance>(middle, right, kAll);
  }
}

// Of a square whose rows and columns are sorted.
template <class Vector, int kSide>
Vector medianOfSorted(const Vector (&square)[kSide][kSide]) {
  // So many diagonals to each side of the anti-diagonal take part, and so many of that one's extremes do not.
  constexpr int kBand = kSide / 2 - 1, kTrimmed = kSide == 7 ? 2 : 0;
  constexpr int kCount = kSide - 2 * kTrimmed + kBand * (2 * kSide - kBand - 1);
  Vector diagonal[kSide], candidates[kCount];
  int count = 0;
#pragma GCC unroll 7
  for (int r = 0; r < kSide; ++r) {
    diagonal[r] = square[r][kSide - 1 - r];
#pragma GCC unroll 7
    for (int j = 0; j < kSide; ++j) {
      const int distance = std::abs(r + j - (kSide - 1));
      if (distance > 0 && distance <= kBand) candidates[count++] = square[r][j];
    }
  }
  if (kTrimmed > 0) sortUnrolled(diagonal, Order());
  for (int r = kTrimmed; r < kSide - kTrimmed; ++r) candidates[count++] = diagonal[r];
  sortUnrolled(candidates, Order());
  return candidates[kCount / 2];
}

template <class Vector, int... kIndex>
[[gnu::flatten]] void medianOfRows(RowTable rows, uint8_t *out, int64_t begin, int64_t end,
                                   std::integer_sequence<int, kIndex...>) {
  constexpr int kSide = sizeof...(kIndex);
  constexpr int64_t kBlock = sizeof(Vector);
  const uint8_t *const in[] = {rows[kIndex]...};
  Vector left[kSide], middle[kSide], right[kSide];
  const auto advance = [&](int64_t at) {
    ((left[kIndex] = middle[kIndex], middle[kIndex] = right[kIndex], right[kIndex] = load<Vector>(in[kIndex] + at)),
     ...);
    sortUnrolled(right, Order());
  };
  ((middle[kIndex] = right[kIndex] = Vector{}), ...);
  advance(begin - kBlock);
  advance(begin);
  for (int64_t at = begin; at < end; at += kBlock) {
    advance(at + kBlock);
    Vector square[kSide][kSide];
    const auto sortRank = [&](int r) {
      ((square[r][kIndex] = neighbours<kIndex - kSide / 2>(left[r], middle[r], right[r])), ...);
      sortUnrolled(square[r], Order());
    };
    (sortRank(kIndex), ...);
    store(out + at, medianOfSorted(square));
  }
}

template <class Vector, int kSide>
void medianRow(const RowTable *inputs, const RowTable *outputs, int x0, int y, int n, void *) {
  constexpr int64_t kSize = sizeof(Vector{}[0]);
  medianOfRows<Vector>(inputs[0] + y - kSide / 2, outputs[0][y], x0 * kSize, (x0 + n) * kSize,
                       std::make_integer_sequence<int, kSide>());
}

constexpr RowKernelFn median3x3_u8_arm = medianRow<Bytes, 3>, median3x3_f32_arm = medianRow<Float4, 3>;
constexpr RowKernelFn median5x5_u8_arm = medianRow<Bytes, 5>, median5x5_f32_arm = medianRow<Float4, 5>;
constexpr RowKernelFn median7x7_u8_arm = medianRow<Bytes, 7>, median7x7_f32_arm = medianRow<Float4, 7>;

// By side / 2 - 1, then for bytes and for floats.
constexpr RowKernelFn median_kernels_arm[3][2] = {{median3x3_u8_arm, median3x3_f32_arm},
                                                  {median5x5_u8_arm, median5x5_f32_arm},
                                                  {median7x7_u8_arm, median7x7_f32_arm}};

// An anchor of 0 stands for the centre too.
bool isCentredSquare(const zqyra_alg_utils_medianblur_param_tag &ctrl) {
  const int side = ctrl.kernel_x;
  const auto centred = [side](int point) { return point <= 0 || point == side / 2; };
  return !ctrl.templates && ctrl.kernel_y == side && (side == 3 || side == 5 || side == 7) && centred(ctrl.point_x) &&
         centred(ctrl.point_y);
}

int filterMedian(const MatrixWindow &src, const MatrixWindow &dst, uint32_t side) {
  const bool floats = src.type == KEPO_MATRIX_32F;
  const uint32_t size = floats ? sizeof(float) : 1, block = sizeof(Bytes) / size;
  const RowPipelineInputDesc window{size, side, side, side / 2, side / 2, ZQYRA_ALG_UTILS_BORDER_REPLICATE};
  const RowPipelineStageDesc stages[] = {{median_kernels_arm[side / 2 - 1][floats], block, nullptr, {window}, {size}}};
  return RowPipeline(stages).run(src, dst);
}

}  // namespace

// No other unit is tried after this one, so it hands on the pairs that it does not cover. Each goes alone: the portable
// kernel treats the margins in another way, which must not depend on a pair's neighbours.
int AlgUtilsACCUnit_ARM::MedianBlur(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                                    zqyra_alg_utils_medianblur_param_tag *ctrl) {
  const auto pair = [ctrl](const MatrixWindow &from, const MatrixWindow &to, uint32_t) {
    return filterMedian(from, to, ctrl->kernel_x);
  };
  return forEachInBatch({src}, num, dst, [&](uint32_t i) {
    const uint32_t type = KEPO_Matrix_Type(src[i]);
    const bool covered = isCentredSquare(*ctrl) && (type == KEPO_MATRIX_8U || type == KEPO_MATRIX_32F) &&
                         KEPO_Matrix_Type(dst[i]) == type;
    return covered ? forEachPlanePair(src + i, 1, dst + i, InPlace::needsCopy, pair)
                   : AlgUtilsACCUnit::MedianBlur(src + i, 1, dst + i, ctrl);
  });
}
