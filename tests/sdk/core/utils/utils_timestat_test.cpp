/*
 * Checks a statistic that gathers costs into cycles of a fixed number of samples and keeps
 * minimum, maximum and average of the last few cycles. Each test creates the object once, feeds it
 * costs, and compares either the last finished cycle or the printed table. The fixture owns the
 * object and deletes it in TearDown, so a test has to call create.
 */
#include "sdk/core/utils/utils_timestat.h"

#include <gtest/gtest.h>

#include <initializer_list>

#include "tests/support/log_capture.h"

namespace {

class TimeStat : public testing::Test {
 protected:
  void create(uint32_t cycles, uint32_t samplesPerCycle, uint32_t print = 0) {
    const zqyra_utils_time_prm_s prm{cycles, samplesPerCycle, "schedule", print};
    ASSERT_EQ(ZQYRA_SDK_Utils_Time_Create(&time_, &prm), 0);
  }
  void TearDown() override { EXPECT_EQ(ZQYRA_SDK_Utils_Time_Delete(time_), 0); }

  void add(std::initializer_list<uint64_t> costs) {
    for (const uint64_t cost : costs) ASSERT_EQ(ZQYRA_SDK_Utils_Times_Process(time_, cost), 0);
  }

  void expectResult(uint64_t minimum, uint64_t maximum, double average) {
    zqyra_utils_time_result_s result{};
    ASSERT_EQ(ZQYRA_SDK_Utils_Time_GetResult(time_, &result), 0);
    EXPECT_EQ(result.minimum, minimum);
    EXPECT_EQ(result.maximum, maximum);
    EXPECT_DOUBLE_EQ(result.average, average);
  }

  // Splits the two outputs: the table of cycles goes to the log, which is cleared first, and the
  // lists of extremes go to standard output, which is returned.
  std::string print() {
    log_.clear();
    testing::internal::CaptureStdout();
    ZQYRA_SDK_Utils_Time_Print(time_);
    return testing::internal::GetCapturedStdout();
  }

  zqyra_utils_time_s *time_ = nullptr;
  LogCapture log_;
};

// With room for two cycles, 10, 20, 30 is the third and takes row 0 from 5, 9, 7. The single 40
// opens the next cycle at row 1, which still shows 1, 2, 3 until that cycle is full.
TEST_F(TimeStat, KeepsTheResultsOfTheLastCycles) {
  create(2, 3);
  add({5, 9});
  expectResult(0, 0, 0);
  add({7});
  expectResult(5, 9, 7);
  EXPECT_EQ(log_.all(), "");
  add({1, 2, 3, 10, 20, 30});
  expectResult(10, 30, 20);

  add({40});
  print();
  EXPECT_TRUE(log_.has("current cycle: 1, current frameId:1 3 frame per cycle")) << log_.all();
  EXPECT_TRUE(log_.has("|    0  [ 20.00]  [    30]  [    10]  ")) << "overwrote the first cycle";
  EXPECT_TRUE(log_.has("|    1  [  2.00]  [     3]  [     1]  "));
  EXPECT_TRUE(log_.has("|curr     [ 40.00]  [    40]  [    40]  "));
}

// 5 and 9 were each the largest so far and went into the first row only. 7 was not, so it opens
// the second row, where -1 marks the free places.
TEST_F(TimeStat, ASampleEntersOneListOfExtremesAtMost) {
  create(1, 100);
  add({5, 9, 7});
  EXPECT_EQ(print(),
            "[     9]  [     5]  [     0]  [     0]  [     0]  |\n"
            "[     7]  [    -1]  [    -1]  [    -1]  [    -1]  |\n");
}

// 10.0f / 3 differs from 10.0 / 3 by far more than EXPECT_DOUBLE_EQ allows.
TEST_F(TimeStat, AveragesInSinglePrecision) {
  create(1, 3);
  add({3, 3, 4});
  expectResult(3, 4, 10.0f / 3);
}

// The sum of 8000000000 and the larger cost both exceed 4294967295. The average of 4e9 is exact
// even in single precision.
TEST_F(TimeStat, AveragesSumsBeyond32Bits) {
  create(1, 2, 1);
  add({3000000000, 5000000000});
  expectResult(3000000000, 5000000000, 4e9);
  EXPECT_TRUE(log_.has(
      "schedule time cost(us):[cycle/avg/max/min/cur_cost][    0/4000000000.00/5000000000/3000000000/5000000000]"))
      << log_.all();
}

}  // namespace
