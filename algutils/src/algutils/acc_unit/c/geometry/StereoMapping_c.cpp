// Scores points on epipolar lines: each is rectified, given its depth by the disparity map, and projected into the
// second picture, where its squared distance from the line's reference point is its score.
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/filter/stereo.h"

namespace {

using namespace yra;
using namespace yra::filter;
using Param = zqyra_alg_utils_stereo_mapping_param_tag;

// Of the point at (x, y) of the rectified picture. Here and below, what is no number fails the test of its range.
float score(const Param &param, float x, float y, float disparity, StereoPoint reference) {
  if (disparity < 0.01f || disparity > 128) return kNoStereoMatch;
  const float point[] = {(x - param.reproj_cx) * param.baseline / disparity,
                         (y - param.reproj_cy) * param.baseline / disparity, param.focal * param.baseline / disparity};
  const auto projected = [&](int row) {
    const float *const p = param.projection + 4 * row;
    return p[0] * point[0] + p[1] * point[1] + p[2] * point[2] - p[3];
  };
  const float w = projected(2);
  if (std::abs(w) < 1) return kNoStereoMatch;
  const float u = projected(0) * param.proj_fx / w + param.proj_cx;
  const float v = projected(1) * param.proj_fy / w + param.proj_cy;
  if (!(u >= 0 && u <= param.proj_width - 1.0 && v >= 0 && v <= param.proj_height - 1.0)) return kNoStereoMatch;
  const float du = u - reference.x, dv = v - reference.y;
  return du * du + dv * dv;
}

// A point that meets the disparity map is replaced by its rectified self.
float mapPoint(const Param &param, const uint16_t *disparities, StereoPoint &point, StereoPoint reference) {
  const auto mapped = [&](int row) {
    const float *const h = param.homography + 3 * row;
    return std::fma(h[0], static_cast<float>(point.x), h[1] * point.y) + h[2];
  };
  const float x = mapped(0) * param.rect_fx / mapped(2) + param.rect_cx;
  const float y = mapped(1) * param.rect_fy / mapped(2) + param.rect_cy;
  const double column = std::trunc(x + 0.5 - (param.disp_shift_b - param.disp_shift_a)), row = std::trunc(y + 0.5);
  if (!(column >= 0 && column < param.width && row >= 0 && row < param.height)) return kNoStereoMatch;
  point = {saturate<int16_t>(x), saturate<int16_t>(y)};
  const uint16_t sixteenths = disparities[static_cast<int64_t>(row) * param.width + static_cast<int>(column)];
  return score(param, x, y, sixteenths / 16.0f, reference);
}

}  // namespace

int AlgUtilsACCUnit::StereoMapping(kepo_matrix_t epis_mat, kepo_matrix_t mid_warp_mat, kepo_matrix_t epis_num_mat,
                                   kepo_matrix_t epi_right_mat, kepo_matrix_t, const uint16_t *disparity,
                                   Param *param) {
  const StereoCall call{epis_mat, mid_warp_mat, epis_num_mat, epi_right_mat, disparity, param};
  return forEachStereoLine(call, [&](const StereoLine &line) {
    for (int j = 0; j < line.count; ++j) {
      auto point = load<StereoPoint>(line.points + j * sizeof(StereoPoint));
      store(line.scores + j * sizeof(float), mapPoint(*param, disparity, point, line.reference));
      store(line.points + j * sizeof(StereoPoint), point);
    }
  });
}
