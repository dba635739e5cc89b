/*
 * Checks ZQYRA_ImageFill against a second, slower painter and compares the bytes of whole planes.
 * GuardedPicture draws its samples from a seed, so two pictures made alike start out equal; one
 * goes through the fill, the other through paintRed. Refused calls are judged by result, log text
 * and unchanged bytes. The Fill fixture keeps a DataTypes object alive during its tests, and a
 * test outside it shows what fails without one. The last test covers the version record.
 */
#include <gtest/gtest.h>

#include <vector>

#include "algutils/include/img_preprocess.h"
#include "tests/algutils/imgpreprocess/guarded_picture.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/data_types.h"

namespace {

constexpr uint32_t kRed = 0xFF0000FF;  // the highest byte means nothing

zqyra_image_region_tag regionsOf(const std::vector<zqyra_rect_tag> &rects) {
  zqyra_image_region_tag regions{};
  for (const auto &[ul, lr] : rects) regions.region[regions.region_nr++] = {4, {ul, {lr.x, ul.y}, lr, {ul.x, lr.y}}};
  return regions;
}

// Paints pixel by pixel, so pixels that share a chroma sample write the same one. In NV12 a single
// chosen pixel colours the chroma of its whole 2x2 block, hence the areas passed in must have even
// borders there to match the fill.
template <class Where>
void paintRed(const GuardedPicture &picture, Where where) {
  const std::string channels = channelsOf(picture.form.space);
  const uint8_t yuv[] = {82, 90, 240}, rgb[] = {255, 0, 0};
  for (int y = 0; y < static_cast<int>(picture.pic.image_info.height); ++y) {
    for (int x = 0; x < static_cast<int>(picture.pic.image_info.width); ++x) {
      for (size_t c = 0; c < channels.size() && where(x, y); ++c) {
        *picture.sample(channels[c], x, y) = (channels[0] == 'Y' ? yuv : rgb)[c];
      }
    }
  }
}

// Both corners belong to the rectangle: {2, 0} to {5, 3} holds 4 x 4 pixels.
bool inside(const zqyra_rect_tag &rect, int x, int y) {
  return x >= rect.ul.x && x <= rect.lr.x && y >= rect.ul.y && y <= rect.lr.y;
}

class Fill : public testing::Test {
 protected:
  const DataTypes services_;
  AlgLogCapture log_;
};

TEST_F(Fill, PaintsTheRegionsOrAllButThem) {
  const std::vector<zqyra_rect_tag> given = {{{3, 1}, {7, 4}}, {{6, 4}, {15, 9}}};
  // Where chroma is halved both ways, start and size go down to even numbers: 5 x 4 pixels from
  // (3, 1) become 4 x 4 from (2, 0). The second rectangle, 10 x 6 from (6, 4), is even already.
  const std::vector<zqyra_rect_tag> even = {{{2, 0}, {5, 3}}, given[1]};
  const zqyra_image_region_tag regions = regionsOf(given);
  for (const uint32_t space : {GRAY, I420, NV12, NV21, RGB24, BGR24, RGB24P, BGR24P}) {
    const auto &rects = space == I420 || space == NV12 || space == NV21 ? even : given;
    for (const bool reverse : {false, true}) {
      const GuardedPicture first(space, 16, 10, 2, 1), second(space, 16, 10, 4, 2);
      zqyra_pic_tag pics[] = {first.pic, second.pic};
      ASSERT_EQ(ZQYRA_ImageFill(pics, &regions, kRed, reverse, 2, nullptr), 0);
      for (const uint32_t seed : {1, 2}) {
        // Built with the gap and seed of the picture it is compared to, so the bytes between rows
        // match as well, and a fill that ran into them would show.
        const GuardedPicture expected(space, 16, 10, 2 * seed, seed);
        paintRed(expected, [&](int x, int y) { return (inside(rects[0], x, y) || inside(rects[1], x, y)) != reverse; });
        EXPECT_EQ((seed == 1 ? first : second).bytes(), expected.bytes()) << space << (reverse ? " reverse" : "");
      }
    }
  }
}

TEST_F(Fill, CountsFromThePicturesStart) {
  const zqyra_rect_tag picture{{4, 2}, {11, 7}}, region{{6, 4}, {9, 5}};
  const zqyra_image_region_tag regions = regionsOf({{{2, 2}, {5, 3}}});
  for (const int way : {0, 1, 2}) {  // all, the region, all but it
    const GuardedPicture planes(NV12, 12, 8), expected(NV12, 12, 8);
    zqyra_pic_tag pic = planes.pic;
    // Only the copied record shrinks to an 8 x 6 window; the planes keep 12 x 8 pixels, so paint
    // outside the window is noticed. The region's (2, 2) counts from the window's (4, 2) and lands
    // on (6, 4).
    pic.image_info.start_x = 4, pic.image_info.start_y = 2, pic.image_info.width = 8, pic.image_info.height = 6;
    ASSERT_EQ(ZQYRA_ImageFill(&pic, way ? &regions : nullptr, kRed, way == 2, 1, nullptr), 0);
    paintRed(expected,
             [&](int x, int y) { return inside(picture, x, y) && (!way || inside(region, x, y) == (way == 1)); });
    EXPECT_EQ(planes.bytes(), expected.bytes()) << way;
  }
}

TEST_F(Fill, RefusalsPaintNothing) {
  const auto expect = [&](uint32_t space, const zqyra_image_region_tag *regions, bool reverse, int result,
                          const char *text, const zqyra_pic_tag *second = nullptr) {
    const GuardedPicture picture(space, 16, 10);
    const std::string before = picture.bytes();
    zqyra_pic_tag pics[] = {picture.pic, second ? *second : picture.pic};
    EXPECT_EQ(ZQYRA_ImageFill(pics, regions, kRed, reverse, 2, nullptr), result) << text;
    // The first picture is valid even where the second is refused, so this also shows that nothing
    // is painted before the second has been checked.
    EXPECT_EQ(picture.bytes(), before) << text;
    // An empty text is found in any log, so such a case rests on result and bytes alone.
    EXPECT_NE(log_.take().find(text), std::string::npos) << text;
  };
  const zqyra_image_region_tag good = regionsOf({{{0, 0}, {3, 3}}, {{2, 2}, {5, 5}}}), none{};
  // Corners are inclusive, so in a picture 16 wide the last valid x is 15.
  const zqyra_image_region_tag wide = regionsOf({{{0, 0}, {3, 3}}, {{2, 2}, {16, 5}}});
  zqyra_image_region_tag many = good, five = good, slanted = good;
  many.region_nr = 11;
  five.region[1].point_num = 5;
  // Moves the upper right corner from (5, 2) to (5, 3): still four points, but no level top edge.
  slanted.region[1].point[1].y = 3;
  expect(NV12, &many, false, -2, "region_nr(11) must be less than max region nr(10)\n");
  expect(NV12, &five, false, -2, "region1 are not a rectangle with (5) points (2,2),(5,2),(5,5),(2,5)\n");
  expect(NV12, &slanted, true, -2, "region1 are not a rectangle with (4) points");
  expect(NV12, &wide, false, -2, "region1 left_top point(2,2) or right_bottom point(16,5) is invalid\n");
  expect(RGBA, &good, false, -3, "unsupport cs:21\n");
  expect(I422, &good, false, -1, "fill_image failed\n");
  expect(I444, &good, true, -1, "fill_image failed\n");
  expect(NV12, &none, false, 0, "");
  const uint32_t level = ZQYRA_ALG_Log_SetModuleLevel("vorpane", ZQYRA_ALG_LOG_WARNING);
  expect(NV12, nullptr, true, 0, "[WARN!!!]pRegion is NULL with isReverseFill set\n");
  ZQYRA_ALG_Log_SetModuleLevel("vorpane", level);

  const GuardedPicture smaller(NV12, 4, 4), other(NV21, 16, 10), odd(NV12, 15, 10);
  // NV21 like the first picture of its case, so only the empty buffer_addr1 is left as a reason to
  // refuse it.
  const zqyra_pic_tag physical = onlyPhysical(other.pic);
  expect(NV12, &good, false, -2, "i:1\n", &smaller.pic);
  expect(NV12, &good, true, -2, "i:1\n", &other.pic);
  expect(NV12, &good, false, -4, "image_valid_check i:1 ret:-4\n", &odd.pic);
  expect(NV21, &good, false, -1, "check_buffer_addr false. i:1\n", &physical);
  EXPECT_EQ(ZQYRA_ImageFill(nullptr, &good, kRed, 0, 1, nullptr), -2);
}

// Uses no fixture, so no DataTypes object exists. The reverse fill has to create an image of its
// own, and when that fails the caller's picture must stay as it was.
TEST(FillWithoutTheCore, HasNoCanvasForTheReverse) {
  AlgLogCapture log;
  GuardedPicture picture(NV12, 8, 6);
  const std::string before = picture.bytes();
  const zqyra_image_region_tag regions = regionsOf({{{0, 0}, {3, 3}}});
  EXPECT_EQ(ZQYRA_ImageFill(&picture.pic, &regions, kRed, 1, 1, nullptr), -1);
  EXPECT_NE(log.take().find("ImageCreateEmpty failed\n"), std::string::npos);
  EXPECT_EQ(picture.bytes(), before);
}

TEST(PictureVersion, IsFilledInOrLoggedOnce) {
  zqyra_image_version_tag version;
  ASSERT_EQ(ZQYRA_ImagePreProcGetVersion(&version), 0);
  EXPECT_EQ(version.version, 520u);
  EXPECT_EQ(version.revision, 1539239u);
  EXPECT_STREQ(version.name, "vorpane v1.1.0.r1539239");
  AlgLogCapture log;
  EXPECT_EQ(ZQYRA_ImagePreProcGetVersion(nullptr), -1);
  const std::string line =
      std::string("Svn revision = 1539239, Build time = ") + version.build_date + ", " + version.build_time;
  EXPECT_NE(log.take().find(line), std::string::npos);
  // The second call with null still fails but logs nothing, as the line was written by the first.
  EXPECT_EQ(ZQYRA_ImagePreProcGetVersion(nullptr), -1);
  EXPECT_EQ(log.take(), "");
}

}  // namespace
