#define ALG_LOG_TAG "vorpane"
#include <algorithm>
#include <cmath>
#include <cstring>

#include "algutils/include/alg_log.h"
#include "algutils/include/img_preprocess.h"
#include "algutils/src/imgpreprocess/common/pixel_gather.h"
#include "algutils/src/imgpreprocess/common/plane_resize.h"
#include "algutils/src/imgpreprocess/common/quad.h"

namespace {

using yra::Columns;
using yra::PlaneResize;
using yra::WorkArray;

constexpr int kBits = 11;  // of the weights of 8-bit samples
constexpr uint32_t kOne = 1u << kBits;

// For each destination position the first of two source positions, and the weight of the second.
struct Axis {
  uint32_t *index;
  uint32_t *weight;
  size_t size;

  explicit operator bool() const { return index && weight; }
};

class AxisMemory {
 public:
  Axis make(size_t srcSize, size_t dstSize, uint32_t range) {
    const Axis axis{index_.get(dstSize + Columns::kPadding), weight_.get(dstSize + Columns::kPadding), dstSize};
    if (axis) ComputeResizeIndexAlpha(srcSize, dstSize, axis.index, axis.weight, 1, range);
    return axis;
  }

 private:
  WorkArray<uint32_t> index_, weight_;
};

struct Work {
  AxisMemory columns, rows, chromaColumns;
  WorkArray<uint8_t> gathered;
  WorkArray<uint32_t> sums;
};
thread_local Work work;

// When no position lies between two pixels, the first one is made to be the one that counts, and no weight is left.
bool dropWeights(const Axis &axis) {
  const auto whole = [](uint32_t weight) { return weight == 0 || weight == kOne; };
  if (!std::all_of(axis.weight, axis.weight + axis.size, whole)) return false;
  for (size_t i = 0; i < axis.size; ++i) axis.index[i] += std::exchange(axis.weight[i], 0) / kOne;
  return true;
}

Columns columnsOf(const Axis &axis, size_t srcWidth, int channels) {
  for (size_t i = 0; i < axis.size; ++i) axis.index[i] *= channels;
  std::fill_n(axis.index + axis.size, Columns::kPadding, axis.index[axis.size - 1]);
  return {axis.index, axis.size, srcWidth * channels};
}

// The gathered pixels of the last two source rows. Destination rows walk down, so each source row is gathered once.
template <class Gather>
class GatheredRows {
 public:
  GatheredRows(const PlaneResize<uint8_t> &plane, const Gather &gather, uint8_t *memory, size_t rowSize)
      : plane_(plane), gather_(gather), rows_{memory, memory + rowSize} {}

  const uint8_t *operator()(size_t y) {
    const int slot = y % 2;
    if (held_[slot] != y) gather_(plane_.src + y * plane_.srcStride, rows_[slot]);
    held_[slot] = y;
    return rows_[slot];
  }

