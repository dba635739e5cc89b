// Owners of matrix, image and buffer handles: the handle is destroyed with its owner.
//
//   yra::OwnedMatrix matrix;
//   if (KEPO_Matrix_Create(matrix.slot(), rows, cols, 0, KEPO_MATRIX_8U, nullptr, nullptr, 0) != 0) return -1;
//   const auto view = yra::writeView<uint8_t>(matrix);  // an owner lends its handle wherever one is asked for
//
// Members go in the reverse order of their declaration, so a sub-matrix is declared after its parent.
#pragma once

#include <utility>

#include "algutils/include/kepo_buffer.h"
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"

namespace yra {

// Serves any pointer handle whose destroying function answers 0 for success.
template <class Handle, int (*Destroy)(Handle)>
class Owned {
 public:
  Owned() = default;
  explicit Owned(Handle handle) : handle_(handle) {}
  Owned(Owned &&other) noexcept : handle_(other.release()) {}
  Owned &operator=(Owned &&other) noexcept {
    reset(other.release());
    return *this;
  }
  ~Owned() { destroy(); }

  Handle get() const { return handle_; }
  operator Handle() const & { return handle_; }
  operator Handle() const && = delete;  // the handle would outlive its owner

  // Where a creating function puts the handle. A plain Create needs an empty owner; the functions that re-create or
  // move what they find there (SmartCreate, CreateSubMatrix) take a full one too. Also an array of one handle.
  Handle *slot() { return &handle_; }

  Handle release() { return std::exchange(handle_, nullptr); }
  void reset(Handle handle = nullptr) {
    destroy();
    handle_ = handle;
  }
  // As reset, for a caller that reports failures: 0, or the destroying function's answer, and then the handle stays.
  int destroy() {
    const int status = handle_ ? Destroy(handle_) : 0;
    if (status == 0) handle_ = nullptr;
    return status;
  }

 private:
  Handle handle_ = nullptr;
};

using OwnedMatrix = Owned<kepo_matrix_t, KEPO_Matrix_Destroy>;
using OwnedImage = Owned<kepo_image_t, KEPO_Image_Destroy>;
using OwnedBuffer = Owned<kepo_buffer_t, KEPO_Buffer_Destroy>;

}  // namespace yra
