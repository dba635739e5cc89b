#include "sdk/core/osa/osa_que.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "sdk/core/core.h"
#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/osa/osa_time.h"
#include "tests/support/log_capture.h"
#include "tests/support/stoppable_thread.h"

namespace {

class OsaQue : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_EQ(ZQYRA_SDK_Osa_MutexInit(), 0);
    ASSERT_EQ(ZQYRA_SDK_Osa_QueInit(), 0);
  }
  void TearDown() override {
    EXPECT_EQ(ZQYRA_SDK_Osa_QueDeInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Osa_MutexDeInit(), 0);
  }

  static zqyra_osa_que_obj_s *make(uint32_t maxLen, const char *name = "que") {
    zqyra_osa_que_prm_s prm{maxLen, {}, 1};
    snprintf(prm.name, sizeof prm.name, "%s", name);
    zqyra_osa_que_obj_s *que = nullptr;
    EXPECT_EQ(ZQYRA_SDK_Osa_QueCreate(&que, &prm), 0);
    return que;
  }

  static void put(zqyra_osa_que_obj_s *que, std::vector<uint64_t> values) {
    for (uint64_t value : values) EXPECT_EQ(ZQYRA_SDK_Osa_QuePut(que, value, 0), 0);
  }

  // Takes all values, oldest first.
  static std::vector<uint64_t> drain(zqyra_osa_que_obj_s *que) {
    std::vector<uint64_t> values;
    for (uint64_t value = 0; ZQYRA_SDK_Osa_QueGet(que, &value, 0) == 0;) values.push_back(value);
    return values;
  }

  std::string table(zqyra_osa_que_obj_s *que) {
    zqyra_sdk_debug_prm_s request{};
    request.cmd = ZQYRA_SDK_DEBUG_PRINT;
    log_.clear();
    EXPECT_EQ(ZQYRA_SDK_Osa_QueDebug(que, &request), 0);
    return log_.all();
  }

  LogCapture log_;
};

using Values = std::vector<uint64_t>;

TEST_F(OsaQue, BothEndsKeepTheOrderAcrossTheRingsEdge) {
  zqyra_osa_que_obj_s *const que = make(3);
  uint64_t value = 7;
  for (int turn = 0; turn < 4; ++turn) {  // every turn begins at another slot
    put(que, {1, 2});
    EXPECT_EQ(ZQYRA_SDK_Osa_QuePutToHead(que, 3, 0), 0);
    EXPECT_EQ(ZQYRA_SDK_Osa_QuePutToHead(que, 4, 0), -1);

    uint64_t all[3] = {};
    uint32_t count = 0;
    EXPECT_EQ(ZQYRA_SDK_Osa_QuePeekAll(que, all, &count), 0);
    EXPECT_EQ(Values(all, all + count), (Values{3, 1, 2}));

    EXPECT_EQ(ZQYRA_SDK_Osa_QueGetFromTail(que, nullptr, 0), 0);
    put(que, {5});
    EXPECT_EQ(ZQYRA_SDK_Osa_QueGetFromTail(que, &value, 0), 0);
    EXPECT_EQ(value, 5u);
    EXPECT_EQ(drain(que), (Values{3, 1}));
  }
  EXPECT_EQ(ZQYRA_SDK_Osa_QueDelete(que), 0);
}

TEST_F(OsaQue, AnEmptyQueueGivesNothing) {
  zqyra_osa_que_obj_s *const que = make(2);
  uint64_t value = 7;
  uint32_t count = 7;
  EXPECT_EQ(ZQYRA_SDK_Osa_QuePeek(que, &value), -1);
  EXPECT_EQ(ZQYRA_SDK_Osa_QuePeekAll(que, &value, &count), -1);
  EXPECT_EQ(count, 0u);
  EXPECT_EQ(ZQYRA_SDK_Osa_QueGet(que, &value, 0), -1);
  EXPECT_EQ(value, 0u);

  const uint64_t start = ZQYRA_SDK_Osa_GetMonotonicMs();
  EXPECT_EQ(ZQYRA_SDK_Osa_QueGet(que, &value, 50), -2);
  EXPECT_GE(ZQYRA_SDK_Osa_GetMonotonicMs() - start, 49u);
  EXPECT_EQ(ZQYRA_SDK_Osa_QueDelete(que), 0);
}

