// Optical flow, and the operations of motion that no unit has.
#include "tests/algutils/algutils/color/test_image.h"
#include "tests/algutils/algutils/flow_scene.h"
#include "tests/algutils/algutils/tensor_fixture.h"
#include "tests/support/array_matrix.h"

namespace {

using Point = zqyra_alg_utils_point2f_tag;
using Grey = ArrayMatrix<uint8_t>;

// Tracks points between a synthetic 128 by 160 texture and shifted copies of it, then checks the
// answers of operations that fail even for valid arguments. A test edits ctrl, calls track() and
// reads found and tracked, which hold the results of the latest call. Because ctrl lasts for the
// whole test, a changed setting applies to each later call until it is set again. The shift given
// to picture() is also the motion the tracker has to report.
struct Flow : TensorFixture {
  static constexpr int kRows = 128, kCols = 160;

  // Replaces found and tracked whatever the answer is, so a test that compares two runs must copy
  // the first result before calling again.
  int track(const std::vector<Point> &points, const kepo_matrix_t *from, const kepo_matrix_t *to) {
    const Ints sizes{int(points.size())};
    ArrayMatrix<Point> prev(sizes, KEPO_MATRIX_32FC2, points), next(sizes, KEPO_MATRIX_32FC2);
    Grey status(sizes, KEPO_MATRIX_8U);
    const int answer = ZQYRA_ALG_Utils_OpticalFlowPyrLK(handle, from, to, prev, next, status, nullptr, &ctrl);
    found = next.values;
    tracked = status.values;
    return answer;
  }
  static Grey picture(double shiftX = 0, double shiftY = 0) {
    return {{kRows, kCols}, KEPO_MATRIX_8U, shiftedTexture(kRows, kCols, shiftX, shiftY)};
  }

