// What it costs to have a job run by a thread pool, beside the least that a mutex, two condition variables and a ring
// of functions cost. Each figure is the best of several rounds, taken in turns.
#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <thread>
#include <vector>

#include "sdk/core/core.h"
#include "sdk/core/utils/utils_thrpool.h"
#include "sdk/core/utils_log.h"

namespace {

constexpr uint32_t kJobs = 64;

// The release pairs with the acquire loads in run(), which learns from this counter alone that
// jobs have ended.
void count(void *arg, zqyra_utils_thrpool_job_s *) {
  static_cast<std::atomic<uint32_t> *>(arg)->fetch_add(1, std::memory_order_release);
}

class BareRing {
 public:
  explicit BareRing(uint32_t workers) {
    for (uint32_t i = 0; i < workers; ++i) threads_.emplace_back([this] { work(); });
  }
  ~BareRing() {
    // One empty job per worker. A worker leaves at the first one it takes, so each takes exactly
    // one, and since the ring is first in, first out, jobs queued earlier still run.
    for (size_t i = 0; i < threads_.size(); ++i) add(nullptr, nullptr);
    for (std::thread &thread : threads_) thread.join();
  }

  void add(zqyra_utils_thrpool_fn function, void *arg) {
    pthread_mutex_lock(&mutex_);
    while (count_ == kJobs) pthread_cond_wait(&notFull_, &mutex_);
    slots_[tail_] = {function, arg};
    tail_ = (tail_ + 1) % kJobs;
    ++count_;
    // A single signal is enough: one new slot can occupy only one worker.
    pthread_cond_signal(&notEmpty_);
    pthread_mutex_unlock(&mutex_);
  }

 private:
  struct Slot {
    zqyra_utils_thrpool_fn function;
    void *arg;
  };

  void work() {
    for (;;) {
      pthread_mutex_lock(&mutex_);
      while (count_ == 0) pthread_cond_wait(&notEmpty_, &mutex_);
      // Copied out under the lock, because the slot may be overwritten as soon as count_ has
      // dropped and the mutex is free.
      const Slot slot = slots_[head_];
      head_ = (head_ + 1) % kJobs;
      --count_;
      pthread_cond_signal(&notFull_);
      pthread_mutex_unlock(&mutex_);
      if (!slot.function) return;
      // Runs outside the lock, so that other workers can take jobs and the feeder can add them
      // meanwhile.
      slot.function(slot.arg, nullptr);
    }
  }

  pthread_mutex_t mutex_ = PTHREAD_MUTEX_INITIALIZER;
  pthread_cond_t notEmpty_ = PTHREAD_COND_INITIALIZER;
  pthread_cond_t notFull_ = PTHREAD_COND_INITIALIZER;
  Slot slots_[kJobs] = {};
  // Guarded by mutex_, like the slots. The count tells a full ring from an empty one, as head_
  // equals tail_ in both cases.
  uint32_t head_ = 0, tail_ = 0, count_ = 0;
  std::vector<std::thread> threads_;
};

class Pool {
 public:
  explicit Pool(uint32_t workers) {
    zqyra_utils_thrpool_prm_s prm{};
    prm.workers = workers;
    // The same capacity as the ring's, so that both hold equally many waiting jobs.
    prm.jobs = kJobs;
    prm.policy = 1;
    snprintf(prm.name, sizeof prm.name, "bench");
    ZQYRA_SDK_Utils_ThrPool_Create(&pool_, &prm);
  }
  ~Pool() { ZQYRA_SDK_Utils_ThrPool_Delete(pool_); }

  void add(zqyra_utils_thrpool_fn function, void *arg) {
    const zqyra_utils_thrpool_jobinfo_s info{4, "object-detection", 1};
    ZQYRA_SDK_Utils_ThrPool_AddWorkWithOneJob(pool_, function, arg, nullptr, -1, &info);
  }

 private:
  zqyra_utils_thrpool_s *pool_ = nullptr;
};

// Nanoseconds per job. One at a time: each job has ended before the next one is queued, so that a worker sleeps and
// wakes for every one.
template <class Workers>
double run(uint32_t workers, uint32_t jobs, bool oneAtATime) {
  // Threads are started before the clock and joined after the result is computed, so neither is in
  // the figure.
  Workers pool(workers);
  std::atomic<uint32_t> done{0};
  const auto start = std::chrono::steady_clock::now();
  // Counting from 1 makes i the number of jobs added so far, so done < i means that the latest has
  // not ended.
  for (uint32_t i = 1; i <= jobs; ++i) {
    pool.add(count, &done);
    while (oneAtATime && done.load(std::memory_order_acquire) < i) {
    }
  }
  // Besides completing the measurement, this wait keeps the jobs' pointer valid: done is destroyed
  // before the pool is.
  while (done.load(std::memory_order_acquire) < jobs) {
  }
  return std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count() / jobs;
}

// The last figure is the pool's cost over the ring's, so 1 would mean that the pool adds nothing.
void compare(const char *what, uint32_t workers, uint32_t jobs, bool oneAtATime) {
  double bare = 1e9, pool = 1e9;
  for (int round = 0; round < 15; ++round) {
    bare = std::min(bare, run<BareRing>(workers, jobs, oneAtATime));
    pool = std::min(pool, run<Pool>(workers, jobs, oneAtATime));
  }
  printf("%-24s bare %7.0f ns, thread pool %7.0f ns: %.2f\n", what, bare, pool, pool / bare);
}

}  // namespace

int main() {
  uint32_t errorsOnly = 1;
  const zqyra_utils_log_ctrl_s mask{ZQYRA_LOG_CTRL_MASK, &errorsOnly};
  ZQYRA_SDK_Utils_Log2File_init(&mask);
  if (ZQYRA_SDK_Init() != 0) return 1;
  compare("a stream, 1 worker", 1, 500000, false);
  compare("a stream, 4 workers", 4, 500000, false);
  // Far fewer jobs than in the streams, since each costs a full round of waking a worker.
  compare("one at a time", 1, 20000, true);
  return ZQYRA_SDK_DeInit();
}
