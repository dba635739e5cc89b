// Mirrors, turns and transposes planes of bytes. A unit is what moves as a whole: a sample, a chroma pair or a pixel.
#pragma once

#include <array>

#include "algutils/include/kepo_access.h"
#include "algutils/include/records/geometry.h"

namespace yra::orientation {

// Unit k of the source becomes unit count - 1 - k of the destination. The rows do not overlap.
using ReverseRow = void (*)(const uint8_t *src, uint8_t *dst, int64_t count);
// By the bytes of a unit - 1.
using ReverseRows = std::array<ReverseRow, 4>;

extern const ReverseRows kReverseRows;

template <int kUnit>
void reverseUnits(const uint8_t *src, uint8_t *dst, int64_t count) {
  for (int64_t k = 0; k < count; ++k) __builtin_memcpy(dst + (count - 1 - k) * kUnit, src + k * kUnit, kUnit);
}

inline ImagePlane upsideDown(ImagePlane plane, bool turned = true) {
  if (!turned) return plane;
  plane.data = plane.row(plane.rows - 1);
  plane.step = -plane.step;
  return plane;
}

// Lets the source show a copy of itself where it shares memory with the destination. False without memory.
bool separate(ImagePlane &src, const ImagePlane &dst);

// Row y of the source becomes column y of the destination.
void transpose(const ImagePlane &src, const ImagePlane &dst);

// Whether a colour space (kepo_yra_colorspace_e) is one of the twelve that are flipped.
constexpr bool isFlipped(int colorSpace) {
  return (colorSpace >= KEPO_YRA_COLORSPACE_YUV420 && colorSpace <= KEPO_YRA_COLORSPACE_BGRP) ||
         (colorSpace >= KEPO_YRA_COLORSPACE_ARGB && colorSpace <= KEPO_YRA_COLORSPACE_BGRA);
}

// Of a mode of RotateImage; TransformImage has the same numbers for these.
constexpr bool isQuarterTurn(uint32_t mode) {
  return mode == ZQYRA_ALG_UTILS_ROTATE_90_CLOCKWISE || mode == ZQYRA_ALG_UTILS_ROTATE_90_COUNTERCLOCKWISE;
}

// The planes of an image, or of its region of interest. Refused for a region that is not valid.
ImageView openPlanes(kepo_image_t image, Access access, bool ofRegion);

// The images have one colour space, and the same size where ctrl looks at them. -1 when an access is refused.
int flipImage(kepo_image_t src, kepo_image_t dst, const zqyra_alg_utils_image_flip_param_tag &ctrl,
              const ReverseRows &reverseRows);

}  // namespace yra::orientation
