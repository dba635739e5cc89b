// Statistics of durations in cycles of a fixed number of samples. The unit is the caller's.
//
// An object is used by one thread at a time.
#pragma once

#include <cstdint>

extern "C" {

struct zqyra_utils_time_prm_s {
  uint32_t cycles;  // whose results are kept
  uint32_t samplesPerCycle;
  char name[128];
  uint32_t printEachCycle;
};

struct zqyra_utils_time_result_s {
  uint64_t minimum;
  uint64_t maximum;
  double average;
  uint64_t reserved[6];
};

typedef struct zqyra_utils_time_s zqyra_utils_time_s;

int ZQYRA_SDK_Utils_Time_Create(zqyra_utils_time_s **out, const zqyra_utils_time_prm_s *prm);
int ZQYRA_SDK_Utils_Time_Delete(zqyra_utils_time_s *time);

int ZQYRA_SDK_Utils_Times_Process(zqyra_utils_time_s *time, uint64_t cost);
// The last cycle that has ended; zeros before the first one has.
int ZQYRA_SDK_Utils_Time_GetResult(zqyra_utils_time_s *time, zqyra_utils_time_result_s *out);
int ZQYRA_SDK_Utils_Time_Print(zqyra_utils_time_s *time);

}  // extern "C"
