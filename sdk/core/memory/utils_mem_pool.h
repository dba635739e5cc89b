// Blocks inside one range of addresses that the caller owns.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "sdk/core/sync.h"

namespace yra {

// Every block costs kBlockHead bytes of the range besides its own; callers size their ranges by that. They stay unused:
// what the pool knows about its blocks lies elsewhere, since the range may be one that only devices see.
class MemPool {
 public:
  static constexpr uint64_t kBlockHead = 32;

  // The range must be longer than kBlockHead.
  MemPool(uint64_t base, uint64_t size);

  // Gives the first place that is large enough, waiting for one if told so; with a null address only tests that there
  // is one. 0, -1 for no room, -2 for none in time.
  int alloc(uint64_t size, uint64_t align, uint32_t waitMs, uint64_t *address);
  // -1 for an address at which no block is out.
  int free(uint64_t address);

 private:
  struct Block {
    uint64_t data;
    bool used;
  };
  struct Place {
    size_t block;
    uint64_t pad;
  };

  uint64_t capacity(size_t block) const;
  std::optional<Place> find(uint64_t size, uint64_t align) const;
  uint64_t take(const Place &place, uint64_t size);

  const uint64_t base_;
  const uint64_t end_;
  Mutex mutex_;
  Condition room_;
  std::vector<Block> blocks_;  // by address; together they fill the range
};

}  // namespace yra
