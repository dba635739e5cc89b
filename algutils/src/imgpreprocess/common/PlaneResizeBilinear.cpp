// Resizes pictures of interleaved samples by blending the two nearest source pixels in each
// direction with fixed-point weights. An entry point has the sizes checked and the work memory of
// its thread reserved, then an axis is computed for the columns and one for the rows, which hold
// source positions and weights. Source rows are brought to the destination width, kept in a cache
// of two, and blended in pairs into each destination row. Planes of 8 bits take shortcuts when
// they are halved exactly or when no column needs a blend; 16-bit samples and YUYV go through a
// slower general path over strands. The functions that resize rely on a reserve for the same sizes
// made before on the same thread.
#define ALG_LOG_TAG "vorpane"
#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

#include "algutils/include/alg_log.h"
#include "algutils/include/img_preprocess.h"
#include "algutils/src/imgpreprocess/common/pixel_gather.h"
#include "algutils/src/imgpreprocess/common/plane_resize.h"
#include "algutils/src/imgpreprocess/common/quad.h"
#include "algutils/src/imgpreprocess/common/work_array.h"

namespace {

using yra::Columns;
using yra::PlaneResize;
using yra::WorkArray;

constexpr int kBits = 11;  // of the weights of 8-bit samples
// The weight of the second position runs from 0 to kOne, both included, and the first one gets the
// rest. A weight of 512 thus means a quarter of the second and three quarters of the first.
constexpr uint32_t kOne = 1u << kBits;

// For each destination position the first of two source positions, and the weight of the second.
struct Axis {
  uint32_t *index;
  uint32_t *weight;
  size_t size;
};

// One block holds both arrays of an axis, the positions first and then the weights, each with
// kPadding spare entries behind it. The spare entries are used: columnsOf fills those of the
// positions, and resizeBilinearYuyv puts one more chroma position there.
class AxisMemory {
 public:
  bool reserve(size_t dstSize) { return memory_.get(2 * (dstSize + Columns::kPadding)); }

  // The axis only points into this memory, so the next make or reserve on the same object changes
  // what an earlier axis shows. Needs a reserve for at least dstSize.
  Axis make(size_t srcSize, size_t dstSize, uint32_t range) const {
    const Axis axis{memory_.data(), memory_.data() + dstSize + Columns::kPadding, dstSize};
    ComputeResizeIndexAlpha(srcSize, dstSize, axis.index, axis.weight, 1, range);
    return axis;
  }

 private:
  WorkArray<uint32_t> memory_;
};

// Columns of a row in work memory: with the padding, and so that the next row begins on a line of the cache too.
size_t pitchOf(size_t width) {
  // Rounds up to a multiple of 64 elements: 64 stay 64, and 65 become 128.
  return (width + Columns::kPadding + 63) / 64 * 64;
}

struct Work {
  // Stops at the first array that cannot be had, and the caller must not resize then. The 8 bytes
  // per column in gathered hold either two rows of up to four channels or one row of pixel pairs;
  // sums holds two rows, each with a stretch of one pitch per channel.
  bool reserve(size_t width, size_t height, size_t channels) {
    const size_t pitch = pitchOf(width);
    return columns.reserve(width) && chromaColumns.reserve(width / 2) && rows.reserve(height) &&
           gathered.get(8 * pitch) && gatherTable.get(2 * pitch) && sums.get(2 * channels * pitch);
  }

  AxisMemory columns, chromaColumns, rows;
  WorkArray<uint8_t> gathered, gatherTable;
  WorkArray<uint32_t> sums;
};
// One for each thread, so resizes on several threads do not share rows or weights. It also means
// that memory reserved on one thread is of no use to a resize on another.
thread_local Work work;

// When no position lies between two pixels, the first one is made to be the one that counts, and no weight is left.
bool dropWeights(const Axis &axis) {
  const auto whole = [](uint32_t weight) { return weight == 0 || weight == kOne; };
  // Checked for the whole axis before anything changes, so that an axis with even one real blend
  // stays as it was.
  if (!std::all_of(axis.weight, axis.weight + axis.size, whole)) return false;
  // A weight of kOne moves the position on by one and becomes 0: index 5 with weight 2048 turns
  // into index 6 with weight 0. This brings in the last source pixel, which
  // ComputeResizeIndexAlpha gives as the second of a pair.
  for (size_t i = 0; i < axis.size; ++i) axis.index[i] += std::exchange(axis.weight[i], 0) / kOne;
  return true;
}

Columns columnsOf(const Axis &axis, size_t srcWidth, int channels) {
  // Turns pixel positions into sample offsets in place, so it may run only once for an axis that
  // was made.
  for (size_t i = 0; i < axis.size; ++i) axis.index[i] *= channels;
  // The padding repeats the last offset, so entries read beyond the axis still point into the row.
  // The axis must not be empty.
  std::fill_n(axis.index + axis.size, Columns::kPadding, axis.index[axis.size - 1]);
  return {axis.index, axis.size, srcWidth * channels};
}

// The last two source rows in the width of the destination. Its rows walk down, so each source row is made once.
template <class Element, class Make>
class RowCache {
 public:
  // The memory must hold two rows of rowSize elements and outlive the cache.
  RowCache(Element *memory, size_t rowSize, Make make) : rows_{memory, memory + rowSize}, make_(make) {}

