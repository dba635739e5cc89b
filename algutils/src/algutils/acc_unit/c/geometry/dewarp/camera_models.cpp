// Maps that follow a camera's model in floating point: radial distortion, a calibrated fisheye, and a perspective view
// of an equirectangular panorama.
#include <algorithm>
#include <array>
#include <cmath>

#include "algutils/include/alg_log.h"
#include "algutils/src/algutils/acc_unit/c/geometry/dewarp/map.h"

namespace yra::dewarp {
namespace {

using Point = zqyra_alg_utils_point2f_tag;

Entry entryAt(const DewarpMapHandle &handle, Point p) {
  const bool inside = p.x >= 0 && p.x < handle.src_width - 2.0f && p.y >= 0 && p.y < handle.src_height - 2.0f;
  return inside ? Entry{static_cast<uint16_t>(p.x * 8), static_cast<uint16_t>(p.y * 8)} : Entry{};
}

// source(x, y) answers the position in the source of each pixel.
template <class Source>
int fillWhole(const DewarpMapHandle &handle, const Source &source) {
  const Map map = writeView<Entry>(handle.map);
  if (!map) return -1;
  for (int y = 0; y < map.rows(); ++y) {
    for (int x = 0; x < map.cols(); ++x) map.row(y)[x] = entryAt(handle, source(x, y));
  }
  return 0;
}

// --- Radial distortion. The lens function L is a polynomial in the squared distance r from the centre; a distorted
// point belongs at r * L(r), or in the division model at r / L(r).

using Distortion = zqyra_alg_utils_dewarp_two_iter_opt_param_tag;

template <class Real>
Real poly_eval(const float *coefficients, uint32_t count, Real x) {
  Real sum = 0;
  while (count > 0) sum = sum * x + coefficients[--count];
  return sum;
}

template <class Real>
Real lensFunction(const Distortion &lens, Real r) {
  return poly_eval(lens.distort_param, lens.distort_param_size, r * r);
}

float distanceSquared(Point a, Point b) {
  return (a.x - b.x) * (a.x - b.x) + (a.y - b.y) * (a.y - b.y);
}

float max_corner_distance_sq(Point p, float w, float h) {
  return std::max(
      {distanceSquared(p, {0, 0}), distanceSquared(p, {w, 0}), distanceSquared(p, {0, h}), distanceSquared(p, {w, h})});
}

Point apply_distortion(const Distortion &lens, Point p) {
  const Point c{lens.center_x, lens.center_y};
  const float factor = poly_eval(lens.distort_param, lens.distort_param_size, distanceSquared(p, c));
  if (lens.distort_model == 0) return {c.x + (p.x - c.x) * factor, c.y + (p.y - c.y) * factor};
  return factor == 0 ? p : Point{c.x + (p.x - c.x) / factor, c.y + (p.y - c.y) / factor};
}

// Entry k of a table becomes the distorted distance of a point that belongs at distance k, divided by k. Each root is
// found by Newton's method from the one before; correction(x, k) is a step of it.
template <class Correction>
void solve_l1r_newton(float *table, int size, double tolerance, int iterations, const Correction &correction) {
  double x = 1;
  for (int k = 1; k < size; ++k) {
    for (int i = 0; i < iterations; ++i) {
      const double step = correction(x, k), before = x;
      if (!std::isfinite(step)) break;
      x -= step;
      if (std::abs(step) < std::abs(before) * tolerance) break;
    }
    table[k] = static_cast<float>(x / k);
  }
}

// False for a lens function that is a constant.
bool build_l1r_vector(float *table, int size, const Distortion &lens) {
  const float *const a = lens.distort_param;
  const uint32_t count = lens.distort_param_size;
  if (std::all_of(a + 1, a + count, [](float coefficient) { return coefficient == 0; })) return false;
  const float slope[] = {a[0], 3 * a[1], count > 2 ? 5 * a[2] : 0};
  solve_l1r_newton(table, size, 1e-12, 10000,
                   [&](double x, int k) { return (x * lensFunction(lens, x) - k) / poly_eval(slope, count, x * x); });
  table[0] = table[1];
  return true;
}

// The division model with two coefficients is a quadratic equation. Fills the entry at size too. False when an entry
// has no root.
bool build_l1r_quotient_vector(float *table, int size, double constant, double q) {
  if (q == 0) return false;
  double root = 0;
  for (int k = size; k > 0; --k) {
    const double discriminant = 1 - 4.0 * k * k * q * constant;
    if (discriminant < 0) return false;
    const double first = (1 - std::sqrt(discriminant)) / (2 * k * q),
                 second = (1 + std::sqrt(discriminant)) / (2 * k * q);
    const double smaller = std::min(first, second), larger = std::max(first, second);
    const bool takesSmaller = k == size ? smaller > 0 : std::abs(smaller - root) < std::abs(larger - root);
    root = takesSmaller ? smaller : larger;
    table[k] = static_cast<float>(root / k);
  }
  table[0] = table[1];
  return true;
}

int invertDistortion(Where where, float *table, int size, const Distortion &lens) {
  if (lens.distort_model == 0) {
    if (build_l1r_vector(table, size, lens)) return 0;
    ALG_LOG_ERR_AT(where, "Na < 2\n");
    return -1;
  }
  if (lens.distort_param_size == 2) {
    if (build_l1r_quotient_vector(table, size, lens.distort_param[0], lens.distort_param[1])) return 0;
    ALG_LOG_ERR_AT(where, "build_l1r_quotient_vector failed\n");
    return -1;
  }
  constexpr double kDelta = 1e-5;
  const auto undistorted = [&](double x) { return x / lensFunction(lens, x); };
  solve_l1r_newton(table, size, 1e-5, 1000, [&](double x, int k) {
    return (undistorted(x) - k) * kDelta / (undistorted(x + kDelta) - undistorted(x));
  });
  table[0] = 1;
  return 0;
}

// By which the corrected picture fills the whole destination (mode 0), its width (1) or its height (2).
float scaleOf(const Distortion &lens, float w, float h) {
  const Point c{lens.center_x, lens.center_y};
  const auto reach = [&](float x, float y) { return std::sqrt(distanceSquared(apply_distortion(lens, {x, y}), c)); };
  switch (lens.scale_mode) {
    case 0:
      return std::min({reach(w, h), reach(w, 0), reach(0, h), reach(0, 0)}) / std::sqrt(distanceSquared(c, {0, 0}));
    case 1:
      return std::min(reach(w, c.y), reach(0, c.y)) / c.x;
    case 2:
      return std::min(reach(c.x, h), reach(c.x, 0)) / c.y;
    default:
      return 0;
  }
}

// --- A calibrated fisheye

// Row by row. False when the access is refused.
template <size_t N>
bool readFloats(kepo_matrix_t matrix, std::array<float, N> &values) {
  const auto view = readView<float>(matrix);
  if (!view) return false;
  for (int i = 0; i < int{N}; ++i) values[i] = *view.at(i / view.cols(), i % view.cols());
  return true;
}

// The identity when the product has no inverse.
std::array<double, 9> inverseOfProduct(const std::array<float, 9> &a, const std::array<float, 9> &b) {
  double m[3][3];
  for (int i = 0; i < 3; ++i) {
    for (int j = 0; j < 3; ++j) {
      m[i][j] = std::fma(a[3 * i + 2], b[6 + j], std::fma(a[3 * i + 1], b[3 + j], a[3 * i] * b[j]));
    }
  }
  const auto cofactor = [&](int i, int j) {
    return m[(i + 1) % 3][(j + 1) % 3] * m[(i + 2) % 3][(j + 2) % 3] -
           m[(i + 1) % 3][(j + 2) % 3] * m[(i + 2) % 3][(j + 1) % 3];
  };
  const double determinant = m[0][0] * cofactor(0, 0) + m[0][1] * cofactor(0, 1) + m[0][2] * cofactor(0, 2);
  std::array<double, 9> inverse{1, 0, 0, 0, 1, 0, 0, 0, 1};
  if (!(std::abs(determinant) > 1e-12)) return inverse;
  for (int i = 0; i < 9; ++i) inverse[i] = cofactor(i % 3, i / 3) / determinant;
  return inverse;
}

// --- An equirectangular panorama

constexpr float kPi = M_PI;

float radians(float degrees) {
  return degrees * (kPi / 180);
}

// Longitude as x and latitude as y, of the ray (x, y, z) of a camera that looks ahead (0) or at a pole (1, 2).
Point directionOf(int viewMode, float x, float y, float z) {
  if (viewMode == 0) {
    const float longitude = std::atan2(x, z);
    return {longitude, std::atan2(y * std::cos(longitude), z)};
  }
  const float sign = viewMode == 1 ? 1 : -1;
  return {std::atan2(sign * y, x), sign * (kPi / 2 - std::atan2(std::sqrt(x * x + y * y), z))};
}

// Both from -1 to 1 over the whole panorama.
Point placeInPanorama(Point direction, float firstLongitude) {
  Point p{(direction.x + firstLongitude) / kPi, direction.y / (kPi / 2)};
  for (; p.y < -1; p.y += 2) p.x += 1;
  for (; p.y > 1; p.y -= 2) p.x += 1;
  while (p.x < -1) p.x += 2;
  while (p.x > 1) p.x -= 2;
  return p;
}

}  // namespace

int GetUndistortMap(DewarpMapHandle &handle, const Distortion &param) {
  ALG_CHECK_TEXT(param.distort_param_size <= 3, "Na <= MAX_NA");
  const float w = handle.src_width, h = handle.src_height;
  const Point c{param.center_x, param.center_y};
  const float rmax = std::sqrt(max_corner_distance_sq(c, w - 1, h - 1)), factor = lensFunction(param, rmax);
  const float l1r_size = (param.distort_model == 0 ? std::max(rmax * factor, rmax) : rmax / factor) + 1.5f;
  ALG_CHECK_TEXT(l1r_size >= 2 && l1r_size <= w * h, "l1r_size <= src_size");
  const float scale = scaleOf(param, w, h);
  ALG_CHECK(std::isfinite(scale));

  const int size = static_cast<int>(l1r_size);
  float *const table = handle.accunit->scratch<float>(size + 1);
  if (!table) return -1;
  ALG_CHECK_STATUS(invertDistortion(YRA_HERE, table, size, param));
  return fillWhole(handle, [&](int x, int y) {
    const Point offset{(x - c.x) * scale, (y - c.y) * scale};
    const float r = std::sqrt(distanceSquared(offset, {0, 0}));
    if (!(r < size - 1)) return Point{};
    const int k = static_cast<int>(r);
    const float t = table[k] + (r - k) * (table[k + 1] - table[k]);
    return Point{c.x + offset.x * t, c.y + offset.y * t};
  });
}

int GetFisheyeRectifyMap(DewarpMapHandle &handle, const zqyra_alg_utils_dewarp_fisheye_rsp_param_tag &param) {
  std::array<float, 9> K, R, P;
  std::array<float, 4> D;
  if (!readFloats(param.K, K) || !readFloats(param.D, D) || !readFloats(param.R, R) || !readFloats(param.P, P))
    return -1;
  const std::array<double, 9> toRay = inverseOfProduct(P, R);
  return fillWhole(handle, [&](int x, int y) {
    const auto component = [&](int k) { return toRay[3 * k] * x + toRay[3 * k + 1] * y + toRay[3 * k + 2]; };
    const double depth = component(2);
    if (!(depth > 0)) return Point{};
    const float a = component(0) / depth, b = component(1) / depth;
    const float r = std::sqrt(a * a + b * b), theta = std::atan(r), square = theta * theta;
    const float f = r == 0 ? 1 : theta * (1 + square * poly_eval(D.data(), D.size(), square)) / r;
    return Point{K[0] * a * f + K[2], K[4] * b * f + K[5]};
  });
}

int GetEquirectangularMap(DewarpMapHandle &handle, const zqyra_rect_tag &rect,
                          const zqyra_alg_utils_dewarp_equirectangular_param_tag &param) {
  if (param.view_mode < 0 || param.view_mode >= ZQYRA_EQUIRECTANGULAR_VIEW_NUMBER) {
    ALG_LOG_ERR("unknown mode: %d\n", param.view_mode);
    return -2;
  }
  const Map map = updateMap(handle);
  if (!map) return -1;
  const Area area(rect);
  const int rows = area.height + 1, cols = area.width + 1;  // This view has its rectangle's last row and column.
  const float halfWidth = std::sin(radians(param.fovx / 2)), z = std::cos(radians(param.fovx / 2));
  const float halfHeight = z * std::tan(radians(param.fovy / 2));
  for (int i = 0; i < rows; ++i) {
    for (int j = 0; j < cols; ++j) {
      const float x = halfWidth * (2.0f * j / cols - 1), y = halfHeight * (2.0f * i / rows - 1);
      const Point p = placeInPanorama(directionOf(param.view_mode, x, y, z), radians(param.start_longitude));
      area.row(map, i)[j] = entryAt(handle, {(param.complete_width - 1) * (p.x / 2 + 0.5f) - param.offset_x,
                                             (param.complete_height - 1) * (p.y / 2 + 0.5f) - param.offset_y});
    }
  }
  return 0;
}

}  // namespace yra::dewarp
