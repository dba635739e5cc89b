#include "sdk/core/osa_time.h"

uint64_t ZQYRA_SDK_Osa_GetMonotonicMs(void) {
  timespec now{};
  clock_gettime(CLOCK_MONOTONIC, &now);
  return static_cast<uint64_t>(now.tv_sec) * 1000 + now.tv_nsec / 1000000;
}

uint64_t ZQYRA_SDK_Osa_GetCurMsTime64(void) {
  return ZQYRA_SDK_Osa_GetMonotonicMs();
}
