// Work memory that stays from call to call, so that a frame allocates nothing once the thread is warm:
//
//   thread_local yra::WorkArray<uint32_t> sums;
//   uint32_t *const row = sums.get(width);
//   if (!row) return -1;
#pragma once

#include "sdk/core/heap.h"

namespace yra {

template <class T>
class WorkArray {
 public:
  // Null when the heap is exhausted. What the array held is lost when it grows.
  T *get(size_t count) {
    if (count > size_) {
      size_ = 0;
      memory_.reset();
      memory_ = heapArray<T>(count);
      if (memory_) size_ = count;
    }
    return memory_.get();
  }

 private:
  HeapArray<T> memory_;
  size_t size_ = 0;
};

}  // namespace yra
