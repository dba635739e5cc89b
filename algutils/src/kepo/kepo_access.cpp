#include "algutils/include/kepo_access.h"

#include "algutils/include/alg_log.h"
#include "algutils/include/kepo_buffer.h"
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/kepo/plane_places.h"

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
  SyncBuffer &buffer = matrix->buffer();
  if (extent == Extent::whole && (access == Access::read ? buffer.read_whole() : buffer.write_whole()) != 0)
    return window;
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

yra::ActiveRange yra::activeRange(kepo_matrix_t matrix, int dimension) {
  ActiveRange range;
  KEPO_Matrix_GetActiveRange(matrix, dimension, &range.start, &range.length);
  return range;
}

yra::ImageView yra::openImage(kepo_image_t image, Access access) {
  ImageView view;
  view.width = KEPO_Image_Width(image);
  if (view.width < 0) return {};
  view.height = image->height();
  view.color_space = image->color_space();
  uint8_t *data[SyncImage::max_matrix];
  for (int i = 0; i < image->num_matrix(); ++i) {
    data[i] = static_cast<uint8_t *>(openBuffer(KEPO_Matrix_GetBuffer(image->sync_matrix(i)), access));
    if (!data[i]) return {};
  }
  const PlanePlaces places = findPlanes(*image);
  for (; view.count < places.count; ++view.count) {
    const PlanePlace &place = places.plane[view.count];
    view.planes[view.count] = {data[place.matrix] + place.offset, place.rows, place.cols, place.channels, place.step};
  }
  return view;
}
