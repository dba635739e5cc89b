// Wall panoramas and perspective views of a fisheye lens. A ray of theirs costs roots and divisions, so only those of a
// coarse grid are traced, and the pixels between them are interpolated.
#include <algorithm>
#include <array>
#include <cmath>

#include "algutils/src/algutils/acc_unit/c/geometry/dewarp/fisheye_lens.h"

namespace yra::dewarp {
namespace {

// The cells along one side of the view. The last one ends on the last pixel, and so may be smaller.
struct Cells {
  Cells(int pixels, int cellSize) : last(pixels - 1), size(cellSize), count(std::max(1, (last + size - 1) / size)) {}

  int line(int k) const { return std::min(k * size, last); }
  int span(int cell) const { return std::max(1, line(cell + 1) - line(cell)); }
  int pixels(int cell) const { return cell + 1 < count ? size : last + 1 - line(cell); }

  int last, size, count;
};

// A cell's pixels lie in the plane through three of its corners.
struct Cell {
  Point topLeft, topRight, bottomRight;
  int width, height;  // from corner to corner
};

int64_t floorDivide(int64_t a, int64_t b) {
  return a / b - (a % b < 0);
}

void fillCellRow(Entry *row, int pixels, int y, const Cell &cell, const FisheyeLens &lens) {
  const Point across{(cell.topRight.x - cell.topLeft.x) * cell.height,
                     (cell.topRight.y - cell.topLeft.y) * cell.height};
  Point sum{(cell.bottomRight.x - cell.topRight.x) * cell.width * y,
            (cell.bottomRight.y - cell.topRight.y) * cell.width * y};
  const int area = cell.width * cell.height, bits = __builtin_ctz(area);
  const auto divided = [=](int64_t number) { return area == 1 << bits ? number >> bits : floorDivide(number, area); };
  for (int x = 0; x < pixels; ++x, sum.x += across.x, sum.y += across.y) {
    row[x] = lens.entry({cell.topLeft.x + divided(sum.x), cell.topLeft.y + divided(sum.y)});
  }
}

// trace(x, y) answers the offset from the lens's centre at which the ray of a pixel lands.
template <class Trace>
int fillFromGrid(const DewarpMapHandle &handle, const Area &area, const FisheyeLens &lens, const Trace &trace) {
  if (area.empty()) return 0;
  const int cellSize = area.height <= 576 ? 8 : 32;
  const Cells columns(area.width, cellSize), rows(area.height, cellSize);
  const Map map = updateMap(handle);
  Point *above = handle.accunit->scratch<Point>(2 * (columns.count + 1));
  if (!map || !above) return -1;
  Point *below = above + columns.count + 1;
  const auto traceLine = [&](int line) {
    for (int k = 0; k <= columns.count; ++k) below[k] = lens.place(trace(columns.line(k), rows.line(line)));
  };

  traceLine(0);
  for (int r = 0; r < rows.count; ++r) {
    std::swap(above, below);
    traceLine(r + 1);
    for (int y = 0; y < rows.pixels(r); ++y) {
      Entry *const row = area.row(map, rows.line(r) + y);
      for (int c = 0; c < columns.count; ++c) {
        const Cell cell{above[c], above[c + 1], below[c + 1], columns.span(c), rows.span(r)};
        fillCellRow(row + columns.line(c), columns.pixels(c), y, cell, lens);
      }
    }
  }
  return 0;
}

// How a ray leaves the axis.
struct Sideways {
  Sideways(int64_t alongX, int64_t alongY) : x(alongX), y(alongY), length(isqrt_hi_lo(x * x + y * y)) {}

  Point offset(int64_t reach) const {
    return FisheyeLens::offset(fixed_point_divide(x, 14, length), fixed_point_divide(y, 14, length), reach);
  }

