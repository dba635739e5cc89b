// The three kinds of transforms as RANSAC needs them. Fits are made in double precision, residuals in single.
#include <Eigen/Eigenvalues>
#include <algorithm>
#include <array>
#include <cfloat>
#include <cmath>

#include "algutils/src/algutils/acc_unit/c/geometry/estimation/Ransac_c.h"

namespace algutils {
namespace {

using Eigen::Vector2d;

Vector2d widen(const Point2f &point) {
  return {point.x, point.y};
}

// The result serves as the number of models. A fit may divide by a determinant of 0, because the
// infinities and NaNs that follow are caught here.
int countIfFinite(const Model &model) {
  return std::all_of(model.begin(), model.end(), [](double value) { return std::isfinite(value); });
}

template <size_t kCount>
std::array<float, kCount> narrow(const Model &model) {
  std::array<float, kCount> values;
  std::copy_n(model.begin(), kCount, values.begin());
  return values;
}

// Whether the last of the first `count` points lies on a line with two of the others.
bool endsCollinear(const Points &points, int count) {
  const Vector2d last = widen(points[count - 1]);
  // With fewer than three points there is no pair of others, so the answer is false.
  for (int j = 0; j < count - 1; ++j) {
    for (int k = 0; k < j; ++k) {
      const Vector2d a = widen(points[j]) - last, b = widen(points[k]) - last;
      const double extent = std::abs(a.x()) + std::abs(a.y()) + std::abs(b.x()) + std::abs(b.y());
      // Twice the triangle's area against a tolerance that grows with its extent. Coincident
      // points give 0 <= 0 and count as collinear.
      if (std::abs(b.x() * a.y() - b.y() * a.x()) <= FLT_EPSILON * extent) return true;
    }
  }
  return false;
}

// Twice the area of a triangle, with the sign of its sense of rotation.
double signedArea(const Points &points, const std::array<int, 3> &corners) {
  const Vector2d a = widen(points[corners[0]]), b = widen(points[corners[1]]), c = widen(points[corners[2]]);
  // The corners (0, 0), (1, 0), (0, 1) give 1; swapping two of them gives -1.
  return a.x() * (b.y() - c.y()) - a.y() * (b.x() - c.x()) + (b.x() * c.y() - b.y() * c.x());
}

// Whether three points lie on a line, as far as single precision tells.
bool isFlat(const Points &points, const std::array<int, 3> &corners) {
  const Vector2d a = widen(points[corners[0]]), b = widen(points[corners[1]]) - a, c = widen(points[corners[2]]) - a;
  const double extent = b.lpNorm<1>() + c.lpNorm<1>();
  // The tolerance includes the distance of the first corner from the origin, because single
  // precision coordinates get coarser out there. For (1000, 0), (1001, 0), (1000, 1) the extent is
  // 2 and the limit about 1.2e-7 * 2 * 1002 = 0.00024, far below the 1 on the left. The negated
  // form makes NaN flat.
  return !(std::abs(b.x() * c.y() - b.y() * c.x()) > FLT_EPSILON * extent * (extent + a.lpNorm<1>()));
}

// The first point, the farthest from it, and the farthest from the line through both.
std::array<int, 3> wideTriangle(const Points &points) {
  const auto farthest = [&](const auto &distance) {
    int found = 0;
    for (int i = 1; i < static_cast<int>(points.size()); ++i) {
      // Ties keep the lower index. If all points coincide the triangle is {0, 0, 0}, which isFlat
      // then reports as flat.
      if (distance(i) > distance(found)) found = i;
    }
    return found;
  };
  const int second = farthest([&](int i) { return (widen(points[i]) - widen(points[0])).squaredNorm(); });
  return {0, second, farthest([&](int i) { return std::abs(signedArea(points, {0, second, i})); })};
}

// Moves points to their mean, and scales each axis to a mean distance of 1.
struct Normalisation {
  explicit Normalisation(const Points &points) {
    const auto count = static_cast<double>(points.size());
    for (const Point2f &point : points) centre += widen(point);
    centre /= count;
    Vector2d spread = Vector2d::Zero();
    for (const Point2f &point : points) spread += (widen(point) - centre).cwiseAbs();
    // False when the points share an x or a y. The scale is then infinite or huge, so callers must
    // test this before they map any point.
    spreads = (spread.array() >= DBL_EPSILON).all();
    // The inverse of the mean distance: for x values 0 and 4 the centre is 2, the summed distance
    // 4 and the scale 2 / 4 = 0.5, which maps them to -1 and 1.
    scale = count / spread.array();
  }

