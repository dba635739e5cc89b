// Rows in blocks of a vector's length.
#pragma once

#include <cstdint>

#if defined(__ARM_NEON)
#include <arm_neon.h>
#endif

namespace yra::arm {

// Calls block(x) for blocks that cover the columns up to count; the last one steps back to end with the row, so doing a
// column twice must not change it. Answers the first column that is left: 0 for a row shorter than a block, else count.
template <int kBlock, class Block>
[[gnu::always_inline]] inline int64_t coverWithBlocks(int64_t count, const Block &block) {
  if (count < kBlock) return 0;
  for (int64_t x = 0; x < count - kBlock; x += kBlock) block(x);
  block(count - kBlock);
  return count;
}

// Asks the cache for the first lines of a row, up to the given number of bytes. It cannot fault.
inline void prefetchRow(const uint8_t *row, int64_t bytes) {
  for (int64_t at = 0; at < bytes; at += 64) __builtin_prefetch(row + at);
}

}  // namespace yra::arm
