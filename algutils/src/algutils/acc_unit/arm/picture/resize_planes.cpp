/*
 * Resizes 8-bit planes by turning coordinates into tables of column offsets and weights once, then
 * walking the destination rows of each plane. The bilinear path blends two source rows with 12-bit
 * weights, in vector groups where the row is wide enough and pixel by pixel elsewhere. The nearest
 * path maps coordinates to whole pixels and leaves the copying to pickPlanes. A plain stretch
 * first looks for ratios that need no general blend: those that land on source pixels, and exact
 * halving. Scratch memory is taken before the tables are filled, and the tables must be complete
 * before the first row is blended.
 */
#include "algutils/src/algutils/acc_unit/arm/picture/resize_planes.h"

#include <utility>

#include "algutils/include/img_preprocess.h"
#include "algutils/include/plane_resize.h"
#include "algutils/src/algutils/acc_unit/arm/blocks.h"
#include "algutils/src/algutils/acc_unit/arm/picture/nearest_planes.h"

namespace yra::arm {

namespace {

using resize::firstPlane;
using resize::Plane;

// Weights run from 0 to 4096 inclusive. Weighting across and then down scales a sample by 2^24,
// and 255 * 2^24 plus the rounding half of 2^23 still fits in 32 unsigned bits.
constexpr uint32_t kOne = 4096;
constexpr int64_t kPrefetched = 384;

// The first of two neighbouring source pixels, and the weight of the second.
struct Tap {
  int first;
  uint32_t weight;
};

Tap tapAt(float position, int size) {
  // The negated comparison also catches NaN, which then takes the first pixel.
  if (!(position > 0) || size == 1) return {0, 0};
  // The last pixel is reached as the second of a pair with the full weight, so first + 1 stays
  // inside the plane.
  if (position >= static_cast<float>(size - 1)) return {size - 2, kOne};
  const int first = static_cast<int>(position);
  // Position 2.25 gives first 2 and 0.25 * 4096 + 0.5 = 1024.5, cut to 1024. A fraction just below
  // 1 may round up to kOne itself.
  return {first, static_cast<uint32_t>(std::fma(position - static_cast<float>(first), float{kOne}, 0.5f))};
}

int nearestAt(float position, int size) {
  if (!(position > 0)) return 0;
  // Halves go up: 2.5 becomes 3. Positions below size - 1 can't round past the last pixel.
  return position >= static_cast<float>(size - 1) ? size - 1 : static_cast<int>(position + 0.5f);
}

// For each destination column the byte of its left source pixel, and the weight of the right one.
struct Columns {
  uint32_t *xofs;
  uint16_t *alpha;
  size_t count;
  size_t toRight;  // bytes; 0 where the only column is its own neighbour
};

// Two source rows, and the weight of the lower one.
struct Rows {
  const uint8_t *top, *bottom;
  uint32_t beta;
};

template <class Blend>
void forEachRow(const MatrixWindow &src, const MatrixWindow &dst, Positions ys, const Blend &blend) {
  resize::forEachPlane(src, dst, [&](const Plane &from, const Plane &to) {
    const int64_t ahead = std::min(from.cols * from.colStep, kPrefetched);
    for (int y = 0; y < to.rows; ++y) {
      const auto [first, beta] = tapAt(ys[y], from.rows);
      // A plane of a single row is its own neighbour; tapAt gives it weight 0.
      const Rows rows{from.row(first), from.row(first + (from.rows > 1)), beta};
      prefetchRow(rows.top, ahead);
      prefetchRow(rows.bottom, ahead);
      blend(rows, to.row(y));
    }
  });
}

template <int kChannels>
void blendColumns(const Rows rows, const Columns columns, uint8_t *__restrict out) {
  for (size_t x = 0; x < columns.count; ++x) {
    const uint32_t alpha = columns.alpha[x];
    for (int c = 0; c < kChannels; ++c) {
      const size_t left = columns.xofs[x] + c, right = left + columns.toRight;
      const auto across = [=](const uint8_t *row) { return row[left] * (kOne - alpha) + row[right] * alpha; };
      // For 10 and 20 above 30 and 40, with alpha 1024 and beta 2048, the rows give 51200 and
      // 133120. Their blend is 22.5 * 2^24, and the added half makes it 23.
      out[x * kChannels + c] =
          (across(rows.top) * (kOne - rows.beta) + across(rows.bottom) * rows.beta + (1 << 23)) >> 24;
    }
  }
}

#if defined(__ARM_NEON)
struct Group : neon::GatherGroup {
  uint16x8_t left, right;  // weights
};

// Of eight samples and their right neighbours, weighted.
struct Sums {
  uint32x4_t val[2];
};

template <int kVectors>
Sums blendAcross(const uint8_t *row, const Group &group) {
  // The low eight bytes are the left samples and the high eight their right neighbours. A weighted
  // pair reaches 255 * 4096, hence the widening to 32 bits.
  const uint8x16_t pairs = neon::gather<kVectors>(row, group);
  const uint16x8_t left = vmovl_u8(vget_low_u8(pairs)), right = vmovl_high_u8(pairs);
  const uint16x8_t ofLeft = group.left, ofRight = group.right;
  return {{vmlal_u16(vmull_u16(vget_low_u16(left), vget_low_u16(ofLeft)), vget_low_u16(right), vget_low_u16(ofRight)),
           vmlal_high_u16(vmull_high_u16(left, ofLeft), right, ofRight)}};
}

uint8x8_t blendDown(const Sums &top, const Sums &bottom, uint32_t beta) {
  // Taking the upper halves of the 32-bit lanes drops 16 bits, and the rounding shift drops 8
  // more. The bits cut first can't change the outcome, so this equals the rounding of
  // blendColumns: 22.5 * 2^24 has the upper half 5760, and (5760 + 128) >> 8 is 23.
  const auto four = [&](int i) { return vreinterpretq_u16_u32(top.val[i] * (kOne - beta) + bottom.val[i] * beta); };
  return vrshrn_n_u16(vuzp2q_u16(four(0), four(1)), 8);
}

// The rows of a destination with at least eight samples in each, from a source with at least two columns.
template <int kChannels>
class GroupedRows {
 public:
  using Gather = neon::RowGather<kChannels, 2>;
  struct Memory {
    Group *groups;
    uint8_t *spare;  // for two rows
    Sums *sums;      // for the groups of two rows
  };