 private:
  const PlaneResize<uint8_t> &plane_;
  const Gather &gather_;
  uint8_t *rows_[2];
  size_t held_[2] = {SIZE_MAX, SIZE_MAX};
};

// ---- Between two rows

// The sum of two rows by the weight of the second. Weights of both directions together have 22 bits, and all sums are
// exact, so that the order of the directions makes no difference.
void blendRows(const uint8_t *__restrict top, const uint8_t *__restrict bottom, int weight, uint8_t *__restrict out,
               size_t count) {
  for (size_t i = 0; i < count; ++i) {
    out[i] = ((top[i] << kBits) + (1 << (kBits - 1)) + (bottom[i] - top[i]) * weight) >> kBits;
  }
}

struct PixelPair {
  uint32_t left, right;  // a byte for each channel, the others mean nothing
};

template <int kChannels>
inline PixelPair pairAt(const uint8_t *pairs, size_t i) {
  if constexpr (kChannels == 1) {
    uint16_t pair;
    memcpy(&pair, pairs + 2 * i, sizeof pair);
    return {pair, uint32_t{pair} >> 8};
  } else if constexpr (kChannels == 2) {
    uint32_t pair;
    memcpy(&pair, pairs + 4 * i, sizeof pair);
    return {pair, pair >> 16};
  } else {
    uint32_t first, second;
    memcpy(&first, pairs + 8 * i, sizeof first);
    memcpy(&second, pairs + 8 * i + 4, sizeof second);
    return {first, kChannels == 3 ? first >> 24 | second << 8 : second};
  }
}

inline uint32_t blend(int topLeft, int topRight, int bottomLeft, int bottomRight, int column, int row) {
  const int top = (topLeft << kBits) + (topRight - topLeft) * column;
  const int bottom = (bottomLeft << kBits) + (bottomRight - bottomLeft) * column;
  return static_cast<uint32_t>((top << kBits) + (1 << (2 * kBits - 1)) + (bottom - top) * row) >> 2 * kBits;
}

template <int kChannels>
using PixelWord = std::conditional_t<kChannels == 1, uint8_t, std::conditional_t<kChannels == 2, uint16_t, uint32_t>>;

// A pixel of three channels takes a whole word.
template <int kChannels>
void blendPairs(const uint8_t *__restrict top, const uint8_t *__restrict bottom, const uint32_t *__restrict weight,
                int row, uint8_t *__restrict out, size_t count) {
  using Word = PixelWord<kChannels>;
#pragma GCC ivdep
  for (size_t i = 0; i < count; ++i) {
    const PixelPair t = pairAt<kChannels>(top, i), b = pairAt<kChannels>(bottom, i);
    Word pixel = 0;
#pragma GCC unroll 4
    for (int shift = 0; shift < 8 * kChannels; shift += 8) {
      pixel |= blend(t.left >> shift & 255, t.right >> shift & 255, b.left >> shift & 255, b.right >> shift & 255,
                     weight[i], row)
               << shift;
    }
    memcpy(out + i * sizeof pixel, &pixel, sizeof pixel);
  }
}

void dropFourthBytes(const uint8_t *pixels, uint8_t *out, size_t count) {
  const auto keep = [](const yra::Quad &quad) { return quad; };
  yra::convertRow<ZQYRA_COLORSPACE_RGBA, ZQYRA_COLORSPACE_RGB24, yra::Write::withLeftChroma>({{pixels}}, {{out}}, count,
                                                                                             keep);
}

// ---- The ways to resize 8-bit planes

template <int kChannels>
bool pickColumns(const PlaneResize<uint8_t> &p, const Axis &columns, const Axis &rows) {
  yra::GatherPixels<kChannels> gather;
  const size_t rowSize = p.dstWidth * kChannels;
  uint8_t *const memory = work.gathered.get(2 * rowSize);
  if (!memory || !gather.prepare(columnsOf(columns, p.srcWidth, kChannels))) return false;
  GatheredRows gathered(p, gather, memory, rowSize);
  for (size_t y = 0; y < p.dstHeight; ++y) {
    uint8_t *const dst = p.dst + y * p.dstStride;
    const size_t row = rows.index[y];
    const uint32_t weight = rows.weight[y];
    if (weight % kOne == 0) {
      gather(p.src + (row + weight / kOne) * p.srcStride, dst);
    } else {
      blendRows(gathered(row), gathered(row + 1), weight, dst, rowSize);
    }
  }
  return true;
}

template <int kChannels>
bool blendColumns(const PlaneResize<uint8_t> &p, const Axis &columns, const Axis &rows) {
  yra::GatherPairs<kChannels> gather;
  const size_t rowSize = (p.dstWidth + Columns::kPadding) * gather.kBytes;
  uint8_t *const memory = work.gathered.get(2 * rowSize + p.dstWidth * sizeof(uint32_t));
  if (!memory || !gather.prepare(columnsOf(columns, p.srcWidth, kChannels))) return false;
  GatheredRows gathered(p, gather, memory, rowSize);
  uint8_t *const words = memory + 2 * rowSize;
  for (size_t y = 0; y < p.dstHeight; ++y) {
    uint8_t *const dst = p.dst + y * p.dstStride;
    const size_t row = rows.index[y];
    const uint32_t weight = rows.weight[y];
    const uint8_t *const top = gathered(row + weight / kOne), *const bottom = weight % kOne ? gathered(row + 1) : top;
    blendPairs<kChannels>(top, bottom, columns.weight, weight, kChannels == 3 ? words : dst, p.dstWidth);
    if (kChannels == 3) dropFourthBytes(words, dst, p.dstWidth);
  }
  return true;
}

// Half the width and half the height: each pixel is the mean of four.
template <int kChannels>
void halveRow(const uint8_t *__restrict top, const uint8_t *__restrict bottom, uint8_t *__restrict out, size_t count) {
  for (size_t i = 0; i < count; ++i) {
#pragma GCC unroll 4
    for (int k = 0; k < kChannels; ++k) {
      const size_t left = 2 * kChannels * i + k, right = left + kChannels;
      out[kChannels * i + k] = (top[left] + top[right] + bottom[left] + bottom[right] + 2) >> 2;
    }
  }
}

// Three channels fit no vector, but a word of four 16-bit sums; the next pixel mends the fourth.
template <>
void halveRow<3>(const uint8_t *__restrict top, const uint8_t *__restrict bottom, uint8_t *__restrict out,
                 size_t count) {
  constexpr size_t kBlock = 128;
  uint16_t sums[6 * kBlock + 4], means[3 * kBlock + 4];
  for (size_t begin = 0; begin < count; begin += kBlock) {
    const size_t pixels = std::min(kBlock, count - begin);
    for (size_t i = 0; i < 6 * pixels; ++i) sums[i] = top[6 * begin + i] + bottom[6 * begin + i] + 1;
    std::fill_n(sums + 6 * pixels, 4, 0);
    for (size_t i = 0; i < pixels; ++i) {
      uint64_t left, right;
      memcpy(&left, sums + 6 * i, sizeof left);
      memcpy(&right, sums + 6 * i + 3, sizeof right);
      left += right;
      memcpy(means + 3 * i, &left, sizeof left);
    }
    for (size_t i = 0; i < 3 * pixels; ++i) out[3 * begin + i] = means[i] >> 2;
  }
}

template <int kChannels>
bool resizePlane(const PlaneResize<uint8_t> &p) {
  if (p.srcWidth == 2 * p.dstWidth && p.srcHeight == 2 * p.dstHeight) {
    for (size_t y = 0; y < p.dstHeight; ++y) {
      const uint8_t *const top = p.src + 2 * y * p.srcStride;
      halveRow<kChannels>(top, top + p.srcStride, p.dst + y * p.dstStride, p.dstWidth);
    }
    return true;
  }
  const Axis columns = work.columns.make(p.srcWidth, p.dstWidth, kOne);
  const Axis rows = work.rows.make(p.srcHeight, p.dstHeight, kOne);
  if (!columns || !rows) return false;
  return dropWeights(columns) ? pickColumns<kChannels>(p, columns, rows) : blendColumns<kChannels>(p, columns, rows);
}

// ---- Samples of other sizes and distances

// The samples of one channel: where the first of them stands in a row, and how far the next one is.
struct Strand {
  size_t first, step;
  const uint32_t *index, *weight;
  size_t count;
};

template <int kWeightBits, class Sample>
bool resizeStrands(const PlaneResize<Sample> &p, size_t rowSize, const Axis &rows, const Strand *strands,
                   size_t strandCount) {
  // The second of two samples is read even where it does not count; then it may stand behind the row.
  uint32_t *const sums = work.sums.get(rowSize + 4);
  if (!sums || !rows) return false;
  for (size_t y = 0; y < p.dstHeight; ++y) {
    const Sample *const top = p.src + rows.index[y] * p.srcStride, *const bottom = top + p.srcStride;
    Sample *const dst = p.dst + y * p.dstStride;
    const uint32_t row = rows.weight[y];
    for (size_t i = 0; i < rowSize; ++i) sums[i] = (top[i] << kWeightBits) + (bottom[i] - top[i]) * row;
    for (const Strand *strand = strands; strand != strands + strandCount; ++strand) {
      for (size_t i = 0; i < strand->count; ++i) {
        const uint32_t *const left = sums + strand->first + strand->index[i] * strand->step;
        const uint32_t sum = (left[0] << kWeightBits) + (left[strand->step] - left[0]) * strand->weight[i];
        dst[strand->first + i * strand->step] = (sum + (1u << (2 * kWeightBits - 1))) >> 2 * kWeightBits;
      }
    }
  }
  return true;
}

bool resizeWide(const PlaneResize<uint16_t> &p, size_t channels) {
  constexpr int kWideBits = 8;
  const Axis columns = work.columns.make(p.srcWidth, p.dstWidth, 1 << kWideBits);
  const Axis rows = work.rows.make(p.srcHeight, p.dstHeight, 1 << kWideBits);
  if (!columns) return false;
  Strand strands[4];
  for (size_t k = 0; k < channels; ++k) strands[k] = {k, channels, columns.index, columns.weight, columns.size};
  return resizeStrands<kWideBits>(p, p.srcWidth * channels, rows, strands, channels);
}

bool channelsAreUsable(yra::Where where, size_t channels) {
  if (channels >= 1 && channels <= 4) return true;
  ALG_LOG_ERR_AT(where, "channelCount only support[1,4], current is %ld\n", channels);
  return false;
}

template <class Sample>
bool sizesAreUsable(yra::Where where, const PlaneResize<Sample> &p) {
  if (std::min({p.srcWidth, p.srcHeight, p.dstWidth, p.dstHeight}) >= 2) return true;
  ALG_LOG_ERR_AT(where,
                 "srcWidth: %ld, srcHeight: %ld, dstWidth: %ld, dstHeight: %ld must be greater than or equal to 2 \n",
                 p.srcWidth, p.srcHeight, p.dstWidth, p.dstHeight);
  return false;
}

}  // namespace

