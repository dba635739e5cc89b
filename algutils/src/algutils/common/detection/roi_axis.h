// Where ROI align samples a region, along one axis of the feature map.
#pragma once

#include <algorithm>
#include <cmath>
#include <optional>

#include "algutils/include/records/network.h"

namespace yra {

class RoiAxis {
 public:
  using Param = zqyra_alg_utils_roialign_param_tag;

  // The region's start and length are in cells of the map, which has `size` of them. It is at least one cell long.
  RoiAxis(const Param &param, int bins, int size, float start, float length)
      : size_(size),
        start_(start),
        bin_(std::max(1.0f, length) / static_cast<float>(bins)),
        samples_(samplesPerBin(param, bins, size, std::max(1.0f, length))) {}

  // However long a region is, the map and a cell on each side are all that there is to sample.
  static int samplesPerBin(const Param &param, int bins, int size, float length = INFINITY) {
    if (param.sampling_ratio > 0) return param.sampling_ratio;
    return static_cast<int>(std::ceil(std::min(length, static_cast<float>(size) + 2) / static_cast<float>(bins)));
  }

  int samples() const { return samples_; }

  // The cell at or before a sample, and the weight of the next one: 0 from the last cell on.
  struct Place {
    int cell;
    float fraction;
  };
  // None outside the map.
  std::optional<Place> place(int bin, int sample) const {
    const float position = (static_cast<float>(sample) + 0.5f) * bin_ / static_cast<float>(samples_) +
                           std::fma(static_cast<float>(bin), bin_, start_);
    if (!(position >= -1 && position <= static_cast<float>(size_))) return std::nullopt;
    const float inside = std::max(position, 0.0f);
    const int cell = static_cast<int>(inside);
    return cell >= size_ - 1 ? Place{size_ - 1, 0} : Place{cell, inside - static_cast<float>(cell)};
  }

 private:
  int size_;
  float start_, bin_;
  int samples_;
};

}  // namespace yra
