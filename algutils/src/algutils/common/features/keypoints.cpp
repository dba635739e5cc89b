/*
 * Moves keypoints between matrices and a KeyPointList, as rows of seven floats: x, y, size, angle,
 * response, octave and class. Matrices are opened as planes, which have no data when they cannot
 * be used, so callers test the data first. Reading copies the rows into the list, so a later
 * publish may overwrite the matrix that they came from.
 */
#include "algutils/src/algutils/common/features/keypoints.h"

#include <array>

#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/numbers.h"

namespace yra::features {
namespace {

using KeyPointRow = std::array<float, 7>;

Mat openPlane(kepo_matrix_t matrix, Access access) {
  const int step = KEPO_Matrix_Step(matrix);
  // Tested before the matrix is opened, so one with an unusable step is refused without announcing
  // an access.
  if (step <= 0 || step % KEPO_Matrix_ElementSize(matrix) != 0) return {};
  const MatrixWindow window = openMatrix(matrix, access, Extent::whole);
  return {window.sizes[0], window.sizes[1], static_cast<int>(window.type), window.data, step};
}

}  // namespace

Mat readPlane(kepo_matrix_t matrix) {
  return openPlane(matrix, Access::read);
}

bool readKeypoints(kepo_matrix_t matrix, KeyPointList &list) {
  const Mat rows = readPlane(matrix);
  if (!rows.data) return false;
  const ActiveRange given = activeRange(matrix, 0);
  // The active rows may start anywhere, whereas publish puts its results at row 0.
  for (int i = 0; i < given.length; ++i) {
    const auto row = load<KeyPointRow>(rows.row(given.start + i));
    if (std::all_of(row.begin(), row.end(), [](float value) { return std::isfinite(value); }))
      list.push_back({row[0], row[1], row[2], row[3], row[4], saturate<int32_t>(row[5]), saturate<int32_t>(row[6])});
  }
  return true;
}

// Rows behind the results keep their content.
FeatureResults::FeatureResults(const FeatureCall &call)
    : call_(call),
      keypoints_(openPlane(call.keypoints, Access::readWrite)),
      descriptors_(call.descriptors ? openPlane(call.descriptors, Access::readWrite) : Mat{}) {}

// Nothing here checks the size: the caller must keep the list within capacity(), as
// SurfRun::describe does.
void FeatureResults::publish(const KeyPointList &list) const {
  for (int i = 0; i < list.size(); ++i) {
    const KeyPoint &k = list[i];
    store(keypoints_.row(i), KeyPointRow{k.x, k.y, k.size, k.angle, k.response, static_cast<float>(k.octave),
                                         static_cast<float>(k.class_id)});
  }
  KEPO_Matrix_SetActiveRange(call_.keypoints, 0, 0, list.size());
  if (call_.descriptors) KEPO_Matrix_SetActiveRange(call_.descriptors, 0, 0, list.size());
}

}  // namespace yra::features
