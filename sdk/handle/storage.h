// Where a handle keeps things: the pipeline's owners of the core's objects, short lists, and records by camera.
#pragma once

#include <algorithm>

#include "algutils/include/kepo_owner.h"
#include "sdk/pipeline/owners.h"

namespace yra::opu {

using pipeline::Block;
using pipeline::Memory;
using pipeline::NamedMutex;
using pipeline::PointerQueue;

// A count from outside, cut to the room that there is.
template <class T>
uint32_t bounded(T count, size_t room) {
  return static_cast<uint32_t>(std::clamp<int64_t>(count, 0, room));
}

// A list in a fixed room, whose user sees to it that it does not overflow.
template <class T, size_t kRoom>
class ShortList {
 public:
  T *begin() { return items_; }
  T *end() { return items_ + size_; }
  const T *begin() const { return items_; }
  const T *end() const { return items_ + size_; }
  uint32_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  bool full() const { return size_ == kRoom; }
  bool contains(const T &item) const { return std::find(begin(), end(), item) != end(); }

  T &add(const T &item) { return items_[size_++] = item; }
  T takeLast() { return items_[--size_]; }
  void clear() { size_ = 0; }
  template <class Match>
  void removeIf(Match match) {
    size_ = std::remove_if(begin(), end(), match) - begin();
  }

 private:
  T items_[kRoom] = {};
  uint32_t size_ = 0;
};

// A record for each of some cameras, in a named tree under a named lock. Before it is created it is empty and keeps
// nothing. The functions given to it run under the lock.
template <class Record>
class CameraTree {
 public:
  int create(const Memory &memory, const char *name, const char *lockName) {
    memory_ = &memory;
    const int status = records_.create(name, 1);
    return status != 0 ? status : lock_.create(lockName);
  }

  void destroy() {
    records_.destroy();
    lock_ = NamedMutex();  // for {}, clang 14 emits no destructor
  }

  bool exists() const { return lock_ != nullptr; }

  // False when the camera has no record.
  template <class Use>
  bool with(int32_t camera, Use use) {
    if (!exists()) return false;
    const OsaLock guard(lock_);
    Record *const record = records_.find(camera);
    if (record) use(*record);
    return record;
  }

  // The same after making a zeroed record, if there is none. False when there is no memory for it.
  template <class Use>
  bool withNew(int32_t camera, Use use) {
    if (!exists()) return true;
    const OsaLock guard(lock_);
    Record *record = records_.find(camera);
    if (!record) record = add(camera);
    if (record) use(*record);
    return record;
  }

  // In the order of the cameras.
  template <class Use>
  void forEach(Use use) {
    if (!exists()) return;
    const OsaLock guard(lock_);
    for (Record &record : records_) use(record);
  }

  void erase(int32_t camera) {
    if (!exists()) return;
    const OsaLock guard(lock_);
    records_.take(camera);
  }

 private:
  Record *add(int32_t camera) {
    Block<Record> record = memory_->adopt(memory_->alloc<Record>(1).release());
    return record ? records_.tryInsert(camera, std::move(record)) : nullptr;
  }

  const Memory *memory_ = nullptr;
  pipeline::Map<int32_t, Record> records_;
  NamedMutex lock_;
};

}  // namespace yra::opu
