// Scores of features, the best matches, and the feature database.
#include "algutils/src/algutils/common/matching/matching.h"
#include "tests/algutils/algutils/tensor_fixture.h"
#include "tests/support/array_matrix.h"

namespace {

using Index = Tensor::Index;
enum : uint32_t { kCos, kHamming, kEuclid };
// The shift binds tighter than the or, so the 8 fraction bits go into the type word from bit 12
// up. One half is then stored as 128.
constexpr uint32_t kQ8 = KEPO_MATRIX_16S | 8 << 12;

// Tests call match() for the full score matrix or best() for ranked rows. Both read ctrl, which
// starts zeroed: mode kCos, and a match size of 0, which stands for the whole row. What best()
// finds stays in topScores and topIndex until the next call.
struct MatchTest : TensorFixture {
  // The library takes the table before the scores. Here the table comes last so that it can be
  // left out.
  int match(kepo_matrix_t query, kepo_matrix_t base, kepo_matrix_t scores, kepo_matrix_t table = nullptr) {
    return ZQYRA_ALG_Utils_FeatureMatch(handle, query, base, table, scores, &ctrl);
  }
  // A number of 0 sets no limit; the rows that pass the threshold then come in base order, not by
  // score.
  int best(kepo_matrix_t query, kepo_matrix_t base, uint32_t number, float threshold = 0) {
    return ZQYRA_ALG_Utils_FeatureMatchWithTopN(handle, query, base, nullptr, topScores.list(), topIndex.list(), &ctrl,
                                                number, threshold);
  }
  // The buffers keep their six rows, and the call reports its count through the active rows.
  // Reading further would give leftovers of earlier calls.
  Ints indices() const { return {topIndex.values.begin(), topIndex.values.begin() + topIndex.activeRows()}; }
  Floats scores() const { return {topScores.values.begin(), topScores.values.begin() + topScores.activeRows()}; }

