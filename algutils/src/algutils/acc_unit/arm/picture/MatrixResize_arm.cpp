// The planes of 8-bit matrices, stretched or sampled at the caller's coordinates.
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/acc_unit/arm/picture/resize_planes.h"
#include "algutils/src/algutils/common/batch.h"
#include "algutils/src/algutils/common/filter/planes.h"
#include "algutils/src/algutils/common/tensor/strided_copy.h"

namespace {

using namespace yra::arm;
using namespace yra::resize;
using yra::MatrixWindow;

// Checks a batch of 8-bit matrices and hands their planes, pair by pair, to the shared plane
// resizers. Both entry points test every pair before the first pixel is written, so a -1 from
// these tests leaves the destinations untouched. The stretch derives its coordinates from the
// sizes of each pair, while the sampling reads them from two tables that serve the whole batch.
bool isMethod(int32_t method) {
  return method == ZQYRA_ALG_UTILS_INTERP_MODE_BILINEAR || method == ZQYRA_ALG_UTILS_INTERP_MODE_NEAREST;
}

bool areBytePlanes(kepo_matrix_t src, kepo_matrix_t dst) {
  const uint32_t type = KEPO_Matrix_Type(src);
  return KEPO_MATRIX_TYPE_BASE(type) == KEPO_MATRIX_8U && KEPO_MATRIX_TYPE_CHANNEL(type) <= 3 &&
         haveSamePlanes(src, dst) && hasDenseRows(src) && hasDenseRows(dst);
}

// Larger planes are the portable unit's, whose coordinates have the precision for them.
bool isWithinLimits(kepo_matrix_t src) {
  // Takes the last two sizes, so the matrix needs at least two dimensions. With elements of 3
  // bytes, 21845 columns make 65535 bytes and pass; 21846 do not.
  const int32_t *const sizes = KEPO_Matrix_Sizes(src) + KEPO_Matrix_Ndims(src) - 2;
  return sizes[0] <= UINT16_MAX && int64_t{sizes[1]} * KEPO_Matrix_ElementSize(src) <= UINT16_MAX;
}

}  // namespace

int AlgUtilsACCUnit_ARM::MatrixResize(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, int32_t method) {
  for (uint32_t i = 0; i < num; ++i) {
    if (!isMethod(method) || !areBytePlanes(src[i], dst[i]) || !isWithinLimits(src[i])) return -1;
  }
  return yra::forEachPair(src, num, dst, [&](const MatrixWindow &from, const MatrixWindow &to) {
    // With equal sizes the scale is 1 and position i is (i + 0.5) - 0.5 = i, so either method
    // would only reproduce the source.
    if (!std::equal(from.sizes, from.sizes + from.ndims, to.sizes)) return resize_plane_arm(*this, from, to, method);
    yra::copy_strided_dims(from, to);
    return 0;
  });
}

int AlgUtilsACCUnit_ARM::MatrixResizeWithLut(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, int32_t method,
                                             kepo_matrix_t pos_x, kepo_matrix_t pos_y) {
  const PositionTable xs(pos_x), ys(pos_y);
  for (uint32_t i = 0; i < num; ++i) {
    if (!isMethod(method) || KEPO_Matrix_Ndims(src[i]) != 2 || !areBytePlanes(src[i], dst[i])) return -1;
    if (!xs.holds(KEPO_Matrix_Cols(dst[i])) || !ys.holds(KEPO_Matrix_Rows(dst[i]))) return -1;
  }
  // One source beyond the limits sends the whole batch to the base class.
  if (!std::all_of(src, src + num, isWithinLimits)) {
    return AlgUtilsACCUnit::MatrixResizeWithLut(src, num, dst, method, pos_x, pos_y);
  }
  const auto sample = method == ZQYRA_ALG_UTILS_INTERP_MODE_NEAREST ? resize_nearest_lut_arm : resize_bilinear_lut_arm;
  return yra::forEachPair(src, num, dst, [&](MatrixWindow from, const MatrixWindow &to) {
    // Without the detached source, rows still to be read could already be overwritten by the
    // result.
    if (yra::filter::overlap(from, to) && !yra::filter::detach(from)) return -1;
    return sample(*this, from, to, xs, ys);
  });
}
