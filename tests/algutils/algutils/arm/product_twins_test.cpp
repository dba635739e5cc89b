// The matrix product and the feature matchers of the ARM unit.
#include "tests/algutils/algutils/arm/twins.h"
#include "tests/support/array_matrix.h"

namespace {

using ProductParam = zqyra_alg_utils_matrix_multiply_param_tag;
using MatchParam = zqyra_alg_utils_feature_match_param_tag;

TEST_F(Twins, MatrixMultiply) {
  widths = {1, 5, 16, 17, 32, 47, 66};
  for (const uint32_t type : {KEPO_MATRIX_32F, KEPO_MATRIX_8S}) {
    // The fields are the two transpositions, the factor of the product and beta, the factor of the
    // old result. The cases cover beta at zero and not, with each factor plain and transposed.
    for (ProductParam param :
         {ProductParam{0, 0, 1, 0, {}}, {1, 0, 2, 0, {}}, {0, 1, 0.5f, 0.5f, {}}, {1, 1, -3, 1, {}}}) {
      for (const int m : {1, 8, 15, 16, 17}) {
        expectTwins([&](auto &on, Operands &make) {
          // The inner size changes with the width and stays between 1 and 11: 32 gives 1 + 10 =
          // 11, and 66 gives 1.
          const int k = 1 + make.width % 11, n = make.width;
          // A transposed factor is stored with its sizes swapped, so that the result remains m by
          // n.
          const Operand a = make.input(param.transA ? Ints{k, m} : Ints{m, k}, type);
          const Operand b = make.input(param.transB ? Ints{n, k} : Ints{k, n}, type);
          return on.MatrixMultiply(a, 1, b, 1, make.output({m, n}, type == KEPO_MATRIX_8S ? KEPO_MATRIX_32S : type),
                                   &param);
        });
      }
    }
  }
}

// A float could not hold this sum.
TEST_F(Twins, ProductsOfBytesAreExactAndSaturateWhenAdded) {
  ArrayMatrix<int8_t> a({1, 2001}, KEPO_MATRIX_8S, std::vector<int8_t>(2001, 127));
  ArrayMatrix<int8_t> b({2001, 2}, KEPO_MATRIX_8S, std::vector<int8_t>(4002, 127));
  ArrayMatrix<int> c({1, 2}, KEPO_MATRIX_32S, {INT32_MAX - 5, 2});
  ProductParam param{0, 0, 1, 1, {}};
  ASSERT_EQ(arm.MatrixMultiply(a.list(), 1, b.list(), 1, c.list(), &param), 0);
  // 2001 * 127 * 127 = 32274129 is odd and lies between 2^24 and 2^25, where floats are two apart.
  // Added to INT32_MAX - 5 it has to stop at INT32_MAX instead of wrapping round.
  EXPECT_EQ(c.values, (Ints{INT32_MAX, 2001 * 127 * 127 + 2}));
  // With beta at zero the old contents must not count, although c still holds the sums from
  // before.
  param.beta = 0;
  ASSERT_EQ(arm.MatrixMultiply(a.list(), 1, b.list(), 1, c.list(), &param), 0);
  EXPECT_EQ(c.values, Ints(2, 2001 * 127 * 127));
}

TEST_F(Twins, ProductsOfOtherTypesAreHandedOverOrTheBatchIsRefusedWhole) {
  Tensor factor({1, 1}, Floats{3}, KEPO_MATRIX_8S), word({1, 1}, Floats{1}, KEPO_MATRIX_32S);
  Tensor byte({1, 1}, Floats{2}, KEPO_MATRIX_8S), half({1, 1}, KEPO_MATRIX_16S);
  const kepo_matrix_t factors[] = {factor, factor};
  // One result has 32 bits and the other 8, so the batch succeeds with two kinds of product: 3 * 3
  // + 1 = 10 and 3 * 3 + 2 = 11.
  kepo_matrix_t results[] = {word, byte};
  ProductParam param{0, 0, 1, 1, {}};
  ASSERT_EQ(arm.MatrixMultiply(factors, 2, factors, 1, results, &param), 0);
  EXPECT_EQ(byte.stored(), Values{11});
  results[1] = half;
  EXPECT_EQ(arm.MatrixMultiply(factors, 2, factors, 1, results, &param), -1);
  // The 16-bit result in second place refuses the batch. Had the first product been added again,
  // this would be 19.
  EXPECT_EQ(word.stored(), Values{10});
}

struct MatchShape {
  int queries, length;
};
// Every group of queries on each of the three ways, and rows so long that the tiles are small.
const MatchShape kMatchShapes[] = {{1, 3},  {15, 23}, {17, 26}, {35, 5},   {1, 24},  {2, 28},
                                   {3, 24}, {13, 32}, {10, 24}, {20, 200}, {9, 260}, {33, 510}};

// Whole numbers have the same sum in any order.
Operand wholeFeatures(Operands &make, int rows, int length) {
  Values values(rows * length);
  // The numbers run from -4 to 4. The cast comes before the subtraction so that 0 - 4 is -4 even
  // for an unsigned draw. 510 products of at most 16 reach 8160, far below 2^24, so floats hold
  // the partial sums exactly.
  for (double &value : values) value = static_cast<int>(make.random() % 9) - 4;
  return make.input({rows, length}, KEPO_MATRIX_32F, values);
}

TEST_F(Twins, FeatureMatch) {
  widths = {1, 4, 7, 8, 31, 100};
  for (const MatchShape &shape : kMatchShapes) {
    for (const bool euclid : {false, true}) {
      expectTwins([&](auto &on, Operands &make) {
        MatchParam ctrl{0, static_cast<uint32_t>(shape.length), 0, {}};
        // For odd widths the rows have one element more than the length in ctrl, which shows
        // whether the units stop at that length.
        const int cols = shape.length + make.width % 2;
        const Operand query = wholeFeatures(make, shape.queries, cols), base = wholeFeatures(make, make.width, cols);
        const Operand scores = make.output({shape.queries, make.width}, KEPO_MATRIX_32F);
        return euclid ? on.FeatureMatch_Euclid(query, base, nullptr, scores, &ctrl)
                      : on.FeatureMatch_Cosdist(query, base, nullptr, scores, &ctrl);
      });
    }
  }
}

TEST_F(Twins, BestMatchesAmongTheActiveRows) {
  widths = {3, 9, 40};
  for (const uint32_t number : {0, 2}) {
    expectTwins([&](auto &on, Operands &make) {
      MatchParam ctrl{};
      const Operand query = wholeFeatures(make, 3, 24), base = wholeFeatures(make, make.width + 5, 24);
      // The base has five rows more than this range. Scores and indices have room for the active
      // rows alone.
      KEPO_Matrix_SetActiveRange(base, 0, 0, make.width);
      kepo_matrix_t scores[3], indices[3];
      for (int q = 0; q < 3; ++q) {
        scores[q] = make.output({make.width}, KEPO_MATRIX_32F);
        indices[q] = make.output({make.width}, KEPO_MATRIX_32S);
      }
      const Operand table = make.input({3}, KEPO_MATRIX_32F, Values{0.25, 0.5, 0.75});
      return on.FeatureMatch_CosdistWithTopN(query, base, table, scores, indices, &ctrl, number, 0.5f);
    });
  }
}

// The products are 2^24, 1, 1, 1, -2^24 and zeros. In element order the ones are lost; four lanes keep them.
TEST_F(Twins, EachWayToACosineHasItsOrderOfSums) {
  struct Case {
    int queries, length, query, base;
    bool inLanes;
  };
  // Which way is taken depends on the place in the matrix as well as on its size. With three
  // queries of 24, base row 7 is added in element order and row 8, the last of nine, in lanes;
  // with 17 queries of 26, query 16 is the one left over.
  for (const Case &c : {Case{2, 24, 0, 0, true},
                        {3, 24, 2, 7, false},
                        {3, 24, 2, 8, true},
                        {10, 24, 8, 0, true},
                        {15, 23, 0, 0, true},
                        {17, 26, 15, 8, false},
                        {17, 26, 16, 0, true}}) {
    Tensor query({c.queries, c.length}), base({9, c.length}), scores({c.queries, 9});
    query.fill(1);
    // Elements 0 and 4 fall into the same lane of four and cancel there, while the ones add up in
    // the other lanes. In element order 2^24 + 1 rounds back to 2^24 as a float, so the ones
    // vanish before the last term.
    for (int i = 0; i < 5; ++i) base.set({c.base, i}, i == 0 ? 0x1p24f : i == 4 ? -0x1p24f : 1);
    MatchParam ctrl{};
    ASSERT_EQ(arm.FeatureMatch_Cosdist(query, base, nullptr, scores, &ctrl), 0);
    // The score is 0.5 + 0.5 * sum: 2 for the sum 3 of the lanes, 0.5 for the sum 0 of the element
    // order.
    EXPECT_EQ(scores.at({c.query, c.base}), c.inLanes ? 2 : 0.5) << c.queries << " x " << c.length;
    expectNoAllocationOnceWarm([&] { return arm.FeatureMatch_Cosdist(query, base, nullptr, scores, &ctrl); });
  }
}

TEST_F(Twins, MatchersLeaveOtherTypesToTheNextUnit) {
  Tensor floats({2, 2}), shorts({2, 2}, KEPO_MATRIX_16S), table({2}, KEPO_MATRIX_8U);
  MatchParam ctrl{};
  // Each of the calls has something of an unsuitable type: the features here, then the scores, the
  // table, and in the last one the base alone.
  EXPECT_EQ(arm.FeatureMatch_Cosdist(shorts, shorts, nullptr, floats, &ctrl), -1);
  EXPECT_EQ(arm.FeatureMatch_Cosdist(floats, floats, nullptr, shorts, &ctrl), -1);
  EXPECT_EQ(arm.FeatureMatch_Cosdist(floats, floats, table, floats, &ctrl), -1);
  EXPECT_EQ(arm.FeatureMatch_Euclid(floats, shorts, nullptr, floats, &ctrl), -1);
}

}  // namespace
