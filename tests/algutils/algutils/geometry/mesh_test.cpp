// Rays against meshes, rasters from meshes, and sampling at a grid.
#include "algutils/include/inner/algutils/operation_handles.h"
#include "tests/algutils/algutils/tensor_fixture.h"

namespace {

// Checks ray tracing, face rasters and grid sampling against values worked out by hand or from
// linear functions. The ray tests build an acceleration handle, trace with it and destroy it, and
// that handle stays tied to the unit that built it. The raster and sampling tests go through
// paint() and sample(), which pass one image with fixed settings and return the library's answer.
// Several outputs are filled with 9 beforehand, so a pixel that should be 0 has to be written.
struct Mesh : TensorFixture {
  int paint(Tensor &coords, Tensor &values, Tensor &dst) {
    zqyra_alg_utils_faces_interpolation_param_tag param{};
    return ZQYRA_ALG_Utils_FacesInterpolation(handle, coords.list(), values.list(), 1, dst.list(), &param);
  }
  int sample(Tensor &src, Tensor &grid, Tensor &dst) {
    zqyra_alg_utils_gridsample_param_tag ctrl{0, 0, 1};
    return ZQYRA_ALG_Utils_GridSample(handle, src.list(), 1, dst.list(), grid.list(), &ctrl);
  }
};

TEST_F(Mesh, RaysMeetTheNearestTriangleOrGiveNan) {
  // The two halves of a square at z = 5, and a triangle at z = 2 over one corner.
  Tensor triangles({3, 3, 3}, KEPO_MATRIX_32F, Tensor::Steps{{64, 16, 4}});
  // A vertex takes 12 bytes on a step of 16, and a triangle 48 on a step of 64, so the build has
  // to follow the steps.
  triangles.assign({0, 0, 5, 4, 0, 5, 0, 4, 5, 4, 4, 5, 4, 0, 5, 0, 4, 5, 0, 0, 2, 1, 0, 2, 0, 1, 2});
  RayIntersectAccelHandle *accel = nullptr;
  ASSERT_EQ(ZQYRA_ALG_Utils_RayIntersect_AccelBuild(handle, &accel, triangles.list(), 1, {}, nullptr), 0);
  // Wiping the input shows that tracing no longer depends on the caller's triangles once the build
  // is done.
  triangles.fill(0);
  const struct {
    // An empty hit stands for a miss. The first ray crosses z = 2 and z = 5 and must report the
    // nearer, and its direction has length 4, so no unit length is needed. A start on the plane
    // counts as a hit. The misses are a plane behind the start, a parallel ray, x = 4.1 just
    // outside, and a direction that is not finite.
    Floats origin, direction, hit;
  } rays[] = {{{0.25, 0.25, 0}, {0, 0, 4}, {0.25, 0.25, 2}},
              {{0.25, 0.25, 9}, {0, 0, -1}, {0.25, 0.25, 5}},
              {{1, 2, 4}, {1, 0, 1}, {2, 2, 5}},  // the shared edge
              {{3, 3, 5}, {1, 2, 3}, {3, 3, 5}},
              {{1, 1, 6}, {0, 0, 1}, {}},
              {{1, 1, 4}, {1, 0, 0}, {}},
              {{4.1, 1, 0}, {0, 0, 1}, {}},
              {{1, 1, 0}, {kNan, 0, kInfinity}, {}}};
  const int count = std::size(rays);
  Tensor origins({count, 3}, KEPO_MATRIX_32F, Tensor::Steps{{20, 4}}), directions({count, 3}), hits({count, 3});
  origins.forEach([&](const Ints &at) {
    origins.set(at, rays[at[0]].origin[at[1]]);
    directions.set(at, rays[at[0]].direction[at[1]]);
  });
  expectNoAllocationOnceWarm(
      [&] { return ZQYRA_ALG_Utils_RayIntersect_Trace(accel, origins, directions, hits, nullptr); });
  for (int r = 0; r < count; ++r) {
    expectRow(hits, r, rays[r].hit);
    // All three coordinates of a miss must be NaN, and none of a hit.
    for (int k = 0; k < 3; ++k) EXPECT_EQ(std::isnan(hits.at({r, k})), rays[r].hit.empty());
  }
  EXPECT_EQ(refusal(ZQYRA_ALG_Utils_RayIntersect_Trace(accel, origins, Tensor({2, 3}), hits, nullptr)),
            "orig_sizes[0] == dir_sizes[0]");
  // The mesh was built through handle, so the fixture's own unit may neither trace nor destroy it.
  // The refused destroy leaves it intact for the call that follows.
  EXPECT_EQ(refusal(unit.RayIntersect_Trace(accel, origins, directions, hits, nullptr)),
            "this == handle_inner->accunit");
  EXPECT_EQ(refusal(unit.RayIntersect_AccelDestroy(accel)), "this == handle_inner->accunit");
  EXPECT_EQ(ZQYRA_ALG_Utils_RayIntersect_AccelDestroy(accel), 0);
  EXPECT_EQ(refusal(ZQYRA_ALG_Utils_RayIntersect_AccelBuild(handle, &accel, Tensor({1, 3, 4}).list(), 1, {}, nullptr)),
            "triangle_sizes[1] == 3 && triangle_sizes[2] == 3");
}

TEST_F(Mesh, AMeshIsStillReleasedAfterItsOperationWentToAnotherUnit) {
  kepo_grv_platform_config_t config{};
  config.platform_type = 1;
  zqyra_alg_utils_create_param_tag param{&config, "chip", nullptr, 0, 0, {}};
  void *chip = nullptr;
  ASSERT_EQ(ZQYRA_ALG_Utils_Create(&chip, &param), 0);
  Tensor triangles({1, 3, 3}), rays({1, 3});
  RayIntersectAccelHandle *accel = nullptr;
  ASSERT_EQ(ZQYRA_ALG_Utils_RayIntersect_AccelBuild(chip, &accel, triangles.list(), 1, {}, nullptr), 0);
  // Takes whichever of the two units did not build the mesh, so that the operation really moves.
  const char *const other = accel->accunit->unitType == ACC_UNIT_C ? "ARM" : "C";
  ASSERT_EQ(ZQYRA_ALG_Utils_SetAccUnit(chip, "RayIntersect", other), 0);
  EXPECT_EQ(refusal(ZQYRA_ALG_Utils_RayIntersect_Trace(accel, rays, rays, rays, nullptr)),
            "this == handle_inner->accunit");
  // Release goes to the unit recorded in the mesh, not to the one now chosen for the operation. It
  // comes before the chip is destroyed, because the mesh still refers to a unit obtained through
  // it.
  EXPECT_EQ(ZQYRA_ALG_Utils_RayIntersect_AccelDestroy(accel), 0);
  EXPECT_EQ(ZQYRA_ALG_Utils_Destroy(chip), 0);
}

TEST_F(Mesh, TwoHalvesOfASquareShareNoPixelAndFollowTheirPlanes) {
  Tensor coords({2, 3, 2}, {1, 1, 5, 1, 1, 5, 5, 5, 1, 5, 5, 1}), values({2, 3, 5});
  Tensor dst({7, 7, 5}, KEPO_MATRIX_32F, Tensor::Steps{{7 * 24, 24, 4}});
  // A linear function is reproduced by interpolation between the corners, so it gives the expected
  // value at each pixel. Face 1, channel 2 at (3, 4) gives 100 + 6 - 8 = 98.
  const auto plane = [](int face, int c, float x, float y) { return 100 * face + c * x - 2 * y; };
  values.forEach([&](const Ints &at) {
    values.set(at, plane(at[0], at[2], coords.at({at[0], at[1], 0}), coords.at({at[0], at[1], 1})));
  });
  dst.fill(9);
  expectNoAllocationOnceWarm([&] { return paint(coords, values, dst); });
  dst.forEach([&](const Ints &at) {
    const int y = at[0], x = at[1];
    // The left and top edges belong to the square, the right and bottom ones do not. Pixels on the
    // diagonal x + y = 6 go to face 1 alone, since a share of face 0 would pull their value away
    // from its plane.
    const bool covered = x >= 1 && x < 5 && y >= 1 && y < 5;
    EXPECT_FLOAT_EQ(dst.at(at), covered ? plane(x + y >= 6, at[2], x, y) : 0) << x << ", " << y;
  });
}

TEST_F(Mesh, OverlappingFacesAreAveragedAndUnfitOnesSkipped) {
  Tensor coords({6, 3, 2}, {1, 1, 4, 1, 1, 4, 1, 1, 3,    1, 1, 3,  // these two overlap
                            0, 1, 4, 1, 1, 4, 1, 1, 5,    1, 1, 4,  // at the edges
                            1, 1, 2, 2, 4, 4, 1, 1, kNan, 1, 1, 4});
  Tensor values({6, 3, 1}), dst({6, 6, 1});
  values.forEach([&](const Ints &at) { values.set(at, 10 + 10 * at[0]); });
  ASSERT_EQ(paint(coords, values, dst), 0);
  // Faces 0 and 1 hold 10 and 20, so their common pixels get 15 and the rest of face 0 stays 10.
  // The other four leave no trace: one touches column 0, one touches the last column 5, one has
  // its corners on a line, and one has a NaN corner.
  EXPECT_EQ(dst.stored(), (Values{0, 0,  0, 0, 0, 0, 0, 15, 15, 10, 0, 0, 0, 15, 10, 0, 0, 0,
                                  0, 10, 0, 0, 0, 0, 0, 0,  0,  0,  0, 0, 0, 0,  0,  0, 0, 0}));
  std::uniform_real_distribution<float> anywhere(1, 5);
  for (int round = 0; round < 50; ++round) {  // slivers
    // x varies over 1 to 5 while y stays within about 2e-6 of 2, which leaves triangles with
    // almost no area. Only the return value is checked.
    coords.forEach(
        [&](const Ints &at) { coords.set(at, at[2] ? 2 + (anywhere(random) - 3) * 1e-6f : anywhere(random)); });
    ASSERT_EQ(paint(coords, values, dst), 0);
  }
  Tensor withDepth({6, 3, 3});
  EXPECT_EQ(refusal(paint(withDepth, values, dst)), "vertices_coord_sizes[2] == 2");
}

TEST_F(Mesh, AGridSamplesBetweenAlignedCornersAndGivesZeroOutside) {
  // Channel c of pixel (x, y) holds 1 + 6 c + 3 y + x.
  Tensor grid({1, 1, 9, 2}, {-1, -1, 1, 1, 0, 0, 0.5, -0.5, 1.25, -1, -1.01, 0, 0, 3, kNan, 0, 0, -3e38});
  // The same logical sizes are laid out once with the channels as planes and once with them side
  // by side, and the results must agree.
  for (const Ints &order : {Ints{0, 1, 2, 3}, Ints{0, 2, 3, 1}}) {
    Tensor src({2, 5, 2, 3}, KEPO_MATRIX_32F, order), dst({1, 5, 1, 9}, KEPO_MATRIX_32F, order);
    src.forEach([&](const Ints &at) { src.set(at, 1 + 6 * at[1] + 3 * at[2] + at[3]); });
    dst.fill(9);
    ASSERT_EQ(sample(src, grid, dst), 0) << log.take();
    dst.forEach([&](const Ints &at) {
      // On a source 3 wide and 2 high, x = gx + 1 and y = (gy + 1) / 2. The point (0.5, -0.5)
      // falls on (1.5, 0.25) and gives base + 1.5 + 0.75. At gx = 1.25, x is 2.25, so the last
      // pixel counts for 0.75 and the outside for 0. The four entries not listed are 0.
      const float base = 1 + 6 * at[1], expected[9] = {base, base + 5, base + 2.5f, base + 2.25f, (base + 2) * 0.75f};
      EXPECT_EQ(dst.at(at), expected[at[3]]) << at[3];
    });
    // There is one grid, so a result of two images is refused, though the source holds two.
    Tensor twoImages({2, 5, 1, 9}, KEPO_MATRIX_32F, order);
    EXPECT_EQ(refusal(sample(src, grid, twoImages)), "grid_size[0] >= dst_size[0]");
  }
}

}  // namespace
