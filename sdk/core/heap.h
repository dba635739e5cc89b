// The accounted heap and owners of what comes from it. It works from the first to the last moment of the process; the
// memory service shows its figures.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

extern "C" {

// Null for size 0 and for an exhausted heap.
void *ZQYRA_SDK_MemAlloc(uint64_t size);
// The same, zero-filled.
void *ZQYRA_SDK_MemCalloc(uint64_t size);
// Only for blocks of these two functions, and those go back in no other way.
int ZQYRA_SDK_MemFree(void *ptr);

}  // extern "C"

namespace yra {

// An object on the accounted heap; null when the heap is exhausted.
template <class T, class... Args>
T *heapNew(Args &&...args) {
  static_assert(alignof(T) <= alignof(std::max_align_t));
  void *const place = ZQYRA_SDK_MemCalloc(sizeof(T));
  return place ? new (place) T(std::forward<Args>(args)...) : nullptr;
}

template <class T>
void heapDelete(T *object) {
  if (!object) return;
  object->~T();
  ZQYRA_SDK_MemFree(object);
}

struct HeapDeleter {
  template <class T>
  void operator()(T *object) const {
    heapDelete(object);
  }
};

template <class T>
using HeapPtr = std::unique_ptr<T, HeapDeleter>;

struct HeapFree {
  template <class T>
  void operator()(T *memory) const {
    ZQYRA_SDK_MemFree(memory);
  }
};

// A zero-filled array of plain values.
template <class T>
using HeapArray = std::unique_ptr<T[], HeapFree>;

template <class T>
HeapArray<T> heapArray(uint64_t count) {
  static_assert(std::is_trivially_copyable_v<T>);
  if (count > UINT64_MAX / sizeof(T)) return nullptr;
  return HeapArray<T>(static_cast<T *>(ZQYRA_SDK_MemCalloc(count * sizeof(T))));
}

}  // namespace yra
