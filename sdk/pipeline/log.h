// The pipeline's log and its guard against exceptions. Include it first.
#pragma once

#ifndef PIPELINE_LOG_TAG
#define PIPELINE_LOG_TAG "[ZQYRA_SDK_CORE] "
#endif
#define YRA_LOG_TAG PIPELINE_LOG_TAG
#include "sdk/core/guard.h"
#include "sdk/core/utils_log.h"

// Unless the condition holds, reports a fatal state and returns -1.
#define REQUIRE(condition)                     \
  do {                                         \
    if (!(condition)) return FATAL_REPORT(-1); \
  } while (0)

// Log the line, and are -1: return REFUSE("Container not ready!\n");
#define REFUSE(...) (LOG_ERR(__VA_ARGS__), -1)
#define REFUSE_WARN(...) (LOG_WARN(__VA_ARGS__), -1)

namespace yra::pipeline {

void logException(const char *what);
inline constexpr Guard guarded(logException);

// A line of dashes around the title, before or after a debug table.
void printBanner(const char *title);

// The terminal's codes that stand before and after an alarming figure in a table.
inline const char *red(bool alarming) {
  return alarming ? "\033[0;32;31m" : "";
}
inline const char *endRed(bool alarming) {
  return alarming ? "\033[m" : "";
}

}  // namespace yra::pipeline
