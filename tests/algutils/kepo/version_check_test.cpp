/*
 * Tests how a yra::VersionCheck compares the banners of required libraries and what status and
 * text it answers with. library() plays each required library: it hands out below and belowStatus,
 * which a test must set before it builds a check, because the constructor already asks the
 * libraries and prints its complaints. answer() then gives the collected status and text. The last
 * test asks vorpane_check_version itself instead.
 */
#include "algutils/include/version_check.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

namespace {

const char *below;  // what a required library answers
int belowStatus;
std::atomic<int> calls;
int library(const char **banner_out) {
  ++calls;
  *banner_out = below;
  return belowStatus;
}

TEST(VersionCheck, NewerLibrariesOfTheSameMajorPass) {
  // Minor and patch count as a pair: 1.1.2 satisfies 1.0.3 although its patch is smaller. The
  // build is compared by itself, so V1.1.0.1400000 fails a required V1.0.0.1532834 despite its
  // higher minor.
  const struct {
    const char *required, *actual;
    const char *report;  // on standard error; empty: passes
  } rows[] = {
      {"[zqyra_utils] V2.0.0.1460821", "[zqyra_utils] V2.0.0.1539371", ""},
      {"[npu] V1.0.0.1532834", "[npu] V1.1.0.1400000", "Check version failed."},
      {"[a] V1.2.0.5", "[a] V1.1.9.9", "Check version failed."},
      {"[a] V1.0.3.5", "[a] V1.0.2.9", "Check version failed."},
      {"[a] V1.0.3.5", "[a] V1.1.2.9", ""},
      {"[a] V1.0.0.0", "[a] V2.0.0.0", "Check version failed."},
      {"[a] V1.0.0.0", "[ab] V1.0.0.0", "Check version failed.\nRequired: [a] V1.0.0.0\nActual:   [ab] V1.0.0.0\n"},
      {"[a] 1.0.0.0", "[a] V1.0.0.0", "Invalid required string: [a] 1.0.0.0\n"},
      {"[a] V1.0.0.0", "a] V1.0.0.0", "Invalid version string: a] V1.0.0.0\n"},
      {"[a] V1.0.0.0", "[a] V1.0.0\n[b] V1.0.0.0", "Invalid version string: [a] V1.0.0\n"},
      {"[a] V1.0.0.0", "", "Invalid version string: \n"},
  };
  for (const auto &row : rows) {
    SCOPED_TRACE(row.actual);
    below = row.actual;
    belowStatus = 0;
    testing::internal::CaptureStderr();
    const yra::VersionCheck check("[top] V1.0.0.0", {{row.required, library}});
    const std::string report = testing::internal::GetCapturedStderr();
    // For a passing row the expected beginning is empty and matches any output, so it is the next
    // check that demands silence.
    EXPECT_EQ(report.substr(0, std::string(row.report).size()), row.report);
    EXPECT_EQ(report.empty(), *row.report == 0);
    const char *text = nullptr;
    EXPECT_EQ(check.answer(&text), *row.report ? -1 : 0);
    EXPECT_EQ(std::string(text).substr(0, 14), "[top] V1.0.0.0");
  }
}

TEST(VersionCheck, ChainHoldsEachLineOnceAndEveryFailure) {
  below = "[a] V1.0.0.1\n[b] V1.0.0.1\n[top] V1.0.0.0\n[b] V1.0.0.12";
  belowStatus = -1;
  const yra::VersionCheck check("[top] V1.0.0.0", {{"[a] V1.0.0.1", library}, {"[a] V1.0.0.0", library}});
  const char *text = nullptr;
  EXPECT_EQ(check.answer(&text), -1) << "its versions are enough, but it failed itself";
  EXPECT_STREQ(text, "[top] V1.0.0.0\n[a] V1.0.0.1\n[b] V1.0.0.1\n[b] V1.0.0.12");
}

int topCheck(const char **banner_out) {
  // The first thread to arrive builds the check while the others wait, as C++ guarantees for a
  // local static.
  static const yra::VersionCheck check("[top] V1.0.0.0", {{"[a] V1.0.0.0", library}});
  return check.answer(banner_out);
}

TEST(VersionCheck, RunsOnceForAllThreads) {
  below = "[a] V1.0.0.0";
  belowStatus = 0;
  calls = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([] {
      const char *text = nullptr;
      EXPECT_EQ(topCheck(&text), 0);
      EXPECT_STREQ(text, "[top] V1.0.0.0\n[a] V1.0.0.0");
    });
  }
  for (std::thread &thread : threads) thread.join();
  EXPECT_EQ(calls, 1);
}

TEST(VersionCheck, LibrariesOfThisBuildFitTogether) {
  const char *text = nullptr;
  EXPECT_EQ(vorpane_check_version(&text), 0);
  EXPECT_STREQ(text, "[vorpane] V1.0.0.1539239\n[zqyra_utils] V2.0.0.1539371\n[npu] V1.0.0.1539409");
}

}  // namespace
