// The environment variables of the process, read and written under one lock: the C library lets nobody read one while
// another thread changes any.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>

namespace yra::env {

std::optional<std::string> get(const char *name);

// The value, cut to the room; empty when the variable is unset. Needs no memory, nor does number.
void copy(const char *name, char *to, size_t room);

// Leading digits count, none of them make 0. "0x..." is hexadecimal. Unset: the other value.
int64_t number(const char *name, int64_t otherwise = 0);

// False when the system refuses the name or has no memory.
bool set(const char *name, const std::string &value);
void unset(const char *name);

// A variable that holds a number and can be changed without memory as long as it is set: the environment points at the
// text in this object, which is therefore static.
class NumberVariable {
 public:
  constexpr explicit NumberVariable(const char *variable) : name(variable) {}

  // False when it was unset and there is no memory. Who reads one number doesn't see the second.
  bool set(int64_t value, std::optional<uint32_t> second = {});

  const char *const name;

 private:
  char text_[64] = {};
};

}  // namespace yra::env
