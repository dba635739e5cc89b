/*
 * Computes ORB keypoints and their binary descriptors over a scale pyramid. Keypoints are either
 * detected level by level or read from the caller and sorted by level; both ways leave one list
 * grouped by level, with coordinates in source pixels. Description relies on that grouping,
 * because it smooths a level in place when its first keypoint comes up. Detection, scores and
 * angles use the unsmoothed pixels, so they must be finished before any description starts.
 */
#include "algutils/src/algutils/acc_unit/c/features/Orb_c.h"

#include <utility>

#include "algutils/include/numbers.h"
#include "algutils/src/algutils/acc_unit/c/features/Fast_c.h"
#include "algutils/src/algutils/acc_unit/c/features/OrbPattern_c.h"
#include "algutils/src/algutils/acc_unit/c/features/OrbPyramid_c.h"

namespace yra::features {
namespace {

constexpr int kHalfPatch = kOrbPatch / 2;
// By row, half the width of the round patch. It is the same by column.
constexpr int kUmax[kHalfPatch + 1] = {15, 15, 15, 15, 14, 14, 14, 13, 13, 12, 11, 10, 9, 8, 6, 3};

constexpr int kHarrisScore = 0;

struct KeypointResponseGreater {
  bool operator()(const KeyPoint &a, const KeyPoint &b) const { return a.response > b.response; }
};

// Of the keypoints from `first` on, those near the edge of the picture go.
void filterKeypointsByBorder(KeyPointList &keypoints, int first, const Mat &image) {
  keypoints.removeIf(
      [&](const KeyPoint &k) {
        // Written as the negation of "inside", so that a NaN coordinate, which fails every
        // comparison, goes too. With 100 columns, x may run from 31 to just below 69.
        return !(k.x >= kOrbEdge && k.x < image.cols - kOrbEdge && k.y >= kOrbEdge && k.y < image.rows - kOrbEdge);
      },
      first);
}

// Of the keypoints from `first` on, the strongest `count` stay, in any order, and all that tie with the last of them.
void retainBestKeypoints(KeyPointList &keypoints, int first, int64_t count) {
  if (keypoints.size() - first <= count) return;
  // Without this, `last` would point before the first keypoint of the range.
  if (count == 0) return keypoints.resize(first);
  KeyPoint *const last = keypoints.begin() + first + count - 1;
  std::nth_element(keypoints.begin() + first, last, keypoints.end(), KeypointResponseGreater());
  // The partial sort leaves nothing stronger than `weakest` behind position `count`, so only that
  // tail is searched. Responses 9, 7, 7, 5 with a count of 2 keep 9, 7, 7: the result may exceed
  // the count.
  keypoints.removeIf([weakest = last->response](const KeyPoint &k) { return k.response < weakest; }, first + count);
}

// The keypoints that each level may have: a geometric series, and the rest for the last level.
class LevelBudgets {
 public:
  explicit LevelBudgets(const OrbParam &param)
      : factor_(static_cast<float>(1 / static_cast<double>(param.scaleFactor))),
        share_(param.nfeatures * (1 - factor_) / (1 - static_cast<float>(std::pow(double{factor_}, param.nlevels)))),
        left_(param.nfeatures),
        levels_(param.nlevels) {}

  // To be called once per level, from the first on. 500 features, a scale factor of 1.2 and 8
  // levels give 109, 90, 75, 63, 52, 44 and 36, and the last level gets the remaining 31. Rounding
  // may use up more than there is, hence the floor of zero.
  int64_t next() {
    if (--levels_ == 0) return std::max<int64_t>(left_, 0);
    const int budget = roundTo<int32_t>(std::exchange(share_, share_ * factor_));
    left_ -= budget;
    return budget;
  }

