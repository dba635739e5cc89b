/*
 * Carves zero-filled pieces out of blocks that come from a memory handle. Requests up to 2048
 * bytes share pages, and a larger one gets a block of its own. A reset zeroes what was handed out,
 * puts all pages back into service and keeps large blocks for one more round. The arena's lock
 * guards its lists and totals, while calls to the memory handle are made outside it. Arenas are
 * entered in the module once complete and leave it before they are destroyed, because the debug
 * tables walk that list.
 */
#include "sdk/core/memory/utils_arena.h"

#include <cstring>
#include <mutex>
#include <vector>

#include "sdk/core/core.h"
#include "sdk/core/memory/arena_support.h"
#include "sdk/core/stdout_redirect.h"

namespace {

constexpr uint32_t kPageSize = 4096;
// Must stay below the capacity of a fresh page, 4096 - 32 = 4064 bytes, because a small piece is
// taken from a new page without another check.
constexpr int32_t kLargestSmallPiece = 2048;

// Stands in front of the usable bytes of every page and every large block.
struct Block {
  Block *next;
  Block *previous;
  // free and room move together: free + room is always the end of the block.
  uint8_t *free;  // the next free byte
  uint32_t size;  // with this header
  uint32_t room;  // free bytes

  uint8_t *begin() { return reinterpret_cast<uint8_t *>(this + 1); }
  uint32_t capacity() const { return size - sizeof(Block); }

  // The caller has checked that bytes fits; room is unsigned and would wrap.
  void *take(uint32_t bytes) {
    uint8_t *const piece = free;
    free += bytes;
    room -= bytes;
    return piece;
  }
  // What was never handed out is still zero.
  void reset() {
    memset(begin(), 0, free - begin());
    free = begin();
    room = capacity();
  }
};
// With a header of 32 bytes the first piece is as well aligned to 8 as the block itself.
static_assert(sizeof(Block) == 32);

struct BlockList {
  Block *first = nullptr;

  void add(Block *block) {
    block->previous = nullptr;
    block->next = first;
    if (first) first->previous = block;
    first = block;
  }
  // The block must be in this very list: one without a predecessor is taken for the head, and
  // first is overwritten.
  void remove(Block *block) {
    (block->previous ? block->previous->next : first) = block->next;
    if (block->next) block->next->previous = block->previous;
  }
  // f may move the block to another list or free it.
  template <class F>
  void each(F f) const {
    for (Block *block = first; block;) {
      Block *const next = block->next;
      f(block);
      block = next;
    }
  }
};

}  // namespace

struct zqyra_utils_arena_s : yra::ModuleObject {
  yra::Mutex lock;
  BlockList pages;        // small pieces, with room
  BlockList fullPages;    // small pieces
  BlockList spareBlocks;  // one large piece each, not in use since the last reset
  BlockList blocks;       // one large piece each
  zqyra_utils_arena_sum_s total{};
  zqyra_utils_mem_hndl_s *memory = nullptr;
  yra::CpuMemory ownMemory;
};

