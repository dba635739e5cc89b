// The converters of ScaleConvert: one template of a ScaleConvertFunc for each family of pairs.
#pragma once

#include "algutils/src/algutils/common/pixels/byte_rows.h"
#include "algutils/src/algutils/common/scale_convert/formats.h"
#include "algutils/src/algutils/common/scale_convert/ranges.h"

namespace yra::scale_convert {

using namespace pixels;

constexpr int kDefault = SCALE_CONVERT_CSC_DEFAULT, kFromJpeg = SCALE_CONVERT_CSC_FROM_JPEG,
              kToJpeg = SCALE_CONVERT_CSC_TO_JPEG;

// A view of one band, which borrows the converter's arrays of pointers and steps. Rows are counted
// in the plane's own rows from the start of the band, so row 1 of a 4:2:0 chroma plane lies two
// pixel rows down.
template <class Byte>
struct Band {
  Byte *const *planes;
  const int32_t *steps;

  Byte *at(int plane, ptrdiff_t row, ptrdiff_t byte) const { return planes[plane] + row * steps[plane] + byte; }
};
using Source = Band<const uint8_t>;
using Target = Band<uint8_t>;

// The pixels that share a sample of chroma.
template <int kCode>
constexpr int kChromaCols = kCode == YUYV ? 2 : coarsestPlane(formatOf(kCode)).x_sub;
// Also the rows of a band when the other format has no vertical subsampling.
template <int kCode>
constexpr int kChromaRows = coarsestPlane(formatOf(kCode)).y_sub;

// ---- Packed RGB

struct Argb1555 : WordPixel<5, 3, 3, 3> {
  static Rgba read(const uint8_t *p) {
    Rgba pixel = WordPixel::read(p);
    // Alpha is the sign bit: the arithmetic shift of the signed word gives 0 or -1, which is 0 or
    // 255 in a byte.
    pixel.a = load<int16_t>(p) >> 15;
    return pixel;
  }
  // Alpha is cut to its top bit: 127 gives 0, and 128 gives 1 << 15.
  static void write(uint8_t *p, Rgba pixel) { store<uint16_t>(p, word(pixel) | pixel.a >> 7 << 15); }
};

// Packed takes just the return type. A code that is not listed yields void, so a converter for it
// does not compile.
template <int kCode>
constexpr auto packedFormat() {
  if constexpr (kCode == RGB) return Rgb();
  if constexpr (kCode == BGR) return Bgr();
  if constexpr (kCode == ARGB) return Argb();
  if constexpr (kCode == RGBA) return Rgba8();
  if constexpr (kCode == ABGR) return Abgr();
  if constexpr (kCode == BGRA) return Bgra();
  if constexpr (kCode == ARGB1555) return Argb1555();
}
template <int kCode>
using Packed = decltype(packedFormat<kCode>());

template <int kFrom, int kTo>
void rgbToRgb(const uint8_t *const src[4], const int32_t *, uint8_t *const dst[4], const int32_t *, int32_t width) {
  // Neither side is subsampled, so a band is a single row and the steps are not needed.
  repack<Packed<kFrom>, Packed<kTo>>(src[0], dst[0], width);
}

// ---- To YUV

// A row of chroma for the pixels from column x on, into planes or pairs.
template <int kTo>
void placeChroma(const Target &dst, int row, int x, const uint8_t *u, const uint8_t *v, int samples) {
  // A pair takes two bytes for two pixels, so x serves as the byte offset: pixel 64 belongs to
  // pair 32, at byte 64.
  if constexpr (kTo == YUV420SP) {
    interleave(u, v, dst.at(1, row, x), samples);
  } else if constexpr (kTo == YUV420SP_VU) {
    interleave(v, u, dst.at(1, row, x), samples);
  } else {
    // Separate planes hold one byte per sample, so x is divided: pixel 64 in YUV420 is at byte 32.
    memcpy(dst.at(1, row, x / kChromaCols<kTo>), u, samples);
    memcpy(dst.at(2, row, x / kChromaCols<kTo>), v, samples);
  }
}

// The channels come in the order red, green, blue. They may point into strip, which must therefore
// live as long as they are used.
template <int kFrom>
Channels readRgb(const Source &src, int row, int x, int count, Strip &strip) {
  if constexpr (kFrom == GBRP || kFrom == GBRAP) {
    // The planes are stored green, blue, red and can be used where they lie, without a copy. A
    // fourth plane, alpha, is not read.
    return {{src.at(2, row, x), src.at(0, row, x), src.at(1, row, x)}};
  } else {
    unpack<Packed<kFrom>>(src.at(0, row, x * Packed<kFrom>::kBytes), strip, count);
    return strip.channels();
  }
}

// These take rows. The chroma is that of the sums over blocks of kCols x kRows pixels.
constexpr auto rgb_to_luma_limited = lumaRow<kLimitedRange>, rgb_to_luma_full = lumaRow<kJpegRange>;
template <int kCols, int kRows>
constexpr auto rgb_sum_to_chroma_limited = chromaRow<kLimitedRange, kCols, kRows>;
template <int kCols, int kRows>
constexpr auto rgb_sum_to_chroma_full = chromaRow<kJpegRange, kCols, kRows>;

// Works on strips, so that the unpacked rows fit into small buffers on the stack. Within a strip
// the luma of the band's rows is made first, while their RGB is kept for the shared chroma.
template <int kFrom, int kTo, int kMode>
void rgbToYuv(const uint8_t *const src[4], const int32_t src_step[4], uint8_t *const dst[4], const int32_t dst_step[4],
              int32_t width) {
  constexpr int kCols = kChromaCols<kTo>, kRows = kChromaRows<kTo>;
  constexpr auto toLuma = kMode == kToJpeg ? rgb_to_luma_full : rgb_to_luma_limited;
  constexpr auto toChroma =
      kMode == kToJpeg ? rgb_sum_to_chroma_full<kCols, kRows> : rgb_sum_to_chroma_limited<kCols, kRows>;
  const Target to{dst, dst_step};
  forEachStrip(width, [&](int x, int count) {
    Strip unpacked[kRows], yuv;
    Channels rgb[kRows];
    for (int r = 0; r < kRows; ++r) {
      rgb[r] = readRgb<kFrom>({src, src_step}, r, x, count, unpacked[r]);
      // For YUYV the luma waits in a buffer, because packYuyv has to interleave it with chroma
      // that is not there yet.
      toLuma(rgb[r], kTo == YUYV ? yuv.row[0] : to.at(0, r, x), count);
    }
    // The first and last row are the two rows of a 4:2:0 band; with a band of one row both are the
    // same.
    toChroma(rgb[0], rgb[kRows - 1], yuv.row[1], yuv.row[2], count / kCols);
    if constexpr (kTo == YUYV) {
      packYuyv(yuv.row[0], yuv.row[1], yuv.row[2], to.at(0, 0, 2 * x), count / 2);
    } else {
      placeChroma<kTo>(to, 0, x, yuv.row[1], yuv.row[2], count / kCols);
    }
  });
}

// A row of 4:2:0 chroma from the rows that the source has for it. Finer chroma is averaged, coarser chroma repeated.
template <int kFrom, int kMode>
const uint8_t *halfChroma(const uint8_t *upper, const uint8_t *lower, int pixels, uint8_t (&buffer)[kStrip]) {
  // A factor of 2 means that the source has full chroma in that direction and two samples must be
  // averaged: YUV444 gives 2 x 2, YUV422 1 x 2 and YUV420 1 x 1.
  constexpr int kCols = kChromaCols<kFrom> == 1 ? 2 : 1, kRows = kChromaRows<kFrom> == 1 ? 2 : 1;
  constexpr bool kRepeats = kChromaCols<kFrom> == 4;
  // Counted before any repeating: 64 pixels give 32 samples, or 16 from a source with one sample
  // per four columns, which are doubled to 32 below.
  const int samples = pixels / (kRepeats ? 4 : 2);
  const uint8_t *row = upper;
  // With nothing to map or average, the source's own row is passed on and the buffer stays unused.
  if constexpr (kMode != kDefault || kCols * kRows > 1) {
    mapChroma<kMode, kCols, kRows>(buffer, upper, lower, samples);
    row = buffer;
  }
  if constexpr (kRepeats) {
    // The mapped samples fill at most a quarter of the buffer, so the doubled ones can go into its
    // second half without overwriting what is still to be read.
    repeatSamples(row, buffer + kStrip / 2, samples);
    row = buffer + kStrip / 2;
  }
  return row;
}

template <int kFrom, int kTo, int kMode>
void yuvTo420(const uint8_t *const src[4], const int32_t src_step[4], uint8_t *const dst[4], const int32_t dst_step[4],
              int32_t width) {
  // A band has at least two rows, since a 4:2:0 sample covers two. kSourceRows is how many chroma
  // rows the source has for it: 2 for YUV444, 1 for YUV420, and 1 for YUV410 with its band of
  // four.
  constexpr int kBandRows = std::max(2, kChromaRows<kFrom>), kSourceRows = kBandRows / kChromaRows<kFrom>;
  const Source from{src, src_step};
  const Target to{dst, dst_step};
  forEachStrip(width, [&](int x, int count) {
    Strip unpacked[2], half;
    Channels yuv[kBandRows];
    for (int r = 0; r < kBandRows; ++r) {
      uint8_t *const luma = to.at(0, r, x);
      if constexpr (kFrom == YUYV) {
        unpackYuyv(from.at(0, r, 2 * x), luma, unpacked[r].row[1], unpacked[r].row[2], count / 2);
        yuv[r] = {{luma, unpacked[r].row[1], unpacked[r].row[2]}};
      } else {
        // If the band has one row of chroma, the remainder is 0 for each r, and upper and lower
        // are the same row.
        const int row = r % kSourceRows, column = x / kChromaCols<kFrom>;
        yuv[r] = {{from.at(0, r, x), from.at(1, row, column), from.at(2, row, column)}};
      }
      // YUYV luma was unpacked straight into the destination, so this maps it in place, and in the
      // default mode does nothing.
      mapLuma<kMode>(luma, yuv[r].row[0], count);
    }
    const uint8_t *const u = halfChroma<kFrom, kMode>(yuv[0].row[1], yuv[1].row[1], count, half.row[1]);
    const uint8_t *const v = halfChroma<kFrom, kMode>(yuv[0].row[2], yuv[1].row[2], count, half.row[2]);
    // A band of four rows needs two rows of chroma, and both get the same samples.
    for (int r = 0; r < kBandRows / 2; ++r) placeChroma<kTo>(to, r, x, u, v, count / 2);
  });
}

template <int kTo, int kMode>
void lumaToYuv(const uint8_t *const src[4], const int32_t src_step[4], uint8_t *const dst[4], const int32_t dst_step[4],
               int32_t width) {
  const Source from{src, src_step};
  const Target to{dst, dst_step};
  uint8_t neutral[kStrip], luma[kStrip];
  // Filled once and used for each strip. Neutral chroma is the same in both ranges, so only luma
  // is mapped by kMode.
  memset(neutral, kNeutralChroma, sizeof neutral);
  forEachStrip(width, [&](int x, int count) {
    if constexpr (kTo == YUYV) {
      mapLuma<kMode>(luma, from.at(0, 0, x), count);
      // U and V are equal here, so luma and neutral bytes in turn already form YUYV.
      interleave(luma, neutral, to.at(0, 0, 2 * x), count);
    } else {
      // Targets other than YUYV have 4:2:0 chroma, hence two rows of luma for one of chroma.
      for (int r = 0; r < 2; ++r) mapLuma<kMode>(to.at(0, r, x), from.at(0, r, x), count);
      placeChroma<kTo>(to, 0, x, neutral, neutral, count / 2);
    }
  });
}

// ---- From YUV

// Of the limited range, with weights of 6 fraction bits.
inline void yuyvToBgr(const uint8_t *const src[4], const int32_t *, uint8_t *const dst[4], const int32_t *,
                      int32_t width) {
  forEachStrip(width, [&](int x, int count) {
    Strip half, yuv, rgb;
    unpackYuyv(src[0] + 2 * x, yuv.row[0], half.row[1], half.row[2], count / 2);
    // Both pixels of a pair get the same chroma, with no interpolation between pairs.
    for (int c = 1; c < 3; ++c) repeatSamples(half.row[c], yuv.row[c], count / 2);
    for (int i = 0; i < count; ++i) {
      const int16_t y = (yuv.row[0][i] - 16) * 74, u = yuv.row[1][i] - 128, v = yuv.row[2][i] - 128;
      // Only blue needs more than 16 bits. Its 129 u is taken as 128 u, which the shift leaves whole, and one more.
      rgb.row[0][i] = saturate<uint8_t, int16_t>(static_cast<int16_t>(y + 102 * v) >> 6);
      // Fits 16 bits at both ends: the largest sum is 17686 + 25 * 128 + 52 * 128 = 27542, and the
      // smallest is -1184 - 77 * 127 = -10963.
      rgb.row[1][i] = saturate<uint8_t, int16_t>(static_cast<int16_t>(y - 25 * u - 52 * v) >> 6);
      // With y = 17686 and u = 127, 129 u would bring the sum to 34069, beyond 32767. Here (17686
      // + 127) >> 6 is 278, and 254 more makes 532, which saturates to 255.
      rgb.row[2][i] = saturate<uint8_t, int16_t>((static_cast<int16_t>(y + u) >> 6) + 2 * u);
    }
    pack<Bgr>(rgb, dst[0] + 3 * x, count);
  });
}

}  // namespace yra::scale_convert
