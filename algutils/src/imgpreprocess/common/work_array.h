// Work memory that stays from call to call, so that a frame allocates nothing once the thread is warm:
//
//   thread_local yra::WorkArray<uint32_t> sums;
//   uint32_t *const row = sums.get(width);
//   if (!row) return -1;
//
// Only for thread_local objects: the memory goes back when the thread ends. The application's threads outlive the core,
// so it is not taken from the accounted heap, which would report it as a leak.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "sdk/core/thread_end.h"

namespace yra {

// It has no destructor, so that it still works for calls from the destructors of a thread's or the program's last
// objects.
class WorkMemory {
 public:
  // Begins on a line of the cache. Null when the heap is exhausted. What it held is lost when it grows.
  void *get(size_t bytes) {
    if (bytes > size_) grow(bytes);
    return data_;
  }

  // What get has answered last.
  void *data() const { return data_; }

 private:
  void grow(size_t bytes);
  void release();

  void *block_ = nullptr;
  void *data_ = nullptr;
  size_t size_ = 0;
  ThreadEnd threadEnd_;
};

template <class T>
class WorkArray {
  static_assert(std::is_trivial_v<T>);

 public:
  T *get(size_t count) {
    return count <= SIZE_MAX / sizeof(T) ? static_cast<T *>(memory_.get(count * sizeof(T))) : nullptr;
  }
  T *data() const { return static_cast<T *>(memory_.data()); }

 private:
  WorkMemory memory_;
};

}  // namespace yra
