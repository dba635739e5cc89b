// Sums and statistics of grey levels, and the enhancements that follow from them.
#include "tests/algutils/algutils/filter/filter_fixture.h"

namespace {

// The parameter block comes by value, so a test can write it as a braced list while the call
// receives the address of a private copy.
struct Levels : FilterFixture {
  int equalize(Picture &src, Picture &dst, zqyra_alg_utils_CLAHE_param_tag param) {
    return ZQYRA_ALG_Utils_CLAHE(handle, src.list(), 1, dst.list(), &param);
  }
};

TEST_F(Levels, IntegralsHaveTwoLayoutsAndThreeTypes) {
  constexpr int kRows = 3, kCols = 43;
  const Values values = noise(kRows * kCols);
  Picture src(kRows, kCols, k8U, values);
  for (const int margin : {0, 1}) {
    // Row y and column x hold the sum over source rows up to y - margin and columns up to x -
    // margin, inclusive. With margin 1 no pixel qualifies for row 0 or column 0, so both are zero.
    const auto expected = [&](int power) {
      return table(kRows + margin, kCols + margin, [&](int y, int x) {
        double sum = 0;
        for (int i = 0; i < kRows * kCols; ++i) {
          if (i / kCols <= y - margin && i % kCols <= x - margin) sum += std::pow(values[i], power);
        }
        return sum;
      });
    };
    for (const uint32_t type : {k32S, k32F, k64F}) {
      // The squares take the mirrored type: 32S is paired with 64F, and 32F with itself. The
      // largest possible sum is 129 x 255 x 255 = 8388225, below 2^24, so 32F holds it exactly
      // too.
      Picture sums(kRows + margin, kCols + margin, type), squares(kRows + margin, kCols + margin, k32S + k64F - type);
      ASSERT_EQ(ZQYRA_ALG_Utils_Integral(handle, src.list(), 1, sums.list(), squares.list(), nullptr), 0);
      EXPECT_EQ(sums.values(), expected(1));
      EXPECT_EQ(squares.values(), expected(2));
    }
  }
}

TEST_F(Levels, IntegralsOf32BitsWrapAround) {
  // The squares add up to 65536 x 65025 = 4261478400, which 32S keeps as that minus 2^32, or
  // -33488896. The 257 x 256 matrix fits neither layout: it has the extra row but not the extra
  // column.
  Picture white(256, 256, k8U, {255}), squares(256, 256, k32S), odd(257, 256, k32S);
  // The tilted output is reported in the log, yet the call returns 0 and still fills the squares.
  ASSERT_EQ(ZQYRA_ALG_Utils_Integral(handle, white.list(), 1, nullptr, squares.list(), odd.list()), 0);
  EXPECT_TRUE(logged("tilted temporarily not implemented."));
  EXPECT_EQ(squares.values().back(), 65536.0 * 255 * 255 - 0x1p32);
  EXPECT_EQ(refusal(ZQYRA_ALG_Utils_Integral(handle, white.list(), 1, odd.list(), nullptr, nullptr)),
            "(sum_width == width && sum_height == height) || (sum_width == (width + 1) && sum_height == (height + 1))");
  EXPECT_EQ(unit.Integral(white.list(), 1, odd.list(), nullptr), -1);
}

TEST_F(Levels, HistogramsSampleAndMask) {
  constexpr int kRows = 7, kCols = 29;
  const Values values = noise(kRows * kCols), chosen = noise(kRows * kCols, 0, 2);
  Picture src(kRows, kCols, k8U, values), mask(kRows, kCols, k8U, chosen, 6), bins(1, 256, k32S);
  for (const uint32_t step : {1, 3, 6}) {
    for (const uint32_t masks : {0, 1}) {
      Values expected(256, 0);
      for (int i = 0; i < kRows * kCols; ++i) {
        // A pixel counts if its column is a multiple of step and its row a multiple of 7 - step:
        // step 1 samples rows 0 and 6, step 6 columns 0, 6, 12, 18 and 24. Any nonzero mask value
        // lets it through, so 2 counts like 1.
        expected[values[i]] += i % kCols % step == 0 && i / kCols % (7 - step) == 0 && (!masks || chosen[i] != 0);
      }
      zqyra_alg_utils_calchist_info_tag info{step, 7 - step, {}};
      ASSERT_EQ(
          ZQYRA_ALG_Utils_CalcHist(handle, src.list(), 1, masks ? mask.list() : nullptr, masks, bins.list(), &info), 0);
      EXPECT_EQ(bins.values(), expected);
    }
  }
  // A column step as large as the width is already refused; the largest one accepted is a column
  // less.
  zqyra_alg_utils_calchist_info_tag info{kCols, 1, {}};
  EXPECT_EQ(refusal(ZQYRA_ALG_Utils_CalcHist(handle, src.list(), 1, nullptr, 0, bins.list(), &info)),
            "ctrl->uiWSampStepM < (yra_uint32_t)KEPO_Matrix_Cols(src[i])");
}

// Four equal tiles have one table. Of the 16 pixels in the range, the bins 10-19, 20-29, 30-39 and 40-49 hold 13, 0, 2
// and 1; a level is 10 + 40 / 16 x (the bins before + half its own).
TEST_F(Levels, EqualisationClipsAndSpreadsTheHistogram) {
  // The last two pixels, 9 and 50, lie just outside the range 10 to 49. They stay out of the
  // histogram and come through unchanged.
  const Values tile = {10, 19, 10, 10, 10, 10, 10, 10, 10, 10, 10, 10, 10, 30, 39, 49, 9, 50};
  const auto tiled = [](const Values &one) {
    return table(6, 12, [&](int y, int x) { return one[y % 3 * 6 + x % 6]; });
  };
  // The clip height is the limit times 16 pixels / 4 bins: 2 gives 8, and 1.1 gives 4.4, cut to 4.
  // Unclipped, the first bin becomes 10 + 2.5 x 6.5 = 26.25, stored as 26.
  const struct {
    float limit;
    double first, third, fourth;
  } cases[] = {{4, 26, 45, 48},     // nothing is clipped
               {2, 20, 40, 47},     // at 8: each other bin takes 1, then the first two one more: 8, 2, 4, 2
               {1.1, 15, 35, 45}};  // at 4: all are filled
  for (const auto &c : cases) {
    Values expected(13, c.first);
    expected.insert(expected.end(), {c.third, c.third, c.fourth, 9, 50});
    Picture picture(6, 12, k8U, tiled(tile));
    ASSERT_EQ(equalize(picture, picture, {10, 49, 2, 2, 4, c.limit, {}}), 0);
    EXPECT_EQ(picture.values(), tiled(expected)) << c.limit;
  }
}

// With two bins, a tile of which a share is dark maps the dark level to 128 x that share.
TEST_F(Levels, EqualisationBlendsTheTilesAroundAPixel) {
  for (const Ints &tile : {Ints{4, 260}, {3, 5}, {8, 1}}) {
    const int height = tile[0], width = tile[1], rows = 2 * height, cols = 3 * width;
    Values values = noise(rows * cols, 0, 2), dark(6, 0);
    for (int i = 0; i < rows * cols; ++i) {
      const int t = i / cols / height * 3 + i % cols / width;
      // Tiles with an odd index are dark for two of the three noise values, the others for one, so
      // tiles side by side or one above the other get different tables. With limit 2 and two bins
      // the clip height equals the tile's pixel count, so nothing is clipped.
      values[i] = values[i] < 1 + t % 2 ? 0 : 255;
      dark[t] += values[i] == 0;
    }
    Picture src(rows, cols, k8U, values), dst(rows, cols);
    ASSERT_EQ(equalize(src, dst, {0, 255, 3, 2, 2, 2, {}}), 0);
    const Values result = dst.values();
    for (int i = 0; i < rows * cols; ++i) {
      if (values[i] != 0) continue;
      // The shift by a whole tile keeps the division and remainder below free of negative numbers.
      // With height 4, row 3 gives y = 5: tile rows 0 and 1 with weights 3 and 1. Row 0 gives y =
      // 2, and the clamp turns both neighbours into tile row 0.
      const int y = i / cols - height / 2 + height, x = i % cols - width / 2 + width;  // from a centre outside
      // Starting at half the divisor makes the final integer division round to nearest.
      int sum = width * height / 2;
      for (int k = 0; k < 4; ++k) {
        const int t = std::clamp(y / height - 1 + k / 2, 0, 1) * 3 + std::clamp(x / width - 1 + k % 2, 0, 2);
        // The level is cut to an integer before blending, and the quotient is formed first in
        // single precision; another order could move a level by one.
        const int level = 128.0f / (width * height) * static_cast<float>(dark[t]);
        sum += level * (k / 2 ? y % height : height - y % height) * (k % 2 ? x % width : width - x % width);
      }
      ASSERT_EQ(result[i], sum / (width * height)) << "pixel " << i << " with tiles " << width << " wide";
    }
  }
  // Five columns cannot be split into two equal tiles, and the call refuses instead of padding.
  Picture odd(4, 5);
  EXPECT_EQ(refusal(equalize(odd, odd, {0, 255, 2, 2, 2, 2, {}})), "width % ctrl->number_x == 0");
}

// A 6 x 4 picture with two rows of interleaved chroma. A chroma stride equal to the luma stride is
// passed as 0, so both ways of giving it are used. The picture points into this object's own
// vectors, so a copy would still refer to the original's buffers.
struct Nv21 {
  Nv21(uint32_t stride, uint32_t chromaStride, uint8_t fill) : luma(4 * stride, fill), chroma(2 * chromaStride, fill) {
    picture.image_info = {6, 4, stride, 0, 0, chromaStride == stride ? 0 : chromaStride, 0, 0, 0, 0};
    picture.buffer_addr1[0] = luma.data();
    picture.buffer_addr1[1] = chroma.data();
  }
  std::vector<uint8_t> luma, chroma;
  zqvis_pic_v2_tag picture{};
};

TEST_F(Levels, LowLightBrightensTheAlignedRectangleAndCopiesTheRest) {
  // The destination has wider strides and starts at 1, so the bytes between the rows must still be
  // 1 afterwards.
  Nv21 src(6, 6, 128), dst(7, 8, 1);
  src.luma[2 * 6 + 2] = 0;
  src.luma[3 * 6 + 3] = 255;
  src.chroma[6 + 4] = 200;  // red
  // The left edge 3 is aligned down to 2 and the width of 3 to 2, so columns 2 and 3 of rows 2 and
  // 3 are brightened. The red at column 4 is copied unchanged.
  zqyra_rect_tag rect{{3, 2}, {5, 3}};
  ASSERT_EQ(ZQYRA_ALG_Utils_LElowlight(handle, &src.picture, &dst.picture, 1, &rect), 0);
  using Bytes = std::vector<uint8_t>;
  EXPECT_EQ(dst.luma, (Bytes{128, 128, 128, 128, 128, 128, 1, 128, 128, 128, 128, 128, 128, 1,
                             128, 128, 16,  216, 128, 128, 1, 128, 128, 216, 255, 128, 128, 1}));
  EXPECT_EQ(dst.chroma, (Bytes{128, 128, 128, 128, 128, 128, 1, 1, 128, 128, 128, 128, 200, 128, 1, 1}));

  // RGB 229, 76, 128 becomes 240, 104, 158.
  rect = {{4, 2}, {5, 3}};
  ASSERT_EQ(ZQYRA_ALG_Utils_LElowlight(handle, &src.picture, &src.picture, 1, &rect), 0);
  EXPECT_EQ((Bytes{src.luma[2 * 6 + 4], src.chroma[6 + 4], src.chroma[6 + 5]}), (Bytes{137, 194, 139}));

  rect.lr.x = 6;
  EXPECT_EQ(ZQYRA_ALG_Utils_LElowlight(handle, &src.picture, &dst.picture, 1, &rect), -2);
  // The rectangle is made valid again so that the null chroma plane is the one fault left.
  rect.lr.x = 5;
  dst.picture.buffer_addr1[1] = nullptr;
  EXPECT_EQ(ZQYRA_ALG_Utils_LElowlight(handle, &src.picture, &dst.picture, 1, &rect), -2);
}

}  // namespace
