/*
 * Hands out aligned blocks from one address range, first fit, and joins free neighbours again when
 * a block comes back. The vector keeps each block's start and state in address order, and a
 * block's length follows from where the next one starts, so splitting and joining only insert or
 * erase entries. A request searches and takes its place under one hold of the mutex; a return
 * wakes the waiting requests, which search again.
 */
#include "sdk/core/memory/utils_mem_pool.h"

#include <algorithm>
#include <mutex>

#include "sdk/core/utils_log.h"

namespace yra {

MemPool::MemPool(uint64_t base, uint64_t size) : base_(base), end_(base + size), blocks_{{base + kBlockHead, false}} {}

uint64_t MemPool::capacity(size_t block) const {
  const uint64_t end = block + 1 < blocks_.size() ? blocks_[block + 1].data - kBlockHead : end_;
  return end - blocks_[block].data;
}

std::optional<MemPool::Place> MemPool::find(uint64_t size, uint64_t align) const {
  for (size_t i = 0; i < blocks_.size(); ++i) {
    if (blocks_[i].used) continue;
    // With data at 0x1020 and align 64 the remainder is 32, so pad is 32 and the block starts at
    // 0x1040. The outer modulo turns a pad of a whole align into 0.
    const uint64_t pad = (align - blocks_[i].data % align) % align;
    if (capacity(i) >= pad + size) return Place{i, pad};
  }
  return std::nullopt;
}

// The padding falls to the block before; what is left behind the data becomes a block if it can hold something.
uint64_t MemPool::take(const Place &place, uint64_t size) {
  const uint64_t data = blocks_[place.block].data + place.pad;
  // With 200 bytes left after the padding, a request for 100 leaves a free block of 68. One for
  // 168 would leave a bare head, so the block keeps all 200.
  if (size + kBlockHead < capacity(place.block) - place.pad) {
    blocks_.insert(blocks_.begin() + place.block + 1, Block{data + size + kBlockHead, false});
  }
  blocks_[place.block] = {data, true};
  return data;
}

int MemPool::alloc(uint64_t size, uint64_t align, uint32_t waitMs, uint64_t *address) {
  const Deadline deadline = Deadline::after(waitMs);
  std::unique_lock<Mutex> guard(mutex_);
  std::optional<Place> place;
  // The test also stores the place, so take() gets what the last search under the lock found.
  const auto fits = [&] { return (place = find(size, align)).has_value(); };
  const int status = fits() ? 0 : waitMs == kNoWait ? EAGAIN : room_.wait(mutex_, deadline, fits);
  if (status == 0) {
    if (address) *address = take(*place, size);
    return 0;
  }

  uint64_t used = 0, largestGap = 0;
  for (size_t i = 0; i < blocks_.size(); ++i) {
    if (blocks_[i].used) {
      used += capacity(i);
    } else {
      largestGap = std::max(largestGap, capacity(i));
    }
  }
  guard.unlock();
  const Where as{"ZQYRA_SDK_Utils_Mem_Pool_Alloc", __LINE__};
  if (status != EAGAIN && status != ETIMEDOUT) {
    LOG_ERR_AT(as, "%s failed, ret:%d\n", waitMs == kForever ? "pthread_cond_wait" : "pthread_cond_timedwait", status);
  }
  LOG_ERR_AT(as, "total size %d, used %d,alloc size %d, mem pool max free size :%d\n", static_cast<int>(end_ - base_),
             static_cast<int>(used), static_cast<int>(size), static_cast<int>(largestGap));
  return status == ETIMEDOUT ? -2 : -1;
}

int MemPool::free(uint64_t address) {
  std::lock_guard<Mutex> guard(mutex_);
  const auto block = std::lower_bound(blocks_.begin(), blocks_.end(), address,
                                      [](const Block &b, uint64_t data) { return b.data < data; });
  if (block == blocks_.end() || block->data != address || !block->used) return -1;
  block->used = false;
  const bool joinsNext = block + 1 != blocks_.end() && !(block + 1)->used;
  const bool joinsPrevious = block != blocks_.begin() && !(block - 1)->used;
  // With both neighbours free, this entry and the next go and the previous block grows over them;
  // with neither, the erased range is empty.
  blocks_.erase(joinsPrevious ? block : block + 1, joinsNext ? block + 2 : block + 1);
  // Padding before the first block belongs to none; it comes back with the block.
  if (!blocks_.front().used) blocks_.front().data = base_ + kBlockHead;
  // All of them: the request that was woken alone might be one that still does not fit.
  room_.notifyAll();
  return 0;
}

}  // namespace yra
