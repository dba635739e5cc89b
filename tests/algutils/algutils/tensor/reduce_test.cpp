// Arg-max and reduction, and their entry points.
#include <algorithm>

#include "tests/algutils/algutils/tensor_fixture.h"

namespace {

using Index = Tensor::Index;
constexpr uint32_t kArgMax = ZQYRA_ALG_UTILS_REDUCE_ARG_MAX, kArgMin = ZQYRA_ALG_UTILS_REDUCE_ARG_MIN;
constexpr uint32_t kMax = ZQYRA_ALG_UTILS_REDUCE_MAX, kMin = ZQYRA_ALG_UTILS_REDUCE_MIN;

// Calls each entry point with one source and one destination and hands back its status, which is 0
// on success.
struct ReduceTest : TensorFixture {
  int argMax(Tensor &src, Tensor &dst, uint32_t axis) {
    return ZQYRA_ALG_Utils_ArgMax(handle, src.list(), 1, dst.list(), axis);
  }
  // Tests give the parameters in braces: the mode, the axis, a flag that joins the axis with those
  // after it into one run, and a flag that picks the last of equal elements instead of the first.
  int reduce(Tensor &src, Tensor &dst, zqyra_alg_utils_reduce_param_tag param) {
    return ZQYRA_ALG_Utils_Reduce(handle, src.list(), 1, dst.list(), &param);
  }
};

// A run gives the same whether it lies along a row or, among others, along a column.
TEST_F(ReduceTest, WhichElementWinsAndHowItIsStored) {
  struct Case {
    std::vector<float> run;
    uint32_t srcType, dstType, mode, last;
    double expected;
  };
  constexpr uint32_t k8U = KEPO_MATRIX_8U, k8S = KEPO_MATRIX_8S, k32S = KEPO_MATRIX_32S, k32F = KEPO_MATRIX_32F;
  // A NaN wins only at the start of a run, where no later element beats it; further on it never
  // replaces the winner. Stored values are not simply clamped: 300.5 in 8U is cut to 300 and keeps
  // its low eight bits, 300 - 256 = 44, and 1e20 in 16S gives -1, the low half of INT32_MAX. A
  // float of -2.7 becomes 0 in 8U, but the integer -2 wraps to 65534 in 16U.
  const Case cases[] = {
      {{3, 7, 7, 1}, k32F, k32S, kArgMax, 0, 1},
      {{3, 7, 7, 1}, KEPO_MATRIX_16U, k32F, kArgMax, 1, 2},
      {{3, -1, -1, 1}, KEPO_MATRIX_16S, k8U, kArgMin, 0, 1},
      {{3, -1, -1, 1}, k32S, KEPO_MATRIX_64F, kArgMin, 1, 2},
      {{200, 10}, k8U, k8U, kArgMax, 0, 0},
      {{-56, 10}, k8S, k8U, kArgMax, 0, 1},
      {{kNan, 1, 2}, KEPO_MATRIX_64F, k32S, kArgMax, 1, 0},
      {{1, kNan, 2, kNan}, k32F, k32S, kArgMax, 1, 2},
      {{1.9f, -2.7f}, k32F, k8U, kMax, 0, 1},
      {{1.9f, -2.7f}, k32F, k8U, kMin, 0, 0},
      {{1.9f, -2.7f}, k32F, k8S, kMin, 0, -2},
      {{300.5f, 0}, k32F, k8U, kMax, 0, 44},
      {{1e20f, 0}, k32F, KEPO_MATRIX_16S, kMax, 0, -1},
      {{1e20f, 0}, KEPO_MATRIX_64F, k32S, kMax, 0, INT32_MAX},
      {{-2, 5}, k8S, KEPO_MATRIX_16U, kMin, 0, 65534},
      {{0.5f, 0.25f}, k32F, KEPO_MATRIX_64F, kMin, 0, 0.25},
  };
  // An odd number of runs leaves a rest for a loop that takes several runs at once.
  constexpr int kRuns = 37;
  for (const Case &c : cases) {
    for (const int axis : {0, 1}) {
      const int length = static_cast<int>(c.run.size());
      // With axis 1 each run is a row of a 37 x length matrix, with axis 0 a column of a length x
      // 37 one. Either way index[axis] is the position in the run, so the 37 results must be
      // equal.
      Tensor src(axis ? Index{kRuns, length} : Index{length, kRuns}, c.srcType), dst({kRuns}, c.dstType);
      src.forEach([&](const Index &index) { src.set(index, c.run[index[axis]]); });
      // No case expects 99, so a result that was not written shows up.
      dst.fill(99);
      ASSERT_EQ(reduce(src, dst, {c.mode, axis, 0, c.last}), 0);
      EXPECT_EQ(dst.stored(), Values(kRuns, c.expected)) << "case " << &c - cases << ", axis " << axis;
    }
  }
}

TEST_F(ReduceTest, ArgMaxAlongEveryAxisInEveryTypeAndOrder) {
  const Index sizes{2, 5, 17, 19};
  for (uint32_t type = KEPO_MATRIX_8U; type <= KEPO_MATRIX_64F; ++type) {
    // Types with an even number are laid out in memory in another order of axes, but the indices
    // used below stay the same.
    Tensor src(sizes, type, type % 2 ? Index{} : Index{0, 2, 3, 1});
    scatter(src, -3, 9);
    for (int axis = 0; axis < 4; ++axis) {
      Index left = sizes;
      left.erase(left.begin() + axis);
      Tensor dst(left, axis % 2 ? KEPO_MATRIX_8U : KEPO_MATRIX_32S);
      Values expected;
      dst.forEach([&](Index index) {
        // A destination index lacks the reduced axis, so a 0 is put in at that place and then
        // counted up to collect the run. max_element returns the first of equal elements, which is
        // the tie rule expected of ArgMax.
        index.insert(index.begin() + axis, 0);
        Values run;
        for (; index[axis] < sizes[axis]; ++index[axis]) run.push_back(src.stored(index));
        expected.push_back(std::max_element(run.begin(), run.end()) - run.begin());
      });
      // The calls happen inside this check, so dst has its results only afterwards.
      expectNoAllocationOnceWarm([&] { return argMax(src, dst, axis); });
      EXPECT_TRUE(dst.stored() == expected) << "type " << type << ", axis " << axis;
    }
  }
}

TEST_F(ReduceTest, SeveralAxesAsOne) {
  Tensor src({2, 3, 4}), dst({3}, KEPO_MATRIX_32S);
  // Positions count through the joined axes. With axes 1 and 2 joined, {2, 1} is 2 * 4 + 1 = 9 and
  // {1, 3} is 7; with all three joined, {1, 1, 3} is 12 + 4 + 3 = 19.
  src.set({0, 2, 1}, 5);
  src.set({1, 1, 3}, 6);
  dst.fill(-1);
  ASSERT_EQ(reduce(src, dst, {kArgMax, 1, 1, 0}), 0);
  // There are two results for three places, and the third keeps its -1.
  EXPECT_EQ(dst.stored(), (Values{9, 7, -1}));
  ASSERT_EQ(reduce(src, dst, {kArgMax, 0, 1, 0}), 0);
  EXPECT_EQ(dst.stored({0}), 19);
  // The arguments are axis, start and length. Only the first plane stays active, so the 6 in the
  // second no longer counts and 5 wins.
  src.activate(0, 0, 1);
  ASSERT_EQ(reduce(src, dst, {kMax, 0, 1, 0}), 0);
  EXPECT_EQ(dst.stored({0}), 5);
  src.activate(0, 0, 0);
  EXPECT_EQ(reduce(src, dst, {kMax, 0, 1, 0}), -1) << "no element to choose";
}

TEST_F(ReduceTest, ActiveLengthsAndGaps) {
  Tensor plane({3, 3}, {1, 2, 9, 4, 3, 9, 9, 9, 9}), line({3});
  // The nines lie outside the active 2 x 2 corner, so one in the result would mean that the active
  // lengths were ignored. The third place of line has no active row and stays 0.
  plane.activate(0, 0, 2);
  plane.activate(1, 0, 2);
  ASSERT_EQ(reduce(plane, line, {kMax, 1, 0, 0}), 0);
  EXPECT_EQ(line.stored(), (Values{2, 4, 0}));

  // Rows of 12 bytes are 16 apart and planes of 2 * 16 = 32 bytes are 40 apart. Along axis 1 this
  // is accepted, along axis 2 or with axes joined it is not.
  Tensor src({2, 2, 3}, KEPO_MATRIX_32F, Tensor::Steps{{40, 16, 4}}),
      dst({2, 3}, KEPO_MATRIX_32F, Tensor::Steps{{20, 4}});
  number(src);
  ASSERT_EQ(reduce(src, dst, {kMax, 1, 0, 0}), 0);
  EXPECT_EQ(dst.stored(), (Values{3, 4, 5, 9, 10, 11}));
  const std::string gap = "src_sizes[j + 1] * src_steps[j + 1] == src_steps[j]";
  EXPECT_EQ(refusal(reduce(src, dst, {kMax, 2, 0, 0})), gap);
  EXPECT_EQ(refusal(reduce(src, line, {kMax, 1, 1, 0})), gap);
  // Here the rows are dense and only the planes have a gap, 2 * 12 = 24 against 40. That is
  // refused along axis 1 but accepted along axis 0.
  Tensor apart({2, 2, 3}, KEPO_MATRIX_32F, Tensor::Steps{{40, 12, 4}});
  EXPECT_EQ(refusal(reduce(apart, dst, {kMax, 1, 0, 0})), gap);
  EXPECT_EQ(reduce(apart, dst, {kMax, 0, 0, 0}), 0);
  EXPECT_EQ(refusal(reduce(dst, line, {kMax, 0, 1, 0})), "src_sizes[1] * src_steps[1] == src_steps[0]");
}

TEST_F(ReduceTest, PairsOfWrongTypesAreLeftOut) {
  Tensor good({1, 2}, {1, 5}), halves({1, 2}, KEPO_MATRIX_16F);
  Tensor first({1}, KEPO_MATRIX_32S), shorts({1}, KEPO_MATRIX_16U), fixed({1}, KEPO_MATRIX_32S_Q12),
      last({1}, KEPO_MATRIX_32S);
  // The first pair has a wrong source, the second a wrong destination, and the third must still be
  // worked on. The -3 is a status, not a count of pairs.
  const kepo_matrix_t src[] = {halves, good, good};
  kepo_matrix_t dst[] = {first, shorts, last};
  EXPECT_EQ(unit.ArgMax(src, 3, dst, 1), -3);
  const std::string text = log.take();
  EXPECT_NE(text.find("src_data_type = 7 is not supported.\n"), std::string::npos);
  EXPECT_NE(text.find("dst_data_type = 2 is not supported.\n"), std::string::npos);
  EXPECT_EQ(last.stored({0}), 1);

  zqyra_alg_utils_reduce_param_tag param{kMax, 1, 0, 0};
  // Reduce accepts 16U as a destination, unlike ArgMax, so the second pair needs another type to
  // be left out.
  dst[1] = fixed;
  EXPECT_EQ(unit.Reduce(src, 3, dst, &param), -3);
  EXPECT_TRUE(logged("dst_data_type = 49156 is not supported.\n"));
  EXPECT_EQ(Values({first.stored({0}), fixed.stored({0}), last.stored({0})}), (Values{0, 0, 5}));
}

TEST_F(ReduceTest, PositionsMustFitTheDestination) {
  // The second number is the longest run that Reduce accepts, and the highest position is one
  // less: 32768 elements end at 32767, which 16S still holds.
  for (const auto &[type, most] :
       {std::pair{KEPO_MATRIX_8U, 255}, {KEPO_MATRIX_8S, 127}, {KEPO_MATRIX_16S, 32768}, {KEPO_MATRIX_16U, 65535}}) {
    Tensor fits({1, most}), above({1, most + 1}), dst({1}, type);
    // The elements are equal and the last one is asked for, so the position found is the highest
    // possible.
    ASSERT_EQ(reduce(fits, dst, {kArgMax, 1, 0, 1}), 0);
    EXPECT_EQ(dst.stored({0}), most - 1);
    // The limit holds for kMax too, although that mode stores no position.
    EXPECT_EQ(refusal(reduce(above, dst, {kMax, 1, 0, 0})), "sum_size <= " + std::to_string(most));
  }
  // ArgMax is stricter than Reduce for 8U: it refuses 255 elements, which Reduce takes.
  Tensor fits({1, 254}), above({1, 255}), dst({1}, KEPO_MATRIX_8U);
  EXPECT_EQ(argMax(fits, dst, 1), 0);
  EXPECT_EQ(refusal(argMax(above, dst, 1)), "KEPO_Matrix_Size(src[i], axis) < 255");
}

TEST_F(ReduceTest, Refusals) {
  // Each call breaks the condition named beside it. Along axis 2, for example, src leaves {2, 4},
  // which does not match the {2, 6} of dst.
  Tensor src({2, 4, 6}), dst({2, 6}, KEPO_MATRIX_32S), one({1}), spaced({2}, KEPO_MATRIX_32F, Tensor::Steps{{8}});
  EXPECT_EQ(refusal(argMax(src, dst, 3)), "axis < (yra_uint32_t)src_ndim");
  EXPECT_EQ(refusal(argMax(src, one, 1)), "src_ndim == dst_ndim + 1");
  EXPECT_EQ(refusal(argMax(src, dst, 2)), "src_sizes[j + (j >= (yra_sint32_t)axis)] == dst_sizes[j]");
  EXPECT_EQ(refusal(reduce(src, dst, {kMax, -1, 0, 0})), "ctrl->axis >= 0 && ctrl->axis < src_ndim");
  EXPECT_EQ(refusal(reduce(src, dst, {kMax, 0, 0, 0})), "length <= dst_sizes[0]");
  EXPECT_EQ(refusal(reduce(src, dst, {kMax, 2, 0, 0})), "src_sizes[j + (j >= ctrl->axis)] == dst_sizes[j]");
  EXPECT_EQ(refusal(reduce(src, dst, {kMax, 0, 1, 0})), "dst_ndim == 1");
  EXPECT_EQ(refusal(reduce(src, dst, {kMax, 1, 1, 0})), "dst_ndim == ctrl->axis");
  EXPECT_EQ(refusal(reduce(src, dst, {kMax, 2, 1, 0})), "src_sizes[j] == dst_sizes[j]");
  EXPECT_EQ(refusal(reduce(src, one, {kMax, 1, 1, 0})), "dst_sizes[0] >= src_length");
  EXPECT_EQ(refusal(reduce(src, spaced, {kMax, 1, 1, 0})), "KEPO_Matrix_ElementSize(dst[i]) == dst_steps[0]");
  // Active lengths stay changed from here on, so the checks of plain sizes have to come before
  // this.
  dst.activate(1, 0, 5);
  EXPECT_EQ(refusal(argMax(src, dst, 1)), "dst_sizes[j] == length");
  EXPECT_EQ(refusal(reduce(src, dst, {kMax, 1, 0, 0})), "length == dst_sizes[j]");
  src.activate(0, 1, 1);
  EXPECT_EQ(refusal(argMax(src, dst, 1)), "src_sizes[j] == length");
  EXPECT_EQ(refusal(reduce(src, dst, {kMax, 1, 0, 0})), "start == 0");
}

TEST_F(ReduceTest, SurvivesAnyNumbersInAllTypes) {
  for (uint32_t srcType = KEPO_MATRIX_8U; srcType <= KEPO_MATRIX_64F; ++srcType) {
    for (uint32_t dstType = KEPO_MATRIX_8U; dstType <= KEPO_MATRIX_64F; ++dstType) {
      Tensor src({9, 9}, srcType), dst({9}, dstType);
      spoil(src);
      // The four bits of form are one combination of parameters: two for the mode, one for the
      // axis, one for the choice of the last. So 13 is mode 1, axis 1, last.
      for (uint32_t form = 0; form < 16; ++form) {
        ASSERT_EQ(reduce(src, dst, {form & 3, form & 4 ? 1 : 0, 0, form >> 3}), 0);
        // From kMax on the modes store elements, which may be anything. This relies on the two
        // modes that store positions having the smaller numbers.
        if ((form & 3) >= kMax) continue;
        for (const double position : dst.stored()) EXPECT_TRUE(position >= 0 && position < 9);
      }
    }
  }
}

}  // namespace
