#include "sdk/core/heap.h"

#include <malloc.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <mutex>

#include "sdk/core/memory/utils_mem_inner.h"
#include "sdk/core/sync.h"
#include "sdk/core/thread_end.h"
#include "sdk/core/utils_log.h"

namespace {

// Counts one side of the books. Only one thread at a time adds, so that plain loads and stores do.
struct Tally {
  std::atomic<uint64_t> bytes{0};
  std::atomic<uint32_t> blocks{0};

  void add(uint64_t more) {
    blocks.store(blocks.load(std::memory_order_relaxed) + 1, std::memory_order_relaxed);
    bytes.store(bytes.load(std::memory_order_relaxed) + more, std::memory_order_release);
  }
};

// Every thread counts in a cache line of its own. The line of a thread that has ended goes, with what it holds, to the
// next thread that needs one.
struct alignas(64) Stripe {
  Tally allocated;
  Tally freed;
  std::atomic<bool> owned{true};
  Stripe *next = nullptr;
};

std::atomic<Stripe *> stripes{nullptr};

// For threads without a stripe: there was no memory for one, or the thread is ending and has given its own back.
Stripe common;
yra::Mutex commonLock;

thread_local Stripe *ofThisThread = nullptr;
thread_local bool ending = false;
thread_local yra::ThreadEnd stripeReturn;

Stripe *takeStripe() {
  for (Stripe *stripe = stripes.load(std::memory_order_acquire); stripe; stripe = stripe->next) {
    if (!stripe->owned.exchange(true, std::memory_order_acquire)) return stripe;
  }
  auto *const stripe = new (std::nothrow) Stripe;
  if (!stripe) return nullptr;
  stripe->next = stripes.load(std::memory_order_relaxed);
  while (!stripes.compare_exchange_weak(stripe->next, stripe, std::memory_order_release)) {
  }
  return stripe;
}

void giveBackStripe(void *) {
  ending = true;
  if (ofThisThread) ofThisThread->owned.store(false, std::memory_order_release);
  ofThisThread = nullptr;
}

// The first call of a thread takes its stripe.
__attribute__((noinline)) void countWithoutStripe(Tally Stripe::*side, uint64_t bytes) {
  if (!ending && stripeReturn.call(giveBackStripe)) {
    ofThisThread = takeStripe();
    if (ofThisThread) return (ofThisThread->*side).add(bytes);
  }
  std::lock_guard<yra::Mutex> guard(commonLock);
  (common.*side).add(bytes);
}

inline void count(Tally Stripe::*side, uint64_t bytes) {
  Stripe *const stripe = ofThisThread;
  if (!stripe) return countWithoutStripe(side, bytes);
  (stripe->*side).add(bytes);
}

void sum(Tally Stripe::*side, uint64_t &bytes, uint32_t &blocks) {
  const auto add = [&](const Stripe &stripe) {
    bytes += (stripe.*side).bytes.load(std::memory_order_acquire);
    blocks += (stripe.*side).blocks.load(std::memory_order_relaxed);
  };
  add(common);
  for (const Stripe *stripe = stripes.load(std::memory_order_acquire); stripe; stripe = stripe->next) add(*stripe);
}

// Of the whole life of the process. The freed side is read first: whoever sees a block freed sees it allocated.
yra::MemUsage usageSinceProcessStart() {
  yra::MemUsage usage;
  sum(&Stripe::freed, usage.freed, usage.freeCount);
  sum(&Stripe::allocated, usage.allocated, usage.allocCount);
  return usage;
}

// What had been freed when the books were opened.
std::atomic<uint64_t> freedBefore{0};
std::atomic<uint32_t> freeCountBefore{0};

// Stands before every block. To ask the system heap for the size once more, when a block goes back, would cost more
// than all the rest of the books.
struct alignas(std::max_align_t) Header {
  uint64_t usableSize;
};

}  // namespace

void yra::openHeapBooks() {
  const MemUsage usage = usageSinceProcessStart();
  freedBefore = usage.freed;
  freeCountBefore = usage.freeCount;
}

yra::MemUsage yra::heapUsage() {
  MemUsage usage = usageSinceProcessStart();
  const uint64_t bytes = freedBefore;
  const uint32_t blocks = freeCountBefore;
  usage.allocated -= bytes;
  usage.freed -= bytes;
  usage.allocCount -= blocks;
  usage.freeCount -= blocks;
  return usage;
}

void *ZQYRA_SDK_MemAlloc(uint64_t size) {
  if (size == 0) {
    LOG_ERR("Invalid Size:0\n");
    return nullptr;
  }
  void *const memory = size <= PTRDIFF_MAX - sizeof(Header) ? malloc(sizeof(Header) + size) : nullptr;
  if (!memory) {
    LOG_ERR("malloc failed!\n");
    return nullptr;
  }
  auto *const header = new (memory) Header{malloc_usable_size(memory) - sizeof(Header)};
  count(&Stripe::allocated, header->usableSize);
  if (yra::heapBacktrace.on()) yra::heapBacktrace.printAlloc(size, header + 1, 0);
  return header + 1;
}

void *ZQYRA_SDK_MemCalloc(uint64_t size) {
  if (size == 0) {
    LOG_ERR("unsupported size :%zu\n", static_cast<size_t>(size));
    return nullptr;
  }
  void *const memory = ZQYRA_SDK_MemAlloc(size);
  if (memory) memset(memory, 0, size);
  return memory;
}

int ZQYRA_SDK_MemFree(void *ptr) {
  if (!ptr) return FATAL_REPORT(-1);
  Header *const header = static_cast<Header *>(ptr) - 1;
  count(&Stripe::freed, header->usableSize);
  if (yra::heapBacktrace.on()) yra::heapBacktrace.printFree(ptr, 0);
  free(header);
  return 0;
}
