// The epipolar lines of the stereo mapping, as all units reach them.
#pragma once

#include <algorithm>

#include "algutils/include/alg_log.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/numbers.h"
#include "algutils/include/records/geometry.h"

namespace yra::filter {

constexpr float kNoStereoMatch = 2000000;

struct StereoPoint {
  int16_t x, y;
};

// The matrices may be of any type and shape; they are read as packed arrays.
struct StereoCall {
  kepo_matrix_t epis_mat;       // max(width, height) points for each line
  kepo_matrix_t mid_warp_mat;   // the reference point of each line
  kepo_matrix_t epis_num_mat;   // the points in use of each line, 16 bits
  kepo_matrix_t epi_right_mat;  // a score for each point
  const uint16_t *disparity;
  const zqyra_alg_utils_stereo_mapping_param_tag *param;
};

// 0 when there is a disparity map and each matrix is dense and large enough; else -2.
int checkStereo(const StereoCall &call);

// The arrays may stand at any address.
struct StereoLine {
  uint8_t *points;  // of StereoPoint
  uint8_t *scores;  // of float
  int count;
  StereoPoint reference;
};

// Tests the call, announces its accesses and calls work(line) for each line. 0, -1 without access, or -2.
template <class Work>
int forEachStereoLine(const StereoCall &call, const Work &work) {
  ALG_CHECK_STATUS(checkStereo(call));
  uint8_t *const points = updateView<uint8_t>(call.epis_mat).data();
  const uint8_t *const references = readView<uint8_t>(call.mid_warp_mat).data();
  const uint8_t *const counts = readView<uint8_t>(call.epis_num_mat).data();
  uint8_t *const scores = updateView<uint8_t>(call.epi_right_mat).data();
  if (!points || !references || !counts || !scores) return -1;
  const int slots = std::max(call.param->width, call.param->height);
  for (int64_t line = 0; line < call.param->line_num; ++line) {
    work(StereoLine{points + line * slots * sizeof(StereoPoint), scores + line * slots * sizeof(float),
                    std::clamp<int>(load<int16_t>(counts + line * sizeof(int16_t)), 0, slots),
                    load<StereoPoint>(references + line * sizeof(StereoPoint))});
  }
  return 0;
}

}  // namespace yra::filter
