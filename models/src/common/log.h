// How the model wrappers log, refuse and print. A source file defines ALG_LOG_TAG before its first include.
#pragma once

#include <cstdio>

#include "algutils/include/alg_log.h"
#include "models/include/zqyra_od_records.h"
#include "sdk/core/guard.h"

#define DROV_LOG(tag, level, name, ...)                                          \
  do {                                                                           \
    if (ZQYRA_ALG_Log_GetModuleLevel(tag) >= (level))                            \
      ZQYRA_ALG_Log_Print(tag, name, "File", __LINE__, "function", __VA_ARGS__); \
  } while (0)
#define DROV_LOG_ERR(...) DROV_LOG(ALG_LOG_TAG, ZQYRA_ALG_LOG_ERROR, "Error", __VA_ARGS__)
#define DROV_LOG_WARN(...) DROV_LOG(ALG_LOG_TAG, ZQYRA_ALG_LOG_WARNING, "Warning", __VA_ARGS__)
#define DROV_LOG_INFO(...) DROV_LOG(ALG_LOG_TAG, ZQYRA_ALG_LOG_INFO, "Info", __VA_ARGS__)

// Logs an error and ends the function with the status.
#define DROV_FAIL(status, ...) \
  do {                         \
    DROV_LOG_ERR(__VA_ARGS__); \
    return status;             \
  } while (0)

// Logs that a condition does not hold, and is DROV_REFUSED.
#define DROV_REFUSAL(text, message) (::yra::models::logRefusal(ALG_LOG_TAG, __LINE__, text, message), int{DROV_REFUSED})

// Ends the function with DROV_REFUSED unless the condition holds. The log shows it as written here, or the text given.
#define DROV_REQUIRE(condition, message) DROV_REQUIRE_TEXT(condition, "(" #condition ")", message)
#define DROV_REQUIRE_TEXT(condition, text, message)       \
  do {                                                    \
    if (!(condition)) return DROV_REFUSAL(text, message); \
  } while (0)
// The same for something that a model's description must give, by the name that it has there.
#define DROV_NEED(condition, key) DROV_NEED_TEXT(condition, key, "the model lacks it, or it does not fit the rest")
#define DROV_NEED_TEXT(condition, key, message)                                               \
  do {                                                                                        \
    if (!(condition)) return ::yra::models::refuseModel(ALG_LOG_TAG, __LINE__, key, message); \
  } while (0)

// The status of a call, which is logged if it is a failure.
#define DROV_LOGGED(call, text) ::yra::models::logged(ALG_LOG_TAG, __LINE__, text, call)

// Ends the function with the status of a call that fails. The log shows the call as written here, or the text given.
#define DROV_CALL(call) DROV_CALL_TEXT(call, #call)
#define DROV_CALL_TEXT(call, text)                                                \
  do {                                                                            \
    if (const int failure = DROV_LOGGED(call, text); failure < 0) return failure; \
  } while (0)

// Texts for standard output.
#define DROV_YELLOW(text) "\033[1;33m" text "\033[m"
#define DROV_GREEN(text) "\033[0;32m" text "\033[m"
#define DROV_RED(text) "\033[1;31m" text "\033[m"
#define DROV_CYAN(text) "\033[0;36m" text "\033[m"

namespace yra::models {

void logRefusal(const char *tag, int line, const char *condition, const char *message);
int logged(const char *tag, int line, const char *call, int status);
void logException(const char *what);
// Logs a refusal, notes it as the fault of the loading, and is DROV_REFUSED.
int refuseModel(const char *tag, int line, const char *key, const char *message);
// The status of a function that loads a model. After a failure the noted fault, if any, becomes the log's last line.
int endLoading(const char *tag, int status);

// Runs the work of a plain function. What it throws, which is a lack of memory, becomes DROV_REFUSED.
template <class F>
int guarded(F &&work) {
  return Guard(logException)(DROV_REFUSED, [&]() -> int { return work(); });
}

}  // namespace yra::models
