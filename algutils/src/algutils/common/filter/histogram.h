// Counting grey levels.
#pragma once

#include <array>

#include "algutils/src/algutils/common/filter/planes.h"

namespace yra::filter {

using Histogram = std::array<uint32_t, 256>;

// Of every colStep-th column in every rowStep-th row, from the first on, where the mask is not 0. The mask is of the
// picture's size, or without an address.
Histogram countLevels(const GreyView &picture, const GreyView &mask = {}, int64_t colStep = 1, int64_t rowStep = 1);

}  // namespace yra::filter
