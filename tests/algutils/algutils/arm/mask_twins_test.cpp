// Morphology, warps and plate edges.
#include "tests/algutils/algutils/arm/twins.h"

namespace {

TEST_F(Twins, DilateErodeAlsoInPlace) {
  for (const bool inPlace : {false, true}) {
    expectTwins([=](auto &on, Operands &make) {
      const int width = 1 + make.random() % 15, height = 1 + make.random() % 15;
      // The remainder keeps the horizontal anchor between 0 and width - 1, inside the kernel.
      // Initializers in braces are evaluated from left to right, which fixes the order of the
      // random numbers.
      zqyra_alg_utils_dilate_erode_param_tag ctrl{nullptr, width, height, int(make.random() % width), -1, 0, {}};
      const Ints sizes{1 + int(make.random() % 20), make.width};
      // dst is made first because in place src is the same operand.
      const Operand dst = make.output(sizes, KEPO_MATRIX_8U), src = inPlace ? dst : make.input(sizes, KEPO_MATRIX_8U);
      return on.DilateErode(src, 1, dst, &ctrl, make.random() % 2);
    });
  }
}

TEST_F(Twins, DilateErodeLeavesOtherShapesAndTypesToThePortableUnit) {
  Tensor bytes({1, 3}, {1, 2, 3}, KEPO_MATRIX_8U), words({1, 3}, KEPO_MATRIX_16S);
  kepo_matrix_t batch[] = {bytes, words};
  // This mask is refused. With its last element changed to 1 the same call is accepted below.
  uint8_t mask[] = {1, 255, 2};
  zqyra_alg_utils_dilate_erode_param_tag ctrl{mask, 3, 1, -1, -1, 0, {}};
  EXPECT_EQ(arm.DilateErode(batch, 1, batch, &ctrl, 1), -1);
  mask[2] = 1;
  // The second matrix has 16-bit elements, so the batch is refused before the bytes in front of it
  // are touched.
  EXPECT_EQ(arm.DilateErode(batch, 2, batch, &ctrl, 1), -1);
  EXPECT_EQ(bytes.stored(), (Values{1, 2, 3}));
  EXPECT_EQ(arm.DilateErode(batch, 1, batch, &ctrl, 1), 0);
  // One pass of the maximum over three neighbours: max(1, 2) = 2, then 3 and 3.
  EXPECT_EQ(bytes.stored(), (Values{2, 3, 3}));
}

TEST_F(Twins, Warps) {
  // Six numbers are an affine map of 2 by 3, nine a perspective one of 3 by 3. The offset 3e9 is
  // above 2147483647, the largest 32-bit int. The divisor of the last map, -0.01 x + 0.001,
  // changes its sign between columns 0 and 1.
  const Values maps[] = {{0.9, 0.3, 2, -0.2, 0.8, 9},
                         {1, 0, 5, 0, 1, 3},  // a copy while it fits
                         {1, 0, 3e9, 0, 1, 0},
                         {0.7, 0.1, 3, 0.1, 0.9, 1, 0.002, -0.001, 1},
                         {-3, 0, -200, 0, -1, -40, -1, 0, 15.5},  // the horizon crosses the first tile
                         {-1, 0, 200, 0, 0, 0, -0.01, 0, 0.001}};
  widths = {1, 7, 8, 31, 32, 37, 40, 65, 66, 130};
  for (const Values &map : maps) {
    expectTwins([&](auto &on, Operands &make) {
      const uint32_t type = KEPO_MATRIX_MAKETYPE(KEPO_MATRIX_8U, 1 + make.random() % 3), border = make.random() % 2;
      zqyra_alg_utils_warp_param_tag ctrl{ZQYRA_ALG_UTILS_WARP_INVERSE_MAP, border, {1, 2, 300}, {}};
      const Operand src = make.input({50, 70}, type), dst = make.output({35, make.width}, type);
      const Operand M =
          make.input({int(map.size()) / 3, 3}, make.random() % 2 ? KEPO_MATRIX_32F : KEPO_MATRIX_64F, map);
      // The size of the map picks the function, in step with the number of rows given to M above.
      return map.size() == 6 ? on.WarpAffine(src, 1, M, dst, &ctrl) : on.WarpPerspective(src, 1, M, dst, &ctrl);
    });
  }
}

TEST_F(Twins, WarpFloorsShortOfTheLastColumnInsideTheSourceAndRefusesWholeBatches) {
  Tensor src({2, 8}, KEPO_MATRIX_8U), dst({1, 8}, KEPO_MATRIX_8U), mirror({2, 3}, {-1, 0, 7, 0, 1, 0});
  Tensor four({2, 8}, KEPO_MATRIX_8UC4), line({1, 8}, KEPO_MATRIX_8U);
  number(src);
  zqyra_alg_utils_warp_param_tag ctrl{ZQYRA_ALG_UTILS_INTERP_MODE_FLOOR, ZQYRA_ALG_UTILS_BORDER_CONSTANT, {}, {}};
  // The unsuitable source comes second, so a unit that checked as it went would already have
  // written dst.
  kepo_matrix_t maps[] = {mirror, mirror}, results[] = {dst, dst}, withFour[] = {src, four}, withLine[] = {src, line};
  EXPECT_EQ(arm.WarpAffine(withFour, 2, maps, results, &ctrl), -2);
  EXPECT_EQ(arm.WarpAffine(withLine, 2, maps, results, &ctrl), -1);
  EXPECT_EQ(arm.WarpPerspective(withLine, 1, maps, results, &ctrl), -1);
  EXPECT_EQ(dst.stored(), Values(8, 0));
  EXPECT_EQ(arm.WarpAffine(src.list(), 1, maps, results, &ctrl), 0);
  // The map is x' = 7 - x. Column 0 lands on 7, the last one, and yet gets the 6 of the column
  // before it; column 1 lands on 6 and gets the same.
  EXPECT_EQ(dst.stored(), (Values{6, 6, 5, 4, 3, 2, 1, 0}));
}

TEST_F(Twins, PlateGrayEdge) {
  const Values ramp{0, 1, 2, 3, 4, 5, 6}, broken{kNan, 1, 5, 2, 70, 3, 9, 4, 1, 0, 8, 3, 3, 6, 2, 2, 7};
  for (const uint32_t type : {KEPO_MATRIX_8U, KEPO_MATRIX_32F}) {
    // The null pointer selects the input without given values. The list needs its type written
    // out, since nullptr and the two addresses have no common type to deduce.
    for (const Values *values : std::initializer_list<const Values *>{nullptr, &ramp, &broken}) {
      expectTwins([=](auto &on, Operands &make) {
        // The source has three planes in either case, while the result has one or four.
        const int rows = 2 + make.random() % 4, planes = make.random() % 2 ? 4 : 1;
        const uint32_t space = make.random() % 2 ? KEPO_YRA_COLORSPACE_RGBP : KEPO_YRA_COLORSPACE_BGRP;
        zqyra_alg_utils_plate_gray_edge_param_tag ctrl{space, uint32_t(make.random() % 2), {}};
        const Ints sizes{2, 3, rows, make.width};
        const Operand src = values ? make.input(sizes, type, *values) : make.input(sizes, type);
        return on.PlateGrayEdge(src, make.output({2, planes, rows, make.width}, type), &ctrl);
      });
    }
  }
}

}  // namespace
