// The tests of the operations that go on reading a source while they write its destination. They stand before the
// choice of a unit, so they hold for all of them.
#pragma once

#include "algutils/include/kepo_types.h"

namespace algutils {

// Whether what is written to dst may be bytes that are still to be read from src. Not so when they share none, or when
// element lies on element. Of images it is the region of interest that counts where the flag is set. Their pixels must
// lie on each other in all planes or, when the colour space changes, in the first alone; there they may become shorter.
bool spoils(kepo_image_t dst, bool dstRegion, kepo_image_t src, bool srcRegion);
bool spoils(kepo_matrix_t dst, kepo_matrix_t src);

}  // namespace algutils