  Vector2d operator()(const Point2f &point) const { return (widen(point) - centre).cwiseProduct(scale); }
  Eigen::Matrix3d matrix() const { return scaleAndShift(scale, -centre.cwiseProduct(scale)); }
  // Undoes matrix(): p / scale + centre.
  Eigen::Matrix3d inverse() const { return scaleAndShift(scale.cwiseInverse(), centre); }

  static Eigen::Matrix3d scaleAndShift(const Vector2d &factor, const Vector2d &shift) {
    return (Eigen::Matrix3d() << factor.x(), 0, shift.x(), 0, factor.y(), shift.y(), 0, 0, 1).finished();
  }

  Vector2d centre = Vector2d::Zero(), scale;
  bool spreads;
};

}  // namespace

int HomographyEstimatorCallback::estimateModels(const Points &src, const Points &dst, Model &model) const {
  using Vector9 = Eigen::Matrix<double, 9, 1>;
  using Matrix9 = Eigen::Matrix<double, 9, 9>;
  using RowMajor3 = Eigen::Matrix<double, 3, 3, Eigen::RowMajor>;
  if (src.size() < 4) return 0;
  const Normalisation from(src), to(dst);
  if (!from.spreads || !to.spreads) return 0;

  // Each pair adds two rows whose product with the nine values of H is 0 for a perfect fit.
  // Summing their outer products keeps the problem at 9 x 9 for any number of pairs.
  Matrix9 LtL = Matrix9::Zero();
  for (size_t i = 0; i < src.size(); ++i) {
    const Vector2d p = from(src[i]), q = to(dst[i]);
    Vector9 Lx, Ly;
    Lx << p.x(), p.y(), 1, 0, 0, 0, -q.x() * p.x(), -q.x() * p.y(), -q.x();
    Ly << 0, 0, 0, p.x(), p.y(), 1, -q.y() * p.x(), -q.y() * p.y(), -q.y();
    LtL += Lx.lazyProduct(Lx.transpose()) + Ly.lazyProduct(Ly.transpose());
  }
  const Eigen::SelfAdjointEigenSolver<Matrix9> solver(LtL);
  if (solver.info() != Eigen::Success) return 0;
  // Points on one line leave several eigenvalues at the level of their rounding, and any mixture of the vectors fits.
  constexpr double kRoundingLevel = 1e-12;
  // Eigenvalues come in ascending order. The first may be 0, as it is in exact arithmetic for four
  // pairs with their eight rows, so the second one tells whether the solution is unique.
  if (!(solver.eigenvalues()[1] > kRoundingLevel * solver.eigenvalues()[8])) return 0;

  // The first nine values of the column-major eigenvector matrix are the vector of the smallest
  // eigenvalue, read here as H by rows. The outer factors lead from pixel coordinates into the
  // normalised ones and back.
  const RowMajor3 H = to.inverse() * Eigen::Map<const RowMajor3>(solver.eigenvectors().data()) * from.matrix();
  model.resize(9);
  // computeResiduals and the refinement take the ninth value to be 1. If H(2, 2) is 0 the model is
  // not finite and is refused below.
  Eigen::Map<RowMajor3>(model.data()) = H * (1 / H(2, 2));
  return countIfFinite(model);
}

void HomographyEstimatorCallback::computeResiduals(const Points &src, const Points &dst, const Model &model,
                                                   std::vector<float> &err) const {
  const auto h = narrow<8>(model);
  err.resize(src.size());
  for (size_t i = 0; i < src.size(); ++i) {
    const auto [x, y] = src[i];
    // A denominator of 0 makes the residual infinite or NaN, and neither passes the comparison
    // with a finite limit in RANSACEstimator::run.
    const float w = 1 / (h[6] * x + h[7] * y + 1);
    const float ex = (h[0] * x + h[1] * y + h[2]) * w - dst[i].x, ey = (h[3] * x + h[4] * y + h[5]) * w - dst[i].y;
    err[i] = ex * ex + ey * ey;
  }
}

// A homography that does not tear the plane between four points mirrors all their triangles or none.
bool HomographyEstimatorCallback::isGoodSubset(const Points &src, const Points &dst, int count) const {
  if (endsCollinear(src, count) || endsCollinear(dst, count)) return false;
  if (count != 4) return true;
  constexpr std::array<int, 3> kTriangles[] = {{0, 1, 2}, {1, 2, 3}, {0, 2, 3}, {0, 1, 3}};
  int mirrored = 0;
  // The product is negative where the sense of rotation differs. If the unit square (0, 0), (1,
  // 0), (1, 1), (0, 1) is sent to the same corners with the last two swapped, two of the four
  // triangles are mirrored and the subset is refused.
  for (const auto &corners : kTriangles) mirrored += signedArea(src, corners) * signedArea(dst, corners) < 0;
  return mirrored == 0 || mirrored == 4;
}

int Affine2DEstimatorCallback::estimateModels(const Points &src, const Points &dst, Model &model) const {
  if (src.size() < 3) return 0;
  std::array<int, 3> corners{0, 1, 2};
  // With exactly three pairs there is no other choice, so the test is skipped and a determinant of
  // 0 is left to countIfFinite.
  if (src.size() > 3 && isFlat(src, corners)) {
    corners = wideTriangle(src);
    if (isFlat(src, corners)) return 0;
  }
  const auto [i, j, k] = corners;
  const double x1 = src[i].x, y1 = src[i].y, x2 = src[j].x, y2 = src[j].y, x3 = src[k].x, y3 = src[k].y;
  // The determinant of Cramer's rule, which solves for each row of the model below.
  const double r = 1 / (x1 * (y2 - y3) + x2 * (y3 - y1) + x3 * (y1 - y2));
  // RANSAC passes the same vector again and again, and the rows are appended.
  model.clear();
  for (const auto axis : {&Point2f::x, &Point2f::y}) {
    const double v1 = dst[i].*axis, v2 = dst[j].*axis, v3 = dst[k].*axis;
    // Sources (0, 0), (1, 0), (0, 1) with the values 5, 7, 4 have r = 1 and give the row 2, -1, 5:
    // the point (1, 0) maps to 2 + 5 = 7 and (0, 1) to -1 + 5 = 4.
    model.push_back(r * (v1 * (y2 - y3) + v2 * (y3 - y1) + v3 * (y1 - y2)));
    model.push_back(r * (v1 * (x3 - x2) + v2 * (x1 - x3) + v3 * (x2 - x1)));
    model.push_back(r * (v1 * (x2 * y3 - x3 * y2) + v2 * (x3 * y1 - x1 * y3) + v3 * (x1 * y2 - x2 * y1)));
  }
  return countIfFinite(model);
}

void Affine2DEstimatorCallback::computeResiduals(const Points &src, const Points &dst, const Model &model,
                                                 std::vector<float> &err) const {
  const auto m = narrow<6>(model);
  err.resize(src.size());
  for (size_t i = 0; i < src.size(); ++i) {
    const auto [x, y] = src[i];
    const float ex = (m[0] * x + m[1] * y + m[2]) - dst[i].x, ey = (m[3] * x + m[4] * y + m[5]) - dst[i].y;
    err[i] = ex * ex + ey * ey;
  }
}

bool Affine2DEstimatorCallback::isGoodSubset(const Points &src, const Points &dst, int count) const {
  // The two-pair transform inherits this check, and its subsets of two always pass.
  return !endsCollinear(src, count) && !endsCollinear(dst, count);
}

int AffinePartial2DEstimatorCallback::estimateModels(const Points &src, const Points &dst, Model &model) const {
  if (src.size() < 2) return 0;
  const double x1 = src[0].x, y1 = src[0].y, x2 = src[1].x, y2 = src[1].y;
  const double X1 = dst[0].x, Y1 = dst[0].y, X2 = dst[1].x, Y2 = dst[1].y;
  const double dx = x1 - x2, dy = y1 - y2, DX = X1 - X2, DY = Y1 - Y2;
  // Two equal source points make r infinite, and countIfFinite then refuses the model.
  const double k = x1 * y2 - x2 * y1, r = 1 / (dx * dx + dy * dy);
  // a and b are the scale times the cosine and the sine of the turn. Sources (0, 0), (1, 0) sent
  // to (0, 0), (0, 2) give a = 0 and b = 2, a quarter turn at double size.
  const double a = r * (dx * DX + dy * DY), b = r * (dx * DY - dy * DX);
  const double tx = r * (DY * k - dy * (X1 * y2 - X2 * y1) - dx * (X1 * x2 - X2 * x1));
  const double ty = r * (-DX * k - dx * (Y1 * x2 - Y2 * x1) - dy * (Y1 * y2 - Y2 * y1));
  // Written out as a full 2 x 3 matrix so that the inherited computeResiduals fits.
  // AffinePartial2DRefineCallback takes a, b, tx, ty instead.
  model = {a, -b, tx, b, a, ty};
  return countIfFinite(model);
}

}  // namespace algutils
