// The input of a network that detects in pillars: the points of a cloud, sorted into the cells of a grid seen from
// above.
//
// One pass counts the points of every cell and a second one brings those of the chosen cells to their place. So no cell
// needs a store of its own, which for a usual grid would be a hundred megabytes.
#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/detection/detection.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace {

using Param = zqyra_alg_utils_pointpillars_points2features_param_tag;

constexpr int kPointValues = 4, kFeatures = 10;
constexpr uint32_t kNoPillar = UINT32_MAX;

struct Cloud {
  explicit operator bool() const { return points && features && coords && pillars; }

  yra::MatrixView<const float> points;
  int pointCount;
  yra::MatrixView<float> features, coords;
  yra::MatrixView<uint32_t> pillars;
};

// One axis of the grid.
struct Axis {
  Axis(float low, float high, uint32_t count)
      : min(low), max(high), cells(count), size((high - low) / static_cast<float>(count)) {}

  bool holds(float value) const { return value >= min && value < max; }
  // -1: outside.
  int64_t cellOf(float value) const {
    const double cell = std::floor((value - min) / size);
    return holds(value) && cell < cells ? static_cast<int64_t>(cell) : -1;
  }
  float centreOf(float cell) const { return std::fma(cell, size, std::fma(size, 0.5f, min)); }

  float min, max;
  uint32_t cells;
  float size;
};

struct Grid {
  explicit Grid(const Param &ctrl)
      : param(ctrl),
        x(ctrl.x_min, ctrl.x_max, ctrl.grid_x),
        y(ctrl.y_min, ctrl.y_max, ctrl.grid_y),
        z(ctrl.z_min, ctrl.z_max, 1) {}

  uint64_t cellCount() const { return uint64_t{x.cells} * y.cells; }
  // Visits the points inside the grid, each with the entry of its cell.
  template <class Visit>
  void forEachPoint(const Cloud &cloud, const Visit &visit) const {
    for (int point = 0; point < cloud.pointCount; ++point) {
      const int64_t col = x.cellOf(*cloud.points.at(point, 0)), row = y.cellOf(*cloud.points.at(point, 1));
      if (col >= 0 && row >= 0 && z.holds(*cloud.points.at(point, 2))) visit(point, cells[row * x.cells + col]);
    }
  }
  uint32_t choosePillars(const Cloud &cloud) const;
  void finishPillar(const Cloud &cloud, uint32_t pillar) const;
  void scatter(const Cloud &cloud) const;

  const Param &param;
  const Axis x, y, z;

  // In the unit's scratch memory.
  uint32_t *cells = nullptr;   // first the count of each cell's points, then its pillar
  uint32_t *filled = nullptr;  // the points of each pillar
};

uint32_t Grid::choosePillars(const Cloud &cloud) const {
  const uint32_t least = param.min_points_per_pillar, most = param.max_pillars;
  uint32_t pillars = 0;
  for (uint64_t cell = 0, end = cellCount(); cell < end; ++cell) {
    const bool isPillar = cells[cell] > least && pillars < most;
    cells[cell] = isPillar ? pillars : kNoPillar;
    if (!isPillar) continue;
    *cloud.coords.at(0, 0, pillars, 0) = static_cast<float>(cell % x.cells);
    *cloud.coords.at(0, 0, pillars, 1) = static_cast<float>(cell / x.cells);
    filled[pillars++] = 0;
  }
  return pillars;
}

// Behind the values of each point: how far it is from the mean of the points, and from the centre of the pillar.
void Grid::finishPillar(const Cloud &cloud, uint32_t pillar) const {
  const auto feature = [&](uint32_t slot, int i) -> float & { return *cloud.features.at(0, pillar, slot, i); };
  const uint32_t count = filled[pillar];
  const float centre[] = {x.centreOf(*cloud.coords.at(0, 0, pillar, 0)), y.centreOf(*cloud.coords.at(0, 0, pillar, 1)),
                          z.centreOf(0)};
  for (int axis = 0; axis < 3; ++axis) {
    float sum = 0;
    for (uint32_t slot = 0; slot < count; ++slot) sum += feature(slot, axis);
    const float mean = sum / static_cast<float>(count);
    for (uint32_t slot = 0; slot < count; ++slot) {
      feature(slot, kPointValues + axis) = feature(slot, axis) - mean;
      feature(slot, kPointValues + 3 + axis) = feature(slot, axis) - centre[axis];
    }
  }
  for (uint32_t slot = count; slot < param.max_points_per_pillar; ++slot) {
    for (int i = 0; i < kFeatures; ++i) feature(slot, i) = 0;
  }
}

void Grid::scatter(const Cloud &cloud) const {
  const uint32_t slots = param.max_points_per_pillar;
  std::fill_n(cells, cellCount(), 0);
  forEachPoint(cloud, [slots](int, uint32_t &count) { count += count < slots; });
  const uint32_t pillars = *cloud.pillars.data() = choosePillars(cloud);
  forEachPoint(cloud, [&](int point, uint32_t pillar) {
    if (pillar == kNoPillar || filled[pillar] == slots) return;
    for (int i = 0; i < kPointValues; ++i)
      *cloud.features.at(0, pillar, filled[pillar], i) = *cloud.points.at(point, i);
    ++filled[pillar];
  });
  for (uint32_t pillar = 0; pillar < pillars; ++pillar) finishPillar(cloud, pillar);
}

bool fits(const Param &param, kepo_matrix_t points, kepo_matrix_t features, kepo_matrix_t coords) {
  return param.grid_x > 0 && param.grid_y > 0 && yra::isTensorOf(points, KEPO_MATRIX_32F) &&
         yra::isTensorOf(features, KEPO_MATRIX_32F) && yra::isTensorOf(coords, KEPO_MATRIX_32F) &&
         KEPO_Matrix_Size(features, 1) >= int64_t{param.max_pillars} &&
         KEPO_Matrix_Size(features, 2) >= int64_t{param.max_points_per_pillar} &&
         KEPO_Matrix_Size(coords, 2) >= int64_t{param.max_pillars};
}

}  // namespace

int AlgUtilsACCUnit::PointPillars_Points2Features(const kepo_matrix_t *points, uint32_t num, kepo_matrix_t *features,
                                                  kepo_matrix_t *coords, kepo_matrix_t *pillar_nums,
                                                  zqyra_alg_utils_pointpillars_points2features_param_tag *ctrl) {
  for (uint32_t i = 0; i < num; ++i) {
    if (fits(*ctrl, points[i], features[i], coords[i])) continue;
    ALG_LOG_ERR("cloud %u has no room for %u pillars of %u points in a grid of %u x %u\n", i, ctrl->max_pillars,
                ctrl->max_points_per_pillar, ctrl->grid_x, ctrl->grid_y);
    return -1;
  }
  Grid grid(*ctrl);
  if (!yra::takeScratch(*this, yra::span(grid.cells, grid.cellCount()), yra::span(grid.filled, ctrl->max_pillars)))
    return -1;
  for (uint32_t i = 0; i < num; ++i) {
    const Cloud cloud{yra::readView<float>(points[i]), yra::activeRange(points[i], 0).length,
                      yra::writeView<float>(features[i]), yra::writeView<float>(coords[i]),
                      yra::writeView<uint32_t>(pillar_nums[i])};
    if (!cloud) return -1;
    grid.scatter(cloud);
  }
  return 0;
}
