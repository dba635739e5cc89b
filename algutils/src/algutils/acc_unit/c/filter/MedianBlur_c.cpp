// The median of a window. The margins, where the window would leave the matrix, are copied.
//
// Small windows go through a sorting network, which has no branches and so serves a whole vector of columns at once.
// Large windows of bytes keep a histogram that slides along the row.
#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/element_types.h"
#include "algutils/src/algutils/common/filter/planes.h"
#include "algutils/src/algutils/common/filter/sorting_network.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace {

using namespace yra;
using namespace yra::filter;

constexpr int kLaneBytes = 256;    // of the columns that are sorted at a time
constexpr int kSlidingAbove = 81;  // elements of a window

template <class T>
void order(T &low, T &high) {
  const T smaller = std::min(low, high);
  high = std::max(high, low);
  low = smaller;
}

// The window of one output element: its elements are at these distances, in bytes, from its upper left corner.
struct Window {
  const int64_t *offsets;
  int64_t count;
};

template <class T, int kCount>
[[gnu::flatten]] void unrolledRow(const uint8_t *corner, const Window &window, T *__restrict out, int cols) {
  const T *rows[kCount];
  for (int k = 0; k < kCount; ++k) rows[k] = reinterpret_cast<const T *>(corner + window.offsets[k]);
#pragma GCC ivdep
  for (int x = 0; x < cols; ++x) {
    T values[kCount];
#pragma GCC unroll 32
    for (int k = 0; k < kCount; ++k) values[k] = rows[k][x];
    sortUnrolled(values, [](T &low, T &high) { order(low, high); });
    out[x] = values[kCount / 2];
  }
}

// lanes: kLaneBytes for each element of the window.
template <class T>
void sortedRow(const uint8_t *corner, const Window &window, T *lanes, T *out, int cols) {
  constexpr int kLane = kLaneBytes / sizeof(T);
  for (int64_t x = 0; x < cols; x += kLane) {
    const size_t bytes = std::min<int64_t>(kLane, cols - x) * sizeof(T);
    for (int64_t k = 0; k < window.count; ++k) {
      memcpy(lanes + k * kLane, corner + window.offsets[k] + x * sizeof(T), bytes);
    }
    forEachComparator(window.count, [lanes](int64_t i, int64_t j) {
      T *const low = lanes + i * kLane, *const high = lanes + j * kLane;
#pragma GCC ivdep
      for (int column = 0; column < kLane; ++column) order(low[column], high[column]);
    });
    memcpy(out + x, lanes + window.count / 2 * kLane, bytes);
  }
}

// The elements that a window loses and gains when it moves a column to the right, from its corner before the move.
struct Slide {
  int64_t leaving, entering;
};

// One for each run of neighbouring elements. Answers how many there are.
int64_t findSlides(const Window &window, Slide *slides) {
  int64_t count = 0;
  for (int64_t k = 0; k < window.count; ++k) {
    if (k == 0 || window.offsets[k] != window.offsets[k - 1] + 1) slides[count++].leaving = window.offsets[k];
    slides[count - 1].entering = window.offsets[k] + 1;
  }
  return count;
}

void slidingRow(const uint8_t *corner, const Window &window, const Slide *slides, int64_t slideCount, uint8_t *out,
                int cols) {
  uint32_t counts[256] = {};
  for (int64_t k = 0; k < window.count; ++k) ++counts[corner[window.offsets[k]]];
  const int64_t rank = window.count / 2;
  int median = 0;
  int64_t below = 0;  // elements smaller than the median
  for (int x = 0;; ++x, ++corner) {
    while (below > rank) below -= counts[--median];
    while (below + counts[median] <= rank) below += counts[median++];
    out[x] = static_cast<uint8_t>(median);
    if (x + 1 == cols) return;
    for (int64_t k = 0; k < slideCount; ++k) {
      const int leaving = corner[slides[k].leaving], entering = corner[slides[k].entering];
      --counts[leaving];
      ++counts[entering];
      below += (entering < median) - (leaving < median);
    }
  }
}

Window findWindow(const MatrixWindow &src, const zqyra_alg_utils_medianblur_param_tag &ctrl, int64_t *offsets) {
  int64_t count = 0;
  for (int64_t y = 0; y < ctrl.kernel_y; ++y) {
    for (int64_t x = 0; x < ctrl.kernel_x; ++x) {
      if (ctrl.templates && ctrl.templates[y * ctrl.kernel_x + x] == 0) continue;
      offsets[count++] = y * src.steps[0] + x * src.steps[1];
    }
  }
  return {offsets, count};
}

template <class T>
int filterMedian(AlgUtilsACCUnit &unit, const MatrixWindow &src, const MatrixWindow &dst, const Aperture &aperture,
                 const zqyra_alg_utils_medianblur_param_tag &ctrl) {
  constexpr bool kBytes = std::is_same_v<T, uint8_t>;
  const int64_t places = int64_t{aperture.width} * aperture.height;
  const int64_t laneElements = (kBytes ? std::min<int64_t>(places, kSlidingAbove) : places) * (kLaneBytes / sizeof(T));
  int64_t *offsets;
  Slide *slides;
  T *lanes;
  if (!takeScratch(unit, span(offsets, places), span(slides, places), span(lanes, laneElements))) return -1;
  const Window window = findWindow(src, ctrl, offsets);
  ALG_CHECK(window.count > 0);
  const int64_t slideCount = findSlides(window, slides);

  copyMargins(src, dst, aperture);
  const int cols = src.sizes[1] - (aperture.width - 1);
  const auto filterRow = [&](const uint8_t *corner, T *out) {
    if constexpr (kBytes || std::is_same_v<T, float>) {
      if (window.count == 9) return unrolledRow<T, 9>(corner, window, out, cols);
    }
    if constexpr (kBytes) {
      if (window.count == 25) return unrolledRow<T, 25>(corner, window, out, cols);
      if (window.count > kSlidingAbove) return slidingRow(corner, window, slides, slideCount, out, cols);
    }
    sortedRow(corner, window, lanes, out, cols);
  };
  for (int y = 0; y <= src.sizes[0] - aperture.height; ++y) {
    filterRow(src.data + y * src.steps[0], MatrixView<T>(dst).row(y + aperture.top) + aperture.left);
  }
  return 0;
}

}  // namespace

int AlgUtilsACCUnit::MedianBlur(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                                zqyra_alg_utils_medianblur_param_tag *ctrl) {
  const Aperture aperture(ctrl->kernel_x, ctrl->kernel_y, ctrl->point_x, ctrl->point_y);
  ALG_CHECK(aperture.valid());
  const auto pair = [&](const MatrixWindow &from, const MatrixWindow &to, uint32_t) {
    if (from.type > KEPO_MATRIX_64F || to.type != from.type) return -3;
    int status = 0;
    const auto work = [&](auto zero) { status = filterMedian<decltype(zero)>(*this, from, to, aperture, *ctrl); };
    if (aperture.fits(from)) {
      visitElement<KEPO_MATRIX_64F>(from.type, work);
    } else {
      copyMargins(from, to, aperture);
    }
    return status;
  };
  return forEachPlanePair(src, num, dst, InPlace::needsCopy, pair);
}
