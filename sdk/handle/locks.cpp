#include "sdk/handle/locks.h"

namespace yra::opu {

// As with a mutex, a thread can't be cancelled while it waits: nobody would pass its turn on.
void QueueLock::lock() {
  int cancelling;
  pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &cancelling);
  {
    const std::lock_guard<Mutex> guard(queueLock_);
    const uint32_t number = next_++;
    while (served_ != number) called_[number % kConditions].sleepThroughStop(queueLock_, Deadline::after(kForever));
  }
  pthread_setcancelstate(cancelling, nullptr);
  lock_.lock();
}

void QueueLock::unlock() {
  lock_.unlock();
  const std::lock_guard<Mutex> guard(queueLock_);
  ++served_;
  called_[served_ % kConditions].notifyAll();
}

}  // namespace yra::opu
