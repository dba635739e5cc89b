/*
 * Tests whole scaling contexts: formats, filter kinds, slices, colour settings and refusals. Most
 * tests build Frames, run them through a context of the fixture and compare the destination with a
 * flat pattern, with a plain model of the arithmetic or with another run. A context remembers its
 * progress from slice to slice, so runs that are compared slice by slice get contexts of their
 * own. Since frames of one shape start with equal bytes, the comparison covers the gaps between
 * rows as well. Messages are read back through ScalerLog.
 */
#include <random>

#include "tests/algutils/algutils/scaler/scaler_fixture.h"

namespace {

using namespace yra::scaler;

constexpr uint32_t kKinds[] = {zq_fast_bilinear, zq_bilinear, zq_bicubic, zq_raised_cosine, zq_nearest, zq_area,
                               zq_cubic_linear,  zq_gauss,    zq_sinc,    zq_lanczos,       zq_spline};
constexpr int YUV420P = SCALER_FMT_YUV420P, GRAY8 = SCALER_FMT_GRAY8;

// The source rows from y on.
int scaleSlice(scaler_context *context, const Frame &src, const Frame &dst, int y, int rows) {
  const FormatDesc &format = describe(src.format);
  const uint8_t *planes[3] = {src.data[0], src.data[1], src.data[2]};
  // Chroma pointers move by the shifted row, so y has to be a multiple of 1 << vShift. The loop
  // covers the format's own planes; a palette behind them keeps its start, as it has no rows to
  // skip.
  for (int p = 0; p < format.planes; ++p) planes[p] = &src.at(p, 0, p ? y >> format.vShift : y);
  return scaler_scale_slice(context, planes, src.stride, y, rows, dst.data, dst.stride);
}

TEST(Scaler, AFlatPictureStaysFlatThroughEveryKindAtEverySmallSize) {
  for (int height = 1; height <= 9; ++height) {
    for (int width = 4; width <= 11; ++width) {
      const Frame src(YUV420P, width, height);
      // The weights of a filter add up to one, so a constant has to come out unchanged, even 255,
      // where a rounding error upwards would overflow a byte. Odd source widths add zq_even_taps,
      // so both tap counts are covered.
      src.fill({{255}, {3}, {40}});
      for (const auto &[dstWidth, dstHeight] : {std::pair{8, 1}, {9, 2}, {10, 3}, {8, 7}, {21, 12}}) {
        const Frame dst(YUV420P, dstWidth, dstHeight), expected(YUV420P, dstWidth, dstHeight);
        expected.fill({{255}, {3}, {40}});
        for (const uint32_t kind : kKinds) {
          // Cleared before each kind, or the result of the previous one could pass for this one's.
          dst.fill({{0}, {0}, {0}});
          ASSERT_EQ(scale(src, dst, kind | (width % 2 ? uint32_t{zq_even_taps} : 0)), dstHeight);
          // The fast filter loses one part in 128 of the chroma.
          if (kind == zq_fast_bilinear) {
            // One chroma sample is held to within 1, and the luma has to be exact. equals() would
            // be too strict here, as it covers the chroma too.
            ASSERT_NEAR(dst.at(2, 0, 0), 40, 1);
            for (int y = 0; y < dstHeight; ++y) ASSERT_EQ(dst.row(0, y), expected.row(0, y));
          } else {
            ASSERT_TRUE(dst.equals(expected)) << width << "x" << height << " to " << dstWidth << ", kind " << kind;
          }
        }
      }
    }
  }
}

// Sums over the context's own coefficients, sample by sample: this tests the rings and both vector loops.
TEST(Scaler, APlaneIsFilteredAcrossThenDown) {
  // The sizes cover a ratio of 3 to 2, a wide enlargement and a strong reduction. Positions and
  // coefficients are taken from the context, so this checks how they are applied, not how they are
  // built.
  for (const auto &[srcWidth, srcHeight, dstWidth, dstHeight] :
       {std::array{96, 54, 64, 36}, {40, 10, 1070, 23}, {300, 90, 43, 9}}) {
    const Frame src(GRAY8, srcWidth, srcHeight), dst(GRAY8, dstWidth, dstHeight), expected(GRAY8, dstWidth, dstHeight);
    const Context c = contextFor(src, dst, zq_bicubic);
    ASSERT_EQ(scaleSlice(c.get(), src, dst, 0, srcHeight), dstHeight);
    for (int y = 0; y < dstHeight; ++y) {
      for (int x = 0; x < dstWidth; ++x) {
        // Half of 1 << 19, so that the final shift rounds to nearest.
        int down = 1 << 18;
        for (int j = 0; j < c->v_luma_taps; ++j) {
          int across = 0;
          for (int i = 0; i < c->h_luma_taps; ++i) {
            across += src.at(0, c->h_luma_pos[x] + i, c->v_luma_pos[y] + j) * c->h_luma_coeffs[x * c->h_luma_taps + i];
          }
          // Across, a sample of 255 becomes 255 * 16384 >> 7 = 32640. The cubic can overshoot
          // that, hence the upper limit of 32767, which keeps the value in 16 bits. Down, the
          // weights add up to 4096: 7 bits left from the first pass and 12 from the second make
          // the 19 that are shifted out.
          down += std::min(across >> 7, 32767) * c->v_luma_coeffs[y * c->v_luma_taps + j];
        }
        expected.at(0, x, y) = std::clamp(down >> 19, 0, 255);
      }
    }
    EXPECT_TRUE(dst.equals(expected)) << srcWidth;
  }
}

TEST(Scaler, FastBilinearInterpolatesAndStopsAtTheEdge) {
  const Frame src(GRAY8, 16, 1), dst(GRAY8, 32, 1);
  // Twice the width gives steps of 5: output x lies at x / 2 in the source, without the shift by
  // half a sample that centred filters have. Output 31 would be 155, but no sample follows the
  // last, so it remains 150.
  for (int x = 0; x < 16; ++x) src.at(0, x, 0) = 10 * x;
  ASSERT_EQ(scale(src, dst, zq_fast_bilinear), 1);
  for (int x = 0; x < 32; ++x) EXPECT_EQ(dst.at(0, x, 0), std::min(5 * x, 150));
}

// Whatever is accepted writes all rows and stays within its planes, and slices give what the whole picture gives.
TEST(Scaler, RandomRequestsWholeAndInSlices) {
  // The fixed seed makes a failing request come up again in the next run.
  std::mt19937 random(5);
  // Draws format numbers below 54 until one has the wanted role, so the role must belong to at
  // least one of them.
  const auto pick = [&](FormatTraits role) {
    for (;;) {
      const int format = random() % 54;
      if (describe(format).is(role)) return format;
    }
  };
  // Shared by the contexts of every eleventh request and freed once, after the last of them is
  // gone.
  scaler_filter *const blur = scaler_filter_preset(0, 1.5f, 1, 0.3f, 0, 1, -2);
  int accepted = 0;
  for (int i = 0; i < 3000; ++i) {
    const bool isSameSize = i % 3 == 0;
    const Frame src(pick(kSource), 8 + random() % 30, 1 + random() % 40);
    // Every ninth request keeps its format if that can also be written. As 9 is a multiple of 3
    // the size is the same too, which leads to the plain copies.
    const int format = i % 9 == 0 && describe(src.format).is(kTarget) ? src.format : pick(kTarget);
    const int width = isSameSize ? src.width : 8 + random() % 40, height = isSameSize ? src.height : 1 + random() % 40;
    // Every seventh request sets bit 16 of the flags. Its slices are then run from the top only,
    // and the upward pass is left out.
    const uint32_t drop = i % 7 == 0 ? 1 : 0;
    const uint32_t flags = kKinds[random() % std::size(kKinds)] | drop << 16 | (i % 5 ? 0 : uint32_t{zq_even_taps});
    const scaler_filter *const filter = i % 11 == 0 ? blur : nullptr;
    SCOPED_TRACE(testing::Message() << i << ": " << src.format << " to " << format << ", flags " << flags);
    const Frame whole(format, width, height), sliced(format, width, height), upward(format, width, height);
    const int rows = scale(src, whole, flags, filter);
    const bool lacksRepack = isSameSize && describe(src.format).is(kRgb) && describe(format).is(kRgb);
    // Two outcomes are no failure: the context was refused, or two RGB formats of the same size
    // have no repack between them, which gives 0 rows. Whatever gets past this line has to write
    // the full height.
    if (rows < 0 || (rows == 0 && lacksRepack)) continue;
    ++accepted;
    ASSERT_EQ(rows, height);

    // Each direction needs a context of its own, since the first slice settles which way the rows
    // go.
    const Context down = contextFor(src, sliced, flags, filter), up = contextFor(src, upward, flags, filter);
    // Slices have to begin on a whole line of chroma in both pictures. With a shift of 1 on each
    // side, 1 to 3 become 4, 8 or 12 rows.
    const int step = (1 + random() % 3) << down->chroma_src_v_shift << down->chroma_dst_v_shift;
    int doneDown = 0, doneUp = 0;
    // rest starts at the last multiple of step, so both directions cut the picture at the same
    // rows. For 21 rows in steps of 8, y is 0, 8, 16 and rest is 16, 8, 0, and the slice at 16 has
    // 5 rows in both.
    for (int y = 0, rest = (src.height - 1) / step * step; y < src.height; y += step, rest -= step) {
      doneDown += scaleSlice(down.get(), src, sliced, y, std::min(step, src.height - y));
      if (!drop) doneUp += scaleSlice(up.get(), src, upward, rest, std::min(step, src.height - rest));
    }
    ASSERT_EQ(doneDown, height);
    ASSERT_TRUE(drop || doneUp == height);
    // On this path chroma is enlarged within each slice, so its rows at the cuts differ from those
    // of the whole picture. For upward runs only the row count is checked here; the next test
    // compares their picture.
    const bool doublesEachSlice = isSameSize && src.format == SCALER_FMT_YUV410P && format == YUV420P;
    ASSERT_TRUE(doublesEachSlice || sliced.equals(whole));
  }
  // Guards the test itself: without it, a scaler that refused nearly everything would pass.
  EXPECT_GT(accepted, 2000);
  scaler_filter_free(blur);
}

TEST(Scaler, BottomUpSlicesGiveThePictureTheSameWayUp) {
  const Frame src(YUV420P, 16, 16), down(SCALER_FMT_NV21, 8, 8), up(SCALER_FMT_NV21, 8, 8);
  ASSERT_EQ(scale(src, down, zq_area), 8);
  const Context context = contextFor(src, up, zq_area);
  ScalerLog log;
  // Rows 8 to 11 touch neither the top nor the bottom of the 16, so they do not tell a direction.
  // The refusal writes nothing, and the context can still be started properly.
  EXPECT_EQ(scaleSlice(context.get(), src, up, 8, 4), 0);
  EXPECT_EQ(log.take(), "scaler: first slice refused\n");
  // Ending at row 16 makes this a run from the bottom: 4 rows give 2, and the remaining 12 give 6.
  // The picture must not come out upside down, which the last line checks against a run from the
  // top.
  EXPECT_EQ(scaleSlice(context.get(), src, up, 12, 4), 2);
  EXPECT_EQ(scaleSlice(context.get(), src, up, 0, 12), 6);
  EXPECT_TRUE(up.equals(down));
}

// One pattern for each plane, repeated along the rows, for the source and for the expected result.
struct FlatCase {
  int from;
  std::vector<Bytes> src;
  int to;
  std::vector<Bytes> dst;
  uint32_t flags = zq_bilinear;
};

// The destination size comes first. An ASSERT in here leaves this function only, so a caller's
// loop goes on to its next case, and the trace names the formats that failed.
void expectFlat(const FlatCase &each, int dstWidth, int dstHeight, int srcWidth, int srcHeight) {
  const Frame src(each.from, srcWidth, srcHeight), dst(each.to, dstWidth, dstHeight);
  const Frame expected(each.to, dstWidth, dstHeight);
  src.fill(each.src);
  SCOPED_TRACE(testing::Message() << each.from << " to " << each.to);
  ASSERT_EQ(scale(src, dst, each.flags), dstHeight);
  EXPECT_TRUE(dst.equals(expected.fill(each.dst)));
}

TEST(Scaler, ReadersAndWritersOfEveryLayout) {
  // The luma of full red is about 16 + 0.257 * 255 = 81.5, and readers give 81 or 82. Five bits of
  // red are read as 248, which gives 79.7, hence 79 for the dark one.
  const std::vector<Bytes> red{{81}, {90}, {239}}, darkRed{{79}, {91}, {236}}, some{{100}, {50}, {200}};
  const std::vector<Bytes> neutral{{100}, {128}, {128}};
  // A pattern is one pixel or one pair of pixels. For indexed sources the second one is the
  // palette, in which index 1 is bytes 4 to 7. That entry is read as blue, green, red for
  // SCALER_FMT_PALETTE, but as finished Y, U, V for SCALER_FMT_RGB8.
  const FlatCase cases[] = {
      {SCALER_FMT_RGB24, {{255, 0, 0}}, YUV420P, {{82}, {90}, {239}}},
      {SCALER_FMT_BGR24, {{0, 0, 255}}, SCALER_FMT_YUV444P, {{82}, {90}, {239}}},
      {SCALER_FMT_RGB32, {{0, 0, 255, 9}}, SCALER_FMT_YUV410P, {{82}, {90}, {239}}},
      {SCALER_FMT_BGR32, {{255, 0, 0, 9}}, SCALER_FMT_NV12, {{82}, {90, 239}}},
      {SCALER_FMT_RGB565, {{0x1F, 0}}, YUV420P, darkRed},
      {SCALER_FMT_BGR565, {{0, 0xF8}}, YUV420P, darkRed},
      {SCALER_FMT_RGB555, {{0x1F, 0}}, YUV420P, darkRed},
      {SCALER_FMT_BGR555, {{0, 0x7C}}, YUV420P, darkRed},
      {SCALER_FMT_PALETTE, {{1}, {0, 0, 0, 0, 0, 0, 255, 0}}, YUV420P, red},
      {SCALER_FMT_RGB8, {{1}, {0, 0, 0, 0, 100, 50, 200, 0}}, YUV420P, some},
      {SCALER_FMT_YUYV422, {{100, 50, 100, 200}}, SCALER_FMT_UYVY422, {{50, 100, 200, 100}}, zq_bicubic},
      {SCALER_FMT_UYVY422, {{50, 100, 200, 100}}, SCALER_FMT_NV21, {{100}, {200, 50}}},
      {SCALER_FMT_NV21, {{100}, {200, 50}}, SCALER_FMT_YUYV422, {{100, 50, 100, 200}}, zq_bicubic},
      {SCALER_FMT_NV12, {{100}, {50, 200}}, SCALER_FMT_YUV411P, some},
      {SCALER_FMT_GRAY16BE, {{100, 7}}, YUV420P, neutral},
      {SCALER_FMT_GRAY16LE, {{7, 100}}, SCALER_FMT_GRAY16BE, {{100}}},
      {YUV420P, {{128}, {128}, {128}}, SCALER_FMT_RGB24, {{129}}, zq_bicubic},
      {SCALER_FMT_YUV420P_FULL, neutral, SCALER_FMT_RGB24, {{99}}, zq_bicubic},
      // Chroma moves red up by 152 steps of luma, and green and blue below black.
      {YUV420P, red, SCALER_FMT_BGR24, {{0, 0, 252}}, zq_bicubic},
      {YUV420P, red, SCALER_FMT_RGB32, {{0, 0, 252, 0}}, zq_bicubic},
      {YUV420P, red, SCALER_FMT_BGR32, {{252, 0, 0, 0}}, zq_bicubic},
      {YUV420P, red, SCALER_FMT_RGB565, {{0x1F, 0}}, zq_bicubic},
      {YUV420P, red, SCALER_FMT_BGR555, {{0, 0x7C}}, zq_bicubic},
      {YUV420P, {{255}, {0}, {255}}, SCALER_FMT_MONO_BLACK, {{0xFF}}},
      {GRAY8, {{255}}, SCALER_FMT_RGB8, {{0xFF}}},
      {GRAY8, {{255}}, SCALER_FMT_BGR4, {{0xFF}}},
      {GRAY8, {{0}}, SCALER_FMT_RGB4_BYTE, {{0}}},
  };
  // 21x14 to 16x11 changes both sizes, so no same-size path is taken, and the odd numbers leave
  // chroma planes with rounded sizes.
  for (const FlatCase &each : cases) expectFlat(each, 16, 11, 21, 14);

  // A source with a single line of chroma
  expectFlat({SCALER_FMT_YUV410P, red, SCALER_FMT_YUYV422, {{81, 90, 81, 239}}, zq_area}, 16, 4, 16, 4);
  expectFlat({SCALER_FMT_YUV410P, red, SCALER_FMT_RGB24, {{252, 0, 0}}, zq_area}, 16, 4, 16, 4);
}

TEST(Scaler, SameSizePaths) {
  const std::vector<Bytes> yuv{{1, 2, 3}, {50, 51}, {200}};
  // Unequal bytes reveal samples that are moved or mixed, which a flat colour would hide. Grey
  // widened to 16 bits repeats its byte, and narrowing keeps the high one, the 2 of {1, 2} in
  // little endian. Sources without chroma yield 128. The pattern of three over the pairs of NV21
  // comes through only if the bytes are copied as they are.
  const FlatCase cases[] = {
      {YUV420P, yuv, YUV420P, yuv},
      {YUV420P, yuv, SCALER_FMT_NV12, {{1, 2, 3}, {50, 200, 51, 200}}},
      {YUV420P, yuv, SCALER_FMT_NV21, {{1, 2, 3}, {200, 50, 200, 51}}},
      {YUV420P, {{1, 2}, {50}, {200}}, SCALER_FMT_YUYV422, {{1, 50, 2, 200}}, zq_nearest},
      {YUV420P, {{1, 2}, {50}, {200}}, SCALER_FMT_UYVY422, {{50, 1, 200, 2}}, zq_fast_bilinear},
      {YUV420P, yuv, GRAY8, {{1, 2, 3}}},
      {YUV420P, yuv, SCALER_FMT_GRAY16LE, {{1, 1, 2, 2, 3, 3}}},
      {SCALER_FMT_YUV410P, {{1, 2, 3}, {50}, {200}}, YUV420P, {{1, 2, 3}, {50}, {200}}},
      {SCALER_FMT_BGR24, {{0, 0, 255}}, YUV420P, {{81}, {91}, {239}}},
      {SCALER_FMT_NV21, {{1, 2}, {3, 4, 5}}, SCALER_FMT_NV21, {{1, 2}, {3, 4, 5}}},
      {GRAY8, {{1, 2}}, SCALER_FMT_NV12, {{1, 2}, {128}}},
      {SCALER_FMT_GRAY16BE, {{1, 2}}, SCALER_FMT_GRAY16BE, {{1, 2}}},
      {SCALER_FMT_GRAY16BE, {{1, 2}}, SCALER_FMT_GRAY16LE, {{2, 1}}},
      {SCALER_FMT_GRAY16LE, {{1, 2}}, SCALER_FMT_YUV422P, {{2}, {128}, {128}}},
      {SCALER_FMT_RGB24, {{1, 2, 3}}, SCALER_FMT_BGR24, {{3, 2, 1}}},
      {SCALER_FMT_BGR24, {{1, 2, 3}}, SCALER_FMT_BGRA, {{1, 2, 3, 0}}},
      {SCALER_FMT_RGB565, {{0x1F, 0}}, SCALER_FMT_BGR555, {{0, 0x7C}}, zq_nearest},
  };
  for (const FlatCase &each : cases) expectFlat(each, 9, 5, 9, 5);

  ScalerLog log;
  // The context is made, and only the scaling finds no converter: the result is 0 rows, not -1.
  EXPECT_EQ(scale({SCALER_FMT_RGB32, 8, 2}, {SCALER_FMT_RGB24, 8, 2}, zq_bilinear), 0);
  EXPECT_EQ(log.take(), "scaler: no repack rgb32 to rgb24\n");
}

TEST(Scaler, DitherMixesNeighbouringLevels) {
  // Luma 124 lies between the levels 15 and 16 of 5 bits; 128 and more, which is 16, needs a dither of 4.
  const Frame src(GRAY8, 8, 4), words(SCALER_FMT_RGB555, 8, 2), bits(SCALER_FMT_MONO_BLACK, 8, 2);
  src.fill({{124}});
  ASSERT_EQ(scale(src, words, zq_area), 2);
  const auto levels = [&](int x, int y) {
    // The low byte comes first. The last field is not masked, so a set top bit of the 16 would
    // make the comparison fail.
    const int word = words.at(0, 2 * x, y) | words.at(0, 2 * x + 1, y) << 8;
    return std::array{word & 31, word >> 5 & 31, word >> 10};
  };
  // The fields do not use the same dither at one pixel, and the neighbours to the right and below
  // have the levels exchanged. Their mean therefore lies between 15 and 16, as the luma does.
  EXPECT_EQ(levels(0, 0), (std::array{16, 15, 15}));
  EXPECT_EQ(levels(1, 0), (std::array{15, 16, 16}));
  EXPECT_EQ(levels(0, 1), (std::array{15, 16, 16}));
  ASSERT_EQ(scale(src, bits, zq_area), 2);
  EXPECT_EQ(bits.at(0, 0, 0), 0b10101010);  // a dither of 113 and more reaches the middle
  EXPECT_EQ(bits.at(0, 0, 1), 0b01010101);
}

TEST(Scaler, SliceConvertersAndColourDetails) {
  const Frame src(SCALER_FMT_YUV422P, 22, 3), dst(SCALER_FMT_RGB24, 22, 3);
  src.fill({{128}, {128}, {128}});
  const Context context = contextFor(src, dst, zq_bilinear);
  const auto convert = [&] {
    // The converter writes to the strides it gets, and the last one comes back doubled, so each
    // run needs new copies.
    const uint8_t *planes[] = {src.data[0], src.data[1], src.data[2]};
    int32_t strides[] = {src.stride[0], src.stride[1], src.stride[2]};
    dst.fill({{7}});
    EXPECT_EQ(rgb_slice_converter_for(context.get())(context.get(), planes, strides, 0, 3, dst.data, dst.stride), 3);
    EXPECT_EQ(strides[2], 2 * src.stride[2]);
    // Byte 59 is the last of pixel 19 and byte 60 the first of pixel 20: of the 22 pixels in a row
    // the converter writes 20, and the 7 of the fill remains in the last two.
    EXPECT_EQ(dst.at(0, 60, 2), 7);
    return dst.at(0, 59, 2);
  };
  const auto set = [&](int32_t brightness, int32_t contrast, int32_t saturation) {
    const int32_t *const row = scaler_coeff_table[1];
    return scaler_set_colour_details(context.get(), row, 0, row, 0, brightness, contrast, saturation);
  };
  EXPECT_EQ(convert(), 129);
  // Contrast and saturation are 16.16 numbers, with 1 << 16 as neutral. Twice the contrast lifts
  // the 129 past the top, where it is clipped to 255.
  ASSERT_EQ(set(0, 2 << 16, 4 << 16), 0);
  EXPECT_EQ(convert(), 255);
  // A refused setting must leave the earlier one in force: the values read back next are still 2
  // << 16 and 4 << 16.
  EXPECT_EQ(set(INT32_MIN, INT32_MAX, INT32_MAX), -1);
  int32_t *inverse, *forward, srcRange, dstRange, brightness, contrast, saturation;
  // The two table pointers are set by the call, not filled in, so the tables belong to the
  // library. They are passed on to another context further down.
  ASSERT_EQ(scaler_get_colour_details(context.get(), &inverse, &srcRange, &forward, &dstRange, &brightness, &contrast,
                                      &saturation),
            0);
  EXPECT_EQ((std::array{inverse[0], contrast, saturation}), (std::array{117504, 2 << 16, 4 << 16}));
  src.fill({{255}, {0}, {0}});
  EXPECT_EQ(convert(), 0);  // the largest displacements stay within the tables

  // Nothing is converted to RGB here, so colour details are refused and there is no slice
  // converter.
  const Context yuv = contextFor(src, src, zq_bilinear);
  EXPECT_EQ(scaler_set_colour_details(yuv.get(), inverse, 0, forward, 0, 0, 1 << 16, 1 << 16), -1);
  EXPECT_EQ(printedBy([&] { rgb_slice_converter_for(yuv.get()); }), "rgb_slice_converter_for is 0.\n");
}

TEST(Scaler, RefusalsReuseAndVerboseLines) {
  ScalerLog log;
  const auto lineOf = [&](int srcWidth, int from, int dstWidth, int to, uint32_t flags = zq_bicubic) {
    const Context context(
        scaler_context_create(srcWidth, 480, from, dstWidth, 240, to, flags, nullptr, nullptr, nullptr));
    const std::string text = log.take();
    // Keeps the last line of the log. The search starts before the final newline: in "a\nb\n" it
    // finds index 1 and returns "b\n". With a single line nothing is found, and npos + 1 wraps
    // round to 0, the start.
    return (context ? "" : "null: ") + text.substr(text.rfind('\n', text.size() - 2) + 1);
  };
  EXPECT_EQ(lineOf(8, SCALER_FMT_RGB4, 8, 0), "null: scaler: source format rgb4 refused\n");
  EXPECT_EQ(lineOf(8, -7, 8, 0), "null: scaler: source format Unknown format refused\n");
  EXPECT_EQ(lineOf(8, 0, 8, SCALER_FMT_YUV440P_FULL), "null: scaler: destination format yuv440p refused\n");
  EXPECT_EQ(lineOf(3, 0, 8, 0), "null: scaler: size refused, 3x480 -> 8x240\n");
  EXPECT_EQ(lineOf(32768, 0, 8000, 0), "null: scaler: size refused, 32768x480 -> 8000x240\n");
  // For these two only the refusal counts: the text has to begin with "null", whatever the reason
  // given.
  EXPECT_EQ(lineOf(8, 0, 8, SCALER_FMT_ARGB).find("null"), 0u);
  EXPECT_EQ(lineOf(8, 0, 8, SCALER_FMT_RGB24, zq_wide_chroma_out).find("null"), 0u);
  // Halving the size doubles the taps: the cubic luma goes from 4 to 8 and the linear chroma from
  // 2 to 4, across and down alike.
  EXPECT_EQ(lineOf(640, 0, 320, SCALER_FMT_NV12, zq_cubic_linear | zq_verbose),
            "Scaler: zq_cubic_linear, yuv420p to nv12, taps 8 4 8 4, 640x480 to 320x240\n");

  const double param[] = {4, 0};
  scaler_context *context = scaler_context_reuse(nullptr, 32, 32, 0, 16, 16, 0, zq_lanczos, nullptr, nullptr, param);
  const auto reuse = [&](int width) {
    // Flags and parameters are read from the very context that may be replaced, so the function
    // has to take them over before it frees the old one. The 4 that is checked below shows that
    // they survive.
    return scaler_context_reuse(context, 32, 32, 0, width, 16, 0, context->flags, nullptr, nullptr,
                                context->filter_param);
  };
  EXPECT_EQ(reuse(16), context);
  // Another width gives up the old context, so the result has to be stored and the former pointer
  // must not be used again. An equal request, as above, returns the same pointer.
  context = reuse(24);
  EXPECT_EQ(context->filter_param[0], 4);
  EXPECT_EQ(context->dst_width, 24);
  scaler_context_free(context);
}

}  // namespace
