/*
 * Checks the call that scales and converts colours at once, through the entry with its argument
 * checks and through the unit without them. Several implementations stand behind it, chosen by
 * formats, sizes and flags; small differences in their rounding show which one has run. Sources
 * have plain or periodic patterns, so the expected planes can be given as short repeats. Targets
 * start as 7, which shows what a call has left alone.
 */
#include "tests/algutils/algutils/color/test_image.h"
#include "tests/algutils/algutils/tensor_fixture.h"
#include "tests/algutils/imgpreprocess/guarded_picture.h"

namespace {

constexpr int I420 = KEPO_YRA_COLORSPACE_YUV420, NV12 = KEPO_YRA_COLORSPACE_YUV420SP, RGB = KEPO_YRA_COLORSPACE_RGB,
              BGR = KEPO_YRA_COLORSPACE_BGR, YUYV = KEPO_YRA_COLORSPACE_YUYV, GRAY = KEPO_YRA_COLORSPACE_Y;

struct ResizeWithCs : TensorFixture {
  // Takes the source first, while the entry wants the destination first.
  int run(TestImage &src, TestImage &dst, const char *scale, const char *range = nullptr) {
    return ZQYRA_ALG_Utils_ResizeWithCS(handle, dst.list(), src.list(), 1, scale, range);
  }
};

// Green has a luma of 16 + 219 * 0.587 = 144.55: one implementation stores 144, another 145. In
// the range of JPEG it is 0.587 * 255 = 149.7, stored as 149.
TEST_F(ResizeWithCs, EachRoadHasItsOwnNumbers) {
  const struct {
    // The source is 16 x 8 and the target width x 8; firstPlane is the pattern that fills the
    // target's first plane.
    int from;
    std::vector<Bytes> src;
    int to, width;
    const char *scale, *range;
    Bytes firstPlane;
  } cases[] = {
      // ScaleConvert
      {RGB, {{0, 255, 0}}, I420, 8, nullptr, nullptr, {144}},
      // The picture library, also at odd sizes and with the range of JPEG
      {RGB, {{0, 255, 0}}, I420, 8, "nearest", nullptr, {145}},
      {RGB, {{0, 255, 0}}, I420, 8, "nearest", "to_jpeg", {149}},
      {RGB, {{0, 255, 0}}, GRAY, 16, nullptr, "to_jpeg", {149}},
      {NV12, {{128}, {128}}, RGB, 16, nullptr, "to_jpeg", {130}},
      {NV12, {{128}, {128}}, RGB, 8, nullptr, "from_jpeg", {128}},
      {NV12, {{128}, {128}}, BGR, 9, nullptr, nullptr, {130}},
      {YUYV, {{82, 90, 82, 240}}, RGB, 9, nullptr, nullptr, {255, 1, 0}},
      {YUYV, {{82, 90, 82, 240}}, YUYV, 8, nullptr, nullptr, {82, 90, 82, 240}},
      // The scaler
      {RGB, {{0, 255, 0}}, I420, 8, "bicubic", nullptr, {144}},
      {RGB, {{255, 0, 0}}, BGR, 8, "area", nullptr, {0, 0, 253}},
      {NV12, {{82}, {90, 240}}, KEPO_YRA_COLORSPACE_ARGB, 24, "area", "from_jpeg", {255, 255, 1, 0}},
  };
  for (const auto &each : cases) {
    SCOPED_TRACE(&each - cases);
    TestImage src(each.from, 16, 8), dst(each.to, each.width, 8);
    ASSERT_EQ(run(src.fill(each.src), dst, each.scale, each.range), 0) << log.take();
    EXPECT_TRUE(dst.repeats(0, each.firstPlane));
  }
  // A target one column wide fails here and must stay unwritten.
  TestImage red(YUYV, 16, 8), column(RGB, 1, 8);
  EXPECT_EQ(run(red.fill({{82, 90, 82, 240}}), column, nullptr), -1);
  EXPECT_TRUE(column.repeats(0, {7}));
  TestImage words(KEPO_YRA_COLORSPACE_1P16, 16, 8, {}, 0, KEPO_MATRIX_16U), rgb(RGB, 16, 8);
  // The bytes 0x00, 0xF8 form the word 0xF800, whose five set bits come out as 251 of red.
  ASSERT_EQ(run(words.fill({{0x00, 0xF8}}), rgb, nullptr), 0);
  EXPECT_TRUE(rgb.repeats(0, {251, 0, 0}));
}

// An odd last row or column has no chroma in memory.
TEST_F(ResizeWithCs, OfAnOddPictureOnlyTheEvenPartIsRead) {
  for (const uint32_t space : {ZQYRA_COLORSPACE_I420, ZQYRA_COLORSPACE_NV12, ZQYRA_COLORSPACE_NV21}) {
    for (const auto &[width, height] : {std::pair(16, 9), {17, 8}, {17, 9}}) {
      SCOPED_TRACE(testing::Message() << space << ", " << width << " x " << height);
      // The memory is just as large as the picture, so chroma assumed for an odd last row or
      // column would lie outside it.
      const GuardedMemory memory(Image_CalSize(space, width, height));
      memset(memory.data(), 128, memory.size());
      zqyra_pic_tag picture;
      ZQYRA_ImageInit(&picture, width, height, space, memory.data(), nullptr);
      for (int y = 0; y < height; ++y) {
        // The odd column and row become white while the rest stays grey. If they were sampled, the
        // target would be brighter than the (128 - 16) * 255 / 219 = 130 expected below.
        uint8_t *const row = memory.data() + y * width;
        if (width % 2) row[width - 1] = 255;
        if (height % 2 && y == height - 1) memset(row, 255, width);
      }
      yra::OwnedImage src;
      ASSERT_EQ(KEPO_Image_Create_FromZqyraPicImg(src.slot(), &picture, KEPO_BUFFER_F_PTR), 0);
      TestImage dst(RGB, 8, 6);
      ASSERT_EQ(ZQYRA_ALG_Utils_ResizeWithCS(handle, dst.list(), src.slot(), 1, nullptr, nullptr), 0) << log.take();
      EXPECT_TRUE(dst.repeats(0, {130}));
    }
  }
}

TEST_F(ResizeWithCs, TheScalerTakesRegionsOfEveryFormOfImage) {
  for (const int matrices : {1, 3}) {
    // Only the lower right quarter is red; rows of 10 RGB pixels in 32 bytes are no whole pixels apart.
    TestImage red(I420, 16, 8), src(I420, 32, 16, {}, matrices), dst(RGB, 10, 6, {32}), back(NV12, 16, 8);
    red.fill({{82}, {90}, {240}});
    src.select(16, 8, 16, 8);
    dst.select(1, 2, 8, 4);
    // Fills the quarter through the call itself; the rest of src keeps its 7s, which would tint
    // the result if the next call read beyond the region.
    ASSERT_EQ(run(red, src, nullptr), 0);
    ASSERT_EQ(run(src, dst, "area"), 0);
    for (int i = 0; i < 60; ++i) {
      // The region covers columns 1 to 8 and rows 2 to 5; the pixels around it must still be 7.
      const bool isInside = i % 10 >= 1 && i % 10 < 9 && i / 10 >= 2;
      ASSERT_EQ(dst.pixel(0, i % 10, i / 10), isInside ? (Bytes{255, 1, 0}) : Bytes(3, 7)) << i;
    }
    ASSERT_EQ(run(dst, back, "bicubic"), 0);
    EXPECT_TRUE(back.repeats(0, {82}));
    // The way through RGB costs each chroma sample one: 90 and 240 come back as 89 and 239.
    EXPECT_TRUE(back.repeats(1, {89, 239}));
  }
}

TEST_F(ResizeWithCs, ABatchOfOneSizeOpensTheScalerOnce) {
  TestImage src(NV12, 16, 8), first(RGB, 8, 8), second(RGB, 8, 8), third(RGB, 8, 8, {48});
  const auto allocations = [&](std::vector<kepo_image_t> dst) {
    // Built before the counting starts, so that its own memory is not counted.
    const std::vector<kepo_image_t> sources(dst.size(), src);
    const int before = allocationCount();
    EXPECT_EQ(unit.ResizeWithCS(dst.data(), sources.data(), dst.size(), "bicubic", nullptr), 0);
    return allocationCount() - before;
  };
  // A first call whose count is dropped: it takes what is allocated once and then kept.
  allocations({first, second, third});
  const int once = allocations({first});
  EXPECT_GT(once, 0);
  // Targets alike in size and row step share one opening. The third has rows 48 bytes apart
  // instead of 24 and costs a second one, but going back to the second target does not cost a
  // third.
  EXPECT_EQ(allocations({first, second, first}), once);
  EXPECT_EQ(allocations({first, third, second}), 2 * once);
}

TEST_F(ResizeWithCs, TheFirstFailureEndsTheCall) {
  const struct {
    int from, to, width, status;
    const char *text;
  } cases[] = {
      {BGR, RGB, 8, -2, "scale_flag bicubic's io format is not support! 6-4 return -2"},
      {NV12, GRAY, 8, -2, "io format is not support! 2-1"},
      {NV12, KEPO_YRA_COLORSPACE_ABGR, 8, -1, "handle is NULL"},
      {NV12, RGB, 9, -1, "should be even number"},
  };
  for (const auto &[from, to, width, status, text] : cases) {
    TestImage good(RGB, 8, 8), done(RGB, 8, 8), src(from, 16, 8), dst(to, width, 8), later(RGB, 8, 8);
    // The first pair is converted, the middle one fails, and the last would succeed but must not
    // be reached.
    good.fill({{1}});
    kepo_image_t sources[] = {good, src, good}, targets[] = {done, dst, later};
    // The unit does not check the name of the range: the first pair succeeds with it. The entry
    // refuses an unknown name, as the end of this test shows.
    EXPECT_EQ(unit.ResizeWithCS(targets, sources, 3, "bicubic", "no such range"), status);
    EXPECT_TRUE(logged(text)) << text;
    EXPECT_TRUE(done.repeats(0, {1}) && dst.repeats(0, {7}) && later.repeats(0, {7}));
  }
  TestImage rgb(RGB, 8, 8), wide(GRAY, 8, 8, {}, 0, KEPO_MATRIX_16U);
  EXPECT_EQ(refusal(run(rgb, rgb, "fast_bilinear")), "algutils::CheckScaleMode(scale_mode) == 0");
  EXPECT_EQ(refusal(run(rgb, rgb, nullptr, "jpeg")), "algutils::CheckCscMode(csc_mode) == 0");
  EXPECT_EQ(refusal(run(wide, rgb, nullptr)), "KEPO_Image_Type(src[i]) == KEPO_MATRIX_8U");
}

}  // namespace
