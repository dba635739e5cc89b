/*
 * Turns a caller's matrix into the coefficients that lead from destination to source pixels.
 * readMap checks type and shape, copies the elements into a 4 x 4 array of doubles, and mapOf then
 * fits point pairs, takes the rows as they are or inverts them, depending on the flags. The
 * arithmetic is in doubles, and the result is rounded to float at the end if the matrix held
 * floats. get_rotate_matrix goes the opposite way: it writes a matrix from source to destination,
 * which needs the inversion when it is read back.
 */
#include "algutils/src/algutils/common/warp/coefficients.h"

#include <Eigen/LU>
#include <algorithm>
#include <cmath>

#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/numbers.h"
#include "algutils/include/records/geometry.h"

namespace yra::warp {

namespace {

using Rows = double[4][4];
using Matrix3 = Eigen::Matrix<double, 3, 3, Eigen::RowMajor>;

int rowsOf(Kind kind) {
  return kind == Kind::affine ? 2 : 3;
}

double narrowed(double value, bool toFloat) {
  return toFloat ? static_cast<float>(value) : value;
}

void invertAffine(double *coeffs) {
  const double a = coeffs[0], b = coeffs[1], c = coeffs[2], d = coeffs[3], e = coeffs[4], f = coeffs[5];
  // For a singular matrix r is 0, and with it all six coefficients.
  const double determinant = std::fma(a, e, -(b * d)), r = determinant != 0 ? 1 / determinant : 0;
  coeffs[0] = e * r;
  coeffs[1] = -b * r;
  coeffs[3] = -d * r;
  coeffs[4] = a * r;
  // The shifts are built from the inverted coefficients above, so they come last. Doubling with a
  // shift of (3, 5) has the determinant 4 and inverts to halving with a shift of (-1.5, -2.5).
  coeffs[2] = std::fma(-coeffs[0], c, -(coeffs[1] * f));
  coeffs[5] = std::fma(-coeffs[3], c, -(coeffs[4] * f));
}

void invertPerspective(double *coeffs) {
  Matrix3 inverse = Matrix3::Identity();
  bool invertible = false;
  // The limit applies to the absolute value of the determinant, which grows with the cube of the
  // matrix's scale. The inverse is not divided by its last element, so c8 need not be 1.
  Matrix3(coeffs).computeInverseWithCheck(inverse, invertible, 1e-12);
  Matrix3::Map(coeffs) = invertible ? inverse : Matrix3(Matrix3::Identity());
}

// Each pair gives an equation for u and one for v. Three pairs settle c0 to c5, four c6 and c7 as well.
void fitPairs(const Rows &pairs, int count, Map &map) {
  using System = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, 0, 8, 8>;  // on the stack
  using Column = Eigen::Matrix<double, Eigen::Dynamic, 1, 0, 8, 1>;
  System system = System::Zero(2 * count, 2 * count);
  Column sources(2 * count);
  for (int axis = 0; axis < 2; ++axis) {
    for (int i = 0; i < count; ++i) {
      // The equations for u fill the first count rows, those for v the rest. Multiplying out the
      // division by c6 x + c7 y + 1 moves two terms to the left side: the pair (10, 20, 1, 2)
      // gives the u row 1 2 1 0 0 0 -10 -20, equal to 10.
      const int row = axis * count + i;
      const double source = sources[row] = pairs[i][axis];
      for (int k = 0; k < 2; ++k) {
        system(row, 3 * axis + k) = pairs[i][2 + k];
        if (count == 4) system(row, 6 + k) = narrowed(-pairs[i][2 + k] * source, map.inFloats);
      }
      system(row, 3 * axis + 2) = 1;
    }
  }
  const Column solution = system.fullPivLu().solve(sources);
  // This sets c0 to c5 or c0 to c7; the others keep their defaults, above all c8 = 1.
  std::copy_n(solution.data(), 2 * count, map.c);
}

// m has room for 4 x 4 and the loops follow the view, so describesMap must have accepted M first.
bool readRows(kepo_matrix_t M, Rows &m) {
  const auto view = readView<uint8_t>(M);
  if (!view) return false;
  for (int i = 0; i < view.rows(); ++i) {
    for (int j = 0; j < view.cols(); ++j) {
      m[i][j] = view.type() == KEPO_MATRIX_32F ? load<float>(view.at(i, j)) : load<double>(view.at(i, j));
    }
  }
  return true;
}

Map mapOf(const Rows &m, Kind kind, bool inFloats, uint32_t flags) {
  Map map{kind, inFloats};
  if (flags & ZQYRA_ALG_UTILS_WARP_POINT_PAIRS) {
    fitPairs(m, rowsOf(kind) + 1, map);
  } else {
    for (int i = 0; i < rowsOf(kind); ++i) std::copy_n(m[i], 3, map.c + 3 * i);
    // Point pairs already yield the map from destination to source, so this flag matters only for
    // a matrix.
    if (!(flags & ZQYRA_ALG_UTILS_WARP_INVERSE_MAP)) (kind == Kind::affine ? invertAffine : invertPerspective)(map.c);
  }
  for (double &c : map.c) c = narrowed(c, inFloats);
  return map;
}

template <class T>
int coefficientsOf(kepo_matrix_t M, Kind kind, uint32_t flags, T *coeffs) {
  Map map;
  if (!readMap(M, kind, flags, map)) return -1;
  // Reached only on success, so coeffs is untouched after a failure. An affine map hands out 6
  // numbers, a perspective one 9.
  std::copy_n(map.c, 3 * rowsOf(kind), coeffs);
  return 0;
}

}  // namespace

bool describesMap(kepo_matrix_t M, Kind kind, uint32_t flags) {
  const uint32_t type = KEPO_Matrix_Type(M);
  // Pairs add one row and one column: 2 x 3 becomes 3 x 4, and 3 x 3 becomes 4 x 4.
  const int more = flags & ZQYRA_ALG_UTILS_WARP_POINT_PAIRS ? 1 : 0;
  return (type == KEPO_MATRIX_32F || type == KEPO_MATRIX_64F) && KEPO_Matrix_Rows(M) == rowsOf(kind) + more &&
         KEPO_Matrix_Cols(M) == 3 + more;
}

bool readMap(kepo_matrix_t M, Kind kind, uint32_t flags, Map &map) {
  Rows m = {};
  if (!describesMap(M, kind, flags) || !readRows(M, m)) return false;
  map = mapOf(m, kind, KEPO_Matrix_Type(M) == KEPO_MATRIX_32F, flags);
  return true;
}

bool readHalfSizeMap(kepo_matrix_t M, uint32_t flags, Map &map) {
  constexpr float kScale[3] = {0.5f, 0.5f, 1};
  Rows m = {};
  if (!describesMap(M, Kind::perspective, 0) || !readRows(M, m)) return false;
  for (int i = 0; i < 3; ++i) {
    // Halves the coordinates on both sides of M: a shift of 10 becomes 5, a perspective term of
    // 0.001 becomes 0.002, and the upper left 2 x 2 stays. This holds for M and its inverse alike,
    // so the flags can be applied afterwards, but they must not ask for point pairs.
    for (int j = 0; j < 3; ++j) m[i][j] = static_cast<float>(m[i][j]) * (kScale[i] / kScale[j]);
  }
  map = mapOf(m, Kind::perspective, true, flags);
  return true;
}

}  // namespace yra::warp

