// The best entries of tensors, and the suppression of boxes class by class.
#include <numeric>

#include "tests/algutils/algutils/tensor_fixture.h"

namespace {

// Picks the best entries of tensors, and suppresses overlapping boxes class by class. The first
// half writes its findings into an integer matrix, a row for each image and split, which a second
// entry point reads back; a lookup therefore needs a run before it. The second half writes rows of
// class, score and box, and optionally the index of the box. It has two ways through, with
// different orders of output, so most cases are run with output_index off and on.
struct TopNCall {
  int run() {
    return ZQYRA_ALG_Utils_TopN_process(handle, inputs.data(), inputs.size(), splits.size(), splits.data(), tops.data(),
                                        thresholds, result);
  }

  void *handle;
  kepo_matrix_t result;
  std::vector<kepo_matrix_t> inputs{};
  // No splits means a single one over all channels, which then uses the first of the tops.
  std::vector<uint32_t> splits{}, tops{2, 3};
  const float *thresholds = nullptr;
};

struct TopN : TensorFixture {
  using Found = std::pair<Ints, Floats>;
  // Copies the entries out of the row, so that a result can be compared after the matrix is
  // written again.
  Found found(uint32_t image, uint32_t split) {
    uint32_t count = 0;
    float *values = nullptr;
    int32_t *indices = nullptr;
    EXPECT_EQ(ZQYRA_ALG_Utils_TopN_result(result, image, split, &count, &values, &indices), 0);
    return {{indices, indices + count}, {values, values + count}};
  }
  // For the status alone; what the lookup leaves in the three variables is not read.
  int lookUp(kepo_matrix_t matrix, uint32_t image) {
    uint32_t count;
    float *values;
    int32_t *indices;
    return ZQYRA_ALG_Utils_TopN_result(matrix, image, 0, &count, &values, &indices);
  }

