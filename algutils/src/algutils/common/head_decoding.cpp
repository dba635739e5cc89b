#include "algutils/src/algutils/common/head_decoding.h"

#include "algutils/include/alg_log.h"

bool yra::ClassLimits::readThresholds(Where where, kepo_matrix_t thresh, int classes, int mostRows) {
  const auto view = isTensorOf(thresh, KEPO_MATRIX_32F) ? readView<float>(thresh) : MatrixView<const float>();
  if (!view) {
    ALG_LOG_ERR_AT(where, "thresh is NULL\n");
    return false;
  }
  if (view.rows() > mostRows) {
    ALG_LOG_ERR_AT(where, "thresh_size:%d is != 1 or 2\n", view.rows());
    return false;
  }
  if (elementsInARow(view, 1) < classes) {
    ALG_LOG_ERR_AT(where, "thresh has fewer than %d classes\n", classes);
    return false;
  }
  firstRow = view.row(0);
  lastRow = view.row(view.rows() - 1);
  return true;
}

bool yra::ClassLimits::readOverlaps(Where where, kepo_matrix_t nms_class, int classes) {
  if (!nms_class) return true;
  nms.ofClass = readFloats(nms_class, classes);
  if (!nms.ofClass) ALG_LOG_ERR_AT(where, "nms_class is NULL\n");
  return nms.ofClass != nullptr;
}
