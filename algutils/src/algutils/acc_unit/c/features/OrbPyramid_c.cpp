#include "algutils/src/algutils/acc_unit/c/features/OrbPyramid_c.h"

#include <array>
#include <cstring>

#include "algutils/include/img_preprocess.h"
#include "algutils/include/numbers.h"
#include "algutils/include/plane_resize.h"
#include "algutils/src/algutils/acc_unit/c/features/Fast_c.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace yra::features {
namespace {

// More than the edge distance, and than a turned patch reaches.
constexpr int kFrame = kOrbEdge + 1;
constexpr int64_t kMaxBytes = int64_t{1} << 30;

constexpr int kRadius = 3, kTaps = 2 * kRadius + 1;

using Weights = std::array<float, kTaps * kTaps>;

Weights gaussianWeights() {
  Weights weights;
  float sum = 0;
  for (int i = 0; i < kTaps * kTaps; ++i) {
    const int dx = i % kTaps - kRadius, dy = i / kTaps - kRadius;
    sum += weights[i] = std::exp(-0.125f * static_cast<float>(dx * dx + dy * dy));
  }
  for (float &weight : weights) weight /= sum;
  return weights;
}

// Adds one row of the window to the sums of a row of pixels. The row begins kRadius pixels to their left.
void addTaps(const float *row, const float *weights, int cols, float *__restrict sums) {
  for (int x = 0; x < cols; ++x) {
    float sum = sums[x];
    for (int c = 0; c < kTaps; ++c) sum = std::fma(row[x + c], weights[c], sum);
    sums[x] = sum;
  }
}

// Without repeating the pixels of the edge.
void mirrorIntoFrame(const Mat &level) {
  for (int y = 0; y < level.rows; ++y) {
    uint8_t *const first = level.row(y), *const last = first + level.cols - 1;
    for (int k = 1; k <= kFrame; ++k) {
      first[-k] = first[k];
      last[k] = last[-k];
    }
  }
  const int last = level.rows - 1, width = level.cols + 2 * kFrame;
  for (int k = 1; k <= kFrame; ++k) {
    memcpy(level.row(-k) - kFrame, level.row(k) - kFrame, width);
    memcpy(level.row(last + k) - kFrame, level.row(last - k) - kFrame, width);
  }
}

}  // namespace

// The levels stand side by side in strips as wide as the first. place(level, offset, rows, cols, scale).
template <class Place>
bool OrbPyramid::layOut(int64_t levels, const Place &place) {
  int64_t left = 0, top = 0;
  width_ = height_ = 0;
  for (size_ = 0; size_ < levels; ++size_) {
    const auto scale = static_cast<float>(std::pow(scaleFactor_, size_ - static_cast<double>(firstLevel_)));
    const int64_t cols = roundTo<int32_t>(source_.cols / scale), rows = roundTo<int32_t>(source_.rows / scale);
    if (std::min(cols, rows) <= 2 * kOrbEdge) break;
    if (size_ == 0) width_ = (cols + 2 * kFrame + 15) / 16 * 16;
    if (size_ == 0 || left + cols + 2 * kFrame > width_) {
      left = 0;
      top = height_;
      height_ += rows + 2 * kFrame;
    }
    if (height_ > kMaxBytes / width_) return false;
    place(size_, (top + kFrame) * width_ + left + kFrame, rows, cols, scale);
    left += cols + 2 * kFrame;
  }
  return true;
}

// A source of one row or column cannot be resized.
OrbPyramid::OrbPyramid(const Mat &source, const OrbParam &param, int64_t levels)
    : source_(source), scaleFactor_(param.scaleFactor), firstLevel_(param.firstLevel) {
  fits_ = layOut(std::min(source.rows, source.cols) < 2 ? 0 : levels, [](auto...) {});
}

bool OrbPyramid::build(AlgUtilsACCUnit &unit) {
  uint8_t *buffer;
  if (!fits_ || !takeScratch(unit, span(buffer, width_ * height_), span(levels_, size_),
                             span(fastWork_, fastWorkBytes(width_)), span(smoothingRows_, (kTaps + 1) * width_))) {
    return false;
  }
  // The resize cannot report a failure, so its memory is taken beforehand. No level is larger than the buffer.
  PlaneResize<uint8_t> largest{};
  largest.dstWidth = width_;
  largest.dstHeight = height_;
  if (size_ > 0 && !reserveBilinear(largest, 1)) return false;

  Mat previous = source_;
  return layOut(size_, [&](int level, int64_t offset, int rows, int cols, float scale) {
    const Mat image{rows, cols, KEPO_MATRIX_8U, buffer + offset, static_cast<int>(width_)};
    if (level == firstLevel_) {
      for (int y = 0; y < rows; ++y) memcpy(image.row(y), source_.row(y), cols);
    } else {
      ResizeBilinear_c(previous.data, previous.cols, previous.rows, previous.step, image.data, cols, rows, width_, 1);
    }
    mirrorIntoFrame(image);
    if (level > firstLevel_) previous = image;
    levels_[level] = {image, scale, 0};
  });
}

// Seven rows are kept as floats, in turn, from before they are overwritten.
void OrbPyramid::smooth(int level) const {
  const Mat &image = levels_[level].image;
  const Weights weights = gaussianWeights();
  const auto kept = [&](int y) { return smoothingRows_ + (y + kRadius) % kTaps * width_; };
  float *const sums = smoothingRows_ + kTaps * width_;
  for (int y = -kRadius; y < image.rows + kRadius; ++y) {
    std::copy_n(image.row(y) - kRadius, image.cols + 2 * kRadius, kept(y));
    if (y < kRadius) continue;
    std::fill_n(sums, image.cols, 0.0f);
    for (int r = 0; r < kTaps; ++r) addTaps(kept(y - 2 * kRadius + r), &weights[r * kTaps], image.cols, sums);
    std::transform(sums, sums + image.cols, image.row(y - kRadius), [](float sum) { return roundTo<uint8_t>(sum); });
  }
}

}  // namespace yra::features
