// Features as the register tiles of the matchers read them.
#pragma once

#include "algutils/src/algutils/common/matching/matching.h"
#include "algutils/src/algutils/common/tensor/matrix_product.h"

namespace yra::matching {

// Interleaves kWidth float features from `first` on: panel[k][j] is element k of feature first + j, or 0 without one.
template <int kWidth>
void packFeatures(const Features &features, int length, int64_t first, float *panel) {
  product::pack<float, kWidth>({features.data, features.count, length, features.step, sizeof(float)}, first, panel);
}

// How many features fit into so many bytes, rounded down to whole groups; at least one group.
inline int featuresWithin(int bytes, int length, int group) {
  return std::max(group, bytes / static_cast<int>(sizeof(float)) / length / group * group);
}

}  // namespace yra::matching