namespace {

yra::Module<zqyra_utils_arena_s> module("Arean_ThrPool", "ZQYRA_SDK_Utils_Arena_PrintObjName");

// Zero-filled and in no list yet. The arena's lock is not held here: a memory handle logs and waits.
Block *newBlock(const zqyra_utils_arena_s &arena, uint32_t size) {
  auto *const block = static_cast<Block *>(ZQYRA_SDK_Utils_Mem_CallocCpu(arena.memory, size));
  if (!block) return nullptr;
  block->size = size;
  block->free = block->begin();
  block->room = block->capacity();
  return block;
}

// Needs the arena's lock, except during creation, when no other thread knows the arena yet.
void adopt(zqyra_utils_arena_s &arena, BlockList &list, Block *block) {
  list.add(block);
  arena.total.taken += block->size;
  ++arena.total.blocks;
}

void freeBlocks(const zqyra_utils_arena_s &arena, const BlockList &list) {
  list.each([&](Block *block) { ZQYRA_SDK_Utils_Mem_FreeCpu(arena.memory, block); });
}

// No other thread may still use the arena. Its blocks go first, since the lists and the handle are
// read from the arena itself. An arena on a borrowed handle has no ownMemory, and that handle
// stays with its owner.
void destroy(zqyra_utils_arena_s *arena) {
  for (const BlockList *list : {&arena->pages, &arena->fullPages, &arena->spareBlocks, &arena->blocks}) {
    freeBlocks(*arena, *list);
  }
  const yra::CpuMemory ownMemory = std::move(arena->ownMemory);  // outlives the arena, which lies in it
  yra::memoryDelete(arena->memory, arena);
}

void *allocSmall(zqyra_utils_arena_s &arena, uint32_t size) {
  // Rounding keeps the next piece aligned to 8: a request for 13 bytes takes 16, while the total
  // counts 13.
  const uint32_t rounded = (size + 7) & ~7u;
  std::unique_lock<yra::Mutex> guard(arena.lock);
  // A page that cannot hold this request is set aside until the next reset, even if smaller pieces
  // would still fit. After one piece of 2048 bytes a page has 2016 left; a second such request
  // retires it and those 2016 bytes lie idle.
  while (arena.pages.first && arena.pages.first->room < rounded) {
    Block *const full = arena.pages.first;
    arena.pages.remove(full);
    arena.fullPages.add(full);
  }
  if (!arena.pages.first) {
    // Several threads may get here together and each add a page. That does no harm: each puts its
    // own page in front and takes from it before it gives up the lock again.
    guard.unlock();
    Block *const page = newBlock(arena, kPageSize);
    if (!page) return nullptr;
    guard.lock();
    adopt(arena, arena.pages, page);
  }
  arena.total.used += size;
  return arena.pages.first->take(rounded);
}

void *allocLarge(zqyra_utils_arena_s &arena, uint32_t size) {
  std::unique_lock<yra::Mutex> guard(arena.lock);
  // Only a spare block of exactly the requested size is reused. One made for 5000 bytes has size
  // 5032 and capacity 5000, so it serves 5000 again but not 5008. The last reset has already
  // zeroed it.
  Block *block = arena.spareBlocks.first;
  while (block && block->capacity() != size) block = block->next;
  if (block) {
    arena.spareBlocks.remove(block);
    arena.blocks.add(block);
  } else {
    guard.unlock();
    // size comes from a positive int32_t, so adding the header cannot overflow 32 bits.
    block = newBlock(arena, size + sizeof(Block));
    if (!block) return nullptr;
    guard.lock();
    adopt(arena, arena.blocks, block);
  }
  arena.total.used += size;
  return block->take(size);
}

bool addInitialPage(zqyra_utils_arena_s &arena, int32_t size) {
  if (size <= 0) return true;
  // The header is added on top, so that the asked bytes are really usable, and the sum is rounded
  // up to 8: 100 gives 139 & ~7 = 136, a capacity of 104. This page may be smaller than kPageSize;
  // a piece that does not fit retires it like any other.
  Block *const page = newBlock(arena, (static_cast<uint32_t>(size) + sizeof(Block) + 7) & ~7u);
  if (page) adopt(arena, arena.pages, page);
  return page != nullptr;
}

zqyra_utils_arena_sum_s totalOf(zqyra_utils_arena_s &arena) {
  std::lock_guard<yra::Mutex> guard(arena.lock);
  return arena.total;
}

void addTo(zqyra_utils_arena_sum_s &sum, const zqyra_utils_arena_sum_s &more) {
  sum.taken += more.taken;
  sum.used += more.used;
  sum.blocks += more.blocks;
}

// What the tables show of an arena, copied so that it can be printed without a lock.
struct ArenaRow {
  char name[128];
  zqyra_utils_arena_sum_s total;
};

std::vector<ArenaRow> rowsOf(const zqyra_utils_arena_s *one) {
  std::vector<ArenaRow> rows;
  module.each(one, [&](zqyra_utils_arena_s &arena) {
    rows.push_back({{}, totalOf(arena)});
    yra::copyName(rows.back().name, arena.name);
  });
  return rows;
}

void printTotals(const ArenaRow &row) {
  LOG_TABLE("%-24s Arena:\n", row.name);
  LOG_TABLE("Arena Total   :\n");
  LOG_TABLE("  Total Cnts                 = %10lu\n", static_cast<unsigned long>(row.total.blocks));
  LOG_TABLE("  Total Alloc Bytes          = %10lu\n", static_cast<unsigned long>(row.total.taken));
  LOG_TABLE("  Total Using Bytes          = %10lu\n", static_cast<unsigned long>(row.total.used));
  LOG_TABLE("\n");
}

void printAllArenas() {
  zqyra_utils_arena_sum_s sum{};
  for (const ArenaRow &row : rowsOf(nullptr)) {
    printTotals(row);
    addTo(sum, row.total);
  }
  LOG_TABLE("Total %8d Cnts, %14lld Bytes allocs, %12lld Bytes in used\n\n", sum.blocks,
            static_cast<long long>(sum.taken), static_cast<long long>(sum.used));
}

void printBlocks(const zqyra_utils_arena_s *one) {
  struct Row {
    const char *kind;
    uint32_t size, room;
  };
  // Rows are copied under the lock and printed after it, so that slow output does not hold up
  // allocations.
  std::vector<Row> rows;
  module.each(one, [&](zqyra_utils_arena_s &arena) {
    std::lock_guard<yra::Mutex> guard(arena.lock);
    const auto add = [&](const char *kind, const BlockList &list) {
      list.each([&](const Block *block) { rows.push_back({kind, block->size, block->room}); });
    };
    add("PageBlockFree", arena.pages);
    add("PageBlockBusy", arena.fullPages);
    add("BigBlock", arena.blocks);
    add("BigBlock", arena.spareBlocks);
  });

  int index = 0;
  for (const Row &row : rows) {
    LOG_TABLE("Arena %s %-4d:\n", row.kind, index++);
    LOG_TABLE("  Block Total bytes          = %10lu\n", static_cast<unsigned long>(row.size));
    // Includes the header: a page of 4096 bytes with nothing handed out has room 4064 and shows
    // 32.
    LOG_TABLE("  Block Using bytes          = %10lu\n", static_cast<unsigned long>(row.size - row.room));
  }
  for (const ArenaRow &row : rowsOf(one)) printTotals(row);
}

}  // namespace