TEST_F(OsaQue, ResetDropsTheValuesAndLetsPuttersIn) {
  zqyra_osa_que_obj_s *const que = make(2);
  put(que, {1, 2});
  std::vector<std::thread> putters;
  for (uint64_t value : {3, 4}) {
    putters.emplace_back([=] { EXPECT_EQ(ZQYRA_SDK_Osa_QuePut(que, value, 60000), 0); });
  }
  yra::sleepUnlessStopped(20);
  EXPECT_EQ(ZQYRA_SDK_Osa_QueReset(que), 0);
  for (std::thread &putter : putters) putter.join();
  EXPECT_EQ(ZQYRA_SDK_Osa_QueGetCount(que), 2u);
  for (uint64_t value : drain(que)) EXPECT_GE(value, 3u);
  EXPECT_EQ(ZQYRA_SDK_Osa_QueDelete(que), 0);
}

TEST_F(OsaQue, NoValueIsLostOrDoubledBetweenManyThreads) {
  zqyra_osa_que_obj_s *const que = make(4);
  constexpr uint64_t kThreads = 3, kEach = 5000;
  std::atomic<uint64_t> sum{0};
  std::vector<std::thread> threads;
  for (uint64_t t = 0; t < kThreads; ++t) {
    threads.emplace_back([&, t] {
      for (uint64_t i = 0; i < kEach; ++i) EXPECT_EQ(ZQYRA_SDK_Osa_QuePut(que, t * kEach + i, yra::kForever), 0);
    });
    threads.emplace_back([&, t] {
      for (uint64_t i = 0; i < kEach; ++i) {
        uint64_t value = 0;
        const int status = t == 0 ? ZQYRA_SDK_Osa_QueGetFromTail(que, &value, 60000)
                                  : ZQYRA_SDK_Osa_QueGet(que, &value, yra::kForever);
        EXPECT_EQ(status, 0);
        sum += value;
      }
    });
  }
  for (std::thread &thread : threads) thread.join();
  constexpr uint64_t kAll = kThreads * kEach;
  EXPECT_EQ(sum, kAll * (kAll - 1) / 2);
  EXPECT_EQ(ZQYRA_SDK_Osa_QueDelete(que), 0);
}

TEST_F(OsaQue, AStopRequestEndsWaitsAndLeavesTheQueueWhole) {
  zqyra_osa_que_obj_s *const empty = make(1), *const full = make(1);
  put(full, {1});
  uint64_t value = 7;
  int gotten = 0, putted = 0;
  StoppableThread getter([&] { gotten = ZQYRA_SDK_Osa_QueGet(empty, &value, yra::kForever); });
  StoppableThread putter([&] { putted = ZQYRA_SDK_Osa_QuePut(full, 2, 60000); });
  yra::sleepUnlessStopped(10);
  log_.clear();
  getter.stop();
  putter.stop();
  EXPECT_EQ(log_.all(), "");
  EXPECT_EQ(gotten, -1);
  EXPECT_EQ(putted, -1);
  EXPECT_EQ(drain(full), Values{1});
  put(empty, {3});
  EXPECT_EQ(drain(empty), Values{3});
  EXPECT_EQ(ZQYRA_SDK_Osa_QueDelete(empty), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_QueDelete(full), 0);
}

TEST_F(OsaQue, IsNotDeletedUnderAWaitingThread) {
  zqyra_osa_que_obj_s *const que = make(1);
  std::thread getter([&] {
    uint64_t value = 0;
    EXPECT_EQ(ZQYRA_SDK_Osa_QueGet(que, &value, yra::kForever), 0);
    EXPECT_EQ(value, 5u);
  });
  // One get, none done: the getter sleeps.
  while (table(que).find("|         1|         0|\033") == std::string::npos) yra::sleepUnlessStopped(1);
  EXPECT_EQ(ZQYRA_SDK_Osa_QueDelete(que), -1);
  put(que, {5});
  getter.join();
  EXPECT_EQ(ZQYRA_SDK_Osa_QueDelete(que), 0);
}

