/*
 * Reads the score thresholds and overlap limits of the classes from matrices, logging why one is
 * refused. ClassLimits keeps pointers into them and copies no values, so their memory must outlast
 * its use.
 */
#include "algutils/src/algutils/common/detection/head_decoding.h"

#include "algutils/include/alg_log.h"

namespace {

yra::MatrixView<const float> readLimits(yra::Where where, const char *name, kepo_matrix_t matrix) {
  if (KEPO_Matrix_Is_Valid(matrix) && !yra::isTensorOf(matrix, KEPO_MATRIX_32F)) {
    ALG_LOG_ERR_AT(where, "%s is no matrix of floats\n", name);
    return {};
  }
  const auto view = yra::readView<float>(matrix);
  if (!view) ALG_LOG_ERR_AT(where, "%s is NULL\n", name);
  return view;
}

}  // namespace

bool yra::ClassLimits::readThresholds(Where where, kepo_matrix_t thresh, int classes, int mostRows) {
  const auto view = readLimits(where, "thresh", thresh);
  if (!view) return false;
  if (view.rows() > mostRows) {
    ALG_LOG_ERR_AT(where, "thresh_size:%d is != 1 or 2\n", view.rows());
    return false;
  }
  // Counts within one row only, so padding between rows does no harm.
  if (elementsInARow(view, 1) < classes) {
    ALG_LOG_ERR_AT(where, "thresh has fewer than %d classes\n", classes);
    return false;
  }
  firstRow = view.row(0);
  // With a single row, both pointers are the same.
  lastRow = view.row(view.rows() - 1);
  return true;
}

bool yra::ClassLimits::readOverlaps(Where where, kepo_matrix_t nms_class, int classes) {
  // Without this matrix ofClass stays as it was, and null means that only nms.all applies.
  if (!nms_class) return true;
  const auto view = readLimits(where, "nms_class", nms_class);
  if (!view) return false;
  if (elementsInARow(view) < classes) {
    ALG_LOG_ERR_AT(where, "nms_class has fewer than %d classes\n", classes);
    return false;
  }
  nms.ofClass = view.data();
  return true;
}
