#include "tests/support/allocation_count.h"

#include <atomic>
#include <cstdlib>
#include <new>

namespace {
std::atomic<int> count{0};
thread_local bool exhausted = false;
}  // namespace

int allocationCount() {
  return count;
}

NoMemory::NoMemory() {
  exhausted = true;
}

NoMemory::~NoMemory() {
  exhausted = false;
}

void *operator new(size_t size, const std::nothrow_t &) noexcept {
  count.fetch_add(1, std::memory_order_relaxed);  // an ordering here would hide races from the thread sanitiser
  return exhausted ? nullptr : malloc(size);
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
