#define ALG_LOG_TAG "vorpane"
#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

#include "algutils/include/alg_log.h"
#include "algutils/include/img_preprocess.h"
#include "algutils/include/numbers.h"
#include "algutils/src/imgpreprocess/common/pixel_gather.h"
#include "algutils/src/imgpreprocess/common/plane_resize.h"
#include "algutils/src/imgpreprocess/common/work_array.h"

namespace {

using yra::PlaneResize;

// Source pixels for one of the destination.
struct Scales {
  float x, y;

  explicit Scales(const PlaneResize<uint8_t> &p)
      : x(static_cast<float>(p.srcWidth) / static_cast<float>(p.dstWidth)),
        y(static_cast<float>(p.srcHeight) / static_cast<float>(p.dstHeight)) {}

  bool enlarge() const { return x < 1 || y < 1; }
};

// The source positions under a destination position. The first and the last count with the part that is covered.
struct Cover {
  uint32_t begin, end;
  float first, last;

  float weight(uint32_t at) const { return at == begin ? first : at + 1 == end ? last : 1; }
};

Cover coverOf(size_t position, float scale, size_t srcSize) {
  const float from = position * scale, to = (position + 1) * scale;
  const auto begin = static_cast<uint32_t>(from);
  const uint32_t end = std::min<size_t>(std::ceil(to), srcSize);
  return {begin, end, 1 - (from - begin), to - (static_cast<float>(end) - 1)};
}

// A sum of floats depends on its order, so the lanes of a vector are pixels of the destination, and each adds up its
// own source pixels from left to right. It takes kTaps of them in one pass, which fill whole words. Those beyond its
// cover have a weight of 0 and change nothing.
constexpr uint32_t kTaps = 4;

// The columns of the destination in work memory. Rows of floats follow each other at one pitch.
struct Work {
  static size_t pitchOf(const PlaneResize<uint8_t> &p) { return (p.dstWidth + 15) / 16 * 16; }
  // A cover is wider than the scale by its two cut pixels at most; one more for what floats round.
  static size_t mostPasses(const PlaneResize<uint8_t> &p) { return (p.srcWidth / p.dstWidth + 3 + kTaps - 1) / kTaps; }

  bool reserve(const PlaneResize<uint8_t> &p, size_t channels) {
    const size_t pitch = pitchOf(p);
    return offsets.get(pitch) && weights.get(mostPasses(p) * kTaps * pitch) && taps.get(channels * pitch) &&
           sums.get((channels + 1) * pitch);
  }

