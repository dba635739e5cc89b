// The bilinear resize of a plane with weights in sixteenths, so that every sum fits 16 bits.
//
// With NEON a row goes in groups of eight samples, whatever the channels. A group's left and right neighbours lie
// within a window of up to 64 bytes of the source row, from which one table look-up gathers them.
#include <algorithm>
#include <cstring>

#include "algutils/include/img_preprocess.h"
#include "algutils/src/imgpreprocess/common/work_array.h"
#include "algutils/src/imgpreprocess/platform/arm/back_end.h"

#if defined(__ARM_NEON)
#include <arm_neon.h>
#endif

namespace yra::neon {

namespace {

using Plane = PlaneResize<uint8_t>;

constexpr uint32_t kOne = 16;

// For each column the byte of its left pixel and the weight of the right one; for each row the upper row and the weight
// of the lower one.
struct bilinear_tables {
  uint32_t *col_ofs, *col_wt;
  uint32_t *row_idx, *row_wt;
};

// In memory that stays with the thread. Null tables when there is none.
bilinear_tables bilinear_tables_alloc(size_t dst_w, size_t dst_h) {
  thread_local WorkArray<uint32_t> memory;
  uint32_t *const block = memory.get(2 * (dst_w + dst_h));
  if (!block) return {};
  return {block, block + dst_w, block + 2 * dst_w, block + 2 * dst_w + dst_h};
}

void bilinear_row_table(size_t src_h, size_t dst_h, uint32_t *row_idx, uint32_t *row_wt) {
  ComputeResizeIndexAlpha(src_h, dst_h, row_idx, row_wt, 1, kOne);
}

void bilinear_col_table(size_t src_w, size_t dst_w, uint32_t *col_ofs, uint32_t *col_wt, uint32_t channels) {
  ComputeResizeIndexAlpha(src_w, dst_w, col_ofs, col_wt, 1, kOne);
  for (size_t i = 0; i < dst_w; ++i) col_ofs[i] *= channels;
}

bool isWhole(uint32_t weight) {
  return weight % kOne == 0;
}

// Two source rows, and the weight of the lower one.
struct Rows {
  const uint8_t *top, *bottom;
  uint32_t weight;

