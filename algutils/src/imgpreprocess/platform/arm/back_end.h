// What the NEON back end of the picture library can do. None of these functions logs.
#pragma once

#include "algutils/src/imgpreprocess/common/picture_walk.h"

namespace yra::neon {

// Null: there is none.
const Conversion *findConversion(uint32_t from, uint32_t to);

// Grey, 4:2:0 and 24-bit RGB.
bool canResize(uint32_t colorSpace);

// Bilinear with weights in sixteenths, for 1 to 3 channels.
extern const PlaneResizer kResizer;

}  // namespace yra::neon
