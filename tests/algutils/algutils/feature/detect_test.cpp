// SURF, ORB and FAST: what they are for, the contract of their results, and input that makes no sense.
#include <thread>

#include "algutils/src/algutils/acc_unit/c/features/Fast_c.h"
#include "algutils/src/algutils/acc_unit/c/features/OrbPyramid_c.h"
#include "tests/algutils/algutils/feature_scene.h"
#include "tests/algutils/algutils/tensor_fixture.h"

namespace {

using Picture = ArrayMatrix<uint8_t>;
using Param = Detection::Param;
constexpr int kSide = 200;

using DetectTest = TensorFixture;

// A round spot has several directions of nearly the same strength, and SURF's upright boxes pick another of them when
// the picture is turned askew. Only keypoints that keep their direction can be expected to match then.
TEST_F(DetectTest, KeypointsMoveWithThePictureAndTheirDescriptorsMatch) {
  struct Case {
    const char *name;
    Param param;
    // A turn in degrees, then a shift in x and y. The angle of a keypoint has to change by the
    // same turn.
    Pose pose;
    double turnOfAngles;
    double atLeast;  // the share of keypoints whose nearest descriptor is their own
  };
  const Picture scene = drawScene(kSide);
  for (const Case &c : {Case{"SURF shifted", Detection::surf(), {0, 8, -4}, 0, 0.95},
                        {"SURF turned", Detection::surf(), {90, 0, 0}, 90, 0.9},
                        {"SURF turned askew", Detection::surf(true), {30, 2.5, 0}, 30, 0.35},
                        {"SURF upright", Detection::surf(true, true), {0, 3.3, 5.6}, 0, 0.7},
                        {"ORB shifted", Detection::orb(), {0, 5, -3}, 0, 0.7},
                        {"ORB turned", Detection::orb(), {130, 0, 0}, 130, 0.6}}) {
    SCOPED_TRACE(c.name);
    Detection before(c.param, 400), after(c.param, 400);
    ASSERT_EQ(before.run(handle, scene), 0);
    ASSERT_EQ(after.run(handle, drawScene(kSide, c.pose)), 0);
    int inside = 0, repeated = 0, matched = 0, aligned = 0, keptDirection = 0;
    for (int i = 0; i < before.count(); ++i) {
      const FoundPoint &point = before.points[i];
      // Near the edge, the move could carry a point or its window out of the picture. Within 55 of
      // the centre at least 45 pixels remain on each side.
      if (std::hypot(point.x - kSide / 2, point.y - kSide / 2) > 55) continue;
      const auto [x, y] = c.pose(point.x, point.y, kSide);
      // C++17 lambdas cannot capture structured bindings, hence the copies.
      const auto isThere = [&, x = x, y = y](const FoundPoint &p) { return std::hypot(p.x - x, p.y - y) <= 3; };
      const auto isAligned = [&](const FoundPoint &p) {
        // The remainder folds the difference into -180 to 180. With 350 before, a turn of 30 and
        // 20 after, the difference is -360 and counts as 0.
        return isThere(p) && std::abs(std::remainder(p.angle - point.angle - c.turnOfAngles, 360)) < 15;
      };
      ++inside;
      keptDirection += std::any_of(&after.points[0], &after.points[after.count()], isAligned);
      repeated += std::any_of(&after.points[0], &after.points[after.count()], isThere);
      int nearest = 0;
      double least = 1e9;
      for (int j = 0; j < after.count(); ++j) {
        // The search covers all points of the second picture and has no limit of distance, so a
        // match means that the right partner has beaten all the others.
        if (const double distance = before.distance(i, after, j); distance < least) least = distance, nearest = j;
      }
      const FoundPoint &partner = after.points[nearest];
      matched += isThere(partner);
      aligned += isAligned(partner);
    }
    // Keeps the shares below from being met by a handful of points.
    EXPECT_GT(inside, 30);
    EXPECT_GE(repeated, 0.7 * inside);
    EXPECT_GE(matched, c.atLeast * inside) << inside;
    EXPECT_GE(aligned, 0.85 * matched);
    // An aligned partner is itself a point that kept its direction, so aligned cannot exceed
    // keptDirection. The askew case can thus ask for 0.35 of all points and still be held to 0.75
    // of those that kept theirs.
    EXPECT_GE(aligned, 0.75 * keptDirection);
  }
}

// A Gaussian spot on a ground of 128. Depths of 100 and -100 give at most 228 and at least 28, so
// no value leaves the byte.
Picture spotAt(double cx, double cy, double sigma, double depth) {
  Picture picture({96, 96}, KEPO_MATRIX_8U);
  for (int i = 0; i < 96 * 96; ++i)
    picture[i] = std::lround(128 + depth * std::exp(-std::pow(std::hypot(i % 96 - cx, i / 96 - cy) / sigma, 2) / 2));
  return picture;
}

TEST_F(DetectTest, SurfFindsThePlaceTheSizeAndTheSignOfASpot) {
  for (const auto &[sigma, depth, octave] : {std::tuple{3.0, 100.0, 0}, {4.0, -100.0, 0}, {7.0, 100.0, 1}}) {
    // With room for one keypoint, just the strongest is returned.
    Detection found(Detection::surf(), 1);
    ASSERT_EQ(found.run(handle, spotAt(47.3, 48.6, sigma, depth)), 0);
    ASSERT_EQ(found.count(), 1);
    const FoundPoint &point = found.points[0];
    EXPECT_NEAR(point.x, 47.3, 0.2);
    EXPECT_NEAR(point.y, 48.6, 0.2);
    // The size grows with the spot: about 16.5 for a sigma of 3 and 22 for a sigma of 4.
    EXPECT_NEAR(point.size / sigma, 5.5, 0.7);
    EXPECT_EQ(point.octave, octave);
    EXPECT_EQ(point.classId, depth > 0 ? -1 : 1);
  }
}

// Brightness that grows to the right. An upright window has the picture's columns as its rows, so that is all dy; a
// window turned to the gradient has it as dx. Either way a cell's sum is that of its Gaussian weights.
TEST_F(DetectTest, SurfDescribesARampByItsGaussianWeights) {
  Picture ramp({96, 96}, KEPO_MATRIX_8U);
  for (int i = 0; i < 96 * 96; ++i) ramp[i] = 2 * (i % 96);
  double band[4] = {}, squares = 0;
  // Twenty samples across the window, centred on 9.5, fall into four bands of five. The weight of
  // a cell is the product of its row's band and its column's band.
  for (int k = 0; k < 20; ++k) band[k / 5] += std::exp(-std::pow((k - 9.5) / 3.3, 2) / 2);
  for (const double weight : band) squares += weight * weight;
  for (const bool upright : {false, true}) {
    for (const float size : {7.5f, 15.0f, 22.5f, 17.0f}) {
      Detection found(Detection::surf(false, upright), 1);
      // The angle of 123 must not survive: SURF finds the direction anew, even for a given
      // keypoint.
      found.give({{48, 48, size, 123, 0, 0, 0}});
      ASSERT_EQ(found.run(handle, ramp), 0);
      ASSERT_EQ(found.count(), 1);
      EXPECT_EQ(found.points[0].angle, upright ? 270 : 0);
      for (int i = 0; i < 64; ++i) {
        // Two of a cell's four values are not zero, and they are equal: the even ones for dx, the
        // odd ones for dy. The length of the whole descriptor before scaling is therefore the
        // square root of 2 times the sum of the squared bands.
        const double cell = band[i / 16] * band[i / 4 % 4] / (squares * std::sqrt(2));
        // The other sizes are multiples of 7.5; 17 is not, and gets a wider tolerance.
        EXPECT_NEAR(found.floats(0)[i], i % 2 == upright ? cell : 0, size == 17 ? 0.02 : 1e-5) << size << ", " << i;
      }
    }
  }
}

TEST_F(DetectTest, SurfKeepsTheStrongestAndHeedsTheMask) {
  const Picture scene = drawScene(kSide);
  Detection all(Detection::surf(), 1000), few(Detection::surf(), 5), masked(Detection::surf(), 1000);
  // A mark in the last place, to show that nothing is written behind the keypoints found.
  all.points[999].x = -7;
  ASSERT_EQ(all.run(handle, scene), 0);
  EXPECT_EQ(all.descriptors.activeRows(), all.count());
  EXPECT_EQ(all.points[999].x, -7);
  for (int i = 1; i < all.count(); ++i) EXPECT_GE(all.points[i - 1].response, all.points[i].response);
  ASSERT_EQ(ZQYRA_ALG_Utils_FeatureDetect(handle, scene, nullptr, few.points, nullptr, &few.param), 0);
  ASSERT_EQ(few.count(), 5);
  // Equal byte for byte: less room drops the weakest points, and leaving out the descriptors
  // changes none of the others.
  EXPECT_EQ(memcmp(&few.points[0], &all.points[0], 5 * sizeof(FoundPoint)), 0);

  // The left half is set, and a line through the right half that is too thin for any filter.
  Picture mask({kSide, kSide}, KEPO_MATRIX_8U);
  // Any value but 0 sets a pixel, here 200. The thin line covers columns 151 to 155.
  for (int i = 0; i < kSide * kSide; ++i) mask[i] = i % kSide < 100 || (i % kSide > 150 && i % kSide < 156) ? 200 : 0;
  ASSERT_EQ(masked.run(handle, scene, mask), 0);
  const auto countLeftOf = [](const Detection &found, float x) {
    return std::count_if(&found.points[0], &found.points[found.count()], [x](const FoundPoint &p) { return p.x < x; });
  };
  EXPECT_EQ(countLeftOf(masked, 100), masked.count());
  // Columns 95 to 99 are left out of the comparison, since there the edge of the mask may cost a
  // keypoint.
  EXPECT_EQ(countLeftOf(masked, 95), countLeftOf(all, 95));
  expectNoAllocationOnceWarm([&] { return masked.run(handle, scene, mask); });
}

TEST_F(DetectTest, OrbSharesItsBudgetAmongTheLevels) {
  Picture noise({480, 640}, KEPO_MATRIX_8U);
  for (uint8_t &pixel : noise.values) pixel = random();
  Detection found(Detection::orb(), 600);
  ASSERT_EQ(ZQYRA_ALG_Utils_FeatureDetect(handle, noise, nullptr, found.points, nullptr, &found.param), 0);
  Ints perLevel(8);
  for (int i = 0; i < found.count(); ++i) {
    const FoundPoint &point = found.points[i];
    ++perLevel.at(point.octave);
    EXPECT_FLOAT_EQ(point.size, 31 * std::pow(1.2f, point.octave));
    // The margin is 31 pixels on a keypoint's own level, which grows with the level when measured
    // in the picture.
    EXPECT_GE(std::min(point.x, point.y), point.size);
    EXPECT_GE(point.octave, i > 0 ? found.points[i - 1].octave : 0);
  }
  // The sum is 500, less than the room for 600. Each level gets 1/1.2 of the one before: 108.6,
  // 90.5, 75.4 and so on, rounded. The last level takes what is left, 500 - 469 = 31.
  EXPECT_EQ(perLevel, (Ints{109, 90, 75, 63, 52, 44, 36, 31}));
}

TEST_F(DetectTest, OrbSmoothsALevelWithAGaussianThatMirrorsAtTheEdges) {
  Picture noise({63, 70}, KEPO_MATRIX_8U);
  for (uint8_t &pixel : noise.values) pixel = random();
  yra::features::OrbParam param{};
  param.scaleFactor = 1.2f;
  yra::features::OrbPyramid pyramid(yra::features::readPlane(noise), param, 8);
  ASSERT_TRUE(pyramid.build(unit));
  // A second level would have about 63 / 1.2 = 53 rows, fewer than the two margins of 31 take, so
  // there is just one.
  ASSERT_EQ(pyramid.size(), 1);
  pyramid.smooth(0);
  // Mirrors without repeating the edge pixel: with last = 62, -2 becomes 2 and 64 becomes 60.
  const auto mirror = [](int at, int last) { return last - std::abs(last - std::abs(at)); };
  for (int i = 0; i < 63 * 70; ++i) {
    double sum = 0, weights = 0;
    for (int tap = 0; tap < 49; ++tap) {
      const int dx = tap % 7 - 3, dy = tap / 7 - 3;
      // A sigma of 2, since 2 * 2 * 2 = 8, over 7 by 7 taps.
      const double weight = std::exp(-(dx * dx + dy * dy) / 8.0);
      sum += weight * noise[mirror(i / 70 + dy, 62) * 70 + mirror(i % 70 + dx, 69)];
      weights += weight;
    }
    // Half a step for the rounding to a byte, and a little for the arithmetic.
    ASSERT_NEAR(pyramid[0].image.row(i / 70)[i % 70], sum / weights, 0.501) << i;
  }
}

// Around a dot of 200, the Sobel gradients are 200, 400, 200 on either side: both sums of squares are 480,000, and the
// mixed one is 0. The FAST score is one below the contrast.
TEST_F(DetectTest, OrbScoresADot) {
  Picture dot({70, 70}, KEPO_MATRIX_8U);
  dot[33 * 70 + 36] = 200;
  for (const int scoreType : {0, 1}) {
    Detection found(Detection::orb(), 5);
    found.param.orb.scoreType = scoreType;
    ASSERT_EQ(found.run(handle, dot), 0);
    ASSERT_EQ(found.count(), 1);
    const FoundPoint &point = found.points[0];
    EXPECT_EQ((Floats{point.x, point.y, point.classId}), (Floats{36, 33, -1}));
    // For type 0 this is Harris: the determinant is 480,000 squared and the trace twice 480,000,
    // so its square is 4 times that determinant, weighted by 0.04. The divisor brings the score,
    // about 7.4e-5 here, to the scale of the block and of the byte range.
    EXPECT_FLOAT_EQ(point.response, scoreType == 0 ? 48e4 * 48e4 * (1 - 0.04 * 4) / std::pow(4 * 7 * 255, 4) : 199);
  }
}

// On a ramp to the right, a test is whether its first point lies to the left: 8 < 9, 4 < 7, -11 < -8, 7 < 12, 2 < 2,
// 1 < 1, -2 < -2, -13 < -11. Turned by 90 degrees, it is whether that point lies lower.
TEST_F(DetectTest, OrbComparesThePixelsOfItsPattern) {
  Picture ramp({96, 96}, KEPO_MATRIX_8U);
  for (int i = 0; i < 96 * 96; ++i) ramp[i] = 2 * (i % 96);
  Detection found(Detection::orb(), 2);
  // Unlike SURF, ORB takes the angle of a given keypoint as it is, so one place with two angles
  // gives two descriptors.
  found.give({{48, 48, 31, 0, 0, 0, 0}, {48, 48, 31, 90, 0, 0, 0}});
  ASSERT_EQ(found.run(handle, ramp), 0);
  // The first test is the lowest bit. Tests one to four and the eighth hold, which sets bits 0 to
  // 3 and bit 7.
  EXPECT_EQ(found.descriptors[0], 0b10001111);
  // A descriptor has 32 bytes, so this is the first byte of the second keypoint.
  EXPECT_EQ(found.descriptors[32], 0b00001110);
}

TEST_F(DetectTest, GivenKeypointsAreDescribedAsTheyWereWhenFound) {
  const Picture scene = drawScene(kSide);
  Param enlarging = Detection::orb();
  enlarging.orb.firstLevel = 2;
  enlarging.orb.scoreType = 1;
  for (const Param &param : {Detection::surf(), Detection::orb(), enlarging}) {
    Detection found(param, 300), again(param, 310);
    ASSERT_EQ(found.run(handle, scene), 0);
    std::vector<FoundPoint> given;
    Ints rows;
    for (int i = 0; i < found.count(); ++i) {
      const FoundPoint &p = found.points[i];
      // ORB drops given keypoints that are closer than 31 pixels to an edge. They are left out
      // here, so that the numbers of both runs can be compared.
      if (std::min(p.x, p.y) >= 31 && std::max(p.x, p.y) < kSide - 31) given.push_back(p), rows.push_back(i);
    }
    again.give(given, 3);
    ASSERT_EQ(again.run(handle, scene), 0);
    ASSERT_EQ(again.count(), int(rows.size()));
    ASSERT_GT(again.count(), 50);
    // Row i must belong to the i-th given keypoint. ORB orders its results by level, but the
    // points found are in that order already.
    for (int i = 0; i < again.count(); ++i) ASSERT_EQ(again.distance(i, found, rows[i]), 0) << i;
    expectNoAllocationOnceWarm([&] { return found.run(handle, scene); });
  }
}

TEST_F(DetectTest, GivenKeypointsThatCannotBeDescribedAreDropped) {
  const Picture scene = drawScene(kSide);
  const auto kept = [&](const Param &param, std::vector<FoundPoint> given) {
    // The class id serves as a tag: it comes through unchanged and tells which of the given points
    // were kept.
    for (size_t i = 0; i < given.size(); ++i) given[i].classId = i;
    Detection found(param, given.size());
    found.give(given);
    EXPECT_EQ(found.run(handle, scene), 0);
    Ints ids;
    for (int i = 0; i < found.count(); ++i) ids.push_back(found.points[i].classId);
    return ids;
  };
  const auto at = [](float x, float size, float octave) { return FoundPoint{x, 100, size, 10, 1, octave, 0}; };
  // Kept are number 1 and number 7, which shows that x = 0 and a size of 7.5 are still allowed. A
  // size of 7.4, one of 400, negative sizes, NaN and places far outside are not.
  EXPECT_EQ(kept(Detection::surf(), {at(kNan, 20, 0), at(90, 20, 0), at(90, 7.4f, 0), at(90, 1e30f, 0),
                                     at(-1e30f, 20, 0), at(90, 400, 0), at(90, -20, 0), at(0, 7.5f, 0)}),
            (Ints{1, 7}));
  // The order of the result is by octave, and within an octave as given: 0 and 8, then 2, then 1.
  // In a picture of 200 pixels x = 31 is kept, while 30.9 and 169 are too close to an edge.
  EXPECT_EQ(kept(Detection::orb(), {at(90, 31, 0), at(90, 31, 2), at(90, 31, 1), at(30.9f, 31, 0), at(169, 31, 0),
                                    at(90, 31, -1), at(90, 31, 3e9f), at(90, kInfinity, 0), at(31, 31, 0)}),
            (Ints{0, 8, 2, 1}));
}

TEST_F(DetectTest, TinyPicturesAndExtremeSettingsAreSurvived) {
  const int counts[] = {1, 2, 3, 40, INT32_MAX};
  const float factors[] = {0, 1.5f, 3e38f, kInfinity}, numbers[] = {0, 1, 8, 15, 40, 63, -5, 3e9f, -1e30f, kNan};
  const auto any = [this](const auto &values) { return values[random() % std::size(values)]; };
  for (int round = 0; round < 300; ++round) {
    const int sides[] = {1, 2, 8, 22, 40, 63, 70};
    Picture picture({any(sides), any(sides)}, KEPO_MATRIX_8U);
    for (uint8_t &pixel : picture.values) pixel = random();
    Param param = round % 2 ? Detection::orb() : Detection::surf(random() % 2, random() % 2);
    if (round % 2) {
      param.orb = {any(counts), any(factors), any(counts), 0, random() % 3 ? int(random() % 3) : INT32_MAX, 0, 0,
                   0,           any(counts)};
    } else {
      param.surf = {0, any(counts), any(counts), param.surf.extended, param.surf.upright};
    }
    Detection found(param, 20);
    std::vector<FoundPoint> given(20);
    for (FoundPoint &p : given) p = {any(numbers), any(numbers), any(numbers), any(numbers), 0, any(numbers), 3e9f};
    // Rounds 2 and 3 of every four give keypoints, so SURF and ORB, which alternate, each run with
    // and without them.
    if (round % 4 >= 2) found.give(given);
    const int status = found.run(handle, picture);
    // Only ORB with a first level above 0 may fail, and then with -1.
    EXPECT_TRUE(status == 0 || (round % 2 && param.orb.firstLevel > 0 && status == -1)) << round;
    // A comparison with NaN is false, so this also finds a descriptor that was divided by zero.
    for (int i = 0; !found.isOrb && i < found.count() * found.length; ++i) ASSERT_LE(std::abs(found.floats(0)[i]), 1);
  }
}

// The unit's memory is warm, but the resize has its own for each thread.
TEST_F(DetectTest, OrbFailsWhenItsLevelsCannotBeResized) {
  const Picture scene = drawScene(kSide);
  Detection found(Detection::orb(), 300);
  const auto detect = [&] { return unit.FeatureDetect(scene, nullptr, found.points, nullptr, &found.param); };
  // Warms the memory of the unit, so that in the thread below the resize is what lacks memory.
  ASSERT_EQ(detect(), 0);
  int status = 0;
  std::thread([&] {
    const NoMemory noMemory;
    status = detect();
  }).join();
  EXPECT_EQ(status, -1);
  // A failed call must leave the unit fit for use.
  EXPECT_EQ(detect(), 0);
}

TEST_F(DetectTest, Refusals) {
  const Picture picture({40, 40}, KEPO_MATRIX_8U);
  Detection surf(Detection::surf(), 4), orb(Detection::orb(), 4);
  surf.param.surf.extended = 1;
  EXPECT_EQ(refusal(surf.run(handle, picture)), "KEPO_Matrix_Cols(descriptors) == 128");
  // Here extended is still 1, so the threshold is checked before the width of the descriptors. NaN
  // fails the condition because no comparison with it holds.
  surf.param.surf.threshold = kNan;
  EXPECT_EQ(refusal(surf.run(handle, picture)), "param->surf.threshold >= 0");
  EXPECT_EQ(refusal(orb.run(handle, picture, picture)), "mask == NULL");
  EXPECT_EQ(refusal(orb.run(handle, Tensor({40, 40}, KEPO_MATRIX_8U, Tensor::Index{1, 0}))),
            "KEPO_Matrix_Step(src) % KEPO_Matrix_ElementSize(src) == 0");
  orb.param.orb.scaleFactor = 1;
  EXPECT_EQ(refusal(orb.run(handle, picture)), "param->orb.scaleFactor > 1.0f || param->orb.scaleFactor == 0");
  orb.param.type = 2;
  EXPECT_EQ(orb.run(handle, picture), -1);
  // A refused call leaves the number of keypoints as it was, here the full room.
  EXPECT_EQ(orb.count(), 4);
}

struct FastTest : TensorFixture {
  // x, y and score of each corner.
  std::vector<Ints> corners(Picture &picture, int threshold, bool nonmax, int type = 2) {
    const int cols = KEPO_Matrix_Cols(picture);
    std::vector<uint8_t> work(yra::features::fastWorkBytes(cols));
    // The detector appends to this list, which is built on the unit, while the caller provides the
    // work bytes, whose number depends on the width alone.
    yra::features::KeyPointList list(unit);
    yra::features::detectFast({KEPO_Matrix_Rows(picture), cols, KEPO_MATRIX_8U, picture.values.data(), cols}, list,
                              {threshold, nonmax, work.data()}, type);
    std::vector<Ints> found;
    for (const algutils::KeyPoint &k : list) found.push_back({int(k.x), int(k.y), int(k.response)});
    return found;
  }
};

TEST_F(FastTest, ADotIsACornerOfEveryCircleUnlessItsNeighbourTies) {
  Picture picture({7, 12}, KEPO_MATRIX_8U, std::vector<uint8_t>(7 * 12, 200));
  picture[3 * 12 + 3] = 150;
  for (const int type : {0, 1, 2}) {
    // The contrast is 50 and must exceed the threshold: 49 still finds the corner and is its
    // score, 50 does not.
    EXPECT_EQ(corners(picture, 49, true, type), (std::vector<Ints>{{3, 3, 49}}));
    // A negative threshold works as 0: the flat ground, with a contrast of 0, gives no corners.
    // Without suppression the score stays 0.
    EXPECT_EQ(corners(picture, -5, false, type), (std::vector<Ints>{{3, 3, 0}}));
    EXPECT_TRUE(corners(picture, 50, true, type).empty());
  }
  EXPECT_TRUE(corners(picture, 20, true, 3).empty());
  EXPECT_TRUE(corners(picture, 300, true).empty());
  // Two neighbours with the same score suppress each other, as neither is greater. Without
  // suppression both are found.
  picture[3 * 12 + 4] = 150;
  EXPECT_TRUE(corners(picture, 20, true).empty());
  EXPECT_EQ(corners(picture, 20, false).size(), 2u);
}

// A narrow picture is measured pixel by pixel, a wide one in vectors.
TEST_F(FastTest, AStripHasTheCornersOfTheWholePicture) {
  Picture wide({60, 45}, KEPO_MATRIX_8U), strip({60, 20}, KEPO_MATRIX_8U);
  for (uint8_t &pixel : wide.values) pixel = random();
  // The strip is columns 25 to 44 of the wide picture.
  for (int i = 0; i < 60 * 20; ++i) strip[i] = wide[i / 20 * 45 + 25 + i % 20];
  for (const int type : {0, 1, 2}) {
    std::vector<Ints> expected;
    for (const Ints &corner : corners(wide, 15, false, type)) {
      // The circle needs 3 pixels on each side, so the strip's first possible column is 28 of the
      // wide picture. On the right both end at the same column.
      if (corner[0] >= 25 + 3) expected.push_back({corner[0] - 25, corner[1], 0});
    }
    EXPECT_GT(expected.size(), 20u);
    EXPECT_EQ(corners(strip, 15, false, type), expected);
  }
}

TEST_F(FastTest, NineInARowMakeACornerAndItsScoreIsTheLastThresholdThatFindsIt) {
  // Indices row * 7 + column, once around the centre at 24: 45 is row 6, column 3.
  const int circle[16] = {45, 46, 40, 34, 27, 20, 12, 4, 3, 2, 8, 14, 21, 28, 36, 44};  // in 7 x 7
  for (int start = 0; start < 16; ++start) {
    for (const int run : {8, 9}) {
      Picture picture({7, 7}, KEPO_MATRIX_8U, std::vector<uint8_t>(49, 100));
      // Even starts give a darker arc and odd ones a brighter one. The contrast is 60 but for the
      // fifth pixel, which has 31. An arc of nine cannot do without it, so the score is 31 - 1 =
      // 30.
      for (int k = 0; k < run; ++k) picture[circle[(start + k) % 16]] = 100 + (start % 2 ? 1 : -1) * (k == 4 ? 31 : 60);
      EXPECT_EQ(corners(picture, 10, true), run == 9 ? std::vector<Ints>({{3, 3, 30}}) : std::vector<Ints>()) << start;
    }
  }
}

}  // namespace
