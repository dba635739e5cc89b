// ViBe, 16 pixels at a time: a block whose pixels all find their matches in the history images costs nothing more.
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/acc_unit/arm/elementwise.h"
#include "algutils/src/algutils/common/filter/vibe.h"

namespace {

using namespace yra;
using namespace yra::arm;
using namespace yra::filter;

#if defined(__ARM_NEON)
constexpr int kBlock = 16;

// A vector for each channel of 16 pixels.
template <int kChannels>
using Pixels = std::conditional_t<kChannels == 1, uint8x16_t, uint8x16x3_t>;

template <int kChannels>
Pixels<kChannels> loadPixels(const uint8_t *from) {
  if constexpr (kChannels == 1) {
    return loadVector(from);
  } else {
    return vld3q_u8(from);
  }
}

template <int kChannels>
Pixels<kChannels> repeatPixel(const uint8_t *pixel) {
  if constexpr (kChannels == 1) {
    return vld1q_dup_u8(pixel);
  } else {
    return vld3q_dup_u8(pixel);
  }
}

// All ones for each pixel that its sample matches. The radius is not negative.
template <int kChannels>
uint8x16_t matches(const Pixels<kChannels> &a, const uint8_t *samples, int radius) {
  const Pixels<kChannels> b = loadPixels<kChannels>(samples);
  if constexpr (kChannels == 1) {
    return vcleq_u8(vabdq_u8(a, b), vdupq_n_u8(saturate<uint8_t>(radius)));
  } else {
    uint16x8_t low = vabdl_u8(vget_low_u8(a.val[0]), vget_low_u8(b.val[0])), high = vabdl_high_u8(a.val[0], b.val[0]);
    for (int c = 1; c < kChannels; ++c) {
      low = vabal_u8(low, vget_low_u8(a.val[c]), vget_low_u8(b.val[c]));
      high = vabal_high_u8(high, a.val[c], b.val[c]);
    }
    const auto near = [radius](uint16x8_t sums) { return vreinterpretq_u8_u16(vcleq_u16(sums, vdupq_n_u16(radius))); };
    return vuzp1q_u8(near(low), near(high));
  }
}

// Whether it is worth searching a pixel's other samples one by one: in the foreground it seldom is.
template <int kChannels>
[[gnu::always_inline]] inline bool mayMatchOthers(const VibeRow &row, int64_t x) {
  const uint8_t *const others = row.others + x * row.othersPerPixel * kChannels;
  const Pixels<kChannels> pixel = repeatPixel<kChannels>(row.pixels + x * kChannels);
  uint8x16_t any = {};
  const int64_t covered = coverWithBlocks<kBlock>(row.othersPerPixel, [&](int64_t first) {
    any |= matches<kChannels>(pixel, others + first * kChannels, row.radius);
  });
  return covered == 0 || vmaxvq_u8(any) != 0;
}

// Answers how many columns are done.
template <int kChannels>
int64_t segmentBlocks(const VibeRow row, uint8_t *result) {
  int64_t first = 0;
  for (; first + kBlock <= row.cols; first += kBlock) {
    const Pixels<kChannels> pixels = loadPixels<kChannels>(row.pixels + first * kChannels);
    uint8x16_t found = {};
    for (const uint8_t *const samples : row.samples) {
      found -= matches<kChannels>(pixels, samples + first * kChannels, row.radius);
    }
    // A pixel that lacks no match is kBackground already.
    const uint8x16_t lacking = vqsubq_u8(vdupq_n_u8(row.needed), found);
    storeVector(result + first, lacking);
    if (vmaxvq_u8(lacking) == 0) continue;
    for (int64_t x = first; x < first + kBlock; ++x) {
      if (result[x] == 0) continue;
      result[x] = mayMatchOthers<kChannels>(row, x) ? searchOthers<kChannels>(row, x, result[x]) : kForeground;
    }
  }
  return first;
}
#endif

template <int kChannels>
void segmentPixels(const VibeRow &row, uint8_t *result) {
  int64_t x = 0;
#if defined(__ARM_NEON)
  if (row.radius >= 0) x = segmentBlocks<kChannels>(row, result);
#endif
  for (; x < row.cols; ++x) {
    int lacking = row.needed;
    for (const uint8_t *const samples : row.samples) {
      lacking -= pixelDistance<kChannels>(row.pixels + x * kChannels, samples + x * kChannels) <= row.radius;
    }
    result[x] = searchOthers<kChannels>(row, x, lacking);
  }
}

void segmentRow(const VibeRow &row, uint8_t *result) {
  (row.channels == 3 ? segmentPixels<3> : segmentPixels<1>)(row, result);
}

}  // namespace

int AlgUtilsACCUnit_ARM::VibeSeq_Segmentation(vibe_seq_i *state, kepo_matrix_t image, kepo_matrix_t fg) {
  return segmentByVibe(state, image, fg, segmentRow);
}
