// The converters of the convert layer. A converter is a source layout, a destination layout, and the walk that their
// families call for.
#include <tuple>

#include "algutils/include/rgb_yuv.h"
#include "algutils/include/scaler/convert.h"
#include "algutils/src/algutils/acc_unit/c/bilinear_scale/planes.h"
#include "algutils/src/algutils/common/pixels/byte_rows.h"
#include "algutils/src/algutils/common/pixels/integer_yuv.h"

namespace {

using namespace yra::pixels;
using namespace yra::scaler;

// ---- YUV layouts
//
// All hand a strip over as three rows, with chroma of half the width. A destination tells where these rows are best
// made: in its own planes, where it has them, and else in the spare strip.

struct Rows {
  // Points into a strip or a picture and owns neither, so it must not outlive them.
  uint8_t *row[3];

  Channels channels() const { return {{row[0], row[1], row[2]}}; }
};

Rows rowsOf(Strip &strip) {
  return {{strip.row[0], strip.row[1], strip.row[2]}};
}

// The pixels of one row from a column on.
struct Span {
  int y, x, count;
};

// Rows that place has put in the destination itself arrive here with equal pointers. They are
// finished, and memcpy must not be given overlapping ranges.
void copyUnlessThere(const uint8_t *src, uint8_t *dst, int count) {
  if (src != dst) memcpy(dst, src, count);
}

// The simplest layout: reading only points into the source and placing only into the destination,
// without any copy. Rows 6 and 7 both lead to chroma row 3. Columns must be even, since x / 2
// finds the chroma.
struct Planar {
  static constexpr bool kHalfHeight = true;

  static Channels read(const Planes<const uint8_t> &src, Span at, const Rows &, bool) {
    return {{src.at(0, at.y, at.x), src.at(1, at.y / 2, at.x / 2), src.at(2, at.y / 2, at.x / 2)}};
  }
  static Rows place(const Planes<uint8_t> &dst, Span at, Strip &) {
    return {{dst.at(0, at.y, at.x), dst.at(1, at.y / 2, at.x / 2), dst.at(2, at.y / 2, at.x / 2)}};
  }
  static void write(const Channels &yuv, const Planes<uint8_t> &dst, Span at, bool withChroma) {
    copyUnlessThere(yuv.row[0], dst.at(0, at.y, at.x), at.count);
    for (int p = 1; withChroma && p < 3; ++p) copyUnlessThere(yuv.row[p], dst.at(p, at.y / 2, at.x / 2), at.count / 2);
  }
};

// kFirst is the channel of the even bytes.
template <int kFirst>
struct SemiPlanar {
  // Tells the walks that two rows share one row of chroma, so that they ask for it once per pair
  // of rows.
  static constexpr bool kHalfHeight = true;

  // kFirst is 1 or 2, so 3 - kFirst is the other chroma channel. Luma is used where it lies and
  // chroma is split into room. Without withChroma the chroma rows hold nothing of use, and the
  // writer must leave them alone.
  static Channels read(const Planes<const uint8_t> &src, Span at, const Rows &room, bool withChroma) {
    // The chroma column is x, not x / 2, because each pair of pixels has two bytes here.
    if (withChroma) deinterleave(src.at(1, at.y / 2, at.x), room.row[kFirst], room.row[3 - kFirst], at.count / 2);
    return {{src.at(0, at.y, at.x), room.row[1], room.row[2]}};
  }
  static Rows place(const Planes<uint8_t> &dst, Span at, Strip &spare) {
    // Luma can be made in its final place, but chroma has to wait in the spare strip until write
    // interleaves it.
    return {{dst.at(0, at.y, at.x), spare.row[1], spare.row[2]}};
  }
  static void write(const Channels &yuv, const Planes<uint8_t> &dst, Span at, bool withChroma) {
    copyUnlessThere(yuv.row[0], dst.at(0, at.y, at.x), at.count);
    if (withChroma) interleave(yuv.row[kFirst], yuv.row[3 - kFirst], dst.at(1, at.y / 2, at.x), at.count / 2);
  }
};

// Every row carries its own chroma, so a Yuyv destination always gets withChroma as true and write
// ignores it. Four bytes hold two pixels, hence the column 2 * x.
struct Yuyv {
  static constexpr bool kHalfHeight = false;

