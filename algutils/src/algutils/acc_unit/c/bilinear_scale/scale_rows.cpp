// The way of a slice: its direction, the rings that its rows fill, and the destination rows that become whole.
#include <atomic>

#include "algutils/src/algutils/acc_unit/c/bilinear_scale/stages.h"

namespace {

using namespace yra::scaler;

// Luma or chroma: the vertical filter, and the ring that feeds it.
struct Ring {
  int16_t *const *lines;
  int32_t size;
  int32_t &lastRow;  // the newest source row that it holds
  const int16_t *coeffs, *pos;
  int32_t taps, srcHeight;
  RowRange slice;

  // A window that is longer than the source ends in coefficients of 0.
  int32_t lastNeeded(int32_t y) const { return std::min(pos[y] + taps, srcHeight) - 1; }
  bool holdsWindow(int32_t y) const { return lastNeeded(y) < slice.end; }
  Window window(int32_t y) const { return {coeffs + y * taps, lines + pos[y] % size, taps}; }

  // Calls read(line, row of the slice) for what is missing from the window of y on, up to a source row.
  template <class Read>
  void advance(int32_t y, int32_t upTo, const Read &read) {
    for (int32_t r = std::max<int32_t>({lastRow + 1, pos[y], slice.first}); r <= upTo; ++r) {
      read(lines[r % size], r - slice.first);
    }
    lastRow = std::max(lastRow, upTo);
  }
};

void warnOfStrides(scaler_context &c, const int32_t dst_stride[]) {
  static std::atomic<bool> isDue{true};
  if (c.flags & zq_verbose && (dst_stride[0] | dst_stride[1] | dst_stride[2]) % 8 != 0 && isDue.exchange(false)) {
    scaler_log(&c, SCALER_LOG_INFO, "Scaler: destination stride not a multiple of 8\n");
  }
}

// Points at the last row of each plane, and walks upward.
template <class Byte>
void turnOver(Byte *planes[], int32_t strides[], const FormatDesc &format, int32_t height) {
  for (int p = 0; p < format.planes; ++p) {
    if (planes[p]) planes[p] += ptrdiff_t{shrink(height, p ? format.vShift : 0) - 1} * strides[p];
    strides[p] = -strides[p];
  }
}

}  // namespace

int yra::scaler::scaler_scale_rows(scaler_context *context, const uint8_t *src[], int32_t src_stride[], int32_t slice_y,
                                   int32_t slice_h, uint8_t *const dst[], const int32_t dst_stride[]) {
  scaler_context &c = *context;
  const FormatDesc &format = describe(c.src_format);
  const uint8_t *const palette = format.is(kIndexed) ? src[1] : nullptr;
  const bool readsChroma = !c.y_only && !format.is(kGray) && !describe(c.dst_format).is(kGray);
  const auto readLuma = [&](int16_t *line, ptrdiff_t row) {
    scaler_read_luma_row(c, line, src[0] + row * src_stride[0], palette);
  };
  const auto readChroma = [&](int16_t *line, ptrdiff_t row) {
    // A format that lacks the plane has the samples in its last one.
    const auto rowOf = [&](int p) {
      p = std::min(p, format.planes - 1);
      return src[p] + (row << c.chroma_v_drop) * src_stride[p];
    };
    if (readsChroma) scaler_read_chroma_row(c, line, rowOf(1), rowOf(2), palette);
  };

  warnOfStrides(c, dst_stride);
  if (slice_y == 0) {
    c.last_luma_row = c.last_chroma_row = -1;
    c.next_dst_row = 0;
  }
  Ring luma{c.luma_ring.get(),  c.luma_ring_size, c.last_luma_row, c.v_luma_coeffs.get(),
            c.v_luma_pos.get(), c.v_luma_taps,    c.src_height,    rowsOfSlice(c, slice_y, slice_h, 0)};
  Ring chroma{c.chroma_ring.get(),  c.chroma_ring_size,
              c.last_chroma_row,    c.v_chroma_coeffs.get(),
              c.v_chroma_pos.get(), c.v_chroma_taps,
              c.chroma_src_height,  rowsOfSlice(c, slice_y, slice_h, c.chroma_src_v_shift)};

  const int32_t firstRow = c.next_dst_row;
  for (int32_t &y = c.next_dst_row; y < c.dst_height; ++y) {
    const int32_t cy = y >> c.chroma_dst_v_shift;
    // A row that must wait for the next slice needs the rest of this one kept.
    const bool isWhole = luma.holdsWindow(y) && chroma.holdsWindow(cy);
    luma.advance(y, isWhole ? luma.lastNeeded(y) : luma.slice.end - 1, readLuma);
    chroma.advance(cy, isWhole ? chroma.lastNeeded(cy) : chroma.slice.end - 1, readChroma);
    if (!isWhole) break;
    writeRow(c, luma.window(y), chroma.window(cy), dst, dst_stride, y);
  }
  return c.next_dst_row - firstRow;
}

int scaler_scale_slice(scaler_context *context, const uint8_t *const src[], const int32_t src_stride[], int32_t slice_y,
                       int32_t slice_h, uint8_t *const dst[], const int32_t dst_stride[]) {
  scaler_context &c = *context;
  if (slice_y < 0 || slice_h < 1 || slice_h > c.src_height - slice_y) return 0;
  if (c.slice_direction == 0) c.slice_direction = slice_y == 0 ? 1 : slice_y + slice_h == c.src_height ? -1 : 0;
  if (c.slice_direction == 0) {
    scaler_log(context, SCALER_LOG_REFUSAL, "scaler: first slice refused\n");
    return 0;
  }

  const uint8_t *from[4] = {src[0], src[1], src[2]};
  uint8_t *to[4] = {dst[0], dst[1], dst[2]};
  int32_t fromStride[4] = {src_stride[0], src_stride[1], src_stride[2]};
  int32_t toStride[4] = {dst_stride[0], dst_stride[1], dst_stride[2]};
  uint32_t palette[256];
  if (c.src_format == SCALER_FMT_PALETTE) {
    paletteToYuv(src[1], palette);
    from[1] = reinterpret_cast<const uint8_t *>(palette);
  }
  if (c.slice_direction < 0) {
    turnOver(from, fromStride, describe(c.src_format), slice_h);
    turnOver(to, toStride, describe(c.dst_format), c.dst_height);
    slice_y = c.src_height - slice_y - slice_h;
  }
  return c.scale_fn(context, from, fromStride, slice_y, slice_h, to, toStride);
}
