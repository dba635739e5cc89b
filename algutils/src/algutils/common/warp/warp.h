// Affine and perspective warps of planes, and of the matrices and images that the units are given. A matrix or an
// image may be its own destination.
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

// Grey, packed RGB or BGR, and the 4:2:0 colour spaces.
bool isServedColorSpace(int kepoColorSpace);

// A perspective warp of every plane; border value k is that of the k-th sample of a pixel. The colour space and the
// planes' types are served, and with 4:2:0 M holds no point pairs. -1 when M describes no map or an access is refused.
int warpImage(kepo_image_t src, kepo_matrix_t M, kepo_image_t dst, const zqyra_alg_utils_warp_param_tag &ctrl,
              PlaneWarp warpPlane);

}  // namespace yra::warp
