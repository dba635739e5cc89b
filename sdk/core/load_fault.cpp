/*
 * Keeps one note for the whole process behind a mutex. Writers format into its fixed buffer, and
 * readers get a copy, so no text changes under them while they print.
 */
#include "sdk/core/load_fault.h"

#include <cstdarg>
#include <cstdio>
#include <mutex>

namespace yra {

namespace {

std::mutex noteLock;
LoadFault note{};

}  // namespace

void noteLoadFault(const char *format, ...) {
  const std::lock_guard<std::mutex> guard(noteLock);
  va_list args;
  va_start(args, format);
  vsnprintf(note.text, sizeof note.text, format, args);
  va_end(args);
}

void forgetLoadFault() {
  const std::lock_guard<std::mutex> guard(noteLock);
  note = {};
}

LoadFault loadFault() {
  const std::lock_guard<std::mutex> guard(noteLock);
  return note;
}

}  // namespace yra
