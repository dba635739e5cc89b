/*
 * Checks ZQYRA_ALG_Utils_WeightedSum, which adds up to 32 float tensors, each times its weight,
 * into a destination. The tests compare it with sums made in a plain loop or by hand, and cover
 * storage orders, rounding, a destination that is also a source, active ranges and refused
 * arguments.
 */
#include <deque>

#include "tests/algutils/algutils/tensor_fixture.h"

namespace {

struct WeightedSum : TensorFixture {
  int sum(const std::vector<kepo_matrix_t> &sources, kepo_matrix_t dst, const Floats &weights) {
    return ZQYRA_ALG_Utils_WeightedSum(handle, sources.data(), sources.size(), dst, weights.data(), &ctrl);
  }
  zqyra_alg_utils_weighted_sum_param_tag ctrl{};
};

TEST_F(WeightedSum, TakesAnyNumberOfSourcesInAnyStorageOrder) {
  const Ints sizes{2, 3, 200};
  for (const Ints &order : {Ints{0, 1, 2}, Ints{1, 0, 2}, Ints{2, 1, 0}}) {
    for (const int count : {1, 2, 3, 4, 5, 10, 32}) {
      std::deque<Tensor> sources;
      Floats weights;
      Values expected(1200);
      for (int k = 0; k < count; ++k) {
        // The last source alone gets the other storage order, so for counts above 1 it is mixed
        // with sources in the default order.
        scatter(sources.emplace_back(sizes, KEPO_MATRIX_32F, k == count - 1 ? order : Ints{}), -99, 99);
        // Multiples of one half keep products with whole numbers exact in float, so the order of
        // adding does not show.
        weights.push_back(k - 2.5f);
        const Values values = sources.back().stored();
        for (size_t i = 0; i < values.size(); ++i) expected[i] += weights[k] * values[i];
      }
      Tensor dst(sizes);
      ASSERT_EQ(sum({sources.begin(), sources.end()}, dst, weights), 0);
      ASSERT_EQ(dst.stored(), expected) << count;
    }
  }
}

TEST_F(WeightedSum, RoundsInFusedGroupsOfFour) {
  Tensor one({1}, Floats{1}), near({1}, Floats{1 + 0x1p-12f}), dst({1});
  // Floats near 2^24 are 2 apart, so 2^24 + 1 is a tie that rounds back to 2^24.
  ASSERT_EQ(sum({one, one, one, one, one}, dst, {0x1p24f, 1, 1, 1, 1}), 0);
  EXPECT_EQ(dst.at({0}), 0x1p24f + 4);  // one by one, each 1 would be lost
  // (1 + 2^-12)^2 - 1 is 2^-11 + 2^-24. Rounding the product to float before the subtraction would
  // lose the 2^-24.
  ASSERT_EQ(sum({one, near}, dst, {-1, 1 + 0x1p-12f}), 0);
  EXPECT_EQ(dst.at({0}), 0x1p-11f + 0x1p-24f);
}

TEST_F(WeightedSum, DestinationMayBeAnySource) {
  Tensor one({2}, Floats{1, 1}), dst({2}, Floats{10, 20});
  // dst is read in the first group of four and again as the sixth source: 10 + 4 + 2 * 10 = 34.
  // Storing partial sums in it before the last read would spoil the result.
  ASSERT_EQ(sum({dst, one, one, one, one, dst}, dst, {1, 1, 1, 1, 1, 2}), 0);
  EXPECT_EQ(dst.stored(), (Values{34, 64}));
}

TEST_F(WeightedSum, OnlyTheActiveRangeChanges) {
  Tensor src({3, 4}), dst({2, 3});
  number(src);
  dst.fill(-1);
  for (Tensor *tensor : {&src, &dst}) {
    // Rows 0 and 1 and columns 1 and 2 are active in both, so 1, 2, 5 and 6 are doubled and column
    // 0 keeps its -1.
    tensor->activate(0, 0, 2);
    tensor->activate(1, 1, 2);
  }
  ASSERT_EQ(sum({src}, dst, {2}), 0);
  EXPECT_EQ(dst.stored(), (Values{-1, 2, 4, -1, 10, 12}));
  expectAnnouncements({src}, {}, [&] { return sum({src}, dst, {2}); });
}

TEST_F(WeightedSum, Refusals) {
  Tensor good({4}), halves({4}, KEPO_MATRIX_16F), square({2, 2}), longer({5});
  EXPECT_EQ(refusal(sum(std::vector<kepo_matrix_t>(33, good), good, Floats(33))), "src_num > 0 && src_num <= 32");
  EXPECT_EQ(refusal(sum({good}, halves, {1})), "KEPO_Matrix_Type(dst) == KEPO_MATRIX_32F");
  EXPECT_EQ(refusal(sum({good, halves}, good, {1, 1})), "KEPO_Matrix_Type(src[i]) == KEPO_MATRIX_32F");
  EXPECT_EQ(refusal(sum({square}, good, {1})), "KEPO_Matrix_Ndims(src[i]) == ndim");
  EXPECT_EQ(refusal(sum({longer}, good, {1})), "src_len == dst_len");
  // The active lengths now agree at 4, but the range starts at 1 instead of 0.
  longer.activate(0, 1, 4);
  EXPECT_EQ(refusal(sum({longer}, good, {1})), "src_start == dst_start");
}

}  // namespace
