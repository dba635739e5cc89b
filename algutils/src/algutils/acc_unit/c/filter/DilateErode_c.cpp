// Grey-level dilation and erosion: the largest or the smallest element of a window, cut to the matrix.
//
// Source rows pass through a ring of as many rows as the window has. Each is in the ring before the destination row of
// the same number is written, so a matrix may be its own destination.
#include <algorithm>
#include <limits>

#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/element_types.h"
#include "algutils/src/algutils/common/filter/planes.h"
#include "algutils/src/algutils/common/param_check.h"
#include "algutils/src/algutils/common/scratch_spans.h"
#include "algutils/src/algutils/common/structuring_element.h"

namespace {

using yra::MatrixView;
using yra::MatrixWindow;
using yra::StructuringElement;

// Slides a structuring element over each plane and keeps the extreme of what it covers.
// DilateErode builds the element and picks T from the matrix type and kDilate from its flag;
// filter then runs one Morphology for each pair. Morphology loads source rows into a ring of
// scratch memory and combines them through Extreme::ofRows. For a rectangle, load already reduces
// a row across the width, so combine needs one tap for each ring row; for other shapes it collects
// a tap for each cell. takeMemory must succeed before run, as it sets both pointers and fills the
// margins.
template <class T, bool kDilate>
struct Extreme {
  // What an empty window gives.
  static constexpr T start() {
    if constexpr (std::is_integral_v<T>) {
      return kDilate ? std::numeric_limits<T>::min() : std::numeric_limits<T>::max();
    } else {
      // A window of nothing but NaN ends with this finite value, since ofRows begins each
      // comparison from it.
      return static_cast<T>((kDilate ? -1 : 1) * (sizeof(T) == sizeof(float) ? 1e38 : 1e308));
    }
  }

  // NaN never wins.
  static T of(T best, T next) { return (kDilate ? next > best : next < best) ? next : best; }

  // Element by element, five rows in a pass. Taking a row twice changes nothing, which fills up the last pass.
  static void ofRows(const T *const *rows, int count, T *out, int64_t length) {
    if (count == 0) {
      std::fill_n(out, length, start());
      return;
    }
    // An index past the end repeats the last row: with 3 rows, the single pass reads rows 0, 1, 2,
    // 2 and 2.
    const auto row = [=](int i) { return rows[std::min(i, count - 1)]; };
    // A later pass takes the result so far as its first input and adds four new rows, so 9 rows
    // need passes at i = 0 and i = 4. The test for i == 0 lets a single row through, for which i +
    // 1 < count is false.
    for (int i = 0; i == 0 || i + 1 < count; i += 4) {
      const T *const a = i == 0 ? rows[0] : out, *const b = row(i + 1), *const c = row(i + 2);
      const T *const d = row(i + 3), *const e = row(i + 4);
#pragma GCC ivdep
      for (int64_t x = 0; x < length; ++x) out[x] = of(of(of(of(of(start(), a[x]), b[x]), c[x]), d[x]), e[x]);
    }
  }
};

// Of a rectangle, the ring holds the extremes along each row; of any other shape, the rows between their margins.
template <class T, bool kDilate>
class Morphology {
 public:
  // The pitch leaves room for every shift of the element: at width 5 a row has cols + 4 elements,
  // and a tap shifted by 4 still reads cols elements inside it.
  Morphology(const StructuringElement &element, int64_t cols)
      : element_(element), separable_(element.isRectangle()), cols_(cols), pitch_(cols + element.width - 1) {}

  bool takeMemory(AlgUtilsACCUnit &unit) {
    if (!takeScratch(unit, yra::span(line_, pitch_), yra::span(ring_, pitch_ * element_.height))) return false;
    // The margins are filled once and stay valid, because load overwrites only the cols elements
    // between them. A rectangle reads margins in line_ alone; its ring rows hold finished results.
    std::fill_n(separable_ ? line_ : ring_, pitch_ * (separable_ ? 1 : element_.height), Op::start());
    return true;
  }

  void run(const MatrixView<const T> &src, const MatrixView<T> &dst) {
    for (int64_t y = 0, loaded = 0; y < src.rows(); ++y) {
      const int64_t top = y - element_.anchorY, end = std::min<int64_t>(top + element_.height, src.rows());
      // loaded only grows, so a source row is read once. With height 3 and anchorY 1, y = 0 loads
      // rows 0 and 1, and each later y loads one more until the matrix ends.
      for (; loaded < end; ++loaded) load(src.row(loaded), ringRow(loaded));
      combine(top, end, dst.row(y));
    }
  }

 private:
  using Op = Extreme<T, kDilate>;
  static constexpr int kSide = StructuringElement::kMaxSide;

  // A new row takes the place of the one that has just left the window: at height 3, row 3
  // overwrites row 0.
  T *ringRow(int64_t y) const { return ring_ + y % element_.height * pitch_; }

  void load(const T *from, T *to) const {
    // Source column x lies at anchorX + x, so shift j read at x gives source column x + j -
    // anchorX, or a margin if that is outside the matrix.
    memcpy((separable_ ? line_ : to) + element_.anchorX, from, cols_ * sizeof(T));
    if (!separable_) return;
    const T *shifted[kSide];
    for (int j = 0; j < element_.width; ++j) shifted[j] = line_ + j;
    Op::ofRows(shifted, element_.width, to, cols_);
  }

