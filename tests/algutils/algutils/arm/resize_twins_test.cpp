// The resizes of tensors, matrices and images.
#include "tests/algutils/algutils/arm/twins.h"
#include "tests/algutils/algutils/color/test_image.h"

namespace {

zqyra_alg_utils_interpolate_param_tag interpolation(int rows, int cols, int method, int corners = 0, int mode = 0) {
  // The braces set the fields to zero that are not assigned below.
  zqyra_alg_utils_interpolate_param_tag param{};
  param.out_h = rows;
  param.out_w = cols;
  param.interp_method = method;
  param.align_corners = corners;
  param.align_mode = mode;
  return param;
}

TEST_F(Twins, InterpolationDiffersInRoundingOnly) {
  widths = {1, 2, 3, 4, 5, 9, 16, 35};
  // The variant holds three settings: variant / 4 is the method, the lowest bit the corners and
  // the middle one the mode. So 6 is method 1, corners 0, mode 1. Method 0 may differ by 1e-4,
  // while method 1 has to give equal numbers.
  for (int variant = 0; variant < 8; ++variant) {
    for (const Ints &source : {Ints{1, 1}, {4, 2}, {5, 16}, {7, 50}, {2, 190}}) {
      SCOPED_TRACE(testing::Message() << variant << ", " << source[1] << " columns");
      expectTwins(
          [&](auto &on, Operands &make) {
            const auto param = interpolation(5, make.width, variant / 4, variant % 2, variant / 2 % 2);
            return on.InterPolate(make.input({2, 2, source[0], source[1]}, KEPO_MATRIX_32F), 1,
                                  make.output({2, 2, 5, make.width}, KEPO_MATRIX_32F), &param);
          },
          variant < 4 ? 1e-4 : 0);
    }
  }
}

TEST_F(Twins, InterpolationHandsOverPairsWithGaps) {
  // Both hold the same values, but with the order 0, 2, 3, 1 the elements of one plane are not
  // next to each other in memory.
  Tensor dense({1, 2, 1, 2}, {0, 4, 8, 16}), channelsLast({1, 2, 1, 2}, KEPO_MATRIX_32F, {0, 2, 3, 1});
  Tensor first({1, 2, 1, 4}), second({1, 2, 1, 4}), small({1, 2, 1, 3});
  channelsLast.assign({0, 4, 8, 16});
  kepo_matrix_t sources[] = {channelsLast, dense}, results[] = {first, second};
  auto param = interpolation(1, 4, 0);
  expectNoAllocationOnceWarm([&] { return arm.InterPolate(sources, 2, results, &param); });
  // The four centres fall on -0.25, 0.25, 0.75 and 1.25, held within 0 and 1. Between 0 and 4 this
  // makes 0, 1, 3, 4, and between 8 and 16 it makes 8, 10, 14, 16.
  EXPECT_EQ(first.stored(), (Values{0, 1, 3, 4, 8, 10, 14, 16}));
  EXPECT_EQ(second.stored(), first.stored());
  // The result has 3 columns where param says 4, which is a different refusal from that of an
  // unknown method below.
  EXPECT_EQ(arm.InterPolate(dense.list(), 1, small.list(), &param), -2);
  param.interp_method = 2;
  EXPECT_EQ(arm.InterPolate(dense.list(), 1, first.list(), &param), -1);
}

// By the rule, in real numbers: coordinates are rounded to 1/4096 or to whole pixels, and the weighted sum once.
int sampleByRule(kepo_matrix_t source, kepo_matrix_t result, int method, const Values &xs, const Values &ys) {
  const auto src = yra::readView<uint8_t>(source);
  const auto dst = yra::writeView<uint8_t>(result);
  const auto place = [grid = method ? 1 : 4096](double position, int size) {
    // NaN is replaced before the clamp, which would let it through because comparisons with it are
    // false. The clamp comes before the rounding, so a position cannot leave the picture.
    return std::round(std::clamp(std::isnan(position) ? 0 : position, 0.0, size - 1.0) * grid) / grid;
  };
  for (int i = 0; i < dst.rows() * dst.cols() * dst.channels(); ++i) {
    // i counts channels first, then columns, then rows. With 3 channels and 5 columns, 17 is
    // channel 2 of column 0 in row 1.
    const int c = i % dst.channels(), col = i / dst.channels() % dst.cols(), row = i / dst.channels() / dst.cols();
    const double x = place(xs[col], src.cols()), y = place(ys[row], src.rows());
    double sum = 0;
    // Positions are not negative, so the conversion to int rounds down. For a whole position floor
    // and ceil are the same pixel, which then has weight 1, and nothing is read past the last row.
    // At 1.25 rows 1 and 2 count with 0.75 and 0.25.
    for (int v = y; v <= std::ceil(y); ++v) {
      for (int u = x; u <= std::ceil(x); ++u) sum += (1 - std::abs(u - x)) * (1 - std::abs(v - y)) * src.at(v, u)[c];
    }
    dst.at(row, col)[c] = std::round(sum);
  }
  return 0;
}

Values centres(int srcSize, int dstSize) {
  Values positions;
  // The middle of a result pixel is carried over to the source: from 4 to 2 pixels the positions
  // are 0.5 and 2.5. The arithmetic is in floats, and fma rounds product and sum together once.
  for (int i = 0; i < dstSize; ++i) positions.push_back(std::fma(float(srcSize) / dstSize, i + 0.5f, -0.5f));
  return positions;
}

TEST_F(Twins, MatrixResizeHasWeightsOf12Bits) {
  widths = {1, 2, 3, 5, 6, 8, 13, 16, 17, 33, 66};
  for (int variant = 0; variant < 6; ++variant) {
    for (const double ratio : {0.01, 0.4, 1.0, 1.7, 2.0, 3.0, 4.6, 7.3, 12.5}) {
      SCOPED_TRACE(testing::Message() << variant << ", ratio " << ratio);
      // The inner lambda is used after run has returned, so it has to hold its copy of byRule.
      const auto run = [=](bool byRule) {
        return [=](Operands &make) {
          // The variants pair one to three channels with both methods: 5 means three channels and
          // method 1.
          const uint32_t type = KEPO_MATRIX_MAKETYPE(KEPO_MATRIX_8U, 1 + variant / 2);
          // Rounding up leaves at least one row and column, even for the ratio 0.01.
          const int rows = std::ceil(3 * ratio), cols = std::ceil(make.width * ratio), method = variant % 2;
          const Operand src = make.input({rows, cols}, type), dst = make.output({3, make.width}, type);
          return byRule ? sampleByRule(src, dst, method, centres(cols, make.width), centres(rows, 3))
                        : arm.MatrixResize(src, 1, dst, method);
        };
      };
      expectSame(run(false), run(true));
    }
  }
}

TEST_F(Twins, MatrixResizeWalksAllPlanes) {
  widths = {2, 5, 21};
  expectTwins(
      [](auto &on, Operands &make) {
        // There are 2 * 3 = 6 planes of 10 by 10 with two channels, and the units may differ by 1
        // in an element.
        return on.MatrixResize(make.input({2, 3, 10, 10}, KEPO_MATRIX_8UC2), 1,
                               make.output({2, 3, 5, make.width}, KEPO_MATRIX_8UC2), 0);
      },
      1);
}

TEST_F(Twins, TablesMayHoldAnyCoordinates) {
  widths = {1, 7, 8, 19, 50};
  for (int variant = 0; variant < 6; ++variant) {
    for (const int cols : {1, 9, 20, 200}) {
      const auto run = [=](bool byRule) {
        return [=](Operands &make) {
          const uint32_t type = KEPO_MATRIX_MAKETYPE(KEPO_MATRIX_8U, 1 + variant / 2);
          // 2.99995 * 4096 is about 12287.8 and rounds to 12288, which is row 3 exactly, the last
          // one. So rounding can carry a position onto the edge, where there is no further row to
          // blend with.
          Values xs(make.width), ys{kNan, 2.99995f, -kInfinity, 0.5, 3e38f, 1.25};
          // Most positions are multiples of 1/64 from -1 to just below cols + 1, so they pass both
          // edges. About one in nine is taken from the unusual numbers in ys.
          for (double &x : xs)
            x = make.random() % 9 ? make.random() % (64 * (cols + 2)) / 64.0 - 1 : ys[make.random() % 6];
          const Operand src = make.input({4, cols}, type), dst = make.output({6, make.width}, type);
          const Operand posX = make.input({make.width}, KEPO_MATRIX_32F, xs),
                        posY = make.input({6}, KEPO_MATRIX_32F, ys);
          return byRule ? sampleByRule(src, dst, variant % 2, xs, ys)
                        : arm.MatrixResizeWithLut(src, 1, dst, variant % 2, posX, posY);
        };
      };
      expectSame(run(false), run(true));
    }
  }
}

TEST_F(Twins, MatrixResizeRefusesWholeBatchesAndTablesHandLongRowsOver) {
  Operands make(0, false);
  const Operand longRows = make.input({2, 65536}, KEPO_MATRIX_8U, Values{10, 20});
  Tensor src({2, 4}, {0, 64, 128, 192, 0, 64, 128, 192}, KEPO_MATRIX_8U), first({2, 2}, KEPO_MATRIX_8U);
  Tensor words({2, 2}, KEPO_MATRIX_16U), turned({2, 2}, KEPO_MATRIX_8U, {1, 0});
  // The pairs fail for different reasons: the type, the order of the axes in the result, and the
  // length of the rows. They stand second in the batch, and first must remain zero.
  for (const auto &[from, to] :
       {std::pair<kepo_matrix_t, kepo_matrix_t>{words, words}, {src, turned}, {longRows, first}}) {
    kepo_matrix_t sources[] = {src, from}, results[] = {first, to};
    EXPECT_EQ(arm.MatrixResize(sources, 2, results, 0), -1);
  }
  EXPECT_EQ(first.stored(), Values(4, 0));
  expectNoAllocationOnceWarm([&] { return arm.MatrixResize(src.list(), 1, first.list(), 0); });
  // Two columns of the source are averaged for one of the result: (0 + 64) / 2 = 32 and (128 +
  // 192) / 2 = 160.
  EXPECT_EQ(first.stored(), (Values{32, 160, 32, 160}));
  // 65534.5 lies midway between the last two columns, 10 and 20, and gives 15. 7e4 is beyond the
  // row and is held at its last column, which is 20.
  Tensor xs({2}, {65534.5, 7e4}), ys({2}, {0, 1});
  // The same long rows that MatrixResize refused succeed here.
  ASSERT_EQ(arm.MatrixResizeWithLut(longRows, 1, first.list(), 0, xs, ys), 0);
  EXPECT_EQ(first.stored(), (Values{15, 20, 15, 20}));
}

TEST_F(Twins, RegionsOfImagesDifferByOneAtMost) {
  constexpr int kNv12 = KEPO_YRA_COLORSPACE_YUV420SP, kI420 = KEPO_YRA_COLORSPACE_YUV420, kY = KEPO_YRA_COLORSPACE_Y;
  // A case has the colour space of the source, that of the result, the strides and the number of
  // planes to compare. From I420 to Y there is one plane in the result.
  const std::tuple<int, int, Ints, int> cases[] = {{kNv12, kNv12, {64, 80}, 2},
                                                   {kI420, kI420, {}, 3},
                                                   {kI420, kY, {}, 1},
                                                   {KEPO_YRA_COLORSPACE_BGR, KEPO_YRA_COLORSPACE_BGR, {}, 1},
                                                   {KEPO_YRA_COLORSPACE_RGBP, KEPO_YRA_COLORSPACE_RGBP, {}, 3}};
  std::vector<Bytes> noise(3, Bytes(1009));
  for (Bytes &plane : noise) std::generate(plane.begin(), plane.end(), std::ref(random));
  for (const auto &[from, to, strides, planes] : cases) {
    for (const int width : {26, 40}) {  // the second one is a copy
      TestImage src(from, 48, 20, strides), ours(to, 44, 16, strides), theirs(to, 44, 16, strides);
      src.fill(noise).select(4, 2, 40, 14);
      // 40 by 14 is the size of the region selected in the source, so nothing is scaled. With 26
      // by 8 both directions shrink.
      for (TestImage *dst : {&ours, &theirs}) dst->select(2, 2, width, width == 40 ? 14 : 8);
      ASSERT_EQ(arm.BilinearResize(src.list(), 1, ours.list(), 1, 1), 0) << log.take();
      ASSERT_EQ(unit.BilinearResize(src.list(), 1, theirs.list(), 1, 1), 0);
      for (int p = 0; p < planes; ++p) {
        const Bytes a = ours.plane(p), b = theirs.plane(p);
        // The elements are compared as ints, so that a difference below zero keeps its sign until
        // abs.
        EXPECT_TRUE(std::equal(a.begin(), a.end(), b.begin(), [](int x, int y) { return std::abs(x - y) <= 1; }))
            << from << " to " << to << ", plane " << p;
      }
    }
  }
}

TEST_F(Twins, ImageResizeRefusesWholeBatches) {
  TestImage grey(KEPO_YRA_COLORSPACE_Y, 2, 2), first(KEPO_YRA_COLORSPACE_Y, 5, 3);
  grey.fill({{50}});
  for (const auto &[space, width] :
       {std::pair<int, int>{KEPO_YRA_COLORSPACE_YUV420SP, 2}, {KEPO_YRA_COLORSPACE_RGBA, 4}}) {
    TestImage src(space, width, 8), dst(space, 8, 8);
    // The grey pair could be done but comes first in a batch whose second pair is refused. The 7s
    // that first starts with show that it was not written.
    kepo_image_t sources[] = {grey, src}, results[] = {first, dst};
    EXPECT_EQ(arm.BilinearResize(sources, 2, results, 0, 0), -1);
    EXPECT_TRUE(first.repeats(0, {7}));
  }
  EXPECT_TRUE(logged("Not support color space"));
  ASSERT_EQ(arm.BilinearResize(grey.list(), 1, first.list(), 0, 0), 0);
  // A picture of one value keeps it at whatever size, so the 15 pixels are 50.
  EXPECT_TRUE(first.repeats(0, {50}));
}

}  // namespace
