// Reduction and arg-max.
#include "tests/algutils/algutils/arm/twins.h"

namespace {

using ReduceParam = zqyra_alg_utils_reduce_param_tag;

// Few different values, so that ties fall into all lanes.
Values ties(Operands &make, const Values &choice) {
  Values values(997);
  for (double &value : values) value = choice[make.random() % choice.size()];
  return values;
}

TEST_F(Twins, ReductionBreaksTiesAndTreatsNanAlike) {
  widths = {1, 3, 4, 5, 8, 15, 16, 17, 35};
  const uint32_t positionTypes[] = {KEPO_MATRIX_8U, KEPO_MATRIX_16U, KEPO_MATRIX_32S};
  // One number encodes three choices: variant / 8 is the shape, variant / 4 % 2 picks the first or
  // last index on a tie, and variant % 4 is the mode. Variant 29, for example, is shape 3 with the
  // last index and mode 1.
  for (uint32_t variant = 0; variant < 8 * 6; ++variant) {
    SCOPED_TRACE(variant);
    expectTwins([&](auto &on, Operands &make) {
      const int w = make.width;
      const struct {
        Ints from, to;
        int axis;
        bool multi;
      } shapes[] = {{{7, w}, {w}, 0, false},       {{5, w + 3}, {5}, 1, false},       {{2, 6, w}, {2, w}, 1, false},
                    {{3, 2, w}, {2, w}, 0, false}, {{2, 3, w + 3}, {2, 3}, 2, false}, {{4, 3, w + 3}, {4}, 1, true}};
      const auto &[from, to, axis, multi] = shapes[variant / 8];
      ReduceParam ctrl{};
      ctrl.mode = static_cast<decltype(ctrl.mode)>(variant % 4);
      ctrl.axis = axis;
      ctrl.use_multi_axis = multi;
      ctrl.select_last_index = variant / 4 % 2;
      // Matrices of more than two dimensions are asked for without gaps, while the flat ones may
      // have them.
      make.dense = from.size() > 2;
      // Even widths draw from the two zeros and NaN alone, so nearly every comparison is a tie or
      // unordered. Odd widths add ordinary numbers and both infinities.
      const Values choice =
          w % 2 ? Values{0.0, -0.0, 1, -2, 5, 7, kNan, kInfinity, -kInfinity} : Values{0.0, -0.0, kNan};
      // Modes 0 and 1 yield positions, the other two yield values. Even 8 bits hold the positions:
      // the longest reduction runs over 3 * 38 = 114 elements at width 35.
      const uint32_t type = variant % 4 < 2 ? positionTypes[make.random() % 3] : uint32_t{KEPO_MATRIX_32F};
      return on.Reduce(make.input(from, KEPO_MATRIX_32F, ties(make, choice)), 1, make.output(to, type), &ctrl);
    });
  }
}

TEST_F(Twins, ReductionTakesWhatIsActiveAndSetsTheRange) {
  Tensor src({3, 6}, {1, 9, 1, 1, 1, 1, 2, 2, 2, 0, 2, 2, 8, 8, 8, 8, 8, 8}), dst({6}, KEPO_MATRIX_32S);
  // The third row and the sixth column are left out of the active range. If the eights were read,
  // the positions would be 2.
  src.activate(0, 0, 2);
  src.activate(1, 0, 5);
  dst.fill(7);
  ReduceParam ctrl{ZQYRA_ALG_UTILS_REDUCE_ARG_MAX, 0, 0, 0};
  ASSERT_EQ(arm.Reduce(src.list(), 1, dst.list(), &ctrl), 0);
  // Column 0 compares 1 with 2 and gives row 1, column 1 compares 9 with 2 and gives row 0. The
  // last 7 is the fill value, since that column is inactive.
  EXPECT_EQ(dst.stored(), (Values{1, 0, 1, 0, 1, 7}));
  EXPECT_EQ(dst.activeRows(), 5);
  // An empty active range along the reduced axis has no maximum, so the call must fail.
  src.activate(0, 0, 0);
  EXPECT_EQ(arm.Reduce(src.list(), 1, dst.list(), &ctrl), -1);
}

TEST_F(Twins, ReductionRefusesWholeBatches) {
  Tensor good({2, 4}, {0, 1, 0, 0, 0, 0, 1, 0}), first({2}, KEPO_MATRIX_32S), second({2}, KEPO_MATRIX_32S);
  Tensor shorts({2, 4}, KEPO_MATRIX_16S), narrow({2, 3}), turned({2, 4}, KEPO_MATRIX_32F, {1, 0}), floats({2});
  // Four floats take 16 bytes, so a row step of 20 leaves a gap, as does a step of 8 between
  // results of 4 bytes.
  Tensor padded({2, 4, 1}, KEPO_MATRIX_32F, Tensor::Steps{{20, 4, 4}}),
      spaced({2}, KEPO_MATRIX_32S, Tensor::Steps{{8}});
  const std::tuple<kepo_matrix_t, kepo_matrix_t, int> seconds[] = {{shorts, second, -3}, {narrow, second, -1},
                                                                   {turned, second, -1}, {padded, second, -1},
                                                                   {good, floats, -1},   {good, spaced, -1}};
  ReduceParam ctrl{ZQYRA_ALG_UTILS_REDUCE_ARG_MAX, 1, 0, 0};
  for (const auto &[src, dst, status] : seconds) {
    // The valid pair comes first, so a unit that checked pair by pair would already have written
    // its result when it met the second.
    kepo_matrix_t sources[] = {good, src}, results[] = {first, dst};
    EXPECT_EQ(arm.Reduce(sources, 2, results, &ctrl), status);
  }
  ctrl.mode = ZQYRA_ALG_UTILS_REDUCE_MAX;
  EXPECT_EQ(arm.Reduce(good.list(), 1, first.list(), &ctrl), -3);
  // The good pair alone would have given 1 and 2, so zeros show that no refused call wrote
  // anything.
  EXPECT_EQ(first.stored(), Values(2, 0));
}

TEST_F(Twins, ArgMaxTakesTheFirstMaximum) {
  widths = {1, 2, 3, 5, 9};
  for (int shape = 0; shape < 4; ++shape) {
    expectTwins([=](auto &on, Operands &make) {
      // Multiples of four suit the 32-bit positions. The byte shapes have an inner size of 2 * w,
      // which is a multiple of eight.
      const int w = 4 * make.width;
      const std::tuple<Ints, Ints, int, uint32_t> shapes[] = {{{3, 7, 2, w}, {3, 2, w}, 1, KEPO_MATRIX_8U},
                                                              {{200, 2 * w}, {2 * w}, 0, KEPO_MATRIX_8U},
                                                              {{1, 1, 5, w}, {1, 1, w}, 2, KEPO_MATRIX_32S},
                                                              {{3, 5, w}, {3, 5}, 2, KEPO_MATRIX_32S}};
      const auto &[from, to, axis, type] = shapes[shape];
      make.dense = true;
      // The values are all below 0, so a running maximum that started at 0 would never be
      // replaced. Few levels again make many ties.
      const Operand src = make.input(from, KEPO_MATRIX_32F, ties(make, {-5, -1, -3, -4, -kInfinity}));
      return on.ArgMax(src, 1, make.output(to, type), axis);
    });
  }
}

TEST_F(Twins, ArgMaxPassesOverEveryNan) {
  Tensor src({4, 4}, {kNan, kNan, 1, 0, 2, kNan, kNan, 2, kNan, kNan, kNan, kNan, 1, -kInfinity, 3, 2});
  Tensor dst({4}, KEPO_MATRIX_32S);
  ASSERT_EQ(arm.ArgMax(src.list(), 1, dst.list(), 0), 0);
  // Column 1 holds three NaN and then minus infinity, and still gives 0: position 0 stands until
  // something greater than minus infinity appears. Column 3 has its 2 in rows 1 and 3, and the
  // first wins.
  EXPECT_EQ(dst.stored(), (Values{1, 0, 3, 1}));
  ASSERT_EQ(arm.ArgMax(src.list(), 1, dst.list(), 1), 0);
  EXPECT_EQ(dst.stored(), (Values{2, 0, 0, 2}));
}

TEST_F(Twins, ArgMaxRefusesWholeBatches) {
  Tensor good({1, 2, 4}, {0, 0, 0, 0, 1, 1, 1, 1}), first({1, 4}, KEPO_MATRIX_32S), bytes({1, 4}, KEPO_MATRIX_8U);
  Tensor shorts({1, 2, 4}, KEPO_MATRIX_16S), floats({1, 4}), turned({1, 2, 4}, KEPO_MATRIX_32F, {0, 2, 1});
  Tensor batch({2, 2, 4}), ofBatch({2, 4}, KEPO_MATRIX_32S), rows({1, 6}), ofRows({1}, KEPO_MATRIX_32S);
  const std::tuple<kepo_matrix_t, kepo_matrix_t, int, const char *> refused[] = {
      {shorts, first, -3, "src_data_type = 3"},
      {good, floats, -3, "dst_data_type = 5"},
      {good, bytes, -1, "size_in 4 is not a multiple of 8"},
      {rows, ofRows, -1, "size_in 6 is not a multiple of 4"},
      {rows, bytes, -1, "param not support"},
      {turned, first, -1, ""},
      {batch, ofBatch, -1, ""}};
  for (const auto &[src, dst, status, text] : refused) {
    // The refused pair stands between two valid ones, so neither the pair before it nor the one
    // after it may be computed.
    kepo_matrix_t sources[] = {good, src, good}, results[] = {first, dst, first};
    EXPECT_EQ(arm.ArgMax(sources, 3, results, 1), status);
    EXPECT_TRUE(logged(text)) << text;
  }
  // The good source has its maximum in row 1 of each column, so a computed result would be four
  // ones.
  EXPECT_EQ(first.stored(), Values(4, 0));
}

}  // namespace
