// ROI align on four channels at once: they are packed pixel by pixel, so that a corner of a sample is one load. A
// packed plane serves all regions of its image, and the taps of a region all channels.
#include <algorithm>
#include <cstdio>

#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/acc_unit/arm/blocks.h"
#include "algutils/src/algutils/common/detection/roi_axis.h"
#include "algutils/src/algutils/common/float4.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace {

using namespace yra::arm;
using namespace yra::float4;
using yra::RoiAxis;
using Param = RoiAxis::Param;
using Input = yra::MatrixView<const float>;

// Pools regions of a feature map into patches of fixed size by averaging bilinear samples, for
// four channels at a time. Pooling first turns the corners of the regions into taps, which are
// pairs of weights with byte offsets, kept apart for y and x. Then, image by image and four
// channels by four, it packs the map into one plane, pools the regions of that image from it into
// a patch, and unpacks the patch into the result. Plane, patch and tables are scratch memory of
// the unit, so takeMemory() must succeed before findTaps(), and findTaps() must run before
// poolImage().
constexpr int kLanes = 4;

// Lanes without a channel repeat the last one.
template <class T>
struct Channels {
  // The step is in elements and count is at least 1. With two channels the rows are 0, 1, 1, 1:
  // packing reads only existing channels, and unpacking writes channel 1 three times with equal
  // values.
  Channels(T *first, int count, int64_t step) {
    for (int k = 0; k < kLanes; ++k) rows[k] = first + std::min(k, count - 1) * step;
  }
  T *rows[kLanes];
};

void roialign_pack4_arm(Float4 *packed, const Channels<const float> channels, int64_t count) {
  const auto [a, b, c, d] = channels.rows;
  int64_t i = 0;
#if defined(__ARM_NEON)
  constexpr int kAhead = 192 / sizeof(float);
  for (; i + 16 <= count; i += 16) {
    // A round takes 16 floats, or 64 bytes, of each row, so one prefetch per row and round keeps
    // 192 bytes ahead.
    for (const float *row : channels.rows) __builtin_prefetch(row + i + kAhead);
    for (int64_t at = i; at < i + 16; at += 4) {
      const float32x4x4_t square{{vld1q_f32(a + at), vld1q_f32(b + at), vld1q_f32(c + at), vld1q_f32(d + at)}};
      vst4q_f32(reinterpret_cast<float *>(packed + at), square);
    }
  }
#endif
  for (; i < count; ++i) packed[i] = Float4{a[i], b[i], c[i], d[i]};
}

void roialign_unpack4_arm(const Channels<float> channels, const Float4 *packed, int64_t count) {
  int64_t i = 0;
#if defined(__ARM_NEON)
  // Seven pixels are done as blocks at 0 and 3; pixel 3 is stored twice with the same values.
  // Fewer than four are left to the loop below.
  i = coverWithBlocks<4>(count, [=](int64_t at) {
    const float32x4x4_t square = vld4q_f32(reinterpret_cast<const float *>(packed + at));
    for (int k = 0; k < kLanes; ++k) vst1q_f32(channels.rows[k] + at, square.val[k]);
  });
#endif
  for (; i < count; ++i) {
    for (int k = 0; k < kLanes; ++k) channels.rows[k][i] = packed[i][k];
  }
}

// The two neighbours of a sample along one axis: their weights in the lanes 0 and 1, and the first one's place in bytes
// of the packed plane.
struct Tap {
  Float4 weights;
  int64_t offset;
};

// Those of its samples along one axis that lie on the map.
struct Bin {
  // A range within the shared array of taps. It is empty when no sample lies on the map, and the
  // bin then becomes 0.
  const Tap *begin, *end;
};

struct Region {
  int image;
  float share;      // of a sample in its bin
  const Bin *bins;  // along y, then along x
};

class Pooling {
 public:
  // The pitch is at least 2, so that a map of width 1 has room for a second neighbour. The views
  // are held by reference and must outlive this object.
  Pooling(const Param &param, const Input &map, const Input &rois, yra::ActiveRange range)
      : param_(param),
        map_(map),
        rois_(rois),
        range_(range),
        height_(map.size(2)),
        width_(map.size(3)),
        pitch_(std::max(width_, 2)) {}

  bool imagesExist() const {
    for (int i = 0; i < range_.length; ++i) {
      if (imageOf(i) < 0 || imageOf(i) >= map_.size(0)) return false;
    }
    return true;
  }

