// Two images as pictures, for the kernels that leave their work to the picture library.
#pragma once

#include <optional>

#include "algutils/include/kepo_types.h"

namespace yra::resize {

struct PicturePair {
  // Then a resize is a copy, also where the pictures share their memory.
  bool haveSameSize() const {
    return src.image_info.width == dst.image_info.width && src.image_info.height == dst.image_info.height;
  }

  zqyra_pic_tag src, dst;
};

// Announces that the CPU reads the one image and writes the other. False when that is refused.
bool announce(kepo_image_t src, kepo_image_t dst);

// With CPU addresses; of the region of interest where the flag is set. Empty when an image is no picture.
std::optional<PicturePair> describe(kepo_image_t src, bool srcRegion, kepo_image_t dst, bool dstRegion);

}  // namespace yra::resize
