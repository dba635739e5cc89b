// Rectangles, polygons and outlines, against values worked out by hand.
#include "models/src/common/geometry.h"

#include <gtest/gtest.h>

#include <random>

#include "models/src/common/base_conver.h"
#include "models/src/common/placement.h"
#include "models/src/os/polygon.h"
#include "tests/support/alg_log_capture.h"

using namespace yra::models;

namespace {

using Ints = std::vector<int>;

Ints flat(const zqyra_rect_tag &rect) {
  return {rect.ul.x, rect.ul.y, rect.lr.x, rect.lr.y};
}

Ints flat(const Polygon &polygon) {
  Ints all;
  for (uint32_t i = 0; i < polygon.point_num; ++i) all.insert(all.end(), {polygon.points[i].x, polygon.points[i].y});
  return all;
}

TEST(Rectangles, GrowWithinThePictureAndOverlapByEachMeasure) {
  const zqyra_rect_tag source{{10, 10}, {19, 19}};
  zqyra_rect_tag out{};
  // Half of the source's 10 x 10 pixels, 5, goes on each side, which gives 5 to 24. The picture
  // has only 22 rows, so the bottom stops at 21.
  EXPECT_EQ(expand_rect(&source, &out, 100, 22, 0.5f, 0.5f), 0);
  EXPECT_EQ(flat(out), (Ints{5, 5, 24, 21}));
  // The result is 20 rows high, and the shape 4:2 then asks for 40 columns. Centred on the source
  // they would run from -5 to 34, so the left side is cut at 0.
  EXPECT_EQ(utils_pad_rect(1, &source, &out, 100, 100, 4, 2), 0);
  EXPECT_EQ(flat(out), (Ints{0, 5, 34, 24}));

  const zqyra_rect_tag a{{0, 0}, {10, 10}}, across{{5, 0}, {25, 10}}, inside{{0, 0}, {5, 10}};
  const float ratios[] = {0.2f, 0.5f, 0.25f, 0.5f, 0.25f, 0, 0};
  // The areas are 100 and 200 and share 50, so the union is 250. The ratios are thus 50/250,
  // 50/100, 50/200, then 0.5 and 0.25 again, while modes 5 and 6 give 0 for this pair.
  for (uint32_t mode = 0; mode < 7; ++mode) EXPECT_FLOAT_EQ(rect_overlap_ratio(&a, &across, mode), ratios[mode]);
  EXPECT_EQ(rect_overlap_ratio(&a, &inside, DROV_OVERLAP_CONTAINED), 0.5f);

  zqyra_od_obj_info_v2_t objects[3] = {};
  for (int i = 0; i < 3; ++i) objects[i].bold_type = i == 2 ? 3 : 1;
  objects[0].rect = inside;
  objects[1].rect = across;
  objects[2].rect = a;
  zqyra_od_output_v2_t list{128, 3, objects, 0, {}};
  // Object 0 lies inside the one of type 3 and covers 0.5 of it, more than the 0.4 given here, so
  // it is dropped and the objects behind it move up.
  const drov_merge_info_t merge{3, 1, DROV_OVERLAP_CONTAINED, 0.4f};
  EXPECT_EQ(person_motor_merge(&list, &merge), 0);
  EXPECT_EQ(list.num, 2);
  EXPECT_EQ(flat(objects[0].rect), flat(across));
}

TEST(Regions, GoFromTheGridsToPixelsAndMustLieInThePicture) {
  zqyra_rect_tag rect{};
  int32_t count = -1;
  // A corner at 1024 is off the grid. That is no error: the call still returns 0, but reports no
  // region.
  for (const int16_t last : {1023, 1024}) {
    const drov_debug_roi_t roi{DROV_DEBUG_ROI_GRID, {{512, 512}, {last, last}}};
    EXPECT_EQ(base_conver_debug_roi(&roi, 1920, 1080, &rect, &count), 0);
    EXPECT_EQ(count, last == 1023);
  }
  const zqyra_rect_tag fine{{0, 1024}, {4096, 4096}};
  const zqyra_alg_roi_t rois[] = {{0, &fine, 1, ZQYRA_AXIS_COORDINATE_DEFAULT, {}},
                                  {0, &fine, ~0u, ZQYRA_AXIS_COORDINATE_NORM_8192, {}}};
  const zqyra_alg_roi_list_t list{rois, 2};
  EXPECT_EQ(resert_roi_rect(&list, 1920, 1080, 1, &rect, &count), DROV_REFUSED);
  EXPECT_EQ(resert_roi_rect(&list, 1920, 1080, 2, &rect, &count), 0);
  // This is the second entry, read in steps of 1/8192: 1024 * 1080 / 8192 = 135 and 4096 * 1920 /
  // 8192 = 960.
  EXPECT_EQ(flat(rect), (Ints{0, 135, 960, 540}));
  // The scale is 640 / 1280 = 0.5, so the picture fills 360 of the 640 rows, and half of the other
  // 280 lies above it.
  EXPECT_EQ(letterbox_point_map(0, 0, 1280, 720, 640, 640).y, 140);
}

TEST(Polygons, GetTheirRotatedRectangleAndTheirUnion) {
  const Polygon square{4, {{10, 10}, {30, 10}, {30, 30}, {10, 30}}}, beyond{3, {{90, 10}, {120, 10}, {90, 20}}};
  Polygon out{};
  ASSERT_EQ(utils_polygon2rectrotated(&square, &out, 3, 100, 100), 0);
  // The order of the corners counts: they start at the lowest one, the left one on a tie.
  EXPECT_EQ(flat(out), (Ints{10, 30, 30, 30, 30, 10, 10, 10}));
  // Rectangles on two sides of the picture, and a turned one, which come back as they are.
  for (const Polygon &rect : {Polygon{4, {{4, 29}, {736, 29}, {736, 0}, {4, 0}}},
                              {4, {{0, 941}, {176, 941}, {176, 0}, {0, 0}}},
                              {4, {{553, 726}, {904, 348}, {862, 309}, {511, 687}}}}) {
    ASSERT_EQ(utils_polygon2rectrotated(&rect, &out, 3, 1920, 1080), 0);
    EXPECT_EQ(flat(out), flat(rect));
  }
  ASSERT_EQ(utils_polygon2rectrotated(&beyond, &out, 3, 100, 100), 0);
  const Ints clipped = flat(out);
  EXPECT_EQ(*std::max_element(clipped.begin(), clipped.end()), 99);
  // At x = 95 the slanted edge is at y = 18.3, so the first point is inside. At x = 115 it is at
  // 11.7, so the second is outside.
  EXPECT_EQ(utils_pt_in_polygon(&beyond, 95, 12) - utils_pt_in_polygon(&beyond, 115, 18), 1);

  // Four of these points lie in a line on the hull.
  const Polygon first{3, {{2, 1}, {0, 1}, {1, 6}}}, second{3, {{4, 2}, {3, 1}, {1, 1}}};
  ASSERT_EQ(utils_combine2polygon(&first, &second, &out, 3, 100, 100), 0);
  // Of the points with y = 1 only the ends, (0, 1) and (3, 1), stay.
  EXPECT_EQ(flat(out), (Ints{0, 1, 1, 6, 4, 2, 3, 1}));
}

TEST(Outlines, LoseTheirSmallBendsAndTheirCrossings) {
  const KEPO_Point_t line[] = {{0, 0}, {10, 5}, {20, 0}, {30, 20}, {40, 0}};
  std::vector<int32_t> kept, pending;
  // The result holds indices. Point 3 is farthest from the chord 0-4, and point 2 lies 11.1 from
  // the chord 0-3, so both stay. Point 1 lies exactly 5 from the chord 0-2, which does not exceed
  // the tolerance.
  douglas_peucker(line, 5, 5, kept, pending);
  EXPECT_EQ(kept, (Ints{0, 2, 3, 4}));

  // The edges cross at (20, 20), next to their upper ends.
  EXPECT_EQ(flat(repairOutline({4, {{0, 0}, {30, 30}, {10, 30}, {40, 0}}}, 100, 100)), (Ints{0, 0, 20, 20, 40, 0}));
  const AlgLogCapture log;
  EXPECT_EQ(repairOutline({3, {{0, 0}, {5, 5}, {9, 9}}}, 100, 100).point_num, 2u);

  std::mt19937 random(1);
  for (int round = 0; round < 2000; ++round) {
    Polygon polygon{static_cast<uint32_t>(random() % 11), {}}, out{};
    // Six values make repeated points and crossings frequent, while 65536 values fill the whole
    // range of int16_t, negative numbers included.
    const int range = round % 2 ? 6 : 65536;
    for (zqyra_point_tag &point : polygon.points)
      point = {static_cast<int16_t>(random() % range), static_cast<int16_t>(random() % range)};
    if (range == 6) {
      EXPECT_TRUE(polygon_is_simple(repairOutline(polygon, 6, 6)));
    }
    // A refusal is allowed here; only an accepted polygon has its size checked.
    if (utils_polygon2rectrotated(&polygon, &out, 1 + round % 3, 1920, 1080) == 0) {
      EXPECT_LE(out.point_num, 8u);
    }
  }
}

}  // namespace