  // Counts one tap for each sample, an upper bound because samples off the map get none. Keeping
  // the axes apart keeps this small: 7 x 7 bins with 2 x 2 samples need 14 + 14 taps, not 196.
  bool takeMemory(AlgUtilsACCUnit &unit) {
    uint64_t taps = 0;
    for (int i = 0; i < range_.length; ++i) {
      taps += uint64_t{1} * param_.pooled_h * down(i).samples() + uint64_t{1} * param_.pooled_w * across(i).samples();
    }
    const uint64_t regions = range_.length;
    return takeScratch(unit, yra::span(plane_, pitch_ * std::max(height_, 2)),
                       yra::span(patch_, param_.pooled_h * param_.pooled_w), yra::span(regions_, regions),
                       yra::span(bins_, regions * (param_.pooled_h + param_.pooled_w)), yra::span(taps_, taps));
  }

  // Runs once, since bins_ and taps_ move on and are not set back.
  void findTaps() {
    for (int i = 0; i < range_.length; ++i) {
      const RoiAxis y = down(i), x = across(i);
      // bins_ is stored before addBins() moves it, so it points to the region's first row. The
      // share counts samples off the map too: with 2 x 2 samples it is 0.25 even if only one of
      // them lies on the map.
      regions_[i] = {imageOf(i), 1 / static_cast<float>(int64_t{y.samples()} * x.samples()), bins_};
      // Offsets along y are whole packed rows and those along x whole pixels, so their sum is the
      // place of a sample's top left corner.
      addBins(y, param_.pooled_h, height_, pitch_ * sizeof(Float4));
      addBins(x, param_.pooled_w, width_, sizeof(Float4));
    }
  }

  void poolImage(int image, const yra::MatrixView<float> &dst) const {
    const auto isOfImage = [image](const Region &region) { return region.image == image; };
    // Spares the packing of an image that no region uses.
    if (std::none_of(regions_, regions_ + range_.length, isOfImage)) return;
    for (int first = 0; first < map_.size(1); first += kLanes) {
      const int channels = std::min(kLanes, map_.size(1) - first);
      pack(image, first, channels);
      for (int i = 0; i < range_.length; ++i) {
        if (!isOfImage(regions_[i])) continue;
        pool(regions_[i]);
        unpack(dst, range_.start + i, first, channels);
      }
    }
  }

 private:
  // A row of five values begins with its image.
  bool hasImages() const { return rois_.size(1) == 5; }
  int imageOf(int i) const { return hasImages() ? yra::saturate<int32_t>(*rois_.at(range_.start + i)) : 0; }
  // The corners are x, y, x, y; a leading image number moves them on by one.
  float corner(int i, int k) const { return *rois_.at(range_.start + i, k + hasImages()); }

  RoiAxis across(int i) const {
    const float start = param_.spatial_scale * corner(i, 0);
    // The fused form rounds once, while down() writes a product and a difference. Making them
    // alike can change the last bit of a result.
    return {param_, param_.pooled_w, width_, start, std::fma(param_.spatial_scale, corner(i, 2), -start)};
  }
  RoiAxis down(int i) const {
    const float start = param_.spatial_scale * corner(i, 1);
    return {param_, param_.pooled_h, height_, start, param_.spatial_scale * corner(i, 3) - start};
  }

  // The last cell is reached as the second of two.
  void addBins(const RoiAxis &axis, int count, int size, int64_t step) {
    for (int bin = 0; bin < count; ++bin) {
      const Tap *const begin = taps_;
      for (int sample = 0; sample < axis.samples(); ++sample) {
        const auto place = axis.place(bin, sample);
        if (!place) continue;
        // With size 10, cell 9 becomes the pair 8 and 9 with the weights 0 and 1, so cell 10 is
        // not read. With size 1 the offset is 0 and the second neighbour is the copy that pack()
        // makes.
        const auto [cell, fraction] = *place;
        *taps_++ =
            cell == size - 1 ? Tap{{0, 1}, std::max(size - 2, 0) * step} : Tap{{1 - fraction, fraction}, cell * step};
      }
      *bins_++ = {begin, taps_};
    }
  }

  // A single row or column is doubled.
  void pack(int image, int first, int channels) const {
    const auto rowOfMap = [&](int y) { return Channels(map_.at(image, first, y), channels, map_.step(1) / 4); };
    // Without gaps between the rows the plane is packed as one run. A width of 1 fails the second
    // test, as its packed rows are wider than those of the map.
    if (map_.step(2) == pitch_ * 4 && width_ == pitch_) {
      roialign_pack4_arm(plane_, rowOfMap(0), pitch_ * height_);
    } else {
      for (int y = 0; y < height_; ++y) roialign_pack4_arm(plane_ + y * pitch_, rowOfMap(y), width_);
    }
    // Columns are doubled before rows, so that a map of 1 x 1 fills all four pixels of its plane.
    for (int y = 0; width_ == 1 && y < height_; ++y) plane_[y * pitch_ + 1] = plane_[y * pitch_];
    if (height_ == 1) std::copy_n(plane_, pitch_, plane_ + pitch_);
  }

