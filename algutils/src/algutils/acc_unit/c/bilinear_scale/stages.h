// What the stages of the scaler know of each other.
#pragma once

#include "algutils/include/scaler/scaler.h"
#include "algutils/src/algutils/common/pixels/packed_rgb.h"

namespace yra::scaler {

constexpr uint32_t kFilterKinds = 2 * zq_spline - 1;
constexpr int32_t kMaxTaps = 255;
constexpr int kLineShift = 7;  // fraction bits of the lines in the rings

// ---- Slices

// Of a plane that has one row for 2^shift of the picture: the row at which a slice's pointer stands, and the one behind
// its last. Bottom-up slices share no row, since the first of them takes the odd one.
struct RowRange {
  int32_t first, end;

  int32_t count() const { return end - first; }
};

inline RowRange rowsOfSlice(const scaler_context &context, int32_t slice_y, int32_t slice_h, int shift) {
  return {context.slice_direction < 0 ? shrink(slice_y, shift) : slice_y >> shift, shrink(slice_y + slice_h, shift)};
}

int scaler_scale_rows(scaler_context *context, const uint8_t *src[], int32_t src_stride[], int32_t slice_y,
                      int32_t slice_h, uint8_t *const dst[], const int32_t dst_stride[]);

// The path without filters between two formats at one size; null where there is none.
scaler_slice_fn scaler_unscaled_select(int32_t src_format, int32_t dst_format, uint32_t flags);

// ---- The horizontal stage: a source row becomes a line of a ring

// A palette is 256 words of Y, U and V from the lowest byte on.
void scaler_read_luma_row(const scaler_context &context, int16_t *line, const uint8_t *row, const uint8_t *palette);
// The rows are those of planes 1 and 2; a single plane is both. Not for gray sources.
void scaler_read_chroma_row(const scaler_context &context, int16_t *line, const uint8_t *row1, const uint8_t *row2,
                            const uint8_t *palette);
// From words of blue, green and red.
void paletteToYuv(const uint8_t *rgb, uint32_t (&yuv)[256]);

// ---- The vertical stage: windows of lines become a destination row

struct Window {
  const int16_t *coeffs;
  const int16_t *const *lines;  // the oldest first
  int32_t taps;
};

// Writes row y, with the chroma that belongs to it.
void writeRow(const scaler_context &context, const Window &luma, const Window &chroma, uint8_t *const dst[],
              const int32_t dst_stride[], int32_t y);

// ---- RGB from the context's tables

int rgb_tables_build(scaler_context *context, const int32_t inv_coeffs[4], int32_t full_range, int32_t brightness,
                     int32_t contrast, int32_t saturation);

// The largest value that dithering adds to a luma.
constexpr int kMaxDither = 217;

// Packs pairs of pixels, from a column that is a multiple of 8 on. The row chooses the dither.
using RgbPacker = void (*)(const scaler_context &context, const pixels::Channels &yuv, uint8_t *dst, int32_t pairs,
                           int32_t row);

// Null for a format without one. Formats of fewer than 24 bits are dithered.
RgbPacker findRgbPacker(int32_t format);

}  // namespace yra::scaler
