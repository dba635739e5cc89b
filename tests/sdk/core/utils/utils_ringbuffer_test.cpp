#include "sdk/core/utils/utils_ringbuffer.h"

#include <gtest/gtest.h>

#include <random>
#include <thread>
#include <vector>

#include "sdk/core/osa/osa_mutex.h"
#include "tests/support/log_capture.h"

namespace {

class RingBuffer : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_EQ(ZQYRA_SDK_Osa_MutexInit(), 0);
    ASSERT_EQ(ZQYRA_SDK_Utils_RingBuffer_Init(), 0);
    const zqyra_utils_ringbuf_prm_s prm{memory_.data(), static_cast<uint32_t>(memory_.size()), "bytes"};
    ASSERT_EQ(ZQYRA_SDK_Utils_RingBuffer_Create(&ring_, &prm), 0);
  }
  void TearDown() override {
    EXPECT_EQ(ZQYRA_SDK_Utils_RingBuffer_Delete(ring_), 0);
    EXPECT_EQ(ZQYRA_SDK_Utils_RingBufferDeInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Osa_MutexDeInit(), 0);
  }

  // Acquire a block and tell where it starts; -1: refused.
  long write(uint32_t length) { return offset(ZQYRA_SDK_Utils_RingBuffer_Wacquire(ring_, length)); }
  long read(uint32_t length) { return offset(ZQYRA_SDK_Utils_RingBuffer_Racquire(ring_, &length)); }
  int written(uint32_t length) { return ZQYRA_SDK_Utils_RingBuffer_Wrelease(ring_, length); }
  int consumed(uint32_t length) { return ZQYRA_SDK_Utils_RingBuffer_Rrelease(ring_, length); }

  bool stateHas(const char *text) {
    log_.clear();
    ZQYRA_SDK_Utils_RingBuffer_PrintInfo(ring_);
    return log_.has(text);
  }

  std::vector<uint8_t> memory_ = std::vector<uint8_t>(100);
  zqyra_utils_ringbuf_s *ring_ = nullptr;
  LogCapture log_;

 private:
  long offset(void *block) { return block ? static_cast<uint8_t *>(block) - memory_.data() : -1; }
};

TEST_F(RingBuffer, StartsOverWhenEmpty) {
  EXPECT_EQ(write(60), 0);
  EXPECT_EQ(written(60), 0);
  EXPECT_EQ(read(60), 0);
  EXPECT_EQ(consumed(60), 0);
  EXPECT_EQ(write(80), 0);
}

TEST_F(RingBuffer, CutsOffTheEndUntilTheReaderHasLeftIt) {
  write(70);
  written(70);
  read(50);
  consumed(50);
  EXPECT_EQ(write(51), -1) << "fits neither behind nor before the unread bytes";
  EXPECT_EQ(write(40), 0);
  EXPECT_TRUE(stateHas("availSize  :70\n")) << log_.all();
  written(40);

  uint32_t tooMuch = 30;
  EXPECT_EQ(ZQYRA_SDK_Utils_RingBuffer_Racquire(ring_, &tooMuch), nullptr) << "60 bytes, but 20 in one piece";
  EXPECT_EQ(tooMuch, 0u);
  EXPECT_EQ(read(20), 50);
  consumed(20);
  EXPECT_TRUE(stateHas("availSize  :100\n")) << log_.all();
  EXPECT_EQ(write(60), 40);
}

TEST_F(RingBuffer, GivesBackWhatIsNotReleased) {
  write(30);
  EXPECT_EQ(written(10), 0);
  EXPECT_TRUE(stateHas("Writer -> acqPtr[10] acqSize[0] relPtr[10] relSize[10]")) << log_.all();
  write(30);
  EXPECT_EQ(written(31), -1) << "cancels the whole block";
  EXPECT_TRUE(stateHas("Writer -> acqPtr[10] acqSize[0] relPtr[10] relSize[10]")) << log_.all();

  EXPECT_EQ(read(8), 0);
  EXPECT_EQ(consumed(3), 0);
  EXPECT_EQ(read(7), 3);
  EXPECT_EQ(consumed(8), -1);
  EXPECT_TRUE(stateHas("Reader -> acqPtr[3] acqSize[0] relPtr[3] relSize[93]")) << log_.all();
  EXPECT_TRUE(log_.has("Count   -> writer [2, 1, 2] reader [2, 1, 2]")) << log_.all();
}

TEST_F(RingBuffer, OneBlockPerSideAtATime) {
  write(100);
  EXPECT_EQ(write(1), -1);
  EXPECT_TRUE(log_.has("Pls Wait last write acquire done!"));
  EXPECT_TRUE(log_.has("Can't Get Free Mem!"));
  EXPECT_EQ(read(1), -1) << "nothing released yet";
  written(100);
  read(1);
  EXPECT_EQ(read(1), -1);
  EXPECT_TRUE(log_.has("Pls wait last acquire done!"));
}

// Whatever the lengths, and however much of each block is given back, the reader sees the writer's bytes in order.
TEST_F(RingBuffer, ByteStreamBetweenTwoThreads) {
  constexpr uint32_t kBytes = 200000;
  std::thread writer([&] {
    std::mt19937 random(1);
    for (uint32_t sent = 0; sent < kBytes;) {
      const uint32_t length = 1 + random() % 60;
      auto *const block = static_cast<uint8_t *>(ZQYRA_SDK_Utils_RingBuffer_Wacquire(ring_, length));
      if (!block) {
        std::this_thread::yield();
        continue;
      }
      const uint32_t used = random() % (length + 1);
      for (uint32_t i = 0; i < length; ++i) block[i] = i < used ? (sent + i) % 251 : 255;
      ZQYRA_SDK_Utils_RingBuffer_Wrelease(ring_, used);
      sent += used;
    }
  });

  std::mt19937 random(2);
  uint32_t wrong = 0;
  for (uint32_t received = 0; received < kBytes;) {
    uint32_t length = 1 + random() % 10;
    const auto *block = static_cast<uint8_t *>(ZQYRA_SDK_Utils_RingBuffer_Racquire(ring_, &length));
    if (!block) {
      length = 1;
      block = static_cast<uint8_t *>(ZQYRA_SDK_Utils_RingBuffer_Racquire(ring_, &length));
    }
    if (!block) {
      std::this_thread::yield();
      continue;
    }
    const uint32_t used = random() % (length + 1);
    for (uint32_t i = 0; i < used; ++i) wrong += block[i] != (received + i) % 251;
    ZQYRA_SDK_Utils_RingBuffer_Rrelease(ring_, used);
    received += used;
  }
  writer.join();
  EXPECT_EQ(wrong, 0u);
}

TEST_F(RingBuffer, DeletesARingOnce) {
  zqyra_utils_ringbuf_s *other = nullptr;
  const zqyra_utils_ringbuf_prm_s prm{memory_.data(), 10, "other"};
  ASSERT_EQ(ZQYRA_SDK_Utils_RingBuffer_Create(&other, &prm), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_RingBuffer_Delete(other), 0);
  EXPECT_FALSE(log_.has("Invalid handle!"));
  EXPECT_EQ(ZQYRA_SDK_Utils_RingBuffer_Delete(other), 0);
  EXPECT_TRUE(log_.has("Invalid handle!"));
}

}  // namespace
