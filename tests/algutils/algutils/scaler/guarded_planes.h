// Planes with padded rows, each ending at a page that nobody may touch.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>

#include "algutils/include/scaler/formats.h"
#include "tests/algutils/imgpreprocess/guarded_picture.h"

using Bytes = std::vector<uint8_t>;

// Tests pass data and stride on as a scaler's arguments, fill patterns and compare whole planes.
// There is room for four shapes; entries without one stay null and 0.
class GuardedPlanes {
 public:
  struct Shape {
    int rowBytes, rows, stride;
  };

  // The bytes are random, and the same for a seed.
  GuardedPlanes(const std::vector<Shape> &shapes_, uint32_t seed) : shapes(shapes_) {
    for (size_t p = 0; p < shapes.size(); ++p) {
      const auto [rowBytes, rows, step] = shapes[p];
      // No gap follows the last row, so the byte after it is already out of bounds: 4 bytes, 3
      // rows and a stride of 6 take 16 bytes.
      memory_.push_back(std::make_unique<GuardedMemory>(step * (rows - 1) + rowBytes));
      data[p] = memory_[p]->data();
      stride[p] = step;
      // One sequence runs on through the planes. The low bits of such a generator have short
      // periods, so the byte is taken from bits 20 to 27.
      std::generate_n(data[p], memory_[p]->size(), [&] { return (seed = seed * 1103515245 + 12345) >> 20; });
    }
  }
  // Of a format of the scaler. Each plane has another gap.
  GuardedPlanes(int format, int width, int height, uint32_t seed = 1)
      : GuardedPlanes(shapesOf(format, width, height), seed) {}

  // The bytes lie behind pointers, so even a const object can be written to.
  uint8_t &at(int p, int byte, int row) const { return data[p][row * stride[p] + byte]; }
  Bytes row(int p, int y) const { return {&at(p, 0, y), &at(p, 0, y) + shapes[p].rowBytes}; }
  // Each row of a plane repeats its pattern.
  const GuardedPlanes &fill(const std::vector<Bytes> &patterns) const {
    // Planes without a pattern keep their bytes, and so do the gaps.
    for (size_t p = 0; p < std::min(shapes.size(), patterns.size()); ++p) {
      for (int y = 0; y < shapes[p].rows; ++y) {
        for (int i = 0; i < shapes[p].rowBytes; ++i) at(p, i, y) = patterns[p][i % patterns[p].size()];
      }
    }
    return *this;
  }

  // The gaps too.
  testing::AssertionResult equals(const GuardedPlanes &other) const {
    for (size_t p = 0; p < shapes.size(); ++p) {
      const uint8_t *const begin = data[p], *const end = begin + memory_[p]->size();
      // Both objects need the same shapes, as the other plane is read to the length of this one.
      // With equal seeds the gaps start out equal, so a stray write shows up as a byte number of
      // rowBytes or more.
      const auto [mine, theirs] = std::mismatch(begin, end, other.data[p]);
      if (mine == end) continue;
      return testing::AssertionFailure() << "plane " << p << ", row " << (mine - begin) / stride[p] << ", byte "
                                         << (mine - begin) % stride[p] << ": " << +*mine << ", not " << +*theirs;
    }
    return testing::AssertionSuccess();
  }

  const std::vector<Shape> shapes;
  uint8_t *data[4] = {};
  int32_t stride[4] = {};

 private:
  static std::vector<Shape> shapesOf(int format, int width, int height) {
    const yra::scaler::FormatDesc &desc = yra::scaler::describe(format);
    std::vector<Shape> all;
    for (int p = 0; p < desc.planes; ++p) {
      const int bytes = desc.rowBytes(p, width);
      // Unequal gaps expose strides that were mixed up: a YUV420P picture 8 pixels wide has 9, 6
      // and 7.
      all.push_back({bytes, yra::scaler::shrink(height, p ? desc.vShift : 0), bytes + (p + 1) * desc.strideUnit()});
    }
    // The palette, 256 entries of 4 bytes, comes as one more plane behind the indices.
    if (desc.is(yra::scaler::kIndexed)) all.push_back({1024, 1, 1024});
    return all;
  }

  std::vector<std::unique_ptr<GuardedMemory>> memory_;
};

// What the function prints.
template <class Call>
std::string printedBy(const Call &call) {
  // GoogleTest allows one capture of stdout at a time, so these calls must not nest.
  testing::internal::CaptureStdout();
  call();
  return testing::internal::GetCapturedStdout();
}
