#define ALG_LOG_TAG "vorpane"
#include <algorithm>
#include <cmath>

#include "algutils/include/alg_log.h"
#include "algutils/include/img_preprocess.h"
#include "algutils/include/numbers.h"
#include "algutils/src/imgpreprocess/common/plane_resize.h"
#include "algutils/src/imgpreprocess/common/work_array.h"

namespace {

using yra::PlaneResize;

// Source pixels for one of the destination.
struct Scales {
  float x, y;

  explicit Scales(const PlaneResize<uint8_t> &p)
      : x(static_cast<float>(p.srcWidth) / static_cast<float>(p.dstWidth)),
        y(static_cast<float>(p.srcHeight) / static_cast<float>(p.dstHeight)) {}

  bool enlarge() const { return x < 1 || y < 1; }
};

// The source positions under a destination position. The first and the last count with the part that is covered.
struct Cover {
  uint32_t begin, end;
  float first, last;

  float weight(uint32_t at) const { return at == begin ? first : at + 1 == end ? last : 1; }
};

Cover coverOf(size_t position, float scale, size_t srcSize) {
  const float from = position * scale, to = (position + 1) * scale;
  const auto begin = static_cast<uint32_t>(from);
  const uint32_t end = std::min<size_t>(std::ceil(to), srcSize);
  return {begin, end, 1 - (from - begin), to - (static_cast<float>(end) - 1)};
}

// What the source pixels under a destination pixel have come to so far.
template <int kChannels>
struct Mean {
  float sum[kChannels];
  float total;
};

template <int kChannels>
void addRow(const uint8_t *row, float rowWeight, const Cover *columns, size_t count, Mean<kChannels> *means) {
  for (size_t i = 0; i < count; ++i) {
    const Cover column = columns[i];
    Mean<kChannels> mean = means[i];
    for (uint32_t x = column.begin; x < column.end; ++x) {
      const float weight = rowWeight * column.weight(x);
      for (int k = 0; k < kChannels; ++k) mean.sum[k] = std::fma(row[x * kChannels + k], weight, mean.sum[k]);
      mean.total += weight;
    }
    means[i] = mean;
  }
}

template <int kChannels>
bool resizePlane(const PlaneResize<uint8_t> &p, const Scales &scales) {
  static thread_local yra::WorkArray<Cover> covers;
  static thread_local yra::WorkArray<Mean<kChannels>> work;
  Cover *const columns = covers.get(p.dstWidth);
  Mean<kChannels> *const means = work.get(p.dstWidth);
  if (!columns || !means) return false;
  for (size_t x = 0; x < p.dstWidth; ++x) columns[x] = coverOf(x, scales.x, p.srcWidth);
  for (size_t y = 0; y < p.dstHeight; ++y) {
    std::fill_n(means, p.dstWidth, Mean<kChannels>{});
    const Cover rows = coverOf(y, scales.y, p.srcHeight);
    for (uint32_t row = rows.begin; row < rows.end; ++row) {
      addRow(p.src + row * p.srcStride, rows.weight(row), columns, p.dstWidth, means);
    }
    uint8_t *dst = p.dst + y * p.dstStride;
    for (size_t x = 0; x < p.dstWidth; ++x) {
      for (const float sum : means[x].sum) *dst++ = yra::saturate<uint8_t>(sum / means[x].total);
    }
  }
  return true;
}

}  // namespace

namespace yra {

bool resizeArea(const PlaneResize<uint8_t> &plane, size_t channels) {
  const Scales scales(plane);
  if (scales.enlarge()) return resizeBilinear(plane, channels);
  switch (channels) {
    case 1:
      return resizePlane<1>(plane, scales);
    case 2:
      return resizePlane<2>(plane, scales);
    case 3:
      return resizePlane<3>(plane, scales);
    default:
      return resizePlane<4>(plane, scales);
  }
}

}  // namespace yra

void ResizeArea(const uint8_t *src, size_t srcWidth, size_t srcHeight, size_t srcStride, uint8_t *dst, size_t dstWidth,
                size_t dstHeight, size_t dstStride, size_t channelCount) {
  if (channelCount < 1 || channelCount > 4) {
    ALG_LOG_ERR("channelCount only support[1,4], current is %ld\n", channelCount);
    return;
  }
  const PlaneResize<uint8_t> plane{src, srcWidth, srcHeight, srcStride, dst, dstWidth, dstHeight, dstStride};
  if (Scales(plane).enlarge()) {
    ResizeBilinear_c(src, srcWidth, srcHeight, srcStride, dst, dstWidth, dstHeight, dstStride, channelCount);
  } else if (!yra::resizeArea(plane, channelCount)) {
    ALG_LOG_ERR("no work memory\n");
  }
}
