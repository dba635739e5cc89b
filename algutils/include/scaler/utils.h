// The memory and the log of the scaler.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <memory>

enum : int32_t { SCALER_LOG_REFUSAL = 0, SCALER_LOG_INFO = 1, SCALER_LOG_DETAIL = 2 };

extern "C" {

// Blocks at multiples of 16, of less than 0x7fffffe0 bytes; null without memory. Only scaler_free takes them back.
void *scaler_malloc(uint32_t size);
void *scaler_malloc_zero(uint32_t size);
// Null also for a size of 0.
void *scaler_malloc_array(uint64_t count, uint64_t size);
void *scaler_alloc_array(uint64_t count, uint64_t size);
char *scaler_strdup(const char *text);
void scaler_free(void *block);
// Takes the address of a pointer variable.
void scaler_free_and_null(void *variable);

// The context may be null. The callback gets every line, whatever the level; the level is only kept for it.
typedef void (*scaler_log_fn)(void *context, int32_t level, const char *format, va_list args);

void scaler_log(void *context, int32_t level, const char *format, ...) __attribute__((format(printf, 3, 4)));
void scaler_vlog(void *context, int32_t level, const char *format, va_list args);
int32_t scaler_log_get_level(void);
void scaler_log_set_level(int32_t level);
// Null: scaler_log_discard, which is the callback at first.
void scaler_log_set_callback(scaler_log_fn callback);
void scaler_log_discard(void *context, int32_t level, const char *format, va_list args);

}  // extern "C"

namespace yra::scaler {

// A deleter of a function that frees.
template <auto kFree>
struct FreedBy {
  template <class T>
  void operator()(T *object) const {
    kFree(object);
  }
};

template <class T>
using Block = std::unique_ptr<T[], FreedBy<scaler_free>>;

// Of zeros; null without memory.
template <class T>
Block<T> makeBlock(uint64_t count) {
  static_assert(std::is_trivial_v<T>);
  return Block<T>(count <= UINT32_MAX / sizeof(T) ? static_cast<T *>(scaler_malloc_zero(count * sizeof(T))) : nullptr);
}

}  // namespace yra::scaler
