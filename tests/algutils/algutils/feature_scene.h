// Pictures with something to find in them, and a detector's call with its results.
#pragma once

#include <array>
#include <cmath>
#include <random>

#include "algutils/include/zqyra_alg_utils.h"
#include "tests/support/array_matrix.h"

// One row of the points matrix, which is created with seven 32-bit float columns. The fields must
// stay seven floats in this order.
struct FoundPoint {
  float x, y, size, angle, response, octave, classId;
};

// Where the points of a scene land in a picture: turned by an angle about the centre, and shifted.
struct Pose {
  double degrees = 0, dx = 0, dy = 0;

  // The centre is that of the pixel grid, 2 for a side of 5. At 90 degrees the point (mid + 1,
  // mid) goes to (mid, mid + 1). The shift is added after the turn, so it is not turned itself.
  std::array<double, 2> operator()(double x, double y, int side) const {
    const double c = std::cos(degrees * M_PI / 180), s = std::sin(degrees * M_PI / 180), mid = (side - 1) / 2.0;
    return {c * (x - mid) - s * (y - mid) + mid + dx, s * (x - mid) + c * (y - mid) + mid + dy};
  }
};

// Always the same overlapping bright and dark spots, drawn in a pose.
inline ArrayMatrix<uint8_t> drawScene(int side, const Pose &pose = {}) {
  // The fixed seed and four draws per spot, whatever the pose, keep the spots alike in all
  // pictures of one side.
  std::mt19937 random(7);
  std::vector<float> light(side * side, 128);
  for (int spot = 0; spot < side * side / 120; ++spot) {
    const double sceneX = random() % (16 * side) / 16.0, sceneY = random() % (16 * side) / 16.0;
    const auto [cx, cy] = pose(sceneX, sceneY, side);
    // The cast comes before the subtraction because the generator is unsigned and would wrap below
    // zero. Depth runs from -80 to 80, radius from 2 to 6.9.
    const double radius = 2 + random() % 50 / 10.0, depth = static_cast<int>(random() % 161) - 80;
    // A spot fades from full at radius - 1 to nothing at radius + 1, at most 7.9 from its centre,
    // so this window holds it whole. A larger radius needs a larger window.
    for (int y = std::max(0.0, cy - 8); y < std::min<double>(side, cy + 9); ++y) {
      for (int x = std::max(0.0, cx - 8); x < std::min<double>(side, cx + 9); ++x)
        light[y * side + x] += depth * std::clamp((radius - std::hypot(x - cx, y - cy)) / 2 + 0.5, 0.0, 1.0);
    }
  }
  ArrayMatrix<uint8_t> picture({side, side}, KEPO_MATRIX_8U);
  // Overlapping spots can add up to values outside a byte, so the sum is kept in float and clamped
  // once at the end.
  for (int i = 0; i < side * side; ++i) picture[i] = std::clamp(std::lround(light[i]), 0l, 255l);
  return picture;
}

struct Detection {
  using Param = zqyra_alg_utils_feature_detect_param_tag;

  static Param surf(bool extended = false, bool upright = false) {
    return {ZQYRA_ALG_UTILS_FEATURE_TYPE_SURF, 0, {}, {{100, 3, 2, extended, upright}}};
  }
  static Param orb() {
    Param param{ZQYRA_ALG_UTILS_FEATURE_TYPE_ORB, 0, {}, {}};
    param.orb = {};
    return param;
  }

  // points and descriptors get the given number of rows. The type decides the descriptor: 32 bytes
  // for ORB, 64 or 128 floats for SURF.
  Detection(const Param &given, int rows)
      : param(given),
        isOrb(param.type == ZQYRA_ALG_UTILS_FEATURE_TYPE_ORB),
        length(isOrb                 ? 32
               : param.surf.extended ? 128
                                     : 64),
        points({rows, 7}, KEPO_MATRIX_32F),
        descriptors({rows, length}, isOrb ? KEPO_MATRIX_8U : KEPO_MATRIX_32F) {}

  int run(void *handle, kepo_matrix_t picture, kepo_matrix_t mask = nullptr) {
    return ZQYRA_ALG_Utils_FeatureDetect(handle, picture, mask, points, descriptors, &param);
  }
  // Nothing checks the room: firstRow plus the number of points must fit the rows given to the
  // constructor. The flag stays set for later runs.
  void give(const std::vector<FoundPoint> &given, int firstRow = 0) {
    std::copy(given.begin(), given.end(), points.values.begin() + firstRow);
    points.activate(firstRow, given.size());
    param.useProvidedKeypoints = 1;
  }
  int count() const { return points.activeRows(); }
  // For SURF only. The matrix keeps its elements as bytes, so the cast comes first and the row
  // offset then counts floats.
  const float *floats(int row) const {
    return reinterpret_cast<const float *>(descriptors.values.data()) + row * length;
  }

  // The bits that differ, or the Euclidean distance.
  double distance(int row, const Detection &other, int otherRow) const {
    double sum = 0;
    for (int i = 0; i < length; ++i) {
      if (isOrb) {
        sum += __builtin_popcount(descriptors[row * length + i] ^ other.descriptors[otherRow * length + i]);
      } else {
        const double difference = floats(row)[i] - other.floats(otherRow)[i];
        sum += difference * difference;
      }
    }
    return isOrb ? sum : std::sqrt(sum);
  }

  // Members are initialised in this order, and isOrb, length and the matrices each use earlier
  // ones, so it must not change.
  Param param;
  const bool isOrb;
  const int length;
  ArrayMatrix<FoundPoint> points;
  ArrayMatrix<uint8_t> descriptors;
};