  [[gnu::noinline]] void pool(const Region region) const {
    const auto *const plane = reinterpret_cast<const uint8_t *>(plane_);
    const int64_t pitch = pitch_;
    // The bins along x follow those along y directly, so the first column also ends the rows.
    const Bin *const columns = region.bins + param_.pooled_h, *const end = columns + param_.pooled_w;
    Float4 *out = patch_;
    for (const Bin *row = region.bins; row != columns; ++row) {
      const Bin down = *row;
      for (const Bin *column = columns; column != end; ++column) {
        Float4 sum = {};
        for (const Tap *y = down.begin; y != down.end; ++y) {
          const uint8_t *const line = plane + y->offset;
          const Float4 wy = y->weights;
          for (const Tap *x = column->begin; x != column->end; ++x) {
            const Float4 *const top = reinterpret_cast<const Float4 *>(line + x->offset), *const bottom = top + pitch;
            const Float4 wx = x->weights;
            // Each column is blended along y, then weighted along x. Top 4 and 8 over bottom 12
            // and 16, with the weights 0.75 and 0.25 along y, give 6 and 10; halves along x make
            // 8.
            for (int k = 0; k < 2; ++k) sum = fma4(fma4(bottom[k], splat(wy[1]), top[k] * wy[0]), splat(wx[k]), sum);
          }
        }
        *out++ = sum * region.share;
      }
    }
  }

  void unpack(const yra::MatrixView<float> &dst, int region, int first, int channels) const {
    const int rows = param_.pooled_h, cols = param_.pooled_w;
    const auto rowOfPatch = [&](int y) { return Channels(dst.at(region, first, y), channels, dst.step(1) / 4); };
    // A patch whose rows lie without gaps in the result is written as one run.
    if (dst.step(2) == cols * 4) return roialign_unpack4_arm(rowOfPatch(0), patch_, rows * cols);
    for (int y = 0; y < rows; ++y) roialign_unpack4_arm(rowOfPatch(y), patch_ + y * cols, cols);
  }

  const Param param_;
  const Input &map_, &rois_;
  const yra::ActiveRange range_;
  const int height_, width_;
  const int64_t pitch_;  // pixels of a packed row
  Float4 *plane_ = nullptr, *patch_ = nullptr;
  Region *regions_ = nullptr;
  Bin *bins_ = nullptr;  // these two move on while they are filled
  Tap *taps_ = nullptr;
};

// The result may have rows to spare, as the input of a network behind it does.
bool shapesFit(kepo_matrix_t map, kepo_matrix_t rois, kepo_matrix_t dst, const Param &param) {
  const int values = KEPO_Matrix_Size(rois, 1);
  const int patch[] = {KEPO_Matrix_Size(map, 1), param.pooled_h, param.pooled_w};
  // The number of dimensions is tested before the three sizes behind the first are compared, so a
  // result with fewer dimensions ends the test early.
  return KEPO_Matrix_Size(map, 0) >= 1 && (values == 4 || values == 5) && KEPO_Matrix_Ndims(dst) == 4 &&
         KEPO_Matrix_Size(dst, 0) >= KEPO_Matrix_Size(rois, 0) &&
         std::equal(patch, patch + 3, KEPO_Matrix_Sizes(dst) + 1);
}

// The vector loads and stores take neighbouring floats, so other steps go to the base class.
bool hasDenseRows(kepo_matrix_t matrix) {
  return KEPO_Matrix_Stepi(matrix, 3) == sizeof(float);
}

}  // namespace

// The active regions go to the rows of the same index, which become the active ones.
int AlgUtilsACCUnit_ARM::RoiAlign(const kepo_matrix_t *src, kepo_matrix_t dst,
                                  const zqyra_alg_utils_roialign_param_tag *roi_align_param) {
  if (!shapesFit(src[0], src[1], dst, *roi_align_param)) return -1;
  if (!hasDenseRows(src[0]) || !hasDenseRows(dst)) return AlgUtilsACCUnit::RoiAlign(src, dst, roi_align_param);
  const Input map = yra::readView<float>(src[0]), rois = yra::readView<float>(src[1]);
  if (!map || !rois) return -1;
  const yra::ActiveRange range = yra::activeRange(src[1], 0);
  Pooling pooling(*roi_align_param, map, rois, range);
  // A region of an image that does not exist would match no pass of the loop below, and its patch
  // would stay unwritten.
  if (!pooling.imagesExist()) {
    printf("[RoiAlign] Invalid ROI batch!\n");
    return -1;
  }
  // Comes before the result is opened for writing, so a lack of memory leaves its active range as
  // it was.
  if (!pooling.takeMemory(*this)) return -1;
  const auto patches = yra::writeView<float>(dst);
  if (!patches || KEPO_Matrix_SetActiveRange(dst, 0, range.start, range.length) != 0) return -1;
  pooling.findTaps();
  for (int image = 0; image < map.size(0); ++image) pooling.poolImage(image, patches);
  return 0;
}
