// Background segmentation by samples of each pixel's past: ViBe, and its variant with a threshold for each pixel, a
// test of colour distortion, and the taking in of objects that have stopped.
#include <random>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/filter/background.h"
#include "algutils/src/algutils/common/filter/vibe.h"

namespace {

using namespace yra;
using namespace yra::filter;

// Caps the threshold that fillThresholds derives from a pixel's deviation, so a restless pixel
// can't come to match almost anything.
constexpr float kLargestThreshold = 40;
// A distance in colour space; isDistorted squares it, and a pixel exactly this far from the line
// already counts as distorted.
constexpr int64_t kLargestDistortion = 20;

uint8_t difference(uint8_t a, uint8_t b) {
  return std::max(a, b) - std::min(a, b);
}

// Writes how many matches each pixel still lacks, not how many it has. With 2 needed, a pixel that
// matches 5 samples gets 0 and one that matches a single sample gets 1.
void countMissing(const VibeRow &given, uint8_t *__restrict missing) {
  const VibeRow row = given;
  const auto count = [&](const auto &matches) {
    for (int64_t x = 0; x < row.cols; ++x) {
      uint8_t found = 0;
      for (const uint8_t *const samples : row.samples) found += matches(samples, x);
      missing[x] = row.needed - std::min(found, row.needed);
    }
  };
  // No distance is as small as a negative radius, so nothing matches. Clamping it to a byte
  // instead would give 0 and let equal values match.
  if (row.radius < 0) {
    std::fill_n(missing, row.cols, row.needed);
  } else if (row.channels == 1) {
    // Two bytes differ by 255 at most, so clamping a larger radius loses nothing and the
    // comparison stays within bytes.
    const auto radius = saturate<uint8_t>(row.radius);
    count([&](const uint8_t *samples, int64_t x) { return difference(row.pixels[x], samples[x]) <= radius; });
  } else {
    count([&](const uint8_t *samples, int64_t x) {
      return pixelDistance<3>(row.pixels + 3 * x, samples + 3 * x) <= row.radius;
    });
  }
}

template <int kChannels>
void settleDoubts(const VibeRow row, uint8_t *missing) {
  for (int64_t x = 0; x < row.cols; ++x) {
    // The number still lacking goes in and the answer takes its place, so the row turns from
    // counts into the final mask.
    if (missing[x] != 0) missing[x] = searchOthers<kChannels>(row, x, missing[x]);
  }
}

// A pixel that lacks no match is kBackground already.
void segmentRow(const VibeRow &row, uint8_t *result) {
  // The result row serves as the counter first, which is why no separate buffer is needed.
  countMissing(row, result);
  (row.channels == 3 ? settleDoubts<3> : settleDoubts<1>)(row, result);
}

// Whether a pixel lies too far from the line through black and a sample, on which only the brightness changes.
bool isDistorted(const uint8_t *pixel, const uint8_t *sample) {
  // One dot product is at most 3 * 255 * 255 = 195075 and fits an int, but a product of two
  // reaches about 3.8e10, hence the 64-bit answer.
  const auto dot = [](const uint8_t *a, const uint8_t *b) -> int64_t {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
  };
  // Pixel (100, 100, 100) and sample (50, 50, 50) give along 15000 and length 7500: (30000 - 400)
  // * 7500 = 222000000 is below 15000^2 = 225000000, so this is a mere change of brightness. A
  // black sample has length 0, defines no line and never counts as distorted.
  const int64_t along = dot(pixel, sample), length = dot(sample, sample);
  // The squared distance is dot(pixel, pixel) - along^2 / length; multiplied by the length it is a whole number.
  return length != 0 && (dot(pixel, pixel) - kLargestDistortion * kLargestDistortion) * length >= along * along;
}

// One row of the frame and of everything that the model has for each pixel.
struct PlusRow {
  const uint8_t *grey;
  const uint8_t *colour;  // null with one channel
  // Both point at this row in sample 0. The same row of sample k lies k * width * height pixels
  // further on, with three bytes to a pixel in colourSamples.
  uint8_t *samples, *colourSamples;
  const float *deviations;
  // Frames in a row that the pixel has been foreground; carried over between calls and set to 0 by
  // the first background frame.
  int32_t *foregroundFrames;
  uint8_t *matches, *thresholds;
  uint8_t *result;
};

void fillThresholds(const PlusRow row, const vibe_plus_seq_i state) {
  const auto least = static_cast<float>(state.min_threshold);
  for (int x = 0; x < state.width; ++x) {
    const float wanted = std::sqrt(row.deviations[x]) * state.threshold_scale;
    // With a scale of 2 and a minimum of 20, a deviation of 25 wants 10 and gets 20, while 900
    // wants 60 and gets 40. If the root is not a number, both comparisons fail and the minimum is
    // taken.
    const float raised = select(wanted >= least, wanted, least);
    row.thresholds[x] = saturate<uint8_t>(select(wanted > kLargestThreshold, kLargestThreshold, raised));
  }
}

// Sample by sample, until every pixel of the row has enough.
void countMatches(const PlusRow row, const vibe_plus_seq_i state) {
  const auto needed = saturate<uint8_t>(state.match_num);
  const int64_t pixels = int64_t{state.width} * state.height;
  std::fill_n(row.matches, state.width, 0);
  // Since fewest starts at 0, no sample is read when no match is needed, and every pixel then
  // passes as background.
  for (int64_t k = 0, fewest = 0; k < state.sample_num && fewest < needed; ++k) {
    const uint8_t *const samples = row.samples + k * pixels;
    const auto isNear = [&](int64_t x) {
      // Counting stops at the needed number, so a byte can't overflow. The comparison is strict: a
      // threshold of 0 rejects even an equal value.
      return (row.matches[x] < needed) & (difference(samples[x], row.grey[x]) < row.thresholds[x]);
    };
    if (row.colour) {
      // The costlier colour test runs just for pixels whose grey value is near; the loop without
      // colour has no such branch.
      for (int64_t x = 0; x < state.width; ++x) {
        if (isNear(x) && !isDistorted(row.colour + 3 * x, row.colourSamples + 3 * (k * pixels + x))) ++row.matches[x];
      }
    } else {
      for (int64_t x = 0; x < state.width; ++x) row.matches[x] += isNear(x);
    }
    uint8_t least = needed;
    for (int x = 0; x < state.width; ++x) least = std::min(least, row.matches[x]);
    fewest = least;
  }
}

void classify(const PlusRow row, const vibe_plus_seq_i state) {
  for (int x = 0; x < state.width; ++x) {
    const bool foreground = row.matches[x] < state.match_num;
    // Limited before the addition, so a count that has reached INT32_MAX stays there instead of
    // overflowing.
    const int32_t frames = std::min(row.foregroundFrames[x], INT32_MAX - 1) + 1;
    row.foregroundFrames[x] = foreground ? frames : 0;
    row.result[x] = foreground ? kForeground : kBackground;
  }
}

void takeInStopped(const PlusRow row, const vibe_plus_seq_i state) {
  // It goes on from frame to frame, so that a pixel's samples are replaced in turn and not one again and again.
  thread_local std::minstd_rand random;
  for (int64_t x = 0; x < state.width; ++x) {
    // With a limit of 25 the first sample is replaced in the 26th foreground frame in a row, then
    // one in each further frame until enough samples match and classify clears the count.
    if (row.foregroundFrames[x] <= state.fg_count_threshold) continue;
    // The cast makes the whole product 64-bit, as the offset into all samples may exceed an int.
    // The remainder relies on checkVibePlus having refused a sample_num below 1.
    const int64_t at = static_cast<int64_t>(random() % state.sample_num) * state.width * state.height + x;
    row.samples[at] = row.grey[x];
    // The same slot is replaced in both models, so that grey and colour of a sample come from one
    // frame.
    if (row.colour) std::copy_n(row.colour + 3 * x, 3, row.colourSamples + 3 * at);
  }
}

int checkVibePlus(const vibe_plus_seq_i *state, kepo_matrix_t gray, kepo_matrix_t color, kepo_matrix_t fg) {
  const int rows = state->height, cols = state->width;
  ALG_CHECK(isPicture(gray, rows, cols, 1));
  ALG_CHECK(isPicture(fg, rows, cols, 1));
  ALG_CHECK(state->sample_num >= 1);
  // Matches are counted in bytes: with 256 needed, the count would stop at 255 and classify would
  // call every pixel foreground.
  ALG_CHECK(state->match_num <= 255);
  ALG_CHECK(holdsBytes(state->samples, {state->sample_num, rows, cols}));
  ALG_CHECK(holdsBytes(state->deviation_map, {rows, cols, sizeof(float)}));
  ALG_CHECK(holdsBytes(state->fg_count, {rows, cols, sizeof(int32_t)}));
  ALG_CHECK(holdsBytes(state->match_count, {rows, cols}));
  ALG_CHECK(holdsBytes(state->thresholds, {rows, cols}));
  if (state->channels == 1) return 0;
  ALG_CHECK(isPicture(color, rows, cols, 3));
  ALG_CHECK(holdsBytes(state->color_samples, {state->sample_num, rows, cols, 3}));
  return 0;
}

}  // namespace