  // Two images with two splits make 4 rows. Of the 10 columns the first 4 describe the row, and
  // the other 6 hold up to 3 indices and 3 values.
  Tensor result{{4, 10}, KEPO_MATRIX_32S};
  TopNCall call{handle, result};
};

TEST_F(TopN, JoinsAndSplitsInputsOfEveryTypeAndOrder) {
  // The inputs have 3 + 1 channels together, shared out as 1 to 3: channel 0 makes the first
  // split, and the rest, across both inputs, the second.
  call.splits = {1, 3};
  for (const uint32_t type : {KEPO_MATRIX_32F, KEPO_MATRIX_16F}) {
    for (const Tensor::Index &order : {Tensor::Index{0, 1, 2, 3}, {0, 2, 3, 1}}) {
      Tensor first({2, 3, 2, 2}, type, order), second({2, 1, 2, 2}, type, order);
      first.assign({5, 7, 7, 3, 1, 9, 2, 0, 0, 0, 8, 4, -1, -2, -3, -4, 0, 0, 0, 0, 0, 0, 0, 1});
      second.assign({0, 8.5f, 0, 0, 0, 0, 0, 2});
      call.inputs = {first, second};
      expectNoAllocationOnceWarm([&] { return call.run(); });
      EXPECT_EQ(column<int>(result, 3), (Ints{2, 3, 2, 3}));
      // Of equal values the one with the lower index comes first.
      EXPECT_EQ(found(0, 0), (Found{{1, 2}, {7, 7}}));
      // Indices start at 0 in every split and run through its channels in logical order, whatever
      // the order in memory. The 8.5 is second in the third channel of the split, with 4 values to
      // a channel: 2 * 4 + 1 = 9.
      EXPECT_EQ(found(0, 1), (Found{{1, 9, 6}, {9, 8.5f, 8}}));
      EXPECT_EQ(found(1, 0), (Found{{0, 1}, {-1, -2}}));
      EXPECT_EQ(found(1, 1), (Found{{11, 7, 0}, {2, 1, 0}}));
    }
  }
}

TEST_F(TopN, ThresholdsAndValuesThatAreNoNumbers) {
  Tensor input({2, 4}, {0.1f, kNan, 0.5f, kInfinity, 0.4f, -kInfinity, 0, 0});
  const float threshold = 0.5f;
  call.inputs = {input};
  call.thresholds = &threshold;
  ASSERT_EQ(call.run(), 0);
  // A value at the threshold is still taken, and NaN is not.
  EXPECT_EQ(found(0, 0), (Found{{3, 2}, {kInfinity, 0.5f}}));
  EXPECT_EQ(found(1, 0), Found{});
  call.thresholds = nullptr;
  call.tops = {3};
  ASSERT_EQ(call.run(), 0);
  // Without a threshold NaN still loses, here to the 0.1 at index 0.
  EXPECT_EQ(found(0, 0).first, (Ints{3, 2, 0}));
  for (int round = 0; round < 100; ++round) {
    spoil(input);
    ASSERT_EQ(call.run(), 0);
    ASSERT_EQ(found(1, 0).first.size(), 3u);
  }
}

TEST_F(TopN, LooksUpOnlyRowsThatAreThere) {
  Tensor input({2, 4}), narrow({1, 3});
  call.inputs = {input};
  ASSERT_EQ(call.run(), 0);
  // There are images 0 and 1 only. A row that is not found gives -1, a matrix that cannot be such
  // a result -2.
  EXPECT_EQ(lookUp(result, 2), -1);
  EXPECT_TRUE(logged("can't find the batchIndex:2 splitIndex:0 form mat:"));
  result.set({1, 2}, 4);
  EXPECT_EQ(lookUp(result, 1), -2);
  // Three columns are too few even for the description of a row.
  EXPECT_EQ(lookUp(narrow, 0), -2);
  log.take();
  // A run without images succeeds and leaves nothing to look up.
  input.activate(0, 0, 0);
  ASSERT_EQ(call.run(), 0);
  EXPECT_EQ(refusal(lookUp(result, 0)), "s32Ret == 0 && num > 0");
}

TEST_F(TopN, RefusesWhatDoesNotFit) {
  using Call = TopNCall;
  Tensor input({2, 4}), flat({4}), deep({2, 4, 1}), more({3, 4}), late({3, 4}), half({2, 4}, KEPO_MATRIX_16F);
  // Two active rows like the input, but beginning at row 1, so only the start can be what is
  // refused.
  late.activate(0, 1, 2);
  call.inputs = {input};
  // In 32 bits UINT32_MAX + 3 wraps to 2, which divides the 4 channels, so the sum of the splits
  // must not wrap. Four tops need 4 * 8 = 32 bytes, and behind the first 4 columns a row has 24.
  // Three images with two splits would need 6 rows of the 4.
  expectRefusals(call, -2,
                 {
                     {"in_num > 0 && in_num <= 1024", [](Call &c) { c.inputs.clear(); }},
                     {"KEPO_Matrix_Ndims(in_data[i]) >= 2", [&](Call &c) { c.inputs.push_back(flat); }},
                     {"start == 0", [&](Call &c) { c.inputs.push_back(late); }},
                     {"s0 == h", [&](Call &c) { c.inputs.push_back(more); }},
                     {"s2 == KEPO_Matrix_Size(in_data[i], 2)", [&](Call &c) { c.inputs.push_back(deep); }},
                     {"split_array[i] > 0",
                      [](Call &c) {
                        c.splits = {4, 0};
                      }},
                     {"total_s1 % total_split == 0",
                      [](Call &c) {
                        c.splits = {1, 2};
                      }},
                     {"total_s1 % total_split == 0",
                      [](Call &c) {
                        c.splits = {UINT32_MAX, 3};
                      }},
                     {"top_number[i] > 0", [](Call &c) { c.tops = {0}; }},
                     {">= max_top_num * (sizeof(int) + sizeof(float))", [](Call &c) { c.tops = {4}; }},
                     {">= s0 * split_num",
                      [&](Call &c) {
                        c.inputs = {more};
                        c.splits = {1, 1};
                      }},
                 });
  expectRefusals(call, -1,
                 {
                     {"Matrix data type not equal (7 != 5).\n", [&](Call &c) { c.inputs.push_back(half); }},
                     {"Matrix data type(4) not supported.\n", [&](Call &c) { c.inputs = {result}; }},
                 },
                 &Call::result);
}

TEST_F(TopN, AnnouncesItsAccesses) {
  const Tensor first({2, 4}), second({2, 4});
  call.inputs = {first, second};
  expectAnnouncements(call.inputs, {result}, [&] { return call.run(); });
}

struct NmsCall {
  int run() { return ZQYRA_ALG_Utils_Multiclass_Nms(handle, src, dst, index, &param); }

