#include "sdk/handle/locks.h"

namespace yra::opu {

void QueueLock::lock() {
  {
    const std::lock_guard<Mutex> guard(queueLock_);
    if (taken_) {
      Waiter self;
      *end_ = &self;
      end_ = &self.next;
      while (!self.isCalled) self.called.sleepThroughStop(queueLock_, Deadline::after(kForever));
    }
    taken_ = true;
  }
  lock_.lock();
}

// The lock stays taken while it goes from one thread to the next, so that none comes between.
void QueueLock::unlock() {
  lock_.unlock();
  const std::lock_guard<Mutex> guard(queueLock_);
  Waiter *const next = first_;
  taken_ = next != nullptr;
  if (!next) return;
  first_ = next->next;
  if (!first_) end_ = &first_;
  next->isCalled = true;
  next->called.notifyOne();
}

}  // namespace yra::opu
