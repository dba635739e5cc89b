// Resizing by nearest neighbour, for pixels of 1 to 4 bytes.
#pragma once

#include "algutils/src/algutils/common/resize/matrix_planes.h"
#include "algutils/src/algutils/common/scratch_spans.h"
#include "algutils/src/imgpreprocess/platform/arm/row_gather.h"

namespace yra::arm {

// Calls pick(from, to) with each destination row and its source row, but copies a row that is like the one before.
template <class RowOf, class Pick>
void pickRows(const MatrixWindow &src, const MatrixWindow &dst, const RowOf &rowOf, const Pick &pick) {
  resize::forEachPlane(src, dst, [&](const resize::Plane &from, const resize::Plane &to) {
    for (int y = 0, previous = -1; y < to.rows; ++y) {
      const int source = rowOf(y);
      if (source == previous) {
        memcpy(to.row(y), to.row(y - 1), to.cols * to.colStep);
      } else {
        pick(from.row(source), to.row(y));
      }
      previous = source;
    }
  });
}

// Pixel (x, y) of each plane becomes pixel (columnOf(x), rowOf(y)) of the source's. The pixels of a row lie side by
// side. Takes the unit's scratch memory, and answers -1 without it.
template <int kPixelBytes, class ColumnOf, class RowOf>
int pickPlanes(AlgUtilsACCUnit &unit, const MatrixWindow &src, const MatrixWindow &dst, const ColumnOf &columnOf,
               const RowOf &rowOf) {
  const size_t width = resize::firstPlane(dst).cols;
  uint32_t *offsets;
#if defined(__ARM_NEON)
  using Gather = neon::RowGather<kPixelBytes, 1>;
  const size_t count = Gather::groupCount(width);
  neon::GatherGroup *groups;
  if (!takeScratch(unit, span(offsets, width), span(groups, count))) return -1;
#else
  if (!takeScratch(unit, span(offsets, width))) return -1;
#endif
  for (size_t x = 0; x < width; ++x) offsets[x] = columnOf(x) * kPixelBytes;
#if defined(__ARM_NEON)
  if (width * kPixelBytes >= Gather::kGroup) {
    const Gather plan(offsets, width, resize::firstPlane(src).cols * kPixelBytes, groups);
    pickRows(src, dst, rowOf, [=](const uint8_t *from, uint8_t *to) {
      if (plan.moves()) return void(plan.move(from, to));
      plan.withVectors([=](auto vectors) {
        for (const neon::GatherGroup *group = groups, *end = groups + count; group != end; ++group) {
          vst1q_u8(to + group->first, neon::gather<vectors>(from, *group));
        }
      });
    });
    return 0;
  }
#endif
  pickRows(src, dst, rowOf, [=](const uint8_t *from, uint8_t *to) {
    resize::gatherRow<kPixelBytes>(from, reinterpret_cast<const int32_t *>(offsets), to, width);
  });
  return 0;
}

}  // namespace yra::arm
