// A patch of a fixed size for each region of a feature map: every bin is the mean of bilinear samples on a grid.
#define ALG_LOG_TAG "vorpane"

#include <optional>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/detection/detection.h"
#include "algutils/src/algutils/common/detection/roi_axis.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace {

using Param = zqyra_alg_utils_roialign_param_tag;
using Input = yra::MatrixView<const float>;

template <class T>
int64_t floatStep(const yra::MatrixView<T> &view, int dimension) {
  return view.step(dimension) / int64_t{sizeof(float)};
}

// The two neighbours of a sample along one axis, in floats from the first.
struct Tap {
  int64_t low, high;
  float lowWeight, highWeight;
};

// A region along one axis of the map.
class Axis : public yra::RoiAxis {
 public:
  Axis(const Param &param, int bins, int size, int64_t step, float first, float last)
      : RoiAxis(param, bins, size, first * param.spatial_scale,
                std::fma(last, param.spatial_scale, -(first * param.spatial_scale))),
        lastCell_(size - 1),
        step_(step) {}

  // None outside the map.
  std::optional<Tap> tap(int bin, int sample) const {
    const auto at = place(bin, sample);
    if (!at) return std::nullopt;
    return Tap{at->cell * step_, std::min(at->cell + 1, lastCell_) * step_, 1 - at->fraction, at->fraction};
  }

 private:
  const int lastCell_;
  const int64_t step_;
};

// Top left, top right, bottom left, bottom right.
struct Sample {
  int64_t positions[4];
  float weights[4];
};

// Where the patches go, in floats.
struct Patches {
  float *data;
  int64_t regionStep, channelStep, rowStep, colStep;
};

// Finds the samples of a region once, and takes them from every channel.
struct Pooling {
  void findSamples(const Axis &y, const Axis &x);
  template <int kChannels>
  void pool(const float *plane, const Patches &patches, float *patch) const;

  const Param &param;
  const int64_t planeStep;
  Sample *samples = nullptr;  // those inside the map, bin by bin
  const Sample **binEnds = nullptr;
  float samplesOfBin = 0;  // with those outside
};

void Pooling::findSamples(const Axis &y, const Axis &x) {
  samplesOfBin = static_cast<float>(int64_t{y.samples()} * x.samples());
  Sample *sample = samples;
  for (int bin = 0; bin < param.pooled_h * param.pooled_w; ++bin) {
    for (int iy = 0; iy < y.samples(); ++iy) {
      const auto row = y.tap(bin / param.pooled_w, iy);
      for (int ix = 0; row && ix < x.samples(); ++ix) {
        const auto col = x.tap(bin % param.pooled_w, ix);
        if (!col) continue;
        *sample++ = {{row->low + col->low, row->low + col->high, row->high + col->low, row->high + col->high},
                     {row->lowWeight * col->lowWeight, row->lowWeight * col->highWeight,
                      row->highWeight * col->lowWeight, row->highWeight * col->highWeight}};
      }
    }
    binEnds[bin] = sample;
  }
}

// Several channels side by side: they share the loads of a sample, and their sums do not wait for each other.
template <int kChannels>
void Pooling::pool(const float *plane, const Patches &patches, float *patch) const {
  const Sample *sample = samples;
  const Sample *const *end = binEnds;
  for (int row = 0; row < param.pooled_h; ++row) {
    for (int col = 0; col < param.pooled_w; ++col, ++end) {
      float sums[kChannels] = {};
      for (; sample != *end; ++sample) {
        const auto &[p, w] = *sample;
        for (int c = 0; c < kChannels; ++c) {
          const float *const f = plane + c * planeStep;
          sums[c] += std::fma(w[3], f[p[3]], std::fma(w[2], f[p[2]], std::fma(w[0], f[p[0]], f[p[1]] * w[1])));
        }
      }
      float *const bin = patch + row * patches.rowStep + col * patches.colStep;
      for (int c = 0; c < kChannels; ++c) bin[c * patches.channelStep] = sums[c] / samplesOfBin;
    }
  }
}

