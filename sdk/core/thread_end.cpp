#include "sdk/core/thread_end.h"

#include <pthread.h>

#include <optional>
#include <utility>

namespace yra {

// One key serves all: its value is the first of the thread's pending calls.
bool ThreadEnd::call(void (*function)(void *), void *argument) {
  static const std::optional<pthread_key_t> key = [] {
    pthread_key_t made;
    return pthread_key_create(&made, runAll) == 0 ? std::optional(made) : std::nullopt;
  }();
  if (function_) return true;
  if (!key) return false;
  next_ = static_cast<ThreadEnd *>(pthread_getspecific(*key));
  if (pthread_setspecific(*key, this) != 0) return false;
  function_ = function;
  argument_ = argument;
  return true;
}

// What registers anew meanwhile begins a new list, for which the system calls again.
void ThreadEnd::runAll(void *first) {
  for (auto *next = static_cast<ThreadEnd *>(first); next;) {
    ThreadEnd &each = *std::exchange(next, next->next_);
    std::exchange(each.function_, nullptr)(each.argument_);
  }
}

}  // namespace yra
