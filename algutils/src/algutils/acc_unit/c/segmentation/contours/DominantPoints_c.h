// The corners of a closed digital curve (Teh and Chin, 1989).
#pragma once

#include <cstdint>

#include "algutils/include/kepo_types.h"

namespace yra::contours {

// The length that an array of so many points must have; what lies behind them is work memory.
uint64_t dominantPointsRoom(uint64_t count);

// Each point is a neighbour of the next, and the last of the first. Moves the dominant ones to the front and answers
// their number. Curvature is measured by the k-cosine, or else by the turn from one step to the next.
uint32_t keepDominantPoints(KEPO_Point_t *points, uint32_t count, bool byCosine);

}  // namespace yra::contours
