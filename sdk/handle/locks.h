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
  struct Waiter {
    Condition called;
    bool isCalled = false;
    Waiter *next = nullptr;
  };

  Mutex queueLock_;  // guards the three below
  Waiter *first_ = nullptr;
  Waiter **end_ = &first_;
  bool taken_ = false;
  NamedMutex lock_;  // never waited for; its uses are counted in the table of mutexes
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
