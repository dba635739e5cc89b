// Clocks, sleeps, date and time in UTC, and the mapping of physical memory.
#pragma once

#include <time.h>

#include <cstdint>

extern "C" {

int ZQYRA_SDK_Osa_TimeInit(void);
int ZQYRA_SDK_Osa_TimeDeInit(void);

// Milliseconds of the monotonic clock since the module's first start; the 32-bit form wraps after 49.7 days.
uint64_t ZQYRA_SDK_Osa_GetCurMsTime64(void);
uint32_t ZQYRA_SDK_Osa_GetCurMsTime(void);
// The monotonic clock itself.
uint64_t ZQYRA_SDK_Osa_GetMonotonicMs(void);
uint64_t ZQYRA_SDK_Osa_GetMonotonicUs(void);
// Microseconds of the wall clock since the module's first start.
uint64_t ZQYRA_SDK_Osa_GetCurUsTime(void);

struct zqyra_osa_timeval_s {
  uint32_t sec;
  uint32_t usec;
};

struct zqyra_osa_timeval64_s {
  int64_t sec;
  int64_t usec;
};

int ZQYRA_SDK_Osa_GetTimeOfDay(zqyra_osa_timeval_s *out);
int ZQYRA_SDK_Osa_GetTimeOfDay64(zqyra_osa_timeval64_s *out);

struct zqyra_osa_datetime_s {
  uint32_t second, minute, hour, day, month, year;  // month 1 to 12, year in full
};

struct zqyra_osa_date_rec_s {
  uint32_t year, month, day, hour, minute, second;
  uint32_t reserved[2];
};

// Fill the record and return the wall clock in milliseconds; -1 in the result's type on failure.
uint32_t ZQYRA_SDK_Osa_GetDateTime(zqyra_osa_datetime_s *out);
uint64_t ZQYRA_SDK_Osa_GetDateTime64(zqyra_osa_datetime_s *out);

// Date and time in one word, from 31: 6 bits of years since 2000, 4 of month, 5 of day, 5 of hour, 6 of minute, 6 of
// second. A null time is now.
uint32_t ZQYRA_SDK_Osa_PackDateTime(const time_t *when);
int ZQYRA_SDK_Osa_UnpackDateTime(uint32_t packed, zqyra_osa_date_rec_s *out);

// A signal ends the sleep when less than a second of it remains.
int ZQYRA_SDK_Osa_Msleep(uint32_t milliseconds);

// The address in *out stands for the physical one; give it back with the same size.
int ZQYRA_SDK_Osa_DevMemMap(uint32_t physical, uint32_t size, void **out);
int ZQYRA_SDK_Osa_DevMemUnmap(void *address, uint32_t size);

// The day on which the library was built.
int getMon(zqyra_osa_date_rec_s *out);

}  // extern "C"

namespace yra {

// Year, month and day of a date in the compiler's form, "May  9 2026".
void readBuildDate(const char *date, zqyra_osa_date_rec_s *out);

}  // namespace yra
