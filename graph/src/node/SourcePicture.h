// A picture of a run, and the region of it that the network has seen.
#pragma once

#include <optional>

#include "algutils/include/kepo_image.h"

namespace KEPO::GRV {

struct SourcePicture {
  // One axis, in pixels.
  struct Side {
    int32_t size = 0;
    int32_t region_begin = 0;
    int32_t region_size = 0;

    // From parts of the region to parts of the picture.
    float position(float part) const { return (region_begin + part * region_size) / size; }
    float length(float part) const { return part * region_size / size; }
  };

  static std::optional<SourcePicture> of(kepo_image_t image) {
    KEPO_Rect_t roi{};
    if (KEPO_Image_GetROI(image, &roi) != 0) return std::nullopt;
    return SourcePicture{{KEPO_Image_Width(image), roi.ul.x, roi.lr.x - roi.ul.x + 1},
                         {KEPO_Image_Height(image), roi.ul.y, roi.lr.y - roi.ul.y + 1}};
  }

  bool isCropped() const { return x.region_size != x.size || y.region_size != y.size; }

  Side x, y;
};

}  // namespace KEPO::GRV