int ZQYRA_SDK_Utils_Arena_Init(void) {
  return yra::startArenaModule(module, YRA_HERE);
}

int ZQYRA_SDK_Utils_Arena_DeInit(void) {
  return yra::stopArenaModule(module, YRA_HERE, {"ZQYRA_SDK_Utils_Arena_Init", "Arean leak, pls check...\n", true});
}

int ZQYRA_SDK_Utils_Arena_Create(zqyra_utils_arena_s **out, const zqyra_utils_arena_prm_s *prm) {
  if (!prm) {
    LOG_ERR("param is null\n");
    return -1;
  }
  if (!out) return FATAL_REPORT(-1);
  if (!module.requireStarted(YRA_HERE)) return -1;

  yra::CpuMemory ownMemory;
  if (!prm->memory) {
    char name[128];
    snprintf(name, sizeof name, "%.127s_arena", prm->name);
    ownMemory = yra::makeCpuMemory(name);
    if (!ownMemory) return -1;
  }
  // The arena object lies in the same handle as its blocks.
  zqyra_utils_mem_hndl_s *const memory = prm->memory ? prm->memory : ownMemory.get();
  auto *const arena = yra::memoryNew<zqyra_utils_arena_s>(memory);
  if (!arena) {
    LOG_ERR("out of mem\n");
    return -1;
  }
  yra::copyName(arena->name, prm->name);
  arena->memory = memory;
  // Until here a failure deletes a handle made above through the local owner; from here on
  // destroy() does it.
  arena->ownMemory = std::move(ownMemory);
  if (!addInitialPage(*arena, prm->initialSize)) {
    destroy(arena);
    LOG_ERR("out of mem\n");
    return -1;
  }
  module.add(arena);  // from here on the tables read it
  *out = arena;
  return 0;
}

