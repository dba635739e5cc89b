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

// Stands for a record in its queue and in holdings. The links lie apart from the records, where the application does
// not see them and a walk over them touches few cache lines.
struct PoolLink {
  PointerQueue<PoolLink> *home;  // has a place for every record, so a put never waits
  PoolLink *next;                // in the holdings that have the record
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
  // prepare(record) gives a record its buffers and answers whether it could. A failure leaves no pool.
  template <class Prepare>
  int create(const Memory &memory, const PoolSpec &spec, Prepare prepare) {
    Block<Record[]> records = memory.alloc<Record>(spec.depth);
    Block<PoolLink[]> links = memory.alloc<PoolLink>(spec.depth);
    if (!records || !links) return OPU_FAIL(kFailed, "%s, mem size:%lu", spec.noMemory, spec.depth * sizeof(Record));
    const auto depth = static_cast<uint32_t>(spec.depth);
    if (!std::all_of(&records[0], &records[0] + depth, prepare)) return kFailed;
    if (const int status = queue_.create(spec.name, depth))
      return OPU_FAIL(status, "%s, status:%d", spec.noQueue, status);
    for (uint32_t i = 0; i < depth; ++i) queue_.put(&(links[i] = {&queue_, nullptr}));
    records_ = std::move(records);
    links_ = std::move(links);
    depth_.store(depth, std::memory_order_release);
    return 0;
  }

  uint32_t depth() const { return depth_.load(std::memory_order_acquire); }
  bool exists() const { return depth() > 0; }
  uint32_t available() const { return queue_.count(); }
  bool empty() const { return available() == 0; }

  // Null when none comes in time, or the calling thread shall end.
  Record *take(uint32_t timeout = kForever) { return recordOf(queue_.take(timeout)); }
  void put(Record &record) { queue_.put(&links_[&record - records_.get()]); }

  // All records, whether they are out or not.
  Record &operator[](uint32_t index) { return records_[index]; }
  // The record in which the address lies, or null. The address is not followed.
  Record *find(const void *address) {
    const uintptr_t index =
        (reinterpret_cast<uintptr_t>(address) - reinterpret_cast<uintptr_t>(records_.get())) / sizeof(Record);
    return index < depth() ? &records_[index] : nullptr;
  }

 private:
  friend class Holdings;

  Record *recordOf(const PoolLink *link) { return link ? &records_[link - links_.get()] : nullptr; }

  Block<Record[]> records_;
  Block<PoolLink[]> links_;
  PointerQueue<PoolLink> queue_;
  std::atomic<uint32_t> depth_{0};
};

// The most records that pass through a queue under one lock: one for each object of a frame.
constexpr uint32_t kMaxRun = 100;

// Records of one pool that were taken ahead of their use.
template <class Record>
using Stock = ShortList<Record *, kMaxRun>;

// Records of any pools that go back together. They remember nothing of who points to them, so a record that is shared
// goes back once, and one whose pointer the application has overwritten goes back all the same.
class Holdings {
 public:
  template <class Record>
  Record *take(Pool<Record> &pool, uint32_t timeout = kForever) {
    return pool.recordOf(hold(pool.queue_.take(timeout)));
  }

  // Adds up to so many records to an empty stock, as far as the pool has them now.
  template <class Record>
  void takeAhead(Pool<Record> &pool, uint32_t count, Stock<Record> &stock) {
    void *run[kMaxRun];
    count = pool.exists() ? takeNewest(pool.queue_.core(), run, std::min(count, kMaxRun)) : 0;
    for (uint32_t i = 0; i < count; ++i) stock.add(pool.recordOf(hold(static_cast<PoolLink *>(run[i]))));
  }

  void giveBack() {
    while (first_) {
      const PointerQueue<PoolLink> *const home = first_->home;
      void *run[kMaxRun];
      uint32_t count = 0;
      while (first_ && first_->home == home && count < kMaxRun) run[count++] = std::exchange(first_, first_->next);
      putMany(home->core(), run, count);
    }
  }

 private:
  PoolLink *hold(PoolLink *link) {
    if (link) link->next = std::exchange(first_, link);
    return link;
  }

  PoolLink *first_ = nullptr;
};

}  // namespace yra::opu
