// A matrix that is filled and read as floats, whatever its type and storage order.
#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/numbers.h"

class Tensor {
 public:
  using Index = std::vector<int>;

  // The order names the dimensions from the outermost to the innermost; empty: as they are. The scale is for 16-bit
  // integers without fraction bits.
  explicit Tensor(const Index &sizes, uint32_t type = KEPO_MATRIX_32F, Index order = {}, float scale = 1)
      : scale_(scale) {
    const int ndims = static_cast<int>(sizes.size());
    for (int i = static_cast<int>(order.size()); i < ndims; ++i) order.push_back(i);
    int32_t steps[KEPO_MATRIX_MAX_DIMS];
    EXPECT_EQ(KEPO_Matrix_CalcSteps(steps, sizes.data(), order.data(), type, ndims), 0);
    EXPECT_EQ(KEPO_Matrix_Create2(&matrix_, ndims, sizes.data(), steps, type, nullptr, nullptr, 0), 0);
    EXPECT_EQ(KEPO_Matrix_SetScaleAndBias(matrix_, scale, 0), 0);
    fill(0);
  }
  // One row after the other.
  Tensor(const Index &sizes, const std::vector<float> &values, uint32_t type = KEPO_MATRIX_32F) : Tensor(sizes, type) {
    size_t next = 0;
    forEach([&](const Index &index) { set(index, values.at(next++)); });
    EXPECT_EQ(next, values.size());
  }
  ~Tensor() { EXPECT_EQ(KEPO_Matrix_Destroy(matrix_), 0); }
  Tensor(const Tensor &) = delete;
  Tensor &operator=(const Tensor &) = delete;
  operator kepo_matrix_t() const { return matrix_; }

  template <class Visit>
  void forEach(const Visit &visit) const {
    Index index(KEPO_Matrix_Ndims(matrix_));
    for (int d = 0; d >= 0;) {
      visit(index);
      for (d = static_cast<int>(index.size()) - 1; d >= 0 && ++index[d] == KEPO_Matrix_Size(matrix_, d); --d)
        index[d] = 0;
    }
  }
  void fill(float value) {
    forEach([&](const Index &index) { set(index, value); });
  }
  void set(const Index &index, float value) {
    void *const element = KEPO_Matrix_WritePtr2(matrix_, index.data());
    const uint32_t type = KEPO_Matrix_Type(matrix_);
    const float fixed = std::ldexp(value / scale_, KEPO_MATRIX_TYPE_QVAL(type));
    switch (KEPO_MATRIX_TYPE_BASE(type)) {
      case KEPO_MATRIX_32F:
        return store(element, value);
      case KEPO_MATRIX_16F:
        return store(element, yra::toHalf(value));
      case KEPO_MATRIX_32S:
        return store(element, yra::roundTo<int32_t>(fixed));
      case KEPO_MATRIX_16S:
        return store(element, yra::roundTo<int16_t>(fixed));
      default:
        return store(element, yra::roundTo<uint8_t>(fixed));
    }
  }

  // For matrices of floats and of 32-bit integers.
  template <class T = float>
  T at(const Index &index) const {
    return *static_cast<const T *>(KEPO_Matrix_ReadPtr2(matrix_, index.data()));
  }
  int activeRows() const {
    int32_t start = 0, length = 0;
    EXPECT_EQ(KEPO_Matrix_GetActiveRange(matrix_, 0, &start, &length), 0);
    EXPECT_EQ(start, 0);
    return length;
  }

 private:
  template <class T>
  static void store(void *element, T value) {
    memcpy(element, &value, sizeof value);
  }

  kepo_matrix_t matrix_ = nullptr;
  const float scale_;
};
