// The accounted heap beside the system's, with eight threads at work. The limit is 1.5 times the system's cost.
#include "sdk/core/heap.h"

#include <time.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <numeric>
#include <thread>
#include <vector>

namespace {

constexpr int kThreads = 8;
constexpr int kRounds = 100;
constexpr int kPairs = 400'000;

double processorTime() {
  timespec now{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
  return now.tv_sec + now.tv_nsec * 1e-9;
}

// Keeps a few dozen blocks of the sizes that core objects have, and replaces them in turn. Returns the seconds of
// processor time that it took.
template <void *(*take)(uint64_t), void (*give)(void *)>
double work() {
  void *blocks[64];
  for (void *&block : blocks) block = take(64);
  const double start = processorTime();
  for (uint32_t i = 0; i < kPairs; ++i) {
    void *&block = blocks[i % 64];
    give(block);
    block = take(32 + i * 40503u % 320);
    *static_cast<volatile char *>(block) = 1;
  }
  const double seconds = processorTime() - start;
  for (void *block : blocks) give(block);
  return seconds;
}

// Nanoseconds for one block given back and taken.
double measure(double (*run)()) {
  double seconds[kThreads];
  std::vector<std::thread> threads;
  for (double &s : seconds) threads.emplace_back([&s, run] { s = run(); });
  for (std::thread &thread : threads) thread.join();
  return std::accumulate(seconds, seconds + kThreads, 0.0) * 1e9 / kThreads / kPairs;
}

void *systemTake(uint64_t size) {
  return malloc(size);
}
void systemGive(void *block) {
  free(block);
}
void heapGive(void *block) {
  ZQYRA_SDK_MemFree(block);
}

}  // namespace

int main() {
  double system = 1e9, accounted = 1e9;
  for (int i = 0; i < kRounds; ++i) {
    system = std::min(system, measure(work<systemTake, systemGive>));
    accounted = std::min(accounted, measure(work<ZQYRA_SDK_MemAlloc, heapGive>));
  }
  printf("%d threads, best of %d rounds, one block taken and given back\n", kThreads, kRounds);
  printf("malloc     %6.1f ns\n", system);
  printf("accounted  %6.1f ns  %.2f times\n", accounted, accounted / system);
}
