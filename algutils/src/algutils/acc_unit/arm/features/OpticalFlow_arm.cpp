// The three steps of a level of the Lucas-Kanade tracker. Unlike the portable ones, the derivatives repeat the edge of
// the picture, and windows up to 15 x 15 are summed in four integers, by column modulo 4.
#include "algutils/include/numbers.h"
#include "algutils/src/algutils/acc_unit/arm/blocks.h"
#include "algutils/src/algutils/acc_unit/arm/filter/RowPipeline_arm.h"
#include "algutils/src/algutils/common/optical_flow/PyrLKTracker.h"

namespace {

using namespace yra::arm;
using namespace yra::flow;
using yra::ImagePlane;

// Follows points from one picture to the next with the portable tracker, three of whose steps are
// overridden here. downsample() halves a picture, calcDeriv() turns one into interleaved x and y
// derivatives, and trackLevel() picks a LaneWindow by the width of the window. A LaneWindow holds
// the blended samples of one point, so sample() has to fill it before compare() sets another
// picture against it. Both fall back to the portable Window, which works on the same arrays, where
// a vector load could leave the plane.
constexpr int kBlock = 16;

// Makes two rows from three: the column sum weighted 3, 10, 3, which is at most 16 * 255 = 4080
// and fits 16 bits, and the sample below minus the one above. Only whole blocks of 16 are
// computed, so n = 37 would leave 5 columns unwritten.
void smoothAndDifferenceColumns(const RowTable *inputs, const RowTable *outputs, int x0, int y, int n, void *) {
  const uint8_t *const above = inputs[0][y - 1], *const row = inputs[0][y], *const below = inputs[0][y + 1];
  int16_t *const smooth = rowOf<int16_t>(outputs[0], y), *const diff = rowOf<int16_t>(outputs[1], y);
#pragma GCC ivdep
  for (int64_t x = x0; x < x0 + (n & -kBlock); ++x) {
    const int up = above[x], down = below[x];
    smooth[x] = (up + down) * 3 + row[x] * 10;
    diff[x] = down - up;
  }
}

// Finishes both derivatives from the rows of smoothAndDifferenceColumns(), x first and y second in
// each pair. It reads one column to either side, so the inputs must reach past both edges. Neither
// derivative leaves -4080 to 4080.
void differenceAndSmoothRows(const RowTable *inputs, const RowTable *outputs, int x0, int y, int n, void *) {
  const int16_t *const smooth = rowOf<int16_t>(inputs[0], y), *const diff = rowOf<int16_t>(inputs[1], y);
  int16_t *const pairs = rowOf<int16_t>(outputs[0], y);
#pragma GCC ivdep
  for (int64_t x = x0; x < x0 + (n & -kBlock); ++x) {
    pairs[2 * x] = smooth[x + 1] - smooth[x - 1];
    pairs[2 * x + 1] = (diff[x - 1] + diff[x + 1]) * 3 + diff[x] * 10;
  }
}

constexpr RowKernelFn pyrlk_deriv_kernels_arm[] = {smoothAndDifferenceColumns, differenceAndSmoothRows};

// Sixty products of a difference and a derivative stay below 2^31.
using LaneSums = int32_t __attribute__((vector_size(16)));

// The lanes become floats before they are added, because their integer sum could overflow: 60
// squares of 4080 make 998784000 in one lane, and four such lanes exceed 2^31.
float total(LaneSums sums) {
  return static_cast<float>(sums[0]) + static_cast<float>(sums[1]) + static_cast<float>(sums[2]) +
         static_cast<float>(sums[3]);
}

#if defined(__ARM_NEON)
// A row of samples in halves of eight, and the same from its second sample on.
template <int kHalves>
struct SampleRow {
  int16x8_t left[kHalves], right[kHalves];