 private:
  const float factor_;
  float share_;
  int64_t left_;
  int levels_;
};

const uint8_t *pixelAt(const Mat &image, float x, float y) {
  return image.row(roundTo<int32_t>(y)) + roundTo<int32_t>(x);
}

// Over 7 x 7 pixels, with Sobel gradients.
float harrisScore(const uint8_t *centre, int64_t step) {
  // Integers suffice: a gradient is at most 4 * 255 = 1020, and 49 squares of it make about 51
  // million. The gradients read one pixel beyond the window, so four pixels around the centre must
  // exist.
  int xx = 0, yy = 0, xy = 0;
  for (int r = -3; r <= 3; ++r) {
    for (const uint8_t *p = centre + r * step - 3, *const end = p + 7; p != end; ++p) {
      const int dx = 2 * (p[1] - p[-1]) + (p[1 - step] - p[-1 - step]) + (p[1 + step] - p[-1 + step]);
      const int dy = 2 * (p[step] - p[-step]) + (p[step - 1] - p[-step - 1]) + (p[step + 1] - p[-step + 1]);
      xx += dx * dx;
      yy += dy * dy;
      xy += dx * dy;
    }
  }
  constexpr float kScale = 3.8477533e-16f;  // (1 / (4 * 7 * 255))^4
  const float a = xx, b = yy, c = xy;
  // The determinant of the gradient matrix less 0.04 times its squared trace.
  return std::fma(-(a + b), (a + b) * 0.04f, std::fma(b, a, -(c * c))) * kScale;
}

// The direction from the centre of the round patch to the centroid of its brightness.
float centroidAngle(const uint8_t *centre, int64_t step) {
  // Moments are taken relative to the centre, so a patch of even brightness has both at zero. Rows
  // grow downwards, and so does the angle, in degrees.
  int m10 = 0, m01 = 0;
  for (int v = -kHalfPatch; v <= kHalfPatch; ++v) {
    const uint8_t *const row = centre + v * step;
    for (int reach = kUmax[std::abs(v)], u = -reach; u <= reach; ++u) {
      m10 += u * row[u];
      m01 += v * row[u];
    }
  }
  return atan2deg(m01, m10);
}

void detectOrbKeypoints(const OrbPyramid &pyramid, const OrbParam &param, KeyPointList &keypoints) {
  LevelBudgets budgets(param);
  for (int level = 0; level < pyramid.size(); ++level) {
    const Mat &image = pyramid[level].image;
    const float scale = pyramid[level].scale;
    const int first = keypoints.size();
    const int64_t budget = budgets.next();
    detectFast16(image, keypoints, {param.fastThreshold, true, pyramid.fastWork()});
    filterKeypointsByBorder(keypoints, first, image);
    if (param.scoreType == kHarrisScore) {
      // Twice the budget survives the FAST score, so that the Harris score, which replaces it, has
      // a choice to make.
      retainBestKeypoints(keypoints, first, 2 * budget);
      for (KeyPoint *k = keypoints.begin() + first; k != keypoints.end(); ++k)
        k->response = harrisScore(pixelAt(image, k->x, k->y), image.step);
    }
    retainBestKeypoints(keypoints, first, budget);
    for (KeyPoint *k = keypoints.begin() + first; k != keypoints.end(); ++k) {
      // The angle needs level coordinates, so it is taken before the next statement turns them
      // into source coordinates.
      const float angle = centroidAngle(pixelAt(image, k->x, k->y), image.step);
      *k = {k->x * scale, k->y * scale, kOrbPatch * scale, angle, k->response, level, k->class_id};
    }
  }
}

// An empty list still gives one level. The sum is 64 bits wide, since the octave comes from the
// caller and may be the largest int.
int64_t levelsOf(const KeyPointList &keypoints) {
  int deepest = 0;
  for (const KeyPoint &k : keypoints) deepest = std::max(deepest, k.octave);
  return int64_t{deepest} + 1;
}

// By level, and within each in their order. Keypoints of a level that the pyramid lacks go.
void groupByLevel(const OrbPyramid &pyramid, KeyPointList &keypoints) {
  // Must come first, as the octave is used as an index below.
  keypoints.removeIf([&](const KeyPoint &k) { return k.octave < 0 || k.octave >= pyramid.size(); });
  const int count = keypoints.size();
  for (const KeyPoint &k : keypoints) ++pyramid[k.octave].keypoints;
  // From here on a level's number is the place of its next keypoint, in a second list behind the first.
  for (int level = 0, place = count; level < pyramid.size(); ++level)
    place += std::exchange(pyramid[level].keypoints, place);
  keypoints.resize(2 * count);
  // Octaves 1, 0, 1 give level 0 the place 3 and level 1 the place 4, so the three keypoints go to
  // 4, 3 and 5.
  for (int i = 0; i < count; ++i) keypoints[pyramid[keypoints[i].octave].keypoints++] = keypoints[i];
  std::copy_n(keypoints.begin() + count, count, keypoints.begin());
  keypoints.resize(count);
}

void describe(const OrbLevel &level, const KeyPoint &keypoint, uint8_t *descriptor) {
  constexpr int kTests = std::size(kOrbPattern);
  const float toLevel = 1 / level.scale, radians = keypoint.angle * kRadiansPerDegree;
  const float a = std::cos(radians), b = std::sin(radians);
  int32_t offsets[kTests][2];
  for (int test = 0; test < kTests; ++test) {
    for (int i = 0; i < 2; ++i) {
      const float x = kOrbPattern[test][i][0], y = kOrbPattern[test][i][1];
      // Each test point is turned by the keypoint's angle and rounded to a pixel, then stored as a
      // distance in bytes from the centre.
      offsets[test][i] =
          roundTo<int16_t>(std::fma(b, x, a * y)) * level.image.step + roundTo<int16_t>(std::fma(a, x, -(b * y)));
    }
  }
  // A provided keypoint was checked against the source only. On a coarse level it can lie nearer
  // to the edge, and its patch then reads the mirrored frame.
  const uint8_t *const centre = pixelAt(level.image, keypoint.x * toLevel, keypoint.y * toLevel);
  for (int test = 0; test < kTests; test += 8) {
    int byte = 0;
    // A bit is set when the first point is darker than the second; the first test of eight fills
    // the lowest bit.
    for (int bit = 0; bit < 8; ++bit) byte |= (centre[offsets[test + bit][0]] < centre[offsets[test + bit][1]]) << bit;
    *descriptor++ = byte;
  }
}

// The keypoints are grouped by level; a level without one is not smoothed.
void describeAll(const OrbPyramid &pyramid, const KeyPointList &keypoints, const Mat &descriptors) {
  for (int i = 0; i < keypoints.size(); ++i) {
    const int level = keypoints[i].octave;
    if (i == 0 || keypoints[i - 1].octave != level) pyramid.smooth(level);
    describe(pyramid[level], keypoints[i], descriptors.row(i));
  }
}

}  // namespace

int computeOrbDescriptors(AlgUtilsACCUnit &unit, const OrbParam &param, const FeatureCall &call) {
  // The tables for the round patch and the frame of the pyramid hold for these values alone.
  if (param.patchSize != kOrbPatch || param.edgeThreshold != kOrbEdge || param.wta_k != 2) return -1;
  const Mat source = readPlane(call.src);
  const FeatureResults results(call);
  KeyPointList keypoints(unit);
  if (!source.data || !results) return -1;
  if (call.useProvidedKeypoints && !readKeypoints(call.keypoints, keypoints)) return -1;
  filterKeypointsByBorder(keypoints, 0, source);

  OrbPyramid pyramid(source, param, call.useProvidedKeypoints ? levelsOf(keypoints) : param.nlevels);
  if (!pyramid.build(unit)) return -1;
  if (call.useProvidedKeypoints) {
    groupByLevel(pyramid, keypoints);
  } else {
    detectOrbKeypoints(pyramid, param, keypoints);
  }
  // Cut before describing, so that no descriptor row beyond the capacity is written. The list is
  // cut at its end, so the highest levels lose keypoints first.
  keypoints.resize(std::min(keypoints.size(), results.capacity()));
  if (results.descriptors().data) describeAll(pyramid, keypoints, results.descriptors());
  results.publish(keypoints);
  return 0;
}

}  // namespace yra::features
