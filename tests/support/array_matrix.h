// A dense matrix on a vector that the test reads and writes directly. One T may be a whole element, a part of one, or a
// whole row.
#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_owner.h"

template <class T>
class ArrayMatrix {
 public:
  // Values that are not given are zeros.
  ArrayMatrix(const std::vector<int> &sizes, uint32_t type, std::vector<T> given = {}) : values(std::move(given)) {
    size_t bytes = KEPO_Matrix_ElementSizeFromType(type);
    for (const int size : sizes) bytes *= size;
    values.resize(bytes / sizeof(T));
    EXPECT_EQ(KEPO_Matrix_Create2(matrix_.slot(), sizes.size(), sizes.data(), nullptr, type, values.data(), nullptr,
                                  KEPO_BUFFER_F_PTR),
              0);
  }

  operator kepo_matrix_t() const { return matrix_.get(); }
  kepo_matrix_t *list() { return matrix_.slot(); }
  T &operator[](size_t index) { return values[index]; }
  const T &operator[](size_t index) const { return values[index]; }
  int activeRows() const { return yra::activeRange(matrix_, 0).length; }
  void activate(int start, int length) { EXPECT_EQ(KEPO_Matrix_SetActiveRange(matrix_, 0, start, length), 0); }

  std::vector<T> values;

 private:
  yra::OwnedMatrix matrix_;
};
