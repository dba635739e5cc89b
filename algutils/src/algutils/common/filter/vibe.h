// ViBe: a pixel is background when enough of its stored samples lie near it. Four samples of each pixel are whole
// images, which a unit compares a row at a time; only pixels that are still in doubt then search their other samples.
#pragma once

#include <algorithm>

#include "algutils/include/inner/algutils/operation_handles.h"
#include "algutils/src/algutils/common/filter/background.h"

namespace yra::filter {

constexpr int kVibeImages = 4;

struct VibeRow {
  const uint8_t *pixels;
  const uint8_t *samples[kVibeImages];  // this row of the history images
  int cols;
  int channels;  // 1 or 3
  int radius;    // the largest sum of the channels' differences that is a match; -1: none is
  uint8_t needed;
  uint8_t *others;  // the other samples, pixel after pixel
  int othersPerPixel;
  uint8_t *swapped;  // the one of `samples` that takes in those of the others that match
};

// Writes kBackground or kForeground for each pixel.
using SegmentRow = void (*)(const VibeRow &row, uint8_t *result);

// The whole operation. 0; -1 for other than 1 or 3 channels or without access; -2 when the state, its buffers and the
// matrices do not fit each other.
int segmentByVibe(vibe_seq_i *state, kepo_matrix_t image, kepo_matrix_t fg, SegmentRow segmentRow);

// The sum of the absolute differences of two pixels' channels.
template <int kChannels>
int pixelDistance(const uint8_t *a, const uint8_t *b) {
  int sum = 0;
  for (int c = 0; c < kChannels; ++c) sum += a[c] > b[c] ? a[c] - b[c] : b[c] - a[c];
  return sum;
}

// The class of a pixel that lacks so many matches after the history images. A sample that matches changes places with
// the pixel's sample in a history image, where the next frame meets it sooner.
template <int kChannels>
uint8_t searchOthers(const VibeRow &row, int64_t x, int lacking) {
  uint8_t *sample = row.others + x * row.othersPerPixel * kChannels;
  for (int t = 0; t < row.othersPerPixel && lacking > 0; ++t, sample += kChannels) {
    if (pixelDistance<kChannels>(row.pixels + x * kChannels, sample) > row.radius) continue;
    std::swap_ranges(sample, sample + kChannels, row.swapped + x * kChannels);
    --lacking;
  }
  return lacking > 0 ? kForeground : kBackground;
}

}  // namespace yra::filter
