/*
 * Refines transform parameters by the Levenberg-Marquardt method. run sums the normal equations
 * over the pairs, solves them with a raised diagonal, and keeps the step only if the squared error
 * falls. Damping compares the gain with the one the linear model predicted and sets the raise for
 * the next round. The callbacks at the end supply the errors of one pair with their exact
 * derivatives.
 */
#include "algutils/src/algutils/acc_unit/c/geometry/estimation/LevenbergMarquardt_c.h"

#include <Eigen/LU>
#include <algorithm>
#include <cfloat>
#include <cmath>

namespace algutils {
namespace {

constexpr int kMax = LMSolver::kMaxParams;
using Vector = Eigen::Matrix<double, Eigen::Dynamic, 1, 0, kMax, 1>;
using Matrix = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, 0, kMax, kMax>;

struct Pairs {
  const LMSolver::Callback &callback;
  const Points &src, &dst;

  double squaredError(const Vector &x) const {
    double sum = 0;
    for (size_t i = 0; i < src.size(); ++i) {
      const LMSolver::Errors e = callback.evaluate(src[i], dst[i], x.data());
      sum += e.x * e.x + e.y * e.y;
    }
    return sum;
  }
};

// The normal equations at a point. They are summed pair by pair, so the Jacobian J is never stored.
struct NormalEquations {
  NormalEquations(const Pairs &pairs, const Vector &x) {
    using Row = Eigen::Matrix<double, kMax, 1>;
    // The sums have the full fixed size whatever the parameter count. Callbacks with fewer
    // parameters leave the other derivatives 0, so cutting out the top left corner below loses
    // nothing.
    Eigen::Matrix<double, kMax, kMax> JtJ = Eigen::Matrix<double, kMax, kMax>::Zero();
    Row Jtr = Row::Zero();
    for (size_t i = 0; i < pairs.src.size(); ++i) {
      const LMSolver::Errors e = pairs.callback.evaluate(pairs.src[i], pairs.dst[i], x.data());
      const Eigen::Map<const Row> byX(e.byX), byY(e.byY);
      JtJ += byX.lazyProduct(byX.transpose()) + byY.lazyProduct(byY.transpose());
      Jtr += byX * e.x + byY * e.y;
      largestError = std::max({largestError, std::abs(e.x), std::abs(e.y)});
    }
    A = JtJ.topLeftCorner(x.size(), x.size());
    g = Jtr.head(x.size());
  }

  Matrix A;
  Vector g;
  double largestError = 0;
};

// Falls while steps gain what the linear model promised, down to none at all, and rises when they do not.
class Damping {
 public:
  double lambda() const { return lambda_; }

  void update(const NormalEquations &at, const Vector &step, double gain) {
    // The fall of the squared error if the errors were linear in the parameters. One parameter
    // with error 2 and derivative 1 gives A = 1 and g = 2, so a step of 2 promises 2 * (4 - 2) =
    // 4, the whole squared error.
    const double promised = step.dot(2 * at.g - at.A.lazyProduct(step));
    const double ratio = gain / orOne(promised);
    if (ratio > 0.75) {
      lambda_ *= 0.5;
      // With the initial values one good step is enough: 1 is halved to 0.5, which is below 0.75,
      // and the next step is undamped.
      if (lambda_ < cutOff_) lambda_ = 0;
    } else if (ratio < 0.25) {
      // The worse the step, the stronger the rise: a gain of -3 with step . g = 1 gives 3 + 2 = 5.
      double nu = std::clamp(-gain / orOne(step.dot(at.g)) + 2, 2.0, 10.0);
      // Multiplying cannot raise a lambda of 0, so it restarts from the inverse of A, which also
      // becomes the new cut-off.
      if (lambda_ == 0) {
        const Matrix inverse = at.A.partialPivLu().inverse();
        lambda_ = cutOff_ = 1 / std::max(DBL_EPSILON, inverse.diagonal().cwiseAbs().maxCoeff());
        nu *= 0.5;
      }
      lambda_ *= nu;
    }
  }

 private:
  static double orOne(double divisor) { return std::abs(divisor) > DBL_EPSILON ? divisor : 1; }

  double lambda_ = 1, cutOff_ = 0.75;
};

}  // namespace

int LMSolver::run(const Points &src, const Points &dst, std::vector<double> &params) const {
  const int count = callback_.paramCount();
  if (params.size() != static_cast<size_t>(count) || src.size() != dst.size()) return -1;
  const Pairs pairs{callback_, src, dst};
  // x is a copy; params keeps its values until the loop is over.
  Vector x = Eigen::Map<const Vector>(params.data(), count);
  NormalEquations at(pairs, x);
  double error = pairs.squaredError(x);
  // Taken once at the start, so the damping keeps the same scale for each parameter through the
  // whole run.
  const Vector diagonal = at.A.diagonal();
  Damping damping;
  int iter = 0;
  for (bool proceed = true; proceed;) {
    Matrix damped = at.A;
    damped.diagonal() += damping.lambda() * diagonal;
    // g is J transposed times the errors and points uphill, hence the minus.
    const Vector step = damped.fullPivLu().solve(at.g), tried = x - step;
    const double triedError = pairs.squaredError(tried);
    // This must come before `at` is replaced, since the prediction belongs to the point the step
    // started from.
    damping.update(at, step, error - triedError);
    // A rejected step leaves x and `at` alone; the next round solves the same equations with the
    // updated damping. It still counts as an iteration.
    if (triedError < error) {
      error = triedError;
      x = tried;
      at = NormalEquations(pairs, x);
    }
    proceed = ++iter < maxIters_ && step.cwiseAbs().maxCoeff() >= epsx_ && at.largestError >= epsf_;
  }
  std::copy_n(x.data(), count, params.begin());
  return iter == maxIters_ ? -iter : iter;
}

LMSolver::Errors HomographyRefineCallback::evaluate(const Point2f &src, const Point2f &dst, const double *h) const {
  const double x = src.x, y = src.y, w = h[6] * x + h[7] * y + 1;
  // On the line that maps to infinity s is 0. Then all derivatives vanish and the pair adds only a
  // constant error, without pulling at the parameters.
  const double s = std::abs(w) > DBL_EPSILON ? 1 / w : 0;
  const double u = (h[0] * x + h[1] * y + h[2]) * s, v = (h[3] * x + h[4] * y + h[5]) * s;
  // The last two derivatives come from the quotient rule: h[6] and h[7] act through w, which gives
  // -x * s * u and -y * s * u.
  return {u - dst.x,
          v - dst.y,
          {x * s, y * s, s, 0, 0, 0, -x * s * u, -y * s * u},
          {0, 0, 0, x * s, y * s, s, -x * s * v, -y * s * v}};
}

LMSolver::Errors Affine2DRefineCallback::evaluate(const Point2f &src, const Point2f &dst, const double *m) const {
  const double x = src.x, y = src.y;
  return {m[0] * x + m[1] * y + m[2] - dst.x, m[3] * x + m[4] * y + m[5] - dst.y, {x, y, 1}, {0, 0, 0, x, y, 1}};
}

LMSolver::Errors AffinePartial2DRefineCallback::evaluate(const Point2f &src, const Point2f &dst,
                                                         const double *m) const {
  const double x = src.x, y = src.y;
  return {m[0] * x - m[1] * y + m[2] - dst.x, m[1] * x + m[0] * y + m[3] - dst.y, {x, -y, 1, 0}, {y, x, 0, 1}};
}

}  // namespace algutils
