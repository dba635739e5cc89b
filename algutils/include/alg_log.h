// The log of the in-house libraries (data types, utility operations, pre-processing, inference, graph, models), with a
// level for every module, and the checks of parameters that report through it.
//
// A file of another module than the utility library defines ALG_LOG_TAG before its first include.
#pragma once

#include <cstdarg>
#include <cstdint>

#include "sdk/core/utils_log.h"

#ifndef ALG_LOG_TAG
#define ALG_LOG_TAG "Vorpane"
#endif

// A line is printed when its module's level is at least this.
enum zqyra_alg_log_level_e : uint32_t {
  ZQYRA_ALG_LOG_ERROR = 2,
  ZQYRA_ALG_LOG_WARNING = 3,
  ZQYRA_ALG_LOG_INFO = 4,
};

extern "C" {

typedef int (*zqyra_alg_log_output_fn)(void *context, int value, const char *format, va_list args);

struct zqyra_alg_log_output_s {
  zqyra_alg_log_output_fn output;
  void *context;
};

// The level of "Vorpane", which also holds for every module without a level of its own.
uint32_t ZQYRA_ALG_Log_GetLevel(void);
uint32_t ZQYRA_ALG_Log_GetModuleLevel(const char *module);
// Returns the level that held before.
uint32_t ZQYRA_ALG_Log_SetModuleLevel(const char *module, uint32_t level);

// Prints whatever the level; level is a name: "Error", "Warning", "Info", "Statistic", "Version".
int ZQYRA_ALG_Log_Print(const char *module, const char *level, const char *file, int line, const char *function,
                        const char *format, ...) __attribute__((format(printf, 6, 7)));

// Where the lines go; null: to standard output. The record is copied. The function may be called by several threads at
// once.
void ZQYRA_ALG_Log_RegOutput(const zqyra_alg_log_output_s *output);
int ZQYRA_ALG_Log_Output(void *context, int value, const char *format, ...) __attribute__((format(printf, 3, 4)));
int ZQYRA_ALG_Log_DefaultOutput(void *context, int value, const char *format, va_list args);

}  // extern "C"

// In the name of the function that `where` gives; file and line are those of the macro.
#define ALG_LOG_AT(where, level, name, ...)                                                      \
  do {                                                                                           \
    if (ZQYRA_ALG_Log_GetModuleLevel(ALG_LOG_TAG) >= (level))                                    \
      ZQYRA_ALG_Log_Print(ALG_LOG_TAG, name, __FILE__, __LINE__, (where).function, __VA_ARGS__); \
  } while (0)

#define ALG_LOG_ERR_AT(where, ...) ALG_LOG_AT(where, ZQYRA_ALG_LOG_ERROR, "Error", __VA_ARGS__)
#define ALG_LOG_WARN_AT(where, ...) ALG_LOG_AT(where, ZQYRA_ALG_LOG_WARNING, "Warning", __VA_ARGS__)
#define ALG_LOG_INFO_AT(where, ...) ALG_LOG_AT(where, ZQYRA_ALG_LOG_INFO, "Info", __VA_ARGS__)
#define ALG_LOG_ERR(...) ALG_LOG_ERR_AT((YRA_HERE), __VA_ARGS__)
#define ALG_LOG_WARN(...) ALG_LOG_WARN_AT((YRA_HERE), __VA_ARGS__)
#define ALG_LOG_INFO(...) ALG_LOG_INFO_AT((YRA_HERE), __VA_ARGS__)

namespace yra {

// Logs "check parameter ... failed!" and answers -2.
int badParameter(const char *module, const char *file, int line, const char *function, const char *condition);

}  // namespace yra

// The answer of a function that refuses its parameters: return ALG_BAD_PARAMETER("num > 0");
#define ALG_BAD_PARAMETER_AT(where, condition) \
  ::yra::badParameter(ALG_LOG_TAG, __FILE__, __LINE__, (where).function, condition)
#define ALG_BAD_PARAMETER(condition) ALG_BAD_PARAMETER_AT((YRA_HERE), condition)

// Refuses the call with -2 unless the condition holds. The log shows the condition as written here, or the text given.
#define ALG_CHECK(condition) ALG_CHECK_TEXT(condition, #condition)
#define ALG_CHECK_TEXT(condition, text) ALG_CHECK_AT((YRA_HERE), condition, text)
// In the name of another function.
#define ALG_CHECK_AT(where, condition, text)                    \
  do {                                                          \
    if (!(condition)) return ALG_BAD_PARAMETER_AT(where, text); \
  } while (0)
// Checks in a function of their own, which answers 0 or the status of the call.
#define ALG_CHECK_STATUS(check)       \
  do {                                \
    const int checked = (check);      \
    if (checked != 0) return checked; \
  } while (0)
