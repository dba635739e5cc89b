// Polishes the parameters of a transform so that the sum of its squared errors over point pairs gets smaller.
#pragma once

#include "algutils/src/algutils/acc_unit/c/geometry/estimation/points.h"

namespace algutils {

class LMSolver {
 public:
  static constexpr int kMaxParams = 8;

  // The errors in x and y of one pair, and their derivatives by the parameters: two rows of the Jacobian.
  struct Errors {
    double x, y;
    double byX[kMaxParams], byY[kMaxParams];
  };

  class Callback {
   public:
    virtual ~Callback() = default;
    virtual int paramCount() const = 0;
    virtual Errors evaluate(const Point2f &src, const Point2f &dst, const double *params) const = 0;
  };

  // It stops when no component of a step reaches epsx, or no error reaches epsf. The callback is borrowed.
  LMSolver(const Callback &callback, double epsx, double epsf, int maxIters)
      : callback_(callback), epsx_(epsx), epsf_(epsf), maxIters_(maxIters) {}

  // Answers the number of iterations, negated when it is maxIters; the parameters are refined either way. -1, and
  // nothing changes, when their number is not the callback's or the lists of points differ in length.
  int run(const Points &src, const Points &dst, std::vector<double> &params) const;

 private:
  const Callback &callback_;
  const double epsx_, epsf_;
  const int maxIters_;
};

// The first eight values of a homography whose ninth is 1.
class HomographyRefineCallback : public LMSolver::Callback {
 public:
  int paramCount() const override { return 8; }
  LMSolver::Errors evaluate(const Point2f &src, const Point2f &dst, const double *params) const override;
};

// [a b tx; c d ty] by rows.
class Affine2DRefineCallback : public LMSolver::Callback {
 public:
  int paramCount() const override { return 6; }
  LMSolver::Errors evaluate(const Point2f &src, const Point2f &dst, const double *params) const override;
};

// a, b, tx, ty of [a -b tx; b a ty].
class AffinePartial2DRefineCallback : public LMSolver::Callback {
 public:
  int paramCount() const override { return 4; }
  LMSolver::Errors evaluate(const Point2f &src, const Point2f &dst, const double *params) const override;
};

}  // namespace algutils
