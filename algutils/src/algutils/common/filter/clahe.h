// Contrast-limited adaptive histogram equalisation: a table of grey levels for each tile, and the walk over the blocks
// between the tiles' centres. A unit brings the blend of a block's four tables.
#pragma once

#include <array>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace yra::filter {

// Never empty. The destination may be the source.
struct ClaheBlock {
  // All four tables in one, for one look-up a pixel: in the order below, from the lowest byte.
  std::array<uint32_t, 256> packTables() const;

  const uint8_t *src;
  uint8_t *dst;
  int64_t srcStep, dstStep;
  int width, height;
  const uint8_t *upperLeft, *upperRight, *lowerLeft, *lowerRight;  // 256 levels each
};

struct ClaheTools {
  void (*blend)(const ClaheBlock &block);
  bool fused;                // whether a bin's level is scaled and shifted with one rounding
  const char *noMemoryText;  // for the log
};

// The whole operation, with its tables in the unit's scratch memory.
int equalizeTiles(AlgUtilsACCUnit &unit, const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *dst,
                  const zqyra_alg_utils_CLAHE_param_tag &ctrl, const ClaheTools &tools);

}  // namespace yra::filter