  const Element *operator()(size_t y) {
    // Neighbouring source rows differ in parity, so the two rows of a blend never push each other
    // out. A pointer that was handed out stays good until another row of the same parity is made.
    const int slot = y % 2;
    if (held_[slot] != y) make_(y, rows_[slot]);
    held_[slot] = y;
    return rows_[slot];
  }

  // The two rows between which a row of the destination lies. One without weight is not made: the other stands in.
  std::pair<const Element *, const Element *> around(const Axis &rows, size_t y, uint32_t range) {
    const size_t first = rows.index[y];
    const uint32_t weight = rows.weight[y];
    // With weight 0 both pointers show the row first, with the full weight both show first + 1. In
    // between they show the two different rows.
    return {(*this)(first + (weight == range)), (*this)(first + (weight != 0))};
  }

 private:
  Element *rows_[2];
  Make make_;
  // SIZE_MAX matches no source row, so the first request for each slot makes its row.
  size_t held_[2] = {SIZE_MAX, SIZE_MAX};
};

// ---- Rows of 8-bit pixels. A lane of a vector holds a pixel, and each channel has its own row of sums.

// Columns without weights need no sums.
void blendBytes(const uint8_t *__restrict top, const uint8_t *__restrict bottom, int weight, uint8_t *__restrict out,
                size_t count) {
  for (size_t i = 0; i < count; ++i) {
    // The half added before the shift rounds to the nearest value. For 10 above, 20 below and a
    // weight of 512 this is 20480 + 1024 + 5120 = 26624, and shifted by 11 it gives 13 for the
    // exact 12.5.
    out[i] = ((top[i] << kBits) + (1 << (kBits - 1)) + (bottom[i] - top[i]) * weight) >> kBits;
  }
}

struct PixelPair {
  uint32_t left, right;  // a byte for each channel, the others mean nothing
};

// Loads two neighbouring pixels as words, the first byte in memory as the lowest. Pairs stand 2,
// 4, or for three and four channels 8 bytes apart. The upper bytes of left may still hold parts of
// the right pixel, so a caller masks each sample.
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
    // Three-channel pixels follow each other without a gap, so the right one begins in the last
    // byte of first and goes on in second. Shifting second up by a byte makes room for that first
    // sample.
    return {first, kChannels == 3 ? first >> 24 | second << 8 : second};
  }
}

template <int kChannels>
void sumPairs(const uint8_t *__restrict pairs, const uint32_t *__restrict weight, uint32_t *__restrict sums,
              size_t pitch, size_t count) {
#pragma GCC ivdep
  for (size_t i = 0; i < count; ++i) {
    const PixelPair pair = pairAt<kChannels>(pairs, i);
    // Both weights add up to kOne, so a sum is at most 255 * 2048 = 522240 and keeps the full
    // precision for the blend of the rows.
    const uint32_t right = weight[i], left = kOne - right;
#pragma GCC unroll 4
    for (int k = 0; k < kChannels; ++k) {
      sums[k * pitch + i] = (pair.left >> 8 * k & 255) * left + (pair.right >> 8 * k & 255) * right;
    }
  }
}

template <int kChannels>
using PixelWord = std::conditional_t<kChannels == 1, uint8_t, std::conditional_t<kChannels == 2, uint16_t, uint32_t>>;

