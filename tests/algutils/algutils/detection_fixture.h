// What the tests of detection operations share: a utility handle with the portable unit, and tables of refusals.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <random>
#include <vector>

#include "algutils/include/zqyra_alg_utils.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/data_types.h"
#include "tests/support/tensor.h"

class DetectionTest : public testing::Test {
 protected:
  DetectionTest() {
    kepo_grv_platform_config_t config{};
    const zqyra_alg_utils_create_param_tag param{&config, "detection", nullptr, 0, 0, {}};
    EXPECT_EQ(ZQYRA_ALG_Utils_Create(&handle_, &param), 0);
  }
  ~DetectionTest() override { EXPECT_EQ(ZQYRA_ALG_Utils_Destroy(handle_), 0); }

  // A part of the line in the log, and what makes a good call deserve it.
  template <class Call>
  struct Refusal {
    const char *text;
    std::function<void(Call &)> change;
  };
  template <class Call>
  void expectRefusals(const Call &good, int status, const std::vector<Refusal<Call>> &refusals) {
    for (const auto &refusal : refusals) {
      Call call = good;
      ASSERT_EQ(call.run(), 0) << log_.take();
      refusal.change(call);
      log_.take();
      EXPECT_EQ(call.run(), status) << refusal.text;
      const std::string lines = log_.take();
      EXPECT_NE(lines.find(refusal.text), std::string::npos) << refusal.text << " in " << lines;
    }
  }

  const DataTypes services_;
  AlgLogCapture log_;
  void *handle_ = nullptr;
};