  GroupedRows(const Columns &columns, int srcWidth, const Memory &memory)
      : memory_(memory),
        count_(Gather::groupCount(columns.count)),
        spareBytes_(Gather::spareBytes(columns.count)),
        plan_(columns.xofs, columns.count, srcWidth * kChannels, memory.groups),
        top_{nullptr, memory.sums},
        bottom_{nullptr, memory.sums + count_} {
    for (Group *group = memory.groups; group != memory.groups + count_; ++group) {
      for (size_t i = 0; i < Gather::kGroup; ++i) {
        // Weights are stored per column but used per sample. With three channels, the group that
        // starts at sample 8 takes columns 2, 3, 3, 3, 4, 4, 4, 5.
        group->right[i] = columns.alpha[(group->first + i) / kChannels];
        group->left[i] = kOne - group->right[i];
      }
    }
  }

  void blend(Rows rows, uint8_t *out) const {
    // Both rows are needed at once, so each has its own place in the spare memory.
    const uint8_t *const top = gathered(rows.top, 0), *const bottom = gathered(rows.bottom, 1);
    plan_.withVectors([=, groups = memory_.groups, count = count_](auto vectors) {
      for (const Group *group = groups; group != groups + count; ++group) {
        vst1_u8(out + group->first,
                blendDown(blendAcross<vectors>(top, *group), blendAcross<vectors>(bottom, *group), rows.beta));
      }
    });
  }

