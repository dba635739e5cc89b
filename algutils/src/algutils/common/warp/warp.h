// Affine and perspective warps of planes, and of the batches of matrices that the units are given.
#pragma once

#include "algutils/src/algutils/common/warp/sampler.h"

namespace yra::warp {

using PlaneWarp = void (*)(const Planes &planes, const Map &map, const zqyra_alg_utils_warp_param_tag &ctrl);

// The portable unit's PlaneWarp. Of the flags only the interpolation is read.
void remap(const Planes &planes, const Map &map, const zqyra_alg_utils_warp_param_tag &ctrl);

// The sources have types that are served. -1 before the first write for a matrix M that describes no map, a destination
// of another type and gaps between columns; -1 too when an access is refused.
int warpMatrices(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *M, kepo_matrix_t *dst,
                 const zqyra_alg_utils_warp_param_tag &ctrl, Kind kind, PlaneWarp warpPlane);

}  // namespace yra::warp
