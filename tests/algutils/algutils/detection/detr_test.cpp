// Detections of DETR networks, through their entry point.
#include "algutils/src/algutils/common/detection/head_decoding.h"
#include "tests/algutils/algutils/tensor_fixture.h"

namespace {

// Places in a result row, after the centre x, centre y, width and height in words 0 to 3.
constexpr int kScore = 4, kClass = 5, kImage = 6;

// The arguments of one call, kept together so that the cases of expectRefusals can change one at a
// time.
struct Call {
  int run() { return ZQYRA_ALG_Utils_Detr(handle, &config, cls, box, score, result); }

  void *handle;
  kepo_matrix_t cls, box, score, result;
  zqyra_alg_utils_detr_config_tag config{};
};

// Four images of five queries each. Picture and input have the same size, so boxes come out
// unscaled. Class 0 needs a score of 0.25 and class 1 one of 0.5. The 16 rows of the result hold
// maxObjectNum for each of the four images.
struct Detr : TensorFixture {
  Detr() {
    call.config.classes = 2;
    call.config.nms_all = 1;
    call.config.thresh = thresh;
    call.config.orig_width = call.config.orig_height = call.config.net_width = call.config.net_height = 100;
    call.config.maxObjectNum = 4;
    result.fill(-7);
  }
  // corners are left, top, right and bottom, as fractions of the input.
  void put(int image, int query, int class_id, float value, const Floats &corners) {
    cls.set({image, query}, class_id);
    score.set({image, query}, value);
    for (int i = 0; i < 4; ++i) box.set({image, query, i}, corners[i]);
  }
  Floats scoresFound() {
    EXPECT_EQ(call.run(), 0);
    return column(result, kScore);
  }

