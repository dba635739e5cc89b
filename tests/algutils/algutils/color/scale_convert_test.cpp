/*
 * Checks colour conversion in three steps: each row converter of ScaleConvertPairTable, then the
 * six range kernels, then ScaleConvert on whole images. For the converters, every pixel is worked
 * out again in plain arithmetic from the layouts written down here, and the planes must agree byte
 * for byte. In that path sample() finds the byte of a channel, fromYuv or fromRgb computes the new
 * value, and convertPixel writes it. The mode passed along is the index into an entry's three
 * functions: between YUV layouts, 0 keeps the range, 1 narrows it and 2 widens it.
 */
#include "algutils/src/algutils/common/scale_convert/ScaleConvert.h"

#include <map>
#include <set>

#include "tests/algutils/algutils/color/test_image.h"
#include "tests/algutils/algutils/scaler/guarded_planes.h"
#include "tests/algutils/algutils/tensor_fixture.h"

namespace {

// A band of a colour space, described apart from the library's tables.
struct Layout {
  std::vector<std::string> planes;  // the channels of a position in each plane; w: half of an ARGB1555 word
  int cols = 1, rows = 1;           // pixels that share chroma
};

// Plane 0 has a place for each pixel; cols and rows thin out only the planes after it. With 2, 2
// an 8 x 2 band of y, u, v has 8 bytes in 2 rows, then twice 4 bytes in 1 row.
const std::map<int, Layout> kLayouts{
    {0, {{"y", "u", "v"}, 2, 2}},
    {1, {{"y"}}},
    {2, {{"y", "uv"}, 2, 2}},
    {3, {{"y", "vu"}, 2, 2}},
    {4, {{"rgb"}}},
    {6, {{"bgr"}}},
    {101, {{"argb"}}},
    {102, {{"rgba"}}},
    {103, {{"abgr"}}},
    {104, {{"bgra"}}},
    {107, {{"ww"}}},
    {111, {{"yc"}, 2}},
    {112, {{"y", "u", "v"}}},
    {113, {{"y", "u", "v"}, 2}},
    {114, {{"y", "u", "v"}, 1, 2}},
    {115, {{"y", "u", "v"}, 4}},
    {116, {{"g", "b", "r"}}},
    {117, {{"g", "b", "r", "x"}}},
    {118, {{"y", "u", "v"}, 4, 4}},
    {119, {{"y", "u", "v"}, 4, 2}},
};

struct Band : GuardedPlanes {
  Band(const Layout &layout_, int width, int height, uint32_t seed)
      : GuardedPlanes(shapesOf(layout_, width, height), seed), layout(layout_) {}

  static std::vector<Shape> shapesOf(const Layout &layout, int width, int height) {
    std::vector<Shape> shapes;
    for (int p = 0; p < int(layout.planes.size()); ++p) {
      const int bytes = width / (p ? layout.cols : 1) * layout.planes[p].size();
      shapes.push_back({bytes, height / (p ? layout.rows : 1), bytes + 3 + p});
    }
    return shapes;
  }

  // Null where there is none.
  uint8_t *sample(char channel, int x, int y) const {
    // In yc two pixels fill four bytes, y u y v. Pixel 5 is in pair 2, with u at byte 9 and v at
    // byte 11; its y is found below, at byte 10.
    if (layout.planes[0] == "yc" && (channel == 'u' || channel == 'v'))
      return &at(0, x / 2 * 4 + (channel == 'u' ? 1 : 3), y);
    for (size_t p = 0; p < layout.planes.size(); ++p) {
      // The letter's place in the string is its byte offset. With 2 x 2 sharing, v in uv at pixel
      // (5, 3) is byte 5 / 2 * 2 + 1 = 5 of row 1.
      const size_t place = layout.planes[p].find(channel);
      if (place == std::string::npos) continue;
      return &at(p, x / (p ? layout.cols : 1) * layout.planes[p].size() + place, y / (p ? layout.rows : 1));
    }
    return nullptr;
  }
  // The sum over the distinct samples of a block.
  std::pair<int, int> sumAndCount(char channel, int x, int y, const Layout &block) const {
    // Pixels that share chroma give the same address, which the set counts once. A 2 x 2 block has
    // four samples where the source has full chroma and one where it shares 2 x 2. The channel
    // must exist, as a null address would be read below.
    std::set<const uint8_t *> samples;
    for (int i = 0; i < block.cols * block.rows; ++i) {
      samples.insert(
          sample(channel, x / block.cols * block.cols + i % block.cols, y / block.rows * block.rows + i / block.cols));
    }
    int sum = 0;
    for (const uint8_t *each : samples) sum += *each;
    return {sum, samples.size()};
  }