  // Keeps the horizontal sums of both source rows, which pays where they serve several destination rows.
  void blendKeepingSums(Rows rows, uint8_t *out) {
    // Going from source rows 3 and 4 to 4 and 5, the old lower sums become the upper ones, and
    // only row 5 is summed anew.
    if (rows.top == bottom_.row) std::swap(top_, bottom_);
    sumAcross(rows.top, top_);
    sumAcross(rows.bottom, bottom_);
    const Sums *top = top_.sums, *bottom = bottom_.sums;
    const Group *group = memory_.groups, *const end = group + count_;
    // The strict comparison leaves one to four groups for the loop below, so the last group is
    // always stored at its own first rather than at a multiple of kGroup.
    for (uint8_t *to = out; end - group > 4; group += 4, top += 4, bottom += 4, to += 4 * Gather::kGroup) {
      for (int g = 0; g < 4; ++g) vst1_u8(to + g * Gather::kGroup, blendDown(top[g], bottom[g], rows.beta));
    }
    for (; group != end; ++group) vst1_u8(out + group->first, blendDown(*top++, *bottom++, rows.beta));
  }

 private:
  struct Kept {
    const uint8_t *row;
    Sums *sums;
  };

  const uint8_t *gathered(const uint8_t *row, int place) const {
    return plan_.moves() ? plan_.move(row, memory_.spare + place * spareBytes_) : row;
  }

  void sumAcross(const uint8_t *row, Kept &kept) const {
    // Sums are recognised by the address of their row alone, so the source must not change while
    // this object is in use.
    if (std::exchange(kept.row, row) == row) return;
    // The gathered row is used up within this call, so place 0 serves for both source rows.
    plan_.withVectors(
        [from = gathered(row, 0), groups = memory_.groups, count = count_, sums = kept.sums](auto vectors) {
          for (size_t g = 0; g < count; ++g) sums[g] = blendAcross<vectors>(from, groups[g]);
        });
  }

