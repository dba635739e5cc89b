// Rows reversed in units of one, two or three bytes: unit k of the source becomes unit n - 1 - k of the destination.
// The rows may start at any address and do not overlap.
#pragma once

#include "algutils/src/algutils/common/geometry/orientation.h"

namespace yra::arm {

void image_flip_row_u8_arm(const uint8_t *src, uint8_t *dst, int64_t n);
void image_flip_row_u16_arm(const uint8_t *src, uint8_t *dst, int64_t n);
void image_flip_row_u24_arm(const uint8_t *src, uint8_t *dst, int64_t n);

// By the bytes of a unit - 1; null for four.
inline constexpr orientation::ReverseRows image_flip_kernels_arm{image_flip_row_u8_arm, image_flip_row_u16_arm,
                                                                 image_flip_row_u24_arm};

}  // namespace yra::arm
