/*
 * Supplies pictures kept in device memory and slow, direct reference computations for the filters.
 * A picture writes its samples between rows of marked padding, converts them to and from double by
 * element type, and checks the marks when it is destroyed. Each access from here first calls the
 * matching read or write function of the matrix and then goes through the device view. The
 * references build expected tables value by value, with folded() deciding which sample a position
 * outside the picture stands for.
 */
#include "tests/algutils/algutils/filter/filter_fixture.h"

namespace {
constexpr uint8_t kPadding = 0xA5;
}

// step_ counts bytes and includes the padding, while samples_ counts channels separately. For 4
// columns of 3 byte-sized channels and padding 3, a row has 12 samples and a step of 21.
Picture::Picture(int rows, int cols, uint32_t type, const Values &values, int padding)
    : rows_(rows),
      samples_(cols * KEPO_MATRIX_TYPE_CHANNEL(type)),
      sampleSize_(KEPO_Matrix_ElementSizeFromType(KEPO_MATRIX_TYPE_BASE(type))),
      step_((cols + padding) * KEPO_Matrix_ElementSizeFromType(type)),
      base_(KEPO_MATRIX_TYPE_BASE(type)) {
  EXPECT_EQ(KEPO_Matrix_Create(matrix_.slot(), rows, cols, step_, type, nullptr, nullptr, 0), 0);
  assign(values);
}

// Looks only at the bytes after the last sample of each row, so a filter that writes past its
// width fails the test that owns the picture.
Picture::~Picture() {
  EXPECT_EQ(KEPO_Matrix_Read_HW(matrix_), 0);
  int spoilt = 0;
  for (int y = 0; y < rows_; ++y) {
    const uint8_t *const row = onDevice() + y * step_;
    spoilt += std::count_if(row + samples_ * sampleSize_, row + step_, [](uint8_t byte) { return byte != kPadding; });
  }
  EXPECT_EQ(spoilt, 0) << "bytes of the padding";
}

uint8_t *Picture::onDevice() const {
  const auto address = reinterpret_cast<uintptr_t>(KEPO_Matrix_Ptr_HW(matrix_, 0, 0));
  return static_cast<uint8_t *>(nvt_host::deviceView(address, rows_ * step_));
}

void Picture::assign(const Values &values) {
  ASSERT_TRUE(values.size() == 1 || static_cast<int>(values.size()) == rows_ * samples_) << values.size();
  ASSERT_EQ(KEPO_Matrix_Write_HW(matrix_), 0);
  uint8_t *const data = onDevice();
  // Marks whole rows first; the samples then overwrite their part and leave the marks in the
  // padding.
  memset(data, kPadding, rows_ * step_);
  yra::visitElement<k16F>(base_, [&](auto zero) {
    for (int i = 0; i < rows_ * samples_; ++i) {
      // The remainder repeats a single value over the whole picture. Values beyond the element
      // type are saturated, not wrapped.
      const auto value = yra::saturate<decltype(zero)>(values[i % values.size()]);
      yra::store(data + i / samples_ * step_ + i % samples_ * sampleSize_, value);
    }
  });
}

Values Picture::values() const {
  EXPECT_EQ(KEPO_Matrix_Read_HW(matrix_), 0);
  const uint8_t *const data = onDevice();
  Values values(rows_ * samples_);
  yra::visitElement<k16F>(base_, [&](auto zero) {
    for (int i = 0; i < rows_ * samples_; ++i) {
      const uint8_t *const sample = data + i / samples_ * step_ + i % samples_ * sampleSize_;
      values[i] = yra::saturate<double>(yra::load<decltype(zero)>(sample));
    }
  });
  return values;
}

// Both ends are included: 0 and 2 give 0, 1 or 2.
Values FilterFixture::noise(int count, int low, int high) {
  Values values(count);
  for (double &value : values) value = low + static_cast<int>(random() % (high - low + 1));
  return values;
}

Values FilterFixture::table(int rows, int cols, const std::function<double(int, int)> &value) {
  Values values;
  for (int i = 0; i < rows * cols; ++i) values.push_back(value(i / cols, i % cols));
  return values;
}

int FilterFixture::folded(int position, int length, uint32_t border) {
  while (position < 0 || position >= length) {
    const bool before = position < 0;
    if (border == ZQYRA_ALG_UTILS_BORDER_CONSTANT) return -1;
    // The length 1 must end here: mirroring without the edge would swing between -1 and 1 for
    // ever.
    if (border == ZQYRA_ALG_UTILS_BORDER_REPLICATE || length == 1) return before ? 0 : length - 1;
    if (border == ZQYRA_ALG_UTILS_BORDER_REFLECT) {
      // The edge sample is repeated here, unlike in the next case. For length 5, -7 becomes 6 and
      // then 9 - 6 = 3; there it becomes 7 and then 8 - 7 = 1.
      position = before ? -1 - position : 2 * length - 1 - position;
    } else if (border == ZQYRA_ALG_UTILS_BORDER_REFLECT_101) {
      position = before ? -position : 2 * length - 2 - position;
    } else {
      position += before ? length : -length;
    }
  }
  return position;
}

double FilterFixture::correlate(const Values &picture, int cols, int y, int x, const Values &weights, uint32_t border) {
  const int side = static_cast<int>(std::sqrt(weights.size())), rows = picture.size() / cols;
  double sum = 0;
  for (int k = 0; k < side * side; ++k) {
    const int row = folded(y + k / side - side / 2, rows, border), col = folded(x + k % side - side / 2, cols, border);
    // A position outside a constant border adds nothing, which amounts to a border of zeros.
    if (row >= 0 && col >= 0) sum += weights[k] * picture[row * cols + col];
  }
  return sum;
}
