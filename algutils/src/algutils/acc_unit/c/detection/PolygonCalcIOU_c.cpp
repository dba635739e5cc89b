// The overlap of polygons, pair by pair: a row holds x and y of the points in turn.
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_access.h"
#include "algutils/src/algutils/common/detection/polygon_geometry.h"

int AlgUtilsACCUnit::PolygonCalcIOU(const kepo_matrix_t *polygon_a, const kepo_matrix_t *polygon_b, uint32_t num,
                                    kepo_matrix_t *result_iou) {
  for (uint32_t i = 0; i < num; ++i) {
    const auto a = yra::readView<zqyra_alg_utils_point2f_tag>(polygon_a[i]);
    const auto b = yra::readView<zqyra_alg_utils_point2f_tag>(polygon_b[i]);
    const auto result = yra::writeView<float>(result_iou[i]);
    if (!a || !b || !result) return -1;
    for (int r = 0; r < a.rows(); ++r) *result.row(r) = polygon_iou(a.row(r), b.row(r), a.cols() / 2, b.cols() / 2);
  }
  return 0;
}
