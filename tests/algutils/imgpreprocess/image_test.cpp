/*
 * Pins down the arithmetic and the checks behind picture records: strides, sizes, plane offsets,
 * pixel addresses, regions, texts and colours, and then creation and release. Most tests are
 * tables that run one record per row through the functions and compare with numbers worked out by
 * hand. Outputs are often filled with a marker such as 99 or 9 first, so that a value the function
 * failed to write is noticed. Many addresses serve only for pointer arithmetic and have little or
 * no memory behind them. Only the CreatedImage tests allocate pictures, with a DataTypes object
 * alive.
 */
#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "algutils/include/img_preprocess.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/data_types.h"

namespace {

// Expects 0 even for colour spaces without a layout and for sizes too large to hold; callers can
// tell those only by four zero outputs. The 99s make sure that the zeros were really written.
std::vector<uint32_t> offsets(uint32_t space, uint32_t width, uint32_t wAlign, uint32_t height, uint32_t hAlign) {
  std::vector<uint32_t> v(4, 99);
  EXPECT_EQ(Image_CalStride_Offset_align(space, width, wAlign, height, hAlign, &v[0], &v[1], &v[2], &v[3]), 0);
  return v;
}

// Passes a width of 0, so the results can come only from the stride and the height.
std::vector<uint32_t> offsetsOfStride(uint32_t space, uint32_t height, uint32_t stride) {
  std::vector<uint32_t> v(3, 99);
  EXPECT_EQ(Image_CalStride_Offset2(space, 0, height, stride, &v[0], &v[1], &v[2]), 0);
  return v;
}

// Fills in the record directly, without an initialiser, so it can also hold colour spaces and
// strides that an initialiser might refuse. All addresses stay null.
zqyra_pic_tag picture(uint32_t space, uint32_t width, uint32_t height, uint32_t stride, uint32_t uvStride) {
  zqyra_pic_tag pic{};
  pic.image_info.width = width;
  pic.image_info.height = height;
  pic.image_info.stride = stride;
  pic.image_info.uv_stride = uvStride;
  pic.image_info.color_space = space;
  return pic;
}

std::vector<uint32_t> strides(uint32_t space) {
  const zqyra_pic_tag pic = picture(space, 10, 6, 12, 7);
  std::vector<uint32_t> v(4, 99);
  Image_Stride(&pic, v.data());
  return v;
}

std::vector<uint32_t> planeSizes(uint32_t space) {
  const zqyra_pic_tag pic = picture(space, 10, 6, 12, 7);
  std::vector<uint32_t> v(3, 99);
  Image_CalPlaneSize(&pic, &v[0], &v[1], &v[2]);
  return v;
}

// 10 x 6 pixels, widths aligned to 4 and heights to 4; where a stride is given it is 12, and 7 for chroma.
TEST(Image, Layouts) {
  // Round brackets give a length, not a value: three zeros and four zeros.
  const std::vector<uint32_t> none3(3), none4(4);
  // Row 0 as an example. Its size is 60 + 15 + 15 = 90. Aligned, 10 x 6 becomes 12 x 8: the chroma
  // stride is 12 / 2 = 6, raised to 8, the second plane starts at 12 * 8 = 96, and the third lies
  // 8 * 4 = 32 behind the second, not behind the start. With a stride of 12 the same three values
  // are 6, 72 and 6 * 3 = 18. The plane sizes use the record's own chroma stride: 7 * 3 = 21.
  const struct {
    std::vector<uint32_t> spaces;
    std::vector<uint32_t> strides;
    uint32_t size;
    std::vector<uint32_t> aligned, ofStride, planes;
  } rows[] = {
      {{0, 19}, {12, 7, 7, 0}, 90, {12, 8, 96, 32}, {6, 72, 18}, {72, 21, 21}},
      {{1}, {12, 7, 7, 0}, 120, {12, 8, 96, 64}, {6, 72, 36}, {72, 42, 42}},
      {{2}, {12, 0, 0, 0}, 0, {24, 0, 0, 0}, none3, {72, 0, 0}},
      {{3}, {12, 0, 0, 0}, 60, {12, 12, 0, 0}, {12, 0, 0}, {72, 0, 0}},
      {{4, 5, 9, 10, 11}, {12, 0, 0, 0}, 0, {12, 12, 0, 0}, {12, 0, 0}, none3},
      {{7, 16, 18}, {12, 12, 12, 0}, 180, {12, 12, 96, 96}, {12, 72, 72}, {72, 72, 72}},
      {{8, 17}, {12, 0, 0, 0}, 180, {36, 0, 0, 0}, none3, {72, 0, 0}},
      {{12, 15}, {12, 7, 0, 0}, 90, {12, 12, 96, 0}, {12, 72, 0}, {72, 21, 0}},
      {{13}, {12, 0, 0, 0}, 120, {24, 0, 0, 0}, none3, {72, 0, 0}},
      {{14, 21, 22, 23}, {12, 0, 0, 0}, 240, {48, 0, 0, 0}, none3, {72, 0, 0}},
      {{20}, {12, 0, 0, 0}, 120, {24, 0, 0, 0}, none3, {72, 0, 0}},
      {{180}, {12, 0, 0, 0}, 0, none4, none3, none3},
      {{6, 24, 25, 26, 27, 189, 190, 0xFFFFFFFF}, none4, 0, none4, none3, none3},
  };
  const AlgLogCapture log;
  for (const auto &row : rows) {
    for (const uint32_t space : row.spaces) {
      SCOPED_TRACE(space);
      EXPECT_EQ(strides(space), row.strides);
      EXPECT_EQ(Image_CalSize(space, 10, 6), row.size);
      EXPECT_EQ(offsets(space, 10, 4, 6, 4), row.aligned);
      EXPECT_EQ(offsetsOfStride(space, 6, 12), row.ofStride);
      EXPECT_EQ(planeSizes(space), row.planes);
    }
  }
  EXPECT_EQ(Image_CalSize(ZQYRA_COLORSPACE_NV12, 5, 5), 37u);  // 12 bytes of chroma
  // Odd sizes round differently here than in NV12: the two chroma planes add 10 bytes to the 25 of
  // luma.
  EXPECT_EQ(Image_CalSize(ZQYRA_COLORSPACE_I420, 5, 5), 35u);
}

// What no signed 32 bits can hold is refused, not wrapped to something small.
TEST(Image, SizesDoNotWrap) {
  const AlgLogCapture log;
  // 4,800,000,000 bytes would wrap to 505,032,704 in 32 bits, which looks like a valid size.
  EXPECT_EQ(Image_CalSize(ZQYRA_COLORSPACE_RGB24, 40000, 40000), 0u);
  // This product does not even fit in 64 bits, so widening the multiplication is not enough.
  EXPECT_EQ(Image_CalSize(ZQYRA_COLORSPACE_RGBA, 0xFFFFFFFF, 0xFFFFFFFF), 0u);
  // The largest size that is still accepted.
  EXPECT_EQ(Image_CalSize(ZQYRA_COLORSPACE_GRAY, 0x7FFFFFFF, 1), 0x7FFFFFFFu);
  // 65536 * 65536 is 2^32, which would wrap to an offset of 0 for the second plane while the
  // strides still looked right.
  EXPECT_EQ(offsets(ZQYRA_COLORSPACE_NV12, 65536, 1, 65536, 1), std::vector<uint32_t>(4));
  // Here the alignment itself overflows: rounding the width up gives 2^32.
  EXPECT_EQ(offsets(ZQYRA_COLORSPACE_I420, 0xFFFFFFFF, 0x80000000, 1, 1), std::vector<uint32_t>(4));
}

TEST(Image, NamesAndChannels) {
  const AlgLogCapture log;
  // Names do not map back and forth one to one: 14 is written as "rgb32" but is also found as
  // "argb".
  EXPECT_STREQ(Image_CSName(14), "rgb32");
  EXPECT_EQ(Image_CSFromName("argb"), 14u);
  // Gives the same value as null does, and image_valid_check refuses that value as a colour space.
  EXPECT_EQ(Image_CSFromName("bgr"), 190u);
  EXPECT_EQ(Image_CSFromName(nullptr), 190u);
  EXPECT_EQ(Image_CSName(2), nullptr);
  EXPECT_EQ(Image_GetBaseInfo(8, nullptr), -1);
  // Planes and channels are separate counts: 12 keeps three channels in two planes. Without a
  // layout the plane count may be 0, as for 19, or -1, as for 24, so a caller must allow for both.
  const struct {
    uint32_t space;
    int planes;
    uint32_t channels;
  } rows[] = {{0, 3, 3}, {3, 1, 1}, {12, 2, 3}, {14, 1, 4}, {18, 3, 3}, {20, 1, 2}, {19, 0, 0}, {24, -1, 0}};
  for (const auto &row : rows) {
    const zqyra_pic_tag pic = picture(row.space, 8, 8, 8, 8);
    EXPECT_EQ(Image_Plane(&pic), row.planes) << row.space;
    EXPECT_EQ(Image_Channel(&pic), row.channels) << row.space;
  }
}

// The distances of the three channels' samples from the begin of the planes, which stand 1000 bytes apart.
TEST(Image, PixelAddresses) {
  const struct {
    uint32_t space;
    int x, y;
    std::vector<int> samples;  // -1: none
  } rows[] = {
      {0, 5, 3, {3 * 64 + 5, 1000 + 32 + 2, 2000 + 32 + 2}},
      {1, 5, 3, {3 * 64 + 5, 1000 + 96 + 2, 2000 + 96 + 2}},
      {3, 5, 3, {3 * 64 + 5, -1, -1}},
      {7, 5, 3, {3 * 64 + 5, 1000 + 3 * 64 + 5, 2000 + 3 * 64 + 5}},
      {12, 5, 3, {3 * 64 + 5, 1000 + 32 + 4, 1000 + 32 + 5}},
      {15, 5, 3, {3 * 64 + 5, 1000 + 32 + 5, 1000 + 32 + 4}},
      {8, 5, 3, {192 + 15, 192 + 16, 192 + 17}},
      {17, 5, 3, {192 + 17, 192 + 16, 192 + 15}},
      {18, 5, 3, {2000 + 192 + 5, 1000 + 192 + 5, 192 + 5}},
      {14, 5, 3, {192 + 20, 192 + 21, 192 + 22}},
      {22, 5, 3, {192 + 23, 192 + 22, 192 + 21}},
      {20, 3, 0, {6, 5, 7}},
      {20, 2, 0, {4, 5, 7}},
  };
  std::vector<uint8_t> memory(4000);
  uint8_t *const base = memory.data();
  for (const auto &row : rows) {
    zqyra_pic_tag pic = picture(row.space, 16, 8, 64, 32);
    pic.buffer_addr1 = {base, base + 1000, base + 2000};
    zqyra_pic_addr_tag at{};
    ASSERT_EQ(Image_GetPixelAddr(&pic, row.x, row.y, &at), 0);
    std::vector<int> samples;
    for (void *each : {at.addr1, at.addr2, at.addr3})
      samples.push_back(each ? static_cast<uint8_t *>(each) - base : -1);
    EXPECT_EQ(samples, row.samples) << row.space;
    // Writing and reading back must agree on the channel order. The 9s show that the read sets all
    // four bytes and clears those for which the space has no channel.
    const uint8_t values[3] = {1, 2, 3};
    uint8_t read[4] = {9, 9, 9, 9};
    EXPECT_EQ(Image_SetPixelValue(&pic, row.x, row.y, values), 0);
    EXPECT_EQ(Image_GetPixelValue(&pic, row.x, row.y, read), 0);
    EXPECT_EQ((std::vector<int>(read, read + 4)),
              (row.space == 3 ? std::vector<int>{1, 0, 0, 0} : std::vector<int>{1, 2, 3, 0}));
  }
  const AlgLogCapture log;
  zqyra_pic_tag pic = picture(8, 16, 8, 64, 32);
  // Starts with addresses that are not null, so that an output left alone can be told from one
  // that was cleared: the refused call leaves it, the successful one clears it.
  zqyra_pic_addr_tag at{base, base, base};
  EXPECT_EQ(Image_GetPlaneAddr(&pic, -1, 0, &at), -1);
  EXPECT_EQ(at.addr1, base);  // untouched
  EXPECT_EQ(Image_GetPlaneAddr_HW(&pic, 3, 3, &at), 0);
  EXPECT_EQ(at.addr1, nullptr);  // no plane, so no address in it
  // 19 has strides and a size in Layouts but no planes in NamesAndChannels, so there is no pixel
  // address to give.
  pic.image_info.color_space = 19;
  EXPECT_EQ(Image_GetPixelAddr(&pic, 0, 0, &at), -1);
}

TEST(Image, InitialisersLayPlanesBehindEachOther) {
  // One byte is enough, because the initialisers only compute addresses and the test reads none of
  // them.
  std::vector<uint8_t> memory(1);
  uint8_t *const base = memory.data();
  zqyra_pic_tag pic;
  ASSERT_EQ(ZQYRA_ImageInit(&pic, 1920, 1080, ZQYRA_COLORSPACE_NV12, base, nullptr), 0);
  EXPECT_EQ(pic.image_info.stride, 1920u);
  EXPECT_EQ(pic.image_info.uv_stride, 1920u);
  EXPECT_EQ(pic.image_info.channels, 3u);
  EXPECT_EQ(pic.buffer_addr1.addr2, base + 2073600);
  EXPECT_EQ(pic.buffer_addr1.addr3, nullptr);
  // No base was given for this set, so no offset may be added to null. The record was not
  // initialised, so the null has to come from the call.
  EXPECT_EQ(pic.buffer_addr2.addr2, nullptr);

  // Width 1000 is aligned to 1008, and its half, 504, is aligned again to 512. The second plane
  // starts at 1008 * 500 = 504000 and takes 512 * 250 = 128000 bytes. The width itself stays as
  // given.
  ASSERT_EQ(ZQYRA_ImageInitAlign(&pic, 1000, 16, 500, 1, ZQYRA_COLORSPACE_I420, nullptr, base), 0);
  EXPECT_EQ(pic.image_info.width, 1000u);
  EXPECT_EQ(pic.image_info.stride, 1008u);
  EXPECT_EQ(pic.image_info.uv_stride, 512u);
  EXPECT_EQ(pic.buffer_addr1.addr1, nullptr);
  EXPECT_EQ(pic.buffer_addr2.addr2, base + 504000);
  EXPECT_EQ(pic.buffer_addr2.addr3, base + 504000 + 128000);

  // I422 keeps all lines of chroma, so the second plane takes 64 * 50 bytes, not half of that.
  ASSERT_EQ(ZQYRA_ImageInitWithStride(&pic, 100, 50, 128, ZQYRA_COLORSPACE_I422, base, nullptr), 0);
  EXPECT_EQ(pic.image_info.uv_stride, 64u);
  EXPECT_EQ(pic.buffer_addr1.addr3, base + 128 * 50 + 64 * 50);
}

TEST(Image, ChecksOfAPair) {
  uint8_t byte;
  const auto good = [&](uint32_t space, uint32_t width, uint32_t height) {
    zqyra_pic_tag pic;
    ZQYRA_ImageInit(&pic, width, height, space, &byte, nullptr);
    return pic;
  };
  // Each row changes one thing in a valid 64 x 32 picture, so the result belongs to that change. A
  // start_x of 1 breaks the stride: 65 pixels of RGB24 need 195 bytes and a row has 192. The last
  // row shows that addresses in the second set alone will do.
  const struct {
    std::function<void(zqyra_pic_tag &)> change;
    uint32_t space;
    int result;
    const char *text;
  } rows[] = {
      {[](auto &) {}, ZQYRA_COLORSPACE_NV12, 0, ""},
      {[](auto &pic) { pic.image_info.color_space = 190; }, 12, -3, "not support color"},
      {[](auto &pic) { pic.image_info.height = 0; }, 12, -4, "invalid size"},
      {[](auto &pic) { pic.image_info.width = 0x80000000; }, 12, -4, "invalid size"},
      {[](auto &pic) { pic.image_info.width = 63; }, 15, -4, "must be even. src: [63x32] with color space: 15\n"},
      {[](auto &pic) { pic.image_info.height = 31; }, 0, -4, "must be even"},
      {[](auto &pic) { pic.image_info.height = 31; }, 1, 0, ""},
      {[](auto &pic) { pic.image_info.width = 63; }, 1, -4, "must be even"},
      {[](auto &pic) { pic.image_info.width = 63; }, 20, 0, ""},
      {[](auto &pic) { pic.image_info.start_y = -1; }, 8, -5, "invalid start point"},
      {[](auto &pic) { pic.image_info.start_x = 1; }, 8, -5, "invalid stride"},
      {[](auto &pic) { pic.image_info.stride = 191; }, 8, -5, "invalid stride"},  // rows of 192 bytes
      {[](auto &pic) { pic.image_info.stride = 127; }, 20, -5, "invalid stride"},
      {[](auto &pic) { pic.image_info.uv_stride = 31; }, 0, -5, "invalid uv_stride"},
      {[](auto &pic) { pic.image_info.uv_stride = 62; }, 12, -5, "invalid uv_stride"},
      {[](auto &pic) { pic.buffer_addr1.addr2 = nullptr; }, 12, -2, "invalid src buffer"},
      {[](auto &pic) { std::swap(pic.buffer_addr1, pic.buffer_addr2); }, 12, 0, ""},
  };
  AlgLogCapture log;
  for (const auto &row : rows) {
    zqyra_pic_tag pic = good(row.space, 64, 32);
    row.change(pic);
    // Differs from the other picture in colour space, and in some rows in size, which the check of
    // a pair accepts.
    const zqyra_pic_tag other = good(ZQYRA_COLORSPACE_GRAY, 64, 32);
    EXPECT_EQ(image_valid_check(&pic, &other), row.result) << &row - rows;
    EXPECT_NE(log.take().find(row.text), std::string::npos) << &row - rows;
    // Both places in the pair are checked alike. Only the result is compared here, because some of
    // the texts name the source.
    EXPECT_EQ(image_valid_check(&other, &pic), row.result) << &row - rows;
    // Empties the log, so that this row's text cannot satisfy the next one.
    log.take();
  }
  EXPECT_EQ(image_valid_check(nullptr, nullptr), -2);
}

TEST(Image, RegionsKeepToTheGridOfTheirChroma) {
  const AlgLogCapture log;
  const struct {
    uint32_t space;
    int width, height;
    int offset1, offset2;  // of planes 0 and 1
  } rows[] = {
      {ZQYRA_COLORSPACE_NV12, 100, 56, 4 * 1000 + 2, 2 * 600 + 2},
      {ZQYRA_COLORSPACE_I420, 100, 56, 4 * 1000 + 2, 2 * 600 + 1},
      {ZQYRA_COLORSPACE_I422, 100, 56, 5 * 1000 + 2, 5 * 600 + 1},
      {ZQYRA_COLORSPACE_RGB24, 100, 56, 5 * 1000 + 9, 0},
      {ZQYRA_COLORSPACE_YUYV, 100, 56, 5 * 1000 + 4, 0},
  };
  std::vector<uint8_t> memory(2);
  uint8_t *const base = memory.data();
  // Inclusive corners make this 100 x 56 pixels from (3, 5). NV12 moves the start to (2, 4), I422
  // only its x, to (2, 5), and RGB24 neither. YUYV also starts at x = 2, at two bytes a pixel,
  // hence the offset of 4.
  const zqyra_rect_tag rect{{3, 5}, {102, 60}};
  for (const auto &row : rows) {
    zqyra_pic_tag pic = picture(row.space, 320, 200, 1000, 600), region;
    pic.buffer_addr1 = {base, row.offset2 ? base + 1 : nullptr, nullptr};
    // The rectangle replaces this start: none of the expected offsets contains the 7.
    pic.image_info.start_x = 7;
    ASSERT_EQ(convert_to_unified_image(&pic, &rect, &region), 0);
    EXPECT_EQ(region.image_info.start_x, 0);
    EXPECT_EQ(region.image_info.width, static_cast<uint32_t>(row.width)) << row.space;
    EXPECT_EQ(region.image_info.height, static_cast<uint32_t>(row.height)) << row.space;
    EXPECT_EQ(region.buffer_addr1.addr1, base + row.offset1) << row.space;
    if (row.offset2) {
      EXPECT_EQ(region.buffer_addr1.addr2, base + 1 + row.offset2) << row.space;
    }
    // For YUYV the third address points at the V sample, three bytes into the pair of pixels. For
    // the others it was null and must stay null, with no offset added.
    EXPECT_EQ(region.buffer_addr1.addr3, row.space == ZQYRA_COLORSPACE_YUYV ? base + row.offset1 + 3 : nullptr);
    EXPECT_EQ(region.buffer_addr2.addr1, nullptr);

    // Without a rectangle the start counts, and in place it is dropped.
    ASSERT_EQ(convert_to_unified_image(&pic, nullptr, &region), 0);
    EXPECT_GT(region.buffer_addr1.addr1, base);
    ASSERT_EQ(unify_image_in_place(&pic, nullptr), 0);
    EXPECT_EQ(pic.buffer_addr1.addr1, base);
  }
  zqyra_pic_tag pic{};
  EXPECT_EQ(convert_to_unified_image(nullptr, nullptr, &pic), -1);
}

TEST(Image, Texts) {
  zqyra_pic_tag pic = picture(12, 64, 32, 70, 66);
  // The bracket is left open on purpose in the expected text, as Image_ToString appends the
  // addresses and closes it.
  EXPECT_EQ(Image_InfoToString(&pic), "[width:64 height:32 cs:nv12, stride:70 66 start_x:0 start_y:0");
  EXPECT_EQ(Image_ToString(&pic), Image_InfoToString(&pic) + ", buffer1:(nil) (nil) (nil), buffer2:(nil) (nil) (nil)]");
  EXPECT_EQ(Image_ToString(nullptr), "NullImage");
  EXPECT_EQ(Image_InfoToString(nullptr), "NullImageInfo");
}

TEST(Image, ColorsAsPixels) {
  const AlgLogCapture log;
  uint8_t out[3] = {};
  zqyra_pic_tag pic = picture(12, 8, 8, 8, 8);
  // The lowest byte of a colour is red, so 0x0000FF gives the Y, U and V of red.
  Image_ColorToPixelValue(&pic, 0x0000FF, out);
  EXPECT_EQ((std::vector<int>(out, out + 3)), (std::vector<int>{82, 90, 240}));
  pic.image_info.color_space = 17;
  // The result is in the order red, green, blue, even though BGR24 stores blue first.
  Image_ColorToPixelValue(&pic, 0x030201, out);
  EXPECT_EQ((std::vector<int>(out, out + 3)), (std::vector<int>{1, 2, 3}));
}

// Holds the DataTypes object for as long as a test creates and releases pictures.
class CreatedImage : public testing::Test {
 protected:
  const DataTypes services_;
  AlgLogCapture log_;
};

TEST_F(CreatedImage, OwnsItsMemory) {
  zqyra_pic_tag pic{};
  ASSERT_EQ(ZQYRA_ImageCreateEmpty(&pic, 64, 32, ZQYRA_COLORSPACE_I420, 0), 0);
  EXPECT_EQ(reinterpret_cast<uintptr_t>(pic.buffer_addr1.addr1) % 128, 0u);
  // Writes the whole size of 64 * 32 * 3 / 2 = 3072 bytes, so an allocation for luma alone would
  // be overrun.
  memset(pic.buffer_addr1.addr1, 1, 64 * 32 * 3 / 2);
  EXPECT_EQ(ZQYRA_ImageRelease(&pic), 0);
  EXPECT_EQ(pic.buffer_addr1.addr1, nullptr);
  EXPECT_EQ(pic.image_info.width, 0u);
  ASSERT_EQ(ZQYRA_ImageCreateEmpty2(&pic, 60, 32, 64, ZQYRA_COLORSPACE_NV12, 0), 0);
  EXPECT_EQ(pic.image_info.stride, 64u);
  EXPECT_EQ(ZQYRA_ImageRelease(&pic), 0);
  EXPECT_EQ(ZQYRA_ImageRelease(nullptr), 0);
}

// With ZQYRA_IMAGE_MEM_GIVEN the caller sets addr1 beforehand and the call derives the other
// planes from it. Private data is attached all the same, so a release is still due; it drops only
// that and leaves address and size, while the vector frees the memory.
TEST_F(CreatedImage, LeavesGivenMemoryToItsOwner) {
  std::vector<uint8_t> memory(64 * 32 * 3);
  zqyra_pic_tag pic{};
  pic.buffer_addr1.addr1 = memory.data();
  ASSERT_EQ(ZQYRA_ImageCreateEmpty(&pic, 64, 32, ZQYRA_COLORSPACE_RGB24P, ZQYRA_IMAGE_MEM_GIVEN), 0);
  EXPECT_EQ(pic.buffer_addr1.addr3, memory.data() + 64 * 32 * 2);
  EXPECT_NE(pic.private_data, nullptr);
  EXPECT_EQ(ZQYRA_ImageRelease(&pic), 0);
  EXPECT_EQ(pic.private_data, nullptr);
  EXPECT_EQ(pic.buffer_addr1.addr1, memory.data());
  EXPECT_EQ(pic.image_info.width, 64u);
}

TEST_F(CreatedImage, RefusalsLeaveTheRecord) {
  // Odd values in each field, so that a refused call that had already written or cleared part of
  // the record would be caught by the comparison at the end.
  zqyra_pic_tag pic = picture(99, 1, 2, 3, 4);
  const zqyra_pic_tag before = pic;
  EXPECT_EQ(ZQYRA_ImageCreateEmpty(nullptr, 64, 32, 8, 0), -1);
  // Drops what the refusal of null logged, so that the next search sees only its own message.
  log_.take();
  EXPECT_EQ(ZQYRA_ImageCreateEmpty(&pic, 641, 480, 15, 0), -1);
  EXPECT_NE(log_.take().find("for nv21,nv12 color space, width and height must be even. [width:641 height:480]\n"),
            std::string::npos);
  EXPECT_EQ(ZQYRA_ImageCreateEmpty(&pic, 64, 48, 4, 0), -1);
  EXPECT_NE(log_.take().find("create image error. image size is 0\n"), std::string::npos);
  // A stride that is wide enough does not excuse an odd width where chroma is halved.
  EXPECT_EQ(ZQYRA_ImageCreateEmpty2(&pic, 641, 480, 648, 1, 0), -1);
  EXPECT_EQ(memcmp(&pic, &before, sizeof pic), 0);
}

}  // namespace
