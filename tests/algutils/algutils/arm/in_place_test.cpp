// After a failure of the ARM unit the portable one gets the whole batch, and must not repeat what was done in place.
#include "tests/algutils/algutils/arm/twins.h"

namespace {

// Whichever single call of the chip's services fails, both matrices are worked on once.
template <class Call>
void expectDoneOnce(Twins &fixture, uint32_t type, const Floats &before, const Values &after, const Call &call,
                    const std::vector<kepo_matrix_t> &results = {}) {
  // good is the number of calls let through before the failure, so it moves from the first call to
  // the last. The loop ends with the round in which no call failed.
  for (uint32_t good = 0, failed = 1; failed != 0; ++good) {
    Tensor first({1, 4}, before, type), second({1, 4}, before, type);
    kepo_matrix_t batch[] = {first, second};
    for (const kepo_matrix_t matrix : batch) {
      ASSERT_EQ(KEPO_Matrix_Read_HW(matrix), 0);
      ASSERT_EQ(KEPO_Matrix_Write_HW(matrix), 0);
    }
    // An earlier round may have given the results memory. Without it they must take it again, so
    // that step can fail in this round too.
    for (const kepo_matrix_t result : results) Twins::dropMemory(result);
    nvt_host::reset();
    nvt_host::failCalls(nullptr, good);
    // The portable unit runs only when the ARM unit returned non-zero, and then on the same two
    // matrices.
    EXPECT_TRUE(call(fixture.arm, batch) == 0 || call(fixture.unit, batch) == 0);
    failed = nvt_host::failedCalls();
    nvt_host::reset();
    // With good = 0 a failure has to occur, otherwise the loop would end after one round without
    // having tested one.
    EXPECT_TRUE(good > 0 || failed != 0);
    EXPECT_EQ(first.stored(), after) << good;
    EXPECT_EQ(second.stored(), after) << good;
  }
}

TEST_F(Twins, AFailureInTheMiddleOfABatchRepeatsNothingInPlace) {
  // The maximum over three neighbours spreads the 9 by one place. Done twice it would give 9, 9,
  // 9, 0.
  expectDoneOnce(*this, KEPO_MATRIX_8U, {9, 0, 0, 0}, {9, 9, 0, 0}, [](auto &on, kepo_matrix_t *batch) {
    zqyra_alg_utils_dilate_erode_param_tag ctrl{nullptr, 3, 1, -1, -1, 0, {}};
    return on.DilateErode(batch, 2, batch, &ctrl, 1);
  });
  // A second softmax over 1, 0, 0, 0 would give about 0.48 and three times 0.17.
  expectDoneOnce(*this, KEPO_MATRIX_32F, {200, 0, 0, 0}, {1, 0, 0, 0}, [](auto &on, kepo_matrix_t *batch) {
    return on.Approximate_SoftMax(batch, 2, batch, 1, ZQYRA_ALG_UTILS_SOFTMAX_APPRO_N256);
  });
  // The batch is both sources and the destination, so one addition doubles the numbers and a
  // second would make them 4, 8, 12, 16.
  expectDoneOnce(*this, KEPO_MATRIX_8U, {1, 2, 3, 4}, {2, 4, 6, 8}, [](auto &on, kepo_matrix_t *batch) {
    zqyra_alg_utils_arithmetic_param_tag ctrl{ZQYRA_ALG_UTILS_ARITHMETIC_MODE_ADD, 0, 0, {}};
    return on.Arithmetic(batch, batch, 2, batch, &ctrl);
  });
}

TEST_F(Twins, AFailureInTheMiddleOfABatchBlursNothingTwice) {
  const float taps[] = {1, 2, 1};
  // The taps add up to 4: 64 leaves 64 * 2 / 4 = 32 in its place and 16 on both sides. Blurred
  // again, the row would be 20, 24, 16, 4.
  zqyra_alg_utils_blur_param_tag blur{
      taps, ZQYRA_ALG_UTILS_BLUR_BORDER_MODE_SRC_BORDER, 3, 1, -1, -1, 4, ZQYRA_ALG_UTILS_BORDER_REPLICATE, {}};
  expectDoneOnce(*this, KEPO_MATRIX_8U, {0, 64, 0, 0}, {16, 32, 16, 0},
                 [&](auto &on, kepo_matrix_t *batch) { return on.Blur(batch, 2, batch, &blur); });
  // The results take their memory when the blur is done, so the second step fails too.
  Tensor first({1, 4}, KEPO_MATRIX_16S), second({1, 4}, KEPO_MATRIX_16S);
  expectDoneOnce(*this, KEPO_MATRIX_8U, {0, 64, 0, 0}, {16, 32, 16, 0},
                 [&](auto &on, kepo_matrix_t *batch) {
                   kepo_matrix_t results[] = {first, second};
                   zqyra_alg_utils_laplace_param_tag laplace{1, 1, 0, ZQYRA_ALG_UTILS_BORDER_REPLICATE};
                   return on.LoG(batch, 2, batch, results, &blur, &laplace);
                 },
                 {first, second});
  // Taken from the row blurred once, with its ends repeated: 16 + 32 - 2 * 16 = 16, then 16 + 16 -
  // 2 * 32 = -32.
  EXPECT_EQ(second.stored(), (Values{16, -32, 0, 16}));
}

TEST_F(Twins, ResizeByTablesWorksInPlace) {
  const auto expectTurned = [](auto &on, int method) {
    // The tables turn the picture by half a turn. The first pixel takes the 6 from the last, and
    // the last needs the 1 that stood in the first, so a result written straight over its source
    // would lose it.
    Tensor picture({2, 3}, {1, 2, 3, 4, 5, 6}, KEPO_MATRIX_8U), xs({3}, {2, 1, 0}, KEPO_MATRIX_32F);
    Tensor ys({2}, {1, 0}, KEPO_MATRIX_32F);
    EXPECT_EQ(on.MatrixResizeWithLut(picture.list(), 1, picture.list(), method, xs, ys), 0);
    EXPECT_EQ(picture.stored(), (Values{6, 5, 4, 3, 2, 1})) << method;
  };
  for (const int method : {ZQYRA_ALG_UTILS_INTERP_MODE_BILINEAR, ZQYRA_ALG_UTILS_INTERP_MODE_NEAREST}) {
    expectTurned(arm, method);
    expectTurned(unit, method);
  }
}

}  // namespace
