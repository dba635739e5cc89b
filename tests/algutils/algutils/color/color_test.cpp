/*
 * Checks conversions of pixels against numbers that follow from formulas, and the refusals of the
 * same calls. Packed pixels go through converted(), which sends one row through the matrix entry
 * in place; so after a refusal the same bytes show that nothing was written. Images and their
 * regions go through TestImage, whose samples start as 7, which shows a write outside the region.
 * The reorder kernel is called on the unit itself.
 */
#include "tests/algutils/algutils/color/test_image.h"
#include "tests/algutils/algutils/tensor_fixture.h"

namespace {

struct Color : TensorFixture {
  // The struct is zeroed first, so coeffs and whitepoint are null unless a test sets them.
  static zqyra_alg_utils_cvt_color_param_tag control(int code, int fullHue = 0) {
    zqyra_alg_utils_cvt_color_param_tag ctrl{};
    ctrl.code = code;
    ctrl.hue_full_range = fullHue;
    return ctrl;
  }
  // In place.
  Bytes converted(const Bytes &pixels, zqyra_alg_utils_cvt_color_param_tag ctrl, int status = 0) {
    // One row is source and destination, so a pixel must be read whole before one of its channels
    // is written.
    auto row = rowOf(pixels, 3);
    EXPECT_EQ(ZQYRA_ALG_Utils_MatrixCvtColor(handle, row.slot(), 1, row.slot(), &ctrl), status);
    return samplesOf(row);
  }
};

TEST_F(Color, LabFollowsItsDefinition) {
  // White, black, red, green, blue and grey, from the CIE formulas: L * 2.55, a + 128, b + 128.
  const Bytes rgb{255, 255, 255, 0, 0, 0, 255, 0, 0, 0, 255, 0, 0, 0, 255, 128, 128, 128};
  // The colours of rgb with the first and third channel swapped, so both calls must give the same
  // lab.
  const Bytes bgr{255, 255, 255, 0, 0, 0, 0, 0, 255, 0, 255, 0, 255, 0, 0, 128, 128, 128};
  // Red, for example: L is 53.24, times 2.55 is 135.8, stored as 136; a is 80.1 and gives 208, b
  // is 67.2 and gives 195.
  const Bytes lab{255, 128, 128, 0, 128, 128, 136, 208, 195, 224, 42, 211, 82, 207, 20, 137, 128, 128};
  EXPECT_EQ(converted(rgb, control(ZQYRA_ALG_UTILS_CVT_COLOR_RGB2LAB)), lab);
  EXPECT_EQ(converted(bgr, control(ZQYRA_ALG_UTILS_CVT_COLOR_BGR2LAB)), lab);
}

TEST_F(Color, LabCoefficientsOfTheCaller) {
  const Bytes white{255, 255, 255};
  // With bright and a white point of 1, white has X = Y = Z = 1.9. L is 116 * 1.239 - 16 = 127.7,
  // clipped to 255 after scaling; equal ratios keep a and b at 128.
  const float bright[] = {1.9f, 0, 0, 0, 1.9f, 0, 0, 0, 1.9f}, negative[] = {1, -0.1f, 0, 0, 1, 0, 0, 0, 1};
  const float one[] = {1, 1, 1}, dim[] = {1, 0.9f, 1}, none[] = {0, 0, 0};
  auto ctrl = control(ZQYRA_ALG_UTILS_CVT_COLOR_RGB2LAB);
  ctrl.coeffs = bright;
  ctrl.whitepoint = one;
  EXPECT_EQ(converted(white, ctrl), (Bytes{255, 128, 128}));  // beyond the table of cube roots
  for (const float *point : {dim, none}) {
    ctrl.whitepoint = point;
    EXPECT_EQ(converted(white, ctrl, -1), white);
  }
  // One negative coefficient is enough for -1, while code 6 answers -2.
  ctrl.coeffs = negative;
  ctrl.whitepoint = nullptr;
  EXPECT_EQ(converted(white, ctrl, -1), white);
  EXPECT_EQ(converted(white, control(6), -2), white);
}

TEST_F(Color, HsvBothWays) {
  const Bytes rgb{255, 0, 0, 0, 255, 0, 0, 0, 255, 90, 90, 90, 255, 0, 255, 200, 150, 100};
  // Hue counts steps of two degrees. The last pixel has a hue of 30 degrees, stored as 15, and a
  // saturation of 255 * 100 / 200 = 127.5, stored as 127.
  EXPECT_EQ(converted(rgb, control(ZQYRA_ALG_UTILS_CVT_COLOR_RGB2HSV)),
            (Bytes{0, 255, 255, 60, 255, 255, 120, 255, 255, 0, 0, 90, 150, 255, 255, 15, 127, 200}));
  // The same bytes read as BGR, with 256 steps to the circle: the first pixel is now blue, 240 *
  // 256 / 360 = 170.7, stored as 171.
  EXPECT_EQ(converted(rgb, control(ZQYRA_ALG_UTILS_CVT_COLOR_BGR2HSV, 1)),
            (Bytes{171, 255, 255, 85, 255, 255, 0, 255, 255, 0, 0, 90, 213, 255, 255, 149, 127, 200}));

  // The middle of each sixth of the circle, and a hue beyond it.
  const Bytes hsv{15, 255, 255, 45, 255, 255, 75, 255, 255, 105, 255, 255, 135, 255, 255, 165, 255, 255, 195, 255, 255};
  // Hue 195 is 390 degrees and wraps to 30, so the last pixel equals the first.
  EXPECT_EQ(converted(hsv, control(ZQYRA_ALG_UTILS_CVT_COLOR_HSV2RGB)),
            (Bytes{255, 127, 0, 127, 255, 0, 0, 255, 127, 0, 127, 255, 127, 0, 255, 255, 0, 127, 255, 127, 0}));
  EXPECT_EQ(converted({64, 255, 255}, control(ZQYRA_ALG_UTILS_CVT_COLOR_HSV2BGR, 1)), (Bytes{0, 255, 127}));
  // Without saturation the hue must not matter: each value gives its grey.
  for (int v = 0; v < 256; ++v) {
    EXPECT_EQ(converted({77, 0, uint8_t(v)}, control(ZQYRA_ALG_UTILS_CVT_COLOR_HSV2RGB)), Bytes(3, v));
  }
}

TEST_F(Color, ConvertCsByModeAndRegion) {
  TestImage red(KEPO_YRA_COLORSPACE_RGB, 4, 2), yuv(KEPO_YRA_COLORSPACE_YUV420SP, 8, 2);
  red.fill({{255, 0, 0}});
  yuv.select(2, 0, 4, 2);
  ASSERT_EQ(ZQYRA_ALG_Utils_ConvertCS(handle, red.list(), 1, yuv.list(), 0, 1, 0), 0);
  // Columns 2 to 5 are the region. In the chroma row they are the second and third pair.
  EXPECT_TRUE(yuv.repeats(0, {7, 7, 82, 82, 82, 82, 7, 7}));
  EXPECT_TRUE(yuv.repeats(1, {7, 7, 90, 240, 90, 240, 7, 7}));
  // Mode 2 gives red the luma of the full range, 0.299 * 255 = 76, instead of 82.
  ASSERT_EQ(ZQYRA_ALG_Utils_ConvertCS(handle, red.list(), 1, yuv.list(), 0, 1, 2), 0);
  EXPECT_EQ(yuv.pixel(0, 2, 0), Bytes{76});

  // Without the region of the target, its whole width of 8 meets the source's 4.
  EXPECT_EQ(refusal(ZQYRA_ALG_Utils_ConvertCS(handle, red.list(), 1, yuv.list(), 0, 0, 0)), "src_width == dst_width");
  EXPECT_EQ(refusal(ZQYRA_ALG_Utils_ConvertCS(handle, red.list(), 1, yuv.list(), 0, 1, -1)),
            "csc_mode >= 0 && csc_mode < ZQYRA_CSC_MODE_NUM");
  kepo_image_t mixed[] = {red, yuv};
  EXPECT_EQ(refusal(ZQYRA_ALG_Utils_ConvertCS(handle, mixed, 2, mixed, 1, 1, 0)),
            "src_cs == KEPO_Image_ColorSpace(src[i])");
}

TEST_F(Color, FlipRefusals) {
  TestImage rgb(KEPO_YRA_COLORSPACE_RGB, 4, 2), bgr(KEPO_YRA_COLORSPACE_BGR, 4, 2);
  TestImage tall(KEPO_YRA_COLORSPACE_RGB, 4, 4), yuyv(KEPO_YRA_COLORSPACE_YUYV, 4, 2);
  const auto refused = [&](TestImage &src, TestImage &dst, zqyra_alg_utils_image_flip_param_tag ctrl) {
    return refusal(ZQYRA_ALG_Utils_ImageFlip(handle, src.list(), 1, dst.list(), &ctrl));
  };
  EXPECT_EQ(refused(rgb, rgb, {2, 0, 0, 0, {}}), "ctrl->vertical_flip == 0 || ctrl->vertical_flip == 1");
  EXPECT_EQ(refused(rgb, rgb, {0, 0, 0, 0, {0, 0, 0, 1}}), "ctrl->reserved[i] == 0");
  EXPECT_EQ(refused(rgb, tall, {}), "src_height == dst_height");
  // With the region in use the heights agree, and the next check, that of the colour spaces, is
  // reached.
  tall.select(0, 1, 4, 2);
  EXPECT_EQ(refused(bgr, tall, {0, 0, 0, 1, {}}), "src_cs == dst_cs");
  EXPECT_EQ(refused(yuyv, yuyv, {}).find("src_cs == KEPO_YRA_COLORSPACE_YUV420SP || "), 0u);
}

TEST_F(Color, YuvReorderAveragesBlocksIntoPairs) {
  Tensor matrix({6, 4}, KEPO_MATRIX_8U, Tensor::Steps{{8, 1}}), ragged({6, 6}, KEPO_MATRIX_8U);
  matrix.assign({1, 1, 10, 11, 1, 1, 12, 13, 2, 2, 255, 255, 2, 2, 255, 254, 20, 21, 22, 22, 0, 0, 0, 1});
  ASSERT_EQ(unit.CustomYuvReorder(matrix.list(), 1), 0);
  // The right block of the first two rows has the mean 11.5 and gives 12. That of the next two
  // sums to 1019, more than a byte holds, and gives 255.
  EXPECT_EQ(matrix.stored(),
            (Values{1, 1, 10, 11, 1, 1, 12, 13, 2, 2, 255, 255, 2, 2, 255, 254, 12, 21, 22, 22, 255, 0, 0, 1}));
  EXPECT_EQ(unit.CustomYuvReorder(ragged.list(), 1), -2);
}

}  // namespace
