// The portable kernels are called as members of the unit: a handle may prefer another unit, which rounds differently.
#include "tests/algutils/algutils/color/test_image.h"
#include "tests/algutils/algutils/tensor_fixture.h"

namespace {

constexpr int kBilinear = 0, kNearest = 1;

using Resize = TensorFixture;

// The source pixel is the one under the centre of the target pixel. The two leading axes are
// planes that are resized one by one.
TEST_F(Resize, NearestPicksPixelCentresInEveryPlane) {
  for (const uint32_t type : {KEPO_MATRIX_8U, KEPO_MATRIX_16U}) {
    Tensor src({2, 2, 1, 4}, type), narrow({2, 2, 1, 2}, type), wide({2, 2, 1, 4}, type);
    number(src);
    // From 4 to 2 columns the centres fall on 0.5 * 2 = 1 and 1.5 * 2 = 3, so the first plane
    // gives 1 and 3.
    ASSERT_EQ(unit.MatrixResize(src.list(), 1, narrow.list(), kNearest), 0);
    EXPECT_EQ(narrow.stored(), (Values{1, 3, 5, 7, 9, 11, 13, 15}));
    // From 2 to 4 columns they fall on 0.25, 0.75, 1.25 and 1.75, so each pixel appears twice.
    ASSERT_EQ(unit.MatrixResize(narrow.list(), 1, wide.list(), kNearest), 0);
    EXPECT_EQ(wide.stored(), (Values{1, 1, 3, 3, 5, 5, 7, 7, 9, 9, 11, 11, 13, 13, 15, 15}));
  }
  auto colours = rowOf({1, 2, 3, 4, 5, 6}, 3), stretched = rowOf(Bytes(3 * 5000), 3);
  ASSERT_EQ(unit.MatrixResize(colours.slot(), 1, stretched.slot(), kNearest), 0);
  const Bytes samples = samplesOf(stretched);
  // The second pixel takes over at target pixel 2500, sample 7500, where 1 + 0 + 3 = 4 is
  // expected. Channels must stay together over the whole long row.
  for (int i = 0; i < 3 * 5000; ++i) ASSERT_EQ(samples[i], 1 + i % 3 + (i < 3 * 2500 ? 0 : 3)) << i;
}

TEST_F(Resize, BilinearMatricesWithPaddedRows) {
  for (const uint32_t type : {KEPO_MATRIX_8U, KEPO_MATRIX_16U}) {
    const int bytes = type == KEPO_MATRIX_8U ? 1 : 2;
    // Gaps follow both the rows and the planes: for bytes, 4 of 16 are used in a source row, and
    // the planes start 40 apart instead of 32.
    Tensor src({2, 2, 4}, type, Tensor::Steps{{40, 16, bytes}}), dst({2, 2, 2}, type, Tensor::Steps{{24, 10, bytes}});
    src.assign({0, 64, 128, 192, 0, 64, 128, 192, 10, 20, 30, 40, 50, 60, 70, 80});
    // Once an earlier call has run, the kernel must do without new memory.
    expectNoAllocationOnceWarm([&] { return unit.MatrixResize(src.list(), 1, dst.list(), kBilinear); });
    // Halving puts the first target pixel at 0.5 * 2 - 0.5 = 0.5, the mean of the first two: 0 and
    // 64 give 32.
    EXPECT_EQ(dst.stored(), (Values{32, 160, 32, 160, 15, 35, 55, 75}));
  }
}

TEST_F(Resize, WhatWouldStayUnwrittenIsRefused) {
  Tensor line({1, 4}, KEPO_MATRIX_8U), square({2, 2}, KEPO_MATRIX_8U);
  Tensor gaps({2, 2}, KEPO_MATRIX_8U, Tensor::Steps{{8, 2}});
  Tensor two({2, 2, 2}, KEPO_MATRIX_8U), three({3, 2, 2}, KEPO_MATRIX_8U), signs({2, 2}, KEPO_MATRIX_8S);
  // Bilinear takes no source of a single row; nearest does, as the first test shows.
  EXPECT_EQ(unit.MatrixResize(line.list(), 1, square.list(), kBilinear), -1);
  // Elements of one byte that lie two apart are refused.
  EXPECT_EQ(unit.MatrixResize(gaps.list(), 1, square.list(), kNearest), -1);
  // The third plane of the target would have no source.
  EXPECT_EQ(unit.MatrixResize(two.list(), 1, three.list(), kNearest), -1);
  EXPECT_TRUE(logged("src_size[0]:2 is not equal dst_sizes[0]:3"));
  EXPECT_EQ(unit.MatrixResize(signs.list(), 1, signs.list(), kNearest), -1);
  EXPECT_TRUE(logged("current matrix 0 base_datatype is 1"));
}

TEST_F(Resize, EntrySendsFloatsToInterpolation) {
  Tensor bytes({1, 2}, {3, 9}, KEPO_MATRIX_8U), moreBytes({1, 4}, KEPO_MATRIX_8U);
  Tensor floats({1, 1, 1, 2}, Floats{0.5f, 7}), moreFloats({1, 1, 2, 4});
  kepo_matrix_t src[] = {bytes, floats}, dst[] = {moreBytes, moreFloats};
  // Both pairs go through one call, which picks the kernel by the type of each pair.
  expectNoAllocationOnceWarm([&] { return ZQYRA_ALG_Utils_MatrixResize(handle, src, 2, dst, kNearest); });
  EXPECT_EQ(moreBytes.stored(), (Values{3, 3, 9, 9}));
  EXPECT_EQ(moreFloats.stored(), (Values{0.5, 0.5, 7, 7, 0.5, 0.5, 7, 7}));

  // Only the second pair changes. The first would fail in bilinear mode, yet the messages are
  // about the second: all pairs are checked before the first is resized.
  const auto refused = [&](kepo_matrix_t from, kepo_matrix_t to) {
    src[1] = from;
    dst[1] = to;
    return refusal(ZQYRA_ALG_Utils_MatrixResize(handle, src, 2, dst, kBilinear));
  };
  // Stored column by column, turned has a step of 1 between rows and 4 between columns, which
  // breaks the falling order of steps.
  Tensor cube({1, 2, 2}), deeper({1, 2, 2, 4}), part({4, 4}, KEPO_MATRIX_8U), turned({4, 4}, KEPO_MATRIX_8U, {1, 0});
  part.activate(0, 1, 2);
  EXPECT_EQ(refused(floats, bytes), "src_type == dst_type");
  EXPECT_EQ(refused(cube, cube), "src_ndim == 4");
  EXPECT_EQ(refused(floats, deeper), "KEPO_Matrix_Size(src[i], j) == KEPO_Matrix_Size(dst[i], j)");
  EXPECT_EQ(refused(part, bytes), "src_length[j] == src_sizes[j]");
  EXPECT_EQ(refused(bytes, turned), "dst_steps[j] >= dst_steps[j + 1]");
  EXPECT_EQ(refused(floats, moreFloats), "0 == s32Ret");  // the first pair has one row
}

// The tables hold positions in source pixels. They are clamped to the picture: negative ones and
// NaN take the first pixel, infinity and 3e38 the last.
TEST_F(Resize, TablesOfCoordinates) {
  Tensor src({2, 3}, {0, 10, 20, 100, 110, 121}, KEPO_MATRIX_8U), dst({3, 6}, KEPO_MATRIX_8U);
  Tensor xs({6}, Floats{1.5f, -0.3f, 9, kNan, kInfinity, 0.25f}), ys({3}, Floats{-0.7f, 0.5f, 3e38f});
  ASSERT_EQ(unit.MatrixResizeWithLut(src.list(), 1, dst.list(), kBilinear, xs, ys), 0);
  // Position 1.5 in the first row is the mean of 10 and 20. In the middle row, at y = 0.5, x =
  // 0.25 lies between 2.5 and 102.5: 52.5 is rounded up to 53.
  EXPECT_EQ(dst.stored(), (Values{15, 0, 20, 0, 20, 3, 65, 50, 71, 50, 71, 53, 116, 100, 121, 100, 121, 103}));
  ASSERT_EQ(unit.MatrixResizeWithLut(src.list(), 1, dst.list(), kNearest, xs, ys), 0);
  // Halves go up here too: x = 1.5 takes column 2 and y = 0.5 takes row 1.
  EXPECT_EQ(dst.stored(), (Values{20, 0, 20, 0, 20, 0, 121, 100, 121, 100, 121, 100, 121, 100, 121, 100, 121, 100}));

  auto pairs = rowOf({0, 100, 50, 200}, 2), sampled = rowOf(Bytes(2), 2);
  Tensor half({1}, Floats{0.5f});
  // The single row also serves y = 0.5. The two channels are blended apart: 0 with 50, 100 with
  // 200.
  ASSERT_EQ(ZQYRA_ALG_Utils_MatrixResizeWithLut(handle, pairs.slot(), 1, sampled.slot(), kBilinear, half, half), 0);
  EXPECT_EQ(samplesOf(sampled), (Bytes{25, 150}));
  EXPECT_EQ(refusal(ZQYRA_ALG_Utils_MatrixResizeWithLut(handle, src.list(), 1, dst.list(), kBilinear, ys, ys)),
            "KEPO_Matrix_Size(pos_x, 0) == KEPO_Matrix_Cols(dst[i])");
}

TEST_F(Resize, ImagesAndTheirRegions) {
  TestImage src(KEPO_YRA_COLORSPACE_YUV420SP, 8, 4), luma(KEPO_YRA_COLORSPACE_Y, 4, 2);
  // The region is the right half, 0, 64, 128, 192. Were the left half read, zeros would mix into
  // the result.
  src.fill({{0, 0, 0, 0, 0, 64, 128, 192}, {1, 2}}).select(4, 0, 4, 4);
  luma.select(1, 0, 2, 2);
  ASSERT_EQ(unit.BilinearResize(src.list(), 1, luma.list(), 1, 1), 0);
  EXPECT_TRUE(luma.repeats(0, {7, 32, 160, 7}));

  TestImage large(KEPO_YRA_COLORSPACE_YUV420SP, 12, 6);
  ASSERT_EQ(ZQYRA_ALG_Utils_BilinearResize(handle, src.list(), 1, large.list(), 0, 0), 0);
  EXPECT_TRUE(large.repeats(1, {1, 2}));
  // Grey has no chroma to fill the target with.
  EXPECT_EQ(ZQYRA_ALG_Utils_BilinearResize(handle, luma.list(), 1, large.list(), 0, 0), -1);
  EXPECT_TRUE(logged("curret src_cs is 1, dst_cs is 2"));
  // A target one column wide is refused by the bilinear kernel.
  luma.select(0, 0, 1, 2);
  EXPECT_EQ(unit.BilinearResize(src.list(), 1, luma.list(), 0, 1), -1);
  EXPECT_TRUE(logged("BilinearResize c failed, ret:-1"));
}

TEST_F(Resize, InterpolationInEveryCoordinateMode) {
  // Positions for 3 to 6 pixels: centres give (i + 0.5) / 2 - 0.5, alignMode 1 gives i / 2, and
  // aligned corners give i * 2 / 5. Nearest cuts the fraction off, but with aligned corners it
  // rounds, halves up: with 5 targets, position 0.5 takes 10. A single target pixel takes the
  // first sample, though its centre would be at 10.
  const struct {
    uint32_t method, alignCorners, alignMode;
    Floats expected;
  } cases[] = {
      {kBilinear, 0, 0, {0, 2.5f, 7.5f, 12.5f, 17.5f, 20}},
      {kBilinear, 0, 1, {0, 5, 10, 15, 20, 20}},
      {kBilinear, 1, 0, {0, 4, 8, 12, 16, 20}},
      {kNearest, 0, 0, {0, 0, 10, 10, 20, 20}},
      {kNearest, 1, 0, {0, 0, 10, 10, 20, 20}},
      {kNearest, 1, 0, {0, 10, 10, 20, 20}},
      {kBilinear, 0, 0, {0}},
  };
  for (const auto &[method, alignCorners, alignMode, expected] : cases) {
    for (const Ints &order : {Ints{0, 1, 2, 3}, Ints{0, 2, 3, 1}}) {
      // A ramp along both axes, steeper downward; each channel stands higher.
      const int side = expected.size();
      Tensor src({1, 2, 3, 3}, KEPO_MATRIX_32F, order), dst({1, 2, side, side}, KEPO_MATRIX_32F, order);
      // The ramp is linear in both axes, so one expected line serves both, tripled for the rows:
      // in the first case, row 1 and column 2 give 3 * 2.5 + 7.5 = 15.
      src.forEach([&](const Ints &i) { src.set(i, 1000 * i[1] + 30 * i[2] + 10 * i[3]); });
      const zqyra_alg_utils_interpolate_param_tag param{side, side, 0, method, alignCorners, alignMode};
      ASSERT_EQ(unit.InterPolate(src.list(), 1, dst.list(), &param), 0);
      // The structured binding gets a name of its own here, since C++17 does not let a lambda
      // capture it directly.
      dst.forEach([&, &line = expected](const Ints &i) {
        EXPECT_NEAR(dst.at(i), 1000 * i[1] + 3 * line[i[2]] + line[i[3]], 1e-3) << testing::PrintToString(line);
      });
    }
  }
}

TEST_F(Resize, InterpolationCopiesEqualSizesAndRefusesWrongOnes) {
  Tensor src({1, 1, 1, 2}, Floats{kInfinity, 3}), same({1, 1, 1, 2}), twice({1, 1, 2, 4});
  // Method 5 is not supported, yet equal sizes are copied before the method is looked at. Infinity
  // must come through unchanged, which weights of 0 would turn into NaN.
  zqyra_alg_utils_interpolate_param_tag param{0, 0, 1, 5, 0, 0};
  ASSERT_EQ(unit.InterPolate(src.list(), 1, same.list(), &param), 0);
  EXPECT_EQ(same.stored(), src.stored());
  EXPECT_EQ(refusal(unit.InterPolate(src.list(), 1, twice.list(), &param)), "KEPO_Matrix_Size(dst[i], 2) == out_h");
  // With scale 2 the sizes of the target are right, so now the method is what fails.
  param.scale = 2;
  EXPECT_EQ(unit.InterPolate(src.list(), 1, twice.list(), &param), -1);
  EXPECT_TRUE(logged("not suuport type:5"));
}

}  // namespace
