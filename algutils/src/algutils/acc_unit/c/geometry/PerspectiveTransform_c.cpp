// Points through a homogeneous matrix. Each element is a point, and its channels are the coordinates.
#include <cfloat>
#include <cmath>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/numbers.h"
#include "algutils/src/algutils/common/batch.h"
#include "algutils/src/algutils/common/tensor/shared_rows.h"

namespace {

using yra::MatrixWindow;

constexpr int kMaxChannels = 256;

// The common shapes are known to the compiler; their products are fused.
template <int kFrom, int kTo>
struct FixedShape {
  // A row holds the factors of the coordinates and then the shift, at index kFrom. For two
  // coordinates, the row (2, 0, 5) and the point (3, 4) give 2 * 3 + 0 * 4 + 5 = 11.
  static constexpr int from = kFrom, to = kTo, kRoom = 3;

  template <class Real>
  static Real apply(const Real *row, const Real *point) {
    Real sum = std::fma(row[0], point[0], row[1] * point[1]);
    if (kFrom == 3) sum = std::fma(row[2], point[2], sum);
    return sum + row[kFrom];
  }
};

// The same sum with sizes known only at run time. It starts from the shift and does not ask for
// fused products, so its last bits may differ from those of FixedShape.
struct AnyShape {
  static constexpr int kRoom = kMaxChannels;
  int from, to;

  template <class Real>
  Real apply(const Real *row, const Real *point) const {
    Real sum = row[from];
    for (int k = 0; k < from; ++k) sum += row[k] * point[k];
    return sum;
  }
};

// A point at infinity becomes the origin.
template <class T, class Real, class Shape>
void transformPoints(const Shape shape, const Real *m, const MatrixWindow &src, const MatrixWindow &dst) {
  MatrixWindow points = src;
  points.channels = 1;  // the walk shall step from point to point
  yra::forEachSharedRow(points, dst, [=](const uint8_t *s, uint8_t *d, const yra::SharedAxis row) {
    for (int64_t i = 0; i < row.count; ++i, s += row.srcStep, d += row.dstStep) {
      Real point[Shape::kRoom];
      // The coordinates are copied out first, so the results stay right even when they are stored
      // over the same point.
      for (int k = 0; k < shape.from; ++k) point[k] = yra::load<T>(s + k * sizeof(T));
      // The weight comes from the last row of the matrix. From 3 to 2 coordinates a row has 4
      // numbers, so that row starts at m + 8. A weight of 0 makes the scale infinite, which does
      // no harm because the store below then picks 0.
      const Real weight = shape.apply(m + shape.to * (shape.from + 1), point), scale = 1 / weight;
      for (int j = 0; j < shape.to; ++j) {
        const Real value = shape.apply(m + j * (shape.from + 1), point) * scale;
        // The limit is FLT_EPSILON for doubles too, so a weight of 1e-8 already counts as
        // infinity. A NaN weight fails the comparison and gives 0 as well.
        yra::store(d + j * sizeof(T), static_cast<T>(std::abs(weight) > FLT_EPSILON ? value : 0));
      }
    }
  });
}

template <class T, class Real>
int transform(AlgUtilsACCUnit &unit, const yra::MatrixView<const uint8_t> &matrix, const MatrixWindow &src,
              const MatrixWindow &dst) {
  // The matrix is copied into scratch memory, converted to the type of the arithmetic and packed
  // without gaps between rows, since transformPoints finds a row by multiplying.
  Real *const m = unit.scratch<Real>(matrix.rows() * matrix.cols());
  if (!m) return -1;
  for (int i = 0; i < matrix.rows() * matrix.cols(); ++i) {
    const uint8_t *const element = matrix.at(i / matrix.cols(), i % matrix.cols());
    m[i] = matrix.type() == KEPO_MATRIX_32F ? yra::load<float>(element) : yra::load<double>(element);
  }
  // The channels decide the shape, and transformPoints reads to + 1 rows of from + 1 numbers.
  // Points of 3 channels on both sides therefore need a matrix of 4 by 4.
  const AnyShape shape{src.channels, dst.channels};
  if (shape.from == 2 && shape.to == 2) {
    transformPoints<T>(FixedShape<2, 2>(), m, src, dst);
  } else if (shape.from == 3 && shape.to == 3) {
    transformPoints<T>(FixedShape<3, 3>(), m, src, dst);
  } else if (shape.from == 3 && shape.to == 2) {
    transformPoints<T>(FixedShape<3, 2>(), m, src, dst);
  } else {
    transformPoints<T>(shape, m, src, dst);
  }
  return 0;
}

}  // namespace

// The arithmetic has single precision only when both the points and the matrix have.
int AlgUtilsACCUnit::PerspectiveTransform(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *M,
                                          kepo_matrix_t *dst) {
  return yra::forEachPair(src, num, dst, [&](const MatrixWindow &from, const MatrixWindow &to, uint32_t i) {
    const auto matrix = yra::readView<uint8_t>(M[i]);
    if (!matrix) return -1;
    // Points in double are computed in double whatever the matrix holds.
    if (KEPO_MATRIX_TYPE_BASE(from.type) == KEPO_MATRIX_64F) return transform<double, double>(*this, matrix, from, to);
    if (KEPO_MATRIX_TYPE_BASE(from.type) != KEPO_MATRIX_32F) return -1;
    // Float points with a double matrix are computed in double and rounded to float when stored.
    return (matrix.type() == KEPO_MATRIX_32F ? transform<float, float> : transform<float, double>)(*this, matrix, from,
                                                                                                   to);
  });
}
