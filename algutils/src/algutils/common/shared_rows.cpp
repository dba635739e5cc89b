#include "algutils/src/algutils/common/shared_rows.h"

#include <algorithm>

#include "algutils/include/kepo_matrix.h"

namespace {

int scalarSize(const yra::MatrixWindow &window) {
  return KEPO_Matrix_ElementSizeFromType(KEPO_MATRIX_TYPE_BASE(window.type));
}

}  // namespace

yra::SharedAxes::SharedAxes(const MatrixWindow &src, const MatrixWindow &dst) {
  insert({src.channels, scalarSize(src), scalarSize(dst)});
  for (int d = 0; d < src.ndims; ++d) insert({std::min(src.sizes[d], dst.sizes[d]), src.steps[d], dst.steps[d]});
  merge();
  turnShortRows();
}

// The destination is written in the order of its memory.
void yra::SharedAxes::insert(const SharedAxis &axis) {
  int at = count++;
  for (; at > 0 && axes[at - 1].dstStep < axis.dstStep; --at) axes[at] = axes[at - 1];
  axes[at] = axis;
}

// An axis that fills the one around it, in both matrices, goes on where it ends.
void yra::SharedAxes::merge() {
  int last = 0;
  for (int i = 1; i < count; ++i) {
    const SharedAxis inner = axes[i];
    SharedAxis &outer = axes[last];
    const bool fills = outer.srcStep == inner.count * inner.srcStep && outer.dstStep == inner.count * inner.dstStep;
    if (fills || outer.count == 1) {
      outer = {outer.count * inner.count, inner.srcStep, inner.dstStep};
    } else if (inner.count != 1) {
      axes[++last] = inner;
    }
  }
  count = last + 1;
}

// Pixels with gaps between them would make rows of three elements.
void yra::SharedAxes::turnShortRows() {
  constexpr int kShort = 16;
  if (count < 2) return;
  SharedAxis &row = axes[count - 1], &outer = axes[count - 2];
  if (row.count < kShort && outer.count > row.count) std::swap(row, outer);
}
