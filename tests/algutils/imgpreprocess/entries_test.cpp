/*
 * Tries the public calls for resizing, copying, converting and filling pictures, on whole pictures
 * and on regions. The wanted bytes come from something simpler: one plane resized on its own,
 * samples moved one by one, or a whole picture converted and then cut. Destinations mostly start
 * with a known fill, so that a write outside the region shows up as a difference. Some cases call
 * the bodies whose names end in _c, past the checks of the entries. The Refusal tests hand in bad
 * input and look at the result, the log and the destination.
 */
#include <gtest/gtest.h>

#include <functional>

#include "algutils/include/img_preprocess.h"
#include "sdk/core/env.h"
#include "tests/algutils/imgpreprocess/guarded_picture.h"
#include "tests/support/alg_log_capture.h"

namespace {

// keepShape 0 stretches the picture over the whole target. Of the other values, 1 centres it, 2
// moves it to the bottom and centres it across, and 3 or 7 leaves it at the top left.
zqyra_image_resize_param_tag resizing(uint32_t keepShape, uint32_t fill, int32_t mode = 0) {
  zqyra_image_resize_param_tag param{};
  param.is_fixed_scale = keepShape;
  param.fill_color = fill;
  param.resize_mode = mode;
  return param;
}

TEST(PictureResize, KeepsTheShapeAndPaintsTheRest) {
  const struct {
    uint32_t space;
    int srcWidth, srcHeight, dstWidth, dstHeight;
    uint32_t mode;
    // Where the scaled picture must lie. 192 x 108 in 64 x 64 gives 64 * 108 / 192 = 36 rows, and
    // centring leaves (64 - 36) / 2 = 14 above. For forms with shared chroma, size and place are
    // made even: I422 of 100 x 50 in 30 x 30 gets 14 rows from row 8 on, not 15 from row 7.
    int x, y, width, height;
  } rows[] = {
      {NV12, 192, 108, 64, 64, 1, 0, 14, 64, 36},  // as 1920 x 1080 to 640 x 640
      {NV12, 192, 108, 64, 64, 2, 0, 28, 64, 36}, {NV12, 192, 108, 64, 64, 3, 0, 0, 64, 36},
      {NV12, 192, 108, 64, 64, 0, 0, 0, 64, 64},  {I420, 108, 192, 64, 64, 1, 14, 0, 36, 64},
      {NV21, 108, 192, 64, 64, 2, 14, 0, 36, 64}, {I420, 108, 192, 64, 64, 7, 0, 0, 36, 64},
      {RGB24, 100, 50, 30, 30, 1, 0, 7, 30, 15},  // nothing is shared, so places may be odd
      {I422, 100, 50, 30, 30, 1, 0, 8, 30, 14},   {I444, 100, 50, 30, 30, 1, 0, 7, 30, 15},
      {YUYV, 50, 100, 30, 30, 1, 8, 0, 14, 30},   {ARGB, 50, 100, 30, 30, 1, 7, 0, 15, 30},
      {RGB24P, 50, 100, 30, 30, 2, 7, 0, 15, 30}, {BGR24, 50, 100, 30, 60, 1, 0, 0, 30, 60},  // it fits
  };
  const uint8_t inside[3] = {200, 90, 30}, outside[3] = {16, 32, 48};
  for (const auto &row : rows) {
    SCOPED_TRACE(testing::Message() << row.space << " mode " << row.mode);
    const GuardedPicture src(row.space, row.srcWidth, row.srcHeight, 3);
    GuardedPicture dst(row.space, row.dstWidth, row.dstHeight, 6);
    // A single colour stays the same under interpolation, so a pixel shows either inside or
    // outside and nothing between.
    paint(src, inside);
    // The lowest byte of the fill belongs to the first channel: 0x302010 gives 0x10 = 16, 0x20 =
    // 32 and 0x30 = 48, the three samples of outside.
    const auto param = resizing(row.mode, 0x302010);
    ASSERT_EQ(ZQYRA_ImageResizeExt(&src.pic, nullptr, &dst.pic, nullptr, 1, &param, nullptr), 0);
    // The order has to agree with that of inside and outside, which have room for three channels.
    const std::string channels = channelsOf(row.space);
    int wrong = 0;
    for (int y = 0; y < row.dstHeight; ++y) {
      for (int x = 0; x < row.dstWidth; ++x) {
        const bool isInside = x >= row.x && x < row.x + row.width && y >= row.y && y < row.y + row.height;
        for (size_t c = 0; c < channels.size(); ++c) {
          wrong += *dst.sample(channels[c], x, y) != (isInside ? inside : outside)[c];
        }
      }
    }
    EXPECT_EQ(wrong, 0);
  }
}

// The samples of one channel as a plane of their own.
std::vector<uint8_t> plane(const GuardedPicture &picture, char channel, const zqyra_rect_tag &rect, int *width,
                           int *height) {
  const bool chroma = channel == 'U' || channel == 'V';
  const uint32_t space = picture.form.space;
  // Distance between pixels with a chroma sample of their own. Across it is 2 except for I444;
  // down it is 2 only for I420, NV12 and NV21, so YUYV and I422 have chroma in each row.
  const int stepX = chroma && space != I444 ? 2 : 1,
            stepY = chroma && (space == I420 || space == NV12 || space == NV21) ? 2 : 1;
  std::vector<uint8_t> samples;
  // Both corners belong to the rectangle, hence the <= here and the + 1 below. {4, 2} to {39, 23}
  // is 36 x 22, or 18 x 11 for the U of NV12. Where chroma is shared, the sides have to be even,
  // or the count of samples would not match width and height.
  for (int y = rect.ul.y; y <= rect.lr.y; y += stepY) {
    for (int x = rect.ul.x; x <= rect.lr.x; x += stepX) samples.push_back(*picture.sample(channel, x, y));
  }
  *width = (rect.lr.x - rect.ul.x + 1) / stepX;
  *height = (rect.lr.y - rect.ul.y + 1) / stepY;
  return samples;
}

TEST(PictureResize, ResizesEveryChannelOfTheRegion) {
  const zqyra_rect_tag from{{4, 2}, {39, 23}}, to{{2, 4}, {19, 15}};
  for (const int mode : {ZQYRA_RESIZE_MODE_BILINEAR, ZQYRA_RESIZE_MODE_AREA}) {
    for (const Form &form : forms()) {
      if (form.space == YUYV && mode == ZQYRA_RESIZE_MODE_AREA) continue;
      SCOPED_TRACE(testing::Message() << form.space << (mode ? " area" : ""));
      const GuardedPicture src(form.space, 40, 24, 1);
      GuardedPicture dst(form.space, 22, 16, 2, 5);
      // The same arguments give the same fill, so this still has what dst held before the call.
      const GuardedPicture before(form.space, 22, 16, 2, 5);
      const auto param = resizing(0, 0, mode);
      ASSERT_EQ(ZQYRA_ImageResizeExt(&src.pic, &from, &dst.pic, &to, 1, &param, nullptr), 0);
      for (const char channel : channelsOf(form.space)) {
        int srcWidth, srcHeight, dstWidth, dstHeight;
        const std::vector<uint8_t> in = plane(src, channel, from, &srcWidth, &srcHeight);
        const std::vector<uint8_t> out = plane(dst, channel, to, &dstWidth, &dstHeight);
        std::vector<uint8_t> expected(out.size());
        // Strides equal widths because plane packs the rows without gaps. Interleaved chroma and
        // packed RGB have to give the same samples as a channel that is resized alone.
        Image_PlaneResizeCommon(in.data(), srcWidth, srcHeight, srcWidth, expected.data(), dstWidth, dstHeight,
                                dstWidth, 1, mode);
        EXPECT_EQ(out, expected) << channel;
        // Both corners of the picture lie outside the target, which spans columns 2 to 19.
        EXPECT_EQ(*dst.sample(channel, 0, 0), *before.sample(channel, 0, 0));
        EXPECT_EQ(*dst.sample(channel, 21, 15), *before.sample(channel, 21, 15));
      }
    }
  }
}

TEST(PictureResize, GrayTakesTheLuma) {
  const GuardedPicture src(NV21, 16, 8);
  GuardedPicture gray(GRAY, 8, 4);
  const GuardedPicture luma(GRAY, 8, 4);
  // The target has no chroma, so just the Y plane is resized although the colour spaces differ.
  // Without a parameter the method is bilinear.
  ASSERT_EQ(ZQYRA_ImageResize_c(&src.pic, &gray.pic, 1, nullptr), 0);
  ResizeBilinear(src.sample('Y', 0, 0), 16, 8, 16, luma.sample('Y', 0, 0), 8, 4, 8, 1);
  EXPECT_EQ(gray.bytes(), luma.bytes());
}

TEST(PictureCopy, MovesTheRegion) {
  // Both rectangles span 12 x 8 and start on even places, so blocks with shared chroma stay whole.
  const zqyra_rect_tag from{{4, 2}, {15, 9}}, to{{2, 6}, {13, 13}};
  for (const Form &form : forms()) {
    SCOPED_TRACE(form.space);
    const GuardedPicture src(form.space, 20, 12, 1);
    GuardedPicture dst(form.space, 16, 16, 2, 5);
    const GuardedPicture expected(form.space, 16, 16, 2, 5);
    for (int y = 0; y < 8; ++y) {
      for (int x = 0; x < 12; ++x) {
        for (const char channel : std::string("YUVRGBx")) {
          // The list names channels of several forms, and sample gives null for those that this
          // form lacks. The filler sample x has to be copied like a colour.
          const uint8_t *const sample = src.sample(channel, 4 + x, 2 + y);
          if (sample) *expected.sample(channel, 2 + x, 6 + y) = *sample;
        }
      }
    }
    ASSERT_EQ(ZQYRA_ImageCopyExt(&src.pic, &from, &dst.pic, &to, 1, nullptr), 0);
    EXPECT_EQ(dst.bytes(), expected.bytes());
  }
}

TEST(PictureCopy, WholePicturesAndAResizeToTheSameSize) {
  for (const Form &form : forms()) {
    const GuardedPicture src(form.space, 22, 6);
    // With equal space and size there is nothing to resize or convert, and all four calls have to
    // come down to a plain copy.
    for (const auto entry : {ZQYRA_ImageCopy, ZQYRA_ImageResize, ZQYRA_ImageConvert, ZQYRA_ImageResizeAndConvert}) {
      GuardedPicture dst(form.space, 22, 6, 0, 5);
      ASSERT_EQ(entry(&src.pic, &dst.pic, 1, nullptr), 0);
      EXPECT_EQ(dst.bytes(), src.bytes()) << form.space;
    }
  }
}

TEST(PictureCopy, WideSamples) {
  for (const uint32_t space : {25u, 26u}) {
    GuardedMemory in(2 * 4 * 3), out(2 * 4 * 3);
    memset(in.data(), 7, in.size());
    memset(out.data(), 0, out.size());
    zqyra_pic_tag src{};
    // A row of 4 samples takes 8 bytes, so a copy of just width bytes per row would leave half of
    // it at 0. The 8 * 3 = 24 bytes are what the memory holds.
    src.image_info = {4, 3, 8, 1, space, 8, 0, 0, 0, 0};
    zqyra_pic_tag dst = src;
    src.buffer_addr1 = {in.data(), in.data(), nullptr};
    dst.buffer_addr1 = {out.data(), out.data(), nullptr};
    EXPECT_EQ(ZQYRA_ImageCopy_c(&src, &dst, 1, nullptr), 0);
    EXPECT_EQ(memcmp(in.data(), out.data(), in.size()), 0);
    dst.buffer_addr1 = {};
    EXPECT_EQ(ZQYRA_ImageCopy_c(&src, &dst, 1, nullptr), -2);
  }
}

TEST(PictureConvert, ConvertsTheRegion) {
  // The source starts on an even place, as its chroma is shared; the target may start at (1, 3),
  // since RGB24 shares nothing.
  const zqyra_rect_tag from{{4, 2}, {15, 9}}, to{{1, 3}, {12, 10}};
  const GuardedPicture src(NV12, 20, 12, 1);
  GuardedPicture dst(RGB24, 14, 12, 3, 5);
  const GuardedPicture whole(RGB24, 20, 12), expected(RGB24, 14, 12, 3, 5);
  zqyra_image_resize_param_tag param{};
  param.csc_mode = 3;
  ASSERT_EQ(
      ZQYRA_ImageConvertExt_c(&src.pic, nullptr, const_cast<zqyra_pic_tag *>(&whole.pic), nullptr, 1, &param, nullptr),
      0);
  // A row of the region is 12 pixels of 3 bytes. Converting the region alone has to give the same
  // pixels as cutting it out of the converted whole.
  for (int y = 0; y < 8; ++y) memcpy(expected.sample('R', 1, 3 + y), whole.sample('R', 4, 2 + y), 12 * 3);
  ASSERT_EQ(ZQYRA_ImageConvertExt(&src.pic, &from, &dst.pic, &to, 1, &param, nullptr), 0);
  EXPECT_EQ(dst.bytes(), expected.bytes());
}

// Pictures of one colour space: rectangles count as soon as the pictures differ in size.
TEST(PictureConvert, CopiesWhatNeedsNoConversion) {
  const AlgLogCapture log;
  const zqyra_rect_tag rect{{0, 0}, {3, 3}};
  const zqyra_image_resize_param_tag param{};
  const GuardedPicture small(RGB24, 10, 10, 0, 1);
  GuardedPicture large(RGB24, 20, 20, 0, 2), same(RGB24, 10, 10, 0, 3);
  const GuardedPicture before(RGB24, 20, 20, 0, 2);
  // 10 x 10 and 20 x 20 differ, so just the 4 x 4 pixels of the rectangle move; column 4 and row 4
  // keep their old samples.
  ASSERT_EQ(ZQYRA_ImageConvertExt(&small.pic, &rect, &large.pic, &rect, 1, &param, nullptr), 0);
  EXPECT_EQ(memcmp(large.sample('R', 0, 3), small.sample('R', 0, 3), 12), 0);
  EXPECT_EQ(*large.sample('R', 4, 3), *before.sample('R', 4, 3));
  EXPECT_EQ(*large.sample('R', 0, 4), *before.sample('R', 0, 4));
  // With equal sizes the rectangle is ignored and all 100 pixels are copied.
  ASSERT_EQ(ZQYRA_ImageConvertExt_c(&small.pic, &rect, &same.pic, &rect, 1, &param, nullptr), 0);
  EXPECT_EQ(same.bytes(), small.bytes());

  // The whole pictures are copied, so it does not help that the rectangle would start inside.
  const zqyra_rect_tag lower{{0, 1}, {3, 4}};
  same.pic.image_info.start_y = -1;
  EXPECT_EQ(ZQYRA_ImageConvertExt(&small.pic, &rect, &same.pic, &rect, 1, &param, nullptr), -5);
  EXPECT_EQ(ZQYRA_ImageConvertExt(&small.pic, &lower, &same.pic, &lower, 1, &param, nullptr), -5);
}

// In the memory that Image_CalSize tells: there an odd last row or column has luma only.
TEST(PictureConvert, OddSizesKeepToTheirMemory) {
  // dst is a copy of the description, so the body may take it as not const, while the samples
  // still go to the caller's memory. The body accepts null for the parameter, unlike the resize
  // entry checked in Arguments.
  const auto convert = [](const zqyra_pic_tag &src, zqyra_pic_tag dst) {
    return ZQYRA_ImageConvertExt_c(&src, nullptr, &dst, nullptr, 1, nullptr, nullptr);
  };
  for (const auto &[width, height] : {std::pair(8, 9), {9, 8}, {9, 9}, {8, 1}, {1, 8}}) {
    for (const uint32_t to : {I420, NV12, NV21}) {
      if (to == I420 && std::min(width, height) == 1) continue;  // It would have no chroma at all.
      for (const uint32_t from : {to, GRAY, RGB24, BGR24P, ARGB}) {
        SCOPED_TRACE(testing::Message() << from << " to " << to << ", " << width << " x " << height);
        GuardedPicture src(from, 10, 10);
        const GuardedPicture even(to, 10, 10);
        ASSERT_EQ(convert(src.pic, even.pic), 0);
        // Holds just the bytes that Image_CalSize counts. For 9 x 9 that leaves chroma for 4 x 4
        // blocks, with none for column 8 and row 8.
        const GuardedMemory memory(Image_CalSize(to, width, height));
        zqyra_pic_tag odd;
        ZQYRA_ImageInit(&odd, width, height, to, memory.data(), nullptr);
        // The source shrinks in its description only. Samples and strides stay, so a pixel is the
        // same one that the even conversion saw.
        src.pic.image_info.width = width;
        src.pic.image_info.height = height;
        ASSERT_EQ(convert(src.pic, odd), 0);
        for (int y = 0; y < height; ++y) {
          EXPECT_EQ(memcmp(memory.data() + y * width, even.sample('Y', 0, y), width), 0) << "row " << y;
        }
        // Just whole blocks are compared: for 9 the places are 0, 2, 4 and 6.
        for (int y = 0; y < height / 2 * 2; y += 2) {
          for (int x = 0; x < width / 2 * 2; x += 2) {
            uint8_t pixel[4];
            ASSERT_EQ(Image_GetPixelValue(&odd, x, y, pixel), 0);
            EXPECT_EQ(pixel[1], *even.sample('U', x, y));
            EXPECT_EQ(pixel[2], *even.sample('V', x, y));
          }
        }
        if (from != RGB24 && from != ARGB) continue;
        odd.buffer_addr1.addr1 = src.pic.buffer_addr1.addr1;  // Luma may lie on the pixels that it comes from.
        // A luma byte lands no further on than the pixel it comes from, which takes three or four
        // bytes, so going from front to back overwrites no pixel still to be read for luma. The
        // reference is the luma of the call before, which stays in memory because this call writes
        // its luma elsewhere.
        ASSERT_EQ(convert(src.pic, odd), 0);
        EXPECT_EQ(memcmp(odd.buffer_addr1.addr1, memory.data(), width * height), 0);
      }
    }
  }
}

TEST(PictureConvert, InALargerPictureAnOddOneHasAllItsChroma) {
  const GuardedPicture src(RGB24, 9, 9);
  // Equal R, G and B give chroma of 128, which differs from the 7 put in below.
  memset(src.pic.buffer_addr1.addr1, 128, 9 * 9 * 3);
  GuardedPicture dst(NV12, 10, 10);
  *dst.sample('U', 8, 8) = *dst.sample('V', 8, 8) = 7;
  ASSERT_EQ(ZQYRA_ImageConvertExt_c(&src.pic, nullptr, &dst.pic, nullptr, 1, nullptr, nullptr), 0);
  // The last block gets its chroma from a single source pixel, (8, 8), as the 10 x 10 target has
  // room for it.
  EXPECT_EQ(*dst.sample('U', 8, 8), 128);
  EXPECT_EQ(*dst.sample('V', 8, 8), 128);
}

TEST(PictureConvert, AnOddRowOfYuyvKeepsItsLastPixel) {
  const GuardedPicture src(YUYV, 7, 2);
  GuardedPicture dst(RGB24, 7, 2);
  // Runs over two rows of 7 * 2 = 14 bytes and ends at the U of the last pixel, because the V of
  // that pair would lie behind the row.
  for (uint8_t *byte = src.sample('Y', 0, 0); byte <= src.sample('U', 6, 1); ++byte) *byte = 128;
  ASSERT_EQ(ZQYRA_ImageConvert(&src.pic, &dst.pic, 1, nullptr), 0);
  EXPECT_EQ(dst.bytes(), std::string(7 * 2 * 3, '\x82'));  // 1.164 * (128 - 16)
}

TEST(PictureConvert, TheEnvironmentGivesTheMode) {
  const GuardedPicture src(NV12, 8, 4);
  // Capitals matter: jpeg is not taken for JPEG and gives mode 0.
  const struct {
    const char *value;
    uint32_t mode;
  } rows[] = {{"JPEG", 2}, {"BT601", 1}, {"BT709", 3}, {"jpeg", 0}};
  for (const auto &row : rows) {
    GuardedPicture dst(RGB24, 8, 4), expected(RGB24, 8, 4);
    zqyra_image_resize_param_tag param{};
    param.csc_mode = row.mode;
    // The value changes between calls within one process, so a conversion has to read it afresh
    // and not keep the first one.
    yra::env::set("IMAGE_DECODE_CSC_MODE", row.value);
    EXPECT_EQ(ZQYRA_ImageConvert(&src.pic, &dst.pic, 1, nullptr), 0);
    EXPECT_EQ(ZQYRA_ImageConvertExt(&src.pic, nullptr, &expected.pic, nullptr, 1, &param, nullptr), 0);
    EXPECT_EQ(dst.bytes(), expected.bytes()) << row.value;
  }
  yra::env::unset("IMAGE_DECODE_CSC_MODE");
}

// Everything that an entry refuses leaves the destination as it was.
class Refusal : public testing::Test {
 protected:
  enum Entry { resize, copy, convert };
  // A case and what must come of it. change alters copies of the two descriptions before the call.
  // The default rectangles cover the whole 16 x 8 pictures, as the lower right corner is included.
  struct Row {
    Entry entry;
    uint32_t from, to;
    int result;
    const char *text;
    std::function<void(zqyra_pic_tag &src, zqyra_pic_tag &dst)> change = [](auto &, auto &) {};
    zqyra_rect_tag srcRect = {{0, 0}, {15, 7}}, dstRect = {{0, 0}, {15, 7}};
    zqyra_image_resize_param_tag param = {};
  };

