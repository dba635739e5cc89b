// How pictures lie in memory, for the sources of this library.
#pragma once

#include <algorithm>
#include <cstdint>

#include "algutils/include/colorspace.h"
#include "algutils/include/img_preprocess.h"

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

// Whether pictures of the colour space can be copied, resized and painted: their samples are known.
inline bool isKnownPicture(uint32_t color_space) {
  return *sampleOrder(color_space);
}

constexpr bool isPackedRgb(uint32_t color_space) {
  return color_space == ZQYRA_COLORSPACE_RGB24 || color_space == ZQYRA_COLORSPACE_BGR24;
}
constexpr bool isPlanarRgb(uint32_t color_space) {
  return color_space == ZQYRA_COLORSPACE_RGB24P || color_space == ZQYRA_COLORSPACE_BGR24P;
}

// Whether the first plane of the one stands for a picture of the other.
constexpr bool isGrayOfYuv(uint32_t from, uint32_t to) {
  return to == ZQYRA_COLORSPACE_GRAY && (from == ZQYRA_COLORSPACE_I420 || from == ZQYRA_COLORSPACE_I422 ||
                                         from == ZQYRA_COLORSPACE_NV12 || from == ZQYRA_COLORSPACE_NV21);
}

// One plane of a region.
struct Plane {
  uint8_t *data;
  uint32_t stride;
  int channels;  // bytes of a column
  int cols;
  int rows;          // an odd last line has no chroma
  int bytesTouched;  // of a row: half a pair of chroma belongs to it too

  uint8_t *row(int64_t y) const { return data + y * stride; }
};

struct Planes {
  int count = 0;
  Plane plane[3];

  const Plane *begin() const { return plane; }
  const Plane *end() const { return plane + count; }
  bool complete() const {
    return std::all_of(begin(), end(), [](const Plane &each) { return each.data; });
  }
};

struct Region {
  int32_t x, y;
  int32_t width, height;
};

// A region of the picture's planes, which may be taken as those of another colour space.
Planes planesOf(const zqyra_pic_tag &pic, uint32_t color_space, const Region &region);

inline bool hasCpuPlanes(const zqyra_pic_tag &pic) {
  return check_buffer_addr(&pic, &pic.buffer_addr1);
}

inline bool sameSize(const zqyra_pic_tag &a, const zqyra_pic_tag &b) {
  return a.image_info.width == b.image_info.width && a.image_info.height == b.image_info.height;
}

// Of an array that may be null.
inline const zqyra_rect_tag *rectAt(const zqyra_rect_tag *rects, int32_t index) {
  return rects ? &rects[index] : nullptr;
}

bool isWithin(const zqyra_rect_tag &rect, const zqyra_pic_tag &pic);

// The picture with the rectangle, if there is one, as its start and size. Nothing is rounded.
zqyra_pic_tag narrowed(const zqyra_pic_tag &pic, const zqyra_rect_tag *rect);
// What convert_to_unified_image makes.
zqyra_pic_tag unified(const zqyra_pic_tag &pic, const zqyra_rect_tag *rect = nullptr);

// A unified picture as conversion kernels take it.
struct KernelPlanes {
  explicit KernelPlanes(const zqyra_pic_tag &pic)
      : data{static_cast<uint8_t *>(pic.buffer_addr1.addr1), static_cast<uint8_t *>(pic.buffer_addr1.addr2),
             static_cast<uint8_t *>(pic.buffer_addr1.addr3)} {
    Image_Stride(&pic, strides);
  }

  uint8_t *data[3];
  uint32_t strides[4];
};

// Releases what ZQYRA_ImageCreateEmpty has made in it, if anything.
struct OwnedPicture {
  OwnedPicture() = default;
  ~OwnedPicture() { ZQYRA_ImageRelease(&picture); }
  OwnedPicture(const OwnedPicture &) = delete;
  OwnedPicture &operator=(const OwnedPicture &) = delete;

  zqyra_pic_tag picture{};
};

}  // namespace yra
