// The window of a SURF keypoint and its reduction to the patch, in fixed point.
#include "algutils/include/numbers.h"
#include "algutils/src/algutils/acc_unit/arm/features/surf/Surf_arm.h"
#include "algutils/src/algutils/common/float4.h"

namespace algutils {
namespace {

using namespace yra::float4;

// Positions are counted in 1/4096 of a pixel: the upper bits are the pixel, the lower 12 the
// weight of its right or lower neighbour.
constexpr int kBits = 12, kOne = 1 << kBits;
constexpr int kGroup = 8, kBand = 16;

// Four places in the picture.
struct Places {
  Float4 x, y;

  Places moved(float dx, float dy) const { return {x + dx, y + dy}; }
};

// Reads eight bilinear samples at once and returns them as bytes of one number, the first sample
// in the lowest byte. It keeps only a pointer to the pixels, so the image must outlive it. Ask
// covers() before building one.
class Sampler {
 public:
  // The neighbours of a pixel must exist, and positions and offsets fit 32 bits.
  static bool covers(const Mat &image) {
    // The largest side is 2^19, for which (side - 1) * 4096 - 1 still fits 31 bits.
    const auto fits = [](int side) { return side >= 2 && side <= 1 << (31 - kBits); };
    return fits(image.rows) && fits(image.cols) && int64_t{image.rows} * image.step <= UINT32_MAX;
  }
  explicit Sampler(const Mat &image)
      : data_(image.data),
        step_(image.step),
        lastX_((image.cols - 1) * kOne - 1),
        lastY_((image.rows - 1) * kOne - 1) {}

#if defined(__ARM_NEON)
  uint64_t sampleEight(const Places &low, const Places &high) const {
    const uint32x4_t x[] = {fixed(low.x, lastX_), fixed(high.x, lastX_)};
    const uint32x4_t y[] = {fixed(low.y, lastY_), fixed(high.y, lastY_)};
    const auto offsets = [&](int i) { return vmlaq_n_u32(vshrq_n_u32(x[i], kBits), vshrq_n_u32(y[i], kBits), step_); };
    const uint32x4_t first = offsets(0), second = offsets(1);
    const auto gather = [&](const uint8_t *row) {
      // One 16-bit load takes a pixel and its right neighbour: the left one lands in the low byte,
      // the right one in the high byte.
      const auto pair = [row](uint32_t offset) { return yra::load<uint16_t>(row + offset); };
      return uint16x8_t{pair(first[0]),  pair(first[1]),  pair(first[2]),  pair(first[3]),
                        pair(second[0]), pair(second[1]), pair(second[2]), pair(second[3])};
    };
    const uint16x8_t top = gather(data_), bottom = gather(data_ + step_);
    // The low halves of the eight positions are enough, since the fraction is in their lowest 12
    // bits.
    const uint16x8_t right = vuzp1q_u16(vreinterpretq_u16_u32(x[0]), vreinterpretq_u16_u32(x[1])) & (kOne - 1);
    const uint16x8_t left = kOne - right;
    const auto acrossLow = [&](uint16x8_t pairs) {
      return vmlal_u16(vmull_u16(vget_low_u16(pairs & 255), vget_low_u16(left)), vget_low_u16(pairs >> 8),
                       vget_low_u16(right));
    };
    const auto acrossHigh = [&](uint16x8_t pairs) {
      return vmlal_high_u16(vmull_high_u16(pairs & 255, left), pairs >> 8, right);
    };
    const auto down = [](uint32x4_t upper, uint32x4_t lower, uint32x4_t at) {
      // The difference may wrap below zero, but the result is right modulo 2^32, and the true
      // value is at most 255 * 2^24, which fits.
      return vmlaq_u32(upper << kBits, lower - upper, at & (kOne - 1));
    };
    // Cutting off 16 of the 24 fraction bits and rounding away the other 8 must stay two steps to
    // match sample(): 1.5 becomes 384, and (384 + 128) >> 8 = 2.
    const uint16x8_t values = vshrn_high_n_u32(vshrn_n_u32(down(acrossLow(top), acrossLow(bottom), y[0]), 16),
                                               down(acrossHigh(top), acrossHigh(bottom), y[1]), 16);
    return vget_lane_u64(vreinterpret_u64_u8(vrshrn_n_u16(values, 8)), 0);
  }

