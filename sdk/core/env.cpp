/*
 * Runs each of the C library's environment calls under one mutex. No pointer from getenv leaves
 * that lock: readers get a copy or a number.
 */
#include "sdk/core/env.h"

#include <cinttypes>
#include <cstdio>
#include <cstdlib>
#include <mutex>

#include "sdk/core/sync.h"

namespace yra::env {

namespace {
Mutex environment;
}

std::optional<std::string> get(const char *name) {
  std::lock_guard<Mutex> guard(environment);
  const char *const value = getenv(name);
  return value ? std::optional<std::string>(value) : std::nullopt;
}

void copy(const char *name, char *to, size_t room) {
  std::lock_guard<Mutex> guard(environment);
  const char *const value = getenv(name);
  snprintf(to, room, "%s", value ? value : "");
}

int64_t number(const char *name, int64_t otherwise) {
  std::lock_guard<Mutex> guard(environment);
  const char *const value = getenv(name);
  if (!value) return otherwise;
  // The base is chosen by hand because base 0 would read "010" as octal 8. Here it gives 10, and
  // "0x1F" gives 31.
  const bool hexadecimal = value[0] == '0' && (value[1] == 'x' || value[1] == 'X');
  return strtoll(value, nullptr, hexadecimal ? 16 : 10);
}

bool set(const char *name, const std::string &value) {
  std::lock_guard<Mutex> guard(environment);
  return setenv(name, value.c_str(), 1) == 0;
}

void unset(const char *name) {
  std::lock_guard<Mutex> guard(environment);
  unsetenv(name);
}

// Once set, the environment points at text_, so the printing itself changes the variable. Names of
// up to 31 characters fit: 31 + 1 + 20 + 1 + 10 makes 63, plus the terminator.
bool NumberVariable::set(int64_t value, std::optional<uint32_t> second) {
  std::lock_guard<Mutex> guard(environment);
  const int length = snprintf(text_, sizeof text_, "%s=%" PRId64, name, value);
  if (second) snprintf(text_ + length, sizeof text_ - length, " %" PRIu32, *second);
  return putenv(text_) == 0;
}

}  // namespace yra::env