  void shift() {
    // The last half has no successor, so its own first sample lands in its last lane. That lane is
    // no true neighbour, which is why 16 samples serve at most 15 columns.
    for (int i = 0; i < kHalves; ++i) right[i] = vextq_s16(left[i], left[kHalves - 1], 1);
  }
  void loadBytes(const uint8_t *from) {
    for (int i = 0; i < kHalves; ++i) left[i] = vreinterpretq_s16_u16(vmovl_u8(vld1_u8(from + 8 * i)));
    shift();
  }
  static void loadPairs(const int16_t *from, SampleRow &first, SampleRow &second) {
    for (int i = 0; i < kHalves; ++i) {
      const int16x8x2_t pairs = vld2q_s16(from + 16 * i);
      first.left[i] = pairs.val[0];
      second.left[i] = pairs.val[1];
    }
    first.shift();
    second.shift();
  }
};

// Blends eight places from four neighbours each, weighted in the order top left, top right, bottom
// left, bottom right. The sums stay in 32 bits, and only the last step rounds and narrows them.
template <int kShift, class Row>
int16x8_t blendHalf(int16x4_t weights, const Row &top, const Row &bottom, int i) {
  int32x4_t low = vmull_lane_s16(vget_low_s16(top.left[i]), weights, 0);
  int32x4_t high = vmull_high_lane_s16(top.left[i], weights, 0);
  low = vmlal_lane_s16(low, vget_low_s16(top.right[i]), weights, 1);
  high = vmlal_high_lane_s16(high, top.right[i], weights, 1);
  low = vmlal_lane_s16(low, vget_low_s16(bottom.left[i]), weights, 2);
  high = vmlal_high_lane_s16(high, bottom.left[i], weights, 2);
  low = vmlal_lane_s16(low, vget_low_s16(bottom.right[i]), weights, 3);
  high = vmlal_high_lane_s16(high, bottom.right[i], weights, 3);
  return vrshrn_high_n_s32(vrshrn_n_s32(low, kShift), high, kShift);
}

LaneSums addProducts(LaneSums sums, int16x8_t a, int16x8_t b) {
  return vmlal_high_s16(vmlal_s16(sums, vget_low_s16(a), vget_low_s16(b)), a, b);
}
#endif

// A window of up to 8 kHalves - 1 columns. The derivatives behind its last column are 0, so those lanes add nothing.
template <int kHalves>
class LaneWindow {
 public:
  static constexpr int kMostSide = 15, kStride = kMostSide + 1;

  explicit LaneWindow(Size size) : window_{size, kStride, intensity_, dx_, dy_} {}

  // The image alone is tested for its end, so the derivatives must cover at least the same rows
  // and columns.
  Gradients sample(const ImagePlane &image, const ImagePlane &derivatives, const Placement &at) {
    if (readsPastEnd(image, at)) return window_.sample(image, derivatives, at);
    LaneSums xx{}, xy{}, yy{};
#if defined(__ARM_NEON)
    const int16x4_t weights = vld1_s16(at.weights);
    const uint8_t *bytes = image.row(at.y) + at.x, *pairs = derivatives.row(at.y) + 4 * at.x;
    const int64_t byteStep = image.step, pairStep = derivatives.step;
    // Lanes of the last half inside the window become all ones, the others 0. With two halves, a
    // width of 11 gives 11 - 8 = 3, so lanes 0 to 2 are negative and are kept.
    const int16x8_t beyond =
        int16x8_t{0, 1, 2, 3, 4, 5, 6, 7} - static_cast<int16_t>(window_.size.x - 8 * (kHalves - 1));
    const int16x8_t lastHalf = beyond < 0;
    SampleRow<kHalves> top[3], bottom[3];
    const auto loadRows = [&](SampleRow<kHalves> *rows) {
      rows[0].loadBytes(bytes);
      SampleRow<kHalves>::loadPairs(reinterpret_cast<const int16_t *>(pairs), rows[1], rows[2]);
      bytes += byteStep;
      pairs += pairStep;
    };
    loadRows(top);
    for (int64_t row = 0, end = window_.size.y * kStride; row < end; row += kStride) {
      loadRows(bottom);
      for (int i = 0; i < kHalves; ++i) {
        int16x8_t ix = blendHalf<kDerivativeShift>(weights, top[1], bottom[1], i);
        int16x8_t iy = blendHalf<kDerivativeShift>(weights, top[2], bottom[2], i);
        if (i == kHalves - 1) ix &= lastHalf, iy &= lastHalf;
        vst1q_s16(intensity_ + row + 8 * i, blendHalf<kIntensityShift>(weights, top[0], bottom[0], i));
        vst1q_s16(dx_ + row + 8 * i, ix);
        vst1q_s16(dy_ + row + 8 * i, iy);
        xx = addProducts(xx, ix, ix);
        xy = addProducts(xy, ix, iy);
        yy = addProducts(yy, iy, iy);
      }
      // The lower row is the upper one of the next turn, so a window of 15 rows loads 16, each
      // once.
      for (int k = 0; k < 3; ++k) top[k] = bottom[k];
    }
#else
    window_.sample(image, derivatives, at);
    for (int i = 0; i < window_.size.y * kStride; ++i) {
      xx[i % 4] += dx_[i] * dx_[i];
      xy[i % 4] += dx_[i] * dy_[i];
      yy[i % 4] += dy_[i] * dy_[i];
    }
#endif
    return {total(xx), total(xy), total(yy)};
  }

  // Sums the brightness difference times dx and times dy, against what the last sample() left.
  // Either route reads the same arrays, so the two calls may take different routes for one point.
  Mismatch compare(const ImagePlane &next, const Placement &at) const {
    if (readsPastEnd(next, at)) return window_.compare(next, at);
    LaneSums x{}, y{};
#if defined(__ARM_NEON)
    const int16x4_t weights = vld1_s16(at.weights);
    const uint8_t *bytes = next.row(at.y) + at.x;
    SampleRow<kHalves> top, bottom;
    top.loadBytes(bytes);
    for (int64_t row = 0, end = window_.size.y * kStride; row < end; row += kStride, top = bottom) {
      bottom.loadBytes(bytes += next.step);
      for (int i = 0; i < kHalves; ++i) {
        const int16x8_t difference =
            blendHalf<kIntensityShift>(weights, top, bottom, i) - vld1q_s16(intensity_ + row + 8 * i);
        x = addProducts(x, difference, vld1q_s16(dx_ + row + 8 * i));
        y = addProducts(y, difference, vld1q_s16(dy_ + row + 8 * i));
      }
    }
#else
    window_.forEachDifference(next, at, [&](int column, int difference, int ix, int iy) {
      x[column % 4] += difference * ix;
      y[column % 4] += difference * iy;
    });
#endif
    return {total(x), total(y)};
  }

