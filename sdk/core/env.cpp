#include "sdk/core/env.h"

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

int64_t number(const char *name, int64_t otherwise) {
  const std::optional<std::string> value = get(name);
  if (!value) return otherwise;
  const bool hexadecimal = value->size() > 2 && (*value)[0] == '0' && ((*value)[1] == 'x' || (*value)[1] == 'X');
  return strtoll(value->c_str(), nullptr, hexadecimal ? 16 : 10);
}

bool set(const char *name, const std::string &value) {
  std::lock_guard<Mutex> guard(environment);
  return setenv(name, value.c_str(), 1) == 0;
}

void unset(const char *name) {
  std::lock_guard<Mutex> guard(environment);
  unsetenv(name);
}

}  // namespace yra::env
