// Points through a transform, the transform between points, and the thin-plate spline.
#include "algutils/src/algutils/acc_unit/c/geometry/estimation/LevenbergMarquardt_c.h"
#include "algutils/src/algutils/acc_unit/c/geometry/estimation/Ransac_c.h"
#include "tests/algutils/algutils/tensor_fixture.h"
#include "tests/support/array_matrix.h"

namespace {

using algutils::Point2f;
using algutils::Points;
// The values are passed on as the transform type, index kModels, and give the fewest pairs a type
// needs as 4 - type: four, three and two.
enum { kHomography, kAffine, kPartial };
enum { kAllPoints, kRansac };

using PointTransformTest = TensorFixture;

TEST_F(PointTransformTest, EveryShapeIsDividedByItsWeight) {
  // The matrix m is given row by row, with to + 1 rows and from + 1 columns, and its last row
  // yields the weight. A weight of 2^-23 or NaN gives zeros instead of a quotient. In the third
  // case (1, 2, 3) has the weight 2 and becomes (2, 3, 9) / 2.
  struct Case {
    int from, to;
    Floats m, points, expected;
  };
  for (const Case &c :
       {Case{2, 2, {2, 0, 1, 0, 2, 1, 0, 0, 1}, {1, 1, 0, -2}, {3, 3, 1, -3}},
        {2, 2, {1, 0, 0, 0, 1, 0, 1, 0, 0}, {-1, 2, 0x1p-23f, 5}, {1, -2, 0, 0}},
        {3, 3, {0, 1, 0, 0, 0, 0, 1, 0, 1, 0, 0, 8, 0, 0, 0, 2}, {1, 2, 3, 0, 0, 0}, {1, 1.5, 4.5, 0, 0, 4}},
        {3, 2, {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0}, {2, 6, 4, 1, 1, kNan}, {0.5, 1.5, 0, 0}},
        {2, 3, {1, 0, 0, 0, 1, 0, 1, 1, 1, 0, 0, 4}, {4, 8, 0, 0}, {1, 2, 3.25, 0, 0, 0.25}}}) {
    for (const uint32_t type : {KEPO_MATRIX_32F, KEPO_MATRIX_64F}) {
      Tensor m({c.to + 1, c.from + 1}, c.m, type);
      ArrayMatrix<float> src({2}, KEPO_MATRIX_MAKETYPE(KEPO_MATRIX_32F, c.from), c.points);
      ArrayMatrix<float> dst({2}, KEPO_MATRIX_MAKETYPE(KEPO_MATRIX_32F, c.to));
      ASSERT_EQ(ZQYRA_ALG_Utils_PerspectiveTransform(handle, src.list(), 1, m.list(), dst.list()), 0);
      // Exact equality works because the inputs were chosen so that the quotients have no rounding
      // in float.
      EXPECT_EQ(dst.values, c.expected);
    }
  }
}

TEST_F(PointTransformTest, DoublesInPlaceAndWithGaps) {
  // Two rows of two points with a step of 48 bytes, which is six doubles, so the -1 pairs are gaps
  // that must survive. 1 + 1e-12 would become 1 if it went through a float.
  Values memory = {1 + 1e-12, 2, 3, 4, -1, -1, 5, 6, 7, 8, -1, -1};
  yra::OwnedMatrix points;
  ASSERT_EQ(KEPO_Matrix_Create(points.slot(), 2, 2, 48, KEPO_MATRIX_64FC2, memory.data(), nullptr, KEPO_BUFFER_F_PTR),
            0);
  // A destination of two channels needs a matrix of three rows, and the second matrix has two.
  Tensor swap({3, 3}, {0, 1, 0, 1, 0, 0, 0, 0, 1}), wrong({2, 3});
  ASSERT_EQ(ZQYRA_ALG_Utils_PerspectiveTransform(handle, points.slot(), 1, swap.list(), points.slot()), 0);
  EXPECT_EQ(memory, (Values{2, 1 + 1e-12, 4, 3, -1, -1, 6, 5, 8, 7, -1, -1}));
  EXPECT_EQ(refusal(ZQYRA_ALG_Utils_PerspectiveTransform(handle, points.slot(), 1, wrong.list(), points.slot())),
            "(KEPO_MATRIX_TYPE_CHANNEL(dst_type) + 1) == KEPO_Matrix_Rows(M[i])");
}

// In the order of the type constants. The last is a rotation with a uniform scale: hypot(0.96,
// 0.72) = 1.2.
const Values kModels[] = {
    {1.1, 0.2, 15, -0.1, 0.9, -7, 4e-4, -2e-4, 1}, {1.1, 0.3, 15, -0.1, 0.8, -7}, {0.96, -0.72, 15, 0.72, 0.96, -7}};

Point2f through(const Values &m, Point2f p) {
  // Six numbers have no third row, so their weight is 1. For the homography it stays between 0.9
  // and 1.2 over the field of 0 to 500, so the division is harmless.
  const double w = m.size() == 9 ? m[6] * p.x + m[7] * p.y + m[8] : 1;
  return {float((m[0] * p.x + m[1] * p.y + m[2]) / w), float((m[3] * p.x + m[4] * p.y + m[5]) / w)};
}

// makePairs() draws points and sends them through the known model, estimate() runs the library on
// src and dst and leaves its output in model and mask, and largestError() compares that output
// with the known model. A test may change the pairs between the first two.
struct EstimateTest : TensorFixture {
  void makePairs(int type, int count, float noise = 0) {
    std::uniform_real_distribution<float> place(0, 500), error(-1, 1);
    src.clear();
    dst.clear();
    for (int i = 0; i < count; ++i) {
      src.push_back({place(random), place(random)});
      const Point2f image = through(kModels[type], src.back());
      dst.push_back({image.x + noise * error(random), image.y + noise * error(random)});
    }
  }
  int estimate(int type, int method) {
    const int count = src.size();
    ArrayMatrix<Point2f> from({count}, KEPO_MATRIX_32FC2, src), to({count}, KEPO_MATRIX_32FC2, dst);
    // Marks begin at -1 and the matrix at zero, so a test can tell an output that was left
    // untouched from one that was written.
    ArrayMatrix<int> marks({count}, KEPO_MATRIX_32S, Ints(count, -1));
    ArrayMatrix<double> m({type == kHomography ? 3 : 2, 3}, KEPO_MATRIX_64F);
    zqyra_alg_utils_estimate_transform_param_tag param{type, method, 0, 0, 0, {}};
    const int status = ZQYRA_ALG_Utils_EstimateTransform(handle, from, to, marks, m, &param);
    // The zero goes in as maxIters and must come back, so the caller's record is not filled in by
    // the call.
    EXPECT_EQ(param.maxIters, 0);
    model = m.values;
    mask = marks.values;
    return status;
  }
  // At the corners of the field of points.
  double largestError(int type) const {
    // For two affine transforms the distance between the images is a convex function of the point,
    // so no place inside the square can exceed its corners.
    double largest = 0;
    for (const Point2f corner : {Point2f{0, 0}, {500, 0}, {0, 500}, {500, 500}}) {
      const Point2f a = through(model, corner), b = through(kModels[type], corner);
      largest = std::max<double>(largest, std::hypot(a.x - b.x, a.y - b.y));
    }
    return largest;
  }

