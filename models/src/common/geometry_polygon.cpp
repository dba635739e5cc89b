// Polygons: the point test, the rotated rectangle of least area, and the union as a convex hull.
#define ALG_LOG_TAG "_common-od"
#include <algorithm>
#include <cmath>
#include <limits>

#include "algutils/include/numbers.h"
#include "models/src/common/geometry.h"
#include "models/src/common/log.h"

// The steps of the fitting are told to whoever follows the segmentation.
#define LOG_STEP(...) DROV_LOG("drov_os", ZQYRA_ALG_LOG_INFO, "Info", __VA_ARGS__)

namespace {

constexpr float kEpsilon = 1e-6f;

struct Point {
  float x, y;
};

// With room for the points of two polygons.
class Points {
 public:
  int size() const { return size_; }
  void add(Point point) { points_[size_++] = point; }
  const Point &operator[](int i) const { return points_[i]; }
  Point *begin() { return points_; }
  Point *end() { return points_ + size_; }
  const Point *begin() const { return points_; }
  const Point *end() const { return points_ + size_; }

 private:
  Point points_[2 * DROV_POLYGON_MAX_POINTS] = {};
  int size_ = 0;
};

struct RotatedRect {
  Point centre;
  float width, height;
  float degrees;
};

// How far rounding may have moved a corner of a rectangle that was fitted to points in the picture.
float roundingIn(Point picture) {
  return 5e-7f * std::max(picture.x, picture.y);
}

// Between the coordinates of polygons and pixels.
class Axes {
 public:
  Axes(uint32_t type, int32_t width, int32_t height)
      : picture_{static_cast<float>(width), static_cast<float>(height)},
        inPixels_(type == ZQYRA_AXIS_COORDINATE_NORM_NO),
        grid_(type == ZQYRA_AXIS_COORDINATE_NORM_1024 ? yra::models::kGrid : yra::models::kFineGrid) {}

  Point picture() const { return picture_; }

  void read(const zqyra_alg_polygon_t &polygon, Points &points) const {
    const Point scale = inPixels_ ? Point{1, 1} : Point{picture_.x / grid_, picture_.y / grid_};
    for (uint32_t i = 0; i < polygon.point_num; ++i)
      points.add({polygon.points[i].x * scale.x, polygon.points[i].y * scale.y});
  }

  void write(const Points &points, zqyra_alg_polygon_t &polygon) const {
    polygon.point_num = points.size();
    for (int i = 0; i < points.size(); ++i)
      polygon.points[i] = {back(points[i].x, picture_.x), back(points[i].y, picture_.y)};
  }

 private:
  // Drops the fraction, but not a whole pixel that is missing a hair.
  int16_t back(float pixels, float size) const {
    pixels += roundingIn(picture_);
    const float value = inPixels_ ? pixels : pixels * grid_ / size;
    return yra::saturate<int16_t>(std::clamp(value, 0.0f, (inPixels_ ? size : grid_) - 1));
  }

