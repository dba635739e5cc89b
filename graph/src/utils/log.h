// The graph framework's log and its checks. Include it first.
#pragma once

#define ALG_LOG_TAG "zqgrv"
#include "algutils/include/alg_log.h"
#include "sdk/core/guard.h"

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

inline void logException(const char *what) {
  ALG_LOG_ERR("Standard exception: %s\n", what);
}
inline constexpr yra::Guard guarded(logException);

}  // namespace KEPO::GRV