  const Memory memory_;
  // Must stay ahead of bottom_, whose initializer uses count_ to find the second half of the sums.
  const size_t count_, spareBytes_;
  const Gather plan_;
  Kept top_, bottom_;
};
#endif

void fillColumns(const Columns &columns, Positions xs, int srcWidth, int channels) {
  for (size_t x = 0; x < columns.count; ++x) {
    const Tap tap = tapAt(xs[x], srcWidth);
    // Offsets count bytes: pixel 5 of a three-channel row starts at 15.
    columns.xofs[x] = tap.first * channels;
    columns.alpha[x] = tap.weight;
  }
}

template <int kChannels>
int blendPlanes(AlgUtilsACCUnit &unit, const MatrixWindow &src, const MatrixWindow &dst, Positions xs, Positions ys) {
  const Plane in = firstPlane(src), out = firstPlane(dst);
  const size_t width = out.cols;
  Columns columns{nullptr, nullptr, width, in.cols > 1 ? size_t{kChannels} : 0};
#if defined(__ARM_NEON)
  using Gather = typename GroupedRows<kChannels>::Gather;
  // A group stores eight whole samples and needs a right neighbour. Three columns of three
  // channels make 9 samples and qualify; two make 6 and are blended one by one.
  if (width * kChannels >= Gather::kGroup && in.cols > 1) {
    typename GroupedRows<kChannels>::Memory memory;
    const size_t groups = Gather::groupCount(width);
    if (!takeScratch(unit, span(columns.xofs, width), span(columns.alpha, width), span(memory.groups, groups),
                     span(memory.spare, 2 * Gather::spareBytes(width)), span(memory.sums, 2 * groups))) {
      return -1;
    }
    // The constructor of GroupedRows reads both tables, so they are filled first.
    fillColumns(columns, xs, in.cols, kChannels);
    GroupedRows<kChannels> grouped(columns, in.cols, memory);
    forEachRow(src, dst, ys, [&](Rows rows, uint8_t *to) {
      // When the height doesn't shrink, successive destination rows often share source rows, and
      // kept sums save work.
      out.rows >= in.rows ? grouped.blendKeepingSums(rows, to) : grouped.blend(rows, to);
    });
    return 0;
  }
#endif
  if (!takeScratch(unit, span(columns.xofs, width), span(columns.alpha, width))) return -1;
  fillColumns(columns, xs, in.cols, kChannels);
  forEachRow(src, dst, ys, [&](Rows rows, uint8_t *to) { blendColumns<kChannels>(rows, columns, to); });
  return 0;
}

constexpr auto resize_bilinear_row_c1_arm = blendPlanes<1>, resize_bilinear_row_c2_arm = blendPlanes<2>;
constexpr auto resize_bilinear_row_c3_arm = blendPlanes<3>;
constexpr decltype(&blendPlanes<1>) ResizeKernelTable_arm[] = {resize_bilinear_row_c1_arm, resize_bilinear_row_c2_arm,
                                                               resize_bilinear_row_c3_arm};

// With an odd whole ratio the centre of every destination pixel is that of a source pixel.
bool hitsCentres(int srcSize, int dstSize) {
  // From 9 to 3 the scale is 3 and the positions are 1, 4 and 7, all whole, so bilinear weights
  // would be 0. An enlargement leaves a remainder and fails the first test.
  return srcSize % dstSize == 0 && srcSize / dstSize % 2 == 1;
}

// Each pixel is the rounded mean of four, which the picture library finds without a gather.
bool halve(const MatrixWindow &src, const MatrixWindow &dst) {
  const Plane in = firstPlane(src), out = firstPlane(dst);
  // At exactly half size, position i is 2i + 0.5, which weighs both neighbours equally in each
  // direction.
  if (in.cols != 2 * out.cols || in.rows != 2 * out.rows || std::min(out.cols, out.rows) < 2) return false;
  PlaneResize<uint8_t> sizes{};
  sizes.dstWidth = out.cols;
  sizes.dstHeight = out.rows;
  // No error for the caller: nothing is written yet, and the general blend takes over.
  if (!reserveBilinear(sizes, src.channels)) return false;
  resize::forEachPlane(src, dst, [&](const Plane &from, const Plane &to) {
    ResizeBilinear_c(from.data, from.cols, from.rows, from.rowStep, to.data, to.cols, to.rows, to.rowStep,
                     src.channels);
  });
  return true;
}

}  // namespace

int resize_bilinear_lut_arm(AlgUtilsACCUnit &unit, const MatrixWindow &src, const MatrixWindow &dst, Positions xs,
                            Positions ys) {
  // Relies on 1 to 3 channels; the index isn't checked here.
  return ResizeKernelTable_arm[src.channels - 1](unit, src, dst, xs, ys);
}

int resize_nearest_lut_arm(AlgUtilsACCUnit &unit, const MatrixWindow &src, const MatrixWindow &dst, Positions xs,
                           Positions ys) {
  // The inner lambda copies the Positions, but these may only point to a table, which must outlive
  // the call.
  const auto along = [](Positions positions, int size) { return [=](int i) { return nearestAt(positions[i], size); }; };
  const auto columnOf = along(xs, firstPlane(src).cols), rowOf = along(ys, firstPlane(src).rows);
  if (src.channels == 1) return pickPlanes<1>(unit, src, dst, columnOf, rowOf);
  if (src.channels == 2) return pickPlanes<2>(unit, src, dst, columnOf, rowOf);
  return pickPlanes<3>(unit, src, dst, columnOf, rowOf);
}

int resize_plane_arm(AlgUtilsACCUnit &unit, const MatrixWindow &src, const MatrixWindow &dst, int32_t mode) {
  const Plane in = firstPlane(src), out = firstPlane(dst);
  const Positions xs(in.cols, out.cols), ys(in.rows, out.rows);
  if (mode == ZQYRA_ALG_UTILS_INTERP_MODE_NEAREST ||
      (hitsCentres(in.cols, out.cols) && hitsCentres(in.rows, out.rows))) {
    return resize_nearest_lut_arm(unit, src, dst, xs, ys);
  }
  return halve(src, dst) ? 0 : resize_bilinear_lut_arm(unit, src, dst, xs, ys);
}

}  // namespace yra::arm
