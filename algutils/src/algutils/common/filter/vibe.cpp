/*
 * Classifies the pixels of one frame against the samples stored for them. checkVibe matches state,
 * buffers and matrices; segmentByVibe then lays out each row's pointers and leaves the comparison
 * to segmentRow. The state lives on between frames, so their order matters.
 */
#include "algutils/src/algutils/common/filter/vibe.h"

#include "algutils/include/alg_log.h"

namespace yra::filter {
namespace {

int checkVibe(const vibe_seq_i *state, kepo_matrix_t image, kepo_matrix_t fg) {
  ALG_CHECK(isPicture(image, state->height, state->width, state->channels));
  ALG_CHECK(isPicture(fg, state->height, state->width, 1));
  ALG_CHECK(state->last_swapped >= 0 && state->last_swapped < kVibeImages);
  // The upper limit lets match_num fit the uint8_t of VibeRow::needed.
  ALG_CHECK(state->match_num >= 1 && state->match_num <= 255);
  ALG_CHECK(holdsBytes(state->history_images, {kVibeImages, state->height, state->width, state->channels}));
  if (state->sample_num <= kVibeImages) return 0;
  ALG_CHECK(holdsBytes(state->history_buffer,
                       {state->sample_num - kVibeImages, state->height, state->width, state->channels}));
  return 0;
}

}  // namespace

int segmentByVibe(vibe_seq_i *state, kepo_matrix_t image, kepo_matrix_t fg, SegmentRow segmentRow) {
  ALG_CHECK(state != NULL);
  if (state->channels != 1 && state->channels != 3) return -1;
  ALG_CHECK_STATUS(checkVibe(state, image, fg));
  // 20 samples leave 16 beside the history images; 4 or fewer leave 0, and history_buffer is then
  // not opened.
  const int perPixel = std::max(state->sample_num, kVibeImages) - kVibeImages;
  MatrixWindow from = openMatrix(image, Access::read, Extent::whole);
  const MatrixWindow to = openMatrix(fg, Access::write, Extent::whole);
  ALG_CHECK_STATUS(preparePair(from, to, InPlace::needsCopy));
  uint8_t *const images = openModel<uint8_t>(state->history_images);
  uint8_t *const samples = perPixel > 0 ? openModel<uint8_t>(state->history_buffer) : nullptr;
  if (!images || (perPixel > 0 && !samples)) return -1;

  // Moves on by one image a frame, 3 back to 0, and only after every check, so a failed call
  // leaves it unchanged.
  state->last_swapped = (state->last_swapped + 1) % kVibeImages;
  const bool colour = state->channels == 3;
  const int64_t rowBytes = int64_t{state->width} * state->channels, imageBytes = rowBytes * state->height;
  VibeRow row{};
  row.cols = state->width;
  row.channels = state->channels;
  // A threshold of 20 gives 140 for colour. 765 is 3 * 255, the largest distance there is.
  row.radius = static_cast<int>(std::clamp<int64_t>(int64_t{state->match_threshold} * (colour ? 7 : 1), -1, 765));
  row.needed = static_cast<uint8_t>(state->match_num);
  row.othersPerPixel = perPixel;
  for (int y = 0; y < state->height; ++y) {
    row.pixels = GreyView(from).row(y);
    for (int k = 0; k < kVibeImages; ++k) row.samples[k] = images + k * imageBytes + y * rowBytes;
    // Here a pixel's samples lie together, so a row takes perPixel times its bytes: 1920 * 16 =
    // 30720.
    row.others = samples + y * rowBytes * perPixel;
    row.swapped = images + state->last_swapped * imageBytes + y * rowBytes;
    segmentRow(row, MatrixView<uint8_t>(to).row(y));
  }
  return 0;
}

}  // namespace yra::filter