  static Channels read(const Planes<const uint8_t> &src, Span at, const Rows &room, bool withChroma) {
    const uint8_t *const pixels = src.at(0, at.y, 2 * at.x);
    if (withChroma) {
      unpackYuyv(pixels, room.row[0], room.row[1], room.row[2], at.count / 2);
    } else {
      // The luma samples are the even bytes; the odd ones are skipped in rows whose chroma is not
      // wanted.
      takeEven(pixels, room.row[0], at.count);
    }
    return room.channels();
  }
  static Rows place(const Planes<uint8_t> &, Span, Strip &spare) { return rowsOf(spare); }
  static void write(const Channels &yuv, const Planes<uint8_t> &dst, Span at, bool) {
    packYuyv(yuv.row[0], yuv.row[1], yuv.row[2], dst.at(0, at.y, 2 * at.x), at.count / 2);
  }
};

// ---- Colours

// The two pixels of a pair share a word of each channel, and are clamped afterwards, when they have 16 bits.
[[gnu::noinline, gnu::flatten]] void colourRow(const Channels yuv, Strip &__restrict rgb, ptrdiff_t pairs) {
  constexpr auto &kMatrix = yra::yuv2rgb_coef[yra::kBt601];
  constexpr float kBlack = yra::lumaOffset(yra::kBt601);
  alignas(64) uint8_t wide[3][2 * kStrip];
  for (ptrdiff_t i = 0; i < pairs; ++i) {
    // Loads both luma bytes of the pair at once. The left pixel is the low byte: 16 and 235 load
    // as 0xEB10.
    const int luma = yra::load<uint16_t>(yuv.row[0] + 2 * i);
    const float left = (luma & 255) - kBlack, right = (luma >> 8) - kBlack;
    const float u = yuv.row[1][i] - yra::kChromaOffset, v = yuv.row[2][i] - yra::kChromaOffset;
    const auto both = [&](auto channel) {
      // NOLINTNEXTLINE(clang-analyzer-core.CallAndMessage): the analyser loses a constexpr reference.
      const uint32_t first = static_cast<int32_t>(channel(kMatrix, left, u, v));
      const uint32_t second = static_cast<int32_t>(channel(kMatrix, right, u, v));
      // The mask keeps a negative left value out of the right pixel's half: -3 is 0xFFFFFFFD and
      // must give only 0xFFFD. The shift drops the upper bits of the right value by itself.
      return (first & 0xFFFF) | second << 16;
    };
    yra::store(wide[0] + 4 * i, both(yra::redOf));
    yra::store(wide[1] + 4 * i, both(yra::greenOf));
    yra::store(wide[2] + 4 * i, both(yra::blueOf));
  }
  // Only here are the values limited to a byte: -3 becomes 0 and 270 becomes 255. Until then they
  // need their sign, which is why wide has two bytes per pixel.
  for (int c = 0; c < 3; ++c) {
    for (ptrdiff_t i = 0; i < 2 * pairs; ++i)
      rgb.row[c][i] = yra::saturate<uint8_t>(yra::load<int16_t>(wide[c] + 2 * i));
  }
}

// No colour leaves the range of a sample.
uint8_t yuvSample(int channel, int r, int g, int b) {
  return static_cast<int32_t>(yra::yuvChannel(yra::rgb2yuv_coef[yra::kBt601][channel], r, g, b));
}

[[gnu::noinline]] void lumaOfRow(const Strip &__restrict rgb, uint8_t *__restrict y, ptrdiff_t count) {
  for (ptrdiff_t i = 0; i < count; ++i) y[i] = yuvSample(0, rgb.row[0][i], rgb.row[1][i], rgb.row[2][i]);
}

// The left pixel of a pair gives the chroma of both.
[[gnu::noinline]] void chromaOfRow(const Strip &__restrict rgb, uint8_t *__restrict u, uint8_t *__restrict v,
                                   ptrdiff_t pairs) {
  for (ptrdiff_t i = 0; i < pairs; ++i) {
    // Loads the bytes of both pixels and keeps the low one, which is the left.
    const auto left = [&](int c) { return yra::load<uint16_t>(rgb.row[c] + 2 * i) & 255; };
    u[i] = yuvSample(1, left(0), left(1), left(2));
    v[i] = yuvSample(2, left(0), left(1), left(2));
  }
}

// ---- Walks

template <class Work>
void forEachSpan(const Conversion &job, const Work &work) {
  // Goes through the rows from the top, each in pieces that fit the strips the walks keep on the
  // stack.
  for (int y = 0; y < job.height; ++y) {
    forEachStrip(job.width, [&](int x, int count) { work(Span{y, x, count}); });
  }
}

template <int kFormat>
void copyPicture(const Conversion &job) {
  const FormatDesc &format = describe(scale_format_from_convert(kFormat));
  for (int p = 0; p < format.planes; ++p) {
    // Each side moves by its own step, so the strides may differ. Planes after the first have half
    // the rows, which holds for all layouts here with more than one plane.
    copyRows(job.src.data[p], job.src.step[p], job.dst.data[p], job.dst.step[p], format.rowBytes(p, job.width),
             p == 0 ? job.height : job.height / 2);
  }
}

template <class From, class To>
void rgbToRgb(const Conversion &job) {
  // Repacks whole rows directly, without a strip in between.
  for (int y = 0; y < job.height; ++y) repack<From, To>(job.src.at(0, y), job.dst.at(0, y), job.width);
}

template <class From, class To>
void yuvToRgb(const Conversion &job) {
  forEachSpan(job, [&](Span at) {
    Strip yuv, rgb;
    // Chroma is read for every row, also for the second of two rows that share it. Each sample is
    // applied as it is to all its pixels, without blending between neighbours.
    colourRow(From::read(job.src, at, rowsOf(yuv), true), rgb, at.count / 2);
    pack<To>(rgb, job.dst.at(0, at.y, at.x * To::kBytes), at.count);
  });
}

template <class From, class To>
void rgbToYuv(const Conversion &job) {
  forEachSpan(job, [&](Span at) {
    Strip rgb, spare;
    // Asks the destination first where the rows should go, so luma and chroma are computed in
    // their final place if the layout allows it.
    const Rows yuv = To::place(job.dst, at, spare);
    // For layouts of half height, the upper row alone gives the chroma. As chromaOfRow takes the
    // left pixel, the colour of a 2 by 2 block is that of its top left pixel.
    const bool withChroma = !To::kHalfHeight || at.y % 2 == 0;
    unpack<From>(job.src.at(0, at.y, at.x * From::kBytes), rgb, at.count);
    lumaOfRow(rgb, yuv.row[0], at.count);
    if (withChroma) chromaOfRow(rgb, yuv.row[1], yuv.row[2], at.count / 2);
    To::write(yuv.channels(), job.dst, at, withChroma);
  });
}

// kChromaRow: which of two rows gives the chroma that they share.
template <class From, class To, int kChromaRow>
void yuvToYuv(const Conversion &job) {
  forEachSpan(job, [&](Span at) {
    Strip spare;
    // With kChromaRow 1, the chroma of rows 0 and 1 is taken from row 1 and lands in chroma row 1
    // / 2 = 0.
    const bool withChroma = !To::kHalfHeight || at.y % 2 == kChromaRow;
    // The rows from place are the room that read may fill, so unpacking can go straight into the
    // destination. write then adds only what is not there yet.
    To::write(From::read(job.src, at, To::place(job.dst, at, spare), withChroma), job.dst, at, withChroma);
  });
}

// The one converter that computes in integers, without rounding, and takes the chroma of a block's mean colour.
void rgbTo420Averaged(const Conversion &job) {
  static constexpr IntegerMatrix kMatrix = truncating(kLimitedRange);
  // Works on two rows at once, so the height must be even.
  for (int y = 0; y < job.height; y += 2) {
    forEachStrip(job.width, [&](int x, int count) {
      Strip rgb[2];
      for (int r = 0; r < 2; ++r) {
        unpack<Rgb>(job.src.at(0, y + r, x * Rgb::kBytes), rgb[r], count);
        lumaRow<kMatrix>(rgb[r].channels(), job.dst.at(0, y + r, x), count);
      }
      // Needs both rows unpacked, since each chroma sample covers 2 by 2 pixels of them.
      chromaRow<kMatrix, 2, 2>(rgb[0].channels(), rgb[1].channels(), job.dst.at(1, y / 2, x / 2),
                               job.dst.at(2, y / 2, x / 2), count / 2);
    });
  }
}

// ---- The table

// What some converters do unlike their siblings. Pictures that were made with them rely on it.
enum Quirk : uint32_t {
  // A pair has at most one quirk: converter compares for equality, so two values joined with |
  // would match none and act like kPlain.
  kPlain = 0,
  kRedBlueExchanged = 1,  // in the destination
  kChromaExchanged = 2,   // NV12 is read as NV21
  kZeroAlpha = 4,         // else a source without alpha gives 255
  kLowerChroma = 8,       // the lower of two rows gives their chroma
  kAveraged = 16,
};

// These values index both the Layout tuple and the table, so the order of the tuple must follow
// them.
constexpr int ARGB = CONVERT_FMT_ARGB, BGRA = CONVERT_FMT_BGRA, RGB = CONVERT_FMT_RGB, YUV420P = CONVERT_FMT_YUV420P,
              YUYV422 = CONVERT_FMT_YUYV422, RGB565 = CONVERT_FMT_RGB565, NV12 = CONVERT_FMT_NV12,
              RGB555 = CONVERT_FMT_RGB555, BGR = CONVERT_FMT_BGR, NV21 = CONVERT_FMT_NV21, RGBA = CONVERT_FMT_RGBA;

// By ConvertFormat. The 16-bit formats fill the low bits of their channels only in part, so white stays below 255.
template <int kFormat>
using Layout =
    std::tuple_element_t<kFormat, std::tuple<Argb, Bgra, Rgb, Planar, Yuyv, WordPixel<6, 2, 2, 3>, SemiPlanar<1>,
                                             WordPixel<5, 1, 2, 2>, Bgr, SemiPlanar<2>, Rgba8>>;

// Decides which family of walks a pair belongs to.
constexpr bool isYuv(int format) {
  return format == YUV420P || format == YUYV422 || format == NV12 || format == NV21;
}

// Picks the function for a pair at compile time. A quirk changes only a layout: kChromaExchanged
// swaps the source for NV21, and the exchanged or zero alpha forms wrap the destination.
// kLowerChroma and kAveraged change the walk instead.
template <int kFrom, int kTo, uint32_t kQuirk>
constexpr auto converter() {
  using From = Layout<kQuirk == kChromaExchanged ? NV21 : kFrom>;
  using To = std::conditional_t<kQuirk == kRedBlueExchanged, Exchanged<Layout<kTo>>,
                                std::conditional_t<kQuirk == kZeroAlpha, ZeroAlpha<Layout<kTo>>, Layout<kTo>>>;
  // Equal formats come first, so a copy ignores layouts and quirks. if constexpr is needed because
  // the other walks would not compile with layouts that lack their members.
  if constexpr (kFrom == kTo) {
    return copyPicture<kFrom>;
  } else if constexpr (kQuirk == kAveraged) {
    return rgbTo420Averaged;
  } else if constexpr (isYuv(kFrom) && isYuv(kTo)) {
    // The comparison gives 1 or 0, which is the row that provides the chroma.
    return yuvToYuv<From, To, kQuirk == kLowerChroma>;
  } else if constexpr (isYuv(kFrom)) {
    return yuvToRgb<From, To>;
  } else if constexpr (isYuv(kTo)) {
    return rgbToYuv<From, To>;
  } else {
    return rgbToRgb<From, To>;
  }
}

struct Table {
  // Starts with null functions. A pair that is not added keeps one, and CONVERT_open refuses it.
  std::array<ConvertPair, kConvertFormatCount * kConvertFormatCount> cells{};

