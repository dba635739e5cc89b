/*
 * Compares how the ARM unit and the portable one turn an image into the input of a network. The
 * fixture holds the settings: param points to the means, the scales and options, and run hands
 * param and ctrl to the unit under test together with an image from picture. A test therefore
 * changes these members first and calls run afterwards, and both units see the same settings.
 * Where the two units differ by design of the test cases, fixed numbers are expected instead of
 * equal results.
 */
#include "tests/algutils/algutils/arm/twins.h"

namespace {

struct NetworkInputTwins : Twins {
  // Random bytes, or all the same.
  static yra::OwnedImage picture(Operands &make, int colorSpace, int width, int height, int value = -1) {
    yra::OwnedImage image;
    EXPECT_EQ(KEPO_Image_Create(image.slot(), width, height, colorSpace, KEPO_MATRIX_8U, nullptr, 0, 0), 0);
    for (const yra::ImagePlane &plane : yra::openImage(image, yra::Access::write).planes) {
      for (int y = 0; y < plane.rows; ++y) {
        // A negative value asks for random numbers, of which a byte keeps the low eight bits.
        std::generate_n(plane.row(y), plane.cols * plane.channels, [&] { return value < 0 ? make.random() : value; });
      }
    }
    return image;
  }

  template <class Unit>
  int run(Unit &on, yra::OwnedImage image, kepo_matrix_t input) {
    return on.CnnPreProcess(image.slot(), nullptr, 1, input, &param, &ctrl);
  }

  // The scales make ties between halves, and numbers that no integer type holds.
  const float means[3] = {100.5f, 0, 128}, scales[3] = {0.37f, 2049 / 2048.f, 3e7f};
  CNNPreProcessCscParam options{sizeof options, 0, 0, 1, 0x102030, 0, {}};
  // param keeps the address of options, so a change to options in a test reaches the next run
  // without a change to param.
  CNNPreProcessParam param{sizeof param, 2, means, 4, 0, 0, 0, &options, scales, CNN_PREPROCESS_DEST_32F, {}};
  zqyra_alg_utils_cnnpre_param_tag ctrl{KEPO_YRA_COLORSPACE_RGBP, 0, 0, 0, 0, 0, {}};
};

TEST_F(NetworkInputTwins, ElementsOfEveryTypeAreThoseOfThePortableUnit) {
  widths = {2, 15, 16, 17, 50};
  const std::pair<uint32_t, uint32_t> inputs[] = {{KEPO_MATRIX_32F, CNN_PREPROCESS_DEST_32F},
                                                  {KEPO_MATRIX_32S_Q12, CNN_PREPROCESS_DEST_32S_Q12},
                                                  {KEPO_MATRIX_16F, CNN_PREPROCESS_DEST_16F},
                                                  {KEPO_MATRIX_8S, CNN_PREPROCESS_DEST_8BIT},
                                                  {KEPO_MATRIX_8U, CNN_PREPROCESS_DEST_8BIT}};
  for (const auto &input : inputs) {
    param.dest_data_type = input.second;
    expectTwins([&](auto &on, Operands &make) {
      // The result has 14 rows and the picture 10 at the same width, so the rows around the
      // picture are compared too.
      const Operand dst = make.output({1, 3, 14, make.width}, input.first);
      KEPO_Matrix_SetScaleAndBias(dst, 2, 1);
      return run(on, picture(make, KEPO_YRA_COLORSPACE_RGB, make.width, 10), dst);
    });
  }
}

TEST_F(NetworkInputTwins, TakesNeonWhereItCanAndSaysNothingWhereNot) {
  // With both modes off the numbers stay as the colour conversion left them, and can be compared
  // directly below.
  param.mean_mode = param.norm_mode = 0;
  Operands make(0, false);
  Tensor input({1, 3, 8, 8});
  const struct {
    int colorSpace;
    uint32_t cscMode;
    float green;
  } cases[] = {{KEPO_YRA_COLORSPACE_YUV420, 0, 129},  // the portable unit has 130
               {KEPO_YRA_COLORSPACE_BGRP, 0, 128},
               {KEPO_YRA_COLORSPACE_YUV420SP_VU, 1, 130}};
  for (const auto &[colorSpace, cscMode, green] : cases) {
    options.csc_mode = cscMode;
    ASSERT_EQ(run(arm, picture(make, colorSpace, 24, 12, 128), input), 0);
    // 24 by 12 shrinks to 8 by 4 in the middle of the 8 by 8 input, so row 4 shows the picture.
    // Row 7 lies below it and shows 0x20, the middle byte of 0x102030.
    EXPECT_EQ(input.at({0, 1, 4, 4}), green);
    EXPECT_EQ(input.at({0, 1, 7, 7}), 0x20);
  }
  Tensor packed({1, 1, 8, 8}, KEPO_MATRIX_32FC3);
  ctrl.dst_cs = KEPO_YRA_COLORSPACE_RGB;
  options.csc_mode = 3;
  widths = {18};
  expectTwins([&](auto &on, Operands &twin) {
    return run(on, picture(twin, KEPO_YRA_COLORSPACE_YUV420SP_VU, 18, 8),
               twin.output({1, 1, 8, 18}, KEPO_MATRIX_32FC3));
  });
  // With this mode the ARM unit turns the call down by its return value, and the log must stay
  // empty.
  options.resize_mode = 1;
  EXPECT_EQ(run(arm, picture(make, KEPO_YRA_COLORSPACE_RGB, 24, 12), packed), -1);
  EXPECT_EQ(log.take(), "");
}

}  // namespace