  yra::WorkArray<uint32_t> offsets;  // where the covers begin in a source row, in bytes
  yra::WorkArray<float> weights;     // a row for each tap of each pass
  yra::WorkArray<uint32_t> taps;     // the source pixels of a pass
  yra::WorkArray<float> sums;        // a row for each channel, and one for the weights
};
thread_local Work work;

// Fills offsets and weights, and answers the passes that the widest cover needs.
size_t planColumns(const PlaneResize<uint8_t> &p, float scale, size_t channels) {
  const size_t pitch = Work::pitchOf(p), mostTaps = Work::mostPasses(p) * kTaps;
  size_t widest = 0;
  for (size_t x = 0; x < p.dstWidth; ++x) {
    const Cover cover = coverOf(x, scale, p.srcWidth);
    work.offsets.data()[x] = cover.begin * channels;
    for (size_t tap = 0; tap < mostTaps; ++tap) {
      const bool covered = cover.begin + tap < cover.end;
      work.weights.data()[tap * pitch + x] = covered ? cover.weight(cover.begin + tap) : 0;
      if (covered) widest = std::max(widest, tap + 1);
    }
  }
  return (widest + kTaps - 1) / kTaps;
}

// Nothing behind the row is read: what stands in its place has no weight.
template <int kChannels>
void gatherTaps(const uint8_t *__restrict row, const yra::Columns columns, size_t skip, uint32_t *__restrict taps) {
  constexpr size_t kBytes = kTaps * kChannels;
  const size_t whole = columns.whichMayRead(skip + kBytes);
#pragma GCC unroll 8
  for (size_t i = 0; i < whole; ++i) memcpy(taps + i * kChannels, row + skip + columns.offset[i], kBytes);
  for (size_t i = whole; i < columns.count && skip + columns.offset[i] < columns.rowBytes; ++i) {
    memcpy(taps + i * kChannels, row + skip + columns.offset[i], columns.rowBytes - skip - columns.offset[i]);
  }
}

template <int kChannels>
void addTaps(const uint32_t *__restrict taps, const float *__restrict weights, float rowWeight, float *__restrict sums,
             size_t pitch, size_t count) {
#pragma GCC ivdep
  for (size_t i = 0; i < count; ++i) {
    float sum[kChannels + 1];
#pragma GCC unroll 5
    for (int k = 0; k <= kChannels; ++k) sum[k] = sums[k * pitch + i];
#pragma GCC unroll 4
    for (uint32_t tap = 0; tap < kTaps; ++tap) {
      const float weight = rowWeight * weights[tap * pitch + i];
#pragma GCC unroll 4
      for (int k = 0; k < kChannels; ++k) {
        const int byte = tap * kChannels + k;
        const int sample = taps[i * kChannels + byte / 4] >> byte % 4 * 8 & 255;
        sum[k] = std::fma(static_cast<float>(sample), weight, sum[k]);
      }
      sum[kChannels] += weight;
    }
#pragma GCC unroll 5
    for (int k = 0; k <= kChannels; ++k) sums[k * pitch + i] = sum[k];
  }
}

template <int kChannels>
void writeMeans(const float *__restrict sums, uint8_t *__restrict out, size_t pitch, size_t count) {
  for (size_t i = 0; i < count; ++i) {
#pragma GCC unroll 4
    for (int k = 0; k < kChannels; ++k) {
      out[i * kChannels + k] = yra::saturate<uint8_t>(sums[k * pitch + i] / sums[kChannels * pitch + i]);
    }
  }
}

template <int kChannels>
void resizePlane(const PlaneResize<uint8_t> &p, const Scales &scales) {
  const size_t pitch = Work::pitchOf(p), passes = planColumns(p, scales.x, kChannels);
  const yra::Columns columns{work.offsets.data(), p.dstWidth, p.srcWidth * kChannels};
  const float *const weights = work.weights.data();
  uint32_t *const taps = work.taps.data();
  float *const sums = work.sums.data();
  for (size_t y = 0; y < p.dstHeight; ++y) {
    std::fill_n(sums, (kChannels + 1) * pitch, 0.0f);
    const Cover rows = coverOf(y, scales.y, p.srcHeight);
    for (uint32_t row = rows.begin; row < rows.end; ++row) {
      for (size_t pass = 0; pass < passes; ++pass) {
        gatherTaps<kChannels>(p.src + row * p.srcStride, columns, pass * kTaps * kChannels, taps);
        addTaps<kChannels>(taps, weights + pass * kTaps * pitch, rows.weight(row), sums, pitch, p.dstWidth);
      }
    }
    writeMeans<kChannels>(sums, p.dst + y * p.dstStride, pitch, p.dstWidth);
  }
}

}  // namespace

namespace yra {

bool reserveArea(const PlaneResize<uint8_t> &plane, size_t channels) {
  return Scales(plane).enlarge() ? reserveBilinear(plane, channels) : work.reserve(plane, channels);
}

void resizeArea(const PlaneResize<uint8_t> &plane, size_t channels) {
  const Scales scales(plane);
  if (scales.enlarge()) return resizeBilinear(plane, channels);
  constexpr std::array kByChannels{resizePlane<1>, resizePlane<2>, resizePlane<3>, resizePlane<4>};
  kByChannels[channels - 1](plane, scales);
}

}  // namespace yra

void ResizeArea(const uint8_t *src, size_t srcWidth, size_t srcHeight, size_t srcStride, uint8_t *dst, size_t dstWidth,
                size_t dstHeight, size_t dstStride, size_t channelCount) {
  if (channelCount < 1 || channelCount > 4) {
    ALG_LOG_ERR("channelCount only support[1,4], current is %ld\n", channelCount);
    return;
  }
  const PlaneResize<uint8_t> plane{src, srcWidth, srcHeight, srcStride, dst, dstWidth, dstHeight, dstStride};
  if (Scales(plane).enlarge()) {
    ResizeBilinear_c(src, srcWidth, srcHeight, srcStride, dst, dstWidth, dstHeight, dstStride, channelCount);
    return;
  }
  if (dstWidth == 0 || dstHeight == 0) return;
  if (yra::reserveArea(plane, channelCount)) {
    yra::resizeArea(plane, channelCount);
  } else {
    ALG_LOG_ERR("no work memory\n");
  }
}