namespace yra {

bool resizeBilinear(const PlaneResize<uint8_t> &plane, size_t channels) {
  switch (channels) {
    case 1:
      return resizePlane<1>(plane);
    case 2:
      return resizePlane<2>(plane);
    case 3:
      return resizePlane<3>(plane);
    default:
      return resizePlane<4>(plane);
  }
}

bool resizeBilinearYuyv(const PlaneResize<uint8_t> &plane) {
  const size_t pairs = plane.dstWidth / 2;
  const Axis luma = work.columns.make(plane.srcWidth, plane.dstWidth, kOne);
  const Axis chroma = work.chromaColumns.make(plane.srcWidth / 2, pairs, kOne);
  const Axis rows = work.rows.make(plane.srcHeight, plane.dstHeight, kOne);
  if (!luma || !chroma) return false;
  // An odd row ends with Y and U.
  chroma.index[pairs] = chroma.index[pairs - 1];
  chroma.weight[pairs] = chroma.weight[pairs - 1];
  const Strand strands[] = {
      {0, 2, luma.index, luma.weight, luma.size},
      {1, 4, chroma.index, chroma.weight, (plane.dstWidth + 1) / 2},
      {3, 4, chroma.index, chroma.weight, pairs},
  };
  return resizeStrands<kBits>(plane, 2 * plane.srcWidth, rows, strands, std::size(strands));
}

}  // namespace yra

