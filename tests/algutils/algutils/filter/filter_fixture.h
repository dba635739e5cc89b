// What the tests of the filters share. Their pictures have padded rows and live on the device's side, so that every
// test also shows a step that is ignored, a neighbour that is overwritten and an access that is not announced.
#pragma once

#include "algutils/include/kepo_owner.h"
#include "platform/host/device_memory.h"
#include "tests/algutils/algutils/tensor_fixture.h"

constexpr uint32_t k8U = KEPO_MATRIX_8U, k8S = KEPO_MATRIX_8S, k16U = KEPO_MATRIX_16U, k16S = KEPO_MATRIX_16S;
constexpr uint32_t k32S = KEPO_MATRIX_32S, k32F = KEPO_MATRIX_32F, k64F = KEPO_MATRIX_64F, k16F = KEPO_MATRIX_16F;

class Picture {
 public:
  // Values go row by row, channels side by side; a single one fills the picture. The padding is in elements.
  Picture(int rows, int cols, uint32_t type = k8U, const Values &values = {77}, int padding = 3);
  ~Picture();  // tests the padding
  Picture(const Picture &) = delete;
  Picture &operator=(const Picture &) = delete;

  operator kepo_matrix_t() const { return matrix_; }
  kepo_matrix_t *list() { return matrix_.slot(); }

  void assign(const Values &values);
  Values values() const;

 private:
  uint8_t *onDevice() const;

  const int rows_, samples_, sampleSize_, step_;
  const uint32_t base_;
  yra::OwnedMatrix matrix_;
};

// A buffer of so many T, likewise on the device's side.
template <class T>
class Array {
 public:
  explicit Array(const std::vector<T> &values) : count_(values.size()) {
    EXPECT_EQ(KEPO_Buffer_Create(buffer_.slot(), count_ * sizeof(T), nullptr, nullptr, 0), 0);
    EXPECT_EQ(KEPO_Buffer_Write_HW(buffer_), 0);
    std::copy(values.begin(), values.end(), onDevice());
  }
  explicit Array(size_t count, T value = {}) : Array(std::vector<T>(count, value)) {}

  operator kepo_buffer_t() const { return buffer_; }
  kepo_buffer_t *list() { return buffer_.slot(); }

  // Of the active range.
  std::vector<T> values() const {
    uint64_t start = 0, length = 0;
    EXPECT_EQ(KEPO_Buffer_GetActiveRange(buffer_, &start, &length), 0);
    EXPECT_EQ(KEPO_Buffer_Read_HW(buffer_), 0);
    return {onDevice(), onDevice() + length / sizeof(T)};
  }

 private:
  T *onDevice() const {
    const auto address = reinterpret_cast<uintptr_t>(KEPO_Buffer_Ptr_HW(buffer_));
    return reinterpret_cast<T *>(nvt_host::deviceView(address, count_ * sizeof(T)));
  }

  const size_t count_;
  yra::OwnedBuffer buffer_;
};

struct FilterFixture : TensorFixture {
  // Whole numbers.
  Values noise(int count, int low = 0, int high = 255);
  // value(y, x) for a whole picture.
  static Values table(int rows, int cols, const std::function<double(int, int)> &value);
  // The index that a position stands for, found by folding it step by step; -1 outside a constant border.
  static int folded(int position, int length, uint32_t border);
  // The correlation with a square of weights around (y, x).
  static double correlate(const Values &picture, int cols, int y, int x, const Values &weights, uint32_t border);
};
