// The wait that semaphores and all kinds of queues share.
#pragma once

#include "sdk/core/sync.h"
#include "sdk/core/utils_log.h"

namespace yra {

// The threads that wait at one object for one thing. All calls are made under the object's lock.
class Waiters {
 public:
  // Waits until ready() holds, at most the milliseconds; kNoWait and kForever mean what they say. 0 when it holds;
  // EAGAIN when it does not and no wait was asked for; else as Condition::sleep. missed() is called each time that it
  // does not hold, before the thread sleeps, and may let go of the lock in between.
  template <class Ready, class Missed>
  int await(Mutex &mutex, uint32_t timeout, Ready ready, Missed missed) {
    if (ready()) return 0;
    if (timeout == kNoWait) {
      missed();
      return EAGAIN;
    }
    const Deadline deadline = Deadline::after(timeout);
    int status = 0;
    while (status == 0) {
      missed();
      if (ready()) return 0;
      ++sleeping_;
      status = condition_.sleep(mutex, deadline);
      --sleeping_;
      // Whatever ended the sleep, a wake-up that came with it is not lost: the thread takes what is there.
      if (ready()) return 0;
    }
    return status;
  }

  bool none() const { return sleeping_ == 0; }
  void wakeOne() {
    if (!none()) condition_.notifyOne();
  }
  void wakeAll() {
    if (!none()) condition_.notifyAll();
  }

 private:
  Condition condition_;
  uint32_t sleeping_ = 0;
};

// What a plain function answers after await(): 0, -1, or -2 when the time was up. Logs a failure of the system in the
// name of the function, so call it without the lock.
int waitResult(int status, uint32_t timeout, Where where);

}  // namespace yra