int get_warp_affine_coeffs_32f(kepo_matrix_t M, float coeffs[6], uint32_t flags) {
  return yra::warp::coefficientsOf(M, yra::warp::Kind::affine, flags, coeffs);
}

int get_warp_affine_coeffs_64f(kepo_matrix_t M, double coeffs[6], uint32_t flags) {
  return yra::warp::coefficientsOf(M, yra::warp::Kind::affine, flags, coeffs);
}

int get_warp_perspective_coeffs_32f(kepo_matrix_t M, float coeffs[9], uint32_t flags) {
  return yra::warp::coefficientsOf(M, yra::warp::Kind::perspective, flags, coeffs);
}

int get_warp_perspective_coeffs_64f(kepo_matrix_t M, double coeffs[9], uint32_t flags) {
  return yra::warp::coefficientsOf(M, yra::warp::Kind::perspective, flags, coeffs);
}

int get_rotate_matrix(int src_width, int src_height, int dst_width, int dst_height, kepo_matrix_t M, double angle,
                      double scale) {
  const auto map = yra::writeView<double>(M);
  if (!map) return -1;
  const double radians = angle * (M_PI / 180), a = scale * std::cos(radians), b = scale * std::sin(radians);
  const double right = src_width - 1, bottom = src_height - 1;
  // The shifts carry the source's centre to the destination's. Turning 5 x 3 by 90 degrees into 3
  // x 5 gives (2 - y, x), which takes (2, 1) to (1, 2).
  const double rows[2][3] = {{a, -b, (dst_width - 1 - a * right + b * bottom) * 0.5},
                             {b, a, (dst_height - 1 - b * right - a * bottom) * 0.5}};
  for (int i = 0; i < 6; ++i) *map.at(i / 3, i % 3) = rows[i / 3][i % 3];
  return 0;
}
