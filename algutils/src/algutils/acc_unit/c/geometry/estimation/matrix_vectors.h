// Matrices of any layout as flat lists, the last index fastest.
#pragma once

#include <vector>

#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/element_types.h"

namespace algutils {

// Steps to the next index; false behind the last.
inline bool NextIndex(int index[], const int sizes[], int ndims) {
  int d = ndims - 1;
  for (; ++index[d] == sizes[d] && d > 0; --d) index[d] = 0;
  return index[0] < sizes[0];
}

// visit(address of an element)
template <class Visit>
void forEachElement(const yra::MatrixWindow &window, const Visit &visit) {
  int index[KEPO_MATRIX_MAX_DIMS] = {};
  do {
    uint8_t *element = window.data;
    for (int d = 0; d < window.ndims; ++d) element += index[d] * window.steps[d];
    visit(element);
  } while (NextIndex(index, window.sizes, window.ndims));
}

// The elements as they are stored.
template <class T>
std::vector<T> Matrix2Vec(const yra::MatrixWindow &window) {
  std::vector<T> values;
  forEachElement(window, [&](const uint8_t *element) { values.push_back(yra::load<T>(element)); });
  return values;
}

// One value for each element, converted to its type and written to all its channels.
template <class T>
void Vec2MatrixBase(const std::vector<T> &values, const yra::MatrixWindow &window) {
  yra::visitElement<KEPO_MATRIX_16F>(KEPO_MATRIX_TYPE_BASE(window.type), [&](auto zero) {
    auto value = values.begin();
    forEachElement(window, [&](uint8_t *element) {
      const auto converted = yra::saturate<decltype(zero)>(*value++);
      for (int c = 0; c < window.channels; ++c) yra::store(element + c * sizeof zero, converted);
    });
  });
}

}  // namespace algutils
