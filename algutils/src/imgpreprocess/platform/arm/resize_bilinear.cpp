// The bilinear resize of a plane with weights in sixteenths, so that every sum fits 16 bits.
#include <algorithm>

#include "algutils/include/img_preprocess.h"
#include "algutils/src/imgpreprocess/common/work_array.h"
#include "algutils/src/imgpreprocess/platform/arm/back_end.h"
#include "algutils/src/imgpreprocess/platform/arm/row_gather.h"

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
  // NOLINTNEXTLINE(clang-analyzer-core.NullDereference): reserve() has made sure of the tables.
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
struct Group : GatherGroup {
  uint8_t weight[16];  // of the gathered samples
};

template <int kVectors>
void blendGroups(const Rows rows, const Group *group, const Group *end, uint8_t *out) {
  const uint16x8_t below = vdupq_n_u16(rows.weight), above = vdupq_n_u16(kOne - rows.weight);
  for (; group != end; ++group) {
    const uint8x16_t weight = vld1q_u8(group->weight);
    const auto across = [&](const uint8_t *row) {
      const uint8x16_t pairs = gather<kVectors>(row, *group);
      return vmlal_high_u8(vmull_u8(vget_low_u8(pairs), vget_low_u8(weight)), pairs, weight);
    };
    vst1_u8(out + group->first, vrshrn_n_u16(vmlaq_u16(across(rows.top) * above, across(rows.bottom), below), 8));
  }
}

// Where every weight is whole, the left neighbours are the samples.
template <int kVectors>
void pickGroups(const uint8_t *row, const Group *group, const Group *end, uint8_t *out) {
  for (; group != end; ++group) vst1_u8(out + group->first, vget_low_u8(gather<kVectors>(row, *group)));
}

// A right neighbour that has all the weight becomes the left one too.
template <int kChannels>
void weigh(Group &group, const uint32_t *weights) {
  for (size_t i = 0; i < 8; ++i) {
    const uint32_t weight = weights[(group.first + i) / kChannels];
    if (weight == kOne) group.index[i] = group.index[8 + i];
    group.weight[i] = kOne - weight;
    group.weight[8 + i] = weight;
  }
}

// False for rows shorter than a group, and without memory.
template <int kChannels>
bool resizeInGroups(const Plane &p, const bilinear_tables &tables) {
  using Gather = RowGather<kChannels, 2>;
  thread_local WorkArray<Group> groupMemory;
  thread_local WorkArray<uint8_t> spareMemory;
  const size_t count = Gather::groupCount(p.dstWidth), spareBytes = Gather::spareBytes(p.dstWidth);
  Group *const groups = groupMemory.get(count);
  uint8_t *const spare = spareMemory.get(2 * spareBytes);
  if (p.dstWidth * kChannels < Gather::kGroup || !groups || !spare) return false;

  const Gather plan(tables.col_ofs, p.dstWidth, p.srcWidth * kChannels, groups);
  for (size_t g = 0; g < count; ++g) weigh<kChannels>(groups[g], tables.col_wt);
  const bool picks = std::all_of(tables.col_wt, tables.col_wt + p.dstWidth, isWhole);
  forEachRow(p, tables, [&](Rows rows, uint8_t *out) {
    const bool oneRow = rows.isOneRow();
    if (plan.moves()) {
      const uint8_t *const top = plan.move(oneRow ? rows.theRow() : rows.top, spare);
      rows = {top, oneRow ? top : plan.move(rows.bottom, spare + spareBytes), rows.weight};
    }
    plan.withVectors([&](auto vectors) {
      if (picks && oneRow) return pickGroups<vectors>(rows.theRow(), groups, groups + count, out);
      blendGroups<vectors>(rows, groups, groups + count, out);
    });
  });
  return true;
}
#endif

template <int kChannels>
void resizeChannels(const Plane &p, const bilinear_tables &tables) {
#if defined(__ARM_NEON)
  if (resizeInGroups<kChannels>(p, tables)) return;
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
