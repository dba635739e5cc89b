#include "algutils/src/imgpreprocess/common/work_array.h"

#include <cxxabi.h>

#include <cstring>
#include <memory>
#include <new>

extern "C" void *__dso_handle;  // of this library, from the linker

namespace yra {

void WorkMemory::grow(size_t bytes) {
  constexpr size_t kCacheLine = 64;
  release();
  if (bytes > PTRDIFF_MAX - kCacheLine) return;
  if (!releasedAtThreadEnd_) {
    // As the compiler registers a destructor, but once more when a late call takes memory again.
    const auto atThreadEnd = [](void *self) {
      static_cast<WorkMemory *>(self)->release();
      static_cast<WorkMemory *>(self)->releasedAtThreadEnd_ = false;
    };
    if (abi::__cxa_thread_atexit(atThreadEnd, this, &__dso_handle) != 0) return;
    releasedAtThreadEnd_ = true;
  }
  size_t space = bytes + kCacheLine;
  block_ = ::operator new(space, std::nothrow);
  if (!block_) return;
  void *begin = memset(block_, 0, space);
  data_ = std::align(kCacheLine, bytes, begin, space);
  size_ = bytes;
}

void WorkMemory::release() {
  ::operator delete(block_);
  block_ = data_ = nullptr;
  size_ = 0;
}

}  // namespace yra
