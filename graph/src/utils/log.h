// The graph framework's log and its checks. Include it first.
#pragma once

#include <exception>

#define ALG_LOG_TAG "zqgrv"
#include "algutils/include/alg_log.h"

enum : uint32_t { ZQYRA_ALG_LOG_FATAL = 1 };
#define GRV_LOG_FATAL(...) ALG_LOG_AT((YRA_HERE), ZQYRA_ALG_LOG_FATAL, "Fatal", __VA_ARGS__)

// Unless the condition holds, logs it as it is written here, or as the text given, and returns -1.
#define GRV_CHECK(condition) GRV_CHECK_TEXT(condition, #condition)
#define GRV_CHECK_TEXT(condition, text) \
  do {                                  \
    if (!(condition)) {                 \
      ALG_LOG_ERR("%s\n", text);        \
      return -1;                        \
    }                                   \
  } while (0)
#define GRV_CHECK_NOT_NULL(pointer) GRV_CHECK_TEXT((pointer) != nullptr, "(NULL != (" #pointer "))")

namespace KEPO::GRV {

// For plain functions, whose callers may be in C: turns an exception into -1.
template <class F>
int32_t guarded(F f) {
  try {
    return f();
  } catch (const std::exception &exception) {
    ALG_LOG_ERR("Standard exception: %s\n", exception.what());
    return -1;
  }
}

}  // namespace KEPO::GRV