// A pixel of three channels takes a whole word.
template <int kChannels>
void blendSums(const uint32_t *top, const uint32_t *bottom, uint32_t weight, uint8_t *__restrict out, size_t pitch,
               size_t count) {
  // Scaled so that a sample is the highest byte of its sum.
  const uint32_t below = weight << (24 - 2 * kBits), above = (1 << (24 - kBits)) - below;
#pragma GCC ivdep
  for (size_t i = 0; i < count; ++i) {
    PixelWord<kChannels> pixel = 0;
#pragma GCC unroll 4
    for (int k = 0; k < kChannels; ++k) {
      // With 11 bits, above and below add up to 8192, so the largest sum is 255 * 2^24 plus the
      // half of 2^23, which still fits 32 bits without a sign.
      const uint32_t sum = top[k * pitch + i] * above + bottom[k * pitch + i] * below + (1 << 23);
      // Moves the highest byte to the place of channel k: by 24 bits down for channel 0, not at
      // all for channel 3.
      pixel |= (sum & 0xFF000000) >> (24 - 8 * k);
    }
    // Each pixel of three channels writes four bytes here, so out needs room for 4 * count bytes
    // in that case.
    memcpy(out + i * sizeof pixel, &pixel, sizeof pixel);
  }
}

void dropFourthBytes(const uint8_t *pixels, uint8_t *out, size_t count) {
  const auto keep = [](const yra::Quad &quad) { return quad; };
  // The step hands the colours through unchanged, so this only packs the first three bytes of
  // every four together, whatever their channels mean.
  yra::convertRow<ZQYRA_COLORSPACE_RGBA, ZQYRA_COLORSPACE_RGB24, yra::Write::withLeftChroma>({{pixels}}, {{out}}, count,
                                                                                             keep);
}

// ---- The ways to resize 8-bit planes

template <int kChannels>
void pickColumns(const PlaneResize<uint8_t> &p, const Axis &columns, const Axis &rows) {
  // The weights of the columns are all 0 at this point, so each destination pixel is a plain copy
  // of one source pixel and only rows are blended.
  const yra::GatherPixels<kChannels> gather(columnsOf(columns, p.srcWidth, kChannels));
  const auto pick = [&](size_t y, uint8_t *out) { gather(p.src + y * p.srcStride, out); };
  const size_t rowSize = p.dstWidth * kChannels;
  RowCache picked(work.gathered.data(), rowSize, pick);
  for (size_t y = 0; y < p.dstHeight; ++y) {
    uint8_t *const dst = p.dst + y * p.dstStride;
    const uint32_t weight = rows.weight[y];
    // A weight of 0 or kOne means that the row falls on a source row: it is picked straight into
    // the destination, past the cache.
    if (weight % kOne == 0) {
      pick(rows.index[y] + weight / kOne, dst);
    } else {
      const auto [top, bottom] = picked.around(rows, y, kOne);
      blendBytes(top, bottom, weight, dst, rowSize);
    }
  }
}

template <int kChannels>
void blendColumns(const PlaneResize<uint8_t> &p, const Axis &columns, const Axis &rows) {
  const yra::GatherPairs<kChannels> gather(columnsOf(columns, p.srcWidth, kChannels), work.gatherTable.data());
  const size_t pitch = pitchOf(p.dstWidth);
  // Used twice in turn: for the pixel pairs while a row of sums is made, then for three channels
  // as the row of four-byte pixels. The sums no longer depend on the pairs once they are made, so
  // around has to come before blendSums.
  uint8_t *const bytes = work.gathered.data();
  RowCache sums(work.sums.data(), kChannels * pitch, [&](size_t y, uint32_t *out) {
    gather(p.src + y * p.srcStride, bytes);
    sumPairs<kChannels>(bytes, columns.weight, out, pitch, p.dstWidth);
  });
  for (size_t y = 0; y < p.dstHeight; ++y) {
    uint8_t *const dst = p.dst + y * p.dstStride;
    const auto [top, bottom] = sums.around(rows, y, kOne);
    blendSums<kChannels>(top, bottom, rows.weight[y], kChannels == 3 ? bytes : dst, pitch, p.dstWidth);
    // The detour keeps the fourth byte of the last pixel from being written behind the destination
    // row.
    if (kChannels == 3) dropFourthBytes(bytes, dst, p.dstWidth);
  }
}

// Half the width and half the height: each pixel is the mean of four.
template <int kChannels>
void halveRow(const uint8_t *__restrict top, const uint8_t *__restrict bottom, uint8_t *__restrict out, size_t count) {
  for (size_t i = 0; i < count; ++i) {
#pragma GCC unroll 4
    for (int k = 0; k < kChannels; ++k) {
      const size_t left = 2 * kChannels * i + k, right = left + kChannels;
      // The 2 rounds to the nearest value: 1, 2, 2 and 2 give 9 >> 2 = 2 for a mean of 1.75.
      out[kChannels * i + k] = (top[left] + top[right] + bottom[left] + bottom[right] + 2) >> 2;
    }
  }
}

