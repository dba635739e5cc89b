#define ALG_LOG_TAG "drov_os"
#include "models/src/os/polygon.h"

#include <algorithm>
#include <array>

#include "algutils/include/numbers.h"
#include "models/src/common/log.h"

namespace yra::models {

namespace {

using Point = zqyra_point_tag;

// Positive when b lies counterclockwise of a, seen from the origin with y upwards.
int64_t cross(Point origin, Point a, Point b) {
  return int64_t{a.x - origin.x} * (b.y - origin.y) - int64_t{a.y - origin.y} * (b.x - origin.x);
}

int64_t squaredDistance(Point a, Point b) {
  return int64_t{a.x - b.x} * (a.x - b.x) + int64_t{a.y - b.y} * (a.y - b.y);
}

double squaredDistanceToSegment(KEPO_Point_t p, KEPO_Point_t a, KEPO_Point_t b) {
  const double dx = b.x - a.x, dy = b.y - a.y, px = p.x - a.x, py = p.y - a.y;
  const double length = dx * dx + dy * dy, along = px * dx + py * dy, across = px * dy - py * dx;
  if (along <= 0) return px * px + py * py;
  if (along >= length) return (px - dx) * (px - dx) + (py - dy) * (py - dy);
  return across * across / length;
}

Point cyclic(const Polygon &polygon, uint32_t i) {
  return polygon.points[i % polygon.point_num];
}

// Two edges, by their first points, and where they meet.
struct Crossing {
  uint32_t i, j;
  Point point;
};

std::optional<Crossing> firstCrossing(const Polygon &p) {
  for (uint32_t i = 0; i < p.point_num; ++i) {
    for (uint32_t j = i + 2; j < p.point_num - (i == 0); ++j) {
      const auto point = segments_intersect(p.points[i], p.points[i + 1], p.points[j], cyclic(p, j + 1));
      if (point) return Crossing{i, j, *point};
    }
  }
  return std::nullopt;
}

// The crossing takes the place of the two ends of its edges that are nearest to it.
void cutOff(Polygon &polygon, const Crossing &crossing) {
  std::array<uint32_t, 4> ends{crossing.i, crossing.i + 1, crossing.j, (crossing.j + 1) % polygon.point_num};
  const auto rank = [&](uint32_t end) { return std::pair(squaredDistance(polygon.points[end], crossing.point), end); };
  std::sort(ends.begin(), ends.end(), [&](uint32_t a, uint32_t b) { return rank(a) < rank(b); });
  Polygon rest{};
  for (uint32_t i = 0; i < polygon.point_num; ++i) {
    if (i != ends[0] && i != ends[1]) rest.points[rest.point_num++] = polygon.points[i];
  }
  const uint32_t place = (ends[2] + 1) % rest.point_num;
  polygon = {};
  for (uint32_t i = 0; i < rest.point_num; ++i) {
    if (i == place) polygon.points[polygon.point_num++] = crossing.point;
    polygon.points[polygon.point_num++] = rest.points[i];
  }
}

bool isDegenerate(const Polygon &p) {
  for (uint32_t i = 0; i < p.point_num; ++i) {
    if (cross(p.points[i], cyclic(p, i + 1), cyclic(p, i + 2)) != 0) return false;
  }
  return true;
}

bool hull_angle_less(Point pivot, Point a, Point b) {
  const int64_t turn = cross(pivot, a, b);
  return turn != 0 ? turn > 0 : squaredDistance(pivot, a) < squaredDistance(pivot, b);
}

}  // namespace

void douglas_peucker(const KEPO_Point_t *points, int32_t count, double epsilon, std::vector<int32_t> &kept,
                     std::vector<int32_t> &pending) {
  kept.assign(1, 0);
  pending.assign(count > 1, count - 1);
  // The stretch at hand runs from the last point kept to the last one pending.
  while (!pending.empty()) {
    const int32_t first = kept.back(), last = pending.back();
    int32_t farthest = last;
    double largest = epsilon * epsilon;
    for (int32_t i = first + 1; i < last; ++i) {
      const double distance = squaredDistanceToSegment(points[i], points[first], points[last]);
      if (distance <= largest) continue;
      largest = distance;
      farthest = i;
    }
    if (farthest != last) {
      pending.push_back(farthest);
    } else {
      kept.push_back(last);
      pending.pop_back();
    }
  }
}

double polygon_abs_area(const Polygon &polygon) {
  int64_t twice = 0;
  for (uint32_t i = 0; i < polygon.point_num; ++i) twice += cross({0, 0}, polygon.points[i], cyclic(polygon, i + 1));
  return static_cast<double>(std::abs(twice)) / 2;
}

std::optional<Point> segments_intersect(Point a, Point b, Point c, Point d) {
  const auto divisor = static_cast<double>(cross(a, b, d) - cross(a, b, c));
  if (divisor == 0) return std::nullopt;
  const double t = cross(c, d, a) / divisor, u = -cross(a, b, c) / divisor;
  if (t < 0 || t > 1 || u < 0 || u > 1) return std::nullopt;
  return Point{saturate<int16_t>(a.x + t * (b.x - a.x)), saturate<int16_t>(a.y + t * (b.y - a.y))};
}

bool polygon_is_simple(const Polygon &polygon) {
  return !firstCrossing(polygon);
}

// By the Graham scan.
Polygon convex_hull_clamped(Polygon polygon, int32_t width, int32_t height) {
  if (polygon.point_num < 3) return polygon;
  Point *const begin = polygon.points, *const end =
                                           begin + std::min<uint32_t>(polygon.point_num, std::size(polygon.points));
  const Point pivot =
      *std::min_element(begin, end, [](Point a, Point b) { return std::pair(a.y, a.x) < std::pair(b.y, b.x); });
  std::sort(begin, end, [=](Point a, Point b) { return hull_angle_less(pivot, a, b); });
  Polygon hull{};
  uint32_t &size = hull.point_num;
  for (const Point *point = begin; point != end; ++point) {
    while (size >= 2 && cross(hull.points[size - 2], hull.points[size - 1], *point) <= 0) --size;
    hull.points[size++] = *point;
  }
  const auto inside = [](int32_t value, int32_t pixels) {
    return static_cast<int16_t>(std::clamp(value, 0, pixels - 1));
  };
  for (uint32_t i = 0; i < size; ++i)
    hull.points[i] = {inside(hull.points[i].x, width), inside(hull.points[i].y, height)};
  return hull;
}

Polygon repairOutline(const Polygon &outline, int32_t width, int32_t height) {
  Polygon repaired = outline;
  // Each step leaves one point less, and three points cannot cross.
  while (const std::optional<Crossing> crossing = firstCrossing(repaired)) cutOff(repaired, *crossing);
  if (!isDegenerate(repaired)) return repaired;
  DROV_LOG_WARN("Polygon is degenerate (all points collinear), using convex hull as fallback\n");
  return convex_hull_clamped(outline, width, height);
}

}  // namespace yra::models