  template <int kFrom, int kTo, uint32_t kQuirk = kPlain>
  constexpr void add(const char *name) {
    // With 11 formats, NV12 (6) to BGR (8) is cell 6 * 11 + 8 = 74.
    cells[kFrom * kConvertFormatCount + kTo] = {name, converter<kFrom, kTo, kQuirk>()};
  }

  // The list decides which pairs exist: BGR is only a destination, and RGBA only a source.
  constexpr Table() {
    add<ARGB, ARGB>("argb_to_argb");
    add<ARGB, BGRA>("argb_to_bgra");
    add<ARGB, RGB>("argb_to_rgb");
    add<ARGB, YUV420P>("argb_to_yuv420p");
    add<ARGB, YUYV422>("argb_to_yuyv422");
    // Red and blue are exchanged in the 16-bit formats when the source is RGB of any kind or
    // YUYV422, but not when it is YUV420P, NV12 or NV21.
    add<ARGB, RGB565, kRedBlueExchanged>("argb_to_rgb565");
    add<ARGB, NV12>("argb_to_nv12");
    add<ARGB, RGB555, kRedBlueExchanged>("argb_to_rgb555");
    add<ARGB, BGR>("argb_to_bgr");
    add<ARGB, NV21>("argb_to_nv21");

    add<BGRA, ARGB>("bgra_to_argb");
    add<BGRA, BGRA>("bgra_to_bgra");
    add<BGRA, RGB>("bgra_to_rgb");
    add<BGRA, YUV420P>("bgra_to_yuv420p");
    add<BGRA, YUYV422>("bgra_to_yuyv422");
    add<BGRA, RGB565, kRedBlueExchanged>("bgra_to_rgb565");
    add<BGRA, NV12>("bgra_to_nv12");
    add<BGRA, RGB555, kRedBlueExchanged>("bgra_to_rgb555");
    add<BGRA, BGR>("bgra_to_bgr");
    add<BGRA, NV21>("bgra_to_nv21");

    // Unlike the other sources for ARGB, this one has red and blue exchanged. Its alpha is 255,
    // while the next pair gives 0.
    add<RGB, ARGB, kRedBlueExchanged>("rgb_to_argb");
    add<RGB, BGRA, kZeroAlpha>("rgb_to_bgra");
    add<RGB, RGB>("rgb_to_rgb");
    // The only averaged pair. RGB to NV12 takes its chroma from the top left pixel instead, so the
    // two results differ in more than their layout.
    add<RGB, YUV420P, kAveraged>("rgb_to_yuv420p");
    add<RGB, YUYV422>("rgb_to_yuyv422");
    add<RGB, RGB565, kRedBlueExchanged>("rgb_to_rgb565");
    add<RGB, NV12>("rgb_to_nv12");
    add<RGB, RGB555, kRedBlueExchanged>("rgb_to_rgb555");
    add<RGB, BGR>("rgb_to_bgr");
    add<RGB, NV21>("rgb_to_nv21");

    add<YUV420P, ARGB>("yuv420p_to_argb");
    add<YUV420P, BGRA, kZeroAlpha>("yuv420p_to_bgra");
    add<YUV420P, RGB>("yuv420p_to_rgb");
    add<YUV420P, YUV420P>("yuv420p_to_yuv420p");
    add<YUV420P, YUYV422>("yuv420p_to_yuyv422");
    add<YUV420P, RGB565>("yuv420p_to_rgb565");
    add<YUV420P, NV12>("yuv420p_to_nv12");
    add<YUV420P, RGB555>("yuv420p_to_rgb555");
    add<YUV420P, BGR>("yuv420p_to_bgr");
    add<YUV420P, NV21>("yuv420p_to_nv21");

    add<YUYV422, ARGB>("yuyv422_to_argb");
    // The other sources without alpha give BGRA an alpha of 0; this one gives 255.
    add<YUYV422, BGRA>("yuyv422_to_bgra");
    add<YUYV422, RGB>("yuyv422_to_rgb");
    // Takes the chroma of the upper row, whereas the NV12 and NV21 pairs below take that of the
    // lower.
    add<YUYV422, YUV420P>("yuyv422_to_yuv420p");
    add<YUYV422, YUYV422>("yuyv422_to_yuyv422");
    add<YUYV422, RGB565, kRedBlueExchanged>("yuyv422_to_rgb565");
    add<YUYV422, NV12, kLowerChroma>("yuyv422_to_nv12");
    add<YUYV422, RGB555, kRedBlueExchanged>("yuyv422_to_rgb555");
    add<YUYV422, BGR>("yuyv422_to_bgr");
    add<YUYV422, NV21, kLowerChroma>("yuyv422_to_nv21");

    add<RGB565, ARGB>("rgb565_to_argb");
    add<RGB565, BGRA, kZeroAlpha>("rgb565_to_bgra");
    add<RGB565, RGB>("rgb565_to_rgb");
    add<RGB565, YUV420P>("rgb565_to_yuv420p");
    add<RGB565, YUYV422>("rgb565_to_yuyv422");
    add<RGB565, RGB565>("rgb565_to_rgb565");
    add<RGB565, NV12>("rgb565_to_nv12");
    add<RGB565, RGB555, kRedBlueExchanged>("rgb565_to_rgb555");
    add<RGB565, BGR>("rgb565_to_bgr");
    add<RGB565, NV21>("rgb565_to_nv21");

    add<NV12, ARGB>("nv12_to_argb");
    add<NV12, BGRA, kZeroAlpha>("nv12_to_bgra");
    add<NV12, RGB>("nv12_to_rgb");
    add<NV12, YUV420P>("nv12_to_yuv420p");
    add<NV12, YUYV422>("nv12_to_yuyv422");
    add<NV12, RGB565>("nv12_to_rgb565");
    add<NV12, NV12>("nv12_to_nv12");
    // Reads the same layout as NV21 to RGB555, so equal bytes give equal pictures through either
    // pair.
    add<NV12, RGB555, kChromaExchanged>("nv12_to_rgb555");
    add<NV12, BGR>("nv12_to_bgr");
    add<NV12, NV21>("nv21_to_nv12");

    add<RGB555, ARGB>("rgb555_to_argb");
    add<RGB555, BGRA, kZeroAlpha>("rgb555_to_bgra");
    add<RGB555, RGB>("rgb555_to_rgb");
    add<RGB555, YUV420P>("rgb555_to_yuv420p");
    add<RGB555, YUYV422>("rgb555_to_yuyv422");
    add<RGB555, RGB565, kRedBlueExchanged>("rgb555_to_rgb565");
    add<RGB555, NV12>("rgb555_to_nv12");
    add<RGB555, BGR>("rgb555_to_bgr");
    add<RGB555, NV21>("rgb555_to_nv21");

    add<NV21, ARGB>("nv21_to_argb");
    add<NV21, BGRA, kZeroAlpha>("nv21_to_bgra");
    add<NV21, RGB>("nv21_to_rgb");
    add<NV21, YUV420P>("nv21_to_yuv420p");
    add<NV21, YUYV422>("nv21_to_yuyv422");
    add<NV21, RGB565>("nv21_to_rgb565");
    add<NV21, NV12>("nv21_to_nv12");
    add<NV21, RGB555>("nv21_to_rgb555");
    add<NV21, BGR>("nv21_to_bgr");
    add<NV21, NV21>("nv21_to_nv21");

    add<RGBA, YUV420P>("rgba_to_yuv420p");
  }
};

}  // namespace

// Computed at compile time, so it is ready before any code runs. The 121 is 11 * 11 and has to
// grow with the number of formats, as does the Layout tuple.
constexpr std::array<ConvertPair, 121> ConvertPairTable = Table().cells;
