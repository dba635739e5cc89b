// Softmax, and the entry point of interpolation.
#include "tests/algutils/algutils/tensor_fixture.h"

namespace {

using Index = Tensor::Index;
using Mode = zqyra_alg_utils_softmax_approximate_mode_tag;
constexpr Mode kExact = ZQYRA_ALG_UTILS_SOFTMAX_EXACT_EXPF, kN256 = ZQYRA_ALG_UTILS_SOFTMAX_APPRO_N256,
               kPow2 = ZQYRA_ALG_UTILS_SOFTMAX_APPRO_POW2;

// Runs softmax on one pair and hands back the status. The exact exponential is used unless a test
// names another mode.
struct SoftMaxTest : TensorFixture {
  int softmax(Tensor &src, Tensor &dst, int axis, Mode mode = kExact) {
    return ZQYRA_ALG_Utils_Approximate_SoftMax(handle, src.list(), 1, dst.list(), axis, mode);
  }
};

TEST_F(SoftMaxTest, TheThreeExponentials) {
  // The approximated exponentials at 0, -1 and -64, before the division by their sum. For N256
  // they are (1 + x / 256) to the power of 256, so -64 gives 0.75 as the base.
  struct Case {
    Mode mode;
    double atZero, atMinusOne, atMinus64;
  };
  // 126.94202 - 1.442695 is 125.49932: two to the power of -2, times 1.49932.
  for (const Case &c :
       {Case{kExact, 1, std::exp(-1), std::exp(-64)}, Case{kN256, 1, std::pow(255. / 256, 256), std::pow(0.75, 256)},
        Case{kPow2, 0.97100830078125, 1.49932 / 4, 0}}) {
    for (const uint32_t type : {KEPO_MATRIX_32F, KEPO_MATRIX_32S_Q12}) {
      // The largest element is subtracted first, so the exponents are -1, 0, -64 and -600.
      Tensor src({4}, {99, 100, 36, -500}, type), dst({4});
      ASSERT_EQ(softmax(src, dst, 0, c.mode), 0);
      // The other two terms are left out, being far below the tolerance.
      const double sum = c.atZero + c.atMinusOne;
      EXPECT_NEAR(dst.at({0}), c.atMinusOne / sum, 5e-6) << c.mode;
      EXPECT_NEAR(dst.at({1}), c.atZero / sum, 5e-6) << c.mode;
      // The tolerance is relative, since this result is tiny. For kPow2 it is 0, so the result
      // must be exactly 0.
      EXPECT_NEAR(dst.at({2}), c.atMinus64 / sum, c.atMinus64 * 1e-4) << c.mode;
      // For N256 the base would be 1 - 600 / 256, about -1.34, and its even power a huge positive
      // number. The result has to be held at 0 instead.
      EXPECT_EQ(dst.at({3}), 0) << c.mode;
    }
  }
}

TEST_F(SoftMaxTest, GroupsFromEveryAxisInEveryOrder) {
  const Index sizes{2, 3, 4, 5};
  for (const Index &order : {Index{}, Index{0, 2, 3, 1}, Index{3, 2, 1, 0}}) {
    // Elements of 4 bytes are 8 apart and rows of 40 bytes are 50 apart, so the destination has
    // gaps at two levels, whatever the order of the source.
    Tensor src(sizes, KEPO_MATRIX_32F, order), dst(sizes, KEPO_MATRIX_32F, Tensor::Steps{{600, 200, 50, 8}});
    scatter(src, -3, 3);
    const Values x = src.stored();
    // A group takes in the given axis and those after it, not the axis alone: its size goes 120,
    // 60, 20, 5.
    for (size_t axis = 0, group = x.size(); axis < 4; group /= sizes[axis++]) {
      expectNoAllocationOnceWarm([&] { return softmax(src, dst, axis); });
      const Values y = dst.stored();
      for (size_t i = 0; i < x.size(); ++i) {
        double sum = 0;
        // The start of the group comes from integer division: with groups of 20, element 47
        // belongs to the one that starts at 40.
        for (size_t j = 0; j < group; ++j) sum += std::exp(x[i / group * group + j]);
        ASSERT_NEAR(y[i], std::exp(x[i]) / sum, 1e-6) << "axis " << axis << ", element " << i;
      }
    }
  }
}

TEST_F(SoftMaxTest, InPlaceAndGroupsOfOne) {
  // Minus infinity has to give exactly 0 and leave 1 to its neighbour. A group of one gives 1 even
  // for NaN, which ordinary arithmetic would carry into the result.
  Tensor tensor({2, 2}, {3, 3, -kInfinity, 0}), single({2, 1}, {kNan, 5});
  ASSERT_EQ(softmax(tensor, tensor, 1), 0);
  EXPECT_EQ(tensor.stored(), (Values{0.5, 0.5, 0, 1}));
  ASSERT_EQ(softmax(single, single, 1, kPow2), 0);
  EXPECT_EQ(single.stored(), (Values{1, 1}));
}

TEST_F(SoftMaxTest, Refusals) {
  Tensor src({2, 3}), dst({2, 3}), other({2, 4}), bytes({2, 3}, KEPO_MATRIX_8U), words({2, 3}, KEPO_MATRIX_32S);
  EXPECT_EQ(refusal(softmax(src, dst, 2)), "axis < ndim && axis >= 0");
  EXPECT_EQ(refusal(softmax(src, other, 1)), "KEPO_Matrix_Size(src[i], j) == KEPO_Matrix_Size(dst[i], j)");
  EXPECT_EQ(refusal(softmax(src, dst, 1, Mode{3})),
            "mode == ZQYRA_ALG_UTILS_SOFTMAX_EXACT_EXPF || mode == ZQYRA_ALG_UTILS_SOFTMAX_APPRO_N256 || "
            "mode == ZQYRA_ALG_UTILS_SOFTMAX_APPRO_POW2");
  const kepo_matrix_t from[] = {src, src};
  kepo_matrix_t to[] = {dst, bytes};
  EXPECT_EQ(unit.Approximate_SoftMax(from, 2, to, 1, kExact), -3);
  // Plain 32S is refused as a source, although 32S_Q12 is accepted.
  EXPECT_EQ(unit.Approximate_SoftMax(words.list(), 1, to, 1, kExact), -3);
  // Calls are made to fail until reset, which has to come before anything else needs them.
  nvt_host::failCalls(nullptr, 0, 100);
  EXPECT_EQ(unit.Approximate_SoftMax(from, 1, to, 1, kExact), -1) << "no scratch memory";
  nvt_host::reset();
  // Equal inputs would have given 1/3, so the zeros show that even the good first pair was not
  // worked on when the second had a wrong type. ArgMax and Reduce do finish their good pairs.
  EXPECT_EQ(dst.stored(), Values(6, 0));
}

TEST_F(SoftMaxTest, SurvivesAnyNumbers) {
  for (const uint32_t type : {KEPO_MATRIX_32F, KEPO_MATRIX_32S_Q12}) {
    Tensor src({40, 3, 3}, type), dst({40, 3, 3});
    spoil(src);
    // Only the status is checked, since no particular result can be expected of such inputs.
    for (const Mode mode : {kExact, kN256, kPow2}) {
      for (int axis = 0; axis < 3; ++axis) EXPECT_EQ(softmax(src, dst, axis, mode), 0);
    }
  }
}

using InterpolateEntryTest = TensorFixture;

TEST_F(InterpolateEntryTest, Refusals) {
  struct Case {
    Index src, dst;
    zqyra_alg_utils_interpolate_param_tag param;
    std::string condition;  // empty: handed on
    uint32_t dstType = KEPO_MATRIX_32F;
  };
  const Index src{1, 2, 3, 4}, dst{1, 2, 6, 8};
  // The parameters start with height, width and scale. A scale above 0 overrides the given sizes,
  // and the products are cut: 2.2 gives 6.6 and 8.8, so 6 x 8 fits, while 2.3 gives 9.2 and a
  // width of 9. With 0.3 the height is cut to 0. The last member is the align mode, and its 7
  // passes only in the row whose fourth member is 1.
  const Case cases[] = {
      {src, dst, {6, 8, 0, 0, 1, 1}, ""},
      {src, dst, {0, 0, 2.2f, 1, 0, 7}, ""},
      {src, dst, {0, 0, 2, 0, 0, 7}, "interpolate_param->align_mode == 0 || interpolate_param->align_mode == 1"},
      {src, dst, {6, 8, kNan, 0, 0, 0}, "interpolate_param->scale >= 0"},
      {src, dst, {6, 8193, 0, 0, 0, 0}, "interpolate_param->out_w > 0 && interpolate_param->out_w <= 8192"},
      {src, dst, {6, 8, 0.3f, 0, 0, 0}, "out_h > 0 && out_h <= 8192"},
      {src, dst, {6, 8, kInfinity, 0, 0, 0}, "out_h > 0 && out_h <= 8192"},
      {src, {2, 6, 8}, {6, 8, 0, 0, 0, 0}, "KEPO_Matrix_Ndims(dst[i]) == ndim"},
      {src, {1, 3, 6, 8}, {6, 8, 0, 0, 0, 0}, "KEPO_Matrix_Size(src[i], j) == KEPO_Matrix_Size(dst[i], j)"},
      {{1, 2, 3}, dst, {6, 8, 0, 0, 0, 0}, "KEPO_Matrix_Ndims(src[i]) == 4 && KEPO_Matrix_Ndims(dst[i]) == 4"},
      {src, dst, {6, 8, 0, 0, 0, 0}, "KEPO_MATRIX_32F == KEPO_Matrix_Type(dst[i])", KEPO_MATRIX_8U},
      {src, dst, {7, 8, 0, 0, 0, 0}, "KEPO_Matrix_Size(dst[i], 2) == out_h"},
      {src, dst, {0, 0, 2.3f, 0, 0, 0}, "KEPO_Matrix_Size(dst[i], 3) == out_w"},
  };
  for (const Case &c : cases) {
    Tensor from(c.src), to(c.dst, c.dstType);
    const int status = ZQYRA_ALG_Utils_InterPolate(handle, from.list(), 1, to.list(), &c.param);
    const std::string condition = refusal(status);
    // Only -2 stands for a broken condition. Any other status counts as handed on, so this does
    // not say whether the interpolation itself succeeded.
    EXPECT_EQ(status == -2 ? condition : "", c.condition);
  }
}

}  // namespace