// Neighbours of one channel are the halves of a word, which needs no shuffle.
template <>
void halveRow<1>(const uint8_t *__restrict top, const uint8_t *__restrict bottom, uint8_t *__restrict out,
                 size_t count) {
  for (size_t i = 0; i < count; ++i) {
    const PixelPair t = pairAt<1>(top, i), b = pairAt<1>(bottom, i);
    // The left word still carries the right sample in its second byte and needs the mask; the
    // right word holds nothing else.
    out[i] = static_cast<uint16_t>((t.left & 255) + t.right + (b.left & 255) + b.right + 2) >> 2;
  }
}

// Three channels fit no vector, but a word of four 16-bit sums; the next pixel mends the fourth.
template <>
void halveRow<3>(const uint8_t *__restrict top, const uint8_t *__restrict bottom, uint8_t *__restrict out,
                 size_t count) {
  // Works in blocks so that the sums fit fixed arrays on the stack; the last block may be shorter.
  constexpr size_t kBlock = 128;
  uint16_t sums[6 * kBlock + 4], means[3 * kBlock + 4];
  for (size_t begin = 0; begin < count; begin += kBlock) {
    const size_t pixels = std::min(kBlock, count - begin);
    // Each of the two columns that are added later brings a 1, which makes up the 2 for rounding.
    for (size_t i = 0; i < 6 * pixels; ++i) sums[i] = top[6 * begin + i] + bottom[6 * begin + i] + 1;
    // The last pixel reads four sums from 6 * i + 3 on, one more than the block has, and must find
    // a defined value there.
    std::fill_n(sums + 6 * pixels, 4, 0);
    for (size_t i = 0; i < pixels; ++i) {
      uint64_t left, right;
      memcpy(&left, sums + 6 * i, sizeof left);
      memcpy(&right, sums + 6 * i + 3, sizeof right);
      // Adds four 16-bit sums at once. Each is at most 511, so a lane reaches 1022 and carries
      // nothing into its neighbour. Lanes 0 to 2 are the channels of this pixel.
      left += right;
      // Writes one entry too many, which the next pixel replaces, so the loop must run upwards.
      // The spare entries of means take the one from the last pixel.
      memcpy(means + 3 * i, &left, sizeof left);
    }
    for (size_t i = 0; i < 3 * pixels; ++i) out[3 * begin + i] = means[i] >> 2;
  }
}

template <int kChannels>
void resizePlane(const PlaneResize<uint8_t> &p) {
  // An exact half puts every position midway between two pixels: for i = 3 it is 3.5 * 2 - 0.5 =
  // 6.5. All weights would be equal, so neither axes nor work memory are needed.
  if (p.srcWidth == 2 * p.dstWidth && p.srcHeight == 2 * p.dstHeight) {
    for (size_t y = 0; y < p.dstHeight; ++y) {
      const uint8_t *const top = p.src + 2 * y * p.srcStride;
      halveRow<kChannels>(top, top + p.srcStride, p.dst + y * p.dstStride, p.dstWidth);
    }
    return;
  }
  const Axis columns = work.columns.make(p.srcWidth, p.dstWidth, kOne);
  const Axis rows = work.rows.make(p.srcHeight, p.dstHeight, kOne);
  // Only the columns are simplified here. The rows keep weights of kOne, which pickColumns and
  // RowCache deal with themselves.
  if (dropWeights(columns)) {
    pickColumns<kChannels>(p, columns, rows);
  } else {
    blendColumns<kChannels>(p, columns, rows);
  }
}

// ---- Samples of other sizes and distances

// The samples of one channel: where the first of them stands in a row, and how far the next one is.
struct Strand {
  size_t first, step;
  Axis axis;
};

template <int kWeightBits, class Sample>
void sumStrand(const Sample *__restrict row, const Strand strand, uint32_t *__restrict sums) {
  for (size_t i = 0; i < strand.axis.size; ++i) {
    // The index counts samples of this channel, and step turns it into a distance within the row.
    const Sample *const left = row + strand.first + strand.axis.index[i] * strand.step;
    const uint32_t weight = strand.axis.weight[i];
    const Sample right = left[weight ? strand.step : 0];  // a single sample has no neighbour
    // A negative difference wraps around in 32 bits without a sign, and the addition brings it
    // back. For 200 and 100 with a weight of 1024 of 2048 it is 409600 - 102400 = 307200, which is
    // 150 * 2048.
    sums[strand.first + i * strand.step] = (*left << kWeightBits) + (right - *left) * weight;
  }
}

