// How pictures lie in memory, for the sources of this library.
#pragma once

#include <cstdint>

#include "algutils/include/img_preprocess.h"
#include "algutils/src/kepo/colorspace.h"

namespace yra {

// What the library knows of a colour space. A few are known to some functions only.
enum LayoutRule : unsigned {
  kStrides = 1,
  kSize = 2,
  kOffsets = 4,
  kOffsetsOfStride = 8,
  kPlaneSizes = 16,
  kAllRules = 31,
};
unsigned layoutRules(uint32_t color_space);

// Without a grid, as all else, for a colour space that the library does not know.
inline const PlaneLayout &pictureLayout(uint32_t color_space) {
  return layoutRules(color_space) ? planeLayout(color_space) : layouts::kUnknown;
}

// Bytes of a pixel in the first plane.
int pixelBytes(uint32_t color_space);

// One plane of a picture from a pixel on.
struct Plane {
  uint8_t *data;
  uint32_t stride;
  int channels;
  int cols;  // of the whole samples that the region covers
  int rows;

  uint8_t *row(int64_t y) const { return data + y * stride; }
};

struct Planes {
  int count = 0;
  Plane plane[3];

  const Plane *begin() const { return plane; }
  const Plane *end() const { return plane + count; }
};

// The region of width x height pixels from (x, y) on. For colour spaces to which all rules apply.
Planes planesOf(const zqyra_pic_tag &pic, int x, int y, int width, int height);

inline bool hasCpuPlanes(const zqyra_pic_tag &pic) {
  return check_buffer_addr(&pic, &pic.buffer_addr1);
}

}  // namespace yra
