// How kernels reach their data. A view announces the access, takes the address and tests both, in one call:
//
//   const auto src = yra::readView<uint8_t>(matrix);
//   const auto dst = yra::writeView<float>(result);
//   if (!src || !dst) return -1;
//   for (int y = 0; y < src.rows(); ++y) {
//     const uint8_t *const s = src.row(y);
//     float *const d = dst.row(y);
//     for (int x = 0; x < src.cols(); ++x) d[x] = s[x];
//   }
//
// Open all views of a call before the first write. A view is a plain value without ownership; the type of its elements
// is the caller's to have tested. Work in place takes one updateView, or a read view and then a write view.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "algutils/include/kepo_types.h"

namespace yra {

enum class Access { read, write, readWrite };

// What a matrix view shows: all elements, or those of the active range.
enum class Extent { whole, active };

// A matrix without its element type. Null data: the access was refused or there is no memory.
struct MatrixWindow {
  uint8_t *data = nullptr;
  int ndims = 0;
  uint32_t type = 0;
  int channels = 0;
  int sizes[KEPO_MATRIX_MAX_DIMS] = {};
  int64_t steps[KEPO_MATRIX_MAX_DIMS] = {};  // bytes
};

MatrixWindow openMatrix(kepo_matrix_t matrix, Access access, Extent extent);

template <class T>
class MatrixView {
 public:
  MatrixView() = default;
  explicit MatrixView(const MatrixWindow &window) : w_(window) {}

  explicit operator bool() const { return w_.data != nullptr; }

  int ndims() const { return w_.ndims; }
  uint32_t type() const { return w_.type; }
  int channels() const { return w_.channels; }
  int size(int dimension) const { return w_.sizes[dimension]; }
  int64_t step(int dimension) const { return w_.steps[dimension]; }  // bytes

  T *data() const { return reinterpret_cast<T *>(w_.data); }
  // The element at an index of up to ndims entries; those left out are 0.
  template <class... Index>
  T *at(Index... index) const {
    static_assert(sizeof...(index) <= KEPO_MATRIX_MAX_DIMS);
    int dimension = 0;
    int64_t offset = 0;
    ((offset += index * w_.steps[dimension++]), ...);
    return reinterpret_cast<T *>(w_.data + offset);
  }

  // Two dimensions. Columns are elements: an element of three channels is three T.
  int rows() const { return w_.sizes[0]; }
  int cols() const { return w_.sizes[1]; }
  int64_t step() const { return w_.steps[0]; }  // bytes
  T *row(int64_t y) const { return reinterpret_cast<T *>(w_.data + y * w_.steps[0]); }

 private:
  MatrixWindow w_;
};

template <class T>
MatrixView<const T> readView(kepo_matrix_t matrix, Extent extent = Extent::whole) {
  return MatrixView<const T>(openMatrix(matrix, Access::read, extent));
}
template <class T>
MatrixView<T> writeView(kepo_matrix_t matrix, Extent extent = Extent::whole) {
  return MatrixView<T>(openMatrix(matrix, Access::write, extent));
}
template <class T>
MatrixView<T> updateView(kepo_matrix_t matrix, Extent extent = Extent::whole) {
  return MatrixView<T>(openMatrix(matrix, Access::readWrite, extent));
}

struct ActiveRange {
  int32_t start = 0;
  int32_t length = 0;
};

// Empty for a bad handle or a dimension that the matrix lacks.
ActiveRange activeRange(kepo_matrix_t matrix, int dimension);

// A buffer's address after the announcement, or null.
void *openBuffer(kepo_buffer_t buffer, Access access);

// The planes of an image, each two-dimensional, in the order of its colour space and however the image holds them: as
// matrices of their own or all in one.
struct ImagePlane {
  uint8_t *data = nullptr;
  int rows = 0;
  int cols = 0;
  int channels = 0;  // samples of a column: 2 for the chroma of NV12, 3 for RGB
  int64_t step = 0;  // bytes

  template <class T = uint8_t>
  T *row(int64_t y) const {
    return reinterpret_cast<T *>(data + y * step);
  }
};

struct ImageView {
  int width = 0;
  int height = 0;
  uint32_t color_space = ZQYRA_COLORSPACE_NR;  // zqyra_colorspace_e
  int count = 0;                               // 0: refused
  ImagePlane planes[4];

  explicit operator bool() const { return count > 0; }
};

// Announces the access on every plane. Refused when one plane was, and for an image without planes.
ImageView openImage(kepo_image_t image, Access access);

// Where the elements lie for the CPU or for the devices. That tells what shares memory; nothing is announced, so the
// addresses must not be followed. Null data or no planes: there is no address. A matrix shows all its elements, and its
// dimensions from the largest step to the smallest, whatever the storage order.
enum class Side { cpu, device };
MatrixWindow locateMatrix(kepo_matrix_t matrix, Side side);
ImageView locateImage(kepo_image_t image, Side side);

}  // namespace yra
