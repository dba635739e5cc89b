#include "algutils/src/algutils/acc_unit/c/features/OrbPyramid_c.h"

#include <array>
#include <cstring>

#include "algutils/include/img_preprocess.h"
#include "algutils/include/numbers.h"
#include "algutils/src/algutils/acc_unit/c/features/Fast_c.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace yra::features {
namespace {

// More than the edge distance, and than a turned patch reaches.
constexpr int kFrame = kOrbEdge + 1;
constexpr int64_t kMaxBytes = int64_t{1} << 30;

constexpr int kRadius = 3, kTaps = 2 * kRadius + 1;
// So many pixels are smoothed at a time, for their sums do not wait for each other. The frame takes the overhang.
constexpr int kBlock = 32;
static_assert(kBlock <= kFrame);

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

// The rows begin kRadius pixels to the left of the result.
void smoothRow(const float *const *rows, const Weights &weights, int cols, uint8_t *result) {
  for (int x = 0; x < cols; x += kBlock) {
    float sums[kBlock] = {};
    for (int r = 0; r < kTaps; ++r) {
      const float *const pixels = rows[r] + x;
#pragma GCC unroll 1  // else GCC keeps the sums in memory
      for (int c = 0; c < kTaps; ++c) {
        const float weight = weights[r * kTaps + c];
#pragma GCC unroll 8
        for (int i = 0; i < kBlock; ++i) sums[i] = std::fma(pixels[c + i], weight, sums[i]);
      }
    }
    uint8_t block[kBlock];
    for (int i = 0; i < kBlock; ++i) block[i] = roundTo<uint8_t>(sums[i]);
    memcpy(result + x, block, std::min(kBlock, cols - x));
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
                             span(fastWork_, fastWorkBytes(width_)), span(smoothingRows_, kTaps * width_))) {
    return false;
  }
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
  std::fill_n(smoothingRows_, kTaps * width_, 0.0f);
  for (int y = -kRadius; y < image.rows + kRadius; ++y) {
    std::copy_n(image.row(y) - kRadius, image.cols + 2 * kRadius, kept(y));
    if (y < kRadius) continue;
    const float *rows[kTaps];
    for (int r = 0; r < kTaps; ++r) rows[r] = kept(y - 2 * kRadius + r);
    smoothRow(rows, weights, image.cols, image.row(y - kRadius));
  }
}

}  // namespace yra::features
