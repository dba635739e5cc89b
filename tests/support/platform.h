// The chip's services for a test, on the stand-in. A test that leaves something taken fails.
#pragma once

#include <gtest/gtest.h>

#include "platform/host/nvt_host.h"
#include "platform/novatek/startup.h"

class Platform {
 public:
  Platform() {
    nvt_host::reset();
    EXPECT_EQ(IT_SDK_Init(), 0);
  }
  ~Platform() {
    nvt_host::reset();
    EXPECT_EQ(IT_SDK_DeInit(), 0);
  }
  Platform(const Platform &) = delete;
  Platform &operator=(const Platform &) = delete;
};
