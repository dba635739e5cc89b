// Rectangles around shapes, and ellipses through points.
#include "tests/algutils/algutils/tensor_fixture.h"
#include "tests/support/array_matrix.h"

namespace {

using RotatedRect = zqyra_alg_utils_rotated_rect_tag;
using PointList = std::vector<KEPO_Point_t>;

// Checks bounding rectangles, smallest rotated rectangles and ellipse fits against known shapes
// and a brute-force search. Helpers turn a list of points into a matrix, call the library and hand
// back a plain value for comparison. A rotated rectangle is compared as centre, width, height and
// angle, where the width runs along the angle in degrees. EllipseTest builds on this fixture and
// adds fixed storage for two sets of points, which draw() fills and fit() passes on.
struct ShapeTest : TensorFixture {
  static ArrayMatrix<KEPO_Point_t> matrixOf(const PointList &points) {
    return {{int(points.size())}, KEPO_MATRIX_32SC2, points};
  }
  // A refused call gives an empty list, which differs from the four numbers of an empty mask. Both
  // corners belong to the rectangle.
  Ints bounds(kepo_matrix_t shape) {
    zqyra_rect_tag rect;
    if (ZQYRA_ALG_Utils_BoundingRect(handle, shape, &rect) != 0) return {};
    return {rect.ul.x, rect.ul.y, rect.lr.x, rect.lr.y};
  }
  RotatedRect smallest(const PointList &points) {
    RotatedRect rect{};
    // EXPECT is used because the ASSERT macros return without a value and do not compile in a
    // function that returns one.
    EXPECT_EQ(ZQYRA_ALG_Utils_MinAreaRect(handle, matrixOf(points), &rect), 0);
    return rect;
  }
  static void expectRect(const RotatedRect &rect, const Floats &expected, double tolerance) {
    const Floats actual = {rect.center_x, rect.center_y, rect.width, rect.height, rect.angle};
    for (int i = 0; i < 5; ++i) EXPECT_NEAR(actual[i], expected[i], tolerance) << "field " << i;
  }
};

TEST_F(ShapeTest, BoundsOfPointsAndOfMasks) {
  EXPECT_EQ(bounds(matrixOf({{5, 7}, {2, 9}, {4, -1}})), (Ints{2, -1, 5, 9}));
  // 32768 is one more than a signed 16-bit number holds, and such a coordinate is refused.
  EXPECT_EQ(bounds(matrixOf({{5, 7}, {32768, 9}})), Ints{});
  // The first layout pads rows of 37 to 40 bytes. The second stores the mask column by column, so
  // neighbours in a row are 9 bytes apart.
  for (const Tensor::Index &steps : {Tensor::Index{40, 1}, {1, 9}}) {
    for (int round = 0; round < 40; ++round) {
      Tensor mask({9, 37}, KEPO_MATRIX_8U, Tensor::Steps{steps});
      // Every fourth round sets no point and expects the empty rectangle 0, 0, -1, -1. Otherwise
      // 99 lies beyond any coordinate, so the first point replaces it.
      Ints expected = round % 4 ? Ints{99, 99, 0, 0} : Ints{0, 0, -1, -1};
      for (int i = 0; i < round % 4; ++i) {
        const int x = random() % 37, y = random() % 9;
        // The values are 1, 2 and 4, so any byte other than 0 must count as set.
        mask.set({y, x}, 1 << i);
        expected = {std::min(expected[0], x), std::min(expected[1], y), std::max(expected[2], x),
                    std::max(expected[3], y)};
      }
      EXPECT_EQ(bounds(mask), expected);
    }
  }
}

TEST_F(ShapeTest, SmallestRectanglesOfPlainShapes) {
  // The first shape adds a repeated corner and a point on an edge to a 10 by 4 rectangle. At -90
  // degrees the width is the side of 4. Points on a line give a height of 0, such as length 5 at
  // atan(3 / 4) = 36.87 degrees, and equal points give no size at all.
  const std::pair<PointList, Floats> cases[] = {
      {{{10, 4}, {3, 3}, {0, 0}, {10, 0}, {5, 0}, {0, 4}, {0, 4}}, {5, 2, 4, 10, -90}},
      {{{0, 0}, {4, 3}}, {2, 1.5, 5, 0, 36.869896}},
      {{{4, 4}, {0, 0}, {2, 2}}, {2, 2, 5.656854, 0, 45}},
      {{{5, 0}, {10, 5}, {5, 10}, {0, 5}}, {5, 5, 7.0710678, 7.0710678, -45}},
      {{{3, 4}, {3, 4}, {3, 4}}, {3, 4, 0, 0, 0}}};
  for (const auto &[points, expected] : cases) expectRect(smallest(points), expected, 1e-5);
  const RotatedRect huge = smallest({{INT32_MIN, INT32_MIN},
                                     {INT32_MAX, INT32_MIN},
                                     {INT32_MAX, INT32_MAX},
                                     {INT32_MAX - 1, INT32_MAX},
                                     {INT32_MIN, INT32_MAX}});
  // The sides are 2^32 - 1, too much for an int, and round to 2^32 as a float. INT32_MAX likewise
  // rounds to 2^31, which puts the centre at 0.
  expectRect(huge, {0, 0, 0x1p32f, 0x1p32f, -90}, 1e-5);

  // Two points fill 16 bytes of a 24-byte row, and the gap makes the matrix unfit for this
  // operation.
  Tensor padded({2, 2}, KEPO_MATRIX_32SC2, Tensor::Steps{{24, 8}});
  RotatedRect rect;
  EXPECT_EQ(refusal(unit.MinAreaRect(padded, &rect)), "is_matrix_continuous(src)");
}

// One side of the smallest rectangle goes through two of the points, and each side through one.
TEST_F(ShapeTest, NoRectangleAroundRandomPointsIsSmaller) {
  const auto expectSmallest = [this](const PointList &points, double tolerance) {
    // Projects the points on a direction, measured from (x, y), and returns the length they span
    // and the farthest value ahead.
    const auto extent = [&](double angle, double x, double y) {
      double low = 1e9, high = -1e9;
      for (const KEPO_Point_t &p : points) {
        const double along = (p.x - x) * std::cos(angle) + (p.y - y) * std::sin(angle);
        low = std::min(low, along), high = std::max(high, along);
      }
      return std::array{high - low, high};
    };
    double least = 1e9;
    for (const KEPO_Point_t &a : points) {
      for (const KEPO_Point_t &b : points) {
        // Tries the direction of each pair of points. Equal points give atan2(0, 0) = 0, an
        // upright rectangle that still encloses everything, so it cannot make the minimum too
        // small.
        const double angle = std::atan2(a.y - b.y, a.x - b.x);
        least = std::min(least, extent(angle, 0, 0)[0] * extent(angle + M_PI_2, 0, 0)[0]);
      }
    }
    const RotatedRect rect = smallest(points);
    // An error of t in both sides changes the area by about t * (width + height), so the tolerance
    // grows with the size.
    EXPECT_NEAR(rect.width * rect.height, least, tolerance * (rect.width + rect.height));
    for (int side = 0; side < 4; ++side) {
      // Looking from the centre, the farthest point in each of the four directions must lie on
      // that side. This catches a rectangle of the right area in the wrong place.
      EXPECT_NEAR(extent(rect.angle * M_PI / 180 + side * M_PI_2, rect.center_x, rect.center_y)[1],
                  (side % 2 ? rect.height : rect.width) / 2, tolerance);
    }
  };
  for (int round = 0; round < 100; ++round) {
    PointList points(3 + round % 12);
    // Early rounds draw x from very few values, 0 to 3 in round 0, which yields many repeated
    // points and points in line.
    for (KEPO_Point_t &p : points) p = {int(random() % (4 + round)), int(random() % 50) - 25};
    expectSmallest(points, 1e-4);

    // On the two long sides of a rectangle, and so almost in parallel edges.
    const double angle = random() % 360, x = std::cos(angle), y = std::sin(angle);
    for (size_t i = 0; i < points.size(); ++i) {
      // Even points lie on one line and odd ones at a distance of round from it, so in round 0 all
      // share a line. Rounding to whole numbers then tilts the edges slightly.
      const int along = random() % 2000, across = i % 2 * round;
      points[i] = {int(std::lround(along * x - across * y)), int(std::lround(along * y + across * x))};
    }
    expectSmallest(points, 2e-3);
  }
  // These three are almost in line: the cross product of two sides is 213 * 23 - 100 * 49 = -1.
  expectSmallest({{185, 228}, {398, 328}, {234, 251}}, 1e-3);
}

// Holds up to 20 points for each of two sets, with set 1 starting at index 20. The result is 64
// raw bytes read as two records of 32.
struct EllipseTest : ShapeTest {
  // The first half-axis lies along the angle.
  void draw(int set, int count, double x, double y, double a, double b, double degrees) {
    const double c = std::cos(degrees * M_PI / 180), s = std::sin(degrees * M_PI / 180);
    for (int i = 0; i < count; ++i) {
      // The parameter runs from 0.3 to less than 5.3, short of a full turn, so the fit has to
      // complete an open arc.
      const double u = a * std::cos(0.3 + 5.0 * i / count), v = b * std::sin(0.3 + 5.0 * i / count);
      points[set * 20 + i] = {float(x + c * u - s * v), float(y + s * u + c * v)};
    }
    counts[set] = count;
  }
  int fit(kepo_matrix_t into) {
    zqyra_alg_utils_fitellipse_param_tag param{};
    return ZQYRA_ALG_Utils_FitEllipse(handle, points, counts, into, &param);
  }

