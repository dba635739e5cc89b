// Least squares with a few unknowns, through a singular value decomposition by one-sided Jacobi rotations.
#pragma once

#include <array>
#include <cstdint>

namespace algutils {

class JacobiSvd {
 public:
  static constexpr int kMaxUnknowns = 5;
  using Solution = std::array<double, kMaxUnknowns>;

  // The matrix is given column by column, and is overwritten; it must be finite and outlive the object.
  JacobiSvd(double *columns, int64_t rows, int unknowns);

  // The largest singular value times FLT_EPSILON is above the smallest.
  bool isDegenerate() const;
  // The x of least length that brings A x nearest to b, which has a value for each row.
  Solution solve(const double *b) const;

 private:
  double *column(int index) const { return columns_ + index * rows_; }
  double dot(const double *a, const double *b) const;
  bool orthogonalise(int i, int j);

  double *const columns_;
  const int64_t rows_;
  const int unknowns_;
  Solution squaredNorms_{};  // of the columns: in the end the squares of the singular values
  std::array<Solution, kMaxUnknowns> v_{};
};

}  // namespace algutils
