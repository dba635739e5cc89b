/*
 * Reduces two matrix windows to a short list of common axes, so that a loop over them sees long
 * rows. The constructor inserts the channel axis and then the dimensions by falling destination
 * step, merges neighbours that are contiguous in both matrices, and last swaps a very short row
 * outwards. crossRows may reorder the finished axes once more, for a walk over planes.
 */
#include "algutils/src/algutils/common/tensor/shared_rows.h"

#include <algorithm>

#include "algutils/include/kepo_matrix.h"

namespace {

int scalarSize(const yra::MatrixWindow &window) {
  return KEPO_Matrix_ElementSizeFromType(KEPO_MATRIX_TYPE_BASE(window.type));
}

}  // namespace

yra::MatrixWindow yra::withoutDimensions(MatrixWindow window, int first, int end) {
  for (int d = end; d < window.ndims; ++d) {
    // With 4 dimensions, first 1 and end 3, only dimension 3 moves, to place 1, and 2 remain. The
    // data pointer stays, hence index 0 of the dimensions taken out.
    window.sizes[first + d - end] = window.sizes[d];
    window.steps[first + d - end] = window.steps[d];
  }
  window.ndims -= end - first;
  return window;
}

yra::MatrixWindow yra::denseLike(MatrixWindow window, uint32_t type, void *data) {
  window.data = static_cast<uint8_t *>(data);
  window.type = type;
  window.channels = KEPO_MATRIX_TYPE_CHANNEL(type);
  int64_t step = KEPO_Matrix_ElementSizeFromType(type);
  for (int d = window.ndims - 1; d >= 0; --d) {
    window.steps[d] = step;
    step *= window.sizes[d];
  }
  return window;
}

yra::SharedAxes::SharedAxes(const MatrixWindow &src, const MatrixWindow &dst)
    : srcSize(scalarSize(src)), dstSize(scalarSize(dst)) {
  insert({src.channels, srcSize, dstSize});
  // The smaller of the two sizes keeps the walk inside both matrices.
  for (int d = 0; d < src.ndims; ++d) insert({std::min(src.sizes[d], dst.sizes[d]), src.steps[d], dst.steps[d]});
  merge();
  turnShortRows();
}

bool yra::SharedAxes::crossRows(int atLeast) {
  SharedAxis *const end = axes + count;
  const auto denseIn = [&](int64_t SharedAxis::*step, int size) {
    return std::find_if(axes, end, [&](const SharedAxis &axis) { return axis.*step == size && axis.count >= atLeast; });
  };
  const SharedAxis *const srcRow = denseIn(&SharedAxis::srcStep, srcSize);
  const SharedAxis *const dstRow = denseIn(&SharedAxis::dstStep, dstSize);
  if (srcRow == end || dstRow == end || srcRow == dstRow) return false;
  const auto moveToEnd = [end](SharedAxis *axis) { std::rotate(axis, axis + 1, end); };
  // The rotation shifts the axes, so the next one needs a fresh search. The source's row ends up
  // last but one, the destination's last.
  moveToEnd(denseIn(&SharedAxis::srcStep, srcSize));
  moveToEnd(denseIn(&SharedAxis::dstStep, dstSize));
  return true;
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
    // Two packed lines of 4 pixels of 3 bytes, {2, 12, 12}, {4, 3, 3}, {3, 1, 1}, become {8, 3, 3}
    // and then {24, 1, 1}. An axis of one element adds nothing to the walk and is dropped.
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
  // {100, 4, 3} around {3, 1, 1} changes places with it: 3 rows of 100 elements instead of 100
  // rows of 3.
  if (row.count < kShort && outer.count > row.count) std::swap(row, outer);
}
