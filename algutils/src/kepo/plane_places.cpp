/*
 * Works out where each plane of a picture starts, how far apart its rows are and how large it is,
 * without reading a pixel. findPlanes appends to one PlanePlaces, whose count is also the next
 * free slot; a single plane found for a colour space of several is divided by unstack. One
 * unsuitable matrix discards what was gathered before it, leaving count 0.
 */
#include "algutils/src/kepo/plane_places.h"

namespace yra {
namespace {

// The planes of one matrix: itself, or with three dimensions the first one's size.
bool gather(const SyncMatrix &matrix, int index, PlanePlaces &places) {
  const int outer = matrix.ndim() - 2;  // dimensions before the rows
  if (outer != 0 && outer != 1) return false;
  const int32_t *const sizes = matrix.sizes(), *const steps = matrix.steps();
  const int planes = outer == 0 ? 1 : sizes[0];
  // The first test keeps the loop within the plane array. The second refuses gaps between columns,
  // which a PlanePlace cannot express.
  if (planes > SyncImage::max_matrix - places.count || steps[outer + 1] != matrix.element_size()) return false;
  for (int i = 0; i < planes; ++i) {
    places.plane[places.count++] = {index,
                                    int64_t{i} * (outer == 0 ? 0 : steps[0]),
                                    steps[outer],
                                    sizes[outer],
                                    sizes[outer + 1],
                                    KEPO_MATRIX_TYPE_CHANNEL(matrix.type())};
  }
  return true;
}

// Pixels whose samples are described as the first dimension, though they lie side by side.
bool isInterleavedCube(const SyncMatrix &matrix, const PlaneLayout &layout) {
  return layout.planes == 1 && matrix.ndim() == 3 && matrix.size(0) == layout.plane[0].channels;
}

}  // namespace

PlanePlaces findPlanes(const SyncImage &image) {
  const PlaneLayout &layout = planeLayout(image.color_space());
  PlanePlaces places;
  for (int i = 0; i < image.num_matrix(); ++i) {
    const SyncMatrix &matrix = *image.sync_matrix(i);
    if (isInterleavedCube(matrix, layout)) {
      places.plane[places.count++] = {i, 0, matrix.stepi(1), matrix.size(1), matrix.size(2), matrix.size(0)};
    } else if (!gather(matrix, i, places)) {
      return {};
    }
  }
  if (places.count == 1 && layout.planes > 1) unstack(layout, image.width(), image.height(), places);
  return places;
}

void unstack(const PlaneLayout &layout, int width, int height, PlanePlaces &places) {
  // A copy, since the loop overwrites plane[0].
  const PlanePlace whole = places.plane[0];
  int64_t offset = whole.offset;
  for (places.count = 0; places.count < layout.planes; ++places.count) {
    const PlaneShape &shape = layout.plane[places.count];
    places.plane[places.count] = {whole.matrix,
                                  offset,
                                  whole.step * shape.channels / shape.colDivisor,
                                  height / shape.rowDivisor,
                                  width / shape.colDivisor,
                                  shape.channels};
    // With step 1920 and height 1080, a one-channel plane with both divisors 2 takes 1920 * 1080 /
    // 2 / 2 = 518400 bytes.
    offset += whole.step * height * shape.channels / shape.rowDivisor / shape.colDivisor;
  }
}

void coverStackedChroma(const PlaneLayout &layout, SyncMatrix &matrix) {
  if (layout.makes != kStacked || layout.plane[1].channels != 1) return;
  const int last = matrix.ndim() - 1;
  // With 1920 one-byte columns and a step of 2048 the padding is 128. The second chroma row begins
  // at 1024 and ends at 1984, which is 64 behind the columns, hence half the padding.
  const int64_t padding = matrix.stepi(last - 1) - int64_t{matrix.size(last)} * matrix.element_size();
  if (padding > 0) matrix.set_row_tail(static_cast<int32_t>(padding / 2));
}

}  // namespace yra
