/*
 * Checks the ARM colour converters and bilinear resizers by working out the expected bytes in
 * plain scalar code and asking for an exact match. For conversions, converted picks a fixed-point
 * formula by format pair and mode, and one test compares whole pictures so that stray writes fail
 * too. For resizing, each sample is rebuilt from source positions in sixteenths. Some tests use
 * the entry points, where the last argument picks the back end; others call a converter or resizer
 * directly.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <random>

#include "algutils/include/img_preprocess_arm.h"
#include "algutils/src/imgpreprocess/common/image.h"
#include "tests/algutils/imgpreprocess/guarded_picture.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/allocation_count.h"

namespace {

using Samples = std::array<int, 3>;
const void *const kPlatform = "any";

int convert(GuardedPicture &src, GuardedPicture &dst, uint32_t mode = 0) {
  zqyra_image_resize_param_tag param{};
  param.csc_mode = mode;
  return ZQYRA_ImageConvertExt(&src.pic, nullptr, &dst.pic, nullptr, 1, &param, kPlatform);
}

Samples pixel(const GuardedPicture &picture, int x, int y) {
  const std::string channels = channelsOf(picture.form.space);
  return {*picture.sample(channels[0], x, y), *picture.sample(channels[1], x, y), *picture.sample(channels[2], x, y)};
}

// Fixed point with 64 standing for one. The shift rounds down without adding a half, so
// limited-range white, Y 235, gives 74 * 219 + 109 = 16315 and 16315 >> 6 = 254, not 255. The
// planar I420 form subtracts 8 instead of adding half of y: 16198 >> 6 = 253.
Samples rgbOf(const Samples &yuv, bool fullRange, bool i420Planar) {
  const int y = yuv[0] - 16, u = yuv[1] - 128, v = yuv[2] - 128;
  const int luma = fullRange ? 64 * yuv[0] : i420Planar ? 74 * y - 8 : 74 * y + (y >> 1);
  Samples sums = {luma + 102 * v, luma - 25 * u - 52 * v, luma + 129 * u};
  if (fullRange) sums = {luma + 90 * v, luma - 22 * u - 46 * v, luma + 113 * u};
  for (int &sum : sums) sum = std::clamp(sum >> 6, 0, 255);
  return sums;
}

// Here 128 stands for one, and negative sums round towards minus infinity: pure red gives U = 128
// + (-4845 >> 7) = 128 - 38 = 90.
Samples yuvOf(const Samples &rgb, bool fullRange) {
  const auto [r, g, b] = rgb;
  if (fullRange) {
    return {(38 * r + 75 * g + 15 * b) >> 7, 128 + ((64 * b - 22 * r - 42 * g) >> 7),
            128 + ((64 * r - 54 * g - 10 * b) >> 7)};
  }
  // The halves of g and b are cut off separately: for 255 and 255 they add 254. Writing (g + b) /
  // 2 would add 255 and could change the result.
  return {16 + ((33 * r + 64 * g + 12 * b + g / 2 + b / 2) >> 7), 128 + ((56 * b - 19 * r - 37 * g) >> 7),
          128 + ((56 * r - 47 * g - 9 * b) >> 7)};
}

// Of a pixel of the destination. Only NV21 beside packed RGB has a full range.
Samples converted(const GuardedPicture &src, uint32_t to, uint32_t mode, int x, int y) {
  const uint32_t from = src.form.space;
  const bool planar = to == RGB24P || to == BGR24P, fullRange = mode == 2 && !planar && (from == NV21 || to == NV21);
  if (channelsOf(from) == "YUV") return rgbOf(pixel(src, x, y), fullRange, planar && from == I420);
  if (channelsOf(to) == "RGB") return pixel(src, x, y);
  const zqyra_image_info_tag &size = src.pic.image_info;
  // Chroma comes from the bottom right pixel of each 2x2 block, not from a mean: pixels (4, 0) to
  // (5, 1) all take it from (5, 1), so the four expect the same U and V. At an odd edge the clamp
  // falls back to the last column or row.
  Samples yuv =
      yuvOf(pixel(src, std::min<int>(x | 1, size.width - 1), std::min<int>(y | 1, size.height - 1)), fullRange);
  yuv[0] = yuvOf(pixel(src, x, y), fullRange)[0];
  return yuv;
}

TEST(NeonConversion, WorkedOutColours) {
  const struct {
    uint32_t from, to, mode;
    uint8_t in[3];
    Samples out;
  } cases[] = {{NV12, RGB24, 0, {235, 128, 128}, {254, 254, 254}}, {I420, RGB24P, 0, {235, 128, 128}, {253, 253, 253}},
               {NV21, BGR24, 0, {255, 255, 128}, {255, 228, 255}}, {NV21, ARGB, 2, {1, 128, 128}, {1, 1, 1}},
               {RGB24, NV12, 0, {255, 0, 0}, {81, 90, 239}},       {BGR24, NV21, 2, {0, 255, 0}, {149, 44, 20}}};
  for (const auto &[from, to, mode, in, out] : cases) {
    GuardedPicture src(from, 18, 2), dst(to, 18, 2);
    paint(src, in);
    ASSERT_EQ(convert(src, dst, mode), 0);
    EXPECT_EQ(pixel(dst, 0, 0), out);
    EXPECT_EQ(pixel(dst, 17, 1), out);
  }
}

// Odd sizes reach only the converters themselves. From YUV they leave the last row and column alone.
TEST(NeonConversion, EveryPairFollowsItsFormulaAndWritesNothingElse) {
  AlgLogCapture log;
  int pairs = 0;
  for (const Form &from : forms()) {
    for (const Form &to : forms()) {
      const cvt_cs_func converter = find_cvt_cs_func_arm(from.space, to.space);
      pairs += converter != nullptr;
      for (const int width : {1, 2, 14, 16, 23, 38, 65}) {
        if (!converter) break;
        // Odd widths get three rows and even ones two, so both sides are odd together. For a YUV
        // source, clearing the lowest bit turns 23 into 22, and 1 into 0, where nothing may be
        // written.
        const int height = 2 + width % 2, cut = channelsOf(from.space) == "YUV" ? ~1 : ~0;
        zqyra_image_resize_param_tag param{};
        // Gives mode 1 for widths 1 and 16 and mode 2 for the others, so both ranges are met.
        param.csc_mode = width % 3;
        // dst and expected are built with the same arguments and must begin with equal bytes, as
        // the comparison includes those that no conversion touches.
        const GuardedPicture src(from.space, width, height, 3, width), dst(to.space, width, height, 5),
            expected(to.space, width, height, 5);
        for (int at = 0; at < width * height; ++at) {
          const int x = at % width, y = at / width;
          if (x >= (width & cut) || y >= (height & cut)) continue;
          const Samples samples = converted(src, to.space, param.csc_mode, x, y);
          for (int c = 0; c < 3; ++c) *expected.sample(channelsOf(to.space)[c], x, y) = samples[c];
          if (uint8_t *const alpha = expected.sample('x', x, y)) *alpha = 0;
        }
        const yra::KernelPlanes in(src.pic), out(dst.pic);
        ASSERT_EQ(
            converter(in.data, in.strides, out.data, out.strides, width, height, param.csc_mode ? &param : nullptr), 0);
        ASSERT_TRUE(dst.bytes() == expected.bytes()) << from.space << " to " << to.space << ", width " << width;
      }
    }
  }
  EXPECT_EQ(pairs, 25);
}

TEST(NeonConversion, RefusesWhatItLacksAndWritesNothing) {
  AlgLogCapture log;
  GuardedPicture nv21(NV21, 4, 4), nv12(NV12, 4, 4), i420(I420, 4, 4), rgb(RGB24, 4, 4);
  const std::string before = rgb.bytes();
  EXPECT_EQ(convert(nv21, rgb, 3), -1);
  EXPECT_EQ(convert(rgb, nv21, 3), -1);
  EXPECT_EQ(convert(rgb, i420), -3);
  EXPECT_PRED_FORMAT2(testing::IsSubstring, "Not support convert color 8 -> 0", log.take());
  zqyra_pic_tag sources[] = {nv12.pic, nv12.pic}, results[] = {rgb.pic, rgb.pic};
  // Only the second pair is mismatched, yet rgb must stay unchanged, so the whole batch has to be
  // checked before the first pair is converted.
  sources[1].image_info.width = 3;
  EXPECT_EQ(ZQYRA_ImageConvert_arm(sources, results, 2, kPlatform), -4);
  EXPECT_TRUE(rgb.bytes() == before);
  EXPECT_EQ(convert(nv12, rgb, 3), 0);
}

TEST(NeonConversion, PlatformChoosesTheBackEnd) {
  GuardedPicture white(NV12, 2, 2), rgb(RGB24, 2, 2);
  paint(white, {235, 128, 128});
  ASSERT_EQ(ZQYRA_ImageConvert(&white.pic, &rgb.pic, 1, kPlatform), 0);
  EXPECT_EQ(pixel(rgb, 0, 0)[0], 254);
  ASSERT_EQ(ZQYRA_ImageConvert(&white.pic, &rgb.pic, 1, nullptr), 0);
  EXPECT_EQ(pixel(rgb, 0, 0)[0], 255);

  GuardedPicture five(GRAY, 5, 2), three(GRAY, 3, 2);
  // Pixel 0 of three lies at 0.5 * 5 / 3 - 0.5, a third of the way from column 0 to column 1. In
  // sixteenths that is 5, and 240 * 5 / 16 = 75; the finer weights of the portable code give 80.
  for (int at = 0; at < 10; ++at) *five.sample('Y', at % 5, at / 5) = at % 5 == 1 ? 240 : 0;
  ASSERT_EQ(ZQYRA_ImageResize(&five.pic, &three.pic, 1, kPlatform), 0);
  EXPECT_EQ(*three.sample('Y', 0, 0), 75);  // five sixteenths
  ASSERT_EQ(ZQYRA_ImageResize(&five.pic, &three.pic, 1, nullptr), 0);
  EXPECT_EQ(*three.sample('Y', 0, 0), 80);
}

// The centre of a destination pixel in the source, in sixteenths.
int sixteenths(int index, int from, int to) {
  // Pixel 2 of three from five lies at 3.667, which becomes 59: column 3 with weight 5 and column
  // 4 with weight 11.
  const float position = (index + 0.5) * (static_cast<float>(from) / to) - 0.5;
  return std::lround(16 * std::clamp<float>(position, 0, from - 1));
}

// The ratios reach every width of window, whole weights, halving, and what is too far apart for a window.
TEST(NeonResize, EveryRatioIsBilinearInSixteenths) {
  std::mt19937 random;
  for (int round = 0; round < 600; ++round) {
    // whole moves on once in three rounds while channels changes in each, so every channel count
    // meets every value of whole from 0 to 11.
    const int channels = 1 + round % 3, width = 2 + random() % 40, height = 2 + random() % 3, whole = round / 3 % 12;
    const bool isWhole = whole > 0 && random() % 2;
    const int srcWidth = isWhole ? whole * width : 2 + random() % (1 + (whole + 1) * width);
    const int srcHeight = isWhole && round % 5 ? whole * height : 2 + random() % 9, stride = srcWidth * channels;
    const GuardedMemory src(srcHeight * stride), dst(height * width * channels);
    // Without std::ref, generate_n would advance a copy of the engine, and later draws would
    // repeat the same numbers.
    std::generate_n(src.data(), src.size(), std::ref(random));
    ResizeBilinear_Single_armv8(src.data(), srcWidth, srcHeight, stride, dst.data(), width, height, width * channels,
                                channels);
    for (int at = 0; at < height * width * channels; ++at) {
      const int u = sixteenths(at / channels % width, srcWidth, width),
                v = sixteenths(at / channels / width, srcHeight, height);
      // The four weights add up to 256, so 128 is the half that makes the shift by 8 round to
      // nearest.
      int sum = 128;
      for (int corner = 0; corner < 4; ++corner) {
        const int x = u / 16 + corner % 2, y = v / 16 + corner / 2;
        const int weight = (16 - std::abs(u - 16 * x)) * (16 - std::abs(v - 16 * y));
        // At the last column or row the second neighbour has weight 0 and lies outside the source,
        // so it must not be read.
        if (weight != 0) sum += weight * src.data()[y * stride + x * channels + at % channels];
      }
      ASSERT_EQ(dst.data()[at], sum >> 8) << channels << " channels, " << srcWidth << " to " << width << ", at " << at;
    }
  }
}

TEST(NeonResize, PlacesPicturesAsThePortableOneAndAllocatesNothingOnceWarm) {
  for (const uint32_t space : {I420, GRAY, RGB24, NV12, NV21, BGR24P}) {
    // Going from 128 to 32 puts pixel i at 4 * i + 1.5. Sixteenths hold that half exactly, so the
    // two back ends can agree byte for byte here.
    GuardedPicture src(space, 128, 64), neon(space, 32, 32, 2), portable(space, 32, 32, 2);
    const zqyra_image_resize_param_tag param{128, 0, 0, 1, 0x102030, ZQYRA_RESIZE_MODE_BILINEAR, {}};
    ASSERT_EQ(ZQYRA_ImageResizeExt(&src.pic, nullptr, &portable.pic, nullptr, 1, &param, nullptr), 0);
    ASSERT_EQ(ZQYRA_ImageResizeExt(&src.pic, nullptr, &neon.pic, nullptr, 1, &param, kPlatform), 0);
    // The first NEON call may allocate; only the second, with the same arguments, is counted.
    const int allocations = allocationCount();
    ASSERT_EQ(ZQYRA_ImageResizeExt(&src.pic, nullptr, &neon.pic, nullptr, 1, &param, kPlatform), 0);
    EXPECT_EQ(allocationCount(), allocations);
    EXPECT_TRUE(neon.bytes() == portable.bytes()) << space;  // every weight is a half
  }
}

TEST(NeonResize, Refusals) {
  AlgLogCapture log;
  const struct {
    uint32_t space;
    int side;
    const char *text;
  } cases[] = {{ARGB, 4, "Not support color space:14"},
               {I444, 4, "Not support color space:7"},
               {NV12, 2, "must be greater than or equal to 4"},
               {GRAY, 1, "must be greater than or equal to 2"}};
  for (const auto &[space, side, text] : cases) {
    GuardedPicture src(space, 8, 8), dst(space, side, side);
    EXPECT_EQ(ZQYRA_ImageResizeExt_arm(&src.pic, nullptr, &dst.pic, nullptr, 1, nullptr), -1);
    const std::string lines = log.take();
    EXPECT_PRED_FORMAT2(testing::IsSubstring, text, lines);
    EXPECT_PRED_FORMAT2(testing::IsSubstring, "resize i:0 failed. ret:-1", lines);
  }
  // The pointers are null, so the channel count has to be refused before any sample is read.
  ResizeBilinear_Single_armv8(nullptr, 4, 4, 16, nullptr, 2, 2, 8, 4);
  EXPECT_PRED_FORMAT2(testing::IsSubstring, "channelCount only support[1,3], current is 4", log.take());
}

}  // namespace
