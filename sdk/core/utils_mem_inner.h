// What the files of the memory service share; nobody else includes it.
#pragma once

#include <atomic>
#include <cstdint>

namespace yra {

struct MemUsage {
  uint64_t allocated = 0;
  uint64_t freed = 0;
  uint32_t allocCount = 0;
  uint32_t freeCount = 0;
};

// The plain heap's books. Opening them sets freed to 0 and counts what is alive at that moment as allocated, so that
// the difference always is what is alive, whenever a block was taken.
void openHeapBooks();
MemUsage heapUsage();

}  // namespace yra
