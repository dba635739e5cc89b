// The environment variables of the process, read and written under one lock: the C library lets nobody read one while
// another thread changes any.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace yra::env {

std::optional<std::string> get(const char *name);

// Leading digits count, none of them make 0. "0x..." is hexadecimal. Unset: the other value.
int64_t number(const char *name, int64_t otherwise = 0);

// False when the system refuses the name or has no memory.
bool set(const char *name, const std::string &value);
void unset(const char *name);

}  // namespace yra::env