  bool isOneRow() const { return isWhole(weight); }
  const uint8_t *theRow() const { return weight == 0 ? top : bottom; }
};

template <class Visit>
void forEachRow(const Plane &p, const bilinear_tables &tables, const Visit &visit) {
  for (size_t y = 0; y < p.dstHeight; ++y) {
    const uint8_t *const top = p.src + tables.row_idx[y] * p.srcStride, *const bottom = top + p.srcStride;
    for (size_t line = 0; line < std::min<size_t>(p.srcWidth / 64, 8); ++line) {
      __builtin_prefetch(top + 64 * line);
      __builtin_prefetch(bottom + 64 * line);
    }
    visit(Rows{top, bottom, tables.row_wt[y]}, p.dst + y * p.dstStride);
  }
}

template <int kChannels>
void blendColumns(const Rows rows, const bilinear_tables tables, size_t width, uint8_t *__restrict out) {
  for (size_t x = 0; x < width; ++x) {
    const uint32_t right = tables.col_wt[x], left = kOne - right;
    for (int k = 0; k < kChannels; ++k) {
      const size_t at = tables.col_ofs[x] + k;
      const uint32_t upper = left * rows.top[at] + right * rows.top[at + kChannels];
      const uint32_t lower = left * rows.bottom[at] + right * rows.bottom[at + kChannels];
      out[x * kChannels + k] = ((kOne - rows.weight) * upper + rows.weight * lower + 128) >> 8;
    }
  }
}

#if defined(__ARM_NEON)
constexpr size_t kGroup = 8, kVector = 16, kWidestWindow = 4 * kVector;

struct Group {
  uint8_t index[kVector];   // in the window: the eight left neighbours, then the eight right ones
  uint8_t weight[kVector];  // of the same
  uint32_t window;          // its first byte in the source row
  uint32_t first;           // sample in the destination row; the last group steps back to end with it
};

template <int kVectors>
uint8x16_t gather(const uint8_t *window, uint8x16_t index) {
  if constexpr (kVectors == 1) return vqtbl1q_u8(vld1q_u8(window), index);
  if constexpr (kVectors == 2) return vqtbl2q_u8(vld1q_u8_x2(window), index);
  if constexpr (kVectors == 3) return vqtbl3q_u8(vld1q_u8_x3(window), index);
  if constexpr (kVectors == 4) return vqtbl4q_u8(vld1q_u8_x4(window), index);
}

template <int kVectors>
void blendGroups(const Rows rows, const Group *group, const Group *end, uint8_t *out) {
  const uint16x8_t below = vdupq_n_u16(rows.weight), above = vdupq_n_u16(kOne - rows.weight);
  for (; group != end; ++group) {
    const uint8x16_t index = vld1q_u8(group->index), weight = vld1q_u8(group->weight);
    const auto across = [&](const uint8_t *row) {
      const uint8x16_t pairs = gather<kVectors>(row + group->window, index);
      return vmlal_high_u8(vmull_u8(vget_low_u8(pairs), vget_low_u8(weight)), pairs, weight);
    };
    vst1_u8(out + group->first, vrshrn_n_u16(vmlaq_u16(across(rows.top) * above, across(rows.bottom), below), 8));
  }
}

// Where every weight is whole, the left neighbours are the samples.
template <int kVectors>
void pickGroups(const Rows rows, const Group *group, const Group *end, uint8_t *out) {
  for (const uint8_t *const row = rows.theRow(); group != end; ++group) {
    vst1_u8(out + group->first, vget_low_u8(gather<kVectors>(row + group->window, vld1q_u8(group->index))));
  }
}

// The groups of a row. Where their windows would be too wide, or wider than the source, the pairs of pixels are first
// moved side by side.
template <int kChannels>
class Groups {
 public:
  // False without memory.
  bool reserve(size_t width) {
    thread_local WorkArray<Group> groups;
    thread_local WorkArray<uint8_t> pairs;
    width_ = width;
    count_ = (width * kChannels + kGroup - 1) / kGroup;
    groups_ = groups.get(count_);
    pairs_ = pairs.get(2 * pairsPitch());
    return groups_ && pairs_;
  }

  // For at least one group.
  void plan(const bilinear_tables &tables, size_t rowBytes) {
    offsets_ = tables.col_ofs;
    picks_ = std::all_of(tables.col_wt, tables.col_wt + width_, isWhole);
    vectors_ = vectorsOfWindow();
    movesPairs_ = vectors_ * kVector > std::min(kWidestWindow, rowBytes);
    if (movesPairs_) vectors_ = vectorsOfWindow();
    const size_t lastWindow = (movesPairs_ ? pairsPitch() : rowBytes) - vectors_ * kVector;
    for (size_t g = 0; g < count_; ++g) {
      Group &group = groups_[g];
      group.first = firstOf(g);
      group.window = std::min(leftOf(group.first - group.first % kChannels), lastWindow);
      for (size_t i = 0; i < kGroup; ++i) {
        const uint32_t left = leftOf(group.first + i) - group.window,
                       weight = tables.col_wt[(group.first + i) / kChannels];
        const bool swaps = weight == kOne;
        group.index[i] = left + (swaps ? kChannels : 0);
        group.index[kGroup + i] = left + kChannels;
        group.weight[i] = kOne - weight;
        group.weight[kGroup + i] = weight;
      }
    }
  }

  void run(Rows rows, uint8_t *out) const {
    using Run = void (*)(Rows, const Group *, const Group *, uint8_t *);
    static constexpr Run kBlend[] = {blendGroups<1>, blendGroups<2>, blendGroups<3>, blendGroups<4>};
    static constexpr Run kPick[] = {pickGroups<1>, pickGroups<2>, pickGroups<3>, pickGroups<4>};
    if (movesPairs_) {
      const bool oneRow = rows.isOneRow();
      const uint8_t *const top = movePairs(oneRow ? rows.theRow() : rows.top, pairs_);
      rows = {top, oneRow ? top : movePairs(rows.bottom, pairs_ + pairsPitch()), rows.weight};
    }
    (picks_ && rows.isOneRow() ? kPick : kBlend)[vectors_ - 1](rows, groups_, groups_ + count_, out);
  }

