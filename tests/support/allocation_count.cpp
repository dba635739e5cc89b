#include "tests/support/allocation_count.h"

#include <atomic>
#include <cstdlib>
#include <new>

// Missing in programs without the stand-in.
namespace nvt_host {
[[gnu::weak]] bool insideCall();
}

namespace {
std::atomic<int> count{0};
thread_local int spared = 0, failing = 0;  // the next allocations: those that work, then those that fail

// What the stand-in allocates, the chip would not.
bool isExhausted() {
  if (failing == 0 || (nvt_host::insideCall && nvt_host::insideCall())) return false;
  const bool fails = spared == 0;
  --(fails ? failing : spared);
  return fails;
}
}  // namespace

int allocationCount() {
  return count;
}

NoMemory::NoMemory(int after, int times) {
  spared = after;
  failing = times;
}

NoMemory::~NoMemory() {
  failing = 0;
}

void *operator new(size_t size, const std::nothrow_t &) noexcept {
  count.fetch_add(1, std::memory_order_relaxed);  // an ordering here would hide races from the thread sanitiser
  return isExhausted() ? nullptr : malloc(size);
}

void *operator new(size_t size) {
  void *const memory = operator new(size, std::nothrow);
  if (!memory) throw std::bad_alloc();
  return memory;
}

void operator delete(void *memory) noexcept {
  free(memory);
}

void operator delete(void *memory, size_t) noexcept {
  free(memory);
}