template <int kWeightBits, class Sample>
void resizeStrands(const PlaneResize<Sample> &p, size_t rowSize, const Strand *strands, size_t strandCount) {
  constexpr uint32_t kRange = 1 << kWeightBits;
  const Axis rows = work.rows.make(p.srcHeight, p.dstHeight, kRange);
  // Sums keep the layout of the destination row, with the strands interleaved again, so the blend
  // of the rows needs to know nothing about channels. Together the strands have to fill all
  // rowSize entries.
  RowCache sums(work.sums.data(), rowSize, [&](size_t y, uint32_t *out) {
    for (size_t k = 0; k < strandCount; ++k) sumStrand<kWeightBits>(p.src + y * p.srcStride, strands[k], out);
  });
  for (size_t y = 0; y < p.dstHeight; ++y) {
    Sample *__restrict const dst = p.dst + y * p.dstStride;
    const uint32_t weight = rows.weight[y];
    const auto [top, bottom] = sums.around(rows, y, kRange);
    for (size_t i = 0; i < rowSize; ++i) {
      // Both directions have scaled the value by kRange, hence the shift by twice the bits, with
      // half of kRange * kRange for rounding.
      dst[i] = (top[i] * (kRange - weight) + bottom[i] * weight + kRange * kRange / 2) >> 2 * kWeightBits;
    }
  }
}

void resizeWide(const PlaneResize<uint16_t> &p, size_t channels) {
  // With 8 bits the largest sum is 65535 * 65536 + 32768, just below 2^32. One more bit would
  // overflow the sums of 16-bit samples.
  constexpr int kWideBits = 8;
  const Axis columns = work.columns.make(p.srcWidth, p.dstWidth, 1 << kWideBits);
  Strand strands[4];
  // All channels share one axis; they differ only in where their first sample stands.
  for (size_t k = 0; k < channels; ++k) strands[k] = {k, channels, columns};
  resizeStrands<kWideBits>(p, p.dstWidth * channels, strands, channels);
}

// Checks the sizes and takes the work memory.
template <class Sample>
bool prepare(yra::Where where, const PlaneResize<Sample> &p, size_t channels) {
  if (channels < 1 || channels > 4) {
    ALG_LOG_ERR_AT(where, "channelCount only support[1,4], current is %ld\n", channels);
    return false;
  }
  // At least 2 in each direction also gives YUYV at least one pair of chroma, whose last entry
  // resizeBilinearYuyv repeats.
  if (std::min({p.srcWidth, p.srcHeight, p.dstWidth, p.dstHeight}) < 2) {
    ALG_LOG_ERR_AT(where,
                   "srcWidth: %ld, srcHeight: %ld, dstWidth: %ld, dstHeight: %ld must be greater than or equal to 2 \n",
                   p.srcWidth, p.srcHeight, p.dstWidth, p.dstHeight);
    return false;
  }
  if (!work.reserve(p.dstWidth, p.dstHeight, channels)) {
    ALG_LOG_ERR_AT(where, "no work memory\n");
    return false;
  }
  return true;
}

}  // namespace

namespace yra {

// Must succeed before resizeBilinear runs on the same thread with the same plane sizes and at
// least as many channels.
bool reserveBilinear(const PlaneResize<uint8_t> &plane, size_t channels) {
  return work.reserve(plane.dstWidth, plane.dstHeight, channels);
}

void resizeBilinear(const PlaneResize<uint8_t> &plane, size_t channels) {
  constexpr std::array kByChannels{resizePlane<1>, resizePlane<2>, resizePlane<3>, resizePlane<4>};
  // The number of channels picks the kernel without a check, so it has to be from 1 to 4.
  kByChannels[channels - 1](plane);
}

void resizeBilinearYuyv(const PlaneResize<uint8_t> &plane) {
  const size_t pairs = plane.dstWidth / 2;
  const Axis luma = work.columns.make(plane.srcWidth, plane.dstWidth, kOne);
  const Axis chroma = work.chromaColumns.make(plane.srcWidth / 2, pairs, kOne);
  // An odd row ends with Y and U.
  chroma.index[pairs] = chroma.index[pairs - 1];
  // This entry lies in the padding of the axis, and only the U strand of an odd row uses it: a
  // width of 5 has three U and two V.
  chroma.weight[pairs] = chroma.weight[pairs - 1];
  // Four bytes are Y U Y V: luma at every second byte, U and V at every fourth, beginning at 1 and
  // 3.
  const Strand strands[] = {
      {0, 2, luma}, {1, 4, {chroma.index, chroma.weight, (plane.dstWidth + 1) / 2}}, {3, 4, chroma}};
  resizeStrands<kBits>(plane, 2 * plane.dstWidth, strands, std::size(strands));
}

}  // namespace yra

