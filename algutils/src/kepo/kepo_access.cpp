#include "algutils/include/kepo_access.h"

#include <algorithm>

#include "algutils/include/alg_log.h"
#include "algutils/include/kepo_buffer.h"
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/SyncImage.h"
#include "algutils/src/kepo/colorspace.h"

void *yra::openBuffer(kepo_buffer_t buffer, Access access) {
  const int status = access == Access::read    ? KEPO_Buffer_Read(buffer)
                     : access == Access::write ? KEPO_Buffer_Write(buffer)
                                               : KEPO_Buffer_ReadWrite(buffer);
  return status == 0 ? buffer->ptr() : nullptr;
}

yra::MatrixWindow yra::openMatrix(kepo_matrix_t matrix, Access access, Extent extent) {
  MatrixWindow window;
  // A bad handle is reported by its buffer's announcement.
  uint8_t *const data = static_cast<uint8_t *>(openBuffer(KEPO_Matrix_GetBuffer(matrix), access));
  if (!data) return window;
  window.data = data;
  window.ndims = matrix->ndim();
  window.type = matrix->type();
  window.channels = KEPO_MATRIX_TYPE_CHANNEL(window.type);
  for (int d = 0; d < window.ndims; ++d) {
    window.steps[d] = matrix->steps()[d];
    window.sizes[d] = extent == Extent::active ? matrix->active_length(d) : matrix->sizes()[d];
    if (extent == Extent::active) window.data += matrix->active_start(d) * window.steps[d];
  }
  return window;
}

namespace {

constexpr int kMaxPlanes = 4;

// The planes of one matrix: itself, or with three dimensions the first one's size. False when there is no room.
bool gather(const yra::MatrixWindow &window, yra::ImageView &view) {
  const int outer = window.ndims - 2;  // dimensions before the rows
  if (outer < 0 || outer > 1) return false;
  const int planes = outer == 0 ? 1 : window.sizes[0];
  if (planes > kMaxPlanes - view.count) return false;
  for (int i = 0; i < planes; ++i) {
    view.planes[view.count++] = {window.data + i * (outer == 0 ? 0 : window.steps[0]), window.sizes[outer],
                                 window.sizes[outer + 1], window.channels, window.steps[outer]};
  }
  return true;
}

// Planes that lie one below the other in a single one.
void unstack(const yra::PlaneLayout &layout, yra::ImageView &view) {
  const int64_t step = view.planes[0].step;
  uint8_t *data = view.planes[0].data;
  for (view.count = 0; view.count < layout.planes; ++view.count) {
    const yra::PlaneShape &shape = layout.plane[view.count];
    yra::ImagePlane &plane = view.planes[view.count];
    plane = {data, view.height / shape.rowDivisor, view.width / shape.colDivisor, shape.channels,
             step * shape.channels / shape.colDivisor};
    data += plane.rows * plane.step;
  }
}

}  // namespace

yra::ImageView yra::openImage(kepo_image_t image, Access access) {
  ImageView view;
  view.width = KEPO_Image_Width(image);
  if (view.width < 0) return {};
  view.height = image->height();
  view.color_space = image->color_space();
  const PlaneLayout &layout = planeLayout(view.color_space);
  for (int i = 0; i < image->num_matrix(); ++i) {
    const MatrixWindow window = openMatrix(image->sync_matrix(i), access, Extent::whole);
    if (!window.data || !gather(window, view)) return {};
  }
  if (view.count == 1 && layout.planes > 1) unstack(layout, view);
  // Pixels of four samples may be described with the samples as planes; they still lie side by side.
  if (view.count > 1 && layout.planes == 1) {
    view.planes[0].channels = layout.plane[0].channels;
    view.count = 1;
  }
  return view;
}
