// A matrix that is filled and read as floats, whatever its type and storage order.
#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/numbers.h"
#include "algutils/src/algutils/common/element_types.h"

// Owns a matrix and reaches its elements by index, so that a test need not know how they lie in
// memory. Filling, assigning and listing go through forEach(), which fixes one order of elements
// for all of them. set() converts a float to the element type, while stored() and at() return what
// is in memory without converting it back.
class Tensor {
 public:
  using Index = std::vector<int>;

  // The order names the dimensions from the outermost to the innermost; empty: as they are. The scale is for 16-bit
  // integers without fraction bits.
  explicit Tensor(const Index &sizes, uint32_t type = KEPO_MATRIX_32F, Index order = {}, float scale = 1)
      : scale_(scale) {
    const int ndims = static_cast<int>(sizes.size());
    // Only the missing tail is added, by position: for three dimensions {} becomes {0, 1, 2} and
    // {1, 0} becomes {1, 0, 2}. A partial order must therefore name exactly the first dimensions.
    for (int i = static_cast<int>(order.size()); i < ndims; ++i) order.push_back(i);
    int32_t steps[KEPO_MATRIX_MAX_DIMS];
    EXPECT_EQ(KEPO_Matrix_CalcSteps(steps, sizes.data(), order.data(), type, ndims), 0);
    EXPECT_EQ(KEPO_Matrix_Create2(&matrix_, ndims, sizes.data(), steps, type, nullptr, nullptr, 0), 0);
    EXPECT_EQ(KEPO_Matrix_SetScaleAndBias(matrix_, scale, 0), 0);
    fill(0);
  }
  // One row after the other.
  Tensor(const Index &sizes, const std::vector<float> &values, uint32_t type = KEPO_MATRIX_32F) : Tensor(sizes, type) {
    // The delegated constructor has completed the object, so the matrix is still destroyed if
    // assign() throws.
    assign(values);
  }
  // With gaps.
  struct Steps {
    Index bytes;
  };
  Tensor(const Index &sizes, uint32_t type, const Steps &steps) : scale_(1) {
    EXPECT_EQ(KEPO_Matrix_Create2(&matrix_, sizes.size(), sizes.data(), steps.bytes.data(), type, nullptr, nullptr, 0),
              0);
    fill(0);
  }
  ~Tensor() { EXPECT_EQ(KEPO_Matrix_Destroy(matrix_), 0); }
  Tensor(const Tensor &) = delete;
  Tensor &operator=(const Tensor &) = delete;
  operator kepo_matrix_t() const { return matrix_; }
  // As a list of one.
  kepo_matrix_t *list() { return &matrix_; }

  template <class Visit>
  void forEach(const Visit &visit) const {
    // Counts like an odometer with the last dimension fastest: sizes {2, 3} give (0,0), (0,1),
    // (0,2), (1,0) and so on. A full dimension returns to 0 and carries to the one before; a carry
    // out of dimension 0 leaves d at -1 and ends the loop. The visit precedes the comparison, so
    // sizes must be at least 1.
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
  void assign(const std::vector<float> &values) {
    size_t next = 0;
    // Too few values throw here; too many fail the check below.
    forEach([&](const Index &index) { set(index, values.at(next++)); });
    EXPECT_EQ(next, values.size());
  }
  void set(const Index &index, float value) {
    auto *const element = static_cast<uint8_t *>(KEPO_Matrix_WritePtr2(matrix_, index.data()));
    const uint32_t type = KEPO_Matrix_Type(matrix_);
    // Integers hold value / scale * 2^fraction bits: 1.5 becomes 3 with scale 0.5 and no fraction
    // bits, or 24 with scale 1 and four. Float elements take the value itself.
    const float fixed = std::ldexp(value / scale_, KEPO_MATRIX_TYPE_QVAL(type));
    yra::visitElement<KEPO_MATRIX_16F>(KEPO_MATRIX_TYPE_BASE(type), [&](auto zero) {
      using T = decltype(zero);
      yra::store(element, yra::roundTo<T>(std::is_integral_v<T> ? fixed : value));
    });
  }

  // What is stored, without regard to scale and fraction bits.
  double stored(const Index &index) const {
    const auto *const element = static_cast<const uint8_t *>(KEPO_Matrix_ReadPtr2(matrix_, index.data()));
    double value = 0;
    yra::visitElement<KEPO_MATRIX_16F>(KEPO_MATRIX_TYPE_BASE(KEPO_Matrix_Type(matrix_)), [&](auto zero) {
      value = yra::saturate<double>(yra::load<decltype(zero)>(element));
    });
    return value;
  }
  std::vector<double> stored() const {
    std::vector<double> values;
    forEach([&](const Index &index) { values.push_back(stored(index)); });
    return values;
  }

  // For matrices of floats and of 32-bit integers.
  template <class T = float>
  T at(const Index &index) const {
    // T is not checked against the matrix's type; a wrong one misreads the bytes.
    return *static_cast<const T *>(KEPO_Matrix_ReadPtr2(matrix_, index.data()));
  }
  void activate(int dimension, int start, int length) {
    EXPECT_EQ(KEPO_Matrix_SetActiveRange(matrix_, dimension, start, length), 0);
  }
  // The active rows are expected to start at row 0, as the length alone would hide an offset.
  int activeRows() const {
    int32_t start = 0, length = 0;
    EXPECT_EQ(KEPO_Matrix_GetActiveRange(matrix_, 0, &start, &length), 0);
    EXPECT_EQ(start, 0);
    return length;
  }

 private:
  kepo_matrix_t matrix_ = nullptr;
  const float scale_;
};
