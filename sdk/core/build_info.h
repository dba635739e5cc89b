#pragma once

#include <cstdint>

namespace yra {

constexpr uint32_t kSourceRevision = 1539371;

// As the compiler gives them: "May  9 2026" and "17:04:53".
extern const char *const kBuildDate;
extern const char *const kBuildTime;

}  // namespace yra
