/*
 * Checks the clock, the date formats, sleeping and unmapping. Expected values come from fixed
 * dates, or from the monotonic clock read around the calls, so that the bounds hold on a slow
 * machine too. The clock test starts the mutex module first and stops it last.
 */
#include "sdk/core/osa/osa_time.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "sdk/core/osa/osa_mutex.h"
#include "tests/support/log_capture.h"

namespace {

uint64_t since(uint64_t startMs) {
  return ZQYRA_SDK_Osa_GetMonotonicMs() - startMs;
}

TEST(OsaTime, CountsFromTheFirstStart) {
  const LogCapture log;
  ASSERT_EQ(ZQYRA_SDK_Osa_MutexInit(), 0);
  const uint64_t before = ZQYRA_SDK_Osa_GetMonotonicMs();
  ASSERT_EQ(ZQYRA_SDK_Osa_TimeInit(), 0);
  ZQYRA_SDK_Osa_Msleep(20);
  // A second start must keep the first origin; were it reset, the count would be near 0 instead of
  // at least 20.
  ASSERT_EQ(ZQYRA_SDK_Osa_TimeInit(), 0);
  const uint64_t now = ZQYRA_SDK_Osa_GetCurMsTime64();
  EXPECT_GE(now, 20u);
  EXPECT_LE(now, since(before));
  EXPECT_LE(ZQYRA_SDK_Osa_GetCurMsTime() - now, since(before));
  EXPECT_EQ(ZQYRA_SDK_Osa_TimeDeInit(), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_TimeDeInit(), 0);
  EXPECT_GE(ZQYRA_SDK_Osa_GetCurMsTime64(), now);
  EXPECT_EQ(ZQYRA_SDK_Osa_MutexDeInit(), 0);
}

TEST(OsaTime, PacksADateIntoOneWord) {
  const time_t when = 1779210293;  // 2026-05-19 17:04:53 UTC
  // From the top: 6 bits year since 2000, 4 month, 5 day, 5 hour, 6 minute, 6 second. Here they
  // hold 26, 5, 19, 17, 4 and 53.
  EXPECT_EQ(ZQYRA_SDK_Osa_PackDateTime(&when), 0x69671135u);

  zqyra_osa_date_rec_s date{};
  date.reserved[1] = 5;
  EXPECT_EQ(ZQYRA_SDK_Osa_UnpackDateTime(0x69671135, &date), 0);
  const uint32_t fields[] = {date.year, date.month, date.day, date.hour, date.minute, date.second, date.reserved[1]};
  const uint32_t expected[] = {2026, 5, 19, 17, 4, 53, 0};
  for (int i = 0; i < 7; ++i) EXPECT_EQ(fields[i], expected[i]) << i;

  const time_t in2064 = 2966371200;  // 2064-01-01: the year no longer fits
  // Year 64 does not fit into 6 bits and wraps to 0, so month 1 and day 1 are all that is left
  // above bit 16.
  EXPECT_EQ(ZQYRA_SDK_Osa_PackDateTime(&in2064) >> 17, 1u << 5 | 1u);
  const time_t never = INT64_MAX;
  EXPECT_EQ(ZQYRA_SDK_Osa_PackDateTime(&never), 0u);
}

TEST(OsaTime, RecordAndResultTellTheSameTime) {
  zqyra_osa_datetime_s date{};
  const uint64_t ms = ZQYRA_SDK_Osa_GetDateTime64(&date);
  tm utc{};
  utc.tm_year = date.year - 1900;
  utc.tm_mon = date.month - 1;
  utc.tm_mday = date.day;
  utc.tm_hour = date.hour;
  utc.tm_min = date.minute;
  utc.tm_sec = date.second;
  EXPECT_EQ(static_cast<uint64_t>(timegm(&utc)), ms / 1000);
  EXPECT_EQ(ZQYRA_SDK_Osa_GetDateTime64(nullptr), UINT64_MAX);
  EXPECT_EQ(ZQYRA_SDK_Osa_GetDateTime(nullptr), UINT32_MAX);
}

TEST(OsaTime, ReadsTheBuildDate) {
  LogCapture log;
  // A day below 10 is padded with a blank, as in __DATE__. Day 32 turns into 1, while month and
  // year stay.
  const struct {
    const char *text;
    uint32_t year, month, day;
  } cases[] = {{"May  9 2026", 2026, 5, 9}, {"Dec 31 2031", 2031, 12, 31}, {"Feb 32 2026", 2026, 2, 1}};
  for (const auto &c : cases) {
    zqyra_osa_date_rec_s date{};
    yra::readBuildDate(c.text, &date);
    EXPECT_TRUE(date.year == c.year && date.month == c.month && date.day == c.day) << c.text;
  }
  EXPECT_EQ(log.all(), "");
  zqyra_osa_date_rec_s date{};
  yra::readBuildDate("Mai  9 2026", &date);
  EXPECT_EQ(date.month, 1u);
  EXPECT_TRUE(log.has("(getMon|"));
}

// Signals arrive all the time: the sleep goes on while a second or more of it remains, and ends by the next one.
TEST(OsaTime, SignalEndsOnlyTheLastSecondOfASleep) {
  struct sigaction action {};
  struct sigaction former {};
  // An empty handler is enough to interrupt a sleep, whereas the default action of SIGUSR1 would
  // end the process.
  action.sa_handler = [](int) {};
  sigaction(SIGUSR1, &action, &former);
  const LogCapture log;
  std::atomic<bool> awake{false};
  std::thread disturber([&awake, sleeper = pthread_self()] {
    while (!awake) {
      pthread_kill(sleeper, SIGUSR1);
      usleep(20000);
    }
  });
  const uint64_t start = ZQYRA_SDK_Osa_GetMonotonicMs();
  ZQYRA_SDK_Osa_Msleep(2000);
  EXPECT_GE(since(start), 999u);
  awake = true;
  // The disturber must be gone before the former action returns, or a late signal would meet it.
  disturber.join();
  sigaction(SIGUSR1, &former, nullptr);
  EXPECT_TRUE(log.has("wakeup early 1")) << log.all();
}

TEST(OsaTime, UnmapsEveryPageOfTheRange) {
  const size_t page = sysconf(_SC_PAGESIZE);
  char *const memory = static_cast<char *>(mmap(nullptr, 3 * page, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
  ASSERT_NE(memory, MAP_FAILED);
  // With pages of 4096 bytes the range runs from 837 to 4837 and so touches two pages; msync then
  // fails on those and succeeds on the third.
  EXPECT_EQ(ZQYRA_SDK_Osa_DevMemUnmap(memory + 0x345, static_cast<uint32_t>(page - 96)), 0);
  EXPECT_EQ(msync(memory, page, MS_ASYNC), -1);
  EXPECT_EQ(msync(memory + page, page, MS_ASYNC), -1);
  EXPECT_EQ(msync(memory + 2 * page, page, MS_ASYNC), 0);
  munmap(memory + 2 * page, page);
}

}  // namespace