  void expect(const Row &row, int index) {
    SCOPED_TRACE(index);
    const GuardedPicture src(row.from, 16, 8, 0, 1), dst(row.to, 16, 8, 0, 2);
    const std::string before = dst.bytes();
    // Changes go to these copies. dst keeps its true addresses, so its bytes can be compared even
    // if the call was given none.
    zqyra_pic_tag from = src.pic, to = dst.pic;
    row.change(from, to);
    const int result =
        row.entry == resize ? ZQYRA_ImageResizeExt(&from, &row.srcRect, &to, &row.dstRect, 1, &row.param, nullptr)
        : row.entry == copy ? ZQYRA_ImageCopyExt(&from, &row.srcRect, &to, &row.dstRect, 1, nullptr)
                            : ZQYRA_ImageConvertExt(&from, &row.srcRect, &to, &row.dstRect, 1, &row.param, nullptr);
    EXPECT_EQ(result, row.result);
    EXPECT_EQ(dst.bytes(), before);
    const std::string log = log_.take();
    EXPECT_NE(log.find(row.text), std::string::npos) << log;
  }

  AlgLogCapture log_;
};

TEST_F(Refusal, LeavesTheDestination) {
  const auto oddSize = [](auto &src, auto &) { src.image_info.height = 7; };
  // In pictures of 16 x 8 the last column is 15 and the last row 7. tooWide and tooHigh go one
  // beyond, and turned ends at column 4, left of its start at 5.
  const zqyra_rect_tag whole{{0, 0}, {15, 7}}, tooWide{{0, 0}, {16, 7}}, tooHigh{{0, 1}, {15, 8}},
      turned{{5, 0}, {4, 7}}, tiny{{0, 0}, {1, 1}};
  // In these rows -1 stands for a size or mode that the call cannot do, -2 for unusable addresses
  // or sizes that differ, -3 for colour spaces that do not go together and -5 for rectangles or
  // strides. For NV12 to RGB24 in mode 4 the bare kernel zeroes the destination and returns 0,
  // whereas the entry has to return -1 and write nothing.
  const Row rows[] = {
      {resize, NV12, NV12, -2, "", [](auto &src, auto &) { src = onlyPhysical(src); }},
      {resize, NV12, NV12, -2, "", [](auto &, auto &dst) { dst = onlyPhysical(dst); }},
      {copy, I420, I420, -2, "", [](auto &src, auto &) { src = onlyPhysical(src); }},
      {convert, NV12, RGB24, -2, "", [](auto &, auto &dst) { dst = onlyPhysical(dst); }},
      {convert, NV12, RGB24, -2, "", [](auto &src, auto &dst) { src = onlyPhysical(src), dst = onlyPhysical(dst); }},
      {resize, NV12, NV12, -2, "copy addr should be different", [](auto &src, auto &dst) { src = dst; }},
      {resize, I420, NV12, -3, "color space not same. src color:0 dst color:12\n"},
      {copy, RGB24, RGB24P, -3, "src cs:8, dst cs:16 must be the same!!!!!!!!!\n"},
      {convert, NV12, I444, -3, "Not support color 12 -> 7.\n"},
      {convert, NV12, RGB24P, -1, "convert failed. 12 -> 16 ret:-1\n", {}, whole, whole, {0, 3, 0, 0, 0, 0, {}}},
      {convert, NV12, RGB24, -1, "convert failed. 12 -> 8 ret:-1\n", {}, whole, whole, {0, 4, 0, 0, 0, 0, {}}},
      {convert, NV12, RGB24, -2, "image size not same: src [16,8]  dst [2,2]\n", {}, whole, tiny},
      {resize, RGB24, RGB24, -5, "src rect[0,0][16,7] is out of image size[16,8]\n", {}, tooWide, whole},
      {resize, RGB24, RGB24, -5, "dst rect[0,1][15,8] is out of image size[16,8]\n", {}, whole, tooHigh},
      {copy, RGB24, RGB24, -5, "src rect[5,0][4,7] is out of image size[16,8\n", {}, turned, whole},
      {convert, NV12, RGB24, -5, "invalid stride", [](auto &, auto &dst) { dst.image_info.stride = 16; }},
      {resize, NV12, NV12, -5, "invalid uv_stride", [](auto &src, auto &) { src.image_info.uv_stride = 0; }},
      {resize, NV12, NV12, -1, "dst width:2 dst height:2, must be greater than or equal to 4\n", {}, whole, tiny},
      {resize, I422, I422, -1, "width must be greater than or equal to 4\n", {}, whole, tiny},
      {resize,
       YUYV,
       YUYV,
       -1,
       "YUYV not support resize_mode ZQYRA_RESIZE_MODE_AREA\n",
       {},
       whole,
       {{0, 0}, {7, 7}},
       resizing(1, 0, 1)},
      {resize, RGB24, RGB24, -1, "current resize_mode:2\n", {}, whole, {{0, 0}, {7, 7}}, resizing(1, 0, 2)},
  };
  for (const Row &row : rows) {
    Row used = row;
    // An empty {} in a row replaces the default of change with a std::function that holds nothing,
    // and calling that would throw.
    if (!used.change) used.change = [](auto &, auto &) {};
    expect(used, &row - rows);
  }
  Row odd{resize, I420, I420, -4, "must be even", oddSize};
  // At a height of 7 the default rectangle, which ends at row 7, would lie outside. It has to end
  // at row 6 for the odd size to be what is refused.
  odd.srcRect = {{0, 0}, {15, 6}};
  expect(odd, -1);
}

TEST_F(Refusal, Arguments) {
  zqyra_pic_tag pic{};
  const zqyra_image_resize_param_tag param{};
  EXPECT_EQ(ZQYRA_ImageResize(nullptr, &pic, 1, nullptr), -2);
  EXPECT_EQ(ZQYRA_ImageCopy(&pic, nullptr, 1, nullptr), -2);
  EXPECT_EQ(ZQYRA_ImageConvert(&pic, &pic, 0, nullptr), -2);
  EXPECT_EQ(ZQYRA_ImageResizeExt(&pic, nullptr, &pic, nullptr, 1, nullptr, nullptr), -2);
  EXPECT_NE(log_.take().find("param invalid\n"), std::string::npos);
  // The bodies take a count below 1 as nothing to do and return 0, where an entry refuses a count
  // of 0 with -2.
  EXPECT_EQ(ZQYRA_ImageResize_c(&pic, &pic, 0, nullptr), 0);
  EXPECT_EQ(ZQYRA_ImageConvertExt_c(&pic, nullptr, &pic, nullptr, -1, &param, nullptr), 0);
}

// What the bodies leave to their callers still leads to no null address.
TEST_F(Refusal, BodiesFollowNoNull) {
  const GuardedPicture src(NV12, 8, 8);
  GuardedPicture gray(GRAY, 8, 8);
  const std::string before = gray.bytes();
  const zqyra_rect_tag outside{{-2, 0}, {5, 7}}, turned{{4, 0}, {1, 7}};
  EXPECT_EQ(ZQYRA_ImageConvertExt_c(&src.pic, &outside, &gray.pic, nullptr, 1, nullptr, nullptr), -2);
  EXPECT_EQ(ZQYRA_ImageResizeExt_c(&src.pic, &outside, &gray.pic, nullptr, 1, nullptr, nullptr), -2);
  // turned has 1 - 4 + 1 = -2 columns. The body takes that as a region without pixels: it returns
  // 0 and writes nothing.
  EXPECT_EQ(ZQYRA_ImageConvertExt_c(&src.pic, &turned, &gray.pic, nullptr, 1, nullptr, nullptr), 0);
  const zqyra_pic_tag physical = onlyPhysical(gray.pic);
  EXPECT_EQ(fill_image(&physical, 0), -1);
  EXPECT_EQ(gray.bytes(), before);
}

// The pairs before the one that fails are done, those after it are not.
TEST_F(Refusal, StopsAtThePairThatFails) {
  const GuardedPicture a(GRAY, 8, 8, 0, 1), b(GRAY, 8, 8, 0, 2);
  GuardedPicture first(GRAY, 8, 8, 0, 3), third(GRAY, 8, 8, 0, 4);
  const std::string before = third.bytes();
  // The empty description in the middle has no addresses, which makes the second of three pairs
  // fail. What the first pair copied is not taken back.
  const zqyra_pic_tag src[] = {a.pic, {}, b.pic};
  zqyra_pic_tag dst[] = {first.pic, {}, third.pic};
  EXPECT_EQ(ZQYRA_ImageCopy_c(src, dst, 3, nullptr), -2);
  EXPECT_EQ(first.bytes(), a.bytes());
  EXPECT_EQ(third.bytes(), before);
}

TEST(PictureFill, PaintsSamples) {
  const AlgLogCapture log;
  const uint8_t samples[3] = {1, 2, 3};
  for (const Form &form : forms()) {
    SCOPED_TRACE(form.space);
    const GuardedPicture picture(form.space, 10, 6, 2), expected(form.space, 10, 6, 2);
    const bool supported =
        form.space != I422 && form.space != I444 && form.space != YUYV && !strchr(form.planes[0].samples, 'x');
    // For a form that cannot be filled, expected keeps its first fill, so the comparison below
    // demands an untouched picture.
    if (supported) paint(expected, samples);
    // The lowest byte goes to the first channel, hence 0x030201 for the samples 1, 2, 3.
    EXPECT_EQ(fill_image(&picture.pic, 0x030201), supported ? 0 : -1);
    EXPECT_EQ(picture.bytes(), expected.bytes());
  }
}

}  // namespace
