// Entries of several steps: resize with conversion, and the input of networks.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <thread>

#include "algutils/include/img_preprocess.h"
#include "algutils/include/numbers.h"
#include "sdk/core/env.h"
#include "tests/algutils/imgpreprocess/guarded_picture.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/allocation_count.h"

namespace {

using Param = zqyra_image_resize_param_tag;

// The two steps by themselves, with a picture in between that has the size given.
void stepByStep(const GuardedPicture &src, const zqyra_rect_tag *from, GuardedPicture &dst, const zqyra_rect_tag *to,
                int width, int height, const Param &param) {
  const auto resize = ZQYRA_ImageResizeExt, convert = ZQYRA_ImageConvertExt;
  // When converting first, the picture in between already has the destination's colour space;
  // otherwise it still has the source's.
  GuardedPicture between((param.is_cvt_first ? dst : src).form.space, width, height);
  // The source rectangle belongs to the first step and the destination's to the second. A failed
  // ASSERT leaves this helper, but the test that called it goes on.
  ASSERT_EQ((param.is_cvt_first ? convert : resize)(&src.pic, from, &between.pic, nullptr, 1, &param, nullptr), 0);
  ASSERT_EQ((param.is_cvt_first ? resize : convert)(&between.pic, nullptr, &dst.pic, to, 1, &param, nullptr), 0);
}

TEST(ResizeAndConvert, IsBothStepsInTheOrderAskedFor) {
  // Corners are inclusive: 4 to 39 by 2 to 17 is 36 x 16, and 2 to 19 by 4 to 15 is 18 x 12. The
  // picture in between gets one of these sizes below.
  const zqyra_rect_tag from{{4, 2}, {39, 17}}, to{{2, 4}, {19, 15}};
  const uint32_t pairs[][2] = {{NV12, RGB24}, {RGB24, I420}, {YUYV, BGR24}, {NV21, GRAY}, {NV12, NV12}};
  for (const auto &[srcSpace, dstSpace] : pairs) {
    for (const uint32_t convertFirst : {0, 1}) {
      const GuardedPicture src(srcSpace, 40, 18, 2);
      // Both start out alike, so comparing all bytes also covers what lies outside the rectangle.
      GuardedPicture dst(dstSpace, 20, 16, 2, 5), expected(dstSpace, 20, 16, 2, 5);
      const Param param{128, 2, convertFirst, 1, 0x605040, 0, {}};
      stepByStep(src, &from, expected, &to, convertFirst ? 36 : 18, convertFirst ? 16 : 12, param);
      ASSERT_EQ(ZQYRA_ImageResizeAndConvertExt(&src.pic, &from, &dst.pic, &to, 1, &param, nullptr), 0);
      EXPECT_EQ(dst.bytes(), expected.bytes()) << srcSpace << " to " << dstSpace << ", " << convertFirst;
    }
  }
}

// The picture in between has a colour space that knows no odd sizes.
TEST(ResizeAndConvert, OddSizesAreWrittenToTheEnd) {
  // The second colour is the first under the limited-range BT.601 formulas: R = 1.164 * (120 - 16)
  // + 1.596 * (170 - 128), about 188.
  const uint8_t yuv[3] = {120, 90, 170}, rgb[3] = {188, 102, 44};
  const GuardedPicture src(NV12, 20, 12), expected(RGB24, 9, 7), expectedBack(I420, 6, 4);
  GuardedPicture odd(RGB24, 9, 7), even(I420, 6, 4);
  paint(src, yuv);
  paint(expected, rgb);
  paint(expectedBack, yuv);
  // With one colour throughout, a last row or column left unwritten differs from the expected
  // picture.
  ASSERT_EQ(ZQYRA_ImageResizeAndConvert(&src.pic, &odd.pic, 1, nullptr), 0);
  EXPECT_EQ(odd.bytes(), expected.bytes());
  const Param convertFirst{128, 0, 1, 0, 0, 0, {}};
  // The way back starts from the 9 x 7 result just made, and converting first puts I420 at that
  // odd size in between.
  ASSERT_EQ(ZQYRA_ImageResizeAndConvertExt(&odd.pic, nullptr, &even.pic, nullptr, 1, &convertFirst, nullptr), 0);
  EXPECT_EQ(even.bytes(), expectedBack.bytes());
}

TEST(ResizeAndConvert, WithoutARecordTheEnvironmentGivesTheMode) {
  const GuardedPicture src(NV12, 20, 12);
  GuardedPicture dst(RGB24, 8, 6), expected(RGB24, 8, 6);
  // Mode 3 in the record is what BT709 in the environment must amount to.
  stepByStep(src, nullptr, expected, nullptr, 8, 6, {128, 3, 0, 0, 0, 0, {}});
  yra::env::set("IMAGE_DECODE_CSC_MODE", "BT709");
  EXPECT_EQ(ZQYRA_ImageResizeAndConvert(&src.pic, &dst.pic, 1, nullptr), 0);
  yra::env::unset("IMAGE_DECODE_CSC_MODE");
  EXPECT_EQ(dst.bytes(), expected.bytes());
}

TEST(ResizeAndConvert, InOnePassWhereBothAreNeeded) {
  const uint8_t yuv[3] = {120, 90, 170}, rgb[3] = {188, 102, 44};
  const GuardedPicture src(NV12, 20, 12, 2);
  paint(src, yuv);
  // The first row needs both steps. The second has the source's size and needs the conversion
  // alone, the third has its colour space and needs the resize alone.
  const struct {
    uint32_t space;
    int width, height;
  } rows[] = {{RGB24P, 7, 5}, {RGBA, 20, 12}, {NV12, 8, 6}};
  for (const auto &row : rows) {
    GuardedPicture dst(row.space, row.width, row.height);
    ASSERT_EQ(ZQYRA_ImageConvertAndResize_c(&src.pic, &dst.pic, 1, nullptr), 0);
    const std::string channels = channelsOf(row.space);
    for (int c = 0; c < 3; ++c) {
      EXPECT_EQ(*dst.sample(channels[c], row.width - 1, row.height - 1), (row.space == NV12 ? yuv : rgb)[c]);
    }
  }
}

TEST(ResizeAndConvert, StopsAtWhatFails) {
  AlgLogCapture log;
  const GuardedPicture src(NV12, 20, 12), i444(I444, 8, 6), rgb(RGB24, 8, 6), tiny(RGB24, 2, 2), odd(NV12, 8, 5);
  const auto all = [&] { return i444.bytes() + rgb.bytes() + tiny.bytes() + odd.bytes(); };
  const std::string before = all();
  const Param param{};
  // The picture's last column is 7, so the first rectangle reaches one too far and the second just
  // fits.
  const zqyra_rect_tag outside[] = {{{0, 0}, {8, 5}}, {{0, 0}, {7, 5}}};
  // The second pair would succeed by itself. That its picture stays unchanged shows that a batch
  // ends at the first failure.
  const auto run = [&](auto entry, const zqyra_pic_tag &first, const zqyra_rect_tag *rects = nullptr) {
    const zqyra_pic_tag from[] = {src.pic, src.pic};
    zqyra_pic_tag to[] = {first, rgb.pic};
    // Entries without rectangles and record take four arguments. The choice is made while
    // compiling, because the other call would not compile for them.
    if constexpr (std::is_same_v<decltype(entry), decltype(&ZQYRA_ImageResizeAndConvert)>) {
      return entry(from, to, 2, nullptr);
    } else {
      return entry(from, nullptr, to, rects, 2, &param, nullptr);
    }
  };
  // The resize has gone through when the conversion to I444 fails, and still no destination may
  // change.
  EXPECT_EQ(run(ZQYRA_ImageResizeAndConvertExt, i444.pic), -3);
  EXPECT_NE(log.take().find("ERROR: ImageConvertExt_c\n"), std::string::npos);
  EXPECT_EQ(run(ZQYRA_ImageResizeAndConvertExt, tiny.pic), -1);
  EXPECT_NE(log.take().find("ERROR: ImageResizeExt_c\n"), std::string::npos);
  EXPECT_EQ(run(ZQYRA_ImageResizeAndConvertExt, odd.pic), -4);
  EXPECT_EQ(run(ZQYRA_ImageResizeAndConvertExt, onlyPhysical(rgb.pic)), -2);
  EXPECT_EQ(run(ZQYRA_ImageResizeAndConvertExt, rgb.pic, outside), -5);
  EXPECT_EQ(run(ZQYRA_ImageResizeAndConvertExt_c, rgb.pic, outside), -5);
  EXPECT_EQ(run(ZQYRA_ImageResizeAndConvert, i444.pic), -3);
  EXPECT_EQ(run(ZQYRA_ImageConvertAndResize_c, i444.pic), -3);
  EXPECT_EQ(run(ZQYRA_ImageConvertAndResize_c, onlyPhysical(rgb.pic)), -2);
  zqyra_pic_tag dst = rgb.pic, unknown = rgb.pic;
  unknown.image_info.color_space = 4;
  const Param convertFirst{128, 0, 1, 0, 0, 0, {}};
  EXPECT_EQ(ZQYRA_ImageResizeAndConvertExt(&src.pic, nullptr, &unknown, nullptr, 1, &convertFirst, nullptr), -3);
  EXPECT_NE(log.take().find("Not support color 12 -> 4.\n"), std::string::npos);
  EXPECT_EQ(ZQYRA_ImageResizeAndConvertExt(&src.pic, nullptr, &dst, nullptr, 1, nullptr, nullptr), -2);
  // An empty batch gets three answers: -2 from the checked entry, -1 from the _c entry with
  // rectangles, and 0 from the _c entry without.
  EXPECT_EQ(ZQYRA_ImageResizeAndConvert(&src.pic, &dst, 0, nullptr), -2);
  EXPECT_EQ(ZQYRA_ImageResizeAndConvertExt_c(&src.pic, nullptr, &dst, nullptr, 0, &param, nullptr), -1);
  EXPECT_EQ(ZQYRA_ImageResizeAndConvert_c(&src.pic, &dst, 0, nullptr), 0);
  EXPECT_EQ(all(), before);
}

// ---- Input of networks

// Planes of 4 bytes a sample.
struct Input : GuardedPicture {
  // The base class is given four bytes a sample as its width, so that the rows have room for
  // floats or 32-bit integers. The width is then set back to samples.
  Input(uint32_t space, int width, int height) : GuardedPicture(space, 4 * width, height, 8) {
    pic.image_info.width = width;
  }

