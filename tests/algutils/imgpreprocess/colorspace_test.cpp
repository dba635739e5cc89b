/*
 * Holds the colour conversion kernels to a slow model that works pixel by pixel. A test takes a
 * pair from kConversions, fetches its kernel, and lets Expected turn the source and the still
 * untouched destination into the bytes that must come out. The model has to be built before the
 * kernel runs, as it starts from a copy of the destination; bytes that a kernel must leave alone
 * are thereby compared too. Further tests pin colours worked out by hand, the bits of the
 * matrices, modes that a kernel lacks and kernels that also resize.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>

#include "algutils/include/img_preprocess.h"
#include "algutils/include/rgb_yuv.h"
#include "tests/algutils/imgpreprocess/guarded_picture.h"
#include "tests/support/alg_log_capture.h"

namespace {

// Source space to the targets that have a kernel. The table binds both ways: a listed pair without
// a kernel fails, and so does a kernel for an unlisted pair of spaces below 30. A new conversion
// needs its entry here, which also puts it through the sizes and modes below.
const std::map<uint32_t, std::vector<uint32_t>> kConversions = {
    {NV21, {RGB24, BGR24, RGB24P, BGR24P, I420, ARGB, GRAY, RGBA, BGRA}},
    {NV12, {RGB24, BGR24, RGB24P, BGR24P, I420, ARGB, GRAY, RGBA, BGRA}},
    {I420, {RGB24, BGR24, RGB24P, BGR24P, NV21, NV12, GRAY, ARGB, RGBA}},
    {RGB24, {RGB24P, BGR24P, NV21, NV12, I420, BGR24, GRAY, ARGB, RGBA, ABGR, BGRA, YUYV, I444, I422}},
    {BGR24, {RGB24P, BGR24P, NV21, NV12, I420, RGB24, GRAY, ARGB, YUYV, I444, I422}},
    {RGB24P, {RGB24, BGR24, GRAY, NV21, NV12, I420, BGR24P}},
    {BGR24P, {RGB24, BGR24, GRAY, NV21, NV12, I420, RGB24P}},
    {RGBA, {RGB24, NV12, NV21, I420, YUYV}},
    {ARGB, {RGB24, BGR24, RGB24P, BGR24P, NV12, NV21, I420, YUYV}},
    {BGRA, {RGB24, NV12, NV21, I420, YUYV}},
    {ABGR, {NV12, NV21, I420, RGB24, YUYV}},
    {GRAY, {RGB24, BGR24, RGB24P, BGR24P, NV12, NV21, I420}},
    {I444, {RGB24, BGR24, RGBA, BGRA, ARGB, ABGR}},
    {YUYV, {RGB24, BGR24, I420}},
    {I422, {RGB24, BGR24}},
};

const char *firstSamples(uint32_t space) {
  return formOf(space).planes[0].samples;
}
// GRAY counts as YUV, since its sample is a Y. Code that treats gray sources differently has to
// ask for GRAY first, as valueOf does.
bool isYuv(uint32_t space) {
  return *firstSamples(space) == 'Y';
}
bool isNv(uint32_t space) {
  return space == NV12 || space == NV21;
}

// Tells for which pairs mode 3 has to be left out. I420 to RGB24P has it, NV12 to RGB24P has not,
// and neither has a YUV source with a target that holds a filler sample x.
bool lacksBt709(uint32_t from, uint32_t to) {
  if (from == GRAY || !isYuv(from) || isYuv(to)) return false;
  return from == I444 || strchr(firstSamples(to), 'x') || (isNv(from) && (to == RGB24P || to == BGR24P));
}

// Cuts the fraction off instead of rounding; where rounding is wanted, the matrix brings a summand
// of 0.5. The bounds come before the cast because a float beyond the range of uint8_t has no
// defined conversion: 256.0 gives 255, -3.5 gives 0.
uint8_t cut(float value) {
  return value > 0 ? value < 255 ? static_cast<uint8_t>(value) : 255 : 0;
}

// A picture that is filled with what a conversion of another one has to give.
class Expected {
 public:
  Expected(const GuardedPicture &src, const GuardedPicture &untouched, int set)
      : src_(src),
        from_(src.form.space),
        to_(untouched.form.space),
        width_(src.pic.image_info.width),
        height_(src.pic.image_info.height),
        set_(set),
        result_(to_, width_, height_, untouched.gap) {
    result_.copyFrom(untouched);
  }

  std::string bytes() {
    for (int y = 0; y < height_; ++y) {
      for (int x = 0; x < width_; ++x) {
        for (const char channel : std::string(isYuv(to_) ? "Y" : "RGBx")) write(channel, x, y);
        // Pixels go from left to right and top to bottom, and a later one overwrites the chroma of
        // an earlier one. givesChroma relies on that order.
        if (isYuv(to_) && givesChroma(x, y)) {
          write('U', x, y);
          write('V', x, y);
        }
      }
    }
    return result_.bytes();
  }

 private:
  // Where pixels share their chroma, the last one that gives it wins.
  bool givesChroma(int x, int y) const {
    // Only whole blocks of 2 x 2 give chroma here. In a 7 x 5 picture these are columns 0 to 5 and
    // rows 0 to 3, so chroma belonging to column 6 or row 4 stays as it was.
    if (to_ == I420 && (from_ == GRAY || isNv(from_))) return x < width_ / 2 * 2 && y < height_ / 2 * 2;
    if (from_ == GRAY) return true;
    if (isYuv(from_)) return y % 2 == 0;
    // From three packed samples the top left pixel of a block decides. Other RGB sources go on to
    // the last line, where for NV12 and NV21 each pixel gives chroma and the bottom right one
    // wins.
    if (isNv(to_) && strlen(firstSamples(from_)) == 3) return x % 2 == 0 && y % 2 == 0;
    // For YUYV, a source of four samples gives the chroma of the left pixel of a pair, one of
    // three that of the right pixel, which is written last.
    return to_ != YUYV || strlen(firstSamples(from_)) < 4 || x % 2 == 0;
  }

  void write(char channel, int x, int y) {
    // The last pixel of an odd row gets only the first sample of a pair from these.
    const bool endsPair = (to_ == YUYV && channel == 'V') || (from_ == GRAY && channel == (to_ == NV12 ? 'V' : 'U'));
    // In a row of 7, pixel 6 starts a pair. In NV12 its U is byte 6 and its V would be byte 7,
    // behind the row, so nothing may be expected there.
    const bool behindRow = endsPair && x == width_ - 1 && width_ % 2;
    uint8_t *const out = !behindRow ? result_.sample(channel, x, y) : nullptr;
    if (out) *out = channel == 'x' ? 0 : valueOf(channel, x, y);
  }

  // Takes the first case that fits: gray gives its Y to R, G and B and 128 to the chroma, samples
  // within one family are copied, and the rest goes through the matrix of the set.
  uint8_t valueOf(char channel, int x, int y) const {
    if (from_ == GRAY) return channel == 'U' || channel == 'V' ? 128 : *src_.sample('Y', x, y);
    if (isYuv(from_) == isYuv(to_)) return sample(channel, x, y);
    const char *const channels = isYuv(from_) ? "YUV" : "RGB";
    const float a = sample(channels[0], x, y), b = sample(channels[1], x, y), c = sample(channels[2], x, y);
    if (isYuv(to_)) {
      const auto &row = yra::rgb2yuv_coef[set_][channel == 'Y' ? 0 : channel == 'U' ? 1 : 2];
      // The nesting of the fma calls decides how the sum is rounded, and cut can turn a difference
      // in the last bit into a step of 1, so it has to match the kernels. Y of (200, 100, 30) in
      // set 0: 0.257 * 200 + 0.504 * 100 + 0.098 * 30 + 16.5 = 121.24, cut to 121.
      return cut(std::fma(row[2], c, std::fma(row[0], a, b * row[1])) + row[3]);
    }
    const auto &row = yra::yuv2rgb_coef[set_][channel == 'R' ? 0 : channel == 'G' ? 1 : 2];
    // Set 0 alone takes 16 off Y. R of (120, 90, 170) there: 1.164 * 104 + 1.596 * 42 + 0.5 =
    // 188.59, cut to 188.
    return cut(std::fma(row[2], c - 128, std::fma(row[0], a - (set_ ? 0 : 16), (b - 128) * row[1])) + row[3]);
  }

  uint8_t sample(char channel, int x, int y) const {
    // An odd row of YUYV has no V for its last pixel: that of the pair before holds.
    if (from_ == YUYV && channel == 'V' && x == width_ - 1 && width_ % 2) {
      if (x == 0) return 128;
      // x is the even last column: in a row of 7, pixel 6 takes the V that pixels 4 and 5 share.
      x -= 2;
    }
    return *src_.sample(channel, x, y);
  }

  const GuardedPicture &src_;
  uint32_t from_, to_;
  int width_, height_, set_;
  // Members are set up in the order of their declaration, and result_ is built from to_, width_
  // and height_, so it has to stay behind them.
  GuardedPicture result_;
};

// A kernel's arguments for a picture.
struct Planes {
  explicit Planes(const GuardedPicture &picture) {
    const zqyra_pic_addr_tag &at = picture.pic.buffer_addr1;
    void *const addresses[] = {at.addr1, at.addr2, at.addr3};
    std::transform(addresses, addresses + 3, data, [](void *each) { return static_cast<uint8_t *>(each); });
    Image_Stride(&picture.pic, strides);
  }
  uint8_t *data[3];
  uint32_t strides[4];
};

// Calls a kernel directly, past the public entries. Though dst is const, its samples get written:
// the constness does not reach the memory behind its addresses.
int run(cvt_cs_func convert, const GuardedPicture &src, const GuardedPicture &dst, uint32_t mode) {
  const Planes from(src), to(dst);
  zqyra_image_resize_param_tag param{};
  param.csc_mode = mode;
  return convert(from.data, from.strides, to.data, to.strides, src.pic.image_info.width, src.pic.image_info.height,
                 &param);
}

int run(cvt_cs_resize_func convert, const GuardedPicture &src, const GuardedPicture &dst, uint32_t mode) {
  const Planes from(src), to(dst);
  const zqyra_image_info_tag &in = src.pic.image_info, &out = dst.pic.image_info;
  zqyra_image_resize_param_tag param{};
  param.csc_mode = mode;
  return convert(from.data, from.strides, to.data, to.strides, in.width, in.height, out.width, out.height, &param);
}

TEST(ColorConversion, EveryPairConvertsEveryPixel) {
  const int sizes[][2] = {{1, 1}, {2, 2}, {3, 2}, {4, 3}, {7, 5}, {16, 4}, {33, 3}, {70, 2}, {133, 6}};
  for (const auto &[from, targets] : kConversions) {
    for (const uint32_t to : targets) {
      const cvt_cs_func convert = find_cvt_cs_func(from, to);
      ASSERT_TRUE(convert) << from << " to " << to;
      for (const auto &[width, height] : sizes) {
        for (const int gap : {0, 5}) {
          for (const uint32_t mode : {0, 1, 2, 3}) {
            if (mode == 3 && lacksBt709(from, to)) continue;
            const GuardedPicture src(from, width, height, gap, 7), dst(to, width, height, gap, 99);
            // Modes 0 and 1 both mean set 0, mode 2 means set 1 and mode 3 set 2.
            const std::string expected = Expected(src, dst, mode < 2 ? 0 : mode - 1).bytes();
            ASSERT_EQ(run(convert, src, dst, mode), 0);
            ASSERT_EQ(dst.bytes(), expected)
                << from << " to " << to << ", " << width << "x" << height << " mode " << mode;
          }
        }
      }
    }
  }
}

// Worked out by hand from the decimals of the matrices, for the modes 1 to 3.
TEST(ColorConversion, EveryPairGivesTheColorsWorkedOut) {
  // One colour fills the whole source, so it makes no difference which pixel gives the shared
  // chroma.
  const uint8_t rgb[3] = {200, 100, 30}, yuv[3] = {120, 90, 170}, gray[3] = {120, 120, 120},
                neutral[3] = {120, 128, 128};
  // Rows go by mode - 1. Y in mode 2: 0.299 * 200 + 0.587 * 100 + 0.114 * 30 = 121.92, cut to 121,
  // as that matrix adds no 0.5.
  const uint8_t yuvOfRgb[3][3] = {{121, 82, 177}, {121, 76, 183}, {116, 82, 181}};
  const uint8_t rgbOfYuv[3][3] = {{188, 102, 44}, {178, 103, 52}, {186, 107, 49}};
  for (const auto &[from, targets] : kConversions) {
    for (const uint32_t to : targets) {
      for (uint32_t mode = 1; mode <= (lacksBt709(from, to) ? 2u : 3u); ++mode) {
        const GuardedPicture src(from, 38, 2), expected(to, 38, 2);
        GuardedPicture dst(to, 38, 2);
        paint(src, isYuv(from) ? yuv : rgb);
        // Has to precede paint, as it wipes the colours of the first plane along with the alpha.
        memset(expected.pic.buffer_addr1.addr1, 0, 2 * expected.pic.image_info.stride);  // alpha
        if (from == GRAY) {
          paint(expected, isYuv(to) ? neutral : gray);
        } else if (isYuv(from)) {
          paint(expected, isYuv(to) ? yuv : rgbOfYuv[mode - 1]);
        } else {
          paint(expected, isYuv(to) ? yuvOfRgb[mode - 1] : rgb);
        }
        const zqyra_image_resize_param_tag param{128, mode, 0, 0, 0, 0, {}};
        ASSERT_EQ(ZQYRA_ImageConvertExt(&src.pic, nullptr, &dst.pic, nullptr, 1, &param, nullptr), 0);
        ASSERT_EQ(dst.bytes(), expected.bytes()) << from << " to " << to << " mode " << mode;
      }
    }
  }
}

TEST(ColorConversion, SplitAndPackTakeTheStrideOfEachPlane) {
  const uint8_t pixels[6] = {1, 2, 3, 4, 5, 6};
  uint8_t r[2] = {}, g[3] = {}, b[4] = {}, back[6] = {};
  const uint8_t *const packed[3] = {pixels};
  uint8_t *const planes[3] = {r, g, b}, *const repacked[3] = {back};
  // With these strides the second row starts at r[1], g[2] and b[3]. A kernel that used the first
  // stride for all planes would miss g[2] and b[3].
  const uint32_t packedStrides[3] = {3}, planeStrides[3] = {1, 2, 3};
  const zqyra_image_resize_param_tag param{};
  find_cvt_cs_func(RGB24, RGB24P)(packed, packedStrides, planes, planeStrides, 1, 2, &param);
  EXPECT_EQ((std::vector<int>{r[1], g[2], b[3]}), (std::vector<int>{4, 5, 6}));
  find_cvt_cs_func(RGB24P, RGB24)(planes, planeStrides, repacked, packedStrides, 1, 2, &param);
  EXPECT_EQ(memcmp(back, pixels, sizeof back), 0);
}

TEST(ColorConversion, OtherPairsHaveNone) {
  for (uint32_t from = 0; from < 30; ++from) {
    for (uint32_t to = 0; to < 30; ++to) {
      const auto row = kConversions.find(from);
      const bool exists = row != kConversions.end() && std::count(row->second.begin(), row->second.end(), to);
      EXPECT_EQ(find_cvt_cs_func(from, to) != nullptr, exists) << from << " to " << to;
    }
  }
  // Exchanging the first and the third sample undoes itself, so one kernel serves both directions.
  EXPECT_EQ(find_cvt_cs_func(RGB24, BGR24), find_cvt_cs_func(BGR24, RGB24));
  EXPECT_EQ(find_cvt_cs_func(RGB24P, BGR24P), find_cvt_cs_func(BGR24P, RGB24P));
}

// A mode that a conversion lacks is told once, not for every pixel.
TEST(ColorConversion, ModesThatAConversionLacks) {
  // What is left in the destination: the converted picture, its old bytes, zeros throughout, or
  // old luma with zeroed chroma.
  enum Outcome { converts, keeps, zeros, zeroChroma };
  const struct {
    uint32_t from, to, mode;
    Outcome outcome;
    const char *family;
  } rows[] = {
      {NV12, RGB24, 3, converts, ""},           {NV12, RGB24, 4, zeros, "yuvsp2rgb"},
      {NV21, RGB24P, 3, keeps, "yuvsp2rgbp"},   {NV12, ARGB, 3, zeros, "yuvsp2rgb32"},
      {I420, RGB24P, 3, converts, ""},          {I420, RGBA, 3, zeros, "yuv2rgb32"},
      {YUYV, BGR24, 9, zeros, "yuv2rgb"},       {I444, BGR24, 3, zeros, "yuv4442rgb"},
      {I444, ABGR, 3, zeros, "yuv4442rgba"},    {RGB24, I420, 3, converts, ""},
      {RGB24, I420, 5, keeps, "rgb2yuv"},       {RGB24, NV12, 5, zeroChroma, "rgb2yuvsp"},
      {ARGB, NV21, 5, zeroChroma, "rgb2yuvsp"}, {BGR24P, GRAY, 5, keeps, "rgb2yuvsp"},
      {RGB24, BGR24, 5, converts, ""},          {NV12, GRAY, 5, converts, ""},
  };
  AlgLogCapture log;
  for (const auto &row : rows) {
    SCOPED_TRACE(testing::Message() << row.from << " to " << row.to << " mode " << row.mode);
    const GuardedPicture src(row.from, 6, 4, 0, 7), dst(row.to, 6, 4, 0, 99);
    std::string expected = dst.bytes();
    // Set 2 is right for mode 3. The rows that convert in mode 5 use no matrix, so the set has no
    // bearing on them.
    if (row.outcome == converts) expected = Expected(src, dst, 2).bytes();
    if (row.outcome == zeros) expected.assign(expected.size(), '\0');
    // The luma takes 6 * 4 = 24 bytes, and the chroma starts right behind it.
    if (row.outcome == zeroChroma) std::fill(expected.begin() + 24, expected.end(), '\0');
    // A kernel returns 0 even if it lacks the mode, so the bytes and the log have to show it.
    EXPECT_EQ(run(find_cvt_cs_func(row.from, row.to), src, dst, row.mode), 0);
    EXPECT_EQ(dst.bytes(), expected);
    const std::string text = log.take();
    EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), row.outcome != converts);
    EXPECT_NE(text.find(row.family), std::string::npos) << text;
  }
}

TEST(ColorConversion, CombinedWithAResize) {
  const std::pair<uint32_t, uint32_t> pairs[] = {{NV21, RGB24}, {NV21, BGR24},  {NV21, RGB24P}, {NV12, RGB24},
                                                 {NV12, BGR24}, {NV12, RGB24P}, {I420, RGB24},  {I420, BGR24}};
  const int sizes[][4] = {{6, 4, 6, 4}, {5, 3, 10, 6}, {30, 18, 11, 7}, {8, 6, 31, 3}, {2, 2, 1, 1}};
  for (const auto &[from, to] : pairs) {
    const cvt_cs_resize_func convert = find_cvt_cs_resize_func(from, to);
    ASSERT_TRUE(convert) << from << " to " << to;
    for (const auto &[srcWidth, srcHeight, dstWidth, dstHeight] : sizes) {
      const GuardedPicture src(from, srcWidth, srcHeight, 2, 7), dst(to, dstWidth, dstHeight, 4, 99);
      const GuardedPicture converted(to, srcWidth, srcHeight), expected(to, dstWidth, dstHeight, 4, 99);
      // The model converts first and interpolates afterwards, with the plain kernel that the first
      // test checks.
      ASSERT_EQ(run(find_cvt_cs_func(from, to), src, converted, 0), 0);
      const float scaleX = static_cast<float>(srcWidth) / dstWidth, scaleY = static_cast<float>(srcHeight) / dstHeight;
      for (int y = 0; y < dstHeight; ++y) {
        for (int x = 0; x < dstWidth; ++x) {
          // Clamping the place does what the clamping of both neighbours does.
          const float atX = std::clamp(std::fma(scaleX, x + 0.5f, -0.5f), 0.f, srcWidth - 1.f);
          // Pixel centres are mapped onto each other. From 3 rows to 6 the scale is 0.5: y = 0
          // lands at -0.25 and is clamped to 0, y = 1 lands at 0.25, and y = 5 lands at 2.25 and
          // is clamped to 2.
          const float atY = std::clamp(std::fma(scaleY, y + 0.5f, -0.5f), 0.f, srcHeight - 1.f);
          // In the last column x1 equals x0 and fx is 0, so no sample behind the picture is read.
          const int x0 = atX, y0 = atY, x1 = std::min(x0 + 1, srcWidth - 1), y1 = std::min(y0 + 1, srcHeight - 1);
          const float fx = atX - x0, fy = atY - y0;
          for (const char channel : std::string("RGB")) {
            const auto at = [&](int column, int row) { return float(*converted.sample(channel, column, row)); };
            const float top = std::fma(at(x0, y0), 1 - fx, at(x1, y0) * fx);
            const float bottom = std::fma(at(x0, y1), 1 - fx, at(x1, y1) * fx);
            *expected.sample(channel, x, y) = static_cast<uint8_t>(std::fma(top, 1 - fy, fy * bottom) + 0.5f);
          }
        }
      }
      ASSERT_EQ(run(convert, src, dst, 0), 0);
      ASSERT_EQ(dst.bytes(), expected.bytes()) << from << " to " << to << ", " << srcWidth << " to " << dstWidth;
    }
  }
  AlgLogCapture log;
  EXPECT_FALSE(find_cvt_cs_resize_func(RGB24, NV12));
  EXPECT_NE(log.take().find("Not support convert color 8 -> 12\n"), std::string::npos);
  const GuardedPicture src(NV12, 4, 4), dst(RGB24, 2, 2);
  EXPECT_EQ(run(find_cvt_cs_resize_func(NV12, RGB24), src, dst, 4), 0);
  EXPECT_EQ(dst.bytes(), std::string(12, '\0'));
}

// The matrices by the bits of their numbers, rows R, G, B of Y, U, V and a summand, and the other way round.
TEST(ColorConversion, Matrices) {
  // Bits leave no tolerance. 0x3F94FDF0 is about 1.164, and 0x3F000000 at the end of a row is the
  // 0.5 that makes cut round; the second matrix has 0 there, so its results are rounded down.
  const uint32_t toRgb[3][3][4] = {
      {{0x3F94FDF0, 0, 0x3FCC49B8, 0x3F000000},
       {0x3F94FDF0, 0xBEC83120, 0xBF5020C0, 0x3F000000},
       {0x3F94FDF0, 0x400126E8, 0, 0x3F000000}},
      {{0x3F800000, 0, 0x3FB374BC, 0}, {0x3F800000, 0xBEB03298, 0xBF36D19E, 0}, {0x3F800000, 0x3FE2D0E5, 0, 0}},
      {{0x3F800000, 0, 0x3FC9930C, 0x3F000000},
       {0x3F800000, 0xBE3FD1DD, 0xBEEFADF3, 0x3F000000},
       {0x3F800000, 0x3FED844D, 0, 0x3F000000}},
  };
  // The summand joins offset and rounding: 0x41840000 is 16.5 and 0x43008000 is 128.5, whereas the
  // second matrix has a plain 0 and 128.
  const uint32_t toYuv[3][3][4] = {
      {{0x3E839580, 0x3F010620, 0x3DC8B400, 0x41840000},
       {0xBE178D00, 0xBE94FDE0, 0x3EE0C481, 0x43008000},
       {0x3EE0C481, 0xBEBC6A60, 0xBD9167FF, 0x43008000}},
      {{0x3E991687, 0x3F1645A2, 0x3DE978D5, 0},
       {0xBE2CC921, 0xBEA99B6F, 0x3F000000, 0x43000000},
       {0x3F000000, 0xBED65E46, 0xBDA686E8, 0x43000000}},
      {{0x3E59B3D0, 0x3F371759, 0x3D93DD98, 0x3F000000},
       {0xBDEAA4BA, 0xBEC556D2, 0x3F000000, 0x43008000},
       {0x3F000000, 0xBEE88659, 0xBD3BCA2B, 0x43008000}},
  };
  static_assert(sizeof toRgb == sizeof yra::yuv2rgb_coef && sizeof toYuv == sizeof yra::rgb2yuv_coef);
  EXPECT_EQ(memcmp(toRgb, yra::yuv2rgb_coef, sizeof toRgb), 0);
  EXPECT_EQ(memcmp(toYuv, yra::rgb2yuv_coef, sizeof toYuv), 0);
}

TEST(ColorConversion, KnownColors) {
  using yra::Samples;
  EXPECT_EQ(yra::yuv2rgb_pixel(yra::kBt601, 16, 128, 128), (Samples{0, 0, 0}));
  EXPECT_EQ(yra::yuv2rgb_pixel(yra::kBt601, 235, 128, 128), (Samples{255, 255, 255}));
  EXPECT_EQ(yra::yuv2rgb_pixel(yra::kFullRange, 128, 128, 128), (Samples{128, 128, 128}));
  EXPECT_EQ(yra::rgb2yuv_pixel(yra::kBt601, 0, 0, 0), (Samples{16, 128, 128}));
  EXPECT_EQ(yra::rgb2yuv_pixel(yra::kBt601, 255, 255, 255), (Samples{235, 128, 128}));
  EXPECT_EQ(yra::rgb2yuv_pixel(yra::kBt601, 255, 0, 0), (Samples{82, 90, 240}));
  EXPECT_EQ(yra::rgb2yuv_pixel(yra::kBt709, 255, 0, 0), (Samples{54, 99, 255}));  // V would be 256

  AlgLogCapture log;
  // The lowest byte is Y = 16, the two above it are chroma of 128.
  EXPECT_EQ(cvtColorValue(0, NV12), 0x808010u);
  EXPECT_EQ(cvtColorValue(0x123456, BGR24), 0x123456u);
  EXPECT_EQ(cvtColorValue(0x123456, ARGB), 0xFFFFFFFFu);
}

}  // namespace
