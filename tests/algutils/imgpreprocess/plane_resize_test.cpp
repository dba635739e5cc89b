/*
 * Checks the plane resizers against slow reference code that must match exactly, rounding
 * included. Plane supplies repeatable samples, and in the comparisons over many sizes the expected
 * block starts as a copy of the destination, so the gaps between rows have to survive. positionOf
 * and between rebuild bilinear results with integer weights, also for the luma and chroma of YUYV,
 * while coveredMean rebuilds area results in float. The last test passes unsupported arguments to
 * the common entry and looks for its messages.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "algutils/include/img_preprocess.h"
#include "tests/algutils/imgpreprocess/guarded_picture.h"
#include "tests/support/alg_log_capture.h"

namespace {

// stride and gap count samples, not bytes. memory is declared last because its size is computed
// from stride, and members are initialised in the order of declaration. The last row has no gap,
// so the block ends with its last sample.
template <class Sample>
struct Plane {
  Plane(size_t width_, size_t height_, size_t channels, size_t gap = 3)
      : width(width_),
        height(height_),
        stride(width_ * channels + gap),
        memory(((height_ - 1) * stride + width_ * channels) * sizeof(Sample)) {
    uint32_t seed = width_ + height_;
    for (size_t i = 0; i < memory.size(); ++i) memory.data()[i] = (seed = seed * 1103515245 + 12345) >> 20;
  }
  Sample *data() const { return reinterpret_cast<Sample *>(memory.data()); }
  // Copies the gaps too, which lets a comparison notice writes outside the rows.
  std::vector<Sample> values() const { return {data(), data() + memory.size() / sizeof(Sample)}; }

  size_t width, height, stride;
  GuardedMemory memory;
};

// Between two neighbours: the first of them, and the weight of the second out of range.
struct Position {
  int64_t first;
  int64_t second;
};

Position positionOf(size_t i, size_t srcSize, size_t dstSize, int range) {
  const float scale = static_cast<float>(srcSize) / static_cast<float>(dstSize);
  // The scale is rounded to float first, but the product and offset are computed in double and
  // then rounded once; another order could move a weight by one.
  const float at = std::fma(i + 0.5, static_cast<double>(scale), -0.5);
  const float first = std::floor(at);
  if (first >= static_cast<float>(srcSize) - 1) return {static_cast<int64_t>(srcSize) - 2, range};
  if (first < 0) return {0, 0};
  return {static_cast<int64_t>(first),
          static_cast<int64_t>(std::floor(static_cast<double>(range * (at - first)) + 0.5))};
}

// The rounded mean of four samples, `step` samples apart, of a strand that begins at `offset`.
template <class Sample>
int64_t between(const Plane<Sample> &src, const Position &x, const Position &y, size_t step, size_t offset,
                int64_t range) {
  const Sample *const top = src.data() + y.first * src.stride + x.first * step + offset;
  const Sample *const bottom = top + src.stride;
  // A weight of zero must leave the right neighbour unread, since a YUYV row of a single pair has
  // none. The row below is read even at weight 0, which is why positionOf stops one row short of
  // the end.
  const int64_t sum = (top[0] * (range - x.second) + (x.second ? top[step] * x.second : 0)) * (range - y.second) +
                      (bottom[0] * (range - x.second) + (x.second ? bottom[step] * x.second : 0)) * y.second;
  return (sum + range * range / 2) / (range * range);
}

template <class Sample, class Resize>
void compare(Resize resize, int range) {
  const size_t sizes[][4] = {
      {2, 2, 2, 2},    {2, 2, 5, 7},    {3, 5, 2, 2},     {9, 6, 3, 2},    {40, 20, 20, 10}, {66, 30, 22, 13},
      {64, 9, 64, 20}, {64, 9, 96, 27}, {100, 30, 67, 7}, {90, 20, 37, 8}, {257, 12, 31, 5}, {21, 8, 43, 15},
  };
  for (const auto &[srcWidth, srcHeight, dstWidth, dstHeight] : sizes) {
    for (size_t channels = 1; channels <= 4; ++channels) {
      const Plane<Sample> src(srcWidth, srcHeight, channels), dst(dstWidth, dstHeight, channels);
      std::vector<Sample> expected = dst.values();
      for (size_t y = 0; y < dstHeight; ++y) {
        for (size_t x = 0; x < dstWidth; ++x) {
          for (size_t k = 0; k < channels; ++k) {
            expected[y * dst.stride + x * channels + k] =
                between(src, positionOf(x, srcWidth, dstWidth, range), positionOf(y, srcHeight, dstHeight, range),
                        channels, k, range);
          }
        }
      }
      resize(src.data(), srcWidth, srcHeight, src.stride, dst.data(), dstWidth, dstHeight, dst.stride, channels);
      ASSERT_EQ(dst.values(), expected) << srcWidth << "x" << srcHeight << " to " << dstWidth << "x" << dstHeight
                                        << ", " << channels << " channels";
    }
  }
}

TEST(PlaneResize, BilinearIsTheRoundedMeanOfFour) {
  // The 16-bit weights are coarser: 256 * 256 * 65535 still fits in 32 unsigned bits, while 2048 *
  // 2048 * 65535 would not.
  compare<uint8_t>(ResizeBilinear, 2048);
  compare<uint16_t>(ResizeBilinear_16u, 256);
}

TEST(PlaneResize, Yuyv) {
  const size_t sizes[][4] = {{8, 4, 4, 2}, {12, 6, 30, 9}, {2, 2, 8, 4}, {3, 3, 5, 2}, {64, 8, 22, 6}, {10, 4, 7, 4}};
  for (const auto &[srcWidth, srcHeight, dstWidth, dstHeight] : sizes) {
    const Plane<uint8_t> src(srcWidth, srcHeight, 2), dst(dstWidth, dstHeight, 2);
    std::vector<uint8_t> expected = dst.values();
    for (size_t y = 0; y < dstHeight; ++y) {
      // This format halves chroma only along the row, so luma and chroma share the vertical
      // position.
      const Position row = positionOf(y, srcHeight, dstHeight, 2048);
      for (size_t x = 0; x < dstWidth; ++x) {
        uint8_t *const pixel = &expected[y * dst.stride + 2 * x];
        pixel[0] = between(src, positionOf(x, srcWidth, dstWidth, 2048), row, 2, 0, 2048);
        // A single pair gives its chroma to all; the last pixel of an odd row takes that of the pair before.
        const size_t pair = std::min(x / 2, dstWidth / 2 - 1);
        const Position chroma = srcWidth < 4 ? Position{0, 0} : positionOf(pair, srcWidth / 2, dstWidth / 2, 2048);
        // Pairs are four bytes apart; even pixels take the chroma byte at offset 1 and odd ones
        // that at offset 3.
        pixel[1] = between(src, chroma, row, 4, x % 2 ? 3 : 1, 2048);
      }
    }
    ResizeBilinear_yuyv(src.data(), srcWidth, srcHeight, src.stride, dst.data(), dstWidth, dstHeight, dst.stride);
    ASSERT_EQ(dst.values(), expected) << srcWidth << "x" << srcHeight << " to " << dstWidth << "x" << dstHeight;
  }
}

TEST(PlaneResize, AreaIsTheMeanOfWhatAPixelCovers) {
  // Means are cut, not rounded: 10 / 4 = 2.5 gives 2. From three samples to two, the first pixel
  // is (30 + 60 / 2) / 1.5 = 40.
  const struct {
    size_t srcWidth, srcHeight, channels;
    std::vector<uint8_t> src;
    size_t dstWidth, dstHeight;
    std::vector<uint8_t> dst;
  } rows[] = {
      {4, 2, 1, {1, 2, 10, 20, 3, 4, 30, 41}, 2, 1, {2, 25}},  // 2.5 and 25.25
      {4, 2, 2, {1, 9, 2, 9, 10, 9, 20, 9, 3, 9, 4, 9, 30, 9, 41, 9}, 2, 1, {2, 9, 25, 9}},
      {3, 1, 1, {30, 60, 90}, 2, 1, {40, 80}},  // one whole pixel and half of the next
      {5, 2, 3, std::vector<uint8_t>(30, 255), 2, 1, std::vector<uint8_t>(6, 255)},
      {6, 3, 4, std::vector<uint8_t>(72, 7), 2, 1, std::vector<uint8_t>(8, 7)},
      {2, 4, 1, {0, 100, 0, 100, 8, 8, 8, 8}, 4, 2, {0, 25, 75, 100, 8, 8, 8, 8}},  // wider: bilinear
  };
  for (const auto &row : rows) {
    std::vector<uint8_t> out(row.dst.size());
    ResizeArea(row.src.data(), row.srcWidth, row.srcHeight, row.srcWidth * row.channels, out.data(), row.dstWidth,
               row.dstHeight, row.dstWidth * row.channels, row.channels);
    EXPECT_EQ(out, row.dst) << row.srcWidth << "x" << row.srcHeight;
  }
}

// One sample of an area resize: the sum goes row by row and from left to right, and its order shows in the result.
uint8_t coveredMean(const Plane<uint8_t> &src, size_t channels, size_t channel, const float (&x)[2],
                    const float (&y)[2]) {
  // Edge samples count by the part covered. From three to two, pixel 1 covers 1.5 to 3: sample 1
  // weighs 1 - 0.5 = 0.5 and sample 2 weighs 3 - 2 = 1.
  const auto weight = [](const float(&cover)[2], int at, int end) {
    return at == static_cast<int>(cover[0]) ? 1 - (cover[0] - at) : at == end - 1 ? cover[1] - at : 1;
  };
  // Should a float end come out slightly above the size, min keeps the loops from taking a sample
  // outside the plane.
  const int right = std::min<int>(std::ceil(x[1]), src.width), bottom = std::min<int>(std::ceil(y[1]), src.height);
  float sum = 0, total = 0;
  for (int row = y[0]; row < bottom; ++row) {
    for (int column = x[0]; column < right; ++column) {
      const float part = weight(y, row, bottom) * weight(x, column, right);
      // The fused step rounds once; a separate product and sum could differ in the last bit,
      // enough to lower a mean near a whole number by one after truncation.
      sum = std::fma(static_cast<float>(src.data()[row * src.stride + column * channels + channel]), part, sum);
      total += part;
    }
  }
  // The cap catches a quotient that rounding pushed over 255; the conversion to uint8_t then drops
  // the fraction.
  return std::min(sum / total, 255.0f);
}

TEST(PlaneResize, AreaOfAnyRatio) {
  // No row enlarges, so the bilinear route of the 2x4 to 4x2 row above stays out of this test.
  // ResizeArea is expected to handle sides of 1, which the common entry refuses below.
  const size_t sizes[][4] = {{1, 1, 1, 1},    {9, 4, 9, 4},     {120, 9, 40, 3}, {192, 23, 41, 5},
                             {101, 7, 67, 6}, {300, 40, 19, 3}, {79, 5, 20, 2},  {50, 3, 1, 1}};
  for (const auto &[srcWidth, srcHeight, dstWidth, dstHeight] : sizes) {
    const float sx = static_cast<float>(srcWidth) / dstWidth, sy = static_cast<float>(srcHeight) / dstHeight;
    for (size_t channels = 1; channels <= 4; ++channels) {
      const Plane<uint8_t> src(srcWidth, srcHeight, channels), dst(dstWidth, dstHeight, channels, 5);
      std::vector<uint8_t> expected = dst.values();
      for (size_t y = 0; y < dstHeight; ++y) {
        for (size_t i = 0; i < dstWidth * channels; ++i) {
          const size_t x = i / channels;
          expected[y * dst.stride + i] =
              coveredMean(src, channels, i % channels, {x * sx, (x + 1) * sx}, {y * sy, (y + 1) * sy});
        }
      }
      ResizeArea(src.data(), srcWidth, srcHeight, src.stride, dst.data(), dstWidth, dstHeight, dst.stride, channels);
      ASSERT_EQ(dst.values(), expected) << srcWidth << " to " << dstWidth << ", " << channels << " channels";
    }
  }
}

TEST(PlaneResize, RefusesBadSizes) {
  const struct {
    size_t srcWidth, dstHeight, channels, mode;
    const char *text;
  } rows[] = {
      {4, 4, 0, 0, "channelCount only support[1,4], current is 0\n"},
      {4, 4, 5, 0, "channelCount only support[1,4], current is 5\n"},
      {4, 2, 5, 1, "channelCount only support[1,4], current is 5\n"},
      {1, 4, 1, 0, "srcWidth: 1, srcHeight: 4, dstWidth: 4, dstHeight: 4 must be greater than or equal to 2 \n"},
      {4, 1, 1, 0, "srcWidth: 4, srcHeight: 4, dstWidth: 4, dstHeight: 1 must be greater than or equal to 2 \n"},
      {1, 4, 1, 1, "srcWidth: 1, srcHeight: 4, dstWidth: 4, dstHeight: 4 must be greater than or equal to 2 \n"},
      {4, 4, 1, 2, "resize_mode not support, support resize_mode [0,1], current resize_mode:2\n"},
  };
  AlgLogCapture log;
  for (const auto &row : rows) {
    // Five channels give both blocks room for the largest count in the rows.
    const Plane<uint8_t> src(4, 4, 5), dst(4, 4, 5);
    const std::vector<uint8_t> before = dst.values();
    Image_PlaneResizeCommon(src.data(), row.srcWidth, 4, src.stride, dst.data(), 4, row.dstHeight, dst.stride,
                            row.channels, row.mode);
    // A refusal shows only in the untouched destination and the logged text; no return value is
    // used here.
    EXPECT_EQ(dst.values(), before);
    EXPECT_NE(log.take().find(row.text), std::string::npos) << row.text;
  }
}

}  // namespace
