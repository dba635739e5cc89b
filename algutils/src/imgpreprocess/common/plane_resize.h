// The resize of planes, for the sources of this library.
#pragma once

#include "algutils/include/plane_resize.h"

namespace yra {

// As reserveBilinear.
bool reserveArea(const PlaneResize<uint8_t> &plane, size_t channels);

// For planes that the thread has reserved for, with sizes of at least 2 and 1 to 4 channels.
void resizeBilinear(const PlaneResize<uint8_t> &plane, size_t channels);
void resizeBilinearYuyv(const PlaneResize<uint8_t> &plane);
void resizeArea(const PlaneResize<uint8_t> &plane, size_t channels);

}  // namespace yra
