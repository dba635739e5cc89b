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
  std::lock_guard<Mutex> guard(lock_);
  requested_.store(true, std::memory_order_release);
  if (sleepingOn_) pthread_cond_broadcast(sleepingOn_);
}

bool StopRequest::enter(pthread_cond_t *condition) {
  std::lock_guard<Mutex> guard(lock_);
  if (requested()) return false;
  sleepingOn_ = condition;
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
  if (!stop->enter(&c_)) return ECANCELED;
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
