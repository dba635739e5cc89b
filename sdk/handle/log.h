// The log lines, the statuses and the guard against exceptions of the handle layer.
#pragma once

#include "sdk/core/guard.h"
#include "sdk/core/utils_log.h"
#include "sdk/include/zqyra_kmt.h"

#undef YRA_LOG_TAG
#define YRA_LOG_TAG "[ZQYRA_OPU] "

#define OPU_ERR_AT(where, format, ...) LOG_ERR_AT(where, format "\n", ##__VA_ARGS__)
#define OPU_WARN_AT(where, format, ...) LOG_WARN_AT(where, format "\n", ##__VA_ARGS__)
#define OPU_INFO_AT(where, format, ...) LOG_INFO_AT(where, format "\n", ##__VA_ARGS__)
#define OPU_ERR(...) OPU_ERR_AT((YRA_HERE), __VA_ARGS__)
#define OPU_WARN(...) OPU_WARN_AT((YRA_HERE), __VA_ARGS__)
#define OPU_INFO(...) OPU_INFO_AT((YRA_HERE), __VA_ARGS__)

// Logs an error and has the status as its value: return OPU_FAIL(kBadParam, "...");
#define OPU_FAIL(status, ...) (OPU_ERR(__VA_ARGS__), (status))
#define OPU_FAIL_AT(where, status, ...) (OPU_ERR_AT(where, __VA_ARGS__), (status))
// The answer of whatever needs the container before there is one.
#define OPU_INIT_FIRST(status) \
  OPU_FAIL(status, "UpdateAlgorithmInfo -> ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_INIT must call first!")

namespace yra::opu {

constexpr int kFailed = ZQYRA_KMT_ERR_FAILED;
constexpr int kBadParam = ZQYRA_KMT_ERR_PARAM;
constexpr int kUnsupported = ZQYRA_KMT_ERR_UNSUPPORTED;
constexpr int kNoChannel = ZQYRA_KMT_ERR_NO_CHANNEL;
constexpr int kNotCreated = ZQYRA_KMT_ERR_NOT_CREATED;
constexpr int kNotReady = ZQYRA_KMT_ERR_NOT_READY;
constexpr int kNoResult = ZQYRA_KMT_ERR_NO_RESULT;
constexpr int kDisabled = ZQYRA_KMT_ERR_DISABLED;

inline void logException(const char *what) {
  OPU_ERR("exception: %s", what);
}
inline constexpr Guard guarded(logException);

// Any pointer, as "%p" wants it.
template <class T>
const void *ptr(T *pointer) {
  return reinterpret_cast<const void *>(pointer);
}

// A mask, as "%llx" wants it.
inline unsigned long long bits(uint64_t mask) {
  return mask;
}

}  // namespace yra::opu
