// What the files of the memory service share; nobody else includes it.
#pragma once

#include <atomic>
#include <cstdint>

#include "sdk/core/memory/utils_mem_backend.h"
#include "sdk/core/module.h"
#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/sync.h"
#include "sdk/core/utils/utils_rbtree.h"

namespace yra {

struct MemUsage {
  uint64_t allocated = 0;
  uint64_t freed = 0;
  uint32_t allocCount = 0;
  uint32_t freeCount = 0;

  uint64_t inUse() const { return allocated > freed ? allocated - freed : 0; }
  MemUsage &operator+=(const MemUsage &other);
  MemUsage operator-(const MemUsage &other) const;
};

// Counts for any thread.
class MemCounter {
 public:
  void take(uint64_t bytes) {
    allocCount_.fetch_add(1, std::memory_order_relaxed);
    allocated_.fetch_add(bytes, std::memory_order_relaxed);
  }
  void give(uint64_t bytes) {
    freeCount_.fetch_add(1, std::memory_order_relaxed);
    freed_.fetch_add(bytes, std::memory_order_release);
  }
  // The freed side is read first: whoever sees a block freed sees it allocated.
  MemUsage usage() const {
    MemUsage usage;
    usage.freed = freed_.load(std::memory_order_acquire);
    usage.freeCount = freeCount_.load(std::memory_order_relaxed);
    usage.allocated = allocated_.load(std::memory_order_relaxed);
    usage.allocCount = allocCount_.load(std::memory_order_relaxed);
    return usage;
  }

 private:
  std::atomic<uint64_t> allocated_{0};
  std::atomic<uint64_t> freed_{0};
  std::atomic<uint32_t> allocCount_{0};
  std::atomic<uint32_t> freeCount_{0};
};

// The plain heap's books. Opening them sets freed to 0 and counts what is alive at that moment as allocated, so that
// the difference always is what is alive, whenever a block was taken.
void openHeapBooks();
MemUsage heapUsage();

// Prints where blocks are taken and given back, when it is switched on.
class MemBacktrace {
 public:
  bool on() const { return on_.load(std::memory_order_relaxed); }
  // Switches over, to the end of the file or, with a null path, to standard output. Returns whether it is on now.
  bool toggle(const char *path);
  void switchOff() { on_ = false; }

  void printAlloc(uint64_t size, const void *virt, uint64_t phys);
  void printFree(const void *virt, uint64_t phys);

 private:
  template <class Title>
  void print(Title title);

  std::atomic<bool> on_{false};
  Mutex lock_;  // guards the path
  char path_[128] = {};
};

extern MemBacktrace heapBacktrace;

inline uint64_t blockSize(const zqyra_utils_mem_blk_s &blk) {
  return blk.size != 0 ? static_cast<uint64_t>(blk.size) : blk.size64;
}

}  // namespace yra

// What a handle has of one memory type.
struct zqyra_utils_mem_sub_s : yra::ModuleObject {
  const zqyra_utils_mem_hndl_s *owner = nullptr;
  uint32_t memType = 0;
  const zqyra_utils_mem_ops_s *ops = nullptr;
  void *backend = nullptr;

  // Sizes of the blocks that are out, by address, under the lock. CPU blocks are not in it: the heap knows their sizes.
  zqyra_osa_mutex_obj_s *lock = nullptr;
  zqyra_utils_rbtree_s *sizes = nullptr;

  std::atomic<uint32_t> askers{0};  // threads inside an allocation; a pool may let them wait for room
  yra::MemCounter counter;
  std::atomic<uint64_t> shownMs{0};  // when a table or a reader of the figures last saw it
  yra::MemBacktrace backtrace;
};

namespace yra {

extern Module<zqyra_utils_mem_sub_s> memSubs;

// Opens the plain heap's books and forgets what earlier starts have recorded.
void startMemFigures();
// The table of all items; with a null path on standard output. -1 when there is no memory for its rows.
int printMemTable(const char *path);

}  // namespace yra
