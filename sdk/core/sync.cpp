#include "sdk/core/sync.h"

#include <mutex>

namespace yra {

namespace {
thread_local StopRequest *stopOfThisThread = nullptr;
}

Deadline Deadline::after(uint32_t milliseconds) {
  Deadline deadline;
  if (milliseconds == kForever) {
    deadline.never_ = true;
    return deadline;
  }
  clock_gettime(CLOCK_MONOTONIC, &deadline.time_);
  deadline.time_.tv_sec += milliseconds / 1000;
  deadline.time_.tv_nsec += static_cast<long>(milliseconds % 1000) * 1000000;
  if (deadline.time_.tv_nsec >= 1000000000) {
    deadline.time_.tv_nsec -= 1000000000;
    deadline.time_.tv_sec += 1;
  }
  return deadline;
}

void StopRequest::bind(StopRequest *request) {
  stopOfThisThread = request;
}

StopRequest *StopRequest::ofThisThread() {
  return stopOfThisThread;
}

void StopRequest::request() {
  requested_.store(true, std::memory_order_release);
  // A pause, not a yield: the thread that holds the lock may have a lower real-time priority.
  const timespec pause{0, 50000};
  while (!tryWake()) nanosleep(&pause, nullptr);
}

// A thread that has entered a wait is really asleep only when it has let go of the wait's lock; an earlier wake-up
// would be lost. It takes the two locks in the other order, so the second one is only tried.
bool StopRequest::tryWake() {
  std::lock_guard<Mutex> guard(lock_);
  if (!sleepingOn_) return true;
  const std::unique_lock<Mutex> asleep(*sleepingWith_, std::try_to_lock);
  if (asleep) pthread_cond_broadcast(sleepingOn_);
  return asleep.owns_lock();
}

bool StopRequest::enter(pthread_cond_t *condition, Mutex *mutex) {
  std::lock_guard<Mutex> guard(lock_);
  if (requested()) return false;
  sleepingOn_ = condition;
  sleepingWith_ = mutex;
  return true;
}

void StopRequest::leave() {
  std::lock_guard<Mutex> guard(lock_);
  sleepingOn_ = nullptr;
}

Condition::Condition() {
  pthread_condattr_t attributes;
  pthread_condattr_init(&attributes);
  pthread_condattr_setclock(&attributes, CLOCK_MONOTONIC);
  pthread_cond_init(&c_, &attributes);
  pthread_condattr_destroy(&attributes);
}

Condition::~Condition() {
  pthread_cond_destroy(&c_);
}

int Condition::sleepThroughStop(Mutex &mutex, const Deadline &deadline) {
  if (deadline.never()) return pthread_cond_wait(&c_, mutex.native());
  return pthread_cond_timedwait(&c_, mutex.native(), &deadline.time());
}

int Condition::sleep(Mutex &mutex, const Deadline &deadline) {
  StopRequest *const stop = StopRequest::ofThisThread();
  if (!stop) return sleepThroughStop(mutex, deadline);
  if (!stop->enter(&c_, &mutex)) return ECANCELED;
  const int status = sleepThroughStop(mutex, deadline);
  stop->leave();
  return status == 0 && stop->requested() ? ECANCELED : status;
}

int sleepUnlessStopped(uint32_t milliseconds) {
  Mutex mutex;
  Condition nobodyNotifies;
  std::lock_guard<Mutex> guard(mutex);
  const int status = nobodyNotifies.wait(mutex, Deadline::after(milliseconds), [] { return false; });
  return status == ETIMEDOUT ? 0 : status;
}

}  // namespace yra