  Point picture_;
  bool inPixels_;
  float grid_;
};

Points withoutDuplicates(const Points &points) {
  Points distinct;
  for (const Point point : points) {
    const auto isSame = [=](Point p) {
      return std::abs(p.x - point.x) < kEpsilon && std::abs(p.y - point.y) < kEpsilon;
    };
    if (std::none_of(distinct.begin(), distinct.end(), isSame)) distinct.add(point);
  }
  return distinct;
}

// Whether the hull goes on from p to the candidate rather than to q. Of points in a line it takes the farthest.
bool isBetterNext(Point p, Point q, Point candidate) {
  const double turn =
      (double{q.y} - p.y) * (double{candidate.x} - q.x) - (double{q.x} - p.x) * (double{candidate.y} - q.y);
  if (turn != 0) return turn < 0;
  return std::hypot(candidate.x - p.x, candidate.y - p.y) > std::hypot(q.x - p.x, q.y - p.y);
}

// By the Jarvis march, from the leftmost point on.
Points convex_hull_points(const Points &all) {
  if (all.size() <= 2) return all;
  const Points points = withoutDuplicates(all);
  if (points.size() <= 2) return points;
  const auto isLeftOf = [](Point a, Point b) { return a.x < b.x || (a.x == b.x && a.y < b.y); };
  const auto start = static_cast<int>(std::min_element(points.begin(), points.end(), isLeftOf) - points.begin());
  Points hull;
  int p = start;
  do {
    hull.add(points[p]);
    int q = (p + 1) % points.size();
    for (int i = 0; i < points.size(); ++i) {
      if (isBetterNext(points[p], points[q], points[i])) q = i;
    }
    p = q;
  } while (p != start && hull.size() < points.size());
  return hull;
}

// The rectangle around the points that has a side along this unit vector.
RotatedRect boundsAlong(Point u, const Points &points) {
  constexpr float kHuge = std::numeric_limits<float>::max();
  Point low{kHuge, kHuge}, high{-kHuge, -kHuge};
  for (const Point p : points) {
    const Point projected{p.x * u.x + p.y * u.y, p.y * u.x - p.x * u.y};
    low = {std::min(low.x, projected.x), std::min(low.y, projected.y)};
    high = {std::max(high.x, projected.x), std::max(high.y, projected.y)};
  }
  const Point middle{(low.x + high.x) / 2, (low.y + high.y) / 2};
  return {{middle.x * u.x - middle.y * u.y, middle.x * u.y + middle.y * u.x},
          high.x - low.x,
          high.y - low.y,
          static_cast<float>(std::atan2(double{u.y}, double{u.x}) * 180 / M_PI)};
}

// Its angle is from 0 to 90 degrees.
RotatedRect min_area_rect(const Points &points) {
  const Points hull = convex_hull_points(points);
  RotatedRect best = boundsAlong({1, 0}, points);
  float least = std::numeric_limits<float>::max();
  for (int i = 0; hull.size() > 2 && i < hull.size(); ++i) {
    const Point next = hull[(i + 1) % hull.size()], edge{next.x - hull[i].x, next.y - hull[i].y};
    const float length = std::hypot(edge.x, edge.y);
    if (length < kEpsilon) continue;
    const RotatedRect rect = boundsAlong({edge.x / length, edge.y / length}, points);
    if (!(rect.width * rect.height < least)) continue;
    least = rect.width * rect.height;
    best = rect;
  }
  if (best.degrees <= -180) best.degrees += 360;
  if (best.degrees < 0) best.degrees += 180;
  if (best.degrees > 90) best = {best.centre, best.height, best.width, best.degrees - 90};
  return best;
}

// Turned in double precision: a quarter turn in single precision leaves corners a hair below their pixel.
Points rotated_rect_corners(const RotatedRect &rect) {
  const double cosine = std::cos(rect.degrees * M_PI / 180), sine = std::sin(rect.degrees * M_PI / 180);
  const float w = rect.width / 2, h = rect.height / 2;
  Points corners;
  for (const Point p : {Point{-w, h}, Point{w, h}, Point{w, -h}, Point{-w, -h}}) {
    corners.add({static_cast<float>(rect.centre.x + p.x * cosine - p.y * sine),
                 static_cast<float>(rect.centre.y + p.x * sine + p.y * cosine)});
  }
  const auto isLower = [](Point a, Point b) { return std::abs(a.y - b.y) < kEpsilon ? a.x < b.x : a.y > b.y; };
  std::rotate(corners.begin(), std::min_element(corners.begin(), corners.end(), isLower), corners.end());
  return corners;
}

// A side of the picture: the line on which x, or y, is `at`.
struct Border {
  bool isVertical;
  float at;
  bool keepsBelow;

  // 1 inside, -1 outside, and 0 on the line or within its rounding.
  int sideOf(Point p, float rounding) const {
    const float value = isVertical ? p.x : p.y, inside = keepsBelow ? at - value : value - at;
    return (inside > rounding) - (inside < -rounding);
  }
};

Point axis_line_intersection(Point a, Point b, const Border &border) {
  if (border.isVertical) return {border.at, a.y + (border.at - a.x) / (b.x - a.x) * (b.y - a.y)};
  return {a.x + (b.x - a.x) * (border.at - a.y) / (b.y - a.y), border.at};
}

// By Sutherland and Hodgman.
Points clip_polygon(Points points, Point picture) {
  const float rounding = roundingIn(picture);
  for (const Border border :
       {Border{true, 0, false}, {true, picture.x, true}, {false, 0, false}, {false, picture.y, true}}) {
    Points kept;
    for (int i = 0; i < points.size(); ++i) {
      const Point before = points[(i + points.size() - 1) % points.size()], point = points[i];
      const int from = border.sideOf(before, rounding), to = border.sideOf(point, rounding);
      if (from * to < 0) kept.add(axis_line_intersection(before, point, border));
      if (to >= 0) kept.add(point);
    }
    points = kept;
  }
  return points;
}

void logPoints(const char *title, const Points &points) {
  LOG_STEP("%s:\n", title);
  for (const Point p : points) LOG_STEP("(%f,%f)\n", p.x, p.y);
}

bool isAxisType(uint32_t type) {
  return type >= ZQYRA_AXIS_COORDINATE_NORM_1024 && type <= ZQYRA_AXIS_COORDINATE_NORM_NO;
}

}  // namespace

