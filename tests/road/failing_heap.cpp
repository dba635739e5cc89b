#include "tests/road/failing_heap.h"

#include <dlfcn.h>

#include <atomic>
#include <cerrno>
#include <cstdint>
#include <cstdlib>
#include <cstring>

#include "platform/host/nvt_host.h"

// The heap beneath.
#ifdef __SANITIZE_ADDRESS__
#define REAL(name) __interceptor_##name
#else
#define REAL(name) __libc_##name
#endif
extern "C" {
void *REAL(malloc)(size_t);
void *REAL(calloc)(size_t, size_t);
void *REAL(realloc)(void *, size_t);
void *REAL(memalign)(size_t, size_t);
void REAL(free)(void *);
}

// The sanitiser's own start-up comes through these functions.
#define UNCHECKED __attribute__((no_sanitize("address", "undefined")))
#define REPLACES extern "C" __attribute__((visibility("default"))) UNCHECKED

namespace {

bool started = false;  // Before that, not even the stand-in can be asked.
__attribute__((constructor)) void start() {
  started = true;
}

std::atomic<bool> armed{false}, lasting{false}, failed{false};
std::atomic<int> untilFailure{0}, live{0};

bool mustFail() {
  if (!armed || nvt_host::insideCall()) return false;
  const int left = untilFailure--;
  if (left > 0 || (left < 0 && !lasting)) return false;
  failed = true;
  errno = ENOMEM;
  return true;
}

template <class Allocate>
UNCHECKED void *take(Allocate allocate) {
  if (!started) return allocate();
  if (mustFail()) return nullptr;
  void *const block = allocate();
  if (block && !nvt_host::insideCall()) ++live;
  return block;
}

}  // namespace

void failing_heap::fail(int after, bool fromThereOn) {
  untilFailure = after;
  lasting = fromThereOn;
  failed = false;
  armed = true;
}

bool failing_heap::heal() {
  armed = false;
  return failed;
}

int failing_heap::liveBlocks() {
#ifdef __SANITIZE_ADDRESS__
  return 0;  // Some of its functions allocate past this file, and their blocks are freed here.
#else
  return live;
#endif
}

#ifdef __SANITIZE_ADDRESS__
// The loader keeps some blocks to the end. The sanitiser knows its calls, but not through this file.
REPLACES const char *__lsan_default_suppressions() {
  return "leak:ld-linux";
}
#endif

REPLACES void *malloc(size_t size) noexcept {
  return take([=]() UNCHECKED { return REAL(malloc)(size); });
}

// The ini parser does not look at what it gets for the three arrays of a new dictionary, so those are spared.
REPLACES void *calloc(size_t count, size_t size) noexcept {
  Dl_info caller{};
  if (started && armed && dladdr(__builtin_return_address(0), &caller) && strstr(caller.dli_fname, "iniparser")) {
    return ++live, REAL(calloc)(count, size);
  }
  return take([=]() UNCHECKED { return REAL(calloc)(count, size); });
}

REPLACES void *realloc(void *block, size_t size) noexcept {
  if (!block) return malloc(size);
  return started && mustFail() ? nullptr : REAL(realloc)(block, size);
}

REPLACES void *aligned_alloc(size_t alignment, size_t size) noexcept {
  return take([=]() UNCHECKED { return REAL(memalign)(alignment, size); });
}

REPLACES int posix_memalign(void **block, size_t alignment, size_t size) noexcept {
  *block = aligned_alloc(alignment, size);
  return *block ? 0 : ENOMEM;
}

REPLACES void free(void *block) noexcept {
  if (block && started && !nvt_host::insideCall()) --live;
  REAL(free)(block);
}