// A row of five values begins with its image.
bool hasImages(const Input &rois) {
  return rois.size(1) == 5;
}

bool areRegionsOf(yra::Where where, const Input &rois, int count, int images) {
  if (rois.size(1) < 4) {
    ALG_LOG_ERR_AT(where, "a region needs 4 values, not %d\n", rois.size(1));
    return false;
  }
  for (int r = 0; hasImages(rois) && r < count; ++r) {
    const double image = *rois.at(r);
    if (image > -1 && image < images) continue;
    ALG_LOG_ERR_AT(where, "region %d is of image %g, and there are %d\n", r, image, images);
    return false;
  }
  return true;
}

// In a matrix of the patches' shape by its steps; in any other one after the other. Null data: there is no room.
Patches openPatches(yra::Where where, kepo_matrix_t dst, int count, int channels, const Param &param) {
  const bool hasRows = count <= KEPO_Matrix_Size(dst, 0);
  const auto view = hasRows ? yra::writeFirstRows<float>(dst, count) : yra::MatrixView<float>();
  if (hasRows && !view) return {};
  if (view && view.ndims() == 4 && view.size(1) == channels && view.size(2) == param.pooled_h &&
      view.size(3) == param.pooled_w) {
    return {view.data(), floatStep(view, 0), floatStep(view, 1), floatStep(view, 2), floatStep(view, 3)};
  }
  const int64_t bins = param.pooled_h * param.pooled_w;
  if (view && yra::elementsInARow(view) / (bins * channels) >= count)
    return {view.data(), bins * channels, bins, param.pooled_w, 1};
  ALG_LOG_ERR_AT(where, "the result needs room for %d x %d x %d x %d values\n", count, channels, param.pooled_h,
                 param.pooled_w);
  yra::clearRows(dst);
  return {};
}

}  // namespace

int AlgUtilsACCUnit::RoiAlign(const kepo_matrix_t *src, kepo_matrix_t dst,
                              const zqyra_alg_utils_roialign_param_tag *roi_align_param) {
  const Param &param = *roi_align_param;
  yra::clearRows(dst);
  int32_t start = 0, count = 0;
  if (KEPO_Matrix_GetActiveRange(src[1], 0, &start, &count) != 0) {
    ALG_LOG_ERR("Matrix_GetActiveRange failed\n");
    return -1;
  }
  const Input map = yra::readView<float>(src[0]), rois = yra::readView<float>(src[1]);
  if (!map || !rois || !areRegionsOf(YRA_HERE, rois, count, map.size(0))) return -1;
  const int channels = map.size(1), height = map.size(2), width = map.size(3);

  Pooling pooling{param, floatStep(map, 1)};
  const uint64_t bins = param.pooled_h * param.pooled_w;
  const uint64_t samples =
      bins * Axis::samplesPerBin(param, param.pooled_h, height) * Axis::samplesPerBin(param, param.pooled_w, width);
  if (!yra::takeScratch(*this, yra::span(pooling.samples, samples), yra::span(pooling.binEnds, bins))) return -1;
  const Patches patches = openPatches(YRA_HERE, dst, count, channels, param);
  if (!patches.data) return -1;

  constexpr int kTogether = 4;
  for (int r = 0; r < count; ++r) {
    const int image = hasImages(rois) ? static_cast<int>(*rois.at(r)) : 0;
    const auto corner = [&](int i) { return *rois.at(r, hasImages(rois) ? i + 1 : i); };
    pooling.findSamples(Axis(param, param.pooled_h, height, floatStep(map, 2), corner(1), corner(3)),
                        Axis(param, param.pooled_w, width, floatStep(map, 3), corner(0), corner(2)));
    const auto patch = [&](int channel) {
      return patches.data + r * patches.regionStep + channel * patches.channelStep;
    };
    int c = 0;
    for (; c + kTogether <= channels; c += kTogether) pooling.pool<kTogether>(map.at(image, c), patches, patch(c));
    for (; c < channels; ++c) pooling.pool<1>(map.at(image, c), patches, patch(c));
  }
  return 0;
}
