// The wait that semaphores and all kinds of queues share.
#pragma once

#include "sdk/core/sync.h"
#include "sdk/core/utils_log.h"

namespace yra {

// A condition that a LateWake can signal. Whoever gets what was put may delete it at once, so its end waits for the
// signals that are under way.
class LateCondition : public Condition {
 public:
  ~LateCondition();

 private:
  friend class LateWake;
  std::atomic<uint32_t> signalsDue_{0};
};

// Wakes a thread when it goes out of scope; declare it before the lock's guard. A thread that is woken under the lock,
// and gets the waker's core, finds the lock taken and must sleep a second time.
class LateWake {
 public:
  LateWake() = default;
  LateWake(const LateWake &) = delete;
  LateWake &operator=(const LateWake &) = delete;
  ~LateWake() {
    if (!condition_) return;
    condition_->notifyOne();
    --condition_->signalsDue_;
  }

  // Under the lock, once at most.
  void arm(LateCondition &condition) {
    condition_ = &condition;
    ++condition.signalsDue_;
  }

 private:
  LateCondition *condition_ = nullptr;
};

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
  void wakeOne(LateWake &wake) {
    if (!none()) wake.arm(condition_);
  }
  void wakeAll() {
    if (!none()) condition_.notifyAll();
  }

 private:
  LateCondition condition_;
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
