// The vertical stage: windows of lines become 8-bit samples, which are laid out as the destination has them.
#include "algutils/src/algutils/acc_unit/c/bilinear_scale/stages.h"
#include "algutils/src/algutils/common/pixels/byte_rows.h"

namespace {

using namespace yra::pixels;
using namespace yra::scaler;

constexpr int kSumShift = 19;  // the fraction bits of a line and of a coefficient
constexpr int32_t kRounding = 1 << (kSumShift - 1);

// A window, and what is added to its sum before the fraction is dropped.
struct Blend {
  Window window;
  int32_t summand;
};

// Shortcuts, which drop fractions: the first line alone, and the mean of two lines.
constexpr int16_t kWhole[] = {4096}, kHalves[] = {2048, 2048};

Blend rounded(const Window &window) {
  return {window, kRounding};
}
Blend singleLine(const int16_t *const *line) {
  return {{kWhole, line, 1}, 0};
}

// ---- The vertical filter

// The sums are unsigned, since a caller's vectors can make them overflow.
template <int kTaps, bool kAdds, bool kFinishes>
void blendLines(const int16_t *coeffs, const int16_t *const *lines, ptrdiff_t first, uint32_t summand,
                uint32_t *__restrict sums, uint8_t *__restrict out, ptrdiff_t count) {
  const int16_t *line[kTaps];
  int16_t weight[kTaps];
  for (int j = 0; j < kTaps; ++j) {
    line[j] = lines[j] + first;
    weight[j] = coeffs[j];
  }
  for (ptrdiff_t x = 0; x < count; ++x) {
    uint32_t sum = kAdds ? sums[x] : summand;
    for (int j = 0; j < kTaps; ++j) sum += line[j][x] * weight[j];
    if constexpr (kFinishes) {
      out[x] = yra::saturate<uint8_t, int16_t>(static_cast<int32_t>(sum) >> kSumShift);
    } else {
      sums[x] = sum;
    }
  }
}

constexpr int kGroup = 6;  // taps of one pass

template <bool kAdds>
constexpr std::array kLastPass{blendLines<1, kAdds, true>, blendLines<2, kAdds, true>, blendLines<3, kAdds, true>,
                               blendLines<4, kAdds, true>, blendLines<5, kAdds, true>, blendLines<6, kAdds, true>};

// At most a strip of samples, from entry `first` of the lines on.
void filterStrip(const Blend &blend, int32_t first, uint8_t *out, int count) {
  const auto &[coeffs, lines, taps] = blend.window;
  uint32_t sums[kStrip];
  int32_t done = 0;
  for (; taps - done > kGroup; done += kGroup) {
    const auto pass = done ? blendLines<kGroup, true, false> : blendLines<kGroup, false, false>;
    pass(coeffs + done, lines + done, first, blend.summand, sums, nullptr, count);
  }
  const auto pass = (done ? kLastPass<true> : kLastPass<false>)[taps - done - 1];
  pass(coeffs + done, lines + done, first, blend.summand, sums, out, count);
}

void filterRow(const Blend &blend, int32_t first, uint8_t *out, int32_t width) {
  forEachStrip(width, [&](int x, int count) { filterStrip(blend, first + x, out + x, count); });
}

// ---- Layouts

// Null rows of chroma are not written.
struct Row {
  const scaler_context &context;
  Blend luma, chroma;
  uint8_t *plane[3];
};

void writePlanar(const Row &row) {
  const int32_t width = row.context.chroma_dst_width;
  filterRow(row.luma, 0, row.plane[0], row.context.dst_width);
  for (int p = 1; p < 3 && row.plane[1] && row.plane[2]; ++p)
    filterRow(row.chroma, (p - 1) * width, row.plane[p], width);
}

// Each sample times 257, which reads the same in both byte orders.
void writeGray16(const Row &row) {
  forEachStrip(row.context.dst_width, [&](int x, int count) {
    uint8_t luma[kStrip];
    filterStrip(row.luma, x, luma, count);
    repeatSamples(luma, row.plane[0] + 2 * x, count);
  });
}

void scaler_write_nv_row(const Row &row) {
  filterRow(row.luma, 0, row.plane[0], row.context.dst_width);
  if (!row.plane[1]) return;
  const int32_t width = row.context.chroma_dst_width;
  const int first = row.context.dst_format == SCALER_FMT_NV12 ? 0 : 1;
  forEachStrip(width, [&](int x, int count) {
    Strip chroma;
    for (int c = 0; c < 2; ++c) filterStrip(row.chroma, c * width + x, chroma.row[c], count);
    interleave(chroma.row[first], chroma.row[1 - first], row.plane[1] + 2 * x, count);
  });
}

// In pairs of pixels: an odd last one is not written.
void scaler_write_packed_row(const Row &row, int32_t y) {
  const scaler_context &c = row.context;
  const RgbPacker packRgb = findRgbPacker(c.dst_format);
  const auto pack422 = c.dst_format == SCALER_FMT_YUYV422 ? packYuyv : packUyvy;
  forEachStrip(c.dst_width / 2 * 2, [&](int x, int count) {
    Strip yuv;
    filterStrip(row.luma, x, yuv.row[0], count);
    for (int p = 1; p < 3; ++p) filterStrip(row.chroma, (p - 1) * c.chroma_dst_width + x / 2, yuv.row[p], count / 2);
    uint8_t *const out = row.plane[0] + describe(c.dst_format).rowBytes(0, x);
    packRgb ? packRgb(c, yuv.channels(), out, count / 2, y)
            : pack422(yuv.row[0], yuv.row[1], yuv.row[2], out, count / 2);
  });
}

// Short windows are taken without rounding, in all rows but the last two.
void takeShortcuts(Row &row, const FormatDesc &format) {
  const Window luma = row.luma.window, chroma = row.chroma.window;
  if (format.isSemiPlanar()) return;
  if (!format.isSinglePlane()) {
    if (luma.taps != 1 || chroma.taps != 1) return;
    row.luma = singleLine(luma.lines);
    row.chroma = singleLine(chroma.lines);
  } else if (luma.taps <= 2 && chroma.taps == 2) {
    row.luma = luma.taps == 1 ? singleLine(luma.lines) : Blend{luma, 0};
    row.chroma = {chroma, 0};
    if (luma.taps == 2 || row.context.flags & zq_wide_chroma_out) return;
    const int second = row.context.chroma_src_height > 1;  // the only line serves as both
    row.chroma = chroma.coeffs[1] < 2048 ? singleLine(chroma.lines + second) : Blend{{kHalves, chroma.lines, 2}, 0};
  }
}

}  // namespace

void yra::scaler::writeRow(const scaler_context &c, const Window &luma, const Window &chroma, uint8_t *const dst[],
                           const int32_t dst_stride[], int32_t y) {
  const FormatDesc &format = describe(c.dst_format);
  Row row{c, rounded(luma), rounded(chroma), {dst[0] + ptrdiff_t{y} * dst_stride[0]}};
  const bool hasChroma = !c.y_only && y % (1 << c.chroma_dst_v_shift) == 0;
  for (int p = 1; hasChroma && p < format.planes; ++p) {
    if (dst[p]) row.plane[p] = dst[p] + ptrdiff_t{y >> c.chroma_dst_v_shift} * dst_stride[p];
  }
  if (y < c.dst_height - 2) takeShortcuts(row, format);

  if (format.isSinglePlane()) return scaler_write_packed_row(row, y);
  if (format.isSemiPlanar()) return scaler_write_nv_row(row);
  format.pixelBits == 16 ? writeGray16(row) : writePlanar(row);
}
