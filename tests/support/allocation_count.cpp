#include "tests/support/allocation_count.h"

#include <atomic>
#include <cstdlib>
#include <new>

namespace {
std::atomic<int> count{0};
}

int allocationCount() {
  return count;
}

void *operator new(size_t size, const std::nothrow_t &) noexcept {
  ++count;
  return malloc(size);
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
