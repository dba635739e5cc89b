// Work memory that stays from call to call, so that a frame allocates nothing once the thread is warm:
//
//   thread_local yra::WorkArray<uint32_t> sums;
//   uint32_t *const row = sums.get(width);
//   if (!row) return -1;
//
// It lives as long as its thread, so it is not taken from the accounted heap, which would report it as a leak.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <new>
#include <type_traits>

namespace yra {

template <class T>
class WorkArray {
  static_assert(std::is_trivial_v<T>);

 public:
  // Null when the heap is exhausted. What the array held is lost when it grows.
  T *get(size_t count) {
    if (count > size_) grow(count);
    return data_;
  }

  // What get has answered last.
  T *data() const { return data_; }

 private:
  static constexpr size_t kCacheLine = 64;

  struct Free {
    void operator()(void *memory) const { ::operator delete(memory); }
  };

  void grow(size_t count) {
    *this = {};
    if (count > PTRDIFF_MAX / 2 / sizeof(T)) return;
    size_t space = count * sizeof(T) + kCacheLine;
    memory_.reset(::operator new(space, std::nothrow));
    if (!memory_) return;
    void *begin = memset(memory_.get(), 0, space);
    data_ = static_cast<T *>(std::align(kCacheLine, count * sizeof(T), begin, space));
    size_ = count;
  }

  std::unique_ptr<void, Free> memory_;
  T *data_ = nullptr;
  size_t size_ = 0;
};

}  // namespace yra