int ZQYRA_SDK_Utils_Arena_Destroy(zqyra_utils_arena_s *arena) {
  if (!arena) return 0;
  // Comes first, so that no table can reach an arena that is being freed.
  module.remove(arena);
  destroy(arena);
  return 0;
}

void *ZQYRA_SDK_Utils_Arena_Alloc(zqyra_utils_arena_s *arena, int32_t size) {
  if (!arena) return FATAL_REPORT(nullptr);
  if (size < 1) {
    LOG_ERR("arean illegal size:%d\n", size);
    return nullptr;
  }
  void *const piece = size <= kLargestSmallPiece ? allocSmall(*arena, size) : allocLarge(*arena, size);
  if (!piece) LOG_ERR("out of mem\n");
  return piece;
}

int ZQYRA_SDK_Utils_Arena_Reset(zqyra_utils_arena_s *arena) {
  if (!arena) return 0;
  BlockList unused;
  {
    std::lock_guard<yra::Mutex> guard(arena->lock);
    arena->total.used = 0;
    arena->pages.each([](Block *page) { page->reset(); });
    // add() rewrites the links of each page, which each() allows because it has read the next one
    // already. The old head is simply dropped afterwards.
    arena->fullPages.each([&](Block *page) {
      page->reset();
      arena->pages.add(page);
    });
    arena->fullPages = {};

    // Spare blocks that were not asked for since the last reset are given up, and those in use
    // become the new spares. A block of 5000 bytes used in round one is spare in round two; if
    // nobody asks for that size there, the next reset frees it.
    unused = arena->spareBlocks;
    unused.each([&](const Block *block) { arena->total.taken -= block->size; });
    arena->blocks.each([](Block *block) { block->reset(); });
    // Copying the head moves the whole list, for no block points back to it.
    arena->spareBlocks = arena->blocks;
    arena->blocks = {};
  }
  // The list is private by now, so the lock is not needed while the handle works.
  freeBlocks(*arena, unused);
  return 0;
}

// The rows are vectors, and std::bad_alloc must not escape into a C caller.
int ZQYRA_SDK_Utils_Arena_Debug(zqyra_utils_arena_s *arena, zqyra_sdk_debug_prm_s *request) try {
  if (!request) return FATAL_REPORT(-1);
  if (!module.requireStarted(YRA_HERE)) return -1;
  const yra::StdoutRedirect redirect(request->path);
  if (request->cmd == ZQYRA_UTILS_ARENA_DEBUG_ALL) {
    printAllArenas();
  } else if (!arena) {
    return 0;
  } else if (request->cmd == ZQYRA_UTILS_ARENA_DEBUG_TOTALS) {
    for (const ArenaRow &row : rowsOf(arena)) printTotals(row);
  } else if (request->cmd == ZQYRA_UTILS_ARENA_DEBUG_ADD && request->args) {
    // The argument words must be a whole, aligned sum structure. Figures are added to what it
    // holds, so the caller zeroes it first and can gather several arenas with repeated calls.
    auto &sum = *reinterpret_cast<zqyra_utils_arena_sum_s *>(request->args);
    for (const ArenaRow &row : rowsOf(arena)) addTo(sum, row.total);
  } else if (request->cmd == ZQYRA_UTILS_ARENA_DEBUG_BLOCKS) {
    printBlocks(arena);
  }
  return 0;
} catch (const std::bad_alloc &) {
  return FATAL_REPORT(-1);
}
