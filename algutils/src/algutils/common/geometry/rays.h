// Rays against a triangle mesh: the life of the handle, the triangle test and the walk over the rays. A unit brings the
// layout of its copy of the mesh and the search through it.
#pragma once

#include <cmath>
#include <limits>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/inner/algutils/operation_handles.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/numbers.h"

namespace yra::rays {

constexpr float kNoHit = std::numeric_limits<float>::infinity();

// T is float, or a vector with one triangle in each lane.
template <class T>
struct Vector3 {
  T x, y, z;

  Vector3 operator+(const Vector3 &b) const { return {x + b.x, y + b.y, z + b.z}; }
  Vector3 operator-(const Vector3 &b) const { return {x - b.x, y - b.y, z - b.z}; }
  T dot(const Vector3 &b) const { return x * b.x + y * b.y + z * b.z; }
  Vector3 cross(const Vector3 &b) const { return {y * b.z - z * b.y, z * b.x - x * b.z, x * b.y - y * b.x}; }
};
using Point = Vector3<float>;

struct Triangle {
  Point a, b, c;
};

// Where a ray meets the plane of a triangle: origin + t direction = A + u (B - A) + v (C - A).
template <class T>
struct Crossing {
  T t, u, v;
};

// The method of Moeller and Trumbore, for both faces. A parallel ray gives infinities or NaN.
template <class T>
Crossing<T> crossPlane(const Vector3<T> &originFromA, const Vector3<T> &direction, const Vector3<T> &toB,
                       const Vector3<T> &toC) {
  const Vector3<T> p = direction.cross(toC), q = originFromA.cross(toB);
  const T inverse = 1 / toB.dot(p);
  return {toC.dot(q) * inverse, originFromA.dot(p) * inverse, direction.dot(q) * inverse};
}

// The caller's triangles, with any steps between them and their vertices.
using Mesh = MatrixView<const uint8_t>;
inline Triangle triangleOf(const Mesh &mesh, int index) {
  return {load<Point>(mesh.at(index, 0)), load<Point>(mesh.at(index, 1)), load<Point>(mesh.at(index, 2))};
}

// Makes a handle of the unit, with room for a multiple of `block` triangles, which `pack` fills. A failure leaves
// nothing behind.
int build(Where where, AlgUtilsACCUnit &unit, RayIntersectAccelHandle **handle, kepo_matrix_t triangles,
          uint32_t buildType, int block, void (*pack)(const Mesh &mesh, uint8_t *copy));

// The distance to the nearest of so many packed triangles in lengths of the direction, or kNoHit.
using Search = float (*)(const uint8_t *copy, int count, Point origin, Point direction);

// These two answer -2 for the handle of another unit. A ray without a hit gets three NaN.
int trace(Where where, AlgUtilsACCUnit &unit, const RayIntersectAccelHandle &handle, kepo_matrix_t origins,
          kepo_matrix_t directions, kepo_matrix_t hits, Search search);
int destroy(Where where, AlgUtilsACCUnit &unit, RayIntersectAccelHandle *handle);

}  // namespace yra::rays
