// Flips, turns and transposes of images.
#include "algutils/include/inner/algutils/param_checker.h"
#include "tests/algutils/algutils/color/test_image.h"
#include "tests/algutils/algutils/tensor_fixture.h"

namespace {

// Checks flips, turns and transposes by filling images with random bytes and looking up where each
// pixel went. The tests call transform() or rotate() and pass source and result to isMapped(),
// which knows the destination for each mode. Angles of 90, 180 and 270 degrees go through the same
// lookup, so they must match the plain turns exactly. Smaller images with bytes written out cover
// chroma order, regions and work in place, and the last tests cover the parameter checker and the
// refusals.
struct Orientation : TensorFixture {
  TestImage &scramble(TestImage &image) {
    std::vector<Bytes> patterns(3, Bytes(997));
    // std::generate takes its generator by value. Without std::ref each plane would get the same
    // bytes and the shared generator would not advance. The pattern repeats in larger planes, and
    // as 997 is prime the repeats do not line up with the rows.
    for (Bytes &pattern : patterns) std::generate(pattern.begin(), pattern.end(), std::ref(random));
    return image.fill(patterns);
  }
  int transform(TestImage &src, TestImage &dst, uint32_t mode) {
    return ZQYRA_ALG_Utils_TransformImage(handle, src.list(), 1, dst.list(), mode);
  }
  // Takes the settings by value, so that a test can write them in the call. An empty pair of
  // braces means mode 0, the turn by 90 degrees.
  int rotate(TestImage &src, TestImage &dst, zqyra_alg_utils_rotate_image_param_tag ctrl) {
    return ZQYRA_ALG_Utils_RotateImage(handle, src.list(), 1, dst.list(), &ctrl);
  }
};

// Whether each unit of the source lies where a mode of TransformImage sends it.
bool isMapped(kepo_image_t src, kepo_image_t dst, uint32_t mode) {
  const yra::ImageView from = yra::openImage(src, yra::Access::read), to = yra::openImage(dst, yra::Access::read);
  // Each plane is checked with its own rows and columns, so smaller chroma planes need no special
  // case.
  for (int k = 0; k < from.count; ++k) {
    const yra::ImagePlane &in = from.planes[k];
    for (int i = 0; i < in.rows * in.cols; ++i) {
      const int x = i % in.cols, y = i / in.cols, farX = in.cols - 1 - x, farY = in.rows - 1 - y, n = in.channels;
      // Entry number mode is the place of source pixel (x, y), so the order must follow the mode
      // numbers of TransformImage. In a 4 by 2 plane, pixel (1, 0) has farX = 2 and farY = 1, and
      // mode 0 sends it to (1, 1) of the 2 by 4 result.
      const KEPO_Point_t places[] = {{farY, x}, {farX, farY}, {y, farX}, {farX, y}, {x, farY}, {y, x}, {farY, farX}};
      // All channels of a pixel are compared together, so an interleaved chroma pair has to move
      // whole and keep its inner order.
      if (memcmp(in.row(y) + x * n, to.planes[k].row(places[mode].y) + places[mode].x * n, n) != 0) return false;
    }
  }
  return true;
}

TEST_F(Orientation, EveryUnitLandsInItsPlace) {
  for (const int space : {KEPO_YRA_COLORSPACE_Y, KEPO_YRA_COLORSPACE_YUV420, KEPO_YRA_COLORSPACE_YUV420SP_VU,
                          KEPO_YRA_COLORSPACE_BGR, KEPO_YRA_COLORSPACE_ARGB}) {
    for (const auto &[width, height] : {std::pair(4, 2), {16, 32}, {38, 70}}) {
      // The source step of 4 * width + 6 exceeds the row length even with four channels, so its
      // rows are padded.
      TestImage src(space, width, height, {4 * width + 6}), same(space, width, height, {}, 1),
          turned(space, height, width, {4 * height + 2});
      for (uint32_t mode = 0; mode < ZQYRA_ALG_UTILS_TRANSFORM_MODE_NUM; ++mode) {
        // The half turn and the two flips keep width and height. The other modes exchange them and
        // need the turned image.
        TestImage &dst = mode == 1 || mode == 3 || mode == 4 ? same : turned;
        ASSERT_EQ(transform(scramble(src), dst, mode), 0) << log.take();
        EXPECT_TRUE(isMapped(src, dst, mode)) << "space " << space << ", width " << width << ", mode " << mode;
      }
    }
  }
}

TEST_F(Orientation, YuyvKeepsItsChromaInOrder) {
  TestImage src(KEPO_YRA_COLORSPACE_YUYV, 4, 2), same(KEPO_YRA_COLORSPACE_YUYV, 4, 2);
  TestImage turned(KEPO_YRA_COLORSPACE_YUYV, 2, 4);
  src.fill({{0, 10, 1, 20, 2, 11, 3, 21, 4, 12, 5, 22, 6, 13, 7, 23}});
  ASSERT_EQ(rotate(src, same, {ZQYRA_ALG_UTILS_ROTATE_180, 0, 0, 0, {}, 0, {}, {}}), 0);
  // The luma is reversed, yet in each group the first chroma byte stays before the second.
  // Reversing the bytes alone would swap the two.
  EXPECT_EQ(same.plane(0), (Bytes{7, 13, 6, 23, 5, 12, 4, 22, 3, 11, 2, 21, 1, 10, 0, 20}));
  ASSERT_EQ(rotate(src, turned, {}), 0);
  // Each pair in the result takes its first chroma byte from its left pixel and the second from
  // its right one. The first row joins luma 4 and 0, and so has 12 from the lower source row and
  // 20 from the upper.
  EXPECT_EQ(turned.plane(0), (Bytes{4, 12, 0, 20, 5, 12, 1, 20, 6, 13, 2, 21, 7, 13, 3, 21}));
  EXPECT_EQ(unit.TransformImage(src.list(), 1, same.list(), ZQYRA_ALG_UTILS_TRANSFORM_FLIP_VERTICAL), -2);
  EXPECT_TRUE(logged("src width(4) != dst height(2)"));
}

TEST_F(Orientation, FlipsRegionsAndInPlace) {
  TestImage src(KEPO_YRA_COLORSPACE_YUV420SP, 6, 4), dst(KEPO_YRA_COLORSPACE_YUV420SP, 6, 2);
  src.fill({{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}, {20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31}})
      .select(2, 2, 4, 2);
  dst.select(0, 0, 4, 2);
  zqyra_alg_utils_image_flip_param_tag ctrl{1, 1, 1, 1, {}};
  expectNoAllocationOnceWarm([&] { return ZQYRA_ALG_Utils_ImageFlip(handle, src.list(), 1, dst.list(), &ctrl); });
  // The region covers 2 to 5 and 8 to 11 of the repeated pattern and is flipped both ways. The two
  // columns outside the target region keep their 7.
  EXPECT_EQ(dst.plane(0), (Bytes{11, 10, 9, 8, 7, 7, 5, 4, 3, 2, 7, 7}));
  // Chroma pairs change places but are not turned around themselves, so 28, 29, 30, 31 becomes 30,
  // 31, 28, 29.
  EXPECT_EQ(dst.plane(1), (Bytes{30, 31, 28, 29, 7, 7}));

  TestImage planar(KEPO_YRA_COLORSPACE_RGBP, 3, 1);
  planar.fill({{1, 2, 3}, {4, 5, 6}, {7, 8, 9}});
  // Source and result are the same image, and the odd width leaves a middle pixel that must stay
  // put.
  ASSERT_EQ(transform(planar, planar, ZQYRA_ALG_UTILS_TRANSFORM_FLIP_HORIZONTAL), 0);
  EXPECT_EQ(planar.plane(2), (Bytes{9, 8, 7}));
}

TEST_F(Orientation, ATurnByARightAngleIsTheQuarterTurnAndCornersGetTheBorder) {
  zqyra_alg_utils_rotate_image_param_tag ctrl{ZQYRA_ALG_UTILS_ROTATE_ANGLE, 0, 0, 0, {}, 0, {16, 100, 200, 50}, {}};
  for (const int space : {KEPO_YRA_COLORSPACE_YUV420SP, KEPO_YRA_COLORSPACE_RGBA}) {
    TestImage src(space, 20, 12), same(space, 20, 12), turned(space, 12, 20);
    for (const uint32_t mode : {0, 1, 2}) {
      // Modes 0, 1 and 2 stand for 90, 180 and 270 degrees, so the mode also serves as the index
      // for isMapped().
      ctrl.angle = 90 * (mode + 1);
      ASSERT_EQ(rotate(scramble(src), mode == 1 ? same : turned, ctrl), 0) << log.take();
      EXPECT_TRUE(isMapped(src, mode == 1 ? same : turned, mode)) << space << " " << mode;
    }
    ctrl.angle = kNan;
    EXPECT_EQ(refusal(rotate(src, turned, ctrl)), "std::isfinite(ctrl->angle)");
    ctrl.angle = 180;
    ASSERT_EQ(rotate(src, same, ctrl) | rotate(same, same, ctrl), 0);
    EXPECT_EQ(same.plane(0), src.plane(0));
    ctrl.angle = 45;
    expectNoAllocationOnceWarm([&] { return rotate(src, turned, ctrl); });
    const bool packed = space == KEPO_YRA_COLORSPACE_RGBA;
    // At 45 degrees the bottom left corner has no source pixel and takes the border. The packed
    // image shows all four values in row 19. The other is read in the last row of its half-size
    // chroma plane, row 9, and shows the second and third values.
    EXPECT_EQ(turned.pixel(packed ? 0 : 1, 0, packed ? 19 : 9), (packed ? Bytes{16, 100, 200, 50} : Bytes{100, 200}));
  }
}

TEST_F(Orientation, TheCheckerTellsAndTestsTheSizesOfEachMode) {
  const ParamChecker checker = GetParamCheckerRegistry(ACC_UNIT_C).at("RotateImage");
  std::string text;
  // With 1 as the second argument the checker writes its rules as text. With 0 it tests the
  // arguments that follow.
  EXPECT_EQ(checker(&text, 1), 0);
  EXPECT_PRED_FORMAT2(testing::IsSubstring, "for i in range(num):\n    KEPO_Image_Is_Valid(src[i])\n", text);
  TestImage wide(KEPO_YRA_COLORSPACE_Y, 4, 2), tall(KEPO_YRA_COLORSPACE_Y, 2, 4);
  // The loop runs one past the last mode, and that value must be refused for both result sizes.
  for (uint32_t mode = 0; mode <= ZQYRA_ALG_UTILS_ROTATE_MODE_NUM; ++mode) {
    const zqyra_alg_utils_rotate_image_param_tag ctrl{mode, 0, 0, 0, {}, 0, {}, {}};
    const bool exchanges = mode == 0 || mode == 2, keeps = !exchanges && mode < ZQYRA_ALG_UTILS_ROTATE_MODE_NUM;
    EXPECT_EQ(checker(&text, 0, wide.list(), 1u, tall.list(), &ctrl), exchanges ? 0 : -2) << mode;
    EXPECT_EQ(checker(&text, 0, wide.list(), 1u, wide.list(), &ctrl), keeps ? 0 : -2) << mode;
  }
  EXPECT_EQ(checker(&text, 0, nullptr, 0u, nullptr, nullptr), -2);
}

TEST_F(Orientation, Refusals) {
  TestImage wide(KEPO_YRA_COLORSPACE_Y, 4, 2), planar(KEPO_YRA_COLORSPACE_RGBP, 2, 2);
  EXPECT_EQ(refusal(rotate(wide, wide, {})), "KEPO_Image_Height(src[i]) == KEPO_Image_Width(dst[i])");
  // Here mode 1 would accept equal sizes, so the refusal comes from the source region flag alone.
  EXPECT_EQ(refusal(rotate(wide, wide, {1, 1, 0, 0, {}, 0, {}, {}})), "ctrl->src_roi_flag == 0");
  EXPECT_EQ(rotate(wide, wide, {ZQYRA_ALG_UTILS_ROTATE_ANGLE_ANCHOR, 0, 0, 0, {}, 0, {}, {}}), -2);
  EXPECT_EQ(rotate(planar, planar, {ZQYRA_ALG_UTILS_ROTATE_ANGLE, 0, 0, 0, {}, 0, {}, {}}), -2);
  EXPECT_EQ(unit.TransformImage(planar.list(), 1, planar.list(), ZQYRA_ALG_UTILS_TRANSFORM_TRANSPOSE), -1);
  EXPECT_EQ(unit.TransformImage(planar.list(), 1, planar.list(), ZQYRA_ALG_UTILS_TRANSFORM_ROTATE_90), -2);
  EXPECT_TRUE(logged("color space 16 don't support"));
  // The region is 2 wide in an image 4 wide, and this operation takes whole images only.
  wide.select(0, 0, 2, 2);
  EXPECT_EQ(refusal(transform(wide, wide, 1)), "(rect.lr.x - rect.ul.x + 1) == KEPO_Image_Width(src[i])");
}

}  // namespace
