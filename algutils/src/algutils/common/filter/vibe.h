// ViBe: a pixel is background when enough of its stored samples lie near it. Four samples of each pixel are whole
// images, which a unit compares a row at a time; only pixels that are still in doubt then search their other samples.
#pragma once

#include "algutils/include/inner/algutils/operation_handles.h"

namespace yra::filter {

constexpr int kVibeImages = 4;

struct VibeRow {
  const uint8_t *pixels;
  const uint8_t *samples[kVibeImages];  // this row of the history images
  int cols;
  int channels;  // 1 or 3
  int radius;    // the largest sum of the channels' differences that is a match; -1: none is
  uint8_t needed;
};

// Writes for each pixel how many matches it lacks after the history images.
using CountMissing = void (*)(const VibeRow &row, uint8_t *missing);

// The whole operation. 0; -1 for other than 1 or 3 channels or without access; -2 when the state, its buffers and the
// matrices do not fit each other.
int segmentByVibe(vibe_seq_i *state, kepo_matrix_t image, kepo_matrix_t fg, CountMissing countMissing);

// The sum of the absolute differences of two pixels' channels.
template <int kChannels>
int pixelDistance(const uint8_t *a, const uint8_t *b) {
  int sum = 0;
  for (int c = 0; c < kChannels; ++c) sum += a[c] > b[c] ? a[c] - b[c] : b[c] - a[c];
  return sum;
}

}  // namespace yra::filter