  zqyra_alg_utils_feature_match_param_tag ctrl{};
  // Room for six matches. Refusals relies on this being one less than its seven base rows.
  ArrayMatrix<float> topScores{{6}, KEPO_MATRIX_32F};
  ArrayMatrix<int> topIndex{{6}, KEPO_MATRIX_32S};
};

// Bit for bit: blocks of base rows and their remainder, groups of elements and theirs, in padded rows.
TEST_F(MatchTest, FloatsAreSummedInElementOrder) {
  std::uniform_real_distribution<float> values(-1, 1);
  // A base row holds 23 floats, 92 bytes, but the next one starts after 100, so code that ignores
  // the step reads wrong values. The result has one row more than the query, and the active rows
  // must come back as 3.
  Tensor query({3, 23}), base({19, 23}, KEPO_MATRIX_32F, Tensor::Steps{{100, 4}}), result({4, 19});
  for (Tensor *tensor : {&query, &base}) tensor->forEach([&](const Index &at) { tensor->set(at, values(random)); });
  for (const uint32_t mode : {kCos, kEuclid}) {
    for (const int length : {3, 20, 23}) {
      // 23 % 23 gives 0, which asks for the full row; 3 and 20 are passed as they are.
      ctrl = {mode, static_cast<uint32_t>(length % 23), 0, {}};
      ASSERT_EQ(match(query, base, result), 0);
      ASSERT_EQ(result.activeRows(), 3);
      for (int pair = 0; pair < 3 * 19; ++pair) {
        float sum = 0;
        for (int i = 0; i < length; ++i) {
          float a = query.at({pair / 19, i}), b = base.at({pair % 19, i});
          // Both factors become the difference, so the sum below adds its square.
          if (mode == kEuclid) a = b = a - b;
          // Whole groups of four are multiplied and then added, with two roundings; the rest is
          // fused, with one. Length 23 has 20 elements of the first kind and 3 of the second,
          // length 3 has fused ones only. Exact equality below depends on this split.
          sum = i < length / 4 * 4 ? sum + a * b : std::fma(a, b, sum);
        }
        // Cosine mode maps a dot product from -1..1 to 0..1. The rows are not normalised, so
        // results may leave that range.
        ASSERT_EQ(result.at({pair / 19, pair % 19}), mode == kCos ? (sum + 1) / 2 : std::sqrt(sum)) << length;
      }
    }
  }
  expectNoAllocationOnceWarm([&] { return match(query, base, result); });
}

TEST_F(MatchTest, HammingAndCosineGoThroughTheNearestEntryOfATable) {
  ArrayMatrix<uint32_t> bits({1, 2}, KEPO_MATRIX_32S, {0xF0F0F0F0, 7});
  // Against the 64 query bits, the first row differs in none, the second in all, and the third in
  // 16, which gives 48 / 64 = 0.75.
  ArrayMatrix<uint32_t> others({3, 2}, KEPO_MATRIX_32S, {0xF0F0F0F0, 7, 0x0F0F0F0F, ~7u, 0xF0F00F0F, 7});
  Tensor result({1, 3}), table({3}, {10, 20, 30});
  ctrl.mode = kHamming;
  ASSERT_EQ(match(bits, others, result), 0);
  EXPECT_EQ(result.stored(), (Values{1, 0, 0.75}));
  ASSERT_EQ(match(bits, others, result, table), 0);
  // A score picks entry score * 2 of the three, rounded: 0.75 gives 1.5, so entry 2, which is 30.
  EXPECT_EQ(result.stored(), (Values{30, 10, 30}));
  ctrl.mode = kCos;
  // The scores are 0.5, about 1.5e38 and NaN. They pick the middle entry, the last one after
  // clamping, and the first one, so no score reads outside the table.
  ASSERT_EQ(match(Tensor({1, 1}, Floats{1}), Tensor({3, 1}, {0, 3e38f, kNan}), result, table), 0);
  EXPECT_EQ(result.stored(), (Values{20, 30, 10}));
}

TEST_F(MatchTest, FixedPointScalesByFractionBitsOrByTheMatrix) {
  // The dot products with the query are 0.5, 3 and -3, hence 0.75, 2 and -1 from match(). best()
  // clamps the last two to 1 and 0.
  const Floats rows = {0.5f, 0, 0, 0, 0.25f, 2, 2, 0, 0, 0, -2, -2, 0, 0, 0};
  Tensor query({1, 5}, {0.5f, 1, 0, 0, 1}, kQ8), base({3, 5}, rows, KEPO_MATRIX_16S | 4 << 12), result({1, 3});
  ASSERT_EQ(match(query, base, result), 0);
  EXPECT_EQ(result.stored(), (Values{0.75, 2, -1}));
  ASSERT_EQ(best(query, base, 0), 0);
  EXPECT_EQ(scores(), (Floats{0.75, 1, 0}));

  // The same numbers now get their scale from the matrix and not from the type. They are multiples
  // of 0.5 and 0.125, so they are stored exactly and the scores must not change.
  Tensor scaledQuery({1, 5}, KEPO_MATRIX_16S, {}, 0.5f), scaledBase({3, 5}, KEPO_MATRIX_16S, {}, 0.125f);
  scaledQuery.assign({0.5f, 1, 0, 0, 1});
  scaledBase.assign(rows);
  ASSERT_EQ(best(scaledQuery, scaledBase, 0), 0);
  EXPECT_EQ(scores(), (Floats{0.75, 1, 0}));
  // A dot product of raw integers can be corrected by one factor for scale but not for a bias, so
  // a base with a bias is refused.
  KEPO_Matrix_SetScaleAndBias(scaledBase, 1, 1);
  EXPECT_EQ(best(scaledQuery, scaledBase, 0), -1);
  EXPECT_TRUE(logged("base_bias == 0.0"));
}

TEST_F(MatchTest, BestMatchesByNumberAndThreshold) {
  struct Case {
    Floats scores;
    uint32_t number;
    float threshold;
    Ints expected;
  };
  // Ties need not come in row order: of five equal scores with room for four, row 4 is left out
  // and row 0 comes last. A score equal to the threshold is kept, as 0.625 and 0.75 show. A number
  // above the row count, 100 for two rows, returns both rows.
  for (const Case &c : {Case{{0.25, 0.875, 0.875, 0.5, 0.5}, 3, 0, {1, 2, 3}},
                        {{0.5, 0.5, 0.5, 0.5, 0.5}, 4, 0, {1, 2, 3, 0}},
                        {{0.75, 0.25, 0.625}, 0, 0.625, {0, 2}},
                        {{0.75, 0.25, 0.625}, 0, 0, {0, 1, 2}},
                        {{0.875, 0.5, 0.75}, 3, 0.75, {0, 2}},
                        {{0.875, 0.5, 0.75}, 2, 0.95, {}},
                        {{0.25, 0.5}, 100, 0, {1, 0}}}) {
    // The row behind the active ones would win.
    const int count = c.scores.size();
    // The extra row holds 1 and would score (1 + 1) / 2 = 1, above each score in the cases.
    Tensor base({count + 1, 1});
    base.fill(1);
    // Inverts the cosine mapping: 0.875 is stored as 0.75, and (0.75 + 1) / 2 gives 0.875 back.
    // The scores used as expected results are multiples of 1/8, so this is exact.
    for (int b = 0; b < count; ++b) base.set({b, 0}, 2 * c.scores[b] - 1);
    base.activate(0, 0, count);
    ASSERT_EQ(best(Tensor({1, 1}, Floats{1}), base, c.number, c.threshold), 0);
    EXPECT_EQ(indices(), c.expected);
    for (size_t i = 0; i < c.expected.size(); ++i) EXPECT_EQ(scores().at(i), c.scores[c.expected[i]]);
  }
}

TEST_F(MatchTest, TheHeapAgreesWithSorting) {
  Floats values(500);
  // 500 values out of 100 possible ones force many ties.
  for (float &value : values) value = random() % 100;
  std::vector<yra::matching::Match> top(37);
  yra::matching::select_topn_by_heap(top.data(), top.size(), values.data(), values.size());
  Floats sorted = values;
  std::sort(sorted.rbegin(), sorted.rend());
  for (size_t i = 0; i < top.size(); ++i) {
    EXPECT_EQ(top[i].score, sorted[i]);
    // Tied entries may come in any order, so the index is checked through the value it points to.
    EXPECT_EQ(values[top[i].index], sorted[i]);
  }
}

TEST_F(MatchTest, Refusals) {
  Tensor query({2, 4}), base({7, 4}), result({2, 7}), table({2}), byteTable({2}, KEPO_MATRIX_8U), one({1, 4});
  // Two query rows need two rows of scores.
  EXPECT_EQ(refusal(match(query, base, Tensor({1, 7}))), "acvtive_query_row_length <= KEPO_Matrix_Rows(scores)");
  EXPECT_EQ(refusal(match(query, Tensor({7, 4}, KEPO_MATRIX_32F, Index{1, 0}), result)),
            "KEPO_Matrix_Step(base) % KEPO_Matrix_ElementSize(base) == 0");
  EXPECT_EQ(refusal(unit.FeatureMatch_Cosdist(query, base, byteTable, result, &ctrl)),
            "KEPO_Matrix_Type(table) == KEPO_MATRIX_32F");
  EXPECT_EQ(refusal(unit.FeatureMatch_Euclid(query, Tensor({7, 4}, KEPO_MATRIX_8U), nullptr, result, &ctrl)),
            "KEPO_Matrix_Type(base) == KEPO_MATRIX_32F");
  // Seven matches are asked of an index list with six rows.
  EXPECT_EQ(refusal(best(one, base, 7)), "(int)top_number_tmp <= top_index_sizes[0]");
  // With number 0, room is needed for each of the seven base rows, even if the threshold would
  // drop some.
  EXPECT_EQ(refusal(best(one, base, 0, 0.9f)), "entries <= KEPO_Matrix_Size(top_index[i], 0)");
  // The index list has room for three here, but the scores go to the two rows of table.
  EXPECT_EQ(refusal(ZQYRA_ALG_Utils_FeatureMatchWithTopN(handle, one, base, nullptr, table.list(), topIndex.list(),
                                                         &ctrl, 3, 0)),
            "entries <= KEPO_Matrix_Size(top_scores[i], 0)");
  ctrl.match_size = 5;
  EXPECT_EQ(refusal(match(query, base, result)), "ctrl->match_size <= (yra_uint32_t)KEPO_Matrix_Cols(query)");
  // Replacing ctrl also clears the match size of 5, which would otherwise be refused first.
  ctrl = {kEuclid, 0, 0, {}};
  EXPECT_EQ(refusal(match(query, base, result, table)), "table == NULL");
  Tensor numbers({2, 7}, KEPO_MATRIX_32S);
  EXPECT_EQ(
      ZQYRA_ALG_Utils_FeatureMatchWithTopN(handle, query, base, nullptr, result.list(), numbers.list(), &ctrl, 1, 0),
      -1);
  // The call above is checked by its status alone, so its log text is removed before the next
  // refusal is read.
  log.take();
  query.activate(0, 1, 1);
  EXPECT_EQ(refusal(match(query, base, result)), "acvtive_query_row_start == 0");
}

// database is the one in use, and all keeps each one created, because a test may make several. The
// destructor releases them and expects success.
struct DatabaseTest : MatchTest {
  ~DatabaseTest() override {
    for (FeatureMatchHandle *made : all) EXPECT_EQ(ZQYRA_ALG_Utils_FeatureMatch_Destroy(made), 0);
  }
  int create(uint32_t type, uint32_t capacity, uint32_t mode = kCos) {
    // Rows in these databases have two elements.
    zqyra_alg_utils_feature_match_create_param_tag param{mode, 2, type, 0, capacity};
    const int status = ZQYRA_ALG_Utils_FeatureMatch_Create(&database, &param, handle);
    if (database) all.push_back(database);
    return status;
  }
  int add(kepo_matrix_t rows) { return ZQYRA_ALG_Utils_FeatureMatch_AddBase(database, rows, 0, &id); }
  // The ids are written as floats for convenience and stored as 32-bit integers, one per row.
  int update(kepo_matrix_t rows, const Floats &ids) {
    return ZQYRA_ALG_Utils_FeatureMatch_Update(database, rows, Tensor({int(ids.size()), 1}, ids, KEPO_MATRIX_32S));
  }
  int get(const Floats &ids, kepo_matrix_t rows) {
    return ZQYRA_ALG_Utils_FeatureMatch_GetFeatures(database, Tensor({int(ids.size()), 1}, ids, KEPO_MATRIX_32S), rows);
  }
  int search(kepo_matrix_t query, uint32_t number) {
    return ZQYRA_ALG_Utils_FeatureMatch_Search(database, query, nullptr, topScores.list(), topIndex.list(), &ctrl,
                                               number, 0);
  }