void ComputeResizeIndexAlpha(size_t srcSize, size_t dstSize, uint32_t index[], uint32_t weight[], size_t channels,
                             uint32_t range) {
  const float scale = static_cast<float>(srcSize) / static_cast<float>(dstSize);
  const int64_t last = static_cast<int64_t>(srcSize) - 1;
  for (size_t i = 0; i < dstSize; ++i) {
    const auto position = static_cast<float>(std::fma(i + 0.5, static_cast<double>(scale), -0.5));
    auto first = static_cast<int64_t>(std::floor(position));
    float second = position - first;
    if (first >= last) {
      first = last - 1;
      second = 1;
    }
    if (first < 0) {
      first = 0;
      second = 0;
    }
    const auto rounded = static_cast<uint32_t>(static_cast<double>(range * second) + 0.5);
    for (size_t k = 0; k < channels; ++k) {
      index[i * channels + k] = first * channels + k;
      weight[i * channels + k] = rounded;
    }
  }
}

void ResizeBilinear_c(const uint8_t *src, size_t srcWidth, size_t srcHeight, size_t srcStride, uint8_t *dst,
                      size_t dstWidth, size_t dstHeight, size_t dstStride, size_t channelCount) {
  const PlaneResize<uint8_t> plane{src, srcWidth, srcHeight, srcStride, dst, dstWidth, dstHeight, dstStride};
  if (!channelsAreUsable(YRA_HERE, channelCount) || !sizesAreUsable(YRA_HERE, plane)) return;
  if (!yra::resizeBilinear(plane, channelCount)) ALG_LOG_ERR("no work memory\n");
}

void ResizeBilinear(const uint8_t *src, size_t srcWidth, size_t srcHeight, size_t srcStride, uint8_t *dst,
                    size_t dstWidth, size_t dstHeight, size_t dstStride, size_t channelCount) {
  ResizeBilinear_c(src, srcWidth, srcHeight, srcStride, dst, dstWidth, dstHeight, dstStride, channelCount);
}

void ResizeBilinear_16u_c(const uint16_t *src, size_t srcWidth, size_t srcHeight, size_t srcStride, uint16_t *dst,
                          size_t dstWidth, size_t dstHeight, size_t dstStride, size_t channelCount) {
  const PlaneResize<uint16_t> plane{src, srcWidth, srcHeight, srcStride, dst, dstWidth, dstHeight, dstStride};
  if (!channelsAreUsable(YRA_HERE, channelCount) || !sizesAreUsable(YRA_HERE, plane)) return;
  if (!resizeWide(plane, channelCount)) ALG_LOG_ERR("no work memory\n");
}

void ResizeBilinear_16u(const uint16_t *src, size_t srcWidth, size_t srcHeight, size_t srcStride, uint16_t *dst,
                        size_t dstWidth, size_t dstHeight, size_t dstStride, size_t channelCount) {
  ResizeBilinear_16u_c(src, srcWidth, srcHeight, srcStride, dst, dstWidth, dstHeight, dstStride, channelCount);
}

void ResizeBilinear_yuyv(const uint8_t *src, size_t srcWidth, size_t srcHeight, size_t srcStride, uint8_t *dst,
                         size_t dstWidth, size_t dstHeight, size_t dstStride) {
  const PlaneResize<uint8_t> plane{src, srcWidth, srcHeight, srcStride, dst, dstWidth, dstHeight, dstStride};
  if (!sizesAreUsable(YRA_HERE, plane)) return;
  if (!yra::resizeBilinearYuyv(plane)) ALG_LOG_ERR("no work memory\n");
}
