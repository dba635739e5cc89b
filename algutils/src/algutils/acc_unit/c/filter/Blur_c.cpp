// The correlation with a template of weights, summed in single precision and in the template's order. It leaves the
// unit's scratch memory to the kernels that call it.
#include <cfloat>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/element_types.h"
#include "algutils/src/algutils/common/filter/planes.h"
#include "algutils/src/algutils/common/filter/taps.h"
#include "algutils/src/imgpreprocess/common/work_array.h"

namespace {

using namespace yra;
using namespace yra::filter;

// Blur checks the aperture and border mode, blur_c picks the element type, and blur walks the
// destination row by row in strips. For each strip blurStrip collects one tap per weight from the
// widened rows of a RowRing, sums them and divides by alpha. The ring keeps only as many rows as
// the aperture is high, so rows must be asked for from top to bottom.
constexpr int kMaxSide = 15;
constexpr int kStrip = 1024;  // samples that are summed at a time

// Per thread, so blurs running in parallel do not overwrite each other's rows.
thread_local WorkMemory widenedRows;

template <class T>
T toElement(float quotient) {
  if constexpr (std::is_integral_v<T>) {
    return roundTo<T>(quotient);
  } else if constexpr (std::is_same_v<T, double>) {
    return std::clamp<double>(quotient, -DBL_MAX, DBL_MAX);
  } else {
    // 65504 is the largest finite half, so a quotient beyond the range ends there and not at
    // infinity.
    constexpr float kLargest = std::is_same_v<T, Half> ? 65504 : FLT_MAX;
    return saturate<T>(std::clamp(quotient, -kLargest, kLargest));
  }
}

// The last rows of the source as floating-point numbers, each with its edge elements repeated as far as the aperture
// reaches. A row is read once, before the same of the destination is written.
template <class T>
class RowRing {
 public:
  using Wide = std::conditional_t<std::is_same_v<T, double>, double, float>;

  // A slot holds the row and its repeated edges: 640 columns of 3 channels under an aperture 5
  // wide take 644 * 3 = 1932 samples.
  RowRing(const MatrixWindow &src, const Aperture &aperture)
      : src_(src),
        aperture_(aperture),
        length_((int64_t{src_.cols()} + aperture.width - 1) * src_.channels()),
        rows_(static_cast<Wide *>(widenedRows.get(aperture.height * length_ * sizeof(Wide)))) {}

  explicit operator bool() const { return rows_ != nullptr; }

  // The nearest row that there is.
  const Wide *row(int64_t y) {
    const int nearest = static_cast<int>(std::clamp<int64_t>(y, 0, src_.rows() - 1));
    // A new row replaces the one an aperture's height above it. With a height of 3, row 5 goes
    // into slot 2 over row 2, which the window of rows 3 to 5 no longer needs. Further strips of
    // the same output row find everything widened already.
    for (; next_ <= nearest; ++next_) widen(src_.row(next_), slot(next_));
    return slot(nearest);
  }

 private:
  Wide *slot(int y) const { return rows_ + y % aperture_.height * length_; }

  void widen(const T *__restrict from, Wide *to) const {
    const int channels = src_.channels();
    const int64_t begin = aperture_.left * channels, count = int64_t{src_.cols()} * channels;
    for (int64_t x = 0; x < count; ++x) to[begin + x] = saturate<Wide>(from[x]);
    // Running outwards from the edge, each sample copies one that is already filled, a whole pixel
    // away so that channels stay apart.
    for (int64_t x = begin - 1; x >= 0; --x) to[x] = to[x + channels];
    for (int64_t x = begin + count; x < length_; ++x) to[x] = to[x - channels];
  }

