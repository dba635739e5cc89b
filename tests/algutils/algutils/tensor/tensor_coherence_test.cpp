// The tensor operations between two devices: they see what the one wrote, and the other sees their results.
#include <numeric>

#include "platform/host/device_memory.h"
#include "tests/algutils/algutils/tensor_fixture.h"

namespace {

constexpr uint32_t k32S = KEPO_MATRIX_32S;

// Dense matrices of 32F or 32S.
struct TensorCoherence : TensorFixture {
  // Gives a device's view of the first count elements, which are 4 bytes each in both types used
  // here. Tests touch memory through it to act as the device, not as the processor.
  static uint8_t *onDevice(kepo_matrix_t matrix, size_t count) {
    const auto address = reinterpret_cast<uintptr_t>(KEPO_Matrix_Ptr2_HW(matrix, nullptr));
    return static_cast<uint8_t *>(nvt_host::deviceView(address, 4 * count));
  }
  // Stores values as a device would. There may be fewer of them than the matrix has room for,
  // which then changes only its beginning.
  static void deviceWrites(kepo_matrix_t matrix, const Values &values) {
    // The matrix has to be handed over for writing before the device touches its memory.
    ASSERT_EQ(KEPO_Matrix_Write_HW(matrix), 0);
    uint8_t *const data = onDevice(matrix, values.size());
    const bool whole = KEPO_Matrix_Type(matrix) == k32S;
    for (size_t i = 0; i < values.size(); ++i) {
      whole ? yra::store<int32_t>(data + 4 * i, values[i]) : yra::store<float>(data + 4 * i, values[i]);
    }
  }
  static void expectDeviceReads(kepo_matrix_t matrix, const Values &expected) {
    // This hand-over has to come first: results may still be in the processor's cache, and the
    // device would see the old memory.
    ASSERT_EQ(KEPO_Matrix_Read_HW(matrix), 0);
    const uint8_t *const data = onDevice(matrix, expected.size());
    const bool whole = KEPO_Matrix_Type(matrix) == k32S;
    Values values;
    for (size_t i = 0; i < expected.size(); ++i) {
      values.push_back(whole ? yra::load<int32_t>(data + 4 * i) : yra::load<float>(data + 4 * i));
    }
    EXPECT_EQ(values, expected);
  }