  Tensor cls{{4, 5}, KEPO_MATRIX_32S}, box{{4, 5, 4}}, score{{4, 5}}, result{{16, 8}};
  Tensor thresh{{1, 2}, Floats{0.25f, 0.5f}};
  // Has to stay below the tensors, whose handles it takes when it is initialised.
  Call call{handle, cls, box, score, result};
};

TEST_F(Detr, WritesARowAndLeavesTheRestOfIt) {
  // Only this one is found: 0.5 just reaches the threshold of class 1, 0.49 does not, and -1 and 2
  // are outside the two classes. Its row has the centre (0.25 + 0.75) / 2 and (0.5 + 0.625) / 2.
  put(2, 3, 1, 0.5f, {0.25f, 0.5f, 0.75f, 0.625f});
  put(2, 4, 1, 0.49f, {0, 0, 1, 1});
  put(0, 0, -1, 0.9f, {0, 0, 1, 1});
  put(0, 1, 2, 0.9f, {0, 0, 1, 1});
  // The same numbers, stored with the images innermost.
  Tensor turnedBox({4, 5, 4}, KEPO_MATRIX_32F, {2, 1, 0}), turnedScore({4, 5}, KEPO_MATRIX_32F, {1, 0});
  box.forEach([&](const Tensor::Index &index) { turnedBox.set(index, box.at(index)); });
  score.forEach([&](const Tensor::Index &index) { turnedScore.set(index, score.at(index)); });
  for (int round = 0; round < 2; ++round, call.box = turnedBox, call.score = turnedScore) {
    ASSERT_EQ(scoresFound(), Floats{0.5f});
    expectRow(result, 0, {0.5f, 0.5625f, 0.5f, 0.125f});
    EXPECT_EQ(result.at<int>({0, kClass}), 1);
    EXPECT_EQ(result.at<int>({0, kImage}), 2);
    EXPECT_EQ(result.at({0, 7}), -7);
    EXPECT_TRUE(logged("getRect_cls_INT32] [1] tmp_cls:2 is >= class_num:2\n"));
  }
}

TEST_F(Detr, UndoesThePlacementOfThePicture) {
  put(0, 0, 0, 0.5f, {0.25f, 0.5f, 0.75f, 0.75f});
  // In pixels the box has its centre at y 62.5 and is 25 high. A 200 x 110 picture shrinks to 100
  // x 55 and starts at 22.5, which puts the centre at 40 / 55. Align 1 lowers the start to 22;
  // align 2 makes the height 54 and the start 22, for 40.5 / 54. Results may exceed 1, and the
  // picture of 1300 x 2 counts as one pixel high.
  const struct {
    int width, height, placement, align;
    Floats box;
  } cases[] = {
      {200, 110, 1, 0, {0.5f, 40.0f / 55, 0.5f, 25.0f / 55}},    {200, 110, 1, 1, {0.5f, 40.5f / 55, 0.5f, 25.0f / 55}},
      {200, 110, 1, 2, {0.5f, 40.5f / 54, 0.5f, 25.0f / 54}},    {200, 110, 2, 0, {0.5f, 17.5f / 55, 0.5f, 25.0f / 55}},
      {200, 110, 3, 0, {0.5f, 62.5f / 55, 0.5f, 25.0f / 55}},    {110, 200, 2, 0, {0.5f, 0.625f, 50.0f / 55, 0.25f}},
      {110, 200, 3, 0, {50.0f / 55, 0.625f, 50.0f / 55, 0.25f}}, {1300, 2, 3, 0, {0.5f, 62.5f, 0.5f, 25}},
  };
  for (const auto &each : cases) {
    SCOPED_TRACE(&each - cases);
    call.config.orig_width = each.width;
    call.config.orig_height = each.height;
    call.config.fixed_scale = each.placement;
    call.config.correct_align_size = each.align;
    ASSERT_EQ(call.run(), 0);
    expectRow(result, 0, each.box);
  }
}

TEST_F(Detr, SuppressesOnlyWithLimitsByClass) {
  // Each overlaps the first by a half.
  put(0, 0, 0, 0.6f, {0, 0, 0.5f, 0.5f});
  put(0, 1, 1, 0.7f, {0, 0, 0.25f, 0.5f});
  put(1, 0, 0, 0.6f, {0.25f, 0, 0.5f, 0.5f});
  call.config.nms_all = 0.1f;
  // Without nms_class nothing is suppressed, whatever nms_all says.
  EXPECT_EQ(scoresFound(), (Floats{0.6f, 0.7f, 0.6f}));
  Tensor limits({2}, Floats{0.4f, 0.4f});
  call.config.nms_class = limits;
  // Between different classes nms_all decides: 0.5 is over 0.1, so the first box loses to the
  // higher score of the second.
  EXPECT_EQ(scoresFound(), (Floats{0.7f, 0.6f}));
  call.config.nms_all = 0.5f;
  // An overlap of exactly 0.5 is not over the limit, so the first box stays. It now drops the
  // third, which has its class and an equal score but lies in a later image, since 0.5 is over the
  // class limit of 0.4.
  EXPECT_EQ(scoresFound(), (Floats{0.6f, 0.7f}));
  EXPECT_EQ(column<int>(result, kImage), (Ints{0, 0}));

  put(1, 0, 0, 0.6f, {0, 0, 0.5f, 0.5f});
  limits.fill(0.999f);
  call.config.nms_all = 1;
  // With nms_all at 1 even an exact copy stays, though its overlap is over the class limit of
  // 0.999.
  EXPECT_EQ(scoresFound().size(), 3u);
}

TEST_F(Detr, KeepsTheBestOfEachGroup) {
  const Floats scores{0.4f, 0.3f, 0.6f, 0.4f, 0.5f};
  for (int query = 0; query < 5; ++query) put(1, query, 0, scores[query], {0, 0, 1, 1});
  put(3, 0, 0, 0.9f, {0, 0, 1, 1});
  call.config.maxObjectNum = 2;
  // A group size of 0 makes all images one group that shares maxObjectNum; with 2, images 0 and 1
  // compete, and so do 2 and 3. The order of the rows is checked too, and it is not sorted by
  // score.
  EXPECT_EQ(scoresFound(), (Floats{0.9f, 0.6f}));
  call.config.batch_group_size = 2;
  EXPECT_EQ(scoresFound(), (Floats{0.5f, 0.6f, 0.9f}));
  call.config.batch_start = call.config.batch_current = 2;
  EXPECT_EQ(scoresFound(), Floats{0.9f});
  call.config.batch_start = call.config.batch_current = call.config.batch_group_size = 0;
  cls.activate(0, 0, 0);
  EXPECT_EQ(scoresFound(), Floats{});
}

TEST_F(Detr, RefusesWhatDoesNotFit) {
  put(0, 0, 0, 0.5f, {0, 0, 1, 1});
  // Each falls short of the call's sizes in one dimension; narrow ends before word kImage.
  const Tensor fewerQueries({4, 4, 4}), fewerImages({3, 5, 4}), threeCorners({4, 5, 3}), narrow({16, 6}), one({1, 1}),
      twoRows({2, 2});
  expectRefusals(call, -2,
                 {
                     {"cls_score != NULL", [](Call &c) { c.score = nullptr; }},
                     {"KEPO_Matrix_Ndims(box) >= 3", [](Call &c) { c.box = c.score; }},
                     {"cls_data_type == KEPO_MATRIX_32S", [](Call &c) { c.cls = c.score; }},
                     {"cls_score_data_type == KEPO_MATRIX_32F", [](Call &c) { c.score = c.cls; }},
                     {"config->reserved[i] == 0", [](Call &c) { c.config.reserved[9] = 1; }},
                     {"config->maxObjectNum * group_num", [](Call &c) { c.config.maxObjectNum = 17; }},
                 });
  EXPECT_EQ(result.activeRows(), 1);
  expectRefusals(call, -2,
                 {
                     {"row_size", [&](Call &c) { c.result = narrow; }},
                     {"KEPO_Matrix_Size(box, 1) >= queries", [&](Call &c) { c.box = fewerQueries; }},
                     {"KEPO_Matrix_Size(box, 0) >= images", [&](Call &c) { c.box = fewerImages; }},
                     {"KEPO_Matrix_Size(box, 2) >= 4", [&](Call &c) { c.box = threeCorners; }},
                     {"KEPO_Matrix_Size(cls_score, 1) >= queries", [&](Call &c) { c.score = fewerQueries; }},
                 },
                 &Call::result);
  expectRefusals(call, -1,
                 {
                     {"Detr] thresh is no matrix of floats\n", [](Call &c) { c.config.thresh = c.cls; }},
                     {"thresh_size:2 is != 1 or 2\n", [&](Call &c) { c.config.thresh = twoRows; }},
                     {"thresh has fewer than 2 classes\n", [&](Call &c) { c.config.thresh = one; }},
                     {"nms_class has fewer than 2 classes\n", [&](Call &c) { c.config.nms_class = one; }},
                 },
                 &Call::result);
}

TEST_F(Detr, AnnouncesItsAccesses) {
  put(0, 0, 0, 0.5f, {0, 0, 1, 1});
  // thresh and limits arrive by way of the config, yet are announced like the direct arguments.
  const Tensor limits({2});
  call.config.nms_class = limits;
  expectAnnouncements({cls, box, score, thresh, limits}, {result}, [&] { return call.run(); });
  const std::string lines = log.take();
  for (const char *const line : {"Detr] thresh is NULL\n", "Detr] nms_class is NULL\n"})
    EXPECT_PRED_FORMAT2(testing::IsSubstring, line, lines);
}

TEST_F(Detr, StandsAnyNumbers) {
  Tensor limits({2});
  call.config.nms_class = limits;
  int rows = 0;
  for (int round = 0; round < 200; ++round) {
    scatter(cls, -1, 2);
    for (Tensor *const tensor : {&box, &score, &thresh, &limits}) spoil(*tensor);
    ASSERT_EQ(call.run(), 0);
    rows += result.activeRows();
    // Whatever goes in, coordinates and scores must come out finite. The count of rows proves that
    // there was something to look at.
    for (int word = 0; word <= kScore; ++word) {
      for (const float value : column(result, word)) ASSERT_TRUE(std::isfinite(value));
    }
  }
  EXPECT_GT(rows, 0);
  cls.fill(0);
  expectNoAllocationOnceWarm([&] { return call.run(); });
}

TEST(BoxSuppression, DropsWhatComparingPairByPairDrops) {
  struct Candidate {
    yra::Box box;
    float score;
    int32_t class_id;
  };
  std::mt19937 random(1);
  const auto below = [&](unsigned end) { return static_cast<float>(random() % end); };
  std::vector<Candidate> many(500);
  // Nine possible scores make ties common, and 0 stands for a box already dropped. A braced list
  // is evaluated in order, so each run gets the same boxes.
  for (Candidate &each : many) each = {{below(200), below(200), below(40), below(40)}, below(9), int32_t(random() % 3)};
  const float ofClass[] = {0.2f, -1, NAN};
  const yra::NmsLimits limits{0.4f, ofClass};

  std::vector<Candidate> pairwise = many;
  for (auto a = pairwise.begin(); a != pairwise.end(); ++a) {
    // Of two boxes over the limit the higher score stays, on a tie the earlier one. A dropped box
    // stops comparing at once, so it takes no later ones with it.
    for (auto b = a + 1; b != pairwise.end() && a->score != 0; ++b) {
      if (b->score != 0 && limits.exceeded(yra::overlap(a->box, b->box), a->class_id, b->class_id))
        (b->score > a->score ? a : b)->score = 0;
    }
  }
  Floats work(500 * yra::kFloatsToSuppressABox);
  yra::suppressBoxes(many.data(), 500, limits, work.data());
  for (int i = 0; i < 500; ++i) ASSERT_EQ(many[i].score, pairwise[i].score) << i;
}

}  // namespace
