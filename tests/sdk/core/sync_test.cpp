/*
 * Shows that a stop request ends a thread's endless sleep with ECANCELED, while the caller's own
 * sleep runs out and returns 0.
 */
#include "sdk/core/sync.h"

#include <gtest/gtest.h>

#include "tests/support/stoppable_thread.h"

namespace {

TEST(SleepUnlessStopped, EndsByTheRequestAloneOfItsThread) {
  int status = 0;
  StoppableThread sleeper([&] { status = yra::sleepUnlessStopped(yra::kForever); });
  EXPECT_EQ(yra::sleepUnlessStopped(20), 0);
  EXPECT_FALSE(sleeper.ended());
  sleeper.stop();
  EXPECT_EQ(status, ECANCELED);
}

}  // namespace
