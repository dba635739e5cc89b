// SURF on the ARM unit: each of its own steps, and the whole beside the portable one.
#include "algutils/src/algutils/acc_unit/arm/features/surf/Surf_arm.h"
#include "tests/algutils/algutils/arm/twins.h"
#include "tests/algutils/algutils/feature_scene.h"

namespace {

using namespace algutils;
using Bytes = std::vector<uint8_t>;

// The result is a view without row padding: what is written through it lands in the vector, which
// has to outlive it.
Mat planeOf(Bytes &pixels, int rows, int cols) {
  return {rows, cols, KEPO_MATRIX_8U, pixels.data(), cols};
}

Bytes noise(size_t count, std::mt19937 &random) {
  Bytes bytes(count);
  for (uint8_t &byte : bytes) byte = random();
  return bytes;
}

TEST_F(Twins, SurfFindsTheSameKeypointsAndNearlyTheSameDescriptors) {
  const auto scene = drawScene(203);
  for (const bool upright : {false, true}) {
    // Both detections start from the same parameters, so differences come from the units.
    Detection ours(Detection::surf(false, upright), 500), theirs(ours.param, 500);
    const auto detect = [&] { return arm.FeatureDetect(scene, nullptr, ours.points, ours.descriptors, &ours.param); };
    // This call also produces the keypoints compared below, so it has to come before the
    // comparison.
    expectNoAllocationOnceWarm(detect);
    ASSERT_EQ(theirs.run(handle, scene), 0);
    ASSERT_EQ(ours.count(), theirs.count());
    // Guards against two empty or tiny results passing as equal.
    ASSERT_GT(ours.count(), 100);
    for (int i = 0; i < ours.count(); ++i) {
      const FoundPoint &a = ours.points[i], &b = theirs.points[i];
      ASSERT_LT(std::hypot(a.x - b.x, a.y - b.y), 1e-3) << i;
      // The tolerance grows with the response, while size, angle and class must agree exactly.
      EXPECT_NEAR(a.response, b.response, 1e-5 * b.response);
      EXPECT_EQ(std::tie(a.size, a.angle, a.classId), std::tie(b.size, b.angle, b.classId));
      EXPECT_LT(ours.distance(i, theirs, i), 0.05) << i;
    }
  }
  Detection orb(Detection::orb(), 1);
  EXPECT_EQ(arm.FeatureDetect(scene, nullptr, orb.points, nullptr, &orb.param), -1);
}

// Pictures of every width, down to one pixel, with given keypoints at their edges.
TEST_F(Twins, SurfStaysInsideThePicture) {
  // The low picture is described upright and the higher one with orientation.
  for (const int rows : {3, 40}) {
    expectTwins(
        [&](auto &on, Operands &make) {
          auto param = Detection::surf(false, rows == 3);
          // With given keypoints the points are an input: the first lies at the top left pixel,
          // the second in the last column and row.
          param.useProvidedKeypoints = 1;
          const Operand picture = make.input({rows, make.width}, KEPO_MATRIX_8U);
          const Operand points = make.input({2, 7}, KEPO_MATRIX_32F,
                                            Values{0, 0, 7.6, 0, 0, 0, 0, make.width - 1.0, rows - 1.0, 9, 0, 0, 0, 0});
          return on.FeatureDetect(picture, nullptr, points, make.output({2, 64}, KEPO_MATRIX_32F), &param);
        },
        0.15);
  }
}

// These directions give exact positions, so a pixel is the rounded bilinear value at its place, moved into the picture.
TEST_F(Twins, SurfWindowsAreRoundedBilinearSamples) {
  Bytes pixels = noise(30 * 37, random);
  SurfDescription job{};
  job.image = planeOf(pixels, 30, 37);
  // The second pair is 39/64 and -51/64, so offsets in half pixels give exact multiples of 1/128.
  // The two are not quite of unit length, and the expected positions use them as they are.
  for (const auto &[sine, cosine] : {std::pair{0.0f, 1.0f}, {0.609375f, -0.796875f}}) {
    for (const int side : {21, 24, 25, 47}) {
      Bytes window(side * side);
      SURFInvoker_ARM(job, nullptr).sampleOrientedPatch(window.data(), side, {20, 14, 0, 0, 0, 0, 0}, sine, cosine);
      for (int at = 0; at < side * side; ++at) {
        // Offsets count from the middle of the window: side 21 gives whole numbers from -10 to 10,
        // side 24 gives halves from -11.5 to 11.5.
        const double i = at / side - (side - 1) / 2.0, j = at % side - (side - 1) / 2.0;
        // Stopping just short of column 36 keeps the whole part at 35 at most, so the right
        // neighbour p[1] exists. The rows below stop short of 29 so that p[37] does too.
        const double x = std::clamp(20 + i * sine + j * cosine, 0.0, 36 - 0x1p-12);
        const double y = std::clamp(14 + i * cosine - j * sine, 0.0, 29 - 0x1p-12);
        const double a = x - int(x), b = y - int(y);
        const uint8_t *const p = &pixels[int(y) * 37 + int(x)];
        ASSERT_EQ(window[at], std::lround((1 - b) * ((1 - a) * p[0] + a * p[1]) + b * ((1 - a) * p[37] + a * p[38])))
            << side << ", " << at;
      }
    }
  }
}

// Weights of 8 bits cost one grey level at most, and those of 5 bits two. Whole ratios and the largest windows are the
// portable describer's.
TEST_F(Twins, SurfPatchesAreAreaMeans) {
  for (const int side : {21, 22, 25, 42, 58, 75, 100, 125, 146, 148, 604, 2666, 2668}) {
    // The white window has the largest sums, so weights that add up to too much or too little show
    // there.
    for (Bytes window : {noise(side * side, random), Bytes(side * side, 255)}) {
      // The ARM describer takes its working room for taps from the job, here two for each pixel of
      // the side.
      std::vector<AreaTap> taps(2 * side);
      SurfDescription job{};
      job.taps = taps.data();
      Bytes ours(21 * 21), theirs(21 * 21);
      SURFInvoker_ARM(job, nullptr).describePatch(planeOf(window, side, side), planeOf(ours, 21, 21));
      SURFInvoker(job, nullptr).describePatch(planeOf(window, side, side), planeOf(theirs, 21, 21));
      // Side 42 is a whole ratio and 2668 is beyond the limit, so both must match exactly; side
      // 100 may differ by one level, and 604 by two.
      const int tolerance = side % 21 == 0 || side > 2667 ? 0 : side < 148 ? 1 : 2;
      for (int i = 0; i < 21 * 21; ++i) ASSERT_NEAR(ours[i], theirs[i], tolerance) << side << ", " << i;
    }
  }
}

}  // namespace
