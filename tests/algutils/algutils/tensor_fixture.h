// What the tests of the tensor operations share: a utility handle, and a portable unit of their own for the codes of
// kernels, which a handle turns into -1.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/allocation_count.h"
#include "tests/support/data_types.h"
#include "tests/support/tensor.h"

using Values = std::vector<double>;
using Floats = std::vector<float>;
using Ints = std::vector<int>;

// A handle for the chip, with all its engines. The operation may begin with a unit of choice.
class ChipHandle {
 public:
  explicit ChipHandle(const char *operation = nullptr, const char *firstUnit = nullptr) {
    kepo_grv_platform_config_t config{};
    config.platform_type = 1;
    config.device_switch_set = 1;
    std::fill(std::begin(config.device_switch), std::end(config.device_switch), 1);
    zqyra_alg_utils_create_param_tag param{&config, "chip", nullptr, 0, 0, {}};
    EXPECT_EQ(ZQYRA_ALG_Utils_Create(&handle_, &param), 0);
    if (firstUnit) {
      EXPECT_EQ(ZQYRA_ALG_Utils_SetAccUnit(handle_, operation, firstUnit), 0);
    }
  }
  ~ChipHandle() { EXPECT_EQ(ZQYRA_ALG_Utils_Destroy(handle_), 0); }
  ChipHandle(const ChipHandle &) = delete;
  ChipHandle &operator=(const ChipHandle &) = delete;
  operator void *() const { return handle_; }

 private:
  void *handle_ = nullptr;
};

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

  // A part of the line in the log, and what makes a good call deserve it.
  template <class Call>
  struct Refusal {
    const char *text;
    std::function<void(Call &)> change;
  };
  // Where a result is given, the good call leaves rows in it, and each refusal none.
  template <class Call>
  void expectRefusals(const Call &good, int status, const std::vector<Refusal<Call>> &refusals,
                      kepo_matrix_t Call::*result = nullptr) {
    for (const auto &[text, change] : refusals) {
      SCOPED_TRACE(text);
      Call call = good;
      ASSERT_EQ(call.run(), 0) << log.take();
      change(call);
      log.take();
      EXPECT_EQ(call.run(), status);
      EXPECT_PRED_FORMAT2(testing::IsSubstring, text, log.take());
      int32_t start = 0, length = 0;
      if (result) KEPO_Matrix_GetActiveRange(call.*result, 0, &start, &length);
      EXPECT_EQ(length, 0);
    }
  }
  // The first floats of a row.
  static void expectRow(const Tensor &tensor, int row, const std::vector<float> &values) {
    for (int i = 0; i < static_cast<int>(values.size()); ++i) {
      EXPECT_NEAR(tensor.at({row, i}), values[i], 1e-5) << "row " << row << ", column " << i;
    }
  }
  // Of the active rows.
  template <class T = float>
  static std::vector<T> column(const Tensor &tensor, int index) {
    std::vector<T> values;
    for (int row = 0; row < tensor.activeRows(); ++row) values.push_back(tensor.at<T>({row, index}));
    return values;
  }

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

  // The call fetches what a device wrote into its inputs. Whichever call of the chip's services fails on the way, for
  // them or for the memory of the results, it answers -1 and no result has a row.
  template <class Call>
  static void expectAnnouncements(const std::vector<kepo_matrix_t> &inputs, const std::vector<kepo_matrix_t> &results,
                                  const Call &call) {
    ASSERT_EQ(call(), 0);
    for (uint32_t good = 0, failed = 1; failed != 0; ++good) {
      SCOPED_TRACE(good);
      for (const kepo_matrix_t input : inputs) ASSERT_EQ(KEPO_Matrix_Write_HW(input), 0);
      for (const kepo_matrix_t result : results) dropMemory(result);
      nvt_host::reset();
      nvt_host::failCalls(nullptr, good, UINT32_MAX);
      const int status = call();
      failed = nvt_host::failedCalls();
      nvt_host::reset();
      EXPECT_EQ(status, failed ? -1 : 0);
      for (const kepo_matrix_t result : results) EXPECT_EQ(yra::activeRange(result, 0).length == 0, failed != 0);
    }
    for (const kepo_matrix_t input : inputs) ASSERT_EQ(KEPO_Matrix_Read(input), 0);
    EXPECT_EQ(nvt_host::calls("hd_common_mem_flush_cache"), 0u);
  }
  // A matrix that was made anew in another size takes its memory at the next access.
  static void dropMemory(kepo_matrix_t matrix) {
    const Ints sizes(KEPO_Matrix_Sizes(matrix), KEPO_Matrix_Sizes(matrix) + KEPO_Matrix_Ndims(matrix));
    const uint32_t type = KEPO_Matrix_Type(matrix);
    ASSERT_EQ(KEPO_Matrix_ReCreate(matrix, 1, 1, 0, type, nullptr, nullptr), 0);
    ASSERT_EQ(KEPO_Matrix_ReCreate2(matrix, sizes.size(), sizes.data(), nullptr, type, nullptr, nullptr), 0);
  }

  DataTypes dataTypes;
  AlgLogCapture log;
  AlgUtilsUnitContext context;
  AlgUtilsACCUnit unit{&context};
  void *handle = nullptr;
  std::mt19937 random{1};
};