 private:
  // Whether the plane ends within 16 pixels of the start of the row below the window.
  bool readsPastEnd(const ImagePlane &plane, const Placement &at) const {
    // Pixels are counted as if rows had no padding. In a plane of 640 x 480, a window 15 high at y
    // = 464 also needs row 479, where x = 625 leaves 15 pixels and so takes the portable route.
    // Loads that merely run over the end of an earlier row are let through.
    return int64_t{plane.rows - at.y - window_.size.y} * plane.cols - at.x < kStride;
  }

  // These start as zeros because whole halves are multiplied, even the lanes behind the last
  // column. window_ works through pointers to them, so a copied LaneWindow would write into the
  // arrays of its source.
  int16_t intensity_[kMostSide * kStride] = {}, dx_[kMostSide * kStride] = {}, dy_[kMostSide * kStride] = {};
  Window window_;
};

class PyrLKTrackerArm : public PyrLKTracker {
 public:
  using PyrLKTracker::PyrLKTracker;

#if defined(__ARM_NEON)
  void downsample(const ImagePlane &src, const ImagePlane &dst) override {
    if (dst.cols < kBlock) return PyrLKTracker::downsample(src, dst);
    for (int64_t y = 0; y < dst.rows; ++y) {
      const uint8_t *const top = src.row(2 * y), *const bottom = src.row(2 * y + 1);
      uint8_t *const out = dst.row(y);
      coverWithBlocks<kBlock>(dst.cols, [=](int64_t x) {
        // Adds the 2 x 2 pixels behind each result in 16 bits. The shift below divides by 4 with
        // rounding: 10, 11, 12 and 13 make 46, and (46 + 2) / 4 gives 12.
        const auto sums = [=](int64_t at) { return vpadalq_u8(vpaddlq_u8(vld1q_u8(top + at)), vld1q_u8(bottom + at)); };
        vst1q_u8(out + x, vrshrn_high_n_u16(vrshrn_n_u16(sums(2 * x), 2), sums(2 * x + kBlock), 2));
      });
    }
  }
#endif

  int calcDeriv(const ImagePlane &image, const ImagePlane &derivatives) override {
    constexpr RowPipelineInputDesc kColumn{1, 1, 3, 0, 1, ZQYRA_ALG_UTILS_BORDER_REPLICATE};
    constexpr RowPipelineInputDesc kRow{2, 3, 1, 1, 0, ZQYRA_ALG_UTILS_BORDER_REPLICATE};
    // The two outputs of the first stage, smooth and diff, are the two inputs of the second, which
    // writes one pair of 4 bytes for each pixel.
    const RowPipelineStageDesc stages[] = {{pyrlk_deriv_kernels_arm[0], kBlock, nullptr, {kColumn}, {2, 2}},
                                           {pyrlk_deriv_kernels_arm[1], kBlock, nullptr, {kRow, kRow}, {4}}};
    if (derivatives.step > INT32_MAX) return -1;
    const void *const src = image.data;
    void *const dst = derivatives.data;
    const int srcStep = image.step, dstStep = derivatives.step;
    return RowPipeline(stages).run(&src, &srcStep, 1, &dst, &dstStep, 1, image.cols, image.rows);
  }

  void trackLevel(const Level &level, const Tracks &tracks) override {
    if (std::max(winSize.x, winSize.y) > LaneWindow<2>::kMostSide) return PyrLKTracker::trackLevel(level, tracks);
    // One half yields 7 good columns, so a width of 8 already needs two: its last column blends in
    // the ninth sample.
    if (winSize.x < 8) {
      LaneWindow<1> window(winSize);
      trackPoints(level, tracks, window);
    } else {
      LaneWindow<2> window(winSize);
      trackPoints(level, tracks, window);
    }
  }
};

}  // namespace

int AlgUtilsACCUnit_ARM::OpticalFlowPyrLK(const kepo_matrix_t *prev_img, const kepo_matrix_t *next_img,
                                          kepo_matrix_t prev_pts, kepo_matrix_t next_pts, kepo_matrix_t status,
                                          kepo_matrix_t err, zqyra_alg_utils_opticalflow_pyrlk_param_tag *ctrl) {
  return PyrLKTrackerArm(*this, *ctrl).calc(prev_img, next_img, prev_pts, next_pts, status, err);
}
