// Records that are made once and cycle through a named queue, and the owner of those that are out.
//
//   Pool<Attr> attrs;               // attrs.create(...) fills it
//   Holdings held;
//   Attr *attr = held.take(attrs);  // as often as needed, of any pools
//   held.giveBack();                // all of them, each once
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "sdk/core/sync.h"
#include "sdk/handle/log.h"
#include "sdk/handle/storage.h"

namespace yra::opu {

// Stands beside each record, where the application does not see it.
struct PoolLink {
  PointerQueue<PoolLink> *home;
  PoolLink *next;  // in the holdings that have the record

  // The queue has a place for every record, so this never waits.
  void goHome() { home->put(this); }
};

struct PoolSpec {
  const char *name;
  uint64_t depth;
  const char *noQueue;  // the log's words for the two failures
  const char *noMemory;
};

// Any thread may use a pool, or ask whether it exists, while one thread creates it.
template <class Record>
class Pool {
 public:
  struct Slot : PoolLink, Record {};

  // prepare(record) gives a record its buffers and answers whether it could. A failure leaves no pool.
  template <class Prepare>
  int create(const Memory &memory, const PoolSpec &spec, Prepare prepare) {
    Block<Slot[]> slots = memory.alloc<Slot>(spec.depth);
    if (!slots) return OPU_FAIL(kFailed, "%s, mem size:%lu", spec.noMemory, spec.depth * sizeof(Record));
    const auto depth = static_cast<uint32_t>(spec.depth);
    for (uint32_t i = 0; i < depth; ++i)
      if (!prepare(static_cast<Record &>(slots[i]))) return kFailed;
    if (const int status = queue_.create(spec.name, depth))
      return OPU_FAIL(status, "%s, status:%d", spec.noQueue, status);
    for (uint32_t i = 0; i < depth; ++i) {
      slots[i].home = &queue_;
      slots[i].goHome();
    }
    slots_ = std::move(slots);
    depth_.store(depth, std::memory_order_release);
    return 0;
  }

  uint32_t depth() const { return depth_.load(std::memory_order_acquire); }
  bool exists() const { return depth() > 0; }
  uint32_t available() const { return queue_.count(); }
  bool empty() const { return available() == 0; }

  // Null when none comes in time, or the calling thread shall end.
  Slot *take(uint32_t timeout = kForever) { return static_cast<Slot *>(queue_.take(timeout)); }
  static void put(Record &record) { static_cast<Slot &>(record).goHome(); }

  // All records, whether they are out or not.
  Record &operator[](uint32_t index) { return slots_[index]; }
  // The record in which the address lies, or null. The address is not followed.
  Record *find(const void *address) {
    const uintptr_t index =
        (reinterpret_cast<uintptr_t>(address) - reinterpret_cast<uintptr_t>(slots_.get())) / sizeof(Slot);
    return index < depth() ? &slots_[index] : nullptr;
  }

 private:
  Block<Slot[]> slots_;
  PointerQueue<PoolLink> queue_;
  std::atomic<uint32_t> depth_{0};
};

// Records of any pools that go back together. They remember nothing of who points to them, so a record that is shared
// goes back once, and one whose pointer the application has overwritten goes back all the same.
class Holdings {
 public:
  template <class Record>
  Record *take(Pool<Record> &pool, uint32_t timeout = kForever) {
    auto *const slot = pool.take(timeout);
    if (slot) static_cast<PoolLink *>(slot)->next = std::exchange(first_, slot);
    return slot;
  }

  void giveBack() {
    while (first_) std::exchange(first_, first_->next)->goHome();
  }

 private:
  PoolLink *first_ = nullptr;
};

}  // namespace yra::opu