  const MatrixView<const T> src_;
  const Aperture aperture_;
  const int64_t length_;
  Wide *const rows_;
  int next_ = 0;
};

// So many samples of row y, from sample `first` on.
template <class T>
void blurStrip(RowRing<T> &ring, const zqyra_alg_utils_blur_param_tag &ctrl, int channels, int64_t top, int64_t first,
               int count, T *out) {
  // The size relies on Blur having refused apertures beyond kMaxSide.
  Tap<typename RowRing<T>::Wide, float> taps[kMaxSide * kMaxSide];
  int used = 0;
  for (int ky = 0; ky < ctrl.kernel_y; ++ky) {
    // Widened rows start aperture.left pixels before the picture, so this is already the leftmost
    // tap of sample `first`.
    const auto *const row = ring.row(top + ky) + first;
    for (int kx = 0; kx < ctrl.kernel_x; ++kx) {
      const float weight = ctrl.templates[ky * ctrl.kernel_x + kx];
      // Only where no element can be infinite does a weight of 0 add nothing.
      if (weight != 0 || !std::is_integral_v<T>) taps[used++] = {row + kx * channels, weight};
    }
  }
  float sums[kStrip];
  sumTaps(taps, used, sums, count);
  const float divisor = static_cast<float>(ctrl.alpha);
  for (int x = 0; x < count; ++x) out[x] = toElement<T>(sums[x] / divisor);
}

template <class T>
int blur(const MatrixWindow &src, const MatrixWindow &dst, const zqyra_alg_utils_blur_param_tag &ctrl) {
  const Aperture aperture(ctrl.kernel_x, ctrl.kernel_y, ctrl.point_x, ctrl.point_y);
  RowRing<T> ring(src, aperture);
  if (!ring) return -1;
  int top = 0, rows = src.sizes[0], left = 0, cols = src.sizes[1];
  // Without a source border only pixels whose whole aperture lies inside are computed. A centred 5
  // x 5 aperture on 100 rows leaves rows 2 to 97; if the picture is smaller than the aperture, the
  // loops do nothing.
  if (ctrl.mode != ZQYRA_ALG_UTILS_BLUR_BORDER_MODE_SRC_BORDER) {
    copyMargins(src, dst, aperture);
    top = aperture.top, rows -= aperture.height - 1;
    left = aperture.left, cols -= aperture.width - 1;
  }
  const MatrixView<T> result(dst);
  const int end = (left + cols) * src.channels;
  for (int y = top; y < top + rows; ++y) {
    for (int64_t x = left * src.channels; x < end; x += kStrip) {
      // The first row under the aperture may be negative when the border is replicated; the ring
      // clamps it.
      blurStrip(ring, ctrl, src.channels, y - aperture.top, x, std::min<int64_t>(end - x, kStrip), result.row(y) + x);
    }
  }
  return 0;
}

int blur_c(const MatrixWindow &src, const MatrixWindow &dst, const zqyra_alg_utils_blur_param_tag &ctrl) {
  int status = -1;
  const uint32_t type = src.type == KEPO_MATRIX_8UC2 ? KEPO_MATRIX_8U : src.type;
  const auto work = [&](auto zero) { status = blur<decltype(zero)>(src, dst, ctrl); };
  if (dst.type != src.type || !visitElement<KEPO_MATRIX_16F>(type, work)) {
    ALG_LOG_ERR("unsupport datatype:%d\n", src.type);
  }
  return status;
}

}  // namespace

int AlgUtilsACCUnit::Blur(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                          zqyra_alg_utils_blur_param_tag *ctrl) {
  const Aperture aperture(ctrl->kernel_x, ctrl->kernel_y, ctrl->point_x, ctrl->point_y);
  ALG_CHECK(aperture.valid() && aperture.width <= kMaxSide && aperture.height <= kMaxSide);
  // Mode 0 is accepted as another way to ask for copied margins.
  const bool copies = ctrl->mode == 0 || ctrl->mode == ZQYRA_ALG_UTILS_BLUR_BORDER_MODE_COPY;
  const bool replicates =
      ctrl->mode == ZQYRA_ALG_UTILS_BLUR_BORDER_MODE_SRC_BORDER && ctrl->src_border == ZQYRA_ALG_UTILS_BORDER_REPLICATE;
  ALG_CHECK(copies || replicates);
  const auto pair = [ctrl](const MatrixWindow &from, const MatrixWindow &to, uint32_t) {
    return blur_c(from, to, *ctrl);
  };
  return forEachPlanePair(src, num, dst, InPlace::works, pair);
}
