// The handle's locks that several threads of an application want again and again.
#pragma once

#include <mutex>

#include "sdk/core/sync.h"
#include "sdk/handle/storage.h"

namespace yra::opu {

// First come, first served. Who waits sleeps.
class QueueLock {
 public:
  int create(const char *name) { return lock_.create(name); }
  void lock();
  void unlock();

 private:
  static constexpr uint32_t kConditions = 16;

  Mutex queueLock_;                // guards the two numbers
  uint32_t next_ = 0;              // for who comes next
  uint32_t served_ = 0;            // of whose turn it is
  Condition called_[kConditions];  // by number, so that a turn hardly wakes anyone else
  NamedMutex lock_;                // never waited for; its uses are counted in the table of mutexes
};

using HandleLock = std::lock_guard<QueueLock>;

// A mutex with a place for one who waits: a thread that takes it again and again lets that one go first.
class TurnLock {
 public:
  void lock() {
    const std::lock_guard<Mutex> place(place_);
    lock_.lock();
  }
  void unlock() { lock_.unlock(); }

 private:
  Mutex place_;
  Mutex lock_;
};

}  // namespace yra::opu
