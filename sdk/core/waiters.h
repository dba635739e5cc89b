// The wait that semaphores and all kinds of queues share.
#pragma once

#include "sdk/core/sync.h"
#include "sdk/core/utils_log.h"

namespace yra {

// The threads that wait at one object for one thing. All calls are made under the object's lock.
class Waiters {
 public:
  using Sleep = int (Condition::*)(Mutex &, const Deadline &);

  // Waits until ready() holds, at most the milliseconds; kNoWait and kForever mean what they say. 0 when it holds;
  // EAGAIN when it does not and no wait was asked for; else as Condition::sleep. missed() is called each time that it
  // does not hold, before the thread sleeps, and may let go of the lock in between. Waits on which another thread
  // relies use &Condition::sleepThroughStop.
  template <class Ready, class Missed>
  int await(Mutex &mutex, uint32_t timeout, Ready ready, Missed missed, Sleep sleep = &Condition::sleep) {
    if (ready()) return 0;
    if (timeout == kNoWait) {
      missed();
      return EAGAIN;
    }
    const Deadline deadline = Deadline::after(timeout);
    int status = 0;
    ++waiting_;
    do {
      missed();
      if (!ready()) status = (condition_.*sleep)(mutex, deadline);
    } while (status == 0 && !ready());
    --waiting_;
    // A time-out or a stop request may come together with a wake-up, which must not be lost.
    return ready() ? 0 : status;
  }

  bool none() const { return waiting_ == 0; }
  void wakeOne() {
    if (!none()) condition_.notifyOne();
  }
  void wakeAll() {
    if (!none()) condition_.notifyAll();
  }

 private:
  Condition condition_;
  uint32_t waiting_ = 0;
};

// The calling thread has been asked to end.
inline bool shallEnd() {
  const StopRequest *const stop = StopRequest::ofThisThread();
  return stop && stop->requested();
}

// What a plain function answers after await(): 0, -1, or -2 when the time was up. Logs a failure of the system in the
// name of the function, so call it without the lock.
int waitResult(int status, uint32_t timeout, Where where);

}  // namespace yra