  zqyra_alg_utils_opticalflow_pyrlk_param_tag ctrl{11, 9, 2, 0, 0, 1e-4f, 1e-4f, 0};
  Grey still = picture();
  std::vector<Point> found;
  Bytes tracked;
};

TEST_F(Flow, FindsAKnownShiftAndALargeOneOnlyThroughThePyramid) {
  const std::vector<Point> points{{50, 45}, {80.5f, 64.25f}, {101.3f, 70}, {64, 81}};
  // The shift of 9.4 pixels lies beyond half the 11 by 9 window, so level 0 alone misses it. Two
  // halvings reduce it to 2.35 pixels, which is within reach. Level 5 would shrink the picture to
  // 5 by 4, smaller than the window, and the points must still be found.
  const struct {
    int maxLevel;
    Point shift;
    bool isFound;
  } cases[] = {
      {0, {0.6f, -0.35f}, true}, {2, {9.4f, -8.3f}, true}, {5, {9.4f, -8.3f}, true}, {0, {9.4f, -8.3f}, false}};
  for (const auto &[maxLevel, shift, isFound] : cases) {
    ctrl.maxLevel = maxLevel;
    ASSERT_EQ(track(points, still.list(), picture(shift.x, shift.y).list()), 0);
    float worst = 0;
    for (size_t i = 0; i < points.size(); ++i) {
      worst = std::max(worst, std::hypot(found[i].x - points[i].x - shift.x, found[i].y - points[i].y - shift.y));
    }
    // A case marked false passes if one point is off by 0.05 pixels or more, or if one status byte
    // is not 1.
    EXPECT_EQ(worst < 0.05f && tracked == Bytes(4, 1), isFound) << maxLevel << ": " << worst;
  }
}

TEST_F(Flow, AGivenPyramidOfRoundedMeansGivesTheSamePoints) {
  const auto halved = [](const Grey &full) {
    Grey half({kRows / 2, kCols / 2}, KEPO_MATRIX_8U);
    for (size_t i = 0; i < half.values.size(); ++i) {
      // Maps an index of the half picture to the top left pixel of its 2 by 2 block. For i = 81
      // the half position is row 1, column 1, and the block starts at 1 * 2 * 160 + 2 = 322, which
      // is row 2, column 2.
      const uint8_t *const block = &full[i / (kCols / 2) * 2 * kCols + i % (kCols / 2) * 2];
      half[i] = std::lround((block[0] + block[1] + block[kCols] + block[kCols + 1]) / 4.0);
    }
    return half;
  };
  const Grey moved = picture(3, 2), stillHalf = halved(still), movedHalf = halved(moved);
  kepo_matrix_t from[] = {still, stillHalf}, to[] = {moved, movedHalf};
  // Level 1 as the highest means two matrices for each picture. The single iteration keeps the
  // result dependent on what the coarse level found.
  ctrl.maxLevel = ctrl.maxIters = 1;
  ASSERT_EQ(track({{70, 60}}, from, to), 0);
  const Point built = found[0];
  ctrl.inputIsPyramid = 1;
  ASSERT_EQ(track({{70, 60}}, from, to), 0);
  // The comparison is exact, so the pyramid built inside must round its means just as halved()
  // does, with 1.5 becoming 2.
  EXPECT_EQ(std::pair(found[0].x, found[0].y), std::pair(built.x, built.y));
  // Pairing the still half with itself hides the motion at the coarse level. A different answer
  // proves that the second matrix is really read.
  to[1] = stillHalf;
  ASSERT_EQ(track({{70, 60}}, from, to), 0);
  EXPECT_NE(found[0].x, built.x);
  // A full-size picture at level 1 breaks the halving rule, as 160 * 2 is not 160.
  from[1] = to[1] = still;
  EXPECT_EQ(refusal(track({{70, 60}}, from, to)),
            "(cols * (1 << level)) == level0_cols && (rows * (1 << level)) == level0_rows");
}

TEST_F(Flow, LosesPointsAtTheEdgeInFlatAreasAndOfWildCoordinates) {
  ASSERT_EQ(
      track(
          {{5, 4}, {4.9f, 50}, {153.9f, 50}, {154, 50}, {50, 123}, {kNan, 9}, {9, kInfinity}, {1e10f, 9}, {9, -3e38f}},
          still.list(), still.list()),
      0);
  // Half the window is 5 by 4, so x must be at least 5 and below 160 - 1 - 5 = 154, and y at least
  // 4 and below 128 - 1 - 4 = 123. Only the first and third points fit.
  EXPECT_EQ(tracked, (Bytes{1, 0, 1, 0, 0, 0, 0, 0, 0}));
  // A lost point keeps the position it started from.
  EXPECT_EQ(found[3].x, 154);
  // With 1 or 9 rows the window around y = 4 does not fit under the same bound. With 10 or 40 it
  // fits, and the point is lost because the picture has no texture.
  for (const int rows : {1, 9, 10, 40}) {
    Grey flat({rows, 40}, KEPO_MATRIX_8U);
    ASSERT_EQ(track({{20, 4}}, flat.list(), flat.list()), 0);
    EXPECT_EQ(tracked, Bytes{0});
    EXPECT_EQ(std::pair(found[0].x, found[0].y), std::pair(20.f, 4.f));
  }
  ctrl.minEigThreshold = 1e3;
  ASSERT_EQ(track({{50, 50}}, still.list(), still.list()), 0);
  EXPECT_EQ(tracked, Bytes{0});
  // No picture can hold this window. The call must still answer 0, so sums with the window size
  // must not go astray.
  ctrl.winSizeX = ctrl.winSizeY = INT32_MAX;
  EXPECT_EQ(track({{50, 50}}, still.list(), still.list()), 0);
}

TEST_F(Flow, TracksInPlaceWithoutAllocationAndRefusesListsThatDiffer) {
  Grey moved = picture(1, 0), status({1}, KEPO_MATRIX_8U), longer({2}, KEPO_MATRIX_8U);
  ArrayMatrix<Point> points({1}, KEPO_MATRIX_32FC2, {{60, 60}});
  const auto call = [&](kepo_matrix_t marks) {
    return unit.OpticalFlowPyrLK(still.list(), moved.list(), points, points, marks, nullptr, &ctrl);
  };
  expectNoAllocationOnceWarm([&] { return call(status); });
  // The points are both input and output, so each call starts where the last one ended. Two calls
  // with a shift of 1 move x from 60 to 62.
  EXPECT_NEAR(points[0].x, 62, 0.05);
  EXPECT_EQ(refusal(call(longer)), "get_matrix_elem_num(status) == num_pts");
  ctrl.maxLevel = -1;
  EXPECT_EQ(refusal(track({{1, 1}}, still.list(), still.list())), "ctrl->maxLevel >= 0 && ctrl->maxLevel <= 5");
}

TEST_F(Flow, WhatNoUnitHasIsCheckedAndThenFails) {
  zqyra_alg_utils_fft_param_tag fft{};
  EXPECT_EQ(refusal(ZQYRA_ALG_Utils_FFT2D(handle, nullptr, 0, nullptr, &fft)), "num >= 1");
  // These arguments pass the check that refused num = 0, so the -1 comes from the operation
  // itself.
  EXPECT_EQ(ZQYRA_ALG_Utils_FFT2D(handle, still.list(), 1, still.list(), &fft), -1);
  TestImage grey(KEPO_YRA_COLORSPACE_Y, 4, 2);
  // Both have the size of the image, and only the element type differs. The first is refused by
  // the check, the second passes it and then fails.
  ArrayMatrix<float> pairs({2, 4}, KEPO_MATRIX_32FC2), singles({2, 4}, KEPO_MATRIX_32F);
  zqyra_alg_utils_opticalflow_farneback_parm_tag dense{{}, 4, 2};
  EXPECT_EQ(refusal(ZQYRA_ALG_Utils_OpticalFlowFarneback(handle, grey.list(), 1, grey.list(), singles.list(), &dense)),
            "KEPO_Matrix_Type(optical_flow[i]) == KEPO_MATRIX_32FC2");
  EXPECT_EQ(ZQYRA_ALG_Utils_OpticalFlowFarneback(handle, grey.list(), 1, grey.list(), pairs.list(), &dense), -1);
  EXPECT_EQ(ZQYRA_ALG_Utils_KCF_Create(nullptr, nullptr, handle), -1);
  EXPECT_EQ(ZQYRA_ALG_Utils_KCF_Process(nullptr, nullptr, nullptr, nullptr, 0, nullptr, 0), -2);
  EXPECT_EQ(ZQYRA_ALG_Utils_KCF_Destroy(nullptr), -2);
}

}  // namespace