 private:
  static uint32x4_t fixed(Float4 position, uint32_t last) {
    // Converted with one bit more than needed, then halved with rounding, which rounds half up:
    // 10.5 units are read as 21 and give 11. Negative positions become 0 in the conversion.
    return vminq_u32(vrshrq_n_u32(vcvtq_n_u32_f32(position, kBits + 1), 1), vdupq_n_u32(last));
  }
#else
  uint64_t sampleEight(const Places &low, const Places &high) const {
    uint8_t pixels[kGroup];
    for (int i = 0; i < 4; ++i) {
      pixels[i] = sample(fixed(low.x[i], lastX_), fixed(low.y[i], lastY_));
      pixels[4 + i] = sample(fixed(high.x[i], lastX_), fixed(high.y[i], lastY_));
    }
    return yra::load<uint64_t>(pixels);
  }

 private:
  // Rounded half up, and inside the picture.
  static uint32_t fixed(float position, uint32_t last) {
    // Widened to 64 bits so that adding 1 to the largest 32-bit number does not wrap to 0.
    return std::min<uint64_t>((uint64_t{yra::saturate<uint32_t>(position * (2 * kOne))} + 1) >> 1, last);
  }
  uint8_t sample(uint32_t x, uint32_t y) const {
    const uint8_t *const top = data_ + (y >> kBits) * step_ + (x >> kBits), *const bottom = top + step_;
    const uint32_t fx = x % kOne, fy = y % kOne;
    const uint32_t value =
        (kOne - fy) * ((kOne - fx) * top[0] + fx * top[1]) + fy * ((kOne - fx) * bottom[0] + fx * bottom[1]);
    return ((value >> 16) + 128) >> 8;
  }
#endif

