/*
 * Reads the monotonic and the wall clock, packs dates into one word, sleeps, and maps physical
 * memory through /dev/mem. ZQYRA_SDK_Osa_TimeInit notes both clocks as bases, and the calls for
 * the current milliseconds and microseconds subtract them; before it the bases are 0 and those
 * calls give the bare clocks. The milliseconds come from the monotonic clock and the microseconds
 * from the wall clock, which can be set, so the two are not interchangeable.
 */
#include "sdk/core/osa/osa_time.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/time.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "sdk/core/build_info.h"
#include "sdk/core/module.h"

namespace {

yra::Module<yra::ModuleObject> module("Module_Time", "ZQYRA_SDK_Osa_TimePrintObjName");

// Both clocks at the module's first start. They stay after the last stop.
std::atomic<uint64_t> monotonicBaseMs{0};
std::atomic<uint64_t> wallBaseUs{0};

timespec monotonic() {
  timespec now{};
  clock_gettime(CLOCK_MONOTONIC, &now);
  return now;
}

// The cast comes before the multiplication, so the product is formed in 64 bits whatever the width
// of time_t.
uint64_t microseconds(const timeval &time) {
  return static_cast<uint64_t>(time.tv_sec) * 1000000 + time.tv_usec;
}

// One body for the 32-bit and the 64-bit record: each field is cast to the type that the record
// gives it.
template <class Record>
int timeOfDay(Record *out, yra::Where where) {
  if (!out) return FATAL_REPORT_AT(where, -1);
  timeval now{};
  const int status = gettimeofday(&now, nullptr);
  if (status != 0) {
    LOG_ERR_AT(where, "Get time failed !\n");
    return status;
  }
  out->sec = static_cast<decltype(out->sec)>(now.tv_sec);
  out->usec = static_cast<decltype(out->usec)>(now.tv_usec);
  return 0;
}

// The whole pages around a range of memory.
struct Pages {
  uint64_t start;
  size_t length;
  size_t offset;  // of the range in its first page

  // mmap takes only offsets on a page boundary. With pages of 4096, address 0x12345 and size 0x10
  // give offset 0x345, start 0x12000 and length 0x1000; a range that crosses a boundary gets both
  // pages.
  Pages(uint64_t address, uint32_t size) {
    const uint64_t page = sysconf(_SC_PAGESIZE);
    offset = address % page;
    start = address - offset;
    length = (offset + size + page - 1) / page * page;
  }
};

}  // namespace

int ZQYRA_SDK_Osa_TimeInit(void) {
  // The bases are set only while the module is stopped. A further user who moved them would make
  // the times already handed out jump.
  if (!module.started()) {
    timeval now{};
    gettimeofday(&now, nullptr);
    wallBaseUs = microseconds(now);
    monotonicBaseMs = ZQYRA_SDK_Osa_GetMonotonicMs();
  }
  return module.start(YRA_HERE);
}

int ZQYRA_SDK_Osa_TimeDeInit(void) {
  return module.stop(YRA_HERE);
}

uint64_t ZQYRA_SDK_Osa_GetMonotonicMs(void) {
  const timespec now = monotonic();
  return static_cast<uint64_t>(now.tv_sec) * 1000 + now.tv_nsec / 1000000;
}

uint64_t ZQYRA_SDK_Osa_GetMonotonicUs(void) {
  const timespec now = monotonic();
  return static_cast<uint64_t>(now.tv_sec) * 1000000 + now.tv_nsec / 1000;
}

uint64_t ZQYRA_SDK_Osa_GetCurMsTime64(void) {
  return ZQYRA_SDK_Osa_GetMonotonicMs() - monotonicBaseMs.load(std::memory_order_relaxed);
}

// The low 32 bits, which start again at 0 after about 49.7 days; differences must be taken
// unsigned.
uint32_t ZQYRA_SDK_Osa_GetCurMsTime(void) {
  return static_cast<uint32_t>(ZQYRA_SDK_Osa_GetCurMsTime64());
}

uint64_t ZQYRA_SDK_Osa_GetCurUsTime(void) {
  timeval now{};
  if (gettimeofday(&now, nullptr) != 0) {
    LOG_WARN("gettimeofday failed!\n");
    return 0;
  }
  return microseconds(now) - wallBaseUs.load(std::memory_order_relaxed);
}

int ZQYRA_SDK_Osa_GetTimeOfDay(zqyra_osa_timeval_s *out) {
  return timeOfDay(out, YRA_HERE);
}

int ZQYRA_SDK_Osa_GetTimeOfDay64(zqyra_osa_timeval64_s *out) {
  return timeOfDay(out, YRA_HERE);
}

// Fills the record in UTC and returns milliseconds since 1970. UINT64_MAX stands for a failure,
// and a null record is one.
uint64_t ZQYRA_SDK_Osa_GetDateTime64(zqyra_osa_datetime_s *out) {
  if (!out) return UINT64_MAX;
  // One reading for the record and the result, so that both tell the same second.
  timeval now{};
  const int status = gettimeofday(&now, nullptr);
  tm utc{};
  gmtime_r(&now.tv_sec, &utc);
  out->second = utc.tm_sec;
  out->minute = utc.tm_min;
  out->hour = utc.tm_hour;
  out->day = utc.tm_mday;
  // The C library counts months from 0 and years from 1900.
  out->month = utc.tm_mon + 1;
  out->year = utc.tm_year + 1900;
  return status == 0 ? microseconds(now) / 1000 : UINT64_MAX;
}

