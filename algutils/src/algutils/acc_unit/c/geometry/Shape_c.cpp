// The rectangles around a shape: the upright one, and the turned one of least area.
#include <algorithm>
#include <cmath>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/numbers.h"
#include "algutils/src/algutils/common/filter/planes.h"
#include "algutils/src/algutils/common/geometry/point_list.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace {

using Point = zqyra_alg_utils_point2f_tag;
using RotatedRect = zqyra_alg_utils_rotated_rect_tag;

struct Bounds {
  KEPO_Point_t low{INT32_MAX, INT32_MAX}, high{INT32_MIN, INT32_MIN};

  bool empty() const { return low.x > high.x; }
  void include(int32_t x, int32_t y) {
    low = {std::min(low.x, x), std::min(low.y, y)};
    high = {std::max(high.x, x), std::max(high.y, y)};
  }
};

Bounds boundsOfPoints(const uint8_t *points, int64_t count) {
  Bounds bounds;
  for (int64_t i = 0; i < count; ++i) {
    const auto point = yra::load<KEPO_Point_t>(points + i * sizeof(KEPO_Point_t));
    bounds.include(point.x, point.y);
  }
  return bounds;
}

// The first and the last byte other than 0 from `begin` up to `end`; without one, end and begin - 1. Neighbouring bytes
// are skipped in words.
int firstSet(const uint8_t *row, int64_t step, int begin, int end) {
  while (step == 1 && end - begin >= 8 && yra::load<uint64_t>(row + begin) == 0) begin += 8;
  while (begin < end && row[begin * step] == 0) ++begin;
  return begin;
}
int lastSet(const uint8_t *row, int64_t step, int begin, int end) {
  while (step == 1 && end - begin >= 8 && yra::load<uint64_t>(row + end - 8) == 0) end -= 8;
  while (begin < end && row[(end - 1) * step] == 0) --end;
  return end - 1;
}

// From the right, a row is read only as far as it could widen the box.
Bounds boundsOfMask(const yra::MatrixView<const uint8_t> &mask) {
  Bounds bounds;
  for (int y = 0; y < mask.rows(); ++y) {
    const int first = firstSet(mask.row(y), mask.step(1), 0, mask.cols());
    if (first == mask.cols()) continue;
    bounds.include(first, y);
    bounds.include(lastSet(mask.row(y), mask.step(1), bounds.high.x + 1, mask.cols()), y);
  }
  return bounds;
}

struct Edge {
  int64_t x, y;
};

// Exact: the coordinates are whole numbers of up to 32 bits.
Edge edgeBetween(const Point &from, const Point &to) {
  return {static_cast<int64_t>(to.x) - static_cast<int64_t>(from.x),
          static_cast<int64_t>(to.y) - static_cast<int64_t>(from.y)};
}

bool turnsClockwise(const Edge &a, const Edge &b) {
  return __int128{a.x} * b.y < __int128{a.y} * b.x;
}

// The corners of the convex hull, from the first point in the order of x and y, and clockwise when y points up. Sorts
// the points; the hull needs room for twice as many. Answers the number of corners.
int convexHull(Point *points, int count, Point *hull) {
  std::sort(points, points + count, [](Point a, Point b) { return a.x < b.x || (a.x == b.x && a.y < b.y); });
  count = std::unique(points, points + count, [](Point a, Point b) { return a.x == b.x && a.y == b.y; }) - points;
  int size = 0;
  const auto isCorner = [](const Point &a, const Point &b, const Point &c) {
    return turnsClockwise(edgeBetween(a, b), edgeBetween(b, c));
  };
  const auto extend = [&](const Point &next, int chainStart) {
    while (size - chainStart >= 2 && !isCorner(hull[size - 2], hull[size - 1], next)) --size;
    hull[size++] = next;
  };
  for (int i = 0; i < count; ++i) extend(points[i], 0);
  for (int i = count - 2, rightmost = size - 1; i >= 0; --i) extend(points[i], rightmost);
  return std::max(size - 1, 1);  // the way back ends on the first corner
}

Point operator-(const Point &a, const Point &b) {
  return {a.x - b.x, a.y - b.y};
}
float dot(const Point &a, const Point &b) {
  return a.x * b.x + a.y * b.y;
}
double length(const Point &a) {
  return std::sqrt(double{a.x} * a.x + double{a.y} * a.y);
}
// From the x axis towards the y axis.
template <class Vector>
Vector quarterTurns(Vector a, int turns) {
  for (int i = 0; i < turns % 4; ++i) a = {-a.y, a.x};
  return a;
}
float degreesOf(const Point &direction) {
  const auto radians = static_cast<float>(std::atan2(double{direction.y}, double{direction.x}));
  return static_cast<float>(radians * 180 / M_PI);
}

// A rectangle that touches a hull: its width lies along the base, a unit vector.
struct Frame {
  Point base;
  float width, height;
  Point left, bottom;  // the hull's corners on two of its sides

