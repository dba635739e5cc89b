// The magnitude and the direction of the 3 x 3 Sobel gradient.
#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/filter/derivative.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace {

using namespace yra;
using namespace yra::filter;
using Param = zqyra_alg_utils_mag_and_ang_param_tag;

void fillMagnitudes(const int16_t *dx, const int16_t *dy, int cols, const Param param, uint16_t *__restrict out) {
  const auto kept = [&](uint16_t magnitude) -> uint16_t { return magnitude < param.mag_thresh ? 0 : magnitude; };
  if (param.mag_calc_flag == 0) {
    for (int x = 0; x < cols; ++x) out[x] = kept(std::abs(dx[x]) + std::abs(dy[x]));
    return;
  }
  for (int x = 0; x < cols; ++x) {
    out[x] = kept(static_cast<int32_t>(std::sqrt(static_cast<float>(dx[x] * dx[x] + dy[x] * dy[x]))));
  }
}

// The definition: one of 256 steps, or of eight sectors around the axes and diagonals.
uint8_t exactAngle(int dx, int dy, bool fine) {
  auto degrees = static_cast<float>(std::atan2(dy, dx) * 180 / 3.14159265);
  if (degrees < 0) degrees += 360;
  if (fine) return static_cast<uint8_t>(static_cast<int>(degrees * 0.7111111 + 0.5));
  const float clockwise = 360 - degrees;
  return (8 - static_cast<int>((clockwise + 22.5) / 45)) % 8;
}

// The angle in turns, to two millionths of one (Abramowitz and Stegun, 4.4.47).
inline float estimateTurns(int32_t dx, int32_t dy) {
  constexpr float kTurn = 6.28318531f;
  const float x = std::abs(static_cast<float>(dx)), y = std::abs(static_cast<float>(dy));
  // The addend keeps 0 / 0 away and is lost beside any other divisor.
  const float t = select(y > x, x, y) / (select(y > x, y, x) + 1e-20f), t2 = t * t;
  float turns = std::fma(0.0208351f / kTurn, t2, -0.0851330f / kTurn);
  turns = std::fma(turns, t2, 0.1801410f / kTurn);
  turns = std::fma(turns, t2, -0.3302995f / kTurn);
  turns = std::fma(turns, t2, 0.9998660f / kTurn) * t;
  turns = select(y > x, 0.25f - turns, turns);
  turns = select(dx < 0, 0.5f - turns, turns);
  return select(dy < 0, 1 - turns, turns);
}

// The estimate decides, except for the few angles that lie so near the edge of a step that it might be wrong.
void fillAngles(const int16_t *dx, const int16_t *dy, int cols, bool fine, uint16_t *__restrict codes,
                uint8_t *__restrict doubts, uint8_t *__restrict out) {
  // A code is the step, and above its 8 bits whether it is in doubt.
  const int32_t steps = fine ? 256 : 8, doubt = fine ? 64 : 4;  // in 1/65536 of a step
  const float scale = static_cast<float>(steps << 16), offset = static_cast<float>(32768 + doubt);
  for (int x = 0; x < cols; ++x) {
    const auto position = static_cast<int32_t>(std::fma(estimateTurns(dx[x], dy[x]), scale, offset));
    codes[x] = (position >> 16 & (steps - 1)) | ((position & 65535) < 2 * doubt) << 8;
  }
  for (int x = 0; x < cols; ++x) {
    out[x] = static_cast<uint8_t>(codes[x]);
    doubts[x] = codes[x] >> 8;
  }
  const uint8_t *const end = doubts + cols;
  for (const uint8_t *at = doubts; (at = static_cast<const uint8_t *>(memchr(at, 1, end - at))); ++at) {
    const int64_t x = at - doubts;
    out[x] = exactAngle(dx[x], dy[x], fine);
  }
}

// ang may be without an address.
int findGradients(AlgUtilsACCUnit &unit, const GreyView &src, const MatrixView<uint16_t> &mag,
                  const MatrixView<uint8_t> &ang, const Param &param) {
  const int cols = src.cols();
  int16_t *dx, *dy;
  uint16_t *codes;
  uint8_t *doubts;
  if (!takeScratch(unit, span(dx, cols), span(dy, cols), span(codes, cols), span(doubts, cols))) {
    ALG_LOG_ERR_AT((Where{"MagAndAng", __LINE__}), "create matrix failed\n");
    return -1;
  }
  const zqyra_alg_utils_sobel_param_tag sobel{3, 1, 0, ZQYRA_ALG_UTILS_BORDER_REFLECT};
  const auto alongX = Derivative::sobel(1, 0, sobel), alongY = Derivative::sobel(0, 1, sobel);
  for (int y = 0; y < src.rows(); ++y) {
    alongX->row(src, y, dx);
    alongY->row(src, y, dy);
    fillMagnitudes(dx, dy, cols, param, mag.row(y));
    if (ang) fillAngles(dx, dy, cols, param.ang_calc_flag != 0, codes, doubts, ang.row(y));
  }
  return 0;
}

}  // namespace

int AlgUtilsACCUnit::MagAndAng(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *mag, kepo_matrix_t *ang,
                               Param *ctrl) {
  ALG_CHECK(ctrl->ksize == 3);
  const auto pair = [&](MatrixWindow picture, const MatrixWindow &magnitudes, uint32_t i) {
    if (picture.type != KEPO_MATRIX_8U || magnitudes.type != KEPO_MATRIX_16U) return -3;
    MatrixWindow angles;
    if (ang) {
      angles = openMatrix(ang[i], Access::write, Extent::whole);
      ALG_CHECK_STATUS(checkSideInput(angles, KEPO_MATRIX_8U, magnitudes));
      ALG_CHECK_STATUS(preparePair(picture, angles, InPlace::needsCopy));
    }
    return findGradients(*this, GreyView(picture), MatrixView<uint16_t>(magnitudes), MatrixView<uint8_t>(angles),
                         *ctrl);
  };
  return forEachPlanePair(src, num, mag, InPlace::needsCopy, pair);
}
