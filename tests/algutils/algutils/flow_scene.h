// A smooth grey texture that can be drawn at any shift, for the tests of the optical flow.
#pragma once

#include <cmath>
#include <cstdint>
#include <vector>

template <class T = uint8_t>
std::vector<T> shiftedTexture(int rows, int cols, double shiftX, double shiftY) {
  std::vector<T> pixels;
  for (int i = 0; i < rows * cols; ++i) {
    const double x = i % cols - shiftX, y = i / cols - shiftY;
    const double coarse = std::sin(x * 0.09 + 1) + std::sin(y * 0.11 + x * 0.02);
    const double fine = std::sin(x * 0.43 - y * 0.13) + std::sin(y * 0.47 + x * 0.19);
    pixels.push_back(std::lround(128 + 42 * coarse + 20 * fine));
  }
  return pixels;
}
