// After a failure of the ARM unit the portable one gets the whole batch, and must not repeat what was done in place.
#include "tests/algutils/algutils/arm/twins.h"

namespace {

// Whichever single call of the chip's services fails, both matrices are worked on once.
template <class Call>
void expectDoneOnce(Twins &fixture, uint32_t type, const Floats &before, const Values &after, const Call &call) {
  for (uint32_t good = 0, failed = 1; failed != 0; ++good) {
    Tensor first({1, 4}, before, type), second({1, 4}, before, type);
    kepo_matrix_t batch[] = {first, second};
    for (const kepo_matrix_t matrix : batch) {
      ASSERT_EQ(KEPO_Matrix_Read_HW(matrix), 0);
      ASSERT_EQ(KEPO_Matrix_Write_HW(matrix), 0);
    }
    nvt_host::reset();
    nvt_host::failCalls(nullptr, good);
    EXPECT_TRUE(call(fixture.arm, batch) == 0 || call(fixture.unit, batch) == 0);
    failed = nvt_host::failedCalls();
    nvt_host::reset();
    EXPECT_TRUE(good > 0 || failed != 0);
    EXPECT_EQ(first.stored(), after) << good;
    EXPECT_EQ(second.stored(), after) << good;
  }
}

TEST_F(Twins, AFailureInTheMiddleOfABatchRepeatsNothingInPlace) {
  expectDoneOnce(*this, KEPO_MATRIX_8U, {9, 0, 0, 0}, {9, 9, 0, 0}, [](auto &on, kepo_matrix_t *batch) {
    zqyra_alg_utils_dilate_erode_param_tag ctrl{nullptr, 3, 1, -1, -1, 0, {}};
    return on.DilateErode(batch, 2, batch, &ctrl, 1);
  });
  expectDoneOnce(*this, KEPO_MATRIX_32F, {200, 0, 0, 0}, {1, 0, 0, 0}, [](auto &on, kepo_matrix_t *batch) {
    return on.Approximate_SoftMax(batch, 2, batch, 1, ZQYRA_ALG_UTILS_SOFTMAX_APPRO_N256);
  });
}

}  // namespace
