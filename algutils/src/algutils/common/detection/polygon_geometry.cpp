#include "algutils/src/algutils/common/detection/polygon_geometry.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "algutils/include/numbers.h"

namespace {

using Point = zqyra_alg_utils_point2f_tag;

Point operator-(Point a, Point b) {
  return {a.x - b.x, a.y - b.y};
}

float cross(Point a, Point b) {
  return a.x * b.y - b.x * a.y;
}

int sig(float value) {
  return (value > 0) - (value < 0);
}

// Clipped by one line, a convex polygon gains a point. Where rounding makes it cross the line several times, n points
// become up to n + n / 2: four clips of four points end with 19.
struct Polygon {
  int count = 0;
  Point points[20];

  void add(Point point) { points[count++] = point; }
};

Polygon movedBy(const Point *points, int n, Point origin) {
  Polygon polygon;
  for (int i = 0; i < n; ++i) polygon.add(points[i] - origin);
  return polygon;
}

// Positive when the polygon goes round counter-clockwise, with y up.
float polygon_signed_area(const Point *points, int n) {
  float twice = 0;
  for (int i = 0; i < n; ++i) twice += cross(points[i], points[i + 1 < n ? i + 1 : 0]);
  return 0.5f * twice;
}

// Keeps what is on the line from a to b and to its left.
void polygon_clip_by_line(Polygon &polygon, Point a, Point b) {
  if (polygon.count == 0) return;
  const Polygon whole = polygon;
  polygon.count = 0;
  Point from = whole.points[whole.count - 1];
  float fromSide = cross(b - a, from - a);
  for (int i = 0; i < whole.count; ++i) {
    const Point to = whole.points[i];
    const float toSide = cross(b - a, to - a);
    if (sig(fromSide) * sig(toSide) < 0) {
      const float span = toSide - fromSide;
      polygon.add({(from.x * toSide - to.x * fromSide) / span, (from.y * toSide - to.y * fromSide) / span});
    }
    if (sig(toSide) >= 0) polygon.add(to);
    from = to;
    fromSide = toSide;
  }
}

// Of the triangles that two edges form with the origin; negative when they go round in different directions.
float triangle_intersect_area(Point a, Point b, Point c, Point d) {
  const int s1 = sig(cross(a, b)), s2 = sig(cross(c, d));
  if (s1 == 0 || s2 == 0) return 0;
  if (s1 < 0) std::swap(a, b);
  if (s2 < 0) std::swap(c, d);
  const Point origin{0, 0};
  Polygon common;
  common.add(origin);
  common.add(a);
  common.add(b);
  polygon_clip_by_line(common, origin, c);
  polygon_clip_by_line(common, c, d);
  polygon_clip_by_line(common, d, origin);
  return s1 * s2 * std::abs(polygon_signed_area(common.points, common.count));
}

// Rounding may make the common area larger than one of the two.
float ratio(float common, float area1, float area2) {
  common = std::min({common, area1, area2});
  const float together = area1 + area2 - common;
  return together > 0 && common > 0 ? common / together : 0;
}

// Entry i is the sine of i degrees, entry 90 - i their cosine.
const std::array<float, 91> &sin_degree_table() {
  static const auto table = [] {
    const float pi = std::acos(-1.0f);
    std::array<float, 91> sines;
    for (int i = 0; i <= 90; ++i) sines[i] = std::sin(i * pi / 180.0f);
    return sines;
  }();
  return table;
}

// A rotated box with its angle below 90 degrees; beyond, width and height change places.
struct RotatedBox {
  explicit RotatedBox(const float box[5])
      : centre{box[0], box[1]}, halfWidth(box[2] * 0.5f), halfHeight(box[3] * 0.5f) {
    const int turned = yra::saturate<int>(box[4]) % 180;
    degrees = turned < 0 ? turned + 180 : turned;
    if (degrees >= 90) {
      degrees -= 90;
      std::swap(halfWidth, halfHeight);
    }
    sine = sin_degree_table()[degrees];
    cosine = sin_degree_table()[90 - degrees];
  }

  float area() const { return 4 * halfWidth * halfHeight; }
  float reachX() const { return halfWidth * cosine + halfHeight * sine; }
  float reachY() const { return halfWidth * sine + halfHeight * cosine; }
  // In the frame of this box.
  Point inside(Point point) const {
    const Point p = point - centre;
    return {p.x * cosine + p.y * sine, p.y * cosine - p.x * sine};
  }
  Point corner(float signX, float signY) const {
    const float x = signX * halfWidth, y = signY * halfHeight;
    return {centre.x + x * cosine - y * sine, centre.y + x * sine + y * cosine};
  }

