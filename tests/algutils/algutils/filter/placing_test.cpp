// The convolution of tensors, the scattering of planes, and the stereo mapping.
#include "tests/algutils/algutils/filter/filter_fixture.h"

namespace {

struct Placing : FilterFixture {
  // Scatters one matrix without position lists, so the target positions follow from the two sizes.
  int spread(kepo_matrix_t src, kepo_matrix_t dst, zqyra_alg_utils_datascatter_param_tag param) {
    return ZQYRA_ALG_Utils_DataScatter(handle, &src, 1, &dst, nullptr, nullptr, &param);
  }
};

TEST_F(Placing, AConvolutionSumsTheTapsInsideItsInput) {
  // Strides, dilations and group counts below 1 act as 1, so the zeros and negative numbers are
  // valid input. The third case has four groups, which leaves one input channel per output
  // channel.
  const zqyra_alg_utils_conv2d_param_tag cases[] = {{1, 1, 0, 0, 0, 0, 0, {}},
                                                    {2, 3, 2, 3, 1, 2, 2, {}},
                                                    {-1, -30, 1, 1, 2, 1, 4, {}},
                                                    {INT32_MIN, INT32_MAX, 1, 1, 1, 1, 1, {}}};
  for (zqyra_alg_utils_conv2d_param_tag p : cases) {
    for (const Ints &order : {Ints{}, {0, 2, 3, 1}}) {
      const int groups = std::max(p.group_num, 1), perGroup = 4 / groups;
      // The output size is chosen by the caller, not derived from stride and padding. Where the
      // window leaves the input, the missing taps add nothing.
      Tensor input({2, 4, 4, 71}, k32F, order), output({2, 4, 3, 70}, k32F, order),
          weights({4, perGroup, 2, 3}, k32F, order);
      Tensor scale({4}, {1, 2, 3, 4}), bias({4}, {-1, 0, 5, 9});
      scatter(input, -9, 9);
      scatter(weights, -3, 3);
      // Just the second batch is active. The output takes over that range, and its first batch
      // must stay 0.
      input.activate(0, 1, 1);
      ASSERT_EQ(ZQYRA_ALG_Utils_Convolution2D(handle, input, output, weights, scale, bias, &p), 0);
      EXPECT_EQ(yra::activeRange(output, 0).start, 1);
      output.forEach([&](const Ints &at) {
        float sum = 0;
        for (int k = 0; k < perGroup * 6; ++k) {
          const int c = k / 6, ky = k / 3 % 2, kx = k % 3;
          // The product needs 64 bits: with a stride of INT32_MAX, index 2 already gives
          // 4294967294.
          const int64_t y = int64_t{at[2]} * std::max(p.stride_h, 1) - p.pad_h + ky * std::max(p.dilation_h, 1);
          const int64_t x = int64_t{at[3]} * std::max(p.stride_w, 1) - p.pad_w + kx * std::max(p.dilation_w, 1);
          if (y < 0 || y >= 4 || x < 0 || x >= 71) continue;
          // The first channel of the output channel's group, plus c. With two groups of two,
          // output channel 3 starts at 3 / 2 * 2 = 2 and reads channels 2 and 3.
          const int channel = at[1] / perGroup * perGroup + c;
          sum += input.at({1, channel, static_cast<int>(y), static_cast<int>(x)}) * weights.at({at[1], c, ky, kx});
        }
        ASSERT_EQ(output.at(at), at[0] == 0 ? 0 : sum * scale.at({at[1]}) + bias.at({at[1]}));
      });
    }
  }
}

TEST_F(Placing, AConvolutionAnnouncesItsAccessesAndRefusesItsOwnInput) {
  // With ones everywhere the result counts the taps inside: 4 in a corner, 6 at an edge, 9 in the
  // centre. Scale and bias are left out, which is allowed.
  Tensor input({1, 1, 3, 3}, Floats(9, 1)), weights({1, 1, 3, 3}, Floats(9, 1)), output({1, 1, 3, 3});
  zqyra_alg_utils_conv2d_param_tag param{1, 1, 1, 1, 1, 1, 1, {}};
  const auto run = [&](kepo_matrix_t to) {
    return ZQYRA_ALG_Utils_Convolution2D(handle, input, to, weights, nullptr, nullptr, &param);
  };
  ASSERT_EQ(run(output), 0);
  EXPECT_EQ(output.stored(), (Values{4, 6, 4, 6, 9, 6, 4, 6, 4}));
  expectAnnouncements({input, weights}, {}, [&] { return run(output); });
  EXPECT_EQ(run(input), -1);
}

TEST_F(Placing, ScatteringFillsTheGapsAndKeepsTheLast) {
  Picture floats(2, 2, k32F, {-3.5, 3.9, 300, kNan}), large(3, 4), small(2, 2);
  // Columns move to twice their index and rows keep theirs, so row 2 is filler. Values are scaled
  // by 2, shifted by 1 and limited: 3.9 gives 8.8, cut to 8, and 300 gives 255; NaN becomes 0. The
  // filler 300 is not limited but wraps to 44.
  ASSERT_EQ(spread(floats, large, {2, 1, 300, {}}), 0);
  EXPECT_EQ(large.values(), (Values{0, 44, 8, 44, 255, 44, 0, 44, 44, 44, 44, 44}));
  Picture counted(4, 4, k8U, table(4, 4, [](int y, int x) { return 4 * y + x; }));
  // Four sources fall on each target and the last one in row order stays: 5 comes from row 1,
  // column 1.
  ASSERT_EQ(spread(counted, small, {1, 0, 0, {}}), 0);
  EXPECT_EQ(small.values(), (Values{5, 7, 13, 15}));
}

TEST_F(Placing, OnlyTheActivePlanesAreScattered) {
  Tensor src({3, 2, 1, 1}, {1, 2, 3, 4, 5, 6}, k8U), dst({3, 2, 1, 2}, k8U), positions({1});
  // Two of the three planes are active. The destination takes over that count, and its third plane
  // gets neither data nor the filler 9.
  src.activate(0, 0, 2);
  ASSERT_EQ(spread(src, dst, {1, 0, 9, {}}), 0);
  EXPECT_EQ(dst.activeRows(), 2);
  EXPECT_EQ(dst.stored(), (Values{1, 9, 2, 9, 3, 9, 4, 9, 0, 0, 0, 0}));
  zqyra_alg_utils_datascatter_param_tag param{};
  EXPECT_EQ(ZQYRA_ALG_Utils_DataScatter(handle, src.list(), 1, dst.list(), positions, positions, &param), -1);
  EXPECT_TRUE(logged("current not supoort pos_x and pos_y"));
  // An active range is accepted just from the first plane on.
  src.activate(0, 1, 2);
  EXPECT_EQ(refusal(spread(src, dst, {})), "start == 0");
}

// The rectified point is (x + 1.25, y), its disparity is looked up a column further left, and it is projected to
// (x + 1.25 - disparity, y).
TEST_F(Placing, StereoPointsAreScoredByTheirDistance) {
  zqyra_alg_utils_stereo_mapping_param_tag param{4,
                                                 2,
                                                 4,
                                                 2,
                                                 2,
                                                 1,
                                                 1,
                                                 1.25,
                                                 0,
                                                 2,
                                                 3,
                                                 8,
                                                 2,
                                                 0,
                                                 0,
                                                 8,
                                                 8,
                                                 0,
                                                 0,
                                                 {1, 0, 0, 0, 1, 0, 0, 0, 1},
                                                 {1, 0, 0, 2, 0, 1, 0, 0, 0, 0, 1, 0}};
  // A stored 16 is a disparity of one column, 0 means that there is none. The third point goes to
  // 1.25, reads the 32 in column 0, lands at 1.25 - 2 = -0.75 and is rejected.
  const uint16_t disparities[] = {32, 0, 16, 16, 16, 16, 16, 32};
  Picture points(2, 8, k16S, {2, 0, 1, 0, 0, 0, 4, 0, 3, 1, 3, 1, 3, 1, 3, 1}, 0), scores(2, 4, k32F, {-1}, 0);
  // The count 30000 is cut to the four points a line can hold. The second line has one valid
  // point, so its other scores stay -1 and their points are not moved.
  Picture references(2, 2, k16S, {0, 1, 2, 1}, 0), counts(1, 2, k16S, {30000, 1}, 0);
  const auto run = [&](const uint16_t *map) {
    return ZQYRA_ALG_Utils_StereoMapping(handle, points, references, counts, scores, scores, map, &param);
  };
  ASSERT_EQ(run(disparities), 0);
  // Of the first line: a match, no disparity, projected out of the picture, outside the map.
  EXPECT_EQ(scores.values(), (Values{2.25 * 2.25 + 1, 2e6, 2e6, 2e6, 0.25 * 0.25, -1, -1, -1}));
  // The points are overwritten with their rectified position, rounded: 3.25 becomes 3. The one
  // outside the map keeps its 4.
  EXPECT_EQ(points.values(), (Values{3, 0, 2, 0, 1, 0, 4, 0, 4, 1, 3, 1, 3, 1, 3, 1}));
  EXPECT_EQ(refusal(run(nullptr)), "disparity != NULL");
  param.line_num = 3;
  EXPECT_EQ(run(disparities), -2);
}

}  // namespace
