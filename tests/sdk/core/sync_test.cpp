#include "sdk/core/sync.h"

#include <gtest/gtest.h>

#include <thread>

namespace {

TEST(SleepUnlessStopped, EndsByTheRequestAloneOfItsThread) {
  yra::StopRequest stop;
  std::atomic<bool> ended{false};
  int status = 0;
  std::thread sleeper([&] {
    yra::StopRequest::bind(&stop);
    status = yra::sleepUnlessStopped(yra::kForever);
    ended = true;
  });
  EXPECT_EQ(yra::sleepUnlessStopped(20), 0);
  EXPECT_FALSE(ended);
  while (!ended) {
    stop.request();
    yra::sleepUnlessStopped(1);
  }
  sleeper.join();
  EXPECT_EQ(status, ECANCELED);
}

}  // namespace