  // The base class finds bytes, not elements of four bytes. In a packed row its address for the
  // channel at x = 0 is taken back to the start of the row, and the channel's place is then
  // counted in elements: channel 2 of pixel 4 is element 3 * 4 + 2 = 14. A planar row is indexed
  // by x alone.
  template <class Element>
  Element at(char channel, int x, int y) const {
    const uint8_t *const first = sample(channel, 0, y);
    const bool packed = form.space == RGB24 || form.space == BGR24;
    const ptrdiff_t byte = packed ? first - sample(*form.planes[0].samples, 0, y) : 0;
    return reinterpret_cast<const Element *>(first - byte)[packed ? 3 * x + byte : x];
  }
};

const float kMeans[3] = {123.675f, 116.28f, 103.53f}, kScales[3] = {0.017f, 0.018f, 0.019f};

TEST(Normalize, EachChannelHasItsMeanAndScale) {
  for (const uint32_t space : {GRAY, RGB24, BGR24, RGB24P, BGR24P}) {
    const GuardedPicture src(space, 37, 3, 1);
    Input floats(space, 37, 3), fixed(space, 37, 3);
    ASSERT_EQ(ZQYRA_SubmeanNormalizeExt_c(&src.pic, &floats.pic, 1, kMeans, 2, kScales, 4, nullptr), 0);
    ASSERT_EQ(ZQYRA_SubmeanNormalizeExt_fixed_c(&src.pic, &fixed.pic, 1, kMeans, 2, kScales, 4, nullptr, 1000), 0);
    const std::string channels = channelsOf(space);
    for (int i = 0; i < 37 * 3; ++i) {
      for (size_t c = 0; c < channels.size(); ++c) {
        const float centred = *src.sample(channels[c], i % 37, i / 37) - kMeans[c];
        ASSERT_EQ(floats.at<float>(channels[c], i % 37, i / 37), centred * kScales[c]) << space;
        // 1000 is no power of two, so the order of the products can change the last bit: scale
        // times factor comes first, then the centred sample.
        ASSERT_EQ(fixed.at<int32_t>(channels[c], i % 37, i / 37), lroundf(centred * (kScales[c] * 1000))) << space;
      }
    }
  }
}

TEST(Normalize, Modes) {
  // Mean mode 1 and norm mode 3 use the first values for all channels: G too gives (255 - 257.5) *
  // 3 = -7.5, though its own entries are 0.
  const float means[3] = {257.5f, 0, 0}, scales[3] = {3, 0, 0};
  // Norm mode 1 multiplies floats by a factor slightly below 1 / 255. With that factor 1 << 22
  // would come out about nine too low, so the second row shows that fixed point does not use it.
  // Norm mode 2 divides by 128, and 255 / 128 * 4096 = 8160. Halves go away from zero, -7.5 giving
  // -8.
  const struct {
    uint32_t meanMode, normMode;
    float q, asFloat;
    int32_t asFixed;
  } rows[] = {
      {0, 1, 4096, 255 * 0x1.0100DCp-8f, 4096},
      {0, 1, 1 << 22, 255 * 0x1.0100DCp-8f, 1 << 22},
      {3, 2, 4096, 255 / 128.f, 8160},
      {1, 3, 1, -7.5f, -8},
      {1, 7, 1, -2.5f, -3},
  };
  const GuardedPicture src(BGR24, 1, 1);
  paint(src, {255, 255, 255});
  Input dst(BGR24, 1, 1);
  for (const auto &row : rows) {
    // The _c entries take norm mode 7 as no scaling, while the checked entry refuses mode 6 in the
    // test of refusals.
    ZQYRA_SubmeanNormalizeExt_c(&src.pic, &dst.pic, 1, means, row.meanMode, scales, row.normMode, nullptr);
    EXPECT_EQ(dst.at<float>('B', 0, 0), row.asFloat);
    ZQYRA_SubmeanNormalizeExt_fixed_c(&src.pic, &dst.pic, 1, means, row.meanMode, scales, row.normMode, nullptr, row.q);
    EXPECT_EQ(dst.at<int32_t>('G', 0, 0), row.asFixed);
  }
  EXPECT_EQ(ZQYRA_SubmeanNormalize(&src.pic, &dst.pic, 1, means, 1, 2, nullptr), 0);
  EXPECT_EQ(dst.at<float>('R', 0, 0), -2.5f / 128);
  EXPECT_EQ(ZQYRA_SubmeanNormalize_c(&src.pic, &dst.pic, 1, nullptr, 2, 4, nullptr), 0);  // no values, no effect
  EXPECT_EQ(dst.at<float>('R', 0, 0), 255);
}

TEST(Normalize, RowsBeginAtAnyAddress) {
  const GuardedPicture src(GRAY, 5, 3);
  GuardedPicture dst(GRAY, 4 * 5, 3, 1);
  dst.pic.image_info.width = 5;
  ASSERT_EQ(ZQYRA_SubmeanNormalize(&src.pic, &dst.pic, 1, nullptr, 0, 0, nullptr), 0);
  // The rows need not be aligned for floats, so the value is loaded from bytes; the last one
  // begins at byte 16.
  for (int y = 0; y < 3; ++y) EXPECT_EQ(yra::load<float>(dst.sample('Y', 4 * 4, y)), *src.sample('Y', 4, y));
}

TEST(Normalize, Refusals) {
  const AlgLogCapture log;
  const GuardedPicture src(RGB24, 4, 2), bytes(RGB24, 4, 2), yuv(I444, 4, 2);
  const Input dst(RGB24, 4, 2), other(BGR24, 4, 2), yuvDst(I444, 4, 2);
  const auto all = [&] { return bytes.bytes() + dst.bytes() + other.bytes() + yuvDst.bytes(); };
  const std::string before = all();
  zqyra_pic_tag backwards = src.pic;
  backwards.image_info.stride = -1;
  // Norm mode 3 needs scales, which this entry has no parameter for, hence -1. Where yuv.pic is
  // its own destination, the rows are also too short for floats, but the colour space is judged
  // first and gives -1, not -5.
  const struct {
    zqyra_pic_tag src, dst;
    const float *means;
    uint32_t meanMode, normMode;
    int result;
  } rows[] = {
      {src.pic, dst.pic, kMeans, 4, 0, -1},   {src.pic, dst.pic, kMeans, 0, 6, -1},
      {src.pic, dst.pic, kMeans, 0, 3, -1},   {src.pic, dst.pic, nullptr, 1, 0, -2},
      {src.pic, other.pic, kMeans, 0, 0, -3}, {yuv.pic, yuvDst.pic, kMeans, 0, 0, -1},
      {src.pic, bytes.pic, kMeans, 0, 0, -5}, {onlyPhysical(src.pic), dst.pic, kMeans, 0, 0, -2},
      {yuv.pic, yuv.pic, kMeans, 0, 0, -1},   {backwards, dst.pic, kMeans, 0, 0, -5},
  };
  for (auto row : rows) {
    EXPECT_EQ(ZQYRA_SubmeanNormalize(&row.src, &row.dst, 1, row.means, row.meanMode, row.normMode, nullptr),
              row.result);
  }
  EXPECT_EQ(all(), before);
}

TEST(PictureInput, IsCutResizedConvertedAndNormalised) {
  const zqyra_rect_tag rect{{4, 2}, {51, 25}};
  const GuardedPicture src(NV12, 52, 26, 2);
  const Param onGrey{128, 0, 0, 1, 0x808080, 0, {}}, convertFirst{128, 2, 1, 2, 0x030201, 1, {}};
  for (const Param *const steps : {&onGrey, &convertFirst}) {
    const bool first = steps->is_cvt_first;
    GuardedPicture samples(RGB24P, 16, 16);
    // Converting first keeps the 48 x 24 of the cut in between; resizing first goes straight to 16
    // x 16.
    stepByStep(src, &rect, samples, nullptr, first ? 48 : 16, first ? 24 : 16, *steps);
    // When resizing first, the record is left null, so the entry's defaults must amount to onGrey.
    zqyra_image_cnnpre_param_tag param{128, 2, kMeans, 4, nullptr, nullptr, 1, first ? steps : nullptr, kScales, 0, {}};
    EXPECT_EQ(cnn_preprocess_fill_flag(&src.pic, nullptr, &samples.pic, nullptr, &param), first ? 1 : 2);

    // An odd input is cut from the next even one.
    Input floats(RGB24P, 15, 15), fixed(RGB24P, 16, 16);
    GuardedPicture bytes(RGB24P, 16, 16, 0, 9);
    ASSERT_EQ(ZQYRA_ImageCNNPreProcess(&src.pic, &rect, &floats.pic, 1, &param, nullptr), 0);
    // Just the bytes each step needs, so a larger demand would run past the end. Resizing first
    // takes 16 * 16 * 3 / 2 = 384 for NV12 and then 768 for RGB; converting first takes 48 * 24 *
    // 3 = 3456 and then 768.
    const GuardedMemory resized(first ? 16 * 16 * 3 : 16 * 16 * 3 / 2), converted(first ? 48 * 24 * 3 : 16 * 16 * 3);
    param.resize_buffer = resized.data();
    param.convert_buffer = converted.data();
    param.dest_data_type = 3;
    ASSERT_EQ(ZQYRA_ImageCNNPreProcess(&src.pic, &rect, &fixed.pic, 1, &param, nullptr), 0);
    param.dest_data_type = 2;
    ASSERT_EQ(ZQYRA_ImageCNNPreProcess(&src.pic, &rect, &bytes.pic, 1, &param, nullptr), 0);

    EXPECT_EQ(bytes.bytes(), samples.bytes());
    // The buffer of whichever step comes last holds the finished samples, still as bytes.
    EXPECT_EQ(memcmp((first ? resized : converted).data(), samples.bytes().data(), 16 * 16 * 3), 0);
    for (int i = 0; i < 15 * 15 * 3; ++i) {
      // The index runs over channels, then columns, then rows: 100 is channel 1 at x = 3, y = 2.
      const int c = i % 3, x = i / 3 % 15, y = i / 45;
      const float value = (*samples.sample("RGB"[c], x, y) - kMeans[c]) * kScales[c];
      ASSERT_EQ(floats.at<float>("RGB"[c], x, y), value);
      // 4096 is a power of two, so this product is exact and its order does not matter.
      ASSERT_EQ(fixed.at<int32_t>("RGB"[c], x, y), lroundf(value * 4096));
    }
  }
}

TEST(PictureInput, GrayIsTheLuma) {
  const GuardedPicture src(I422, 12, 6), expected(GRAY, 5, 3);
  ResizeBilinear(src.sample('Y', 0, 0), 12, 6, 12, expected.sample('Y', 0, 0), 5, 3, 5, 1);
  GuardedPicture dst(GRAY, 5, 3);
  zqyra_image_cnnpre_param_tag param{};
  param.dest_data_type = 2;
  ASSERT_EQ(ZQYRA_ImageCNNPreProcess(&src.pic, nullptr, &dst.pic, 1, &param, nullptr), 0);
  EXPECT_EQ(dst.bytes(), expected.bytes());
  EXPECT_EQ(cnn_preprocess_fill_flag(&src.pic, nullptr, &dst.pic, nullptr, &param), 0);
}

TEST(PictureInput, Refusals) {
  AlgLogCapture log;
  const GuardedPicture src(NV12, 20, 12), bytes(RGB24P, 8, 6);
  const Input dst(RGB24P, 8, 6), tiny(RGB24P, 2, 2), wide(RGBA, 8, 6);
  const auto all = [&] { return bytes.bytes() + dst.bytes() + tiny.bytes() + wide.bytes(); };
  const std::string before = all();
  // Column 20 is one past the end. The other rectangle is one column wide and eight rows high,
  // half a pair of NV12 columns.
  const zqyra_rect_tag outside{{0, 0}, {20, 11}}, belowAPair{{2, 2}, {2, 9}};
  const Param bt709{128, 3, 0, 0, 0, 0, {}}, convertFirst{128, 0, 1, 0, 0, 0, {}};
  const struct {
    zqyra_pic_tag dst;
    int result;
    const char *text;
    const zqyra_rect_tag *rect = nullptr;
    const Param *steps = nullptr;
    uint32_t normMode = 0;
  } rows[] = {
      {dst.pic, -5, "src rect[0,0][20,11] is out of image size[20,12]\n", &outside},
      {bytes.pic, -5, "invalid stride"},
      {onlyPhysical(dst.pic), -2, "without CPU address"},
      {dst.pic, -2, "Null error", nullptr, nullptr, 3},
      {tiny.pic, -1, "ERROR: ImageResize\n"},
      {dst.pic, -2, "ERROR: ImageConvert\n", &belowAPair, &convertFirst},  // an empty picture has one plane only
      {dst.pic, -1, "ERROR: ImageConvert\n", nullptr, &bt709},
      {wide.pic, -1, "ERROR: SubmeanNormalize\n"},
  };
  zqyra_image_cnnpre_param_tag param{};
  for (auto row : rows) {
    // The record is shared by all rows, so both members are set each time, back to null and 0
    // where a row leaves them out.
    param.csc_param = row.steps;
    param.norm_mode = row.normMode;
    EXPECT_EQ(ZQYRA_ImageCNNPreProcess(&src.pic, row.rect, &row.dst, 1, &param, nullptr), row.result) << row.text;
    EXPECT_NE(log.take().find(row.text), std::string::npos) << row.text;
  }
  zqyra_pic_tag to = dst.pic;
  EXPECT_EQ(ZQYRA_ImageCNNPreProcess(&src.pic, nullptr, &to, 1, nullptr, nullptr), -2);
  EXPECT_EQ(ZQYRA_ImageCNNPreProcess_c(&src.pic, nullptr, &to, 0, &param, nullptr), -1);
  // This includes the rows where a resize or conversion had gone through before a later step
  // failed.
  EXPECT_EQ(all(), before);
}

// Each entry on a thread of its own, which has no work memory yet.
TEST(PictureWorkMemory, IsTakenOnceAndBeforeTheFirstWrite) {
  const AlgLogCapture log;
  const uint32_t level = ZQYRA_ALG_Log_SetModuleLevel("vorpane", 0);  // the capture would need memory
  const GuardedPicture src(NV12, 40, 18);
  GuardedPicture nv12(NV12, 14, 14), rgb(RGB24, 14, 14);
  Input input(RGB24P, 14, 14);
  const Param bilinear{128, 0, 0, 1, 0, 0, {}}, area{128, 0, 1, 1, 0, 1, {}};
  const zqyra_image_cnnpre_param_tag param{};
  const std::function<int()> entries[] = {
      [&] { return ZQYRA_ImageResizeExt(&src.pic, nullptr, &nv12.pic, nullptr, 1, &bilinear, nullptr); },
      [&] { return ZQYRA_ImageResizeExt(&src.pic, nullptr, &nv12.pic, nullptr, 1, &area, nullptr); },
      [&] { return ZQYRA_ImageResizeAndConvertExt(&src.pic, nullptr, &rgb.pic, nullptr, 1, &area, nullptr); },
      [&] { return ZQYRA_ImageConvertAndResize_c(&src.pic, &rgb.pic, 1, nullptr); },
      [&] { return ZQYRA_ImageCNNPreProcess(&src.pic, nullptr, &input.pic, 1, &param, nullptr); },
  };
  for (const auto &entry : entries) {
    std::thread([&] {
      const auto withoutMemory = [&] {
        const NoMemory none;
        return entry();
      };
      // Earlier entries have left results in this picture; painting it over makes a write by the
      // next one visible.
      paint(nv12, {1, 2, 3});
      const std::string before = nv12.bytes() + rgb.bytes() + input.bytes();
      // The first use needs work memory and must fail before it writes. After one success the
      // thread keeps that memory, so the same call then succeeds without taking more.
      EXPECT_EQ(withoutMemory(), -1);
      EXPECT_EQ(nv12.bytes() + rgb.bytes() + input.bytes(), before);
      EXPECT_EQ(entry(), 0);
      EXPECT_EQ(withoutMemory(), 0);
    }).join();
  }
  ZQYRA_ALG_Log_SetModuleLevel("vorpane", level);
}

// The function runs when the thread ends, after the library has let go of it, whose key is the older one.
void atThreadEnd(std::function<void()> function) {
  using Function = std::function<void()>;
  // A static is initialised once, even when several threads arrive together. The library must have
  // made its key before this one, so a thread calls the library first.
  static const pthread_key_t key = [] {
    pthread_key_t made{};
    // Runs with the pointer the thread has stored; the unique_ptr frees the function after its
    // call.
    EXPECT_EQ(
        pthread_key_create(&made, [](void *call) { (*std::unique_ptr<Function>(static_cast<Function *>(call)))(); }),
        0);
    return made;
  }();
  // Meant for one call a thread: a second would replace the pointer, and the first function would
  // neither run nor be freed.
  pthread_setspecific(key, new Function(std::move(function)));
}

TEST(PictureWorkMemory, IsTheThreadsOwnAndGoesWithIt) {
  const uint32_t level = ZQYRA_ALG_Log_SetModuleLevel("vorpane", 0);
  const GuardedPicture src(NV12, 40, 18);
  const auto useAndEnd = [&](int width) {
    GuardedPicture expected(RGB24, width, 14);
    const auto check = [&src, width](const std::string &bytes) {
      GuardedPicture dst(RGB24, width, 14);
      EXPECT_EQ(ZQYRA_ImageResizeAndConvert(&src.pic, &dst.pic, 1, nullptr), 0);
      EXPECT_EQ(dst.bytes(), bytes);
    };
    stepByStep(src, nullptr, expected, nullptr, width, 14, {});
    for (int i = 0; i < 20; ++i) check(expected.bytes());
    // The expected picture is gone when the thread ends, so its bytes are kept in the function.
    // The source belongs to the test, which waits for the threads.
    atThreadEnd([&src, width, check, bytes = expected.bytes()] {
      GuardedPicture dst(RGB24, width, 14);
      {
        const NoMemory none;
        // The thread's work memory is already released, so the call has to take it anew and fails
        // here; the check after it succeeds.
        EXPECT_EQ(ZQYRA_ImageResizeAndConvert(&src.pic, &dst.pic, 1, nullptr), -1);
      }
      check(bytes);
    });
  };
  // Three widths at the same time, so work memory shared between threads would mix pictures of
  // different sizes.
  std::thread threads[] = {std::thread(useAndEnd, 14), std::thread(useAndEnd, 26), std::thread(useAndEnd, 52)};
  for (std::thread &thread : threads) thread.join();
  ZQYRA_ALG_Log_SetModuleLevel("vorpane", level);
}

}  // namespace
