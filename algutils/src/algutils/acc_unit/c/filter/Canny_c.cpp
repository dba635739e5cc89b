// Canny's edge detector: Sobel gradients, non-maximum suppression along four directions, and hysteresis.
#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/filter/derivative.h"
#include "algutils/src/algutils/common/filter/edge_map.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace {

using namespace yra;
using namespace yra::filter;
using Param = zqyra_alg_utils_canny_param_tag;

// The widest aperture's sums would not fit into 16 bits.
float gradientScale(const Param &param) {
  return param.aperture_size == 7 ? 0.0625f : 1;
}

// In the unit of the magnitudes.
struct Thresholds {
  explicit Thresholds(const Param &param) {
    const auto convert = [&](double value) {
      value *= gradientScale(param);
      if (param.L2gradient != 0 && value > 0) value = std::pow(std::min(value, 32767.0), 2);
      return saturate<int32_t>(std::floor(value));
    };
    const int32_t first = convert(param.low_thresh), second = convert(param.high_thresh);
    low = std::min(first, second);
    high = std::max(first, second);
  }

  int32_t low, high;
};

struct GradientRow {
  int16_t *dx, *dy;
  int32_t *magnitudes;  // with a 0 before the first and behind the last
};

void fillMagnitudes(const GradientRow row, int cols, bool squared) {
  for (int x = 0; x < cols; ++x) {
    const int32_t dx = row.dx[x], dy = row.dy[x];
    row.magnitudes[x] = squared ? dx * dx + dy * dy : std::abs(dx) + std::abs(dy);
  }
}

// A pixel must exceed both its neighbours along the gradient. Of two equal ones in a row or a column the first counts.
void suppress(const int32_t *above, const GradientRow row, const int32_t *below, int cols, const Thresholds thresholds,
              uint8_t *__restrict states) {
  const int32_t *const here = row.magnitudes;
  for (int x = 0; x < cols; ++x) {
    const int32_t dx = row.dx[x], dy = row.dy[x];
    const auto larger = [](int32_t a, int32_t b) { return std::max(a, b); };
    const int32_t horizontal = larger(here[x - 1], here[x + 1] - 1), vertical = larger(above[x], below[x] - 1);
    const int32_t falling = larger(above[x - 1], below[x + 1]), rising = larger(above[x + 1], below[x - 1]);
    const int32_t steepness = std::abs(dy) << 15, flat = std::abs(dx) * kTan22;
    int32_t rival = select((dx ^ dy) < 0, rising, falling);
    rival = select(steepness > flat + (std::abs(dx) << 16), vertical, rival);
    rival = select(steepness < flat, horizontal, rival);
    const int32_t peak = here[x] > thresholds.high ? EdgeMap::kEdge : EdgeMap::kWeak;
    states[x] = select<int32_t>(here[x] > larger(rival, thresholds.low), peak, EdgeMap::kNone);
  }
}

int canny_gen_map(AlgUtilsACCUnit &unit, const GreyView &src, const MatrixView<uint8_t> &dst, const Param &param) {
  const int rows = src.rows(), cols = src.cols();
  const int64_t length = cols + int64_t{2};
  uint8_t *states = nullptr;
  uint32_t *stack = nullptr;
  int16_t *gradients = nullptr;
  int32_t *magnitudes = nullptr;
  const uint64_t size = EdgeMap::sizeFor(rows, cols);
  if (!takeScratch(unit, span(states, size), span(stack, size), span(gradients, 6 * length),
                   span(magnitudes, 3 * length))) {
    ALG_LOG_ERR_AT((Where{"canny_inner", __LINE__}), "Matrix_Create failed\n");
    return -1;
  }
  const zqyra_alg_utils_sobel_param_tag sobel{param.aperture_size, gradientScale(param), 0,
                                              ZQYRA_ALG_UTILS_BORDER_REPLICATE};
  const auto alongX = Derivative::sobel(1, 0, sobel), alongY = Derivative::sobel(0, 1, sobel);
  const Thresholds thresholds(param);
  EdgeMap map(rows, cols, states, stack);

  // A ring of three rows, in which those above and below the picture have no gradient.
  std::fill_n(magnitudes, 3 * length, 0);
  const auto ring = [&](int64_t y) {
    const int64_t at = (y + 3) % 3 * length;
    return GradientRow{gradients + 2 * at, gradients + 2 * at + length, magnitudes + at + 1};
  };
  for (int64_t y = 0; y <= rows; ++y) {
    if (y < rows) {
      alongX->row(src, y, ring(y).dx);
      alongY->row(src, y, ring(y).dy);
      fillMagnitudes(ring(y), cols, param.L2gradient != 0);
    } else {
      std::fill_n(ring(y).magnitudes, cols, 0);
    }
    if (y > 0) suppress(ring(y - 2).magnitudes, ring(y - 1), ring(y).magnitudes, cols, thresholds, map.row(y - 1));
  }
  map.writeEdges(dst);
  return 0;
}

}  // namespace

// A destination is written when its source has been read, so it may be that source.
int AlgUtilsACCUnit::Canny(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, Param *ctrl) {
  ALG_CHECK(ctrl->aperture_size == 3 || ctrl->aperture_size == 5 || ctrl->aperture_size == 7);
  return forEachPair(src, num, dst, [&, where = YRA_HERE](const MatrixWindow &from, const MatrixWindow &to) {
    if (from.type != KEPO_MATRIX_8U || to.type != KEPO_MATRIX_8U || !isPlane(from) || !isPlane(to)) return -1;
    if (to.sizes[0] < from.sizes[0] || to.sizes[1] < from.sizes[1]) {
      ALG_LOG_ERR_AT(where, "\r\n");
      return -1;
    }
    return canny_gen_map(*this, GreyView(from), MatrixView<uint8_t>(to), *ctrl);
  });
}