  void combine(int64_t top, int64_t end, T *out) const {
    const T *taps[kSide * kSide];
    int count = 0;
    // Rows above the matrix are skipped here and those below it by end. If no cell of the element
    // falls on a remaining row, count stays 0 and ofRows writes the start value.
    for (int64_t y = std::max<int64_t>(top, 0); y < end; ++y) {
      for (int j = 0; j < (separable_ ? 1 : element_.width); ++j) {
        if (element_.contains(y - top, j)) taps[count++] = ringRow(y) + j;
      }
    }
    Op::ofRows(taps, count, out, cols_);
  }

  const StructuringElement element_;
  const bool separable_;
  const int64_t cols_, pitch_;
  T *line_ = nullptr, *ring_ = nullptr;
};

template <class T, bool kDilate>
int filter(AlgUtilsACCUnit &unit, const StructuringElement &element, const MatrixWindow &src, const MatrixWindow &dst) {
  Morphology<T, kDilate> morphology(element, src.sizes[1]);
  if (!morphology.takeMemory(unit)) return -1;
  morphology.run(MatrixView<const T>(src), MatrixView<T>(dst));
  return 0;
}

int ParamCheck_DilateErode(std::string *text, int describe, ...) {
  yra::CheckList list(text, describe);
  va_list arguments;
  va_start(arguments, describe);
  // A va_list carries neither types nor a count, so these reads must keep the order and the types
  // of the parameters of DilateErode.
  const auto src = list.next<const kepo_matrix_t *>(arguments);
  const auto num = list.next<uint32_t>(arguments);
  const auto dst = list.next<kepo_matrix_t *>(arguments);
  const auto ctrl = list.next<const zqyra_alg_utils_dilate_erode_param_tag *>(arguments);
  va_end(arguments);
  PARAM_REQUIRE(list, num > 0 && num <= 1024);
  PARAM_REQUIRE(list, ctrl->point_x < ctrl->kernel_x && 0 < ctrl->kernel_x);
  PARAM_REQUIRE(list, ctrl->point_y < ctrl->kernel_y && 0 < ctrl->kernel_y);
  PARAM_REQUIRE(list, ctrl->binary_value >= 0 && ctrl->binary_value <= 255);
  // One negative coordinate is enough to demand odd sizes on both axes.
  PARAM_IF(list, ctrl->point_x < 0 || ctrl->point_y < 0, [&] {
    PARAM_REQUIRE(list, (ctrl->kernel_x & 1) == 1);
    PARAM_REQUIRE(list, (ctrl->kernel_y & 1) == 1);
  });
  list.forEach(num, [&](uint32_t i) {
    PARAM_REQUIRE(list, KEPO_Matrix_Is_Valid(src[i]));
    PARAM_REQUIRE(list, KEPO_Matrix_Is_Valid(dst[i]));
    PARAM_REQUIRE(list, KEPO_Matrix_Ndims(src[i]) == 2);
    PARAM_REQUIRE(list, KEPO_Matrix_Ndims(dst[i]) == 2);
    PARAM_REQUIRE(list, KEPO_Matrix_Rows(src[i]) == KEPO_Matrix_Rows(dst[i]));
    PARAM_REQUIRE(list, KEPO_Matrix_Cols(src[i]) == KEPO_Matrix_Cols(dst[i]));
    PARAM_REQUIRE(list, KEPO_MATRIX_TYPE_CHANNEL(KEPO_Matrix_Type(src[i])) == 1);
    PARAM_REQUIRE(list, KEPO_MATRIX_TYPE_CHANNEL(KEPO_Matrix_Type(dst[i])) == 1);
    PARAM_REQUIRE(list, KEPO_Matrix_Step(src[i]) % KEPO_Matrix_ElementSize(src[i]) == 0);
    PARAM_REQUIRE(list, KEPO_Matrix_Step(dst[i]) % KEPO_Matrix_ElementSize(dst[i]) == 0);
    PARAM_IF(list, ctrl->binary_value != 0, [&] {
      PARAM_REQUIRE(list, KEPO_Matrix_Type(src[i]) == KEPO_MATRIX_8U);
      PARAM_REQUIRE(list, KEPO_Matrix_Type(dst[i]) == KEPO_MATRIX_8U);
    });
  });
  return list.status();
}

const yra::CheckerRegistration registration("DilateErode", ParamCheck_DilateErode);

}  // namespace

// A pair of another type than 8U to 64F is left out, and the call answers -1.
int AlgUtilsACCUnit::DilateErode(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                                 zqyra_alg_utils_dilate_erode_param_tag *ctrl, int32_t dilate) {
  const StructuringElement element(*ctrl);
  if (!element.isValid()) return -1;
  const auto filterPair = [&](const MatrixWindow &from, const MatrixWindow &to, uint32_t) {
    int status = -1;
    yra::visitElement<KEPO_MATRIX_64F>(from.type, [&](auto zero) {
      using T = decltype(zero);
      status = (dilate ? filter<T, true> : filter<T, false>)(*this, element, from, to);
    });
    return status;
  };
  return yra::filter::forEachPlanePair(src, num, dst, yra::filter::InPlace::works, filterPair);
}