  FeatureMatchHandle *database = nullptr;
  std::vector<FeatureMatchHandle *> all;
  // Starts at a value that add() does not return in these tests, so an id of 0 must really have
  // been written.
  uint32_t id = 99;
};

TEST_F(DatabaseTest, FindsWhatWasAddedAndUpdated) {
  ASSERT_EQ(create(KEPO_MATRIX_32F, 6), 0);
  Tensor query({1, 2}, {0, 1}), padded({2, 2}, KEPO_MATRIX_32F, Tensor::Steps{{20, 4}}), rows({3, 2});
  // Searching an empty database succeeds with no matches.
  ASSERT_EQ(search(query, 3), 0);
  EXPECT_EQ(indices(), Ints{});
  // The rows score 0.25 and 0.75 against the query, and the one added next scores 0, hence the
  // order 1, 0, 2. Each row takes 8 of its 20 bytes.
  padded.assign({1, -0.5f, 0, 0.5f});
  ASSERT_EQ(add(padded), 0);
  EXPECT_EQ(id, 0u);
  ASSERT_EQ(add(Tensor({1, 2}, {0, -1})), 0);
  EXPECT_EQ(id, 2u);
  ASSERT_EQ(search(query, 1000), 0);
  EXPECT_EQ(indices(), (Ints{1, 0, 2}));

  // Row 3 is skipped and holds zeros. The id of the inactive row does not count.
  Tensor newer({2, 2}, {0, 1, 5, 5});
  newer.activate(0, 0, 1);
  ASSERT_EQ(update(newer, {4, 77}), 0);
  ASSERT_EQ(search(query, 1000), 0);
  // The scores are 1, 0.75, 0.5, 0.25 and 0; the 0.5 belongs to the zeros of row 3.
  EXPECT_EQ(indices(), (Ints{4, 1, 3, 0, 2}));
  ASSERT_EQ(get({4, 3, 0}, rows), 0);
  EXPECT_EQ(rows.stored(), (Values{0, 1, 0, 0, 1, -0.5}));
  expectNoAllocationOnceWarm([&] { return search(query, 2); });
}

TEST_F(DatabaseTest, EachDatabaseTakesTheScaleOfItsFirstRows) {
  // The stored integers are 1 and then 2, yet both databases must score 0.5 * 0.5 + 0.5 * 0.5 =
  // 0.5 as 0.75. A scale shared between them would fail in the second round.
  for (const float scale : {0.5f, 0.25f}) {
    ASSERT_EQ(create(KEPO_MATRIX_16S, 4), 0);
    Tensor row({1, 2}, KEPO_MATRIX_16S, {}, scale);
    row.assign({0.5f, 0.5f});
    ASSERT_EQ(add(row), 0);
    ASSERT_EQ(search(row, 1), 0);
    EXPECT_EQ(scores(), Floats{0.75});
    EXPECT_EQ(add(Tensor({1, 2}, KEPO_MATRIX_16S)), -1);
    EXPECT_TRUE(logged("update_and_check_scale_bias failed"));
    // The fraction bits are part of the type, so this row is refused before scales matter.
    EXPECT_EQ(add(Tensor({1, 2}, kQ8)), -1);
    EXPECT_TRUE(logged("KEPO_Matrix_Type(base) == KEPO_Matrix_Type(database_matrix)"));
  }
}

TEST_F(DatabaseTest, Refusals) {
  const auto fails = [this](int status, const char *text) {
    EXPECT_EQ(status, -1) << text;
    EXPECT_TRUE(logged(text)) << text;
  };
  fails(create(KEPO_MATRIX_32F, 5, kHamming), "not support mode: 1,");
  fails(create(KEPO_MATRIX_32S, 5), "not support data_type: 4,");
  fails(create(KEPO_MATRIX_32F, UINT32_MAX), "KEPO_Matrix_Create failed!!!");
  EXPECT_EQ(database, nullptr);
  ASSERT_EQ(create(KEPO_MATRIX_32F, 5), 0);
  Tensor one({1, 2}), three({3, 2});
  ASSERT_EQ(add(three), 0);
  fails(add(three), "current_database_num: (3) + add_base_num: (3) > max_database_num: (5)");
  // An update may go past the rows added so far, up to the capacity: id 4 would pass with three
  // rows. Reading is limited to rows in use, so id 3 is already refused below.
  fails(update(one, {5}), "current_max_matrix_id: (5) > max_database_id: (4)");
  fails(update(one, {-1}), "id >= 0");
  fails(get({3}, one), "current_idx_max_id: (3) > max_database_id: (2)");
  fails(get({-1}, one), "id >= 0");
  fails(get({0}, three), "KEPO_Matrix_Rows(feature) <= KEPO_Matrix_Size(idx, 0)");
  ctrl.match_size = 3;
  fails(search(one, 1), "ctrl->match_size <=");
  three.activate(0, 1, 1);
  fails(add(three), "start == 0");
}

}  // namespace