  void *handle;
  kepo_matrix_t src[2], dst, index;
  zqyra_alg_utils_multiclass_nms_param_tag param{-1, -1, 0.3f, 0.1f, 1, -1, 0, 0};
};

struct MulticlassNms : TensorFixture {
  MulticlassNms() {
    // In pixels the second overlaps the first by 50 / 150 and the third by 20 / 180.
    const Floats ofImage{0, 0, 9, 9, 5, 0, 14, 9, 13, 0, 22, 9};
    boxes.forEach([&](const Tensor::Index &at) { boxes.set(at, ofImage[at[1] * 4 + at[2]]); });
    // Listed by image, class and box, though the boxes vary slowest within an image in memory.
    // Image 0 has 0.5, 0.6, 0.2 in class 0 and 0.9, 0.1, 0.3 in class 1; image 1 has just the 0.4.
    scores.assign({0.5f, 0.6f, 0.2f, 0.9f, 0.1f, 0.3f, 0, 0, 0, 0, 0, 0.4f});
  }
  Floats scoresFound() {
    EXPECT_EQ(call.run(), 0);
    return column(dst, 1);
  }

  // 2 images * 2 classes * 3 boxes make 12 rows, enough even if nothing is suppressed.
  Tensor boxes{{2, 3, 4}}, scores{{2, 2, 3}, KEPO_MATRIX_32F, Tensor::Index{0, 2, 1}}, dst{{12, 6}},
      index{{12}, KEPO_MATRIX_32S};
  NmsCall call{handle, {boxes, scores}, dst, index};
};

TEST_F(MulticlassNms, OrdersByScoreOrWithIndicesByClass) {
  // In class 0 the 0.6 suppresses the 0.5, as 1 / 3 is more than 0.3, and the 0.2 stays with 1 /
  // 9. The 0.1 of class 1 is not above the score threshold. Images follow one another, so 0.4
  // comes last.
  EXPECT_EQ(scoresFound(), (Floats{0.9f, 0.6f, 0.3f, 0.2f, 0.4f}));
  expectRow(dst, 1, {0, 0.6f, 5, 0, 14, 9});
  call.param.output_index = 1;
  EXPECT_EQ(scoresFound(), (Floats{0.6f, 0.2f, 0.9f, 0.3f, 0.4f}));
  expectRow(dst, 4, {1, 0.4f, 13, 0, 22, 9});
  // The index counts boxes across images: box 2 of image 1 is 3 + 2 = 5.
  EXPECT_EQ(column<int>(index, 0), (Ints{1, 2, 0, 2, 5}));
}

TEST_F(MulticlassNms, FollowsItsParameters) {
  using Param = zqyra_alg_utils_multiclass_nms_param_tag;
  // The lists are the scores with output_index 0 and with 1. The limit after suppression is for an
  // image, not for a class: of three the best are chosen, then grouped by class. A score_thresh of
  // 0 lets zeros through in the direct way only: two of class 0 and one of class 1 survive in
  // image 1. With a decay both ways give the order by class.
  const struct {
    std::function<void(Param &)> change;
    Floats direct, general;
  } cases[] = {
      {[](Param &p) { p.background_class = 1; }, {0.6f, 0.2f}, {0.6f, 0.2f}},
      {[](Param &p) { p.pre_nms_topn = 1; }, {0.9f, 0.6f, 0.4f}, {0.6f, 0.9f, 0.4f}},
      {[](Param &p) { p.post_nms_topn = 3; }, {0.9f, 0.6f, 0.3f, 0.4f}, {0.6f, 0.9f, 0.3f, 0.4f}},
      {[](Param &p) { p.post_nms_topn = 0; }, {}, {}},
      {[](Param &p) { p.score_thresh = 0.4f; }, {0.9f, 0.6f}, {0.6f, 0.9f}},
      {[](Param &p) { p.score_thresh = 0; }, {0.9f, 0.6f, 0.3f, 0.2f, 0.4f, 0, 0, 0}, {0.6f, 0.2f, 0.9f, 0.3f, 0.4f}},
      // An overlap at the threshold, and 36 / 126 without the border.
      {[](Param &p) { p.nms_thresh = 1.0f / 3; },
       {0.9f, 0.6f, 0.5f, 0.3f, 0.2f, 0.4f},
       {0.6f, 0.5f, 0.2f, 0.9f, 0.3f, 0.4f}},
      {[](Param &p) { p.coords_normalized = 1; },
       {0.9f, 0.6f, 0.5f, 0.3f, 0.2f, 0.4f},
       {0.6f, 0.5f, 0.2f, 0.9f, 0.3f, 0.4f}},
      // From 0.8 to 0.2, and no further.
      {[](Param &p) {
         p.nms_thresh = 0.8f;
         p.nms_decay = 0.25f;
       },
       {0.6f, 0.2f, 0.9f, 0.3f, 0.4f},
       {0.6f, 0.2f, 0.9f, 0.3f, 0.4f}},
  };
  const Param usual = call.param;
  for (const auto &each : cases) {
    SCOPED_TRACE(&each - cases);
    // Every case starts from the usual parameters, or the changes would add up.
    call.param = usual;
    each.change(call.param);
    EXPECT_EQ(scoresFound(), each.direct);
    call.param.output_index = 1;
    EXPECT_EQ(scoresFound(), each.general);
  }
}

TEST_F(MulticlassNms, ComparesWithAllThatWereKept) {
  // 100 boxes apart from each other, and each once more with a lower score.
  Tensor many({1, 200, 4}), falling({1, 1, 200}), rows({200, 6});
  // Box k runs from 10k to 10k + 5 in both directions, and box 100 + k is the same again.
  many.forEach([&](const Tensor::Index &at) { many.set(at, at[1] % 100 * 10 + at[2] / 2 * 5); });
  falling.forEach([&](const Tensor::Index &at) { falling.set(at, 200 - at[2]); });
  ASSERT_EQ((NmsCall{handle, {many, falling}, rows, nullptr}.run()), 0);
  // The first duplicate comes up when 100 boxes are already kept, and the last has to be compared
  // with the hundredth of them. A limit on the comparisons would let some through.
  EXPECT_EQ(rows.activeRows(), 100);
}

TEST_F(MulticlassNms, TakesTheBestOfManyAndOfEqualOnesTheFirst) {
  // The boxes are all alike, and with a threshold of 1 none suppresses another, so the scores
  // alone decide.
  Tensor many({1, 300, 4}), values({1, 1, 300});
  scatter(values, 1, 40);
  Ints best(300);
  std::iota(best.begin(), best.end(), 0);
  std::stable_sort(best.begin(), best.end(), [&](int a, int b) { return values.at({0, 0, a}) > values.at({0, 0, b}); });
  // Falling, because resize can only cut the sorted list; growing it again would add zeros.
  for (const int most : {12, 5, 1, 0}) {
    best.resize(most);
    ASSERT_EQ((NmsCall{handle, {many, values}, dst, index, {-1, most, 1, 0, 1, -1, 0, 1}}.run()), 0);
    EXPECT_EQ(column<int>(index, 0), best);
  }
}

TEST_F(MulticlassNms, RefusesWhatDoesNotFitBeforeItWrites) {
  using Call = NmsCall;
  Tensor flat({3, 4}), polygons({2, 3, 8}), four({2, 4, 4}), oneImage({1, 3, 4}), fewRows({4, 6}), narrow({12, 5}),
      fewIndices({4}, KEPO_MATRIX_32S), partly({2, 2, 3});
  partly.activate(2, 0, 2);
  call.param.output_index = 1;
  expectRefusals(call, -2,
                 {
                     {"index != NULL", [](Call &c) { c.index = nullptr; }},
                     {"KEPO_Matrix_Size(src[0], 2) == 4 || ", [&](Call &c) { c.src[0] = flat; }},
                     {"KEPO_Matrix_Size(src[1], 2) == KEPO_Matrix_Size(src[0], 1)", [&](Call &c) { c.src[0] = four; }},
                 });
  expectRefusals(call, -1,
                 {
                     {"only support box_dim=4", [&](Call &c) { c.src[0] = polygons; }},
                     {"needs boxes for every image", [&](Call &c) { c.src[0] = oneImage; }},
                     {"6 columns", [&](Call &c) { c.dst = narrow; }},
                     {"more than 4 rows", [&](Call &c) { c.dst = fewRows; }},
                     {"more than 4 rows", [&](Call &c) { c.index = fewIndices; }},
                     {"", [&](Call &c) { c.src[1] = partly; }},
                 },
                 &Call::dst);
  // Five boxes survive, one more than fits, and not even the first four may have been written.
  EXPECT_EQ(fewRows.stored(), Values(24, 0));
}

TEST_F(MulticlassNms, AnnouncesItsAccesses) {
  call.param.output_index = 1;
  expectAnnouncements({boxes, scores}, {dst, index}, [&] { return call.run(); });
}

TEST_F(MulticlassNms, StandsAnyNumbers) {
  for (int round = 0; round < 300; ++round) {
    spoil(boxes);
    spoil(scores);
    // Thresholds of -1, 0 and 1 against both ways of output: six combinations in turn.
    call.param.score_thresh = round % 3 - 1;
    call.param.output_index = round % 2;
    for (const float score : scoresFound()) ASSERT_TRUE(std::isfinite(score));
  }
  expectNoAllocationOnceWarm([&] { return call.run(); });
}

}  // namespace