  Points src, dst;
  Values model;
  Ints mask;
};

TEST_F(EstimateTest, FindsTheTransformAmongOutliers) {
  for (const int type : {kHomography, kAffine, kPartial}) {
    makePairs(type, 200, 0.3f);
    Ints inliers(200, 1);
    // i stays even, so the step is always 2 and half of the 200 pairs become outliers. The first
    // three get a NaN, an infinity and a value near the largest float, the rest a shift of 20 to
    // 319 pixels.
    for (int i = 0; i < 200; i += 2 + i % 2) {
      const float wild[] = {kNan, kInfinity, 3e38f};
      dst[i].x += i < 6 ? wild[i / 2] : 20 + random() % 300;
      inliers[i] = 0;
    }
    // Notes the first number after seed 5 and seeds again. If the estimation called rand() or
    // srand() itself, the number drawn after it would differ.
    srand(5);
    const int next = rand();
    srand(5);
    ASSERT_EQ(estimate(type, kRansac), 0);
    EXPECT_EQ(rand(), next) << "the application's generator is left alone";
    EXPECT_EQ(mask, inliers);
    EXPECT_LT(largestError(type), 0.3);
    const Values first = model;
    // A second run must give the same bits, so the draws may not depend on the run before.
    ASSERT_EQ(estimate(type, kRansac), 0);
    EXPECT_EQ(model, first);
  }
}

TEST_F(EstimateTest, TheFewestPairsAreMetExactlyAndFewerRefused) {
  for (const int type : {kHomography, kAffine, kPartial}) {
    makePairs(type, 4 - type);
    ASSERT_EQ(estimate(type, kRansac), 0);
    EXPECT_EQ(mask, Ints(4 - type, 1));
    EXPECT_LT(largestError(type), 0.01);
    // One pair fewer than the minimum. The partial transform goes through RANSAC here because the
    // other method refuses that type outright.
    makePairs(type, 3 - type);
    EXPECT_EQ(estimate(type, type == kPartial ? kRansac : kAllPoints), -1);
  }
}

// The affine start goes through the first three pairs only, so this is the refinement's work.
TEST_F(EstimateTest, AllPointsAverageTheNoiseOut) {
  for (const int type : {kHomography, kAffine}) {
    makePairs(type, 1000, 5);
    ASSERT_EQ(estimate(type, kAllPoints), 0);
    EXPECT_EQ(mask, Ints(1000, 1));
    EXPECT_LT(largestError(type), 1.2);
  }
}

// The first three lie on a line, which rounding bends in some of the turned grids.
TEST_F(EstimateTest, AllPointsOfAGridGiveTheAffineTransform) {
  for (int degrees = 0; degrees < 90; ++degrees) {
    const double x = 100 * std::cos(degrees * M_PI / 180), y = 100 * std::sin(degrees * M_PI / 180);
    src.clear();
    dst.clear();
    for (int i = 0; i < 12; ++i) {
      const int col = i % 4, row = i / 4;
      // A grid of four by three points with a spacing of 100, turned around its first point at
      // (300, 300).
      src.push_back({float(300 + col * x - row * y), float(300 + col * y + row * x)});
      dst.push_back(through(kModels[kAffine], src.back()));
    }
    ASSERT_EQ(estimate(kAffine, kAllPoints), 0) << degrees;
    EXPECT_LT(largestError(kAffine), 1e-3) << degrees;
  }
}

TEST_F(EstimateTest, PointsThatDetermineNothingGiveNoModel) {
  // A failure must leave both outputs as estimate() prepared them, not just return -1.
  const auto expectNone = [this](int type, int method) {
    EXPECT_EQ(estimate(type, method), -1) << type << ", " << method;
    EXPECT_EQ(mask, Ints(mask.size(), -1));
    EXPECT_EQ(model, Values(model.size(), 0));
  };
  for (const int method : {kAllPoints, kRansac}) {
    for (const int type : {kHomography, kAffine}) {
      // All five points are on the line y = 2x, which fixes neither an affine transform nor a
      // homography.
      src = dst = {{0, 0}, {1, 2}, {2, 4}, {5, 10}, {7, 14}};
      expectNone(type, method);
    }
  }
  for (const int type : {kHomography, kAffine, kPartial}) {
    // The smallest count leaves no choice of subset, while six pairs do, so both ways must notice
    // that the points coincide.
    for (const int count : {4 - type, 6}) {
      src = dst = Points(count, {3, 3});
      expectNone(type, kRansac);
    }
  }
  makePairs(kAffine, 10);
  expectNone(kAffine, -1);
  EXPECT_TRUE(logged("Unsupported method!"));
  expectNone(-1, kRansac);
  log.take();
  EXPECT_EQ(refusal(estimate(kPartial, kAllPoints)), "param->method == ZQYRA_ALG_UTILS_ESTIMATE_METHOD_RANSAC");
  // The NaN is in the last pair, beyond the three that the affine start uses, so checking the
  // start alone would miss it.
  src[9].x = kNan;
  expectNone(kAffine, kAllPoints);
}

TEST_F(EstimateTest, RansacDrawsTheNumbersOfRandAndStopsWhenItIsSure) {
  // Every model explains 80 of 100 pairs: with a confidence of 0.995, ten subsets of four are enough.
  struct Recorder : algutils::Estimator::Callback {
    int estimateModels(const Points &subset, const Points &, algutils::Model &) const override {
      subsets.push_back(subset);
      return 1;
    }
    void computeResiduals(const Points &, const Points &, const algutils::Model &, Floats &err) const override {
      // Residuals are squared, so the threshold of 3 becomes 9. Exactly 9 still counts as an
      // inlier and 9.01 does not.
      err.assign(80, 9);
      err.resize(100, 9.01f);
    }
    bool isGoodSubset(const Points &, const Points &, int) const override { return true; }
    mutable std::vector<Points> subsets;
  } recorder;
  // A point carries its own index as x, so a recorded subset shows which indices were drawn.
  for (int i = 0; i < 100; ++i) src.push_back({float(i), 0});
  algutils::RANSACEstimator ransac(4, 3, 0.995, 2000);
  ransac.setCallback(&recorder);
  std::vector<uint8_t> marks;
  ASSERT_TRUE(ransac.run(src, src, model, marks));
  // A subset of four is clean with a chance of 0.8^4 = 0.41, and log(0.005) / log(0.59) is about
  // 10.05, which rounds to ten.
  ASSERT_EQ(recorder.subsets.size(), 10u);
  srand(-1);
  for (const Point2f &point : recorder.subsets[0]) EXPECT_EQ(point.x, rand() % 100);
}

TEST_F(EstimateTest, TheRefinementCountsItsSteps) {
  src = dst = {{0, 0}, {4, 0}, {0, 4}, {9, 9}};
  const algutils::Affine2DRefineCallback affine;
  const Values identity = {1, 0, 0, 0, 1, 0};
  Values params = identity;
  // The start is already the solution, so one step is enough to see that. Below, the limit of two
  // steps is used up and the count comes back negative.
  EXPECT_EQ(algutils::LMSolver(affine, 1e-7, 1e-7, 10).run(src, dst, params), 1);
  EXPECT_EQ(params, identity);
  params[2] = 50;
  EXPECT_EQ(algutils::LMSolver(affine, 1e-7, 1e-7, 2).run(src, dst, params), -2);
  EXPECT_NEAR(params[2], 0, 1e-9) << "the second step is undamped, and the problem linear";
}

struct SplineTest : TensorFixture {
  // Destroying a null handle returns -2, which is what a test without a successful create() must
  // see.
  ~SplineTest() override { EXPECT_EQ(ZQYRA_ALG_Utils_ThinPlateSpline_Destroy(spline), spline ? 0 : -2); }
  int create(uint32_t points, float regularisation = 0) {
    return ZQYRA_ALG_Utils_ThinPlateSpline_Create(&spline, points, handle, regularisation);
  }
  int estimate(kepo_matrix_t pairs) { return ZQYRA_ALG_Utils_ThinPlateSpline_EstimateTransformation(spline, pairs); }
  int apply(kepo_matrix_t points) { return ZQYRA_ALG_Utils_ThinPlateSpline_applyTransformation(spline, points); }

