// How a program speaks to the counting plugin: it calls getpid, which ignores its arguments, with this mark and an
// address. The plugin writes there how many instructions the thread has executed since the last such call; null only
// starts the count anew.
#pragma once

#include <cstdint>

inline constexpr uint64_t kCountMark = 0x636f756e745f6974;
