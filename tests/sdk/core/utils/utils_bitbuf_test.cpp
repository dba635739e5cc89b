/*
 * Moves buffers from the empty queues to the full queue and back, singly and in lists. Each test
 * starts with three empty queues, numbered 0 to 2, and one full queue, created with a depth of 4.
 * offer() marks a buffer with its queue before putting it, because the module returns a buffer by
 * the number stored in it. The fixture starts mutexes and queues before the module and stops them
 * after it.
 */
#include "sdk/core/utils/utils_bitbuf.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstring>

#include "sdk/core/core.h"
#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/osa/osa_que.h"
#include "tests/support/log_capture.h"

namespace {

struct Buffer {
  uint8_t data[68];
  // Follows 68 bytes of data, where the module looks for the number of the queue that the buffer
  // returns to.
  uint32_t home;
};

class BitBuf : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_EQ(ZQYRA_SDK_Osa_MutexInit(), 0);
    ASSERT_EQ(ZQYRA_SDK_Osa_QueInit(), 0);
    ASSERT_EQ(ZQYRA_SDK_Utils_BitBufInit(), 0);
    zqyra_utils_bitbuf_prm_s prm{};
    prm.emptyQueues = 3;
    prm.depth = 4;
    strcpy(prm.name, "bb");
    ASSERT_EQ(ZQYRA_SDK_Utils_BitBufCreate(&bitbuf_, &prm), 0);
  }
  void TearDown() override {
    EXPECT_EQ(ZQYRA_SDK_Utils_BitBufDelete(bitbuf_), 0);
    EXPECT_EQ(ZQYRA_SDK_Utils_BitBufDeInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Osa_QueDeInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Osa_MutexDeInit(), 0);
  }

  // Puts buffers into the empty queue.
  void offer(uint32_t queue, std::initializer_list<Buffer *> buffers) {
    for (Buffer *buffer : buffers) {
      buffer->home = queue;
      ASSERT_EQ(ZQYRA_SDK_Utils_BitBufPutEmptyBuf(bitbuf_, buffer), 0);
    }
  }

  LogCapture log_;
  zqyra_utils_bitbuf_s *bitbuf_ = nullptr;
  Buffer a_{}, b_{}, c_{};
};

TEST_F(BitBuf, BuffersGoBackWhereTheyCameFrom) {
  offer(2, {&a_});
  offer(0, {&b_, &c_});
  zqyra_utils_bitbuf_list_s list{};
  EXPECT_EQ(ZQYRA_SDK_Utils_BitBufGetEmpty(bitbuf_, &list, 0, 0), 0);
  EXPECT_EQ(list.count, 2u);
  ASSERT_EQ(ZQYRA_SDK_Utils_BitBufGetEmptyBuf(bitbuf_, &list.buffers[list.count++], 2, 0), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_BitBufPutFull(bitbuf_, &list), 0);

  EXPECT_EQ(ZQYRA_SDK_Utils_BitBufPeekFull(bitbuf_), &b_);
  zqyra_utils_bitbuf_list_s full{};
  EXPECT_EQ(ZQYRA_SDK_Utils_BitBufGetFull(bitbuf_, &full, 0), 0);
  EXPECT_EQ(full.count, 3u);
  EXPECT_EQ(ZQYRA_SDK_Utils_BitBufPutEmpty(bitbuf_, &full), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_BitBufPeekEmpty(bitbuf_, 0), &b_);
  EXPECT_EQ(ZQYRA_SDK_Utils_BitBufPeekEmpty(bitbuf_, 1), nullptr);
  EXPECT_EQ(ZQYRA_SDK_Utils_BitBufPeekEmpty(bitbuf_, 2), &a_);
}

TEST_F(BitBuf, TakesWhatComesInTime) {
  offer(1, {&a_, &b_});
  zqyra_utils_bitbuf_list_s list{};
  list.count = 5;
  const auto start = std::chrono::steady_clock::now();
  // Two buffers do not fill the list, so the call waits out its 50 ms and still succeeds. The
  // count of 5 handed in is overwritten.
  EXPECT_EQ(ZQYRA_SDK_Utils_BitBufGetEmpty(bitbuf_, &list, 1, 50), 0);
  EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(50));
  EXPECT_EQ(list.count, 2u);

  EXPECT_EQ(ZQYRA_SDK_Utils_BitBufGetEmpty(bitbuf_, &list, 1, 0), 0);
  EXPECT_EQ(list.count, 0u);
  void *buffer = &a_;
  // With nothing there, the call for a single buffer fails and clears the pointer, whereas the
  // list call above succeeded with a count of 0.
  EXPECT_EQ(ZQYRA_SDK_Utils_BitBufGetFullBuf(bitbuf_, &buffer, 0), -1);
  EXPECT_EQ(buffer, nullptr);
}

TEST_F(BitBuf, KeepsWhatAFullQueueRefuses) {
  Buffer d{}, e{}, f{};
  zqyra_utils_bitbuf_list_s list{{&a_, &b_, &c_, &d, &e, &f}, 6};
  // The full queue takes the first four; e and f move to the front of the list, ready for another
  // try.
  EXPECT_EQ(ZQYRA_SDK_Utils_BitBufPutFull(bitbuf_, &list), -1);
  ASSERT_EQ(list.count, 2u);
  EXPECT_EQ(list.buffers[0], &e);
  EXPECT_EQ(list.buffers[1], &f);
  EXPECT_EQ(ZQYRA_SDK_Utils_BitBufPutFullBuf(bitbuf_, &e), -1);
  EXPECT_TRUE(log_.has(": ZQYRA_SDK_Utils_BitBufPutFullBuf()failed !!!"));
}

TEST_F(BitBuf, RefusesWhatIsOutOfRange) {
  zqyra_utils_bitbuf_list_s list{{&a_, &b_}, 2};
  // Queue numbers end at 2. a_ is valid by itself, but the whole list is checked before the first
  // buffer is put.
  b_.home = 3;
  EXPECT_EQ(ZQYRA_SDK_Utils_BitBufPutEmpty(bitbuf_, &list), -1);
  EXPECT_EQ(ZQYRA_SDK_Utils_BitBufPeekEmpty(bitbuf_, 0), nullptr) << "nothing is put when one buffer has no queue";
  EXPECT_EQ(ZQYRA_SDK_Utils_BitBufGetEmpty(bitbuf_, &list, 3, 0), -1);
  list.count = 129;
  EXPECT_EQ(ZQYRA_SDK_Utils_BitBufGetFull(bitbuf_, &list, 10), -1);
  EXPECT_EQ(ZQYRA_SDK_Utils_BitBufPutFull(bitbuf_, &list), -1);
}

TEST_F(BitBuf, ItsQueuesAppearInTheTable) {
  zqyra_sdk_debug_prm_s request{};
  request.cmd = ZQYRA_SDK_DEBUG_PRINT;
  EXPECT_EQ(ZQYRA_SDK_Osa_QueDebug(nullptr, &request), 0);
  for (const char *name : {"bb_emptyQ 0", "bb_emptyQ 2", "bb_fullQ"}) EXPECT_TRUE(log_.has(name)) << log_.all();
}

}  // namespace