  ThinPlateSplineHandle *spline = nullptr;
};

TEST_F(SplineTest, MeetsItsTargetsWhileTheNumberOfPointsChanges) {
  ASSERT_EQ(create(6), 0);
  // The handle was created for six points, so the counts go below, up to, past and again below
  // that size.
  for (const int count : {4, 6, 12, 5}) {
    Floats pairs;
    for (int i = 0; i < count; ++i) {
      // The uneven offsets keep the points off a regular grid, and no two of them coincide.
      const float x = i % 3 * 10 + 0.25f * i, y = i / 3 * 10 + 0.7f * (i % 2);
      pairs.insert(pairs.end(), {x, y, x + random() % 5, y - random() % 5});
    }
    Tensor given({count, 4}, pairs), points({count, 4}, pairs);
    // Overwrites the targets with -1, so the comparison below passes only if apply() computed
    // them. It also checks that the source columns are unchanged.
    for (int i = 0; i < 2 * count; ++i) points.set({i / 2, 2 + i % 2}, -1);
    ASSERT_EQ(estimate(given), 0) << log.take();
    ASSERT_EQ(apply(points), 0);
    for (int i = 0; i < 4 * count; ++i) EXPECT_NEAR(points.at({i / 4, i % 4}), pairs[i], 1e-3) << count;
    expectNoAllocationOnceWarm([&] { return estimate(given); });
  }
}

TEST_F(SplineTest, IsAffineWhenItsPairsAreOrItIsStiff) {
  ASSERT_EQ(create(5, 1e9f), 0);
  // The fifth target is 5 off the shift by (1, 2); the stiff spline shares that out.
  ASSERT_EQ(estimate(Tensor({5, 4},
                            {0, 0, 1, 2, 1e3, 0, 1001, 2, 0, 1e3, 1, 1002, 1e3, 1e3, 1001, 1002, 500, 500, 506, 502})),
            0);
  // The extra 5 in x, spread over five pairs, adds 1 to the shift of 1, so 10.7 becomes 12.7. The
  // fifth point is at the centre of the square, so no slope arises, and y keeps its shift of 2.
  Tensor point({1, 4}, {10.7f, -3.9f, 0, 0});
  ASSERT_EQ(apply(point), 0);
  EXPECT_NEAR(point.at({0, 2}), 12.7, 0.02);
  EXPECT_NEAR(point.at({0, 3}), -1.9, 0.02);
}

TEST_F(SplineTest, OnlyAFailedEstimationSpoilsTheHandle) {
  EXPECT_EQ(refusal(create(3)), "matchsize > 3");
  EXPECT_EQ(refusal(create(4, kNan)), "regularizationParameter >= 0.f");
  EXPECT_EQ(create(INT32_MAX), -1);
  ASSERT_EQ(create(4), 0);
  Tensor square({4, 4}, {0, 0, 0, 0, 9, 0, 9, 0, 0, 9, 0, 9, 9, 9, 9, 9});
  // Fails because the handle has no estimation yet. The refused one with three pairs that follows
  // does not stop the good one after it.
  EXPECT_EQ(apply(square), -1);
  log.take();
  EXPECT_EQ(refusal(estimate(Tensor({3, 4}))), "point_rows > 3");
  ASSERT_EQ(estimate(square), 0);
  EXPECT_EQ(apply(Tensor({2, 5})), -1);
  EXPECT_TRUE(logged("mat_point cols must be equal 4, current is 5"));
  // The same handle still works after an apply() with the wrong number of columns.
  EXPECT_EQ(apply(square), 0);
  EXPECT_EQ(unit.ThinPlateSpline(spline, nullptr, nullptr), -1);
  // Moves the second source point onto the first while their targets stay different, which makes
  // the system singular. The failed solve also discards the earlier good result, so apply() is
  // refused.
  square.set({1, 0}, 0);
  EXPECT_EQ(estimate(square), -1);
  EXPECT_TRUE(logged("solve failed"));
  EXPECT_EQ(refusal(apply(square)), "tps_h->tps_param.tpsComputed == 1");
}

}  // namespace
