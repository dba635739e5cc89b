/*
 * Checks how calls are counted and timed for each operation and unit, and how that reaches the
 * log. Fake units give the answers a test sets: tryAll goes on to the next unit after a failure,
 * while single asks one unit and keeps its answer. The handle's settings say after how many calls
 * the counts, and after how many the times, are logged; the units hold the counts. Taking the log
 * empties it, so lines must be taken in the order in which they arise. The stopwatch needs no
 * handle: a plain buffer holds its text and its sums.
 */
#include <gtest/gtest.h>

#include "algutils/include/inner/algutils/stopwatch.h"
#include "algutils/src/algutils/operation_vocabulary.h"
#include "tests/algutils/algutils/dispatch/fake_units.h"
#include "tests/support/alg_log_capture.h"

namespace {

int count(const std::string &text, const std::string &part) {
  int found = 0;
  // The search goes on one character further, not behind the match, so overlapping matches count
  // as well.
  for (size_t at = text.find(part); at != std::string::npos; at = text.find(part, at + 1)) ++found;
  return found;
}

TEST(Vocabulary, NamesAreSortedAndCoverAllIds) {
  std::string before;
  for (const OperationName &operation : s_op_name_to_id) {
    // Strictly less, so a name that occurs twice fails too.
    EXPECT_LT(before, operation.name);
    before = operation.name;
  }
  for (int opId = 0; opId < kOpIdCount; ++opId) EXPECT_EQ(findOperation(nameOfOperation(opId))->opId, opId);
  EXPECT_STREQ(nameOfOperation(29), "MatrixLutReisze");
  EXPECT_EQ(findOperation("fft"), nullptr);
}

TEST(RunStatistics, CallsAreCountedForTheUnitThatServedThem) {
  AlgLogCapture log;
  FakeHandle handle({ACC_UNIT_ARM, ACC_UNIT_C}, {"NOVATEK", 3});
  // In both calls of tryAll ARM refuses and C serves, which gives C=2. The single call is ARM's
  // and counts although it fails. Together they are three calls, the number after which the block
  // is logged.
  handle.unit(0).answer = [] { return -1; };
  EXPECT_EQ(handle.tryAll(), 0);
  EXPECT_EQ(handle.single(), -1);
  EXPECT_EQ(log.take(), "");
  EXPECT_EQ(handle.tryAll(), 0);
  const std::string block = log.take();
  EXPECT_NE(block.find("AlgUtils call statistics for handle fake\n"), std::string::npos) << block;
  EXPECT_NE(block.find("    Crc32 called 2 times: C=2, \n"), std::string::npos) << block;
  EXPECT_NE(block.find("    MedianBlur called 1 times: ARM=1, \n"), std::string::npos)
      << "of a single unit failures count too\n"
      << block;

  EXPECT_EQ(handle.get_accunit_run_stat("Crc32", "C"), 2);
  EXPECT_EQ(handle.get_accunit_run_stat("Crc32", "ARM"), 0);
  EXPECT_EQ(handle.get_accunit_run_stat(nullptr, nullptr), 3);
  EXPECT_EQ(handle.get_accunit_run_stat("CRC32", "C"), -1);
  EXPECT_NE(log.take().find("Failed to find operator CRC32\n"), std::string::npos);
  EXPECT_EQ(handle.get_accunit_run_stat(nullptr, "NVT_IVE"), -1);
  EXPECT_NE(log.take().find("Failed to find accunit NVT_IVE in handle fake\n"), std::string::npos);

  handle.unit(1).callStatistics[operation::MatrixResizeWithLut::id].calls = 1;
  // Both names of the operation add its one call to the two of Crc32: 2 + 1 + 1 = 4.
  EXPECT_EQ(handle.get_accunit_run_stat(nullptr, "C"), 4) << "an operation with two names counts twice";
  // The low 32 bits of 2^40 are all zero, so a sum merely cut to an int would lose it. The answer
  // stops at the largest int instead.
  handle.unit(1).callStatistics[0].calls = uint64_t{1} << 40;
  EXPECT_EQ(handle.get_accunit_run_stat(nullptr, nullptr), INT32_MAX);
}

TEST(RunStatistics, AreOffUnlessAsked) {
  AlgLogCapture log;
  {
    FakeHandle handle{ACC_UNIT_C};
    EXPECT_EQ(handle.tryAll(), 0);
    EXPECT_EQ(handle.unit(0).callStatistics[operation::CRC32::id].calls, 0u);
    EXPECT_EQ(handle.get_accunit_run_stat(nullptr, "C"), -1);
    EXPECT_NE(log.take().find("Runtime statistic is not enabled for fake\n"), std::string::npos);
  }
  EXPECT_EQ(log.take(), "");
}

TEST(RunStatistics, MeanTimeIsLoggedEverySoManyCallsAndForTheRestAtTheEnd) {
  AlgLogCapture log;
  {
    // Of six calls the first four give one line. The other two are reported when the handle is
    // destroyed, hence the inner scope.
    FakeHandle handle({ACC_UNIT_C}, {"NONE", 0, 4});
    for (int i = 0; i < 6; ++i) EXPECT_EQ(handle.tryAll(), 0);
    const std::string lines = log.take();
    EXPECT_EQ(count(lines, " in flush_run_statistic] Crc32 on C: avg = "), 1) << lines;
    EXPECT_NE(lines.find(" ms(4 times)\n"), std::string::npos) << lines;
  }
  const std::string lines = log.take();
  EXPECT_NE(lines.find(" in print_run_time_average] Crc32 on C: avg = "), std::string::npos) << lines;
  EXPECT_NE(lines.find(" ms(2 times)\n"), std::string::npos) << lines;
}

TEST(RunStatistics, CostOfEachCallIsThatOfTheWinner) {
  AlgLogCapture log;
  FakeHandle handle({ACC_UNIT_ARM, ACC_UNIT_C}, {"NOVATEK", 0, 1});
  handle.unit(0).answer = [] {
    // ARM spends 50 ms before it gives up. A cost below 40 ms shows that this time is not charged
    // to C.
    const timespec pause{0, 50'000'000};
    nanosleep(&pause, nullptr);
    return -1;
  };
  EXPECT_EQ(handle.tryAll(), 0);
  const std::string line = log.take();
  double real = 0;
  const size_t cost = line.find("Crc32 on C cost: real: ");
  ASSERT_NE(cost, std::string::npos) << line;
  EXPECT_EQ(sscanf(line.c_str() + cost, "Crc32 on C cost: real: %lf ms, proc: ", &real), 1);
  EXPECT_LT(real, 40);
}

TEST(Stopwatch, KeepsItsSumsInTheBuffer) {
  alignas(16) char buffer[320] = {};
  clock_start(buffer, sizeof buffer);
  EXPECT_STREQ(buffer, "clock started");
  clock_stop(buffer, sizeof buffer);
  double real = -1, process = -1, thread = -1;
  EXPECT_EQ(sscanf(buffer, "real: %lf ms, proc: %lf ms, thrd: %lf ms", &real, &process, &thread), 3) << buffer;
  EXPECT_GE(real, 0);

  clock_report(buffer, sizeof buffer);
  EXPECT_EQ(std::string(buffer).rfind("[Total] real: ", 0), 0u) << buffer;
  clock_count(buffer, sizeof buffer);
  clock_count(buffer, sizeof buffer);
  clock_report(buffer, sizeof buffer);
  double total = -1, average = -1;
  EXPECT_EQ(
      sscanf(buffer, "[Total(2)] real: %lf ms, proc: %*f ms, thrd: %*f ms, [Average] real: %lf", &total, &average), 2)
      << buffer;
  // Both numbers are printed with six decimals. Rounding shifts the average by up to 0.5e-6 and
  // half the total by up to 0.25e-6, which stays within the tolerance.
  EXPECT_NEAR(average, total / 2, 1e-6);
  clock_reset(buffer, sizeof buffer);
  EXPECT_STREQ(buffer, "clock reset");
  clock_report(buffer, sizeof buffer);
  EXPECT_STREQ(buffer, "[Total] real: 0.000000 ms, proc: 0.000000 ms, thrd: 0.000000 ms");
}

TEST(Stopwatch, NeverLeavesItsBuffer) {
  for (const int length : {1, 16, 100, 128, 143, 144, 160, 320}) {
    // Sixteen marks on either side of the buffer show a write before its start or past its end.
    std::vector<char> buffer(length + 32, '#');
    clock_start(buffer.data() + 16, length);
    clock_stop(buffer.data() + 16, length);
    for (int i = 0; i < 16; ++i) {
      EXPECT_EQ(buffer[i], '#') << length;
      EXPECT_EQ(buffer[16 + length + i], '#') << length;
    }
    if (length == 100) {
      EXPECT_STREQ(buffer.data() + 16, "buffer is small");
    }
  }
  char untouched = '#';
  // With a length of 0 not even a terminating zero may be written.
  clock_start(&untouched, 0);
  EXPECT_EQ(untouched, '#');
}

}  // namespace