  int64_t x, y, length;
};

// The angles of the records count to 1/1024 degree.
int32_t angleOf(float degrees) {
  return static_cast<int32_t>(degrees * 1024) * 16;
}

// Half a turn from left to right, and from startDegree to endDegree downwards; the axis lies at 90 degrees of both.
int fillWall(const DewarpMapHandle &handle, const Area &area, const Wall &wall, bool heightBySine) {
  const FisheyeLens lens(handle, wall.general);
  const int32_t aboveAxis = angleOf(90 - wall.startDegree), belowAxis = angleOf(wall.endDegree - 90);
  const int32_t down = stepOver(aboveAxis + belowAxis, area.height), across = stepOver(180 * kDegree, area.width);
  return fillFromGrid(handle, area, lens, [&](int x, int y) {
    const int32_t elevation = kHorizon - aboveAxis + y * down, azimuth = 180 * kDegree - x * across;
    const Sideways side(cosine(azimuth).half(), tangentOfElevation(elevation).half());
    Point offset = side.offset(lens.reach(timesCosineOfElevation(sine(azimuth).value(), elevation), 2 * side.length));
    if (heightBySine) {
      // The elevation's lowest six bits serve as the fraction here.
      const int32_t fromZenith = ((elevation + kDegree) & ~1023) + (elevation & 63) * 16;
      offset.y = -(cosine(fromZenith).value() * wall.general.radius >> 11);
    }
    return offset;
  });
}

using Vector = std::array<int64_t, 3>;

// Where a virtual camera looks (Q13), and the directions to its left and its top (Q10).
struct Axes {
  Vector forward, u, v;
};

Axes axesOf(const PtzView &view, int orientation) {
  const int32_t theta = angleOf(std::abs(view.theta)), phi = angleOf(view.phi);
  const int64_t sinTheta = (view.theta < 0 ? -1 : 1) * sine(theta).value(), cosTheta = cosine(theta).value();
  const int64_t sinPhi = sine(phi).value(), cosPhi = cosine(phi).value();
  Axes axes{{cosPhi * sinTheta >> 15, sinPhi * sinTheta >> 15, cosTheta >> 1}, {}, {}};
  if (orientation != 0) {
    const int sign = orientation == 1 ? 1 : -1;
    axes.u = {sign * sinPhi >> 4, -sign * cosPhi >> 4, 0};
    axes.v = {sign * cosPhi * cosTheta >> 18, sign * sinPhi * cosTheta >> 18, -sign * sinTheta >> 4};
    return axes;
  }
  // On a wall the view stays upright: its vertical has no part along x.
  const int64_t x = sinTheta * cosPhi >> 18, y = sinTheta * sinPhi >> 18, z = cosTheta >> 4;
  const double norm = std::sqrt(static_cast<double>(y * y + z * z));
  if (norm == 0) return axes;
  const auto a = static_cast<int64_t>(1024 * -z / norm), b = static_cast<int64_t>(1024 * y / norm);
  axes.u = {(z * a >> 10) - (y * b >> 10), x * b >> 10, -x * a >> 10};
  axes.v = {0, a, b};
  return axes;
}

// Half the view's side at the distance of the radius, in Q9 pixels.
int64_t halfSide(float viewAngle, int32_t radius) {
  const int32_t half = static_cast<int32_t>(viewAngle * 1024) / 2 * 16;
  return tangentOfElevation(kHorizon + half).twice() * radius >> 6;
}

Point traceRay(Vector ray, const FisheyeLens &lens) {
  // Only the direction counts, and the squares must fit.
  while (std::max({std::abs(ray[0]), std::abs(ray[1]), std::abs(ray[2])}) >> 30 != 0) {
    for (int64_t &component : ray) component /= 2;
  }
  const auto [x, y, z] = ray;
  const Sideways side(x, y);
  const int64_t length = isqrt_hi_lo(x * x + y * y + z * z);
  return side.offset(lens.reach(fixed_point_divide(z, 14, length), fixed_point_divide(side.length, 14, length)));
}

}  // namespace

int GetWall180SineMap(DewarpMapHandle &handle, const zqyra_rect_tag &rect, const Wall &wall) {
  return fillWall(handle, Area(rect), wall, true);
}

int GetWall180Map(DewarpMapHandle &handle, const zqyra_rect_tag &rect, const Wall &wall) {
  return fillWall(handle, Area(rect), wall, false);
}

int GetPtzViewMap(DewarpMapHandle &handle, const zqyra_rect_tag &rect, const PtzView &view, int orientation) {
  const Area area(rect);
  if (area.empty()) return -1;
  const Axes axes = axesOf(view, orientation);
  const int64_t halfWidth = halfSide(view.horizontal_angle, view.general.radius);
  const int64_t halfHeight = halfSide(view.vertical_angle, view.general.radius);
  Vector topLeft, across, down;
  for (int k = 0; k < 3; ++k) {
    topLeft[k] = view.len * axes.forward[k] + ((axes.u[k] * halfWidth + axes.v[k] * halfHeight) >> 6);
    across[k] = axes.u[k] * halfWidth / area.width >> 5;
    down[k] = axes.v[k] * halfHeight / area.height >> 5;
  }
  const FisheyeLens lens(handle, view.general);
  return fillFromGrid(handle, area, lens, [&](int x, int y) {
    Vector ray;
    for (int k = 0; k < 3; ++k) ray[k] = topLeft[k] - x * across[k] - y * down[k];
    return traceRay(ray, lens);
  });
}

}  // namespace yra::dewarp
