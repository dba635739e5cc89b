// Copies a window of each source, which may reach past its edges, into the destination or a rectangle of it. A unit
// brings the rows that mirror.
#pragma once

#include "algutils/include/records/filter.h"
#include "algutils/src/algutils/common/geometry/orientation.h"

namespace yra::filter {

// The lists have one entry for all pairs or one for each; without rectangles the whole destination is written.
struct Clipping {
  const zqyra_rect_tag *rects;
  uint32_t rectCount;
  const zqyra_alg_utils_clip_rectangle_param_tag *ctrls;
  uint32_t ctrlCount;
};

// Pixels of a size that has no row function are mirrored one by one.
int clipWindows(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *dst, const Clipping &how,
                const orientation::ReverseRows &reverseRows);

}  // namespace yra::filter
