// The scores of points on epipolar lines, four points at a time. Only the look into the disparity map goes lane by
// lane. All of it is in single precision, so the results are the portable unit's up to rounding.
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/acc_unit/arm/elementwise.h"
#include "algutils/src/algutils/common/filter/stereo.h"
#include "algutils/src/algutils/common/float4.h"

namespace {

using namespace yra;
using namespace yra::arm;
using namespace yra::float4;
using namespace yra::filter;
using Param = zqyra_alg_utils_stereo_mapping_param_tag;
using Int4 = Vector<int32_t>;

constexpr int kLanes = 4;

Float4 toFloats(Int4 values) {
  return __builtin_convertvector(values, Float4);
}

Float4 choose(Int4 mask, Float4 yes, float no) {
  return bitCast<Float4>((mask & bitCast<Int4>(yes)) | (~mask & bitCast<int32_t>(no)));
}

// Of the points at (x, y) of the rectified picture. Here and below, what is no number fails the test of its range.
Float4 score(const Param &param, Float4 x, Float4 y, Float4 disparity, StereoPoint reference) {
  const Float4 point[] = {(x - param.reproj_cx) * param.baseline / disparity,
                          (y - param.reproj_cy) * param.baseline / disparity, param.focal * param.baseline / disparity};
  const auto projected = [&](int row) {
    const float *const p = param.projection + 4 * row;
    return p[0] * point[0] + p[1] * point[1] + p[2] * point[2] - p[3];
  };
  const Float4 w = projected(2);
  const Float4 u = projected(0) * param.proj_fx / w + param.proj_cx,
               v = projected(1) * param.proj_fy / w + param.proj_cy;
  const float right = static_cast<float>(param.proj_width) - 1, bottom = static_cast<float>(param.proj_height) - 1;
  const Int4 seen = (disparity >= 0.01f) & (disparity <= 128) & ((w <= -1) | (w >= 1)) & (u >= 0) & (u <= right) &
                    (v >= 0) & (v <= bottom);
  const Float4 du = u - static_cast<float>(reference.x), dv = v - static_cast<float>(reference.y);
  return choose(seen, fma4(du, du, dv * dv), kNoStereoMatch);
}

// Four points and their scores. A point that meets the disparity map is replaced by its rectified self.
[[gnu::always_inline]] inline void mapPoints(const Param &param, const uint16_t *disparities, StereoPoint reference,
                                             uint8_t *points, uint8_t *scores) {
  static_assert(__BYTE_ORDER__ == __ORDER_LITTLE_ENDIAN__, "x is the low half of a point");
  const auto pairs = bitCast<Uint4>(loadVector(points));
  const Float4 givenX = toFloats(bitCast<Int4>(pairs << 16) >> 16), givenY = toFloats(bitCast<Int4>(pairs) >> 16);
  const auto mapped = [&](int row) {
    const float *const h = param.homography + 3 * row;
    return h[0] * givenX + h[1] * givenY + h[2];
  };
  const Float4 x = mapped(0) * param.rect_fx / mapped(2) + param.rect_cx;
  const Float4 y = mapped(1) * param.rect_fy / mapped(2) + param.rect_cy;
  const Float4 column = x + 0.5f - (param.disp_shift_b - param.disp_shift_a), row = y + 0.5f;
  const Int4 inside = (column > -1) & (column < static_cast<float>(param.width)) & (row > -1) &
                      (row < static_cast<float>(param.height));
  Int4 sixteenths = {};  // 0 is no disparity
#pragma GCC unroll 4
  for (int i = 0; i < kLanes; ++i) {
    if (!inside[i]) continue;
    store(points + i * sizeof(StereoPoint), StereoPoint{saturate<int16_t>(x[i]), saturate<int16_t>(y[i])});
    sixteenths[i] = disparities[static_cast<int64_t>(row[i]) * param.width + static_cast<int64_t>(column[i])];
  }
  storeVector(scores, bitCast<Vector<uint8_t>>(score(param, x, y, toFloats(sixteenths) / 16, reference)));
}

// The record is a copy, which no store can change.
void mapLine(const Param param, const uint16_t *disparities, const StereoLine line) {
  static_assert(sizeof(StereoPoint) == sizeof(float));
  const size_t size = line.count * sizeof(float), rest = size % sizeof(Float4), whole = size - rest;
  for (size_t at = 0; at < whole; at += sizeof(Float4)) {
    mapPoints(param, disparities, line.reference, line.points + at, line.scores + at);
  }
  if (rest == 0) return;
  uint8_t points[sizeof(Float4)] = {}, scores[sizeof(Float4)];
  memcpy(points, line.points + whole, rest);
  mapPoints(param, disparities, line.reference, points, scores);
  memcpy(line.points + whole, points, rest);
  memcpy(line.scores + whole, scores, rest);
}

}  // namespace

int AlgUtilsACCUnit_ARM::StereoMapping(kepo_matrix_t epis_mat, kepo_matrix_t mid_warp_mat, kepo_matrix_t epis_num_mat,
                                       kepo_matrix_t epi_right_mat, kepo_matrix_t, const uint16_t *disparity,
                                       Param *param) {
  const StereoCall call{epis_mat, mid_warp_mat, epis_num_mat, epi_right_mat, disparity, param};
  return forEachStereoLine(call, [&](const StereoLine &line) { mapLine(*param, disparity, line); });
}