void ComputeResizeIndexAlpha(size_t srcSize, size_t dstSize, uint32_t index[], uint32_t weight[], size_t channels,
                             uint32_t range) {
  const float scale = static_cast<float>(srcSize) / static_cast<float>(dstSize);
  const int64_t last = static_cast<int64_t>(srcSize) - 1;
  for (size_t i = 0; i < dstSize; ++i) {
    // Maps the centre of a destination pixel to the source. From 4 to 8 pixels, i = 1 gives 1.5 *
    // 0.5 - 0.5 = 0.25, so index 0 and, for a range of 2048, weight 512.
    const auto position = static_cast<float>(std::fma(i + 0.5, static_cast<double>(scale), -0.5));
    auto first = static_cast<int64_t>(std::floor(position));
    float second = position - first;
    // At the right end the pair is moved back so that its second pixel is the last one with the
    // full weight. First + 1 thus stays inside the source.
    if (first >= last) {
      first = last - 1;
      second = 1;
    }
    // Has to follow the case above: a source of one pixel gets -1 there and ends here with index 0
    // and weight 0, so no neighbour is needed.
    if (first < 0) {
      first = 0;
      second = 0;
    }
    // Rounding can reach range itself even away from the end, so users of the weights must expect
    // the full weight at any position.
    const auto rounded = static_cast<uint32_t>(static_cast<double>(range * second) + 0.5);
    for (size_t k = 0; k < channels; ++k) {
      // With several channels each one gets its own entry, the index already counted in samples.
      index[i * channels + k] = first * channels + k;
      weight[i * channels + k] = rounded;
    }
  }
}

void ResizeBilinear_c(const uint8_t *src, size_t srcWidth, size_t srcHeight, size_t srcStride, uint8_t *dst,
                      size_t dstWidth, size_t dstHeight, size_t dstStride, size_t channelCount) {
  const PlaneResize<uint8_t> plane{src, srcWidth, srcHeight, srcStride, dst, dstWidth, dstHeight, dstStride};
  if (prepare(YRA_HERE, plane, channelCount)) yra::resizeBilinear(plane, channelCount);
}

void ResizeBilinear(const uint8_t *src, size_t srcWidth, size_t srcHeight, size_t srcStride, uint8_t *dst,
                    size_t dstWidth, size_t dstHeight, size_t dstStride, size_t channelCount) {
  ResizeBilinear_c(src, srcWidth, srcHeight, srcStride, dst, dstWidth, dstHeight, dstStride, channelCount);
}

void ResizeBilinear_16u_c(const uint16_t *src, size_t srcWidth, size_t srcHeight, size_t srcStride, uint16_t *dst,
                          size_t dstWidth, size_t dstHeight, size_t dstStride, size_t channelCount) {
  // The strides count 16-bit samples, not bytes, since rows are found by adding them to sample
  // pointers.
  const PlaneResize<uint16_t> plane{src, srcWidth, srcHeight, srcStride, dst, dstWidth, dstHeight, dstStride};
  if (prepare(YRA_HERE, plane, channelCount)) resizeWide(plane, channelCount);
}

void ResizeBilinear_16u(const uint16_t *src, size_t srcWidth, size_t srcHeight, size_t srcStride, uint16_t *dst,
                        size_t dstWidth, size_t dstHeight, size_t dstStride, size_t channelCount) {
  ResizeBilinear_16u_c(src, srcWidth, srcHeight, srcStride, dst, dstWidth, dstHeight, dstStride, channelCount);
}

void ResizeBilinear_yuyv(const uint8_t *src, size_t srcWidth, size_t srcHeight, size_t srcStride, uint8_t *dst,
                         size_t dstWidth, size_t dstHeight, size_t dstStride) {
  const PlaneResize<uint8_t> plane{src, srcWidth, srcHeight, srcStride, dst, dstWidth, dstHeight, dstStride};
  // Two channels stand for the two bytes per pixel, which gives the work memory room for rows of 2
  // * dstWidth sums.
  if (prepare(YRA_HERE, plane, 2)) yra::resizeBilinearYuyv(plane);
}
