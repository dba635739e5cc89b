// Samples as networks want them, once for the whole library: (sample - mean) * scale, each step rounded by itself.
#pragma once

#include <cstddef>
#include <cstdint>

#include "algutils/include/numbers.h"

namespace yra {

// One row of pixels with kChannels samples each. The means and scales are those of the channels in their order; convert
// makes an element of the result, which may lie at any address. A row may become elements of its own size in place.
template <int kChannels, class Convert>
void normalizeRow(const uint8_t *src, uint8_t *dst, size_t pixels, const float *means, const float *scales,
                  Convert convert) {
  float mean[kChannels], scale[kChannels];
  for (int c = 0; c < kChannels; ++c) {
    mean[c] = means[c];
    scale[c] = scales[c];
  }
#pragma GCC ivdep
  for (size_t i = 0; i < pixels; ++i) {
#pragma GCC unroll 3
    for (int c = 0; c < kChannels; ++c) {
      const size_t at = i * kChannels + c;
      const auto element = convert((src[at] - mean[c]) * scale[c]);
      store(dst + at * sizeof element, element);
    }
  }
}

}  // namespace yra