 private:
  static constexpr size_t kPair = 2 * kChannels;

  size_t pairsPitch() const { return width_ * kPair + kWidestWindow; }
  size_t firstOf(size_t group) const { return std::min(group * kGroup, width_ * kChannels - kGroup); }
  size_t leftOf(size_t sample) const {
    const size_t column = sample / kChannels;
    return (movesPairs_ ? column * kPair : offsets_[column]) + sample % kChannels;
  }

  // A window holds whole pixels.
  size_t vectorsOfWindow() const {
    size_t widest = 0;
    for (size_t g = 0; g < count_; ++g) {
      const size_t first = firstOf(g), last = first + kGroup - 1;
      widest = std::max(widest, leftOf(last - last % kChannels) + kPair - leftOf(first - first % kChannels));
    }
    return (widest + kVector - 1) / kVector;
  }

  const uint8_t *movePairs(const uint8_t *row, uint8_t *__restrict pairs) const {
    const uint32_t *const offsets = offsets_;
    const size_t width = width_;
#pragma GCC unroll 8
    for (size_t x = 0; x < width; ++x) memcpy(pairs + x * kPair, row + offsets[x], kPair);
    return pairs;
  }

  size_t width_ = 0, count_ = 0, vectors_ = 0;
  Group *groups_ = nullptr;
  uint8_t *pairs_ = nullptr;
  const uint32_t *offsets_ = nullptr;
  bool picks_ = false, movesPairs_ = false;
};
#endif

template <int kChannels>
void resizeChannels(const Plane &p, const bilinear_tables &tables) {
#if defined(__ARM_NEON)
  // Without memory for the groups, the formula still gives the same bytes.
  if (Groups<kChannels> groups; p.dstWidth * kChannels >= kGroup && groups.reserve(p.dstWidth)) {
    groups.plan(tables, p.srcWidth * kChannels);
    return forEachRow(p, tables, [&](Rows rows, uint8_t *out) { groups.run(rows, out); });
  }
#endif
  forEachRow(p, tables, [&](Rows rows, uint8_t *out) { blendColumns<kChannels>(rows, tables, p.dstWidth, out); });
}

constexpr auto resize_bilinear_neon_c1 = resizeChannels<1>, resize_bilinear_neon_c2 = resizeChannels<2>;
constexpr auto resize_bilinear_neon_c3 = resizeChannels<3>;

// With whole ratios every weight is 0 or a half, so the portable resize gives the same bytes. It is the quicker one
// when it halves, and wherever there is no NEON.
bool leavesToPortable(const Plane &p) {
#if defined(__ARM_NEON)
  return p.srcWidth == 2 * p.dstWidth && p.srcHeight == 2 * p.dstHeight;
#else
  return p.srcWidth % p.dstWidth == 0 && p.srcHeight % p.dstHeight == 0;
#endif
}

bool reserve(const Plane &p, size_t channels) {
  return leavesToPortable(p) ? reserveBilinear(p, channels)
                             : bilinear_tables_alloc(p.dstWidth, p.dstHeight).col_ofs != nullptr;
}

void resize(const Plane &p, size_t channels) {
  if (leavesToPortable(p)) return resizeBilinear(p, channels);
  const bilinear_tables tables = bilinear_tables_alloc(p.dstWidth, p.dstHeight);
  bilinear_row_table(p.srcHeight, p.dstHeight, tables.row_idx, tables.row_wt);
  bilinear_col_table(p.srcWidth, p.dstWidth, tables.col_ofs, tables.col_wt, channels);
  (channels == 1   ? resize_bilinear_neon_c1
   : channels == 2 ? resize_bilinear_neon_c2
                   : resize_bilinear_neon_c3)(p, tables);
}

}  // namespace

const PlaneResizer kResizer{reserve, resize, nullptr};

}  // namespace yra::neon
