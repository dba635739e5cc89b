/*
 * Hands out plain pointers, sizes and steps for buffers, matrices and images, by two routes. The
 * open functions first announce a read or write to the buffer and then give its CPU address; the
 * locate functions announce nothing and look up the address of the side asked for. Images take
 * either route through viewOf, which gets the route as a functor and lets findPlanes say where the
 * planes lie. Failure shows as a null pointer or an empty result, so test it before use.
 */
#include "algutils/include/kepo_access.h"

#include "algutils/include/alg_log.h"
#include "algutils/include/kepo_buffer.h"
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/kepo/plain_functions.h"
#include "algutils/src/kepo/plane_places.h"

namespace {

uint8_t *locate(kepo_matrix_t matrix, yra::Side side) {
  const kepo_buffer_t buffer = KEPO_Matrix_GetBuffer(matrix);
  if (!buffer) return nullptr;
  // A view of another buffer may learn its addresses only now.
  if (!buffer->ptr() && !buffer->ptr_hw()) buffer->ensure_ptr();
  return static_cast<uint8_t *>(side == yra::Side::cpu ? buffer->ptr() : buffer->ptr_hw());
}

// addressOf(matrix) gives the first byte of a matrix, or null.
template <class AddressOf>
yra::ImageView viewOf(kepo_image_t image, const AddressOf &addressOf) {
  yra::ImageView view;
  view.width = KEPO_Image_Width(image);
  // A negative width stands for a failed call. Leaving here keeps the direct member calls below
  // away from a bad handle.
  if (view.width < 0) return {};
  view.height = image->height();
  view.color_space = image->color_space();
  uint8_t *data[SyncImage::max_matrix];
  for (int i = 0; i < image->num_matrix(); ++i) {
    data[i] = addressOf(image->sync_matrix(i));
    if (!data[i]) return {};
  }
  const yra::PlanePlaces places = yra::findPlanes(*image);
  for (; view.count < places.count; ++view.count) {
    const yra::PlanePlace &place = places.plane[view.count];
    // Several planes may lie in one matrix: they then share data[place.matrix] and differ in their
    // offset.
    view.planes[view.count] = {data[place.matrix] + place.offset, place.rows, place.cols, place.channels, place.step};
  }
  return view;
}

}  // namespace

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
  // Read access asks for read_whole, the two others for write_whole. If that fails, the window is
  // returned still empty.
  if (extent == Extent::whole && (access == Access::read ? buffer.read_whole() : buffer.write_whole()) != 0)
    return window;
  window.data = data;
  window.ndims = matrix->ndim();
  window.type = matrix->type();
  window.channels = KEPO_MATRIX_TYPE_CHANNEL(window.type);
  for (int d = 0; d < window.ndims; ++d) {
    window.steps[d] = matrix->steps()[d];
    window.sizes[d] = extent == Extent::active ? matrix->active_length(d) : matrix->sizes()[d];
    // Moves data to the first active element while the steps stay as they are: starts of 2 and 3
    // with steps of 640 and 1 add 2 * 640 + 3 = 1283 bytes.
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
  return viewOf(image, [access](kepo_matrix_t matrix) {
    return static_cast<uint8_t *>(openBuffer(KEPO_Matrix_GetBuffer(matrix), access));
  });
}

yra::MatrixWindow yra::locateMatrix(kepo_matrix_t matrix, Side side) {
  MatrixWindow window{locate(matrix, side), matrix->ndim(), matrix->type(), KEPO_MATRIX_TYPE_CHANNEL(matrix->type())};
  int32_t order[KEPO_MATRIX_MAX_DIMS];
  sortByStep(order, window.ndims, matrix->sizes(), matrix->steps());
  for (int d = 0; d < window.ndims; ++d) {
    // Sizes and steps are read through the same order, so each pair still belongs to one
    // dimension. The window's dimension d need not be the matrix's dimension d.
    window.sizes[d] = matrix->size(order[d]);
    window.steps[d] = matrix->stepi(order[d]);
  }
  return window;
}

yra::ImageView yra::locateImage(kepo_image_t image, Side side) {
  return viewOf(image, [side](kepo_matrix_t matrix) { return locate(matrix, side); });
}