  const Layout &layout;
};

int fromYuv(const Band &src, const Layout &to, char channel, int x, int y, int mode) {
  const int luma = *src.sample('y', x, y);
  if (channel == 'y') return std::array{luma, (14071 * luma + 270336) >> 14, (19077 * luma - 297040) >> 14}[mode];
  if (!src.sample('u', x, y)) return 128;
  if (channel == 'u' || channel == 'v') {
    const auto [s, n] = src.sumAndCount(channel, x, y, to);
    // Dividing once, after the block is summed, keeps samples from being rounded one by one. Mode
    // 0 rounds to nearest: four samples with the sum 402 give 101. The others drop the fraction:
    // mode 1 turns a lone 255 into 240.
    return std::array{(s + n / 2) / n, (1799 * s + 33792 * n) / (2048 * n), (4663 * s - 72560 * n) / (4096 * n)}[mode];
  }
  const int u = *src.sample('u', x, y) - 128, v = *src.sample('v', x, y) - 128;
  // Colours use the pixel's own chroma, in units of 1/64. Luma 82 with u 90 and v 240 gives red
  // 16308 >> 6 = 254, while blue falls to -1 and needs the clamp of convertPixel.
  return ((luma - 16) * 74 + (channel == 'b' ? 129 * u : channel == 'r' ? 102 * v : -25 * u - 52 * v)) >> 6;
}

int fromRgb(const Band &src, const Layout &to, char channel, int x, int y, int mode) {
  // Rows are y, u and v: weights of red, green and blue in 1/256, then the offset. The first set
  // serves modes 0 and 1, the second mode 2.
  constexpr int kWeights[2][3][4] = {{{66, 129, 25, 16}, {-38, -74, 112, 128}, {112, -94, -18, 128}},
                                     {{77, 150, 29, 0}, {-43, -85, 128, 128}, {128, -107, -21, 128}}};
  const size_t row = std::string("yuv").find(channel);
  if (row == std::string::npos) return channel == 'a' ? 255 : *src.sample(channel, x, y);
  const Layout block = row ? to : Layout{};
  const int n = block.cols * block.rows, *const weights = kWeights[mode / 2][row];
  // The rounding half and the offset count n times because the sum is divided by 256 * n. Pure red
  // gives luma (128 + 4096 + 16830) / 256 = 82 in mode 0. In mode 2 its v reaches 256, so the
  // caller has to clamp.
  int sum = 128 * n + weights[3] * 256 * n;
  for (int c = 0; c < 3; ++c) sum += weights[c] * src.sumAndCount("rgb"[c], x, y, block).first;
  return sum / (256 * n);
}

void convertPixel(const Band &src, const Band &dst, int x, int y, int mode) {
  // A word takes the top bits of four channels, so the source must have all of them, alpha too.
  if (uint8_t *const word = dst.sample('w', x, y)) {
    const auto top = [&](char channel, int bits) { return *src.sample(channel, x, y) >> (8 - bits); };
    yra::store<uint16_t>(word, top('a', 1) << 15 | top('r', 5) << 10 | top('g', 5) << 5 | top('b', 5));
  }
  // x is not in this list, so expected keeps its first bytes in that plane, and a converter that
  // changes them fails the test.
  for (const char channel : std::string("yuvargb")) {
    uint8_t *const out = dst.sample(channel, x, y);
    if (!out) continue;
    if (const uint8_t *const word = src.sample('w', x, y)) {
      // The place in bgra gives the shift: 0, 5, 10 or 15. Alpha has one bit left, for 0 or 255;
      // five bits are widened by repeating the top ones, so 16 becomes 132 and 31 becomes 255.
      const int field = yra::load<uint16_t>(word) >> 5 * std::string("bgra").find(channel) & 31;
      *out = channel == 'a' ? 255 * field : field << 3 | field >> 2;
    } else {
      *out = std::clamp((src.sample('y', x, y) ? fromYuv : fromRgb)(src, dst.layout, channel, x, y, mode), 0, 255);
    }
  }
}

TEST(ScaleConvertTables, EveryConverterFollowsItsFormula) {
  std::set<std::pair<int, int>> pairs;
  int cells = 0;
  for (const auto &[src_cs, dst_cs, func] : ScaleConvertPairTable) {
    pairs.insert({src_cs, dst_cs});
    const Layout &from = kLayouts.at(src_cs), &to = kLayouts.at(dst_cs);
    // cols and rows are 1, 2 or 4, so the larger of two holds whole blocks of both layouts. 1064
    // is a multiple of 4, which keeps the wide band whole too.
    const int grid = std::max(from.cols, to.cols), rows = std::max(from.rows, to.rows);
    for (int mode = 0; mode < 3; ++mode) {
      if (!func[mode]) continue;
      ++cells;
      for (const int width : {grid, 1064 + grid}) {
        const Band src(from, width, rows, 1), dst(to, width, rows, 2), expected(to, width, rows, 2);
        func[mode](src.data, src.stride, dst.data, dst.stride, 0);
        // A width of 0 must write nothing. This also proves that dst and expected, made from one
        // seed, start out equal.
        ASSERT_TRUE(dst.equals(expected));
        func[mode](src.data, src.stride, dst.data, dst.stride, width);
        for (int i = 0; i < width * rows; ++i) convertPixel(src, expected, i % width, i / width, mode);
        EXPECT_TRUE(dst.equals(expected)) << src_cs << " to " << dst_cs << ", mode " << mode;
      }
    }
  }
  // An entry listed twice would leave the pairs at 84 but raise the cells above 172.
  EXPECT_EQ(pairs.size(), 84u);
  EXPECT_EQ(cells, 3 * 27 + 1 + 68 + 22);
}

TEST(ScaleConvertTables, RangeRowsInPlace) {
  const Bytes samples{0, 1, 15, 16, 17, 128, 235, 236, 240, 255};
  // Kernels 0 to 2 are for luma and 3 to 5 for chroma, each in the order of the modes. Narrowing
  // takes 235 to 218 as luma but to 222 as chroma.
  const Bytes expected[] = {
      samples, {16, 17, 29, 30, 31, 126, 218, 219, 222, 235}, {0, 0, 0, 0, 1, 130, 255, 255, 255, 255},
      samples, {16, 17, 29, 30, 31, 128, 222, 223, 227, 240}, {0, 0, 0, 0, 1, 128, 249, 250, 255, 255}};
  for (int i = 0; i < 6; ++i) {
    Bytes row;
    for (int k = 0; k < 7; ++k) row.insert(row.end(), samples.begin(), samples.end());
    // A negative length must leave the row alone. If it did not, kernel 1 would take 0 to 16 here
    // and on to 30 in the next call.
    ScaleConvertRangeKernels[i](row.data(), row.data(), -1);
    ScaleConvertRangeKernels[i](row.data(), row.data(), row.size());
    for (size_t k = 0; k < row.size(); ++k) ASSERT_EQ(row[k], expected[i][k % samples.size()]) << i << ", " << k;
  }
}

using ScaleConvertImages = TensorFixture;

TEST_F(ScaleConvertImages, RegionToRegionByEveryWay) {
  const struct {
    int from, srcWidth;
    std::vector<Bytes> src;
    const char *range;
    Bytes luma, chroma;
  } cases[] = {
      {KEPO_YRA_COLORSPACE_YUV420SP, 4, {{128}, {0, 255}}, nullptr, {128}, {0, 255}},
      {KEPO_YRA_COLORSPACE_YUV420SP, 6, {{128}, {0, 255}}, "default", {128}, {0, 255}},
      {KEPO_YRA_COLORSPACE_YUV420SP, 4, {{128}, {0, 255}}, "from_jpeg", {126}, {16, 240}},
      {KEPO_YRA_COLORSPACE_YUV420SP, 6, {{128}, {16, 200}}, "to_jpeg", {130}, {0, 209}},
      {KEPO_YRA_COLORSPACE_YUV411, 4, {{1}, {2}, {3}}, nullptr, {1}, {2, 3}},
      {KEPO_YRA_COLORSPACE_BGR, 4, {{0, 0, 255}}, nullptr, {82}, {90, 240}},
      {KEPO_YRA_COLORSPACE_RGBA, 9, {{255, 0, 0, 0}}, "to_jpeg", {77}, {85, 255}},
  };
  for (const auto &each : cases) {
    SCOPED_TRACE(&each - cases);
    TestImage src(each.from, 16, 8, {96}), dst(KEPO_YRA_COLORSPACE_YUV420SP, 8, 8, {16, 32});
    src.fill(each.src).select(4, 2, each.srcWidth, 4);
    dst.select(2, 4, 4, 4);
    expectNoAllocationOnceWarm([&] { return ScaleConvert(src, dst, "bilinear", each.range); });
    for (int i = 0; i < 64; ++i) {
      const int x = i % 8, y = i / 8;
      // The destination starts as all 7, and only columns 2 to 5 of rows 4 to 7 may change. These
      // limits are even, so a chroma position lies wholly inside or outside.
      const bool isInside = x >= 2 && x < 6 && y >= 4;
      ASSERT_EQ(dst.pixel(0, x, y), isInside ? each.luma : Bytes{7});
      ASSERT_EQ(dst.pixel(1, x / 2, y / 2), isInside ? each.chroma : Bytes(2, 7));
    }
  }
  TestImage ramp(KEPO_YRA_COLORSPACE_Y, 6, 2), packed(KEPO_YRA_COLORSPACE_YUYV, 2, 2);
  // The 9s lie left of the region and must not leak in. Halving the width averages 0 with 64 and
  // 128 with 192; gray has no chroma, hence the 128s.
  ramp.fill({{9, 9, 0, 64, 128, 192}}).select(2, 0, 4, 2);
  ASSERT_EQ(ScaleConvert(ramp, packed, nullptr, nullptr), 0);
  EXPECT_TRUE(packed.repeats(0, {32, 128, 160, 128}));
}

TEST_F(ScaleConvertImages, RefusalsLeaveTheDestinationUntouched) {
  constexpr int kRgb = KEPO_YRA_COLORSPACE_RGB, k420 = KEPO_YRA_COLORSPACE_YUV420;
  const struct {
    int from, srcSide, to, dstSide;
    const char *scale, *range;
  } cases[] = {
      {kRgb, 8, kRgb, 4, "nearest", nullptr},
      {kRgb, 8, kRgb, 4, "linear", nullptr},
      {kRgb, 2, kRgb, 2, "bicubic", nullptr},
      {kRgb, 8, kRgb, 8, nullptr, "jpeg"},
      {kRgb, 8, kRgb, 8, nullptr, "to_jpeg"},
      {kRgb, 8, k420, 8, nullptr, "from_jpeg"},
      {k420, 8, kRgb, 8, nullptr, nullptr},
      {k420, 8, k420, 2, nullptr, nullptr},  // a plane of one sample cannot be resized
      {KEPO_YRA_COLORSPACE_YUYV, 8, k420, 4, nullptr, nullptr},
      {KEPO_YRA_COLORSPACE_YUV411, 16, k420, 10, nullptr, nullptr},
  };
  for (const auto &[from, srcSide, to, dstSide, scale, range] : cases) {
    TestImage src(from, srcSide, srcSide), dst(to, dstSide, dstSide);
    src.fill({{1}, {1}, {1}});
    EXPECT_EQ(ScaleConvert(src, dst, scale, range), -1) << from << " to " << to << " of " << dstSide;
    EXPECT_TRUE(dst.repeats(0, {7}));
  }
  EXPECT_TRUE(logged("check alignment!"));

  TestImage planar(k420, 8, 8), stacked(k420, 8, 8, {}, 1), gray(KEPO_YRA_COLORSPACE_Y, 8, 8);
  TestImage wide(KEPO_YRA_COLORSPACE_Y, 8, 8, {}, 0, KEPO_MATRIX_16U);
  EXPECT_EQ(ScaleConvert(stacked, planar, nullptr, nullptr), -1);
  EXPECT_EQ(ScaleConvert(wide, gray, nullptr, nullptr), -1);
  EXPECT_EQ(ScaleConvert(nullptr, planar, nullptr, nullptr), -1);
  // Planes of two samples, in an image that claims 8 x 8. Creating it succeeds, so ScaleConvert
  // has to notice the mismatch itself.
  kepo_matrix_t planes[3];
  for (kepo_matrix_t &plane : planes) plane = rowOf({1, 2}, 1).release();
  yra::OwnedImage hollow;
  ASSERT_EQ(KEPO_Image_Create(hollow.slot(), 8, 8, KEPO_YRA_COLORSPACE_GBRP, KEPO_MATRIX_8U, planes, 3, 1), 0);
  EXPECT_EQ(ScaleConvert(hollow, planar, nullptr, nullptr), -1);

  // An unknown scale word does no harm where nothing is scaled.
  EXPECT_EQ(printedBy([&] { EXPECT_EQ(ScaleConvert(gray, planar, "linear", nullptr), 0); }),
            "default\tbilinear\tnearest\tbicubic\tarea\t\n");
}

}  // namespace