  struct Input {
    kepo_matrix_t matrix;
    Values values;
  };
  // The result is among the inputs, with what it held before.
  static void expectBetweenDevices(const char *operation, const std::vector<Input> &inputs, kepo_matrix_t result,
                                   const Values &expected, const std::function<int()> &run) {
    SCOPED_TRACE(operation);
    // The order is the point of the test: a device writes the inputs, the operation runs on the
    // processor, and a device reads the result. No step in between makes the caches agree, so the
    // operation has to do it.
    for (const Input &input : inputs) deviceWrites(input.matrix, input.values);
    ASSERT_EQ(run(), 0);
    expectDeviceReads(result, expected);
  }
};

TEST_F(TensorCoherence, OperationsOnFloats) {
  // The matrices are used again by the next operations with new values, so a stale copy left in
  // the cache by an earlier one would give a wrong result.
  Tensor a({2, 2}), b({2, 2}), c({2, 2}), best({2}, k32S);
  expectBetweenDevices("copy", {{a, {1, 2, 3, 4}}, {c, {9, 9, 9, 9}}}, c, {1, 2, 3, 4},
                       [&] { return ZQYRA_ALG_Utils_MatrixCopy(handle, a.list(), 1, c.list()); });
  // The first factor swaps the rows of b to {3, 4, 1, 2}, and what c held is added: 3 + 10 = 13.
  // So c has to be read as well as written.
  zqyra_alg_utils_matrix_multiply_param_tag product{0, 0, 1, 1, {}};
  expectBetweenDevices(
      "product", {{a, {0, 1, 1, 0}}, {b, {1, 2, 3, 4}}, {c, {10, 20, 30, 40}}}, c, {13, 24, 31, 42},
      [&] { return ZQYRA_ALG_Utils_MatrixMultiply(handle, a.list(), 1, b.list(), 1, c.list(), &product); });
  // The exponential of -200 is too small for a float, so the last element is exactly 0.
  expectBetweenDevices("softmax", {{a, {5, 5, 0, -200}}, {c, {9, 9, 9, 9}}}, c, {0.5, 0.5, 1, 0}, [&] {
    return ZQYRA_ALG_Utils_Approximate_SoftMax(handle, a.list(), 1, c.list(), 1, ZQYRA_ALG_UTILS_SOFTMAX_EXACT_EXPF);
  });
  expectBetweenDevices("arg-max", {{a, {1, 2, 3, 4}}, {best, {9, 9}}}, best, {1, 1},
                       [&] { return ZQYRA_ALG_Utils_ArgMax(handle, a.list(), 1, best.list(), 1); });
  zqyra_alg_utils_reduce_param_tag least{ZQYRA_ALG_UTILS_REDUCE_MIN, 1, 0, 0};
  expectBetweenDevices("reduction", {{a, {5, 6, 8, 7}}, {best, {9, 9}}}, best, {5, 7},
                       [&] { return ZQYRA_ALG_Utils_Reduce(handle, a.list(), 1, best.list(), &least); });
}

TEST_F(TensorCoherence, OperationsOnText) {
  Tensor words({1, 3}, k32S), len({1}, k32S), result({1, 3}, k32S), hot({1, 3, 2}, k32S);
  const int32_t ids[] = {50, 10, 30};
  // Words are numbered by their place in this list: 10 becomes 1 and 30 becomes 2. The length of 2
  // keeps the third word out, so its place still holds 9.
  ASSERT_EQ(ZQYRA_ALG_Utils_NLP_DictCreateFromInt(handle, ids, 3), 0);
  expectBetweenDevices("words", {{words, {10, 30, 50}}, {len, {2}}, {result, {9, 9, 9}}}, result, {1, 2, 9}, [&] {
    return ZQYRA_ALG_Utils_NLP_WordInDict(handle, words.list(), len.list(), 1, result.list());
  });
  expectBetweenDevices("one-hot", {{words, {0, 1, 0}}, {hot, Values(6, 9)}}, hot, {1, 0, 0, 1, 1, 0},
                       [&] { return ZQYRA_ALG_Utils_NLP_OneHot(handle, words.list(), 1, hot.list()); });

  // Without any one of the four tables of scores, another path would be the best.
  Tensor scores({1, 3, 2}), net({2, 2}), start({2}), end({2});
  // With net read from row to column, the path 0, 0, 1 has 3 + 1 + 1 + 3 + 3 + 1 + 2 = 14. The
  // path 1, 0, 1 also reaches 14, so the expected result rests on the lower label winning a tie as
  // well. Keep that in mind when changing a score.
  expectBetweenDevices("path",
                       {{scores, {1, 3, 3, 1, 2, 1}},
                        {net, {1, 3, 2, 0}},
                        {start, {3, 0}},
                        {end, {1, 2}},
                        {len, {3}},
                        {result, {9, 9, 9}}},
                       result, {0, 0, 1}, [&] {
                         return ZQYRA_ALG_Utils_NLP_Viterbi(handle, scores.list(), len.list(), net, start, end, 1,
                                                            result.list());
                       });
}

// Each image has cache lines of its own.
TEST_F(TensorCoherence, TranspositionOfABatchThatHasGrown) {
  // An image is 64 floats, 256 bytes. Only axes of length 1 change places around the long one, so
  // the values keep their order and the expected result equals the input.
  Tensor src({2, 1, 1, 64}), dst({2, 64, 1, 1});
  Values values(128);
  std::iota(values.begin(), values.end(), 1);
  deviceWrites(dst, Values(128, -1));
  // Only the first image of dst is active when the operation starts, while src has two. The
  // operation has to make both visible to the device; otherwise the second would still read -1.
  dst.activate(0, 0, 1);
  deviceWrites(src, values);
  const uint32_t axis[] = {0, 3, 1, 2};
  ASSERT_EQ(ZQYRA_ALG_Utils_TransPose(handle, src.list(), 1, dst.list(), axis), 0);
  expectDeviceReads(dst, values);
}

// Softmax writes all rows, active or not. Left in the cache, they would later fall on what a device wrote.
TEST_F(TensorCoherence, RowsThatWereWrittenBesideTheActiveOnesDoNotComeBack) {
  Tensor src({2, 64}), dst({2, 64});
  // Starts from a known state, in which the device has seen both rows as zeros.
  expectDeviceReads(dst, Values(128, 0));
  dst.activate(0, 0, 1);
  ASSERT_EQ(
      ZQYRA_ALG_Utils_Approximate_SoftMax(handle, src.list(), 1, dst.list(), 1, ZQYRA_ALG_UTILS_SOFTMAX_EXACT_EXPF), 0);
  // Only the active row is handed over and written here. The second row, which softmax filled with
  // 1/64, is the one that could still be waiting in the cache.
  deviceWrites(dst, Values(64, 7));
  dst.activate(0, 0, 2);
  deviceWrites(dst, Values(128, 8));
  // The processor reads both rows. A 1/64 in the second would mean that an old cache line was
  // written over the device's 8.
  EXPECT_EQ(dst.stored(), Values(128, 8));
}

}  // namespace
