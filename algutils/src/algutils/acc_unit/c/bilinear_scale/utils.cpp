/*
 * Hands out memory aligned to 16 bytes and passes log messages to one replaceable callback. A
 * block does not start where malloc's did, so it must be released with scaler_free. Callback and
 * level are shared by the whole process, and filtering by level is left to the callback.
 */
#include "algutils/include/scaler/utils.h"

#include <atomic>
#include <cstdlib>
#include <cstring>

namespace {

// The largest size below the limit still fits in 31 bits after the alignment is added.
constexpr uint32_t kAlignment = 16, kTooLarge = 0x7fffffe0;

std::atomic<int32_t> scaler_log_level{SCALER_LOG_INFO};
std::atomic<scaler_log_fn> scaler_log_callback{scaler_log_discard};

}  // namespace

// The byte before a block tells how far it lies from what malloc gave.
void *scaler_malloc(uint32_t size) {
  auto *const start = size < kTooLarge ? static_cast<uint8_t *>(malloc(size + kAlignment)) : nullptr;
  if (!start) return nullptr;
  // From 1 to 16 and never 0, so there is always a byte before the block: a start 8 past a
  // multiple of 16 gives 8, an aligned one 16.
  const uint8_t distance = kAlignment - reinterpret_cast<uintptr_t>(start) % kAlignment;
  start[distance - 1] = distance;
  return start + distance;
}

void *scaler_malloc_zero(uint32_t size) {
  void *const block = scaler_malloc(size);
  return block ? memset(block, 0, size) : nullptr;
}

// Dividing instead of multiplying keeps the test itself from overflowing. A size of 0 gives null.
void *scaler_malloc_array(uint64_t count, uint64_t size) {
  return size != 0 && count < INT32_MAX / size ? scaler_malloc(count * size) : nullptr;
}

void *scaler_alloc_array(uint64_t count, uint64_t size) {
  return scaler_malloc_array(count, size);
}

char *scaler_strdup(const char *text) {
  const size_t size = strlen(text) + 1;
  void *const block = size < kTooLarge ? scaler_malloc(size) : nullptr;
  return block ? static_cast<char *>(memcpy(block, text, size)) : nullptr;
}

void scaler_free(void *block) {
  auto *const bytes = static_cast<uint8_t *>(block);
  if (bytes) free(bytes - bytes[-1]);
}

void scaler_free_and_null(void *variable) {
  void *block = nullptr, *const none = nullptr;
  // Copied as bytes, since the variable may be a pointer to another type.
  memcpy(&block, variable, sizeof block);
  memcpy(variable, &none, sizeof none);
  scaler_free(block);
}

void scaler_log(void *context, int32_t level, const char *format, ...) {
  va_list args;
  va_start(args, format);
  scaler_vlog(context, level, format, args);
  va_end(args);
}

void scaler_vlog(void *context, int32_t level, const char *format, va_list args) {
  va_list copy;
  // The callback uses up the copy, not the caller's list.
  va_copy(copy, args);
  scaler_log_callback.load()(context, level, format, copy);
  va_end(copy);
}

int32_t scaler_log_get_level(void) {
  return scaler_log_level;
}

void scaler_log_set_level(int32_t level) {
  scaler_log_level = level;
}

void scaler_log_set_callback(scaler_log_fn callback) {
  scaler_log_callback = callback ? callback : scaler_log_discard;
}

void scaler_log_discard(void *, int32_t, const char *, va_list) {}
