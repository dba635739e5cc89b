// What the decoders of detection networks share: places of pictures, overlaps of shapes.
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/detection/detection.h"
#include "algutils/src/algutils/common/detection/polygon_geometry.h"
#include "tests/support/data_types.h"
#include "tests/support/tensor.h"

namespace {

using Floats = std::vector<float>;

TEST(PictureInNet, IsFoundAgain) {
  // The picture is scaled to fit the input, and the four floats say where its edges then lie.
  // Placements 0 and 1 centre it, 3 puts it top left, and 2 moves a wide one to the bottom but
  // leaves a tall one centred. With align 2, 333 rows scale to 213, drop to an even 212 and start
  // at 214.
  const struct {
    int width, height, placement, align;
    float left, top, right, bottom;  // of the picture in an input of 640 x 640
  } cases[] = {
      {1920, 1080, 0, 2, 0, 140, 640, 500},    {1920, 1080, 1, 0, 0, 140, 640, 500},
      {1920, 1080, 2, 0, 0, 280, 640, 640},    {1920, 1080, 3, 0, 0, 0, 640, 360},
      {1080, 1920, 1, 0, 140, 0, 500, 640},    {1080, 1920, 2, 0, 140, 0, 500, 640},
      {1080, 1920, 3, 0, 0, 0, 360, 640},      {1000, 333, 1, 0, 0, 213.5f, 640, 426.5f},
      {1000, 333, 1, 1, 0, 213, 640, 426},     {1000, 333, 1, 2, 0, 214, 640, 426},
      {1000, 333, 2, 2, 0, 428, 640, 640},     {77, 77, 1, 2, 0, 0, 640, 640},
      {1300, 2, 1, 0, 0, 319.5f, 640, 320.5f},  // too flat for a whole pixel
      {1300, 2, 3, 2, 0, 0, 640, 2},
  };
  for (const auto &each : cases) {
    zqyra_alg_utils_detr_config_tag config{};
    config.orig_width = each.width;
    config.orig_height = each.height;
    config.net_width = config.net_height = 640;
    config.fixed_scale = each.placement;
    config.correct_align_size = each.align;
    const yra::PictureInNet picture(config);
    // Compared without tolerance, so the edges must map to exactly 0 and 1.
    EXPECT_EQ((Floats{picture.x(each.left), picture.y(each.top), picture.x(each.right), picture.y(each.bottom)}),
              (Floats{0, 0, 1, 1}))
        << &each - cases;
  }
}

TEST(RotatedBoxes, Overlap) {
  using Box = float[5];
  // A box is its centre, width, height and angle in degrees, of which the fraction is dropped:
  // 30.9 acts as 30. The overlap is the shared area over that of the union, so the cross gives 2 *
  // 2 / (20 + 20 - 4) = 4 / 36. Empty boxes and NaN give 0.
  const struct {
    Box a, b;
    float expected;
  } cases[] = {
      {{0, 0, 4, 2, 90}, {0, 0, 2, 4, 0}, 1},
      {{5, 5, 4, 2, 30}, {5, 5, 4, 2, 30.9f}, 1},
      {{0, 0, 4, 2, 30}, {0, 0, 2, 0.8f, 75}, 0.2f},     // one in the other
      {{0, 0, 2, 2, 0}, {0, 0, 2, 2, 45}, 0.70710678f},  // a regular octagon of 8 (sqrt 2 - 1)
      {{0, 0, 2, 2, 0}, {1, 0, 2, 2, 0}, 2.0f / 6},
      {{0, 0, 10, 2, 0}, {0, 0, 10, 2, 90}, 4.0f / 36},  // a cross, with no corner of one in the other
      {{0, 0, 2, 2, 0}, {2, 0, 2, 2, 0}, 0},             // they touch
      {{0, 0, 2, 2, 0}, {2.3f, 0, 2, 2, 45}, 0.0016333f},
      {{0, 0, 2, 2, 0}, {1.8f, 1.8f, 2, 2, 45}, 0},  // their bounds meet, they do not
      {{1e5f, 1e5f, 4, 2, 135}, {1e5f, 1e5f, 2, 4, 45}, 1},
      {{0, 0, 0, 0, 0}, {0, 0, 0, 0, 10}, 0},
      {{NAN, 0, 2, 2, 10}, {0, 0, 2, 2, 20}, 0},
      {{0, 0, 2, 2, -90}, {0, 0, 2, 2, 540}, 1},
      {{0, 0, 2e-5f, 2e-5f, 0}, {0, 0, 2e-5f, 2e-5f, 45}, 0.70710678f},
      {{0, 0, 1e-10f, 1e-10f, 40}, {0, 0, 4, 3, 0}, 1e-20f / 12},
  };
  for (const auto &each : cases) {
    // The overlap must not depend on the order of the two boxes.
    EXPECT_NEAR(rotated_box_iou(each.a, each.b), each.expected, 1e-4) << &each - cases;
    EXPECT_NEAR(rotated_box_iou(each.b, each.a), each.expected, 1e-4) << &each - cases;
  }
}

TEST(RotatedBoxes, HaveBounds) {
  const float flat[] = {1, 2, 4, 2, 0}, upright[] = {1, 2, 4, 2, 90.9f}, turned[] = {0, 0, 4, 2, 150};
  // Filled in the order left, right, top, bottom: the flat 4 x 2 box around (1, 2) gives -1, 3, 1,
  // 3.
  float bounds[4];
  rotated_box_bounds(flat, bounds);
  EXPECT_EQ(Floats(bounds, bounds + 4), (Floats{-1, 3, 1, 3}));
  rotated_box_bounds(upright, bounds);
  EXPECT_EQ(Floats(bounds, bounds + 4), (Floats{0, 2, 0, 4}));
  rotated_box_bounds(turned, bounds);
  // At 150 degrees half the width is 2 * cos 30 + 1 * sin 30, and half the height 2 * sin 30 + 1 *
  // cos 30.
  EXPECT_NEAR(bounds[1], std::sqrt(3.0f) + 0.5f, 1e-5);
  EXPECT_NEAR(bounds[3], 1 + std::sqrt(3.0f) / 2, 1e-5);
}

TEST(Polygons, Overlap) {
  const DataTypes services;
  const Floats square{0, 0, 2, 0, 2, 2, 0, 2}, backwards{0, 2, 2, 2, 2, 0, 0, 0};
  // Corners are x, y pairs, in either direction around the shape. The two triangles have area 2
  // each and share a triangle of area 1, hence 1 / (2 + 2 - 1), and the same again at a size of
  // 2e-5.
  const struct {
    Floats a, b;
    float expected;
  } cases[] = {
      {square, square, 1},
      {square, backwards, 1},
      {square, {1, 0, 3, 0, 3, 2, 1, 2}, 1.0f / 3},
      {square, {2, 0, 4, 0, 4, 2, 2, 2}, 0},
      {square, {0, 0, 2, 0, 0, 2}, 0.5f},
      {{0, 0, 2, 0, 0, 2}, {2, 0, 2, 2, 0, 0}, 1.0f / 3},
      {{0, 0, 2e-5f, 0, 0, 2e-5f}, {2e-5f, 0, 2e-5f, 2e-5f, 0, 0}, 1.0f / 3},
      {{1e4f, 1e4f, 1e4f + 2, 1e4f, 1e4f + 2, 1e4f + 2, 1e4f, 1e4f + 2},
       {1e4f + 1, 1e4f, 1e4f + 3, 1e4f, 1e4f + 3, 1e4f + 2, 1e4f + 1, 1e4f + 2},
       1.0f / 3},
      {{0, 0, 1, 1, 2, 2}, {0, 0, 1, 1, 2, 2}, 0},  // a line
      {{0, 0, NAN, 0, 2, 2}, square, 0},
  };
  AlgUtilsUnitContext context;
  AlgUtilsACCUnit_ARM unit(&context);
  for (const auto &each : cases) {
    SCOPED_TRACE(&each - cases);
    // One polygon per row, with two columns for each corner.
    const Tensor a({1, int(each.a.size())}, each.a), b({1, int(each.b.size())}, each.b), result({1, 1});
    const kepo_matrix_t first[] = {a}, second[] = {b};
    kepo_matrix_t results[] = {result};
    ASSERT_EQ(unit.PolygonCalcIOU(first, second, 1, results), 0);
    EXPECT_NEAR(result.at({0, 0}), each.expected, 1e-5);
  }
}

}  // namespace