  const uint8_t *const data_;
  const uint32_t step_;
  // One unit short of the last pixel, so that a right or lower neighbour exists: 640 columns give
  // 639 * 4096 - 1, which is pixel 638 with the fraction 4095.
  const uint32_t lastX_, lastY_;
};

// With more source pixels for a patch pixel, the sums would leave 32 bits.
constexpr int kMaxRatio = 127;
// Also the size of the column buffers on the stack. At ratio 127 with weights of 5 bits a total
// reaches 4064 * 4064 * 255 = 4211604480, just below 2^32.
constexpr int kMaxSide = kMaxRatio * kSurfPatch;

// The source pixels of a patch pixel along one side: the first and the last count in part, those between them fully.
struct Span {
  int first, last;
  uint32_t firstWeight, lastWeight;
};

// Index 1 at ratio 1.5 and unit 256 covers 1.5 to 3: pixel 1 weighs 128, pixel 2 lies between and
// weighs 256, and pixel 3, if there is one, weighs 0.
Span spanOf(int index, float ratio, int side, float unit) {
  const float from = index * ratio, to = (index + 1) * ratio;
  // The last span ends at the side itself, where no pixel is; the clamp gives the last pixel its
  // full weight instead.
  const int first = static_cast<int>(from), last = std::min(static_cast<int>(to), side - 1);
  return {first, last, static_cast<uint32_t>(std::fma(unit, (first + 1) - from, 0.5f)),
          static_cast<uint32_t>(std::fma(unit, to - last, 0.5f))};
}

// The weighted sums down every column of a span of rows.
void sumDown(const Mat &window, const Span &rows, uint16_t unit, uint32_t *__restrict sums) {
  const int side = window.cols;
  // Sixteen bits hold the plain sum of the rows between, as 127 * 255 = 32385. The weight is
  // applied once afterwards, in 32 bits.
  uint16_t between[kMaxSide];
  std::fill_n(between, side, 0);
  for (int y = rows.first + 1; y < rows.last; ++y) {
    const uint8_t *const row = window.row(y);
    for (int x = 0; x < side; ++x) between[x] += row[x];
  }
  const uint8_t *const first = window.row(rows.first), *const last = window.row(rows.last);
  const uint16_t firstWeight = rows.firstWeight, lastWeight = rows.lastWeight;
  for (int x = 0; x < side; ++x) {
    sums[x] = uint32_t{between[x]} * unit + uint32_t{uint16_t{first[x]}} * firstWeight +
              uint32_t{uint16_t{last[x]}} * lastWeight;
  }
}

}  // namespace

// Positions advance by additions: down a band of rows, from group to group of columns, and from band to band.
void SURFInvoker_ARM::sampleOrientedPatch(uint8_t *window, int side, const KeyPoint &keypoint, float sin_dir,
                                          float cos_dir) const {
  if (!Sampler::covers(job_.image)) return SURFInvoker::sampleOrientedPatch(window, side, keypoint, sin_dir, cos_dir);
  const Sampler sampler(job_.image);
  const Corner corner = cornerOf(side, keypoint, sin_dir, cos_dir);
  constexpr Float4 kColumns = {0, 1, 2, 3};
  Places band{fma4(kColumns, splat(cos_dir), splat(corner.x)), fma4(kColumns, splat(-sin_dir), splat(corner.y))};
  // A step right is (cos, -sin) and a step down is (sin, cos). Row 40 is reached by 2 band steps
  // and 8 row steps, not 40, so changing kBand or kGroup changes the rounding of positions.
  for (int top = 0; top < side; top += kBand, band = band.moved(kBand * sin_dir, kBand * cos_dir)) {
    const int rows = std::min(kBand, side - top);
    Places group = band;
    for (int left = 0; left < side; left += kGroup, group = group.moved(kGroup * cos_dir, -kGroup * sin_dir)) {
      uint8_t *pixels = window + int64_t{top} * side + left;
      Places row = group;
      for (int r = 0; r < rows; ++r, pixels += side, row = row.moved(sin_dir, cos_dir)) {
        const uint64_t eight = sampler.sampleEight(row, row.moved(4 * cos_dir, -4 * sin_dir));
        if (side - left >= kGroup) {
          yra::store(pixels, eight);
        } else {
          // The last eight bytes of the row, of which the first are there already.
          const int rest = side - left;
          // Storing eight bytes at the usual place would run into the next row, or past the window
          // in the last one. The preceding group must already be written, so the window must be
          // wider than 8.
          const uint64_t before = yra::load<uint64_t>(pixels - kGroup);
          // For side 21 the last group starts at column 16 and rest is 5: columns 13 to 15 are
          // kept from before, columns 16 to 20 come from the new samples, and the store starts at
          // column 13.
          yra::store(pixels + rest - kGroup, before >> 8 * rest | eight << 8 * (kGroup - rest));
        }
      }
    }
  }
}

// The sums are whole numbers, so their order is free: first down the columns, where neighbours are lanes of a vector.
void SURFInvoker_ARM::describePatch(const Mat &window, const Mat &patch) const {
  const int side = window.cols;
  // Whole ratios, and windows too wide for the buffers and the 32-bit sums, go to the base class.
  if (side % kSurfPatch == 0 || side > kMaxSide) return SURFInvoker::describePatch(window, patch);
  const float ratio = static_cast<float>(side) / kSurfPatch, scale = 1 / (ratio * ratio);
  // Weights of 8 bits would overflow at large ratios: at 127 a total would need 32512 * 32512 *
  // 255.
  const int unitBits = ratio <= 7 ? 8 : 5;
  const uint32_t unit = 1 << unitBits;
  Span spans[kSurfPatch];
  // One list serves rows and columns alike, which requires a square window.
  for (int i = 0; i < kSurfPatch; ++i) spans[i] = spanOf(i, ratio, side, unit);

  uint32_t totals[kSurfPatch][kSurfPatch];
  for (int r = 0; r < kSurfPatch; ++r) {
    uint32_t sums[kMaxSide];
    sumDown(window, spans[r], unit, sums);
    for (int c = 0; c < kSurfPatch; ++c) {
      const Span &cols = spans[c];
      uint32_t between = 0;
      for (int x = cols.first + 1; x < cols.last; ++x) between += sums[x];
      totals[r][c] = cols.firstWeight * sums[cols.first] + unit * between + cols.lastWeight * sums[cols.last];
    }
  }
  for (int r = 0; r < kSurfPatch; ++r) {
    uint8_t *const pixels = patch.row(r);
    for (int c = 0; c < kSurfPatch; ++c) {
      const auto mean = static_cast<uint32_t>(static_cast<float>(totals[r][c]) * scale);  // about 255 unit² at most
      // Adds half of unit² before the shift: with 8 bits, 32768 before a shift by 16. Weights are
      // rounded one by one and may add up to slightly more than the ratio, hence the limit of 255.
      pixels[c] = std::min<uint32_t>((mean + unit * unit / 2) >> 2 * unitBits, 255);
    }
  }
}

}  // namespace algutils