  ArrayMatrix<zqyra_alg_utils_point2f_tag> points{{2, 20, 2}, KEPO_MATRIX_32F};
  ArrayMatrix<int> counts{{2}, KEPO_MATRIX_32S};
  ArrayMatrix<RotatedRect> result{{64}, KEPO_MATRIX_8U};
};

TEST_F(EllipseTest, TheWidthIsTheShortAxisAndLiesAlongTheAngle) {
  draw(0, 20, 300, -40, 10, 25, 30);
  // Six points are the fewest the fit accepts. The longer half-axis lies at 15 degrees here, so
  // the short one, which becomes the width, is at 15 + 90 = 105.
  draw(1, 6, 50, 60, 20, 10, 15);
  result[1].reserved[0] = 77;
  ASSERT_EQ(fit(result), 0);
  // An ellipse looks the same after half a turn, so the angles are brought into 0 to 180 before
  // they are compared.
  for (RotatedRect &rect : result.values) rect.angle = std::fmod(rect.angle + 180, 180);
  expectRect(result[0], {300, -40, 20, 50, 30}, 1e-3);
  expectRect(result[1], {50, 60, 20, 40, 105}, 1e-3);
  EXPECT_EQ(result[1].reserved[0], 77u);
  expectNoAllocationOnceWarm([&] { return fit(result); });
}

// Whole coordinates in mirrored pairs leave the fit no mixed term at all.
TEST_F(EllipseTest, AStandingEllipseDiffersFromALyingOne) {
  // All eight points lie exactly on a circle of radius 5. Stretching by 2 and 4 gives half-axes of
  // 10 and 20, hence sides of 20 and 40.
  const float circle[8][2] = {{5, 0}, {-5, 0}, {0, 5}, {0, -5}, {3, 4}, {-3, 4}, {3, -4}, {-3, -4}};
  for (int i = 0; i < 8; ++i) {
    points[i] = {50 + 2 * circle[i][0], 60 + 4 * circle[i][1]};
    points[20 + i] = {50 + 4 * circle[i][0], 60 + 2 * circle[i][1]};
  }
  counts[0] = counts[1] = 8;
  ASSERT_EQ(fit(result), 0);
  expectRect(result[0], {50, 60, 20, 40, 0}, 1e-4);
  expectRect(result[1], {50, 60, 20, 40, 90}, 1e-4);
}

TEST_F(EllipseTest, DegenerateSetsGiveARecordAndStayAsTheyAre) {
  draw(0, 8, 5, 5, 40, 0, 0);
  draw(1, 8, 7, 9, 0, 0, 0);
  ASSERT_EQ(fit(result), 0);
  // The first set lies on the line y = 5, and the fit must not alter its input while coping with
  // that.
  for (int i = 0; i < 8; ++i) EXPECT_EQ(points[i].y, 5);
  expectRect(result[1], {7, 9, 0, 0, 0}, 1e-6);
}

TEST_F(EllipseTest, Refusals) {
  draw(0, 6, 50, 50, 10, 10, 0);
  draw(1, 5, 0, 0, 1, 2, 0);
  EXPECT_EQ(refusal(fit(Tensor({15}))), "result is dense and holds 32 bytes for each set");
  EXPECT_EQ(fit(result), -1);
  EXPECT_TRUE(logged("real_num=5 <6"));
  // The set with too few points makes the call fail, but the valid set before it still gets its
  // record.
  EXPECT_NEAR(result[0].width, 20, 1e-3);
  // Each set has room for 20 points, so a count of 21 would read past its row.
  counts[1] = 21;
  EXPECT_EQ(refusal(unit.FitEllipse(points, counts, result, nullptr)), "real_num <= KEPO_Matrix_Size(points_coord, 1)");
  counts[1] = 6;
  for (const float wild : {kNan, kInfinity}) {
    // Index 25 is the sixth point of the second set, so it counts only now that the set has six.
    points[25].x = wild;
    EXPECT_EQ(fit(result), -1);
  }
}

}  // namespace
