// Puts each element of a plane at the proportional place of another plane, which is filled first. Of several that meet
// there, the last stays.
#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace {

using namespace yra;
using Param = zqyra_alg_utils_datascatter_param_tag;

// The columns handled in one go, which lets scatterPlane keep its tables on the stack whatever the
// width.
constexpr int kStrip = 1024;

// From the positions along one side of the source to those of the destination.
class Proportion {
 public:
  Proportion(int from, int to) : factor_(static_cast<float>(to) / static_cast<float>(from)), last_(to - 1) {}
  int operator()(int position) const {
    // From 4 positions to 2 the factor is 0.5, so 0, 1, 2, 3 go to 0, 0, 1, 1. The minimum catches
    // a product that rounds up to the size of the destination.
    return std::min(saturate<int32_t>(static_cast<float>(position) * factor_), last_);
  }

 private:
  float factor_;
  int last_;
};

// Works strip by strip. Of 4 rows going to 2, rows 0 and 2 are skipped and rows 1 and 3 written.
// Places that no element reaches keep the fill value, so the filling has to come first.
template <class T>
void scatterPlane(const MatrixView<const uint8_t> &src, const MatrixView<uint8_t> &dst, const Param param) {
  const Proportion down(src.rows(), dst.rows()), across(src.cols(), dst.cols());
  for (int y = 0; y < dst.rows(); ++y) memset(dst.row(y), filter::fillValue<uint8_t>(param.fill), dst.cols());
  for (int first = 0, count = 0; first < src.cols(); first += count) {
    count = std::min(src.cols() - first, kStrip);
    int columns[kStrip];
    for (int x = 0; x < count; ++x) columns[x] = across(first + x);
    for (int y = 0; y < src.rows(); ++y) {
      if (y + 1 < src.rows() && down(y + 1) == down(y)) continue;  // the next row would cover it
      const uint8_t *const from = src.row(y) + first * sizeof(T);
      uint8_t values[kStrip];
      for (int x = 0; x < count; ++x) {
        const float value = load<T>(from + x * sizeof(T));
        // Scaled and shifted with one rounding, then limited to 0 to 255: 200 with a scale of 2
        // becomes 255.
        values[x] = saturate<uint8_t>(std::fma(param.scale, value, param.offset));
      }
      uint8_t *const to = dst.row(down(y));
      // Columns can share a target, and the later one must win, so x has to rise here and the
      // strips have to go from left to right.
      for (int x = 0; x < count; ++x) to[columns[x]] = values[x];
    }
  }
}

// The planes of a tensor follow each other without gaps.
MatrixWindow planeOf(const MatrixWindow &tensor, int64_t index) {
  const int *const sizes = tensor.sizes + tensor.ndims - 2;
  const int64_t *const steps = tensor.steps + tensor.ndims - 2;
  // With 3 rows of 100 bytes, plane 2 begins at byte 600.
  return {tensor.data + index * sizes[0] * steps[0], 2, tensor.type, 1, {sizes[0], sizes[1]}, {steps[0], steps[1]}};
}

int datascatter_st_dt(const MatrixWindow &src, const MatrixWindow &dst, ActiveRange active, const Param &param) {
  if (src.ndims > 2 && active.start != 0) {
    ALG_LOG_ERR("src not support start not equal 0, start is %d\n", active.start);
    return -1;
  }
  // The destination is filled before the source is read, so shared memory would lose the source.
  ALG_CHECK(!filter::overlap(src, dst));
  int64_t planes = src.ndims > 2 ? active.length : 1;
  // A source of 5 x 3 planes with 4 active along the first dimension gives 4 * 3 = 12. The same
  // running index then picks the plane in both matrices.
  for (int d = 1; d < src.ndims - 2; ++d) planes *= src.sizes[d];
  // The callback of DataScatter lets only these two source types through, so whatever is not 8U is
  // 32F here.
  const auto scatter = src.type == KEPO_MATRIX_8U ? scatterPlane<uint8_t> : scatterPlane<float>;
  for (int64_t p = 0; p < planes; ++p) {
    scatter(MatrixView<const uint8_t>(planeOf(src, p)), MatrixView<uint8_t>(planeOf(dst, p)), param);
  }
  return 0;
}

int datascatter_st_dp(const MatrixWindow &src, const MatrixWindow &dst, ActiveRange active, const Param &param) {
  if (dst.type == KEPO_MATRIX_8U) return datascatter_st_dt(src, dst, active, param);
  ALG_LOG_ERR("dst_data_type = %d is not supported.\n", dst.type);
  return -3;
}

}  // namespace

int AlgUtilsACCUnit::DataScatter(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, kepo_matrix_t pos_x,
                                 kepo_matrix_t pos_y, Param *ctrl) {
  if (pos_x || pos_y) {
    ALG_LOG_ERR("current not supoort pos_x and pos_y\n");
    return -1;
  }
  const Where where = YRA_HERE;
  return forEachPair(src, num, dst, [&](const MatrixWindow &from, const MatrixWindow &to, uint32_t i) {
    if (from.type != KEPO_MATRIX_8U && from.type != KEPO_MATRIX_32F) {
      ALG_LOG_ERR_AT(where, "src_data_type = %d is not supported.\n", from.type);
      return -3;
    }
    const ActiveRange active = activeRange(src[i], 0);
    ALG_CHECK_STATUS(datascatter_st_dp(from, to, active, *ctrl));
    // The destination takes over the number of active planes only after the scattering has
    // succeeded; a matrix of two dimensions has no such number to pass on.
    return from.ndims > 2 ? KEPO_Matrix_SetActiveRange(dst[i], 0, 0, active.length) : 0;
  });
}
