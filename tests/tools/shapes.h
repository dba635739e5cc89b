// Pictures of coloured shapes, whose every pixel is known.
#pragma once

#include <array>
#include <cmath>
#include <vector>

#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_owner.h"

struct Shape {
  enum Form { kRectangle, kEllipse, kTriangle, kCorner };

  // Tests the middle of the pixel, hence the 0.5, in fractions of the shape's frame. The triangle
  // has its tip at the top. The corner is an L: the left 40 percent and the bottom 40 percent of
  // the frame.
  bool holds(int x, int y) const {
    const double u = (x - left + 0.5) / width, v = (y - top + 0.5) / height;
    if (u < 0 || u > 1 || v < 0 || v > 1) return false;
    if (form == kEllipse) return std::hypot(u - 0.5, v - 0.5) <= 0.5;
    if (form == kTriangle) return std::abs(u - 0.5) <= v / 2;
    return form == kRectangle || u < 0.4 || v > 0.6;
  }

  Form form;
  int colour;  // 0 red, 1 green, 2 blue; else yellow
  int left, top, width, height;
};

// NV12 or RGB, on a background that goes from dark to light grey.
inline yra::OwnedImage paint(int width, int height, int colorSpace, const std::vector<Shape> &shapes) {
  using Rgb = std::array<int, 3>;
  static constexpr Rgb kColours[] = {{210, 40, 50}, {30, 190, 60}, {40, 70, 220}, {230, 220, 30}};
  yra::OwnedImage image;
  // On failure the image is returned empty.
  if (KEPO_Image_Create(image.slot(), width, height, colorSpace, KEPO_MATRIX_8U, nullptr, 0, 0) != 0) return image;
  const yra::ImageView view = yra::openImage(image, yra::Access::write);
  const auto set = [&](int x, int y, const Rgb &rgb) {
    if (colorSpace == KEPO_YRA_COLORSPACE_RGB) {
      std::copy(rgb.begin(), rgb.end(), view.planes[0].row(y) + 3 * x);
      return;
    }
    const auto [r, g, b] = rgb;
    // Studio-range YUV in whole numbers: the grey 20 gives 16 + (4400 >> 8) = 33.
    view.planes[0].row(y)[x] = 16 + ((66 * r + 129 * g + 25 * b) >> 8);
    // Four pixels share a pair of colour values, U at the even place and V at the odd one. The
    // pixel painted last decides.
    view.planes[1].row(y / 2)[x & ~1] = 128 + ((-38 * r - 74 * g + 112 * b) >> 8);
    view.planes[1].row(y / 2)[x | 1] = 128 + ((112 * r - 94 * g - 18 * b) >> 8);
  };
  for (int y = 0; y < height; ++y) {
    const int grey = 20 + 220 * y / height;
    for (int x = 0; x < width; ++x) set(x, y, {grey, grey, grey});
  }
  for (const Shape &shape : shapes) {
    // Nothing is clipped, so shapes must lie within the picture. Later ones cover earlier ones.
    for (int y = shape.top; y < shape.top + shape.height; ++y) {
      for (int x = shape.left; x < shape.left + shape.width; ++x) {
        if (shape.holds(x, y)) set(x, y, kColours[shape.colour]);
      }
    }
  }
  return image;
}
