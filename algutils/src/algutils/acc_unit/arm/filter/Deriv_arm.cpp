// The first Sobel derivative of bytes with the aperture 3, two rows at a time from the four that they need. The source
// is read where it lies, whatever the border. The delta's whole part is added, and sums wrap around.
#include <cstring>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/copyMakeBorder.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace {

using namespace yra;
using namespace yra::filter;
using Param = zqyra_alg_utils_sobel_param_tag;

struct Job {
  GreyView src;
  MatrixView<int16_t> dst;
  const uint8_t *zeros;  // a row
  uint32_t border;
  int16_t delta;
};

// kRows rows from y on.
template <bool kAlongX, int kRows>
[[gnu::flatten]] void deriveRows(const Job &job, int y) {
  const int cols = job.src.cols();
  const int16_t delta = job.delta;
  const uint8_t *in[kRows + 2];
  int16_t *out[kRows];
  for (int r = 0; r < kRows + 2; ++r) {
    const int from = borderIndex(int64_t{y} + r - 1, job.src.rows(), job.border);
    in[r] = from < 0 ? job.zeros : job.src.row(from);
  }
  for (int r = 0; r < kRows; ++r) out[r] = job.dst.row(y + r);

  const auto deriveColumn = [&](int64_t x, const auto &at) {
    int16_t across[kRows + 2];
    for (int r = 0; r < kRows + 2; ++r) {
      const int left = at(in[r], x - 1), right = at(in[r], x + 1);
      across[r] = static_cast<int16_t>(kAlongX ? right - left : left + right + 2 * at(in[r], x));
    }
    for (int r = 0; r < kRows; ++r) {
      const int sum = kAlongX ? across[r] + 2 * across[r + 1] + across[r + 2] : across[r + 2] - across[r];
      out[r][x] = static_cast<int16_t>(sum + delta);
    }
  };
  const auto inside = [](const uint8_t *row, int64_t x) { return row[x]; };
  const auto anywhere = [&](const uint8_t *row, int64_t x) {
    const int from = borderIndex(x, cols, job.border);
    return from < 0 ? 0 : row[from];
  };
#pragma GCC ivdep
  for (int64_t x = 1; x < cols - 1; ++x) deriveColumn(x, inside);
  for (const int x : {0, cols - 1}) deriveColumn(x, anywhere);
}

template <bool kAlongX>
int sobel_3x3_u8_s16(AlgUtilsACCUnit &unit, const MatrixWindow &src, const MatrixWindow &dst, const Param &param) {
  const uint32_t border = borderMode(param.border_type);
  if (!isBorderMode(border)) {
    ALG_LOG_ERR("copyMakeBorder failed.\n");
    return -1;
  }
  const int rows = src.sizes[0], cols = src.sizes[1];
  uint8_t *const zeros = unit.scratch<uint8_t>(cols);
  if (!zeros) return -1;
  memset(zeros, 0, cols);
  const Job job{GreyView(src), MatrixView<int16_t>(dst), zeros, border, fillValue<int16_t>(param.delta)};
  for (int y = 0; y < rows - 1; y += 2) deriveRows<kAlongX, 2>(job, y);
  if (rows % 2 != 0) deriveRows<kAlongX, 1>(job, rows - 1);
  return 0;
}

}  // namespace

// No other unit is tried after this one, so it hands on the pairs that it does not cover, when its own are done.
int AlgUtilsACCUnit_ARM::Sobel(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, int32_t dx, int32_t dy,
                               Param *ctrl) {
  const bool alongX = dx == 1 && dy == 0, alongY = dx == 0 && dy == 1;
  if (ctrl->ksize != 3 || ctrl->scale != 1 || !(alongX || alongY)) {
    return num == 0 ? 0 : AlgUtilsACCUnit::Sobel(src, num, dst, dx, dy, ctrl);
  }
  const auto covered = [&](uint32_t i) {
    return arePlanesOf(src + i, 1, KEPO_MATRIX_8U) && arePlanesOf(dst + i, 1, KEPO_MATRIX_16S);
  };
  const auto pair = [&](const MatrixWindow &from, const MatrixWindow &to, uint32_t) {
    return (alongX ? sobel_3x3_u8_s16<true> : sobel_3x3_u8_s16<false>)(*this, from, to, *ctrl);
  };
  for (uint32_t i = 0; i < num; ++i) {
    if (covered(i) && forEachPlanePair(src + i, 1, dst + i, InPlace::needsCopy, pair) != 0) return -1;
  }
  return forEachInBatch(
      num, [&](uint32_t i) { return covered(i) ? 0 : AlgUtilsACCUnit::Sobel(src + i, 1, dst + i, dx, dy, ctrl); });
}