  Point centre;
  float halfWidth, halfHeight;
  int degrees;
  float sine, cosine;
};

// Where the second box lies in the frame of the first.
struct Placement {
  Placement(const RotatedBox &a, const RotatedBox &b) {
    const Point centre = a.inside(b.centre);
    const float cosine = a.cosine * b.cosine + a.sine * b.sine, sine = std::abs(a.cosine * b.sine - a.sine * b.cosine);
    distance = {std::abs(centre.x), std::abs(centre.y)};
    reach = {b.halfWidth * cosine + b.halfHeight * sine, b.halfWidth * sine + b.halfHeight * cosine};
  }

  Point distance, reach;
};

// Whether a line along a side of the first box has the two boxes on different sides.
bool areSeparated(const RotatedBox &a, const RotatedBox &b) {
  const auto [distance, reach] = Placement(a, b);
  return distance.x >= a.halfWidth + reach.x || distance.y >= a.halfHeight + reach.y;
}

bool contains(const RotatedBox &a, const RotatedBox &b) {
  const auto [distance, reach] = Placement(a, b);
  return distance.x + reach.x <= a.halfWidth && distance.y + reach.y <= a.halfHeight;
}

// Of two boxes with the same angle.
float parallelOverlap(const RotatedBox &a, const RotatedBox &b) {
  const Point centre = a.inside(b.centre);
  const float width = std::min(centre.x + b.halfWidth, a.halfWidth) - std::max(centre.x - b.halfWidth, -a.halfWidth);
  const float height =
      std::min(centre.y + b.halfHeight, a.halfHeight) - std::max(centre.y - b.halfHeight, -a.halfHeight);
  return width > 0 && height > 0 ? width * height : 0;
}

float turnedOverlap(const RotatedBox &a, const RotatedBox &b) {
  // Next to a real box, the corners of a tiny one are lost in rounding.
  if (contains(a, b)) return b.area();
  if (contains(b, a)) return a.area();
  Polygon common;
  for (const auto &[x, y] : {Point{-1, -1}, {1, -1}, {1, 1}, {-1, 1}}) common.add(a.inside(b.corner(x, y)));
  const Point corners[] = {{-a.halfWidth, -a.halfHeight},
                           {a.halfWidth, -a.halfHeight},
                           {a.halfWidth, a.halfHeight},
                           {-a.halfWidth, a.halfHeight}};
  for (int side = 0; side < 4; ++side) polygon_clip_by_line(common, corners[side], corners[(side + 1) % 4]);
  return polygon_signed_area(common.points, common.count);
}

}  // namespace

yra::Bounds yra::boundsOf(const Point *points, int count) {
  Bounds bounds{points[0].x, points[0].x, points[0].y, points[0].y};
  for (int i = 1; i < count; ++i) {
    bounds.left = std::min(bounds.left, points[i].x);
    bounds.right = std::max(bounds.right, points[i].x);
    bounds.top = std::min(bounds.top, points[i].y);
    bounds.bottom = std::max(bounds.bottom, points[i].y);
  }
  return bounds;
}

float polygon_iou(const Point *a, const Point *b, int na, int nb) {
  if (na < 3 || nb < 3 || !yra::boundsOf(a, na).meet(yra::boundsOf(b, nb))) return 0;
  // All areas are sums over triangles that have a corner in the origin: the nearer it is, the more exact they are.
  const Polygon first = movedBy(a, na, a[0]), second = movedBy(b, nb, a[0]);
  float common = 0;
  for (int i = 0; i < na; ++i) {
    for (int j = 0; j < nb; ++j) {
      common += triangle_intersect_area(first.points[i], first.points[(i + 1) % na], second.points[j],
                                        second.points[(j + 1) % nb]);
    }
  }
  const float areaA = polygon_signed_area(first.points, na), areaB = polygon_signed_area(second.points, nb);
  return ratio((areaA < 0) != (areaB < 0) ? -common : common, std::abs(areaA), std::abs(areaB));
}

void rotated_box_bounds(const float box[5], float out[4]) {
  const RotatedBox rotated(box);
  out[0] = rotated.centre.x - rotated.reachX();
  out[1] = rotated.centre.x + rotated.reachX();
  out[2] = rotated.centre.y - rotated.reachY();
  out[3] = rotated.centre.y + rotated.reachY();
}

float rotated_box_iou(const float box1[5], const float box2[5]) {
  const RotatedBox a(box1), b(box2);
  if (std::abs(a.centre.x - b.centre.x) >= a.reachX() + b.reachX() ||
      std::abs(a.centre.y - b.centre.y) >= a.reachY() + b.reachY()) {
    return 0;
  }
  if (a.degrees == b.degrees) return ratio(parallelOverlap(a, b), a.area(), b.area());
  if (areSeparated(a, b) || areSeparated(b, a)) return 0;
  return ratio(turnedOverlap(a, b), a.area(), b.area());
}
