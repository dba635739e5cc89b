// The frames and the model buffers of the background segmentations, none of which has an entry point to test them.
#pragma once

#include <initializer_list>

#include "algutils/include/kepo_buffer.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace yra::filter {

constexpr uint8_t kBackground = 0, kForeground = 255;

// Whether the matrix is valid, of 8U with that size and so many channels, and without gaps between its columns.
bool isPicture(kepo_matrix_t matrix, int rows, int cols, int channels);

// Whether the buffer is valid and has as many bytes as the product of the factors, which are positive.
bool holdsBytes(kepo_buffer_t buffer, std::initializer_list<int64_t> factors);

// Null without access, and for an address that does not suit the type.
template <class T>
T *openModel(kepo_buffer_t buffer, Access access = Access::readWrite) {
  void *const data = buffer ? openBuffer(buffer, access) : nullptr;
  return reinterpret_cast<uintptr_t>(data) % alignof(T) == 0 ? static_cast<T *>(data) : nullptr;
}

}  // namespace yra::filter