int utils_pt_in_polygon(const zqyra_alg_polygon_t *polygon, float x, float y) {
  DROV_REQUIRE(polygon != NULL, "utils_pt_in_polygon polygon is null");
  DROV_REQUIRE(polygon->point_num <= DROV_POLYGON_MAX_POINTS, "utils_pt_in_polygon too many points");
  bool inside = false;
  for (uint32_t i = 0, before = polygon->point_num - 1; i < polygon->point_num; before = i++) {
    const zqyra_point_tag a = polygon->points[i], b = polygon->points[before];
    if ((a.y > y) != (b.y > y) && x < (b.x - a.x) * (y - a.y) / (b.y - a.y) + a.x) inside = !inside;
  }
  return inside;
}

int utils_polygon2rectrotated(const zqyra_alg_polygon_t *polygon, zqyra_alg_polygon_t *rect_rotated, uint32_t axis_type,
                              int32_t width, int32_t height) {
  DROV_REQUIRE(polygon != NULL, "utils_polygon2rectrotated polygon is null");
  DROV_REQUIRE(rect_rotated != NULL, "utils_polygon2rectrotated rect_rotated is null");
  DROV_REQUIRE(polygon->point_num >= 3, "utils_polygon2rectrotated point_num < 3");
  DROV_REQUIRE(polygon->point_num <= DROV_POLYGON_MAX_POINTS, "utils_polygon2rectrotated too many points");
  DROV_REQUIRE(isAxisType(axis_type), "utils_polygon2rectrotated invalid axis_type");
  DROV_REQUIRE(width > 0 && height > 0, "utils_polygon2rectrotated invalid width/height");

  const Axes axes(axis_type, width, height);
  Points points;
  axes.read(*polygon, points);
  const RotatedRect rect = min_area_rect(points);
  LOG_STEP("min_area_rect results: center (%f,%f),w x h(%f,%f),angle(%f)\n", rect.centre.x, rect.centre.y, rect.width,
           rect.height, rect.degrees);
  Points corners = rotated_rect_corners(rect);
  logPoints("Rotated points", corners);
  const Point picture = axes.picture();
  const auto isOutside = [=](Point p) { return p.x < 0 || p.x > picture.x || p.y < 0 || p.y > picture.y; };
  if (std::any_of(corners.begin(), corners.end(), isOutside)) {
    corners = clip_polygon(corners, picture);
    logPoints("clip_polygon", corners);
  }
  axes.write(corners, *rect_rotated);
  LOG_STEP("Rotated rectangle calculated:\n");
  for (int i = 0; i < corners.size(); ++i) LOG_STEP("(%d,%d)\n", rect_rotated->points[i].x, rect_rotated->points[i].y);
  return 0;
}

int utils_combine2polygon(const zqyra_alg_polygon_t *polygon1, const zqyra_alg_polygon_t *polygon2,
                          zqyra_alg_polygon_t *polygon_combined, uint32_t axis_type, int32_t width, int32_t height) {
  DROV_REQUIRE(polygon1 != NULL, "base_conver_combine2polygon polygon1 is null");
  DROV_REQUIRE(polygon2 != NULL, "base_conver_combine2polygon polygon2 is null");
  DROV_REQUIRE(polygon_combined != NULL, "base_conver_combine2polygon polygon_combined is null");
  DROV_REQUIRE(isAxisType(axis_type), "base_conver_combine2polygon invalid axis_type");
  DROV_REQUIRE(width > 0 && height > 0, "base_conver_combine2polygon invalid width/height");
  const uint32_t first = polygon1->point_num, second = polygon2->point_num;
  DROV_REQUIRE(first >= 3, "base_conver_combine2polygon polygon1 point_num < 3");
  DROV_REQUIRE(second >= 3, "base_conver_combine2polygon polygon2 point_num < 3");
  DROV_REQUIRE(std::max(first, second) <= DROV_POLYGON_MAX_POINTS, "base_conver_combine2polygon too many points");

  const Axes axes(axis_type, width, height);
  Points points;
  axes.read(*polygon1, points);
  axes.read(*polygon2, points);
  const Points hull = convex_hull_points(points);
  if (hull.size() < 3) DROV_FAIL(DROV_FAILED, "Polygon union result has less than 3 points: %d", hull.size());
  if (hull.size() > DROV_POLYGON_MAX_POINTS)
    DROV_FAIL(DROV_FAILED, "Polygon union result has %d points\n", hull.size());
  axes.write(hull, *polygon_combined);
  LOG_STEP("Polygon union calculated: input1 points(%d), input2 points(%d), output points(%d)\n", first, second,
           hull.size());
  return 0;
}
