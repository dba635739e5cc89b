// What the tests of the tensor operations share: a utility handle, and a portable unit of their own for the codes of
// kernels, which a handle turns into -1.
#pragma once

#include <gtest/gtest.h>

#include <random>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/allocation_count.h"
#include "tests/support/data_types.h"
#include "tests/support/tensor.h"

using Values = std::vector<double>;

struct TensorFixture : testing::Test {
  static constexpr float kInfinity = std::numeric_limits<float>::infinity();
  static constexpr float kNan = std::numeric_limits<float>::quiet_NaN();

  TensorFixture() {
    kepo_grv_platform_config_t config{};
    zqyra_alg_utils_create_param_tag param{&config, "tensors", nullptr, 0, 0, {}};
    EXPECT_EQ(ZQYRA_ALG_Utils_Create(&handle, &param), 0);
  }
  ~TensorFixture() override { EXPECT_EQ(ZQYRA_ALG_Utils_Destroy(handle), 0); }

  // The condition for which an entry point has refused a call.
  std::string refusal(int status) {
    const std::string condition = log.failedCheck();
    return status == -2 ? condition : "status " + std::to_string(status);
  }
  bool logged(const std::string &text) { return log.take().find(text) != std::string::npos; }

  // 0, 1, 2 ... in the order of the indices, and again from 0 at the period.
  static void number(Tensor &tensor, int period = 1 << 24) {
    int next = 0;
    tensor.forEach([&](const Tensor::Index &index) { tensor.set(index, next++ % period); });
  }
  // Whole numbers.
  void scatter(Tensor &tensor, int low, int high) {
    std::uniform_int_distribution<int> values(low, high);
    tensor.forEach([&](const Tensor::Index &index) { tensor.set(index, values(random)); });
  }
  // What a broken network gives.
  void spoil(Tensor &tensor) {
    const float values[] = {kNan, kInfinity, -kInfinity, 3e38f, -3e38f, 3e9f, -3e9f, 1e-42f, 0, 1, -2.5f, 70};
    tensor.forEach([&](const Tensor::Index &index) { tensor.set(index, values[random() % std::size(values)]); });
  }

  // The call succeeds, and the second time takes neither heap nor memory of the chip.
  template <class Call>
  static void expectNoAllocationOnceWarm(const Call &call) {
    ASSERT_EQ(call(), 0);
    const auto blocksTaken = [] {
      return nvt_host::calls("hd_common_mem_alloc") + nvt_host::calls("hd_common_mem_get_block");
    };
    const uint32_t blocks = blocksTaken();
    const int allocations = allocationCount();
    ASSERT_EQ(call(), 0);
    EXPECT_EQ(allocationCount(), allocations);
    EXPECT_EQ(blocksTaken(), blocks);
  }

  DataTypes dataTypes;
  AlgLogCapture log;
  AlgUtilsUnitContext context;
  AlgUtilsACCUnit unit{&context};
  void *handle = nullptr;
  std::mt19937 random{1};
};