int AlgUtilsACCUnit::VibeSeq_Segmentation(vibe_seq_i *state, kepo_matrix_t image, kepo_matrix_t fg) {
  return segmentByVibe(state, image, fg, segmentRow);
}

int AlgUtilsACCUnit::VibePlusSeq_Segmentation(vibe_plus_seq_i *state, kepo_matrix_t gray, kepo_matrix_t color,
                                              kepo_matrix_t fg) {
  ALG_CHECK(state != NULL);
  if (state->channels != 1 && state->channels != 3) return -1;
  ALG_CHECK_STATUS(checkVibePlus(state, gray, color, fg));
  const bool coloured = state->channels == 3;
  MatrixWindow grey = openMatrix(gray, Access::read, Extent::whole);
  const MatrixWindow colour = coloured ? openMatrix(color, Access::read, Extent::whole) : MatrixWindow{};
  const MatrixWindow result = openMatrix(fg, Access::write, Extent::whole);
  // takeInStopped reads the grey row after classify has written the result row. If they shared
  // memory, mask values would end up in the samples.
  ALG_CHECK_STATUS(preparePair(grey, result, InPlace::needsCopy));
  ALG_CHECK(!overlap(colour, result));
  auto *const samples = openModel<uint8_t>(state->samples);
  auto *const colourSamples = coloured ? openModel<uint8_t>(state->color_samples) : nullptr;
  auto *const deviations = openModel<float>(state->deviation_map, Access::read);
  auto *const frames = openModel<int32_t>(state->fg_count);
  // Matches and thresholds are filled anew for each row before they are read, so nothing in them
  // has to survive from the last frame, unlike the samples and the frame counts.
  auto *const matches = openModel<uint8_t>(state->match_count, Access::write);
  auto *const thresholds = openModel<uint8_t>(state->thresholds, Access::write);
  if (!samples || !deviations || !frames || !matches || !thresholds) return -1;
  if (coloured && (!colour.data || !colourSamples)) return -1;

  for (int64_t y = 0, at = 0; y < state->height; ++y, at += state->width) {
    const PlusRow row{GreyView(grey).row(y),
                      coloured ? GreyView(colour).row(y) : nullptr,
                      samples + at,
                      coloured ? colourSamples + 3 * at : nullptr,
                      deviations + at,
                      frames + at,
                      matches + at,
                      thresholds + at,
                      MatrixView<uint8_t>(result).row(y)};
    // Each step reads what the one before has written: thresholds, matches, then frame counts.
    // Samples are replaced last, so they affect the next frame and not this one.
    fillThresholds(row, *state);
    countMatches(row, *state);
    classify(row, *state);
    takeInStopped(row, *state);
  }
  return 0;
}
