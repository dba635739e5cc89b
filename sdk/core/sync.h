// Locks and waits that everything in the core is built from.
//
// Every wait has one deadline on the monotonic clock. No thread is ever cancelled: a thread that shall end gets a
// stop request, and the wait in which it sits, or the next one that it would enter, answers ECANCELED.
#pragma once

#include <errno.h>
#include <pthread.h>
#include <time.h>

#include <atomic>
#include <cstdint>

namespace yra {

constexpr uint32_t kNoWait = 0;
constexpr uint32_t kForever = 0xFFFFFFFF;

class Mutex {
 public:
  constexpr Mutex() = default;
  ~Mutex() = default;  // a plain mutex holds nothing; static ones serve until the process has ended
  Mutex(const Mutex &) = delete;
  Mutex &operator=(const Mutex &) = delete;

  void lock() { pthread_mutex_lock(&m_); }
  void unlock() { pthread_mutex_unlock(&m_); }
  bool try_lock() { return pthread_mutex_trylock(&m_) == 0; }
  pthread_mutex_t *native() { return &m_; }

 private:
  // These locks are held for less time than a sleep takes, so a thread that finds one taken first tries a few times
  // more.
  pthread_mutex_t m_ = PTHREAD_ADAPTIVE_MUTEX_INITIALIZER_NP;
};

class Deadline {
 public:
  // After the milliseconds, counted from now; kForever: never.
  static Deadline after(uint32_t milliseconds);

  bool never() const { return never_; }
  const timespec &time() const { return time_; }

 private:
  timespec time_{};
  bool never_ = false;
};

// The stop request of one thread. The thread binds it when it starts; another thread requests the stop.
class StopRequest {
 public:
  // Waits of the calling thread end by this request from now on; null: by none.
  static void bind(StopRequest *request);
  static StopRequest *ofThisThread();

  // Sets the request and wakes the wait in which the thread sits. Call it without the lock of that wait.
  void request();
  bool requested() const { return requested_.load(std::memory_order_acquire); }

 private:
  friend class Condition;
  bool enter(pthread_cond_t *condition, Mutex *mutex);
  bool tryWake();
  void leave();

  std::atomic<bool> requested_{false};
  Mutex lock_;  // guards the two below
  pthread_cond_t *sleepingOn_ = nullptr;
  Mutex *sleepingWith_ = nullptr;
};

class Condition {
 public:
  Condition();
  ~Condition();
  Condition(const Condition &) = delete;
  Condition &operator=(const Condition &) = delete;

  void notifyOne() { pthread_cond_signal(&c_); }
  void notifyAll() { pthread_cond_broadcast(&c_); }

  // Sleeps once, with the mutex held by the caller. 0: woken (the caller tests its condition again); ETIMEDOUT;
  // ECANCELED: the thread shall end; else the system's error.
  int sleep(Mutex &mutex, const Deadline &deadline);
  // The same, but a stop request does not end it: for waits on which another thread relies.
  int sleepThroughStop(Mutex &mutex, const Deadline &deadline);

  // Sleeps until ready() is true. 0 when it is, whatever else has happened.
  template <class Ready>
  int wait(Mutex &mutex, const Deadline &deadline, Ready ready) {
    int status = 0;
    while (!ready()) {
      if (status != 0) return status;
      status = sleep(mutex, deadline);
    }
    return 0;
  }

 private:
  pthread_cond_t c_;
};

// Sleeps for the milliseconds: 0. When the calling thread shall end, the sleep ends too: ECANCELED.
int sleepUnlessStopped(uint32_t milliseconds);

}  // namespace yra
