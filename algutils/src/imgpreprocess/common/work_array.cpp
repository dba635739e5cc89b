/*
 * Replaces a thread's work memory with a larger zeroed block, and frees it when the thread ends.
 */
#include "algutils/src/imgpreprocess/common/work_array.h"

#include <cstring>
#include <memory>
#include <new>

namespace yra {

void WorkMemory::grow(size_t bytes) {
  constexpr size_t kCacheLine = 64;
  // Released first, so that each early return below leaves a null pointer and size 0, and the next
  // get tries again.
  release();
  if (bytes > PTRDIFF_MAX - kCacheLine) return;
  if (!threadEnd_.call([](void *self) { static_cast<WorkMemory *>(self)->release(); }, this)) return;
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
