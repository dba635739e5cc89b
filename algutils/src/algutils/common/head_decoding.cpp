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

void yra::BoxSuppression::compareWithLater(int64_t i, const NmsLimits &limits) const {
  constexpr int kBlock = 64;
  const Box own = box(i);
  const int32_t ownClass = class_[i];
  const float otherLimit = limits.all;
  const float ownLimit = limits.ofClass ? std::max(std::min(otherLimit, limits.ofClass[ownClass]), 0.0f) : otherLimit;
  for (int64_t first = i + 1; first < count_; first += kBlock) {
    const int size = static_cast<int>(std::min<int64_t>(kBlock, count_ - first));
    int32_t clashes[kBlock], any = 0;
    for (int k = 0; k < size; ++k) {
      const int64_t j = first + k;
      clashes[k] = (overlap(own, box(j)) > (class_[j] == ownClass ? ownLimit : otherLimit)) & (score_[j] != 0);
      any |= clashes[k];
    }
    for (int k = 0; any && k < size; ++k) {
      if (!clashes[k]) continue;
      (score_[i] >= score_[first + k] ? score_[first + k] : score_[i]) = 0;
      if (score_[i] == 0) return;
    }
  }
}
