#include "sdk/core/osa/osa_mutex.h"

#include <gtest/gtest.h>

#include <thread>

#include "sdk/core/core.h"
#include "tests/support/log_capture.h"

namespace {

class OsaMutex : public testing::Test {
 protected:
  void SetUp() override { ASSERT_EQ(ZQYRA_SDK_Osa_MutexInit(), 0); }
  void TearDown() override { EXPECT_EQ(ZQYRA_SDK_Osa_MutexDeInit(), 0); }

  static zqyra_osa_mutex_obj_s *make(const char *name, uint32_t statFlag) {
    zqyra_osa_mutex_prm_s prm{};
    snprintf(prm.name, sizeof prm.name, "%s", name);
    prm.statFlag = statFlag;
    zqyra_osa_mutex_obj_s *mutex = nullptr;
    EXPECT_EQ(ZQYRA_SDK_Osa_MutexCreate(&mutex, &prm), 0);
    return mutex;
  }

  LogCapture log_;
};

TEST_F(OsaMutex, TableShowsAHeldMutexInRed) {
  zqyra_osa_mutex_obj_s *const free = make("free", 5);
  zqyra_osa_mutex_obj_s *const held = make("held", 1);
  zqyra_osa_mutex_obj_s *const uncounted = make("uncounted", 0);
  for (auto *mutex : {free, held, uncounted}) ZQYRA_SDK_Osa_MutexLock(mutex);
  ZQYRA_SDK_Osa_MutexUnlock(free);

  zqyra_sdk_debug_prm_s request{};
  request.cmd = ZQYRA_SDK_DEBUG_PRINT;
  log_.clear();
  EXPECT_EQ(ZQYRA_SDK_Osa_MutexDebug(nullptr, &request), 0);
  EXPECT_TRUE(log_.has("| 1|     1|\033[m     1\033[m|")) << log_.all();
  EXPECT_TRUE(log_.has("| 1|     1|\033[0;32;31m     0\033[m|")) << log_.all();
  EXPECT_TRUE(log_.has("| 0|     0|\033[m     0\033[m|")) << log_.all();

  ZQYRA_SDK_Osa_MutexUnlock(held);
  ZQYRA_SDK_Osa_MutexUnlock(uncounted);
  for (auto *mutex : {free, held, uncounted}) EXPECT_EQ(ZQYRA_SDK_Osa_MutexDelete(mutex), 0);
}

TEST_F(OsaMutex, RefusesToDeleteALockedMutex) {
  zqyra_osa_mutex_obj_s *const mutex = make("busy", 1);
  ZQYRA_SDK_Osa_MutexLock(mutex);
  EXPECT_EQ(ZQYRA_SDK_Osa_MutexDelete(mutex), EBUSY);
  EXPECT_TRUE(log_.has("delete busy failed by 16[EBUSY:16 EAGAIN:11] lock[1] unlock[0]")) << log_.all();
  ZQYRA_SDK_Osa_MutexUnlock(mutex);
  EXPECT_EQ(ZQYRA_SDK_Osa_MutexDelete(mutex), 0);
}

TEST_F(OsaMutex, StopNamesWhatIsStillAlive) {
  zqyra_osa_mutex_obj_s *const mutex = make(std::string(200, 'x').c_str(), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_MutexDeInit(), -1);
  EXPECT_TRUE(log_.has("(ZQYRA_SDK_Osa_MutexPrintObjName|")) << log_.all();
  EXPECT_TRUE(log_.has(" obj name:" + std::string(127, 'x') + "\n")) << log_.all();

  EXPECT_EQ(ZQYRA_SDK_Osa_MutexInit(), 0);
  EXPECT_EQ(ZQYRA_SDK_Osa_MutexDelete(mutex), 0);
}

TEST(OsaMutexStopped, CreateAsksForTheStart) {
  LogCapture log;
  zqyra_osa_mutex_prm_s prm{};
  zqyra_osa_mutex_obj_s *mutex = nullptr;
  EXPECT_EQ(ZQYRA_SDK_Osa_MutexCreate(&mutex, &prm), -1);
  EXPECT_TRUE(log.has("Call ZQYRA_SDK_Init First"));
  EXPECT_TRUE(log.has("[zqyra_utils] ASSERT (ZQYRA_SDK_Osa_MutexCreate|"));
}

TEST(OsaAtomic, CountsInTheCallersStorage) {
  zqyra_osa_atomic_t storage = 0;
  zqyra_osa_atomic_prm_s prm{};
  prm.initial = 7;
  prm.storage = &storage;
  zqyra_osa_atomic_t *counter = nullptr;
  ASSERT_EQ(ZQYRA_SDK_Osa_AtomicCreate(&counter, &prm), 0);
  EXPECT_EQ(counter, &storage);
  EXPECT_EQ(ZQYRA_SDK_Osa_AtomicGet(counter), 7u);
  EXPECT_EQ(ZQYRA_SDK_Osa_AtomicAdd(counter), 8u);
  storage = 0;
  EXPECT_EQ(ZQYRA_SDK_Osa_AtomicDec(counter), 0xFFFFFFFFu);
}

}  // namespace
