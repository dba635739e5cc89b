// An image whose planes tests fill and read byte by byte.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_owner.h"

using Bytes = std::vector<uint8_t>;

// Owns the image and lends it out as a plain handle. A new one holds 7 in every byte, so tests can
// tell what was written later.
class TestImage {
 public:
  // Strides are as KEPO_Image_CreateWithStrides takes them; none: rows without gaps.
  TestImage(int colorSpace, int width, int height, const std::vector<int> &strides = {}, int matrices = 0,
            int type = KEPO_MATRIX_8U) {
    const int status = strides.empty()
                           ? KEPO_Image_Create(image_.slot(), width, height, colorSpace, type, nullptr, matrices, 1)
                           : KEPO_Image_CreateWithStrides(image_.slot(), width, height, colorSpace, type, matrices,
                                                          strides.data(), strides.size());
    EXPECT_EQ(status, 0);
    // fill needs a pattern for each plane, so these three serve images of up to three planes.
    fill({{7}, {7}, {7}});
  }
  operator kepo_image_t() const { return image_; }
  // As a list of one.
  kepo_image_t *list() { return image_.slot(); }

  // Both corners of the region are inclusive: select(4, 2, 6, 4) covers columns 4 to 9 and rows 2
  // to 5.
  void select(int x, int y, int width, int height) {
    const KEPO_Rect_t region{{x, y}, {x + width - 1, y + height - 1}};
    EXPECT_EQ(KEPO_Image_SetROI(image_, &region), 0);
  }
  // Each plane repeats its pattern, row after row.
  TestImage &fill(const std::vector<Bytes> &patterns) {
    const yra::ImageView view = yra::openImage(image_, yra::Access::write);
    for (int p = 0; p < view.count; ++p) {
      // Runs on across rows: a pattern of 3 bytes in rows of 8 starts the second row with its
      // third byte. An empty pattern would divide by zero.
      size_t next = 0;
      for (int y = 0; y < view.planes[p].rows; ++y) {
        std::generate_n(view.planes[p].row(y), rowBytes(view.planes[p]),
                        [&] { return patterns[p][next++ % patterns[p].size()]; });
      }
    }
    return *this;
  }
  // Rows are joined without the gaps that strides leave between them.
  Bytes plane(int p) const {
    const yra::ImagePlane plane = yra::openImage(image_, yra::Access::read).planes[p];
    Bytes all;
    for (int y = 0; y < plane.rows; ++y) all.insert(all.end(), plane.row(y), plane.row(y) + rowBytes(plane));
    return all;
  }
  // x and y count positions of plane p, so for shared chroma the caller divides them first.
  // Neither is checked against the plane's size.
  Bytes pixel(int p, int x, int y) const {
    const yra::ImagePlane plane = yra::openImage(image_, yra::Access::read).planes[p];
    const int bytes = rowBytes(plane) / plane.cols;
    return {plane.row(y) + x * bytes, plane.row(y) + (x + 1) * bytes};
  }
  // Whether the plane is nothing but the pattern.
  testing::AssertionResult repeats(int p, const Bytes &pattern) const {
    const Bytes all = plane(p);
    for (size_t i = 0; i < all.size(); ++i) {
      if (all[i] == pattern[i % pattern.size()]) continue;
      return testing::AssertionFailure() << "byte " << i << " of plane " << p << " is " << int{all[i]};
    }
    return testing::AssertionSuccess();
  }

 private:
  int rowBytes(const yra::ImagePlane &plane) const {
    // 16-bit samples take two bytes; samples of other types are counted as one.
    return plane.cols * plane.channels * (KEPO_Image_Type(image_) == KEPO_MATRIX_16U ? 2 : 1);
  }

  yra::OwnedImage image_;
};

// A matrix of one row of pixels.
inline yra::OwnedMatrix rowOf(const Bytes &samples, int channels) {
  // The number of samples must be a multiple of channels, because all are copied while the columns
  // are rounded down.
  yra::OwnedMatrix matrix;
  const uint32_t type = KEPO_MATRIX_MAKETYPE(KEPO_MATRIX_8U, channels);
  EXPECT_EQ(KEPO_Matrix_Create(matrix.slot(), 1, samples.size() / channels, 0, type, nullptr, nullptr, 0), 0);
  std::copy(samples.begin(), samples.end(), yra::writeView<uint8_t>(matrix).data());
  return matrix;
}

inline Bytes samplesOf(kepo_matrix_t row) {
  const auto view = yra::readView<uint8_t>(row);
  return {view.data(), view.data() + view.cols() * view.channels()};
}
