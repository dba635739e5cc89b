// The pillars of a point cloud, and the entry point of the overlap of polygons.
#include "tests/algutils/algutils/tensor_fixture.h"

namespace {

// Turns points into per-cell features and checks the overlap of polygons, each through its library
// entry point. A fixture owns the tensors and hands them to a call object, whose parameters a test
// changes before it runs the call again. A run fills three outputs that belong together: the count
// tells how many rows of the coordinates and blocks of the features hold a result. The polygon
// test calls its entry directly and reads refusals from the logged text.
struct Call {
  int run() {
    return ZQYRA_ALG_Utils_PointPillars_Points2Features(handle, &points, 1, &features, &coords, &count, &param);
  }

  void *handle;
  kepo_matrix_t points, features, coords, count;
  // Cells of 2 x 1, in 2 columns and 3 rows.
  zqyra_alg_utils_pointpillars_points2features_param_tag param{2, 0, 3, 0, 4, -1, 2, 0, 2, 2, 3};
};

struct Pillars : TensorFixture {
  Values cellsFound() {
    EXPECT_EQ(call.run(), 0);
    Values cells = coords.stored();
    // Only the first count pairs belong to this run; the rows behind them may still hold cells of
    // an earlier one.
    cells.resize(2 * count.at<uint32_t>({0, 0, 0, 0}));
    return cells;
  }

  Tensor points{{8, 4}, {0, 1,    1,    5,  // the first of cell (0, 2)
                         4, 0,    1,    6,  // outside
                         3, -1,   0.5f, 7,  // alone in cell (1, 0)
                         1, 1.5f, 0,    8,  // the second
                         1, 1,    1,    9,  // one too many
                         3, 0,    2,    1,  // too high
                         1, 2,    1,    1,  // outside
                         3, 1,    1,    1}};
  Tensor features{{1, 3, 2, 10}}, coords{{1, 1, 3, 2}}, count{{1, 1, 1, 1}};
  Call call{handle, points, features, coords, count};
};

TEST_F(Pillars, DescribesEachPointWithinItsPillar) {
  points.activate(0, 0, 7);
  features.fill(-7);
  ASSERT_EQ(cellsFound(), (Values{1, 0, 0, 2}));
  // Ten values for a point: its own four, its offset from the mean of the points kept in the cell,
  // and its offset from the centre of the cell. Cell (0, 2) keeps two points with the mean (0.5,
  // 1.25, 0.5) and has its centre at (1, 1.5, 1), so the first gets -0.5, -0.25, 0.5 and -1, -0.5,
  // 0. The third point there counts neither as a row nor in the mean. Places without a point are
  // zeroed.
  Values expected{3, -1,  0.5, 7, 0,    0,     0,    0,  -0.5, -0.5,  //
                  0, 0,   0,   0, 0,    0,     0,    0,  0,    0,     //
                  0, 1,   1,   5, -0.5, -0.25, 0.5,  -1, -0.5, 0,     //
                  1, 1.5, 0,   8, 0.5,  0.25,  -0.5, 0,  0,    -1};
  // The third pillar is not found, so its 20 values keep the -7 from before the call.
  expected.resize(60, -7);
  EXPECT_EQ(features.stored(), expected);
}

TEST_F(Pillars, TakesTheFirstCellsWithEnoughPoints) {
  EXPECT_EQ(cellsFound(), (Values{1, 0, 0, 2, 1, 2}));
  call.param.max_pillars = 2;
  EXPECT_EQ(cellsFound(), (Values{1, 0, 0, 2}));
  // A cell must keep more points than this, not just as many: (1, 0) with its single point drops
  // out, and (0, 2) with two stays.
  call.param.min_points_per_pillar = 1;
  EXPECT_EQ(cellsFound(), (Values{0, 2}));
  call.param.min_points_per_pillar = 2;  // no cell keeps more
  EXPECT_EQ(cellsFound(), Values{});
}

TEST_F(Pillars, RefusesWhatDoesNotFit) {
  const Tensor threeValues({8, 3}), nine({1, 3, 2, 9}), fewCoords({1, 1, 2, 2});
  expectRefusals(
      call, -2,
      {
          {"point_sizes != (x,4), point_sizes == (x,3)\n", [&](Call &c) { c.points = threeValues; }},
          {"feature_sizes != (1,x,x,10), feature_sizes == (1,x,x,9)\n", [&](Call &c) { c.features = nine; }},
          {"coord_sizes != (1,1,x,2), coord_sizes == (1,3,x,9)\n", [&](Call &c) { c.coords = nine; }},
          {"pillar_num_sizes != (1,1,1,1), pillar_num_sizes == (1,3,2,9)\n", [&](Call &c) { c.count = nine; }},
      });
  // These sizes clash with the parameters rather than with a fixed shape, hence -1 instead of -2.
  // The tensors have room for 3 pillars of 2 points.
  expectRefusals(call, -1,
                 {
                     {"no room", [](Call &c) { c.param.max_pillars = UINT32_MAX; }},
                     {"no room", [](Call &c) { c.param.max_points_per_pillar = 3; }},
                     {"no room", [&](Call &c) { c.coords = fewCoords; }},
                     {"grid of 0 x 3", [](Call &c) { c.param.grid_x = 0; }},
                     {"", [](Call &c) { c.param.grid_x = c.param.grid_y = UINT32_MAX; }},
                 });
}

TEST_F(Pillars, AnnouncesItsAccesses) {
  expectAnnouncements({points, features, coords}, {}, [&] { return call.run(); });
}

TEST_F(Pillars, StandsAnyNumbers) {
  Tensor range({2});
  for (int round = 0; round < 500; ++round) {
    spoil(points);
    spoil(range);
    call.param.x_min = range.at({0});
    call.param.x_max = range.at({1});
    // Three pillars at most, two numbers each, whatever the range along x has become.
    ASSERT_LE(cellsFound().size(), 6u);
  }
  expectNoAllocationOnceWarm([&] { return call.run(); });
}

using PolygonEntry = TensorFixture;

TEST_F(PolygonEntry, TakesTrianglesAndQuadrilaterals) {
  Tensor triangle({1, 6}, {0, 0, 2, 0, 0, 2}), square({1, 8}, {0, 0, 2, 0, 2, 2, 0, 2}), overlap({1, 1});
  const auto run = [&](Tensor &&other, uint32_t num = 1) {
    return refusal(ZQYRA_ALG_Utils_PolygonCalcIOU(handle, triangle.list(), other.list(), num, overlap.list()));
  };
  ASSERT_EQ(ZQYRA_ALG_Utils_PolygonCalcIOU(handle, triangle.list(), square.list(), 1, overlap.list()), 0);
  // The triangle has an area of 2 and lies within the square of 4, so the overlap is 2 / 4.
  expectRow(overlap, 0, {0.5f});
  EXPECT_EQ(run(Tensor({1, 8}), 1024), "num > 0 && num < 1024");
  EXPECT_EQ(run(Tensor({2, 8})), "a_sizes[0] == b_sizes[0] && a_sizes[0] == iou_sizes[0]");
  EXPECT_EQ(run(Tensor({1, 7})), "(a_sizes[1] % 2 == 0) && (b_sizes[1] % 2 == 0)");
  EXPECT_EQ(run(Tensor({1, 10})), "(b_sizes[1] >= 6) && (b_sizes[1] <= 8)");
  EXPECT_EQ(run(Tensor({1, 8}, KEPO_MATRIX_32F, Tensor::Steps{{64, 8}})),
            "KEPO_Matrix_Step(polygon_b[i]) % KEPO_Matrix_ElementSize(polygon_b[i]) == 0");
}

}  // namespace
