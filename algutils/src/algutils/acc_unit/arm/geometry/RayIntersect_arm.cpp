// Rays against a mesh that is packed in blocks of four triangles, one in each lane.
#include "algutils/src/algutils/common/float4.h"
#include "algutils/src/algutils/common/geometry/rays.h"

namespace {

using namespace yra::rays;
using namespace yra::float4;
using Points = Vector3<Float4>;

constexpr int kLanes = 4;

// Nine vectors, or 36 floats. nearestHit reads them by offset, minusA at 0, b at 12 and c at 24,
// so the order of these fields is part of the format and has to change together with its loads.
struct Block {
  Points minusA, b, c;
};

// The lanes behind the last triangle repeat it.
void packBlocks(const Mesh &mesh, uint8_t *copy) {
  // Six triangles make two blocks, the second holding triangles 4, 5, 5 and 5. The copy therefore
  // needs room for the count rounded up to whole blocks.
  for (int first = 0; first < mesh.size(0); first += kLanes, copy += sizeof(Block)) {
    Block block{};
    for (int lane = 0; lane < kLanes; ++lane) {
      const auto [a, b, c] = triangleOf(mesh, std::min(first + lane, mesh.size(0) - 1));
      const auto put = [lane](Points &points, Point point) {
        points.x[lane] = point.x;
        points.y[lane] = point.y;
        points.z[lane] = point.z;
      };
      // The first corner is stored negated, so that nearestHit can move the ray's origin and the
      // other two corners to it by plain additions.
      put(block.minusA, {-a.x, -a.y, -a.z});
      put(block.b, b);
      put(block.c, c);
    }
    yra::store(copy, block);
  }
}

Points loadPoints(const float *from) {
  return {loadFloat4(from), loadFloat4(from + kLanes), loadFloat4(from + 2 * kLanes)};
}

Points inAllLanes(Point point) {
  return {splat(point.x), splat(point.y), splat(point.z)};
}

// Keeps the nearest hit of each lane over all blocks and joins the lanes at the end. The repeated
// triangles in the last block change nothing, as they give the same t again. The count may end
// within a block: 6 runs the loop at 6 and at 2.
float nearestHit(const uint8_t *copy, int count, Point origin, Point direction) {
  const Points o = inAllLanes(origin), d = inAllLanes(direction);
  const auto *block = reinterpret_cast<const float *>(copy);
  Float4 nearest = splat(kNoHit);
  for (; count > 0; count -= kLanes, block += 9 * kLanes) {
    const Points minusA = loadPoints(block), b = loadPoints(block + 3 * kLanes), c = loadPoints(block + 6 * kLanes);
    const auto [t, u, v] = crossPlane(o + minusA, d, b + minusA, c + minusA);
    // A lane takes t when the hit is not behind the origin, lies within the three edges and is
    // nearer than the one it holds. A comparison with NaN is false, so a lane without a valid
    // number keeps its old value. With no hit at all, kNoHit comes back.
    nearest = ((u >= 0) & (v >= 0) & (t >= 0) & (1 - (u + v) >= 0) & (t < nearest)) ? t : nearest;
  }
  return std::min(std::min(nearest[0], nearest[1]), std::min(nearest[2], nearest[3]));
}

}  // namespace

int AlgUtilsACCUnit_ARM::RayIntersect_AccelBuild(RayIntersectAccelHandle **accel_handle,
                                                 const kepo_matrix_t *input_mats, int32_t,
                                                 zqyra_alg_utils_ray_intersect_build_type build_type, void *) {
  // packBlocks writes the layout that nearestHit reads in RayIntersect_Trace; the two and kLanes
  // have to be changed together.
  return build(YRA_HERE, *this, accel_handle, input_mats[0], build_type, kLanes, packBlocks);
}

int AlgUtilsACCUnit_ARM::RayIntersect_Trace(RayIntersectAccelHandle *accel_handle, kepo_matrix_t orig_mat,
                                            kepo_matrix_t dir_mat, kepo_matrix_t dst_mat, void *) {
  return trace(YRA_HERE, *this, *accel_handle, orig_mat, dir_mat, dst_mat, nearestHit);
}

int AlgUtilsACCUnit_ARM::RayIntersect_AccelDestroy(RayIntersectAccelHandle *accel_handle) {
  return yra::rays::destroy(YRA_HERE, *this, accel_handle);
}