  RotatedRect toRect() const {
    const Point up = quarterTurns(base, 1);
    const float along = dot(base, left), across = dot(up, bottom), scale = 1 / dot(base, base);
    const Point corner{(along * base.x - across * base.y) * scale, (base.x * across + base.y * along) * scale};
    const Point wide{base.x * width, base.y * width}, high{up.x * height, up.y * height};
    return {corner.x + (wide.x + high.x) * 0.5f,
            corner.y + (wide.y + high.y) * 0.5f,
            static_cast<float>(length(wide)),
            static_cast<float>(length(high)),
            degreesOf(base),
            {}};
  }
};

// Rotating calipers: four lines at right angles roll around the hull, and at each stop one of them lies on an edge.
class Calipers {
 public:
  Calipers(const Point *hull, int count) : hull_(hull), count_(count) {
    const auto byX = [](Point a, Point b) { return a.x < b.x; };
    const auto byY = [](Point a, Point b) { return a.y < b.y; };
    at_[kBottom] = std::min_element(hull, hull + count, byY) - hull;
    at_[kRight] = std::max_element(hull, hull + count, byX) - hull;
    at_[kTop] = std::max_element(hull, hull + count, byY) - hull;
    at_[kLeft] = std::min_element(hull, hull + count, byX) - hull;
  }

  // Turns until the first line meets its next edge.
  Frame roll() {
    int first = 0;
    for (int side = 1; side < 4; ++side) {
      if (turnsClockwise(baseFor(side), baseFor(first))) first = side;
    }
    const Edge along = baseFor(first);
    const Point direction{static_cast<float>(along.x), static_cast<float>(along.y)};
    const auto scale = static_cast<float>(1 / length(direction));
    const Point base{direction.x * scale, direction.y * scale};
    at_[first] = (at_[first] + 1) % count_;
    return {base, dot(corner(kRight) - corner(kLeft), base), dot(corner(kTop) - corner(kBottom), quarterTurns(base, 1)),
            corner(kLeft), corner(kBottom)};
  }

 private:
  enum { kBottom, kRight, kTop, kLeft };

  Point corner(int side) const { return hull_[at_[side]]; }
  Point nextCorner(int side) const { return hull_[(at_[side] + 1) % count_]; }
  // Where the base points when this side's line lies on its next edge. The hull runs clockwise, and so against the base
  // at the bottom.
  Edge baseFor(int side) const { return quarterTurns(edgeBetween(corner(side), nextCorner(side)), 6 - side); }

  const Point *const hull_;
  const int count_;
  int at_[4];
};

RotatedRect smallestRect(const Point *hull, int count) {
  if (count <= 2) {
    const Point first = hull[0], last = hull[count - 1], span = last - first;
    return {
        (first.x + last.x) * 0.5f, (first.y + last.y) * 0.5f, static_cast<float>(length(span)), 0, degreesOf(span), {}};
  }
  Calipers calipers(hull, count);
  Frame best = calipers.roll();
  for (int i = 1; i < count; ++i) {
    const Frame frame = calipers.roll();
    if (frame.width * frame.height <= best.width * best.height) best = frame;
  }
  return best.toRect();
}

}  // namespace

int AlgUtilsACCUnit::BoundingRect(kepo_matrix_t src, zqyra_rect_tag *rect) {
  const uint32_t type = KEPO_Matrix_Type(src);
  if (type != KEPO_MATRIX_32SC2 && type != KEPO_MATRIX_8UC1) {
    ALG_LOG_WARN("Type not supported!");
    return -1;
  }
  if (type == KEPO_MATRIX_32SC2) ALG_CHECK(is_matrix_continuous(src));
  const auto view = yra::readView<uint8_t>(src);
  if (!view) return -1;
  Bounds bounds =
      type == KEPO_MATRIX_8UC1 ? boundsOfMask(view) : boundsOfPoints(view.data(), yra::filter::elementCount(src));
  if (bounds.empty()) bounds = {{0, 0}, {-1, -1}};
  const auto [low, high] = bounds;
  if (std::min({low.x, low.y}) < INT16_MIN || std::max({high.x, high.y}) > INT16_MAX) return -1;
  *rect = {{static_cast<int16_t>(low.x), static_cast<int16_t>(low.y)},
           {static_cast<int16_t>(high.x), static_cast<int16_t>(high.y)}};
  return 0;
}

int AlgUtilsACCUnit::MinAreaRect(kepo_matrix_t src, RotatedRect *rrect) {
  ALG_CHECK(is_matrix_continuous(src));
  const auto view = yra::readView<uint8_t>(src);
  const int64_t count = yra::filter::elementCount(src);
  Point *points, *hull;
  if (!view || count > INT32_MAX / 2) return -1;
  if (!yra::takeScratch(*this, yra::span(points, count), yra::span(hull, 2 * count))) return -1;
  // The points are rounded before the hull is made, so that it is convex as the calipers see it.
  for (int64_t i = 0; i < count; ++i) {
    const auto point = yra::load<KEPO_Point_t>(view.data() + i * sizeof(KEPO_Point_t));
    points[i] = {static_cast<float>(point.x), static_cast<float>(point.y)};
  }
  *rrect = smallestRect(hull, convexHull(points, static_cast<int>(count), hull));
  return 0;
}
