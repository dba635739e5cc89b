// Detections of vision-language networks, through their entry point.
#include "tests/algutils/algutils/tensor_fixture.h"

namespace {

constexpr int kScore = 4, kClass = 5, kImage = 6, kLayer = 7;
// Cells are numbered row by row, so cell 33 is row 4, column 1.
constexpr int kHeight = 5, kWidth = 8, kCells = kHeight * kWidth, kTokens = 6;
constexpr float kEnd = ZQYRA_ALG_UTILS_VL_TOKEN_END, kNothing = -20;

// Undoes the sigmoid, so that tests can state probabilities: 0.75 gives log 3. The argument must
// lie strictly between 0 and 1.
float logit(float probability) {
  return std::log(probability / (1 - probability));
}

// All layers have the same boxes and anchors.
struct Call {
  int run() {
    // One handle is repeated for each layer, so a longer logits is all it takes to add layers.
    const std::vector<kepo_matrix_t> allBoxes(logits.size(), boxes), allAnchors(logits.size(), anchors),
        allOthers(logits.size(), otherLogits), allCenterness(logits.size(), centerness);
    // Set anew in each run, so that a copy of this struct points to its own words. Clearing
    // words[0] passes no list at all.
    config.token_index = words[0] ? words : nullptr;
    return ZQYRA_ALG_Utils_VL_Fusion_Head(handle, &config, logits.data(), otherLogits ? allOthers.data() : nullptr,
                                          allBoxes.data(), centerness ? allCenterness.data() : nullptr,
                                          allAnchors.data(), logits.size(), result);
  }

  void *handle;
  std::vector<kepo_matrix_t> logits;
  kepo_matrix_t boxes, anchors, result;
  kepo_matrix_t words[2];
  kepo_matrix_t otherLogits = nullptr, centerness = nullptr;
  zqyra_alg_utils_vl_fusion_head_config_tag config{};
};

// Two images in one layer, with thresholds of 0.3 for classes 1 and 2. All tokens start at a
// probability of about 2e-9, so a test finds only the cells it puts in.
struct FusionHead : TensorFixture {
  FusionHead() {
    call.config.score_cvt_method = ZQYRA_ALG_UTILS_VL_SCORE_POWER2;
    call.config.classes = 2;
    call.config.pre_nms_top_n = 100;
    call.config.nms_all = 1;
    call.config.thresh = thresh;
    call.config.orig_width = call.config.orig_height = call.config.net_width = call.config.net_height = 128;
    call.config.maxObjectNum = 100;
    logits.fill(kNothing);
    // Squares of 16 pixels, side by side.
    anchors.forEach([&](const Tensor::Index &at) {
      // The rows are left, top, right and bottom, both ends inclusive. Cell 18 is row 2, column 2,
      // so it spans 32 to 47 each way.
      anchors.set(at, (at[0] % 2 == 0 ? at[1] % kWidth : at[1] / kWidth) * 16 + at[0] / 2 * 15);
    });
  }
  // Of the class with one token.
  void put(int image, int cell, float probability) { logits.set({image, cell, 4}, logit(probability)); }
  void expectScores(const Floats &scores) {
    ASSERT_EQ(call.run(), 0);
    const Floats found = column(result, kScore);
    ASSERT_EQ(found.size(), scores.size());
    for (size_t i = 0; i < found.size(); ++i) EXPECT_NEAR(found[i], scores[i], 1e-5) << i;
  }
  // Recovers the cell from the centre of its box. This holds while boxes stay on their anchors in
  // an input of 128 x 128, where a cell is an eighth: 23.5 / 128 * 8 gives column 1.
  Ints cellsFound() const {
    Ints cells;
    for (int row = 0; row < result.activeRows(); ++row)
      cells.push_back(int(result.at({row, 1}) * 8) * kWidth + int(result.at({row, 0}) * 8));
    return cells;
  }