TEST_F(OsaQue, TableShowsWhatWentWrongInRed) {
  zqyra_osa_que_obj_s *const que = make(3);
  put(que, {1, 2, 3});
  EXPECT_EQ(ZQYRA_SDK_Osa_QuePut(que, 4, 0), -1);
  EXPECT_EQ(ZQYRA_SDK_Osa_QuePut(que, 4, 1), -2);
  EXPECT_EQ(ZQYRA_SDK_Osa_QuePutToHead(que, 4, 0), -1);  // not counted
  const std::string text = table(que);
  const std::string row =
      "|    3|\033[m    3\033[m|         5|         3|\033[0;32;31m         2(40%)\033[m|"
      "         0|         0|\033[m         0( 0%)\033[m|         2|         0|";
  EXPECT_NE(text.find(row), std::string::npos) << text;

  zqyra_sdk_debug_prm_s request{};
  request.cmd = ZQYRA_SDK_DEBUG_RESET;
  EXPECT_EQ(ZQYRA_SDK_Osa_QueDebug(que, &request), 0);
  EXPECT_NE(table(que).find("|         0|         0|\033[m         0( 0%)\033[m|"), std::string::npos);
  EXPECT_EQ(ZQYRA_SDK_Osa_QueDelete(que), 0);
}

TEST_F(OsaQue, TableKnowsHowFullAQueueShouldBe) {
  const struct {
    const char *name;
    uint32_t count;
    bool odd;
  } cases[] = {{"a_emptyQ", 4, false},    {"a_emptyQ", 3, true}, {"a_fullQ", 0, false}, {"a_fullQ", 4, true},
               {"fullQ_emptyQ", 0, true}, {"other", 4, false},   {"other", 0, false},   {"other", 1, true}};
  for (const auto &c : cases) {
    zqyra_osa_que_obj_s *const que = make(4, c.name);
    put(que, Values(c.count));
    char cell[64];
    snprintf(cell, sizeof cell, "|    4|%s%5d\033[m|", c.odd ? "\033[0;32;31m" : "\033[m", c.count);
    const std::string text = table(nullptr);
    EXPECT_NE(text.find(cell), std::string::npos) << c.name << ' ' << c.count << '\n' << text;
    EXPECT_EQ(ZQYRA_SDK_Osa_QueDelete(que), 0);
  }
}

TEST_F(OsaQue, MovesManyValuesAcrossTheRingsEndAsFarAsTheyFit) {
  zqyra_osa_que_obj_s *const que = make(4);
  char records[5];
  void *const in[] = {records, records + 1, records + 2, records + 3, records + 4}, *out[5] = {};
  uint64_t oldest = 0;
  EXPECT_EQ(yra::putMany(*que, in, 2), 2u);
  EXPECT_EQ(ZQYRA_SDK_Osa_QueGet(que, &oldest, 0), 0);
  EXPECT_EQ(yra::putMany(*que, in + 1, 4), 3u);
  EXPECT_EQ(yra::takeNewest(*que, out, 2), 2u);
  EXPECT_EQ(yra::takeNewest(*que, out + 2, 3), 2u);
  EXPECT_EQ(std::vector(out, out + 5), (std::vector<void *>{in[2], in[3], in[1], in[1], nullptr}));
  EXPECT_EQ(ZQYRA_SDK_Osa_QueDelete(que), 0);
}

TEST_F(OsaQue, RefusesWhatItCannotHold) {
  const zqyra_osa_que_prm_s none{0, "none", 0};
  zqyra_osa_que_obj_s *que = nullptr;
  EXPECT_EQ(ZQYRA_SDK_Osa_QueCreate(&que, &none), -1);
  EXPECT_TRUE(log_.has("ASSERT (ZQYRA_SDK_Osa_QueCreate|"));
  EXPECT_EQ(ZQYRA_SDK_Osa_QueGet(nullptr, nullptr, 0), -1);
}

}  // namespace