uint32_t ZQYRA_SDK_Osa_GetDateTime(zqyra_osa_datetime_s *out) {
  return static_cast<uint32_t>(ZQYRA_SDK_Osa_GetDateTime64(out));
}

// Packs a UTC time from the top bit down: 6 bits of years since 2000, 4 of month, 5 of day, 5 of
// hour, 6 of minute and 6 of second. 2024-03-15 10:20:30 becomes 1625203998. Six bits reach to
// 2063. Null stands for the present time.
uint32_t ZQYRA_SDK_Osa_PackDateTime(const time_t *when) {
  const time_t seconds = when ? *when : time(nullptr);
  tm utc{};
  if (!gmtime_r(&seconds, &utc)) return 0;
  const uint32_t year = static_cast<uint32_t>(utc.tm_year) + 1900 - 2000;
  return year << 26 | (utc.tm_mon + 1) << 22 | utc.tm_mday << 17 | utc.tm_hour << 12 | utc.tm_min << 6 | utc.tm_sec;
}

int ZQYRA_SDK_Osa_UnpackDateTime(uint32_t packed, zqyra_osa_date_rec_s *out) {
  if (!out) return 0;
  *out = {};
  // Undoes the packing: 1625203998 >> 26 is 24, hence 2024. Shifts bind tighter than the masks
  // below, so those need no brackets.
  out->year = (packed >> 26) + 2000;
  out->month = packed >> 22 & 0xF;
  out->day = packed >> 17 & 0x1F;
  out->hour = packed >> 12 & 0x1F;
  out->minute = packed >> 6 & 0x3F;
  out->second = packed & 0x3F;
  return 0;
}

int ZQYRA_SDK_Osa_Msleep(uint32_t milliseconds) {
  timespec request{};
  request.tv_sec = milliseconds / 1000;
  // The rest goes into nanoseconds, which must stay below one second: 1500 ms become 1 s and
  // 500000000 ns.
  request.tv_nsec = static_cast<long>(milliseconds % 1000) * 1000000;
  timespec remaining{};
  while (nanosleep(&request, &remaining) < 0) {
    if (remaining.tv_sec < 1 || remaining.tv_nsec < 1) break;
    LOG_WARN("wakeup early %ld ms...\n", remaining.tv_sec * 1000 + remaining.tv_nsec / 1000000);
    request = remaining;
  }
  return 0;
}

int ZQYRA_SDK_Osa_DevMemMap(uint32_t physical, uint32_t size, void **out) {
  if (!out) return FATAL_REPORT(-1);
  *out = nullptr;
  const int file = open("/dev/mem", O_RDWR | O_SYNC | O_CLOEXEC);
  if (file < 0) {
    printf(" ERROR: /dev/mem open failed !!!\n");
    return -1;
  }
  const Pages pages(physical, size);
  printf("mmap of [0x%x:%d]\n", static_cast<uint32_t>(pages.start), static_cast<int>(pages.length));
  void *const mapping =
      mmap(nullptr, pages.length, PROT_READ | PROT_WRITE, MAP_SHARED, file, static_cast<off_t>(pages.start));
  // A mapping outlives the descriptor it was made from, so the file can be closed whether or not
  // mmap succeeded.
  close(file);
  if (mapping == MAP_FAILED) {
    printf(" ERROR: mmap() failed !!!\n");
    return -1;
  }
  *out = static_cast<char *>(mapping) + pages.offset;
  printf("mmap virt addresss:%p\n", *out);
  return 0;
}

int ZQYRA_SDK_Osa_DevMemUnmap(void *address, uint32_t size) {
  // Finds the mapped pages again from the address handed out, since its offset in the page is that
  // of the physical address. The size must be the one given when mapping, or the page count may
  // differ.
  const Pages pages(reinterpret_cast<uintptr_t>(address), size);
  printf("munmap of [0x%lx:%ld]\n", static_cast<unsigned long>(pages.start), static_cast<long>(pages.length));
  return munmap(reinterpret_cast<void *>(pages.start), pages.length);
}

int getMon(zqyra_osa_date_rec_s *out) {
  if (!out) return FATAL_REPORT(-1);
  yra::readBuildDate(yra::kBuildDate, out);
  return 0;
}

void yra::readBuildDate(const char *date, zqyra_osa_date_rec_s *out) {
  static const char *const kMonths[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                        "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
  *out = {};
  // Ends at the first month name found anywhere in the text; month 0 means none yet.
  for (uint32_t month = 1; month <= 12 && out->month == 0; ++month) {
    if (strstr(date, kMonths[month - 1])) out->month = month;
  }
  if (out->month == 0) {
    LOG_WARN_AT((Where{"getMon", __LINE__}), "invalid date:%s\n", date);
    out->month = 1;
  }
  // Reads by fixed places: in "Mar  5 2024" the year starts at 7 and the day at 4, where atoi
  // skips the blank before a single digit. The text must therefore be at least seven characters
  // long.
  out->year = atoi(date + 7);
  out->day = atoi(date + 4);
  printf("day:%d\n", out->day);
  if (out->day >= 32) out->day = 1;
}