  // table is indexed by class number, row and place. Row 0 holds the tokens of the phrase and each
  // later row an attribute, closed by kEnd. A row that begins with kEnd ends the class, so the 0,
  // 1 in the last row of class 2 counts for nothing.
  Tensor logits{{2, kCells, kTokens}}, boxes{{2, 4, kHeight, kWidth}}, anchors{{4, kCells}}, result{{200, 16}};
  Tensor thresh{{1, 2}, Floats{0.3f, 0.3f}}, list{{2}, {1, 2}, KEPO_MATRIX_32S};
  // Class 1 has a phrase of two tokens and two attributes; class 2 one token.
  Tensor table{
      {3, 3, 2}, {kEnd, kEnd, kEnd, kEnd, kEnd, kEnd, 0, 1, 2, kEnd, 3, 5, 4, kEnd, kEnd, kEnd, 0, 1}, KEPO_MATRIX_32S};
  Call call{handle, {logits}, boxes, anchors, result, {list, table}};
};

TEST_F(FusionHead, WritesARowFromLogitsOfEveryShape) {
  // Cell (2, 2) has the anchor 32 to 47. The box goes 4 to the right and 8 up, and is half as high.
  const Floats distances{2.5f, -5, 0, 5 * std::log(0.5f)};
  // Offsets move the centre by a tenth of the anchor's side per unit, so 2.5 gives 4 pixels and -5
  // gives -8. Sizes grow by exp of a fifth, and exp(log 0.5) halves the height of 16.
  for (int i = 0; i < 4; ++i) boxes.set({1, i, 2, 2}, distances[i]);
  call.config.net_width = call.config.net_height = 64;
  call.config.orig_width = 32;
  call.config.orig_height = 16;
  result.fill(-7);
  const struct {
    Tensor::Index sizes, order, at;
  } shapes[] = {{{2, kCells, kTokens}, {}, {1, 18, 4}},
                {{2, kCells, kTokens, 1}, {}, {1, 18, 4, 0}},
                {{2, 1, kCells, kTokens}, {}, {1, 0, 18, 4}},
                {{2, kHeight, kWidth, kTokens}, {}, {1, 2, 2, 4}},
                {{2, kCells, kTokens, 1}, {0, 2, 3, 1}, {1, 18, 4, 0}}};
  for (const auto &shape : shapes) {
    for (const bool replaces : {false, true}) {
      SCOPED_TRACE(&shape - shapes);
      Tensor shaped(shape.sizes, KEPO_MATRIX_32F, shape.order);
      shaped.fill(kNothing);
      shaped.set(shape.at, logit(0.75f));
      call.logits = {logits, replaces ? logits : shaped};
      // With the replacement both layers read the shaped logits and find the same box. nms_all at
      // 0.5 then drops the copy, which leaves one row, of layer 0.
      call.otherLogits = replaces ? kepo_matrix_t(shaped) : nullptr;
      call.config.nms_all = 0.5f;
      expectScores({0.75f});
      // The box covers 36 to 51 by 28 to 35, with its centre at (43.5, 31.5). The 32 x 16 picture
      // fills 64 x 32 of the input from y 16 on, which leaves 15.5 of 32.
      expectRow(result, 0, {43.5f / 64, 15.5f / 32, 0.25f, 0.25f});
      EXPECT_EQ(result.at<int>({0, kClass}), 2);
      EXPECT_EQ(result.at<int>({0, kImage}), 1);
      EXPECT_EQ(result.at<int>({0, kLayer}), replaces ? 0 : 1);
      EXPECT_EQ(result.at({0, 8}), -7);
    }
  }
}

TEST_F(FusionHead, ScoresByEveryMethod) {
  const Floats probabilities{0.5f, 0.75f, 0.8f, 0.4f, 0.001f, 0.6f};
  for (int token = 0; token < kTokens; ++token) logits.set({0, 33, token}, logit(probabilities[token]));
  Tensor centerness({2, 1, kHeight, kWidth});
  centerness.set({0, 0, 4, 1}, logit(0.25f));
  // The mean of the phrase times the geometric mean of its attributes, 0.8 and (0.4 + 0.6) / 2,
  // under a root.
  const float both = std::sqrt(0.625f * std::sqrt(0.8f * 0.5f));
  // tested is the value held against the threshold, computed from the phrase's 0.5 and 0.75. For
  // the first four methods the score is its square root, and a centerness of 0.25 halves that.
  // NONZERO gives 1 either way, while POWER2 multiplies by the 0.25 itself.
  const struct {
    uint32_t method;
    float tested, score, weighed;
  } cases[] = {{ZQYRA_ALG_UTILS_VL_SCORE_MEAN, 0.625f, 0.790569f, 0.395285f},
               {ZQYRA_ALG_UTILS_VL_SCORE_MAX, 0.75f, 0.866025f, 0.433013f},
               {ZQYRA_ALG_UTILS_VL_SCORE_POWER, 0.612372f, 0.782542f, 0.391271f},
               {ZQYRA_ALG_UTILS_VL_SCORE_SUM, 1.25f, 1.118034f, 0.559017f},
               {ZQYRA_ALG_UTILS_VL_SCORE_NONZERO, 0.75f, 1, 1},
               {ZQYRA_ALG_UTILS_VL_SCORE_POWER2, 0.625f, both, both / 4}};
  // Columns are classes; the first row limits the phrase and the second the attributes.
  Tensor twoRows({2, 2}, Floats{0, 0.3f, 0.49f, 0.3f});
  call.config.thresh = twoRows;
  for (const auto &each : cases) {
    SCOPED_TRACE(each.method);
    call.config.score_cvt_method = each.method;
    twoRows.set({0, 0}, each.tested + 1e-4f);
    expectScores({});
    twoRows.set({0, 0}, each.tested - 1e-4f);
    // Centerness lowers the score only after the threshold test, so a weighed score may come out
    // below the limit.
    call.centerness = centerness;
    expectScores({each.weighed});
    call.centerness = nullptr;
    expectScores({each.score});
  }
  // An attribute of 0.5 fails on the second row, and on the first where there is no second.
  twoRows.set({1, 0}, 0.51f);
  expectScores({});
  call.config.thresh = thresh;
  expectScores({both});
  thresh.set({0, 0}, 0.51f);
  expectScores({});

  thresh.fill(0);
  // Unknown methods succeed with no rows, even at thresholds of 0.
  for (const uint32_t method : {0u, 5u, 8u}) {
    call.config.score_cvt_method = method;
    expectScores({});
  }
}

TEST_F(FusionHead, TakesCenternessAsAMapOrCellByCell) {
  put(1, 33, 0.8f);
  Tensor paddedMap({2, 1, kHeight, kWidth}, KEPO_MATRIX_32F, Tensor::Steps{{320, 320, 64, 4}}),
      cells({2, kCells, 1, 1});
  // Both forms address cell 33, as (4, 1) or by its number. Rows of the map are 64 bytes apart but
  // hold only 32.
  paddedMap.set({1, 0, 4, 1}, logit(0.25f));
  cells.set({1, 33, 0, 0}, logit(0.25f));
  for (const Tensor *const centerness : {&paddedMap, &cells}) {
    call.centerness = *centerness;
    expectScores({0.2f});
  }
}

TEST_F(FusionHead, FindsEveryCellThatReachesItsThreshold) {
  table.set({2, 0, 1}, 1);  // a token of both classes
  thresh.assign({0.55f, 0.9f});
  call.config.score_cvt_method = ZQYRA_ALG_UTILS_VL_SCORE_SUM;
  call.config.batch_current = 1;
  scatter(logits, -4, 1);
  Ints cells;
  // The cells are expected class by class and rising within each, so one that passes for both
  // classes is listed twice. Attributes are left out, as SUM does not test them.
  for (const auto &[token, threshold] : {std::pair{0, 0.55}, {4, 0.9}}) {
    for (int cell = 0; cell < kCells; ++cell) {
      const auto probability = [&](int t) { return 1 / (1 + std::exp(-logits.at({0, cell, t}))); };
      if (probability(token) + probability(1) >= threshold) cells.push_back(cell);
    }
  }
  ASSERT_EQ(call.run(), 0);
  EXPECT_EQ(cellsFound(), cells);
}

TEST_F(FusionHead, KeepsTheBestOfEachLayerImageAndGroup) {
  const Floats scores{0.5f, 0.4f, 0.4f, 0.6f, 0.4f, 0.45f};
  for (int cell = 0; cell < 6; ++cell) put(0, cell, scores[cell]);
  put(1, 39, 0.9f);
  call.config.pre_nms_top_n = 3;
  // Image 0 keeps its best three, in the order of their cells; image 1 has a quota of its own.
  expectScores({0.5f, 0.6f, 0.45f, 0.9f});
  call.config.maxObjectNum = 2;
  // With a group size of 0 both images share the two places; with 1 each has two of its own.
  expectScores({0.9f, 0.6f});
  call.config.batch_group_size = 1;
  expectScores({0.5f, 0.6f, 0.9f});
  call.config.score_cvt_method = ZQYRA_ALG_UTILS_VL_SCORE_NONZERO;
  ASSERT_EQ(call.run(), 0);
  // NONZERO scores 1 for all of them, and among equals the earlier cells stay.
  EXPECT_EQ(cellsFound(), (Ints{0, 1, 39}));
  for (const int none : {0, -1}) {
    call.config.pre_nms_top_n = none;
    expectScores({});
  }
}

TEST_F(FusionHead, NumbersClassesAsTheListDoesAndSuppressesByThem) {
  // Both classes have the same token, so the same boxes; those of neighbours overlap by a third.
  for (const int number : {0, 1}) {
    for (const Tensor::Index &end : {Tensor::Index{number, 0, 1}, {number, 1, 0}}) table.set(end, kEnd);
    table.set({number, 0, 0}, 4);
  }
  put(0, 0, 0.5f);
  put(0, 1, 0.6f);
  // Moves the box of cell 1 left by half of its 16 pixels, so that 8 of 24 columns are shared.
  boxes.set({0, 0, 0, 1}, -5);
  const Tensor limits({2}, Floats{0.3f, 0.4f});
  call.config.nms_class = limits;
  // A third is over the limit 0.3 of class 1, which loses 0.5, but not over the 0.4 of class 2.
  // Equal boxes of different classes fall under nms_all, and an overlap of 1 is not over 1.
  expectScores({0.6f, 0.5f, 0.6f});
  EXPECT_EQ(column<int>(result, kClass), (Ints{1, 2, 2}));
  call.config.disable_minus_one = 1;
  list.assign({1, 0});
  // Numbers now count from 0, so class 1 takes the second limit, 0.4, and keeps both boxes, while
  // class 0 loses one to 0.3.
  expectScores({0.5f, 0.6f, 0.6f});
  EXPECT_EQ(column<int>(result, kClass), (Ints{1, 1, 0}));
  list.activate(0, 0, 0);
  expectScores({});
}

TEST_F(FusionHead, CutsBoxesAtTheInputAndDropsSmallOnes) {
  put(0, 0, 0.5f);
  // This asks for a width of 16 * exp(200), more than a float holds, yet the box must end up cut
  // to 0 to 127. The next line moves it up by 8, so 8 of its 16 rows are left.
  boxes.set({0, 2, 0, 0}, 1000);
  boxes.set({0, 1, 0, 0}, -5);
  expectScores({0.5f});
  expectRow(result, 0, {63.5f / 128, 3.5f / 128, 1, 8.0f / 128});
  call.config.min_box_h = 9;
  expectScores({});
  call.config.min_box_h = 0;
  boxes.set({0, 2, 0, 0}, -20);  // less than no width
  expectScores({});
}

TEST_F(FusionHead, RefusesWhatDoesNotFit) {
  put(0, 0, 0.5f);
  const Tensor half({2, kCells, kTokens}, KEPO_MATRIX_16F), turned({2, kCells, kTokens}, KEPO_MATRIX_32F, {0, 2, 1}),
      oneImage({1, kCells, kTokens}), fewCells({2, kCells - 1, kTokens}), fewTokens({2, kCells, 5}),
      byCells({2, 4, kHeight, kWidth}, KEPO_MATRIX_32F, {0, 2, 3, 1}),
      halfBoxes({2, 4, kHeight, kWidth}, KEPO_MATRIX_16F), threeSides({2, 3, kHeight, kWidth}),
      fewAnchors({4, kCells - 1}), tallAnchors({8, kCells}), narrow({200, 7}), threeRows({3, 2}),
      five({2, kCells, 1, 1, kTokens}), unknown({1}, {3}, KEPO_MATRIX_32S), zero({1}, KEPO_MATRIX_32S);
  expectRefusals(
      call, -2,
      {
          {"layer_num > 0 && layer_num <= 32", [&](Call &c) { c.logits.resize(33, logits); }},
          {"KEPO_Matrix_Size(anchor[i], 0) % 4 == 0", [&](Call &c) { c.anchors = threeRows; }},
          {"\"data_type == KEPO_MATRIX_32F", [&](Call &c) { c.logits = {half}; }},
          {"data_order == 1 || data_order == 2", [&](Call &c) { c.logits = {turned}; }},
          {"KEPO_Matrix_Size(dot_product_logits[i], 0) == batch", [&](Call &c) { c.logits.push_back(oneImage); }},
          {"KEPO_Matrix_CheckStorageOrder(box_regression[i], order_NCHW)",
           [&](Call &c) {
             // It takes a second layer to fail this check; a single layer with the same boxes gets
             // the -1 of the last list.
             c.logits.push_back(logits);
             c.boxes = byCells;
           }},
      });
  expectRefusals(call, -2,
                 {
                     {"row_size", [&](Call &c) { c.result = narrow; }},
                     {"isTensorOf(box_regression[i], KEPO_MATRIX_32F)", [&](Call &c) { c.boxes = halfBoxes; }},
                     {"KEPO_Matrix_Size(box_regression[i], 1) >= 4", [&](Call &c) { c.boxes = threeSides; }},
                     {"KEPO_Matrix_Size(anchor[i], 1) >= cells", [&](Call &c) { c.anchors = fewAnchors; }},
                     {"cellsOf(logits) >= cells", [&](Call &c) { c.logits = {fewCells}; }},
                     {"KEPO_Matrix_Size(logits, 0) >= images", [&](Call &c) { c.otherLogits = oneImage; }},
                     {"KEPO_Matrix_Size(centerness[i], 0) >= images", [&](Call &c) { c.centerness = oneImage; }},
                 },
                 &Call::result);
  // 31 layers pass the check for 32 above but are refused here. Class 0 is unknown because numbers
  // start at 1 while disable_minus_one is 0.
  expectRefusals(call, -1,
                 {
                     {"layer_num = 31 > MAX_DET_LAYER_NUM = 30 ,is not supported.\n",
                      [&](Call &c) { c.logits.resize(31, logits); }},
                     {"anchor c:8 != 4\n", [&](Call &c) { c.anchors = tallAnchors; }},
                     {"data_order = 2 is not supported for data_type 5.\n", [&](Call &c) { c.boxes = byCells; }},
                     {"thresh_size:3 is != 1 or 2\n", [&](Call &c) { c.config.thresh = threeRows; }},
                     {"dot_product ndims is err\n", [&](Call &c) { c.otherLogits = five; }},
                     {"centerness needs a value for each of 40 cells", [&](Call &c) { c.centerness = fewAnchors; }},
                     {"token_index is no list", [](Call &c) { c.words[0] = nullptr; }},
                     {"token_index is no list", [](Call &c) { c.words[1] = c.words[0]; }},
                     {"class 3 of token_index is unknown", [&](Call &c) { c.words[0] = unknown; }},
                     {"class 0 of token_index is unknown", [&](Call &c) { c.words[0] = zero; }},
                     {"token 5 of class 1 is not among the 5", [&](Call &c) { c.logits.push_back(fewTokens); }},
                 },
                 &Call::result);
}

TEST_F(FusionHead, AnnouncesItsAccesses) {
  put(0, 0, 0.5f);
  const Tensor centerness({2, kCells});
  call.centerness = centerness;
  // list and table are reached through config.token_index and have to be announced all the same.
  expectAnnouncements({logits, boxes, anchors, centerness, thresh, list, table}, {result}, [&] { return call.run(); });
}

TEST_F(FusionHead, StandsAnyNumbers) {
  Tensor centerness({2, 1, kHeight, kWidth}), limits({2});
  call.config.nms_class = limits;
  int rows = 0;
  for (int round = 0; round < 70; ++round) {
    // Runs through methods 1 to 7, the unknown 5 among them.
    call.config.score_cvt_method = 1 + round % 7;
    call.config.pre_nms_top_n = round % 3 ? 7 : INT32_MAX;
    call.centerness = round % 2 ? kepo_matrix_t(centerness) : nullptr;
    for (Tensor *const tensor : {&logits, &boxes, &centerness, &thresh, &limits}) spoil(*tensor);
    if (round >= 50) spoil(anchors);
    ASSERT_EQ(call.run(), 0);
    rows += result.activeRows();
    for (int word = 0; word <= kScore; ++word) {
      for (const float value : column(result, word)) ASSERT_TRUE(std::isfinite(value));
    }
  }
  EXPECT_GT(rows, 0);
  thresh.fill(0);
  expectNoAllocationOnceWarm([&] {
    // Called directly, because run() builds vectors and would allocate by itself.
    // config.token_index is still set from the rounds before.
    return ZQYRA_ALG_Utils_VL_Fusion_Head(handle, &call.config, logits.list(), nullptr, boxes.list(), centerness.list(),
                                          anchors.list(), 1, result);
  });
}

}  // namespace
