// What it costs to hand a value from one thread to another through a data queue, beside the least that a mutex, two
// condition variables and a ring cost. Each figure is the best of several rounds, taken in turns.
#include <pthread.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <thread>

#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/osa/osa_que.h"

namespace {

constexpr uint32_t kMaxLen = 64;

class BareRing {
 public:
  void put(uint64_t value) {
    pthread_mutex_lock(&mutex_);
    while (count_ == kMaxLen) pthread_cond_wait(&notFull_, &mutex_);
    slots_[tail_] = value;
    tail_ = (tail_ + 1) % kMaxLen;
    ++count_;
    pthread_cond_signal(&notEmpty_);
    pthread_mutex_unlock(&mutex_);
  }
  uint64_t get() {
    pthread_mutex_lock(&mutex_);
    while (count_ == 0) pthread_cond_wait(&notEmpty_, &mutex_);
    const uint64_t value = slots_[head_];
    head_ = (head_ + 1) % kMaxLen;
    --count_;
    pthread_cond_signal(&notFull_);
    pthread_mutex_unlock(&mutex_);
    return value;
  }

 private:
  pthread_mutex_t mutex_ = PTHREAD_MUTEX_INITIALIZER;
  pthread_cond_t notEmpty_ = PTHREAD_COND_INITIALIZER;
  pthread_cond_t notFull_ = PTHREAD_COND_INITIALIZER;
  uint64_t slots_[kMaxLen] = {};
  uint32_t head_ = 0, tail_ = 0, count_ = 0;
};

class DataQueue {
 public:
  DataQueue() {
    const zqyra_osa_que_prm_s prm{kMaxLen, "bench", 1};
    ZQYRA_SDK_Osa_QueCreate(&que_, &prm);
  }
  ~DataQueue() { ZQYRA_SDK_Osa_QueDelete(que_); }
  void put(uint64_t value) { ZQYRA_SDK_Osa_QuePut(que_, value, 0xFFFFFFFF); }
  uint64_t get() {
    uint64_t value = 0;
    ZQYRA_SDK_Osa_QueGet(que_, &value, 0xFFFFFFFF);
    return value;
  }

 private:
  zqyra_osa_que_obj_s *que_ = nullptr;
};

using Clock = std::chrono::steady_clock;

double nanosecondsEach(Clock::time_point start, uint32_t values) {
  return std::chrono::duration<double, std::nano>(Clock::now() - start).count() / values;
}

// One thread puts as fast as it can, the other gets.
template <class Queue>
double stream() {
  constexpr uint32_t kValues = 2000000;
  Queue queue;
  const auto start = Clock::now();
  std::thread putter([&] {
    for (uint32_t i = 0; i < kValues; ++i) queue.put(i);
  });
  for (uint32_t i = 0; i < kValues; ++i) queue.get();
  putter.join();
  return nanosecondsEach(start, kValues);
}

// Each value is answered before the next one is put, so that both threads sleep and wake for every one.
template <class Queue>
double pingPong() {
  constexpr uint32_t kValues = 40000;
  Queue there, back;
  std::thread echo([&] {
    for (uint32_t i = 0; i < kValues; ++i) back.put(there.get());
  });
  const auto start = Clock::now();
  for (uint32_t i = 0; i < kValues; ++i) {
    there.put(i);
    back.get();
  }
  const double cost = nanosecondsEach(start, 2 * kValues);
  echo.join();
  return cost;
}

void compare(const char *what, double (*bare)(), double (*queue)()) {
  double bareBest = 1e9, queueBest = 1e9;
  for (int round = 0; round < 15; ++round) {
    bareBest = std::min(bareBest, bare());
    queueBest = std::min(queueBest, queue());
  }
  printf("%-10s bare %7.0f ns, data queue %7.0f ns: %.2f\n", what, bareBest, queueBest, queueBest / bareBest);
}

}  // namespace

int main() {
  if (ZQYRA_SDK_Osa_MutexInit() != 0 || ZQYRA_SDK_Osa_QueInit() != 0) return 1;
  compare("stream", stream<BareRing>, stream<DataQueue>);
  compare("ping-pong", pingPong<BareRing>, pingPong<DataQueue>);
  return 0;
}
