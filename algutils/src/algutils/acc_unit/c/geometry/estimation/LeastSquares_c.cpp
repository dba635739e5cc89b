/*
 * Solves small least-squares problems by rotating pairs of columns of A until all are orthogonal.
 * The constructor does this work in the caller's buffer and collects the same rotations in v_.
 * Afterwards each column is a left singular vector times its singular value, and squaredNorms_
 * holds the squared lengths. isDegenerate and solve only read these results, so the buffer must
 * stay unchanged until the last solve.
 */
#include "algutils/src/algutils/acc_unit/c/geometry/estimation/LeastSquares_c.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <numeric>

namespace algutils {
namespace {

void rotate(double *a, double *b, int64_t count, double c, double s) {
  for (int64_t k = 0; k < count; ++k) {
    const double first = a[k], second = b[k];
    a[k] = c * first + s * second;
    b[k] = -s * first + c * second;
  }
}

}  // namespace

JacobiSvd::JacobiSvd(double *columns, int64_t rows, int unknowns)
    : columns_(columns), rows_(rows), unknowns_(unknowns) {
  for (int i = 0; i < unknowns; ++i) {
    squaredNorms_[i] = dot(column(i), column(i));
    v_[i][i] = 1;
  }
  bool rotated = true;
  for (int64_t sweep = 0; rotated && sweep < std::max<int64_t>(rows, 30); ++sweep) {
    rotated = false;
    for (int i = 0; i < unknowns; ++i) {
      // The |= calls orthogonalise for each pair; a short-circuiting || would skip the pairs after
      // the first rotation.
      for (int j = i + 1; j < unknowns; ++j) rotated |= orthogonalise(i, j);
    }
  }
}

double JacobiSvd::dot(const double *a, const double *b) const {
  return std::inner_product(a, a + rows_, b, 0.0);
}

// False when the two columns are orthogonal already.
bool JacobiSvd::orthogonalise(int i, int j) {
  const double product = dot(column(i), column(j));
  // The negated comparison also returns for NaN and for a zero column, so gamma below is above 0.
  if (!(std::abs(product) > 10 * DBL_EPSILON * std::sqrt(squaredNorms_[i] * squaredNorms_[j]))) return false;
  const double p = 2 * product, beta = squaredNorms_[i] - squaredNorms_[j], gamma = std::hypot(p, beta);
  // The larger of the sine and the cosine comes from the root, where no digits cancel.
  const double larger = std::sqrt((gamma + std::abs(beta)) / (2 * gamma)), other = p / (2 * gamma * larger);
  // For beta < 0 the roles swap, which moves the longer column to i. Squared norms 2 and 2 with
  // product 1 give p = 2, beta = 0, gamma = 2 and c = s = 0.707, a turn by 45 degrees.
  const double c = beta < 0 ? other : larger, s = beta < 0 ? larger : other;
  rotate(column(i), column(j), rows_, c, s);
  rotate(v_[i].data(), v_[j].data(), unknowns_, c, s);
  for (const int k : {i, j}) squaredNorms_[k] = dot(column(k), column(k));
  return true;
}

bool JacobiSvd::isDegenerate() const {
  // Only the first unknowns_ entries count; the unused ones are 0 and would make any matrix look
  // degenerate.
  const auto [smallest, largest] = std::minmax_element(squaredNorms_.begin(), squaredNorms_.begin() + unknowns_);
  return std::sqrt(*largest) * FLT_EPSILON > std::sqrt(*smallest);
}

// Singular values that are lost in the rounding of the others are left out.
JacobiSvd::Solution JacobiSvd::solve(const double *b) const {
  double threshold = 0;
  for (int i = 0; i < unknowns_; ++i) threshold += 2 * DBL_EPSILON * std::sqrt(squaredNorms_[i]);
  Solution x{};
  for (int i = 0; i < unknowns_; ++i) {
    if (!(std::sqrt(squaredNorms_[i]) > threshold)) continue;
    // The column is the singular value times u, so dividing by its square leaves (u . b) / sigma:
    // with sigma 2 and u . b = 6 that is 12 / 4 = 3.
    const double share = dot(column(i), b) / squaredNorms_[i];
    for (int k = 0; k < unknowns_; ++k) x[k] += share * v_[i][k];
  }
  return x;
}

}  // namespace algutils
