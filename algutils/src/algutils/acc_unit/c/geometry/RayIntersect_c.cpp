// The nearest point at which each ray meets a mesh; every ray is tested against every triangle.
#include "algutils/src/algutils/common/geometry/rays.h"

namespace {

using namespace yra::rays;

// Packs the triangles one behind the other, which lets nearestHit read the copy as a plain array.
// The copy needs room for mesh.size(0) of them.
void copyTriangles(const Mesh &mesh, uint8_t *copy) {
  for (int i = 0; i < mesh.size(0); ++i) yra::store(copy + i * sizeof(Triangle), triangleOf(mesh, i));
}

// The distance, or kNoHit. Edges and vertices belong to the triangle.
float ray_triangle_intersect(Point origin, Point direction, const Triangle &triangle) {
  // The values u and v weigh the corners b and c, and 1 - u - v weighs a; a point is inside when
  // none is negative. A NaN fails these comparisons and so counts as a miss.
  const auto [t, u, v] = crossPlane(origin - triangle.a, direction, triangle.b - triangle.a, triangle.c - triangle.a);
  return t >= 0 && u >= 0 && v >= 0 && 1 - u - v >= 0 ? t : kNoHit;
}

// Starts from kNoHit, which is also the answer for a mesh without triangles.
float nearestHit(const uint8_t *copy, int count, Point origin, Point direction) {
  const auto *const triangles = reinterpret_cast<const Triangle *>(copy);
  float nearest = kNoHit;
  for (int i = 0; i < count; ++i) nearest = std::min(nearest, ray_triangle_intersect(origin, direction, triangles[i]));
  return nearest;
}

}  // namespace

// Only the first input matrix is used. The layout that copyTriangles writes must match what
// nearestHit reads in RayIntersect_Trace.
int AlgUtilsACCUnit::RayIntersect_AccelBuild(RayIntersectAccelHandle **accel_handle, const kepo_matrix_t *input_mats,
                                             int32_t, zqyra_alg_utils_ray_intersect_build_type build_type, void *) {
  return build(YRA_HERE, *this, accel_handle, input_mats[0], build_type, 1, copyTriangles);
}

int AlgUtilsACCUnit::RayIntersect_Trace(RayIntersectAccelHandle *accel_handle, kepo_matrix_t orig_mat,
                                        kepo_matrix_t dir_mat, kepo_matrix_t dst_mat, void *) {
  return trace(YRA_HERE, *this, *accel_handle, orig_mat, dir_mat, dst_mat, nearestHit);
}

int AlgUtilsACCUnit::RayIntersect_AccelDestroy(RayIntersectAccelHandle *accel_handle) {
  return yra::rays::destroy(YRA_HERE, *this, accel_handle);
}
