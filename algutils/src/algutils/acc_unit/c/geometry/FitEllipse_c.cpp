// An ellipse through each set of points, by algebraic least squares: a general conic gives the centre, and a second fit
// around that centre the axes.
#include <algorithm>
#include <cfloat>
#include <cmath>
#include <cstddef>
#include <random>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/numbers.h"
#include "algutils/src/algutils/acc_unit/c/geometry/estimation/LeastSquares_c.h"
#include "algutils/src/algutils/common/geometry/ellipse_check.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace {

using algutils::JacobiSvd;
using Point = zqyra_alg_utils_point2f_tag;
using RotatedRect = zqyra_alg_utils_rotated_rect_tag;

constexpr int kMinPoints = 6;

// From -reach up to, but not including, reach.
float randomOffset(float reach) {
  thread_local std::mt19937 generator(std::random_device{}());
  const float share = std::min(static_cast<float>(generator()) * 0x1p-32f, 1 - FLT_EPSILON / 2);
  return std::fma(2 * reach, share, -reach);
}

// One set. The fit works around the points' mean, at a scale that makes their distances from it add up to 100.
class EllipseFit {
 public:
  explicit EllipseFit(int count) : count_(count) {}

  bool takeMemory(AlgUtilsACCUnit &unit) {
    return yra::takeScratch(unit, yra::span(points_, count_), yra::span(columns_, JacobiSvd::kMaxUnknowns * count_),
                            yra::span(rightSide_, count_));
  }

  // False when a coordinate or their sum is not finite.
  bool load(const yra::MatrixView<const uint8_t> &sets, int set) {
    for (int i = 0; i < count_; ++i) {
      points_[i] = {yra::load<float>(sets.at(set, i, 0)), yra::load<float>(sets.at(set, i, 1))};
      mean_ = {mean_.x + points_[i].x, mean_.y + points_[i].y};
    }
    mean_ = {mean_.x / count_, mean_.y / count_};
    for (int i = 0; i < count_; ++i)
      spread_ += double{std::abs(points_[i].x - mean_.x)} + std::abs(points_[i].y - mean_.y);
    scale_ = 100 / std::max<double>(spread_, FLT_EPSILON);
    return std::isfinite(spread_);
  }

  RotatedRect fit() {
    const auto [x, y] = centreOf(fitConic());
    const auto q = fitAround(x, y);
    // Without a mixed term the axes are those of the picture, and the width is measured along x.
    const bool tilted = std::abs(q[2]) > kTiny;
    const double theta = tilted ? -0.5 * std::atan2(q[2], q[1] - q[0]) : 0;
    const double t = tilted ? q[2] / std::sin(-2 * theta) : q[1] - q[0];
    const float width = axisOf(q[0] + q[1] - t), height = axisOf(q[0] + q[1] + t);
    return {static_cast<float>(x / scale_ + mean_.x),
            static_cast<float>(y / scale_ + mean_.y),
            std::min(width, height),
            std::max(width, height),
            static_cast<float>(theta * 180 / M_PI + (width > height ? 90 : 0)),
            {}};
  }

 private:
  static constexpr double kTiny = 1e-8;

  // terms(x, y) gives the row of a point.
  template <class Terms>
  JacobiSvd decompose(const Terms &terms) const {
    constexpr int kUnknowns = std::tuple_size_v<decltype(terms(0.0, 0.0))>;
    for (int i = 0; i < count_; ++i) {
      const auto row = terms((points_[i].x - mean_.x) * scale_, (points_[i].y - mean_.y) * scale_);
      for (int k = 0; k < kUnknowns; ++k) columns_[k * count_ + i] = row[k];
    }
    return {columns_, count_, kUnknowns};
  }

  // Points that determine no conic, as those of a line, are shaken a little first.
  JacobiSvd::Solution fitConic() {
    const auto terms = [](double x, double y) { return std::array{-x * x, -y * y, -x * y, x, y}; };
    std::fill_n(rightSide_, count_, 10000.0);
    const JacobiSvd conic = decompose(terms);
    if (!conic.isDegenerate()) return conic.solve(rightSide_);
    const auto reach = static_cast<float>(spread_ / (2 * count_) * 0.001);
    for (int i = 0; i < count_; ++i)
      points_[i] = {points_[i].x + randomOffset(reach), points_[i].y + randomOffset(reach)};
    return decompose(terms).solve(rightSide_);
  }

  // Where the gradient of the conic vanishes.
  static std::array<double, 2> centreOf(const JacobiSvd::Solution &g) {
    double columns[] = {2 * g[0], g[2], g[2], 2 * g[1]};
    const auto centre = JacobiSvd(columns, 2, 2).solve(&g[3]);
    return {centre[0], centre[1]};
  }

  JacobiSvd::Solution fitAround(double centreX, double centreY) {
    std::fill_n(rightSide_, count_, 1.0);
    const auto terms = [=](double x, double y) {
      const double dx = x - centreX, dy = y - centreY;
      return std::array{dx * dx, dy * dy, dx * dy};
    };
    return decompose(terms).solve(rightSide_);
  }

  // The whole length of the axis that belongs to twice an eigenvalue.
  float axisOf(double doubleEigenvalue) const {
    const double value = std::abs(doubleEigenvalue);
    return static_cast<float>(2 * (value > kTiny ? std::sqrt(2 / value) : value) / scale_);
  }

  const int64_t count_;
  Point *points_ = nullptr;
  double *columns_ = nullptr, *rightSide_ = nullptr;
  Point mean_{};
  double spread_ = 0, scale_ = 0;
};

bool isFinite(const RotatedRect &r) {
  const auto values = {r.center_x, r.center_y, r.width, r.height, r.angle};
  return std::all_of(values.begin(), values.end(), [](float value) { return std::isfinite(value); });
}

}  // namespace

// The first set that cannot be fitted ends the call; the records before it stay written.
int AlgUtilsACCUnit::FitEllipse(kepo_matrix_t points_coord, kepo_matrix_t points_num, kepo_matrix_t result,
                                zqyra_alg_utils_fitellipse_param_tag *) {
  ALG_CHECK_STATUS(algutils::checkEllipseMatrices(YRA_HERE, points_coord, points_num, result));
  const auto sets = yra::readView<uint8_t>(points_coord);
  const auto counts = points_num ? yra::readView<int32_t>(points_num) : yra::MatrixView<const int32_t>();
  const auto records = yra::updateView<uint8_t>(result);
  if (!sets || !records || (points_num && !counts)) return -1;
  const auto countOf = [&](int set) { return counts ? counts.data()[set] : sets.size(1); };
  for (int set = 0; set < sets.size(0); ++set)
    ALG_CHECK_TEXT(countOf(set) <= sets.size(1), "real_num <= KEPO_Matrix_Size(points_coord, 1)");

  for (int set = 0; set < sets.size(0); ++set) {
    if (countOf(set) < kMinPoints) {
      ALG_LOG_ERR("Line:%d, real_num=%d <6, not support, need >=6!!!\n", __LINE__, countOf(set));
      return -1;
    }
    EllipseFit ellipse(countOf(set));
    if (!ellipse.takeMemory(*this)) {
      ALG_LOG_ERR("Line:%d, get cpu buffer failed\n", __LINE__);
      return -1;
    }
    if (!ellipse.load(sets, set)) return -1;
    const RotatedRect record = ellipse.fit();
    if (!isFinite(record)) return -1;
    memcpy(records.data() + set * sizeof record, &record, offsetof(RotatedRect, reserved));
  }
  return 0;
}
