// The nodes between the two stages of a detector: proposals, their levels, and their pooled features.
#include "tests/graph/support/model_run.h"

namespace {

using namespace KEPO::GRV;

// One anchor of 16 x 16 on each of two cells side by side.
class Proposals : public ModelRun {
 protected:
  // more is appended after the last parameter and so has to start with a comma. The map is one row
  // of two cells; scores has two channels unless only_positive is set, and deltas has four for the
  // single anchor.
  int32_t openProposals(const Names &bottom, const std::string &more = "", uint32_t scores = 2) {
    return open({network("net", {given("scores", scores, 1, 2), given("deltas", 4, 1, 2), given("sizes", 3)}),
                 node("Proposal", "rpn", bottom, {"regions", "best"},
                      R"("ratio": [1], "scale": [2.0], "min_size": 4, "post_nms_topn": 2)" + more)});
  }
};

// An anchor ends at 11 of its cell and its box at 12. Without sizes the picture is what the map covers.
TEST_F(Proposals, ComeForEveryImageWithTheBottomsInEitherOrder) {
  // The third bottom "nobody's" has no maker, and the node runs all the same, as if no sizes were
  // given.
  for (const Names &bottom : {Names{"scores", "deltas"}, {"deltas", "scores", "nobody's"}}) {
    ASSERT_EQ(openProposals(bottom), 0);
    // The first two values of an image belong to the first channel. The second one scores the
    // cells: .25 and .75 in the first image, .5 and .125 in the second.
    assign("scores", {0, 0, .25, .75, 0, 0, .5, .125});
    fill("deltas", 2);
    fill("sizes", 2);
    ASSERT_EQ(run(), 0);
    // A region is image, left, top, right, bottom. The base size 8 times scale 2 makes an anchor
    // from -4 to 11, which the stride of 16 moves to 12 to 27 for the second cell. Cut at 0 and
    // with 1 added to the end, they read 0 to 12 and 12 to 28. Within an image the higher score
    // comes first, so the second cell leads in the first image.
    EXPECT_EQ(numbers("regions"), (Numbers{0, 12, 0, 28, 12, 0, 0, 0, 12, 12, 1, 0, 0, 12, 12, 1, 12, 0, 28, 12}));
    EXPECT_EQ(numbers("best"), (Numbers{.75, .25, .5, .125}));
  }
}

TEST_F(Proposals, StayInsideThePictureThatTheThirdBottomTells) {
  // only_positive leaves scores a single channel, so both values count. pre_nms_topn keeps just
  // the better of the two, the cell that starts at 12.
  ASSERT_EQ(openProposals({"deltas", "scores", "sizes"}, R"(, "only_positive": 1, "pre_nms_topn": 1)", 1), 0);
  assign("scores", {.25, .75});
  fill("deltas", 1);
  assign("sizes", {10, 20, 1});
  ASSERT_EQ(run(), 0);
  // The picture is 10 high and 20 wide, so the box from 12 to 28 is cut at the last pixel, 19, and
  // its height at 9. What remains, 7 by 9, is above min_size.
  EXPECT_EQ(numbers("regions"), (Numbers{0, 12, 0, 19, 9}));

  EXPECT_TRUE(refused(openProposals({"scores"}), "Proposal cant find score and box,check bottom!\n"));
  EXPECT_TRUE(refused(openProposals({"scores", "deltas"}, R"(, "base_size": -1)"), "ALG_Proposal_Create failed!\n"));
  EXPECT_TRUE(refused(open({node("Proposal", "rpn", {"a", "b"}, {"c"}, R"("scale": [1])")}), "has no param ratio!\n"));
}

TEST_F(Proposals, PrintTheirParameters) {
  // The first function opens the graph, the second supplies the inputs that a run needs.
  const std::string text = printed(
      [&] {
        return openProposals({"scores", "deltas"});
      },
      [&] {
        for (const char *const blob : {"scores", "deltas", "sizes"}) fill(blob, 1);
      });
  // Stride and base size were not given, so the text shows the values the node falls back to. The
  // bottom sizes further on are taken from the map.
  EXPECT_NE(text.find("feat_stride\t:16\nbase_size\t:8\nmin_size\t:4\n"), std::string::npos) << text;
  EXPECT_NE(text.find("ratio\t\t:1.00,\nscale:\t\t:2.00,\nbottom_item_w\t:2\nbottom_item_h\t:1\n"), std::string::npos)
      << text;
}

// Two bins side by side with one sample each. The scale of 0.5 turns a region of 4 x 2 into 2 x 1
// cells of the map, one cell to a bin.
constexpr char kPooling[] = R"("pooled_w": 2, "pooled_h": 1, "spatial_scale": 0.5, "sampling_ratio": 1)";

using RoiAlign = ModelRun;

// A cell of the map is its column plus ten times its row, and a bin is sampled in its middle.
TEST_F(RoiAlign, PoolsEachRegionFromInputsOfAnyTypeAndOrder) {
  // The second round swaps the bottoms and reads the map as fp16 through the Split node; the
  // results must be the same.
  for (const Names &bottom : {Names{"map", "regions"}, {"regions", "halves"}}) {
    ASSERT_EQ(open({network("net", {given("map", 1, 2, 4)}), network("first", {given("regions", 5)}, 3),
                    node("Split", "narrow", {"map"}, {"halves"}, R"("top_data_type": ["fp16"])"),
                    node("RoiAlign", "pool", bottom, {"pooled"}, kPooling)}),
              0);
    assign("map", {0, 1, 2, 3, 10, 11, 12, 13, 100, 101, 102, 103, 110, 111, 112, 113});
    assign("regions", {0, 0, 0, 4, 2, 1, 2, 0, 6, 2, 0, 2, 0, 4, 2});
    ASSERT_EQ(run(), 0);
    // The first region spans columns 0 to 2 and rows 0 to 1, so its samples lie at .5 and 1.5
    // across and .5 down: .5 + 5 = 5.5 and 6.5. The second is from image 1, columns 1 to 3: 100 +
    // 1.5 + 5 = 106.5. The third is only one cell wide, so its bins are half a cell and the
    // samples lie at 1.25 and 1.75. Regions need not be sorted by image.
    EXPECT_TRUE(near(numbers("pooled"), {5.5, 6.5, 106.5, 107.5, 6.25, 6.75}));
    assign("regions", {1, 0, 0, 4, 2});
    ASSERT_EQ(run(), 0);
    // The number of results follows the regions, not the images: the map still holds two, but one
    // region gives one row.
    EXPECT_TRUE(near(numbers("pooled"), {105.5, 106.5}));
  }
  // The scale must be written as a fraction in the JSON; the integer 1 is not accepted.
  EXPECT_TRUE(refused(
      open({node("RoiAlign", "pool", {"a", "b"}, {"c"}, R"("pooled_w": 2, "pooled_h": 1, "spatial_scale": 1)")}),
      "get_param_value /spatial_scale failed!!!!!!\n"));
}

// It reads the halves through a copy of floats, which makes it no second maker of the blob.
TEST_F(RoiAlign, PoolsInPlace) {
  // One region pooled to 1 x 1 x 2 has the same shape as the map, so the blob can hold both. The
  // last node widens it to fp32 for reading.
  ASSERT_EQ(open({network("net", {given("map", 1, 1, 2)}), network("first", {given("regions", 5)}),
                  node("Split", "narrow", {"map"}, {"halves"}, R"("top_data_type": ["fp16"])"),
                  node("RoiAlign", "pool", {"halves", "regions"}, {"halves"}, kPooling),
                  node("Split", "widen", {"halves"}, {"pooled"}, R"("top_data_type": ["fp32"])")}),
            0);
  assign("map", {0, 10});
  assign("regions", {0, 0, 0, 4, 2});
  ASSERT_EQ(run(), 0);
  // The sample at .5 lies halfway between 0 and 10. The one at 1.5 is past the last column and
  // takes its value, 10.
  EXPECT_EQ(numbers("pooled"), (Numbers{5, 10}));
}

class TwoStageNode : public NodeBench {
 protected:
  // blobs and param are bare JSON members without a comma at either end. The input matrices have
  // to be in their blobs beforehand, since create must succeed at once. The register map is empty,
  // as these types are built in.
  INode *created(const std::string &type, const std::string &blobs, const std::string &param) {
    INode *const node = construct(std::make_unique<CRegisterNodeDef>(
        json(R"({"name": "n", "type": ")" + type + "\", " + blobs + R"(, "param": {)" + param + "}}"), RegisterMap{}));
    EXPECT_EQ(node->create(), 0) << log_.take();
    return node;
  }
};

// A Split node has made the twin. Then the caller brings a matrix for the first input alone.
TEST_F(TwoStageNode, InPlaceMeansTheBlobAndNotItsMatrix) {
  Tensor made({2, 1}, {1, 2}), brought({2, 1}, {10, 20});
  // Both names start with one and the same matrix, so comparing matrices at creation would make x
  // look like the output as well.
  put("x", made);
  put("twin", made);
  INode *const node = created("Algutils", R"("bottom": ["x", "twin"], "top": ["twin"])",
                              R"("alg_type": "weights_sum", "weights": [1.0, 1.0])");
  // Only x changes, and create is not called again, so the run must notice the new matrix itself.
  put("x", brought);
  ASSERT_EQ(node->run(), 0);
  // 10 + 1 and 20 + 2 go to the matrix of twin, the output, while the one brought for x stays
  // untouched.
  EXPECT_EQ(numbersOf(made), (Numbers{11, 22}));
  EXPECT_EQ(numbersOf(brought), (Numbers{10, 20}));
}

TEST_F(TwoStageNode, RoiAlignConvertsIntoAnOutputWithMoreRowsThanRegions) {
  // Each of the three channels is a single cell, so both bins of a channel get its value. The
  // regions have four columns here and carry no image number.
  Tensor map({1, 3, 1, 1}, {.5, -.0002, 1e9}), regions({2, 4}, {0, 0, 1, 1, 0, 0, 1, 1});
  Tensor fixed({3, 3, 1, 2}, KEPO_MATRIX_32S_Q12), shorts({3, 3, 1, 2}, KEPO_MATRIX_16S), small({1, 3, 1, 2});
  // One of two regions is active, while the outputs have room for three rows.
  regions.activate(0, 0, 1);
  put("map", map);
  put("regions", regions);
  const auto pool = [&](const std::string &top, kepo_matrix_t matrix) {
    // The output is put before the node is created, so the node writes into this matrix and has to
    // convert to its type.
    put(top, matrix);
    return created("RoiAlign", R"("bottom": ["map", "regions"], "top": [")" + top + "\"]", kPooling)->run();
  };
  ASSERT_EQ(pool("fixed", fixed), 0);
  // Q12 means times 4096: .5 becomes 2048, and -.0002 becomes -.82, which is cut to 0 rather than
  // rounded to -1. 1e9 exceeds the range and stops at 2147483647, which as a float reads 0x1p31.
  EXPECT_EQ(numbersOf<int32_t>(fixed), (Numbers{2048, 2048, 0, 0, 0x1p31, 0x1p31}));
  ASSERT_EQ(pool("shorts", shorts), 0);
  EXPECT_EQ(shorts.activeRows(), 1);
  EXPECT_EQ(shorts.stored({0, 2, 0, 1}), 32767);
  // Two active regions do not fit an output of one row, and the run fails.
  regions.activate(0, 0, 2);
  EXPECT_TRUE(refused(pool("small", small), "grv ALG_Utils_RoiAlign failed"));
}

TEST_F(TwoStageNode, FeaturesGoToTheirRanksOrNowhere) {
  // The second tensor stores its axes in another order, so its rows cannot simply be copied as one
  // block.
  Tensor first({2, 2, 1, 2}, {1, 2, 3, 4, 5, 6, 7, 8}), second({2, 2, 1, 2}, KEPO_MATRIX_32F, {0, 2, 3, 1});
  Tensor ranks({4, 1, 1, 1}, {2, 0, 1, 0}, KEPO_MATRIX_32S);
  second.assign({11, 12, 13, 14, 0, 0, 0, 0});
  second.activate(0, 0, 1);
  put("first", first);
  put("second", second);
  put("ranks", ranks);
  INode *const node = created("Algutils", R"("bottom": ["first", "second", "ranks"], "top": ["all"])",
                              R"("alg_type": "roialign_feature_concat_with_level")");
  ASSERT_EQ(node->run(), 0);
  // Rows are counted through the inputs, active ones only: first has two, second one. The ranks 2,
  // 0 and 1 say where each goes, so {1, 2, 3, 4} lands last and {5, 6, 7, 8} first. The fourth
  // rank has no feature and is not used.
  const Numbers placed{5, 6, 7, 8, 11, 12, 13, 14, 1, 2, 3, 4};
  EXPECT_EQ(numbersOf(matrixOf("all")), placed);
  // Three features leave the places 0 to 2, so these values are just outside at either end.
  for (const float hostile : {-1, 3}) {
    ranks.assign({0, 1, hostile, 0});
    EXPECT_TRUE(refused(node->run(), "a rank lies outside the result"));
  }
  ranks.activate(0, 0, 2);
  EXPECT_TRUE(refused(node->run(), "each feature needs a rank"));
  // The earlier result is intact, so the ranks are checked before anything is written.
  EXPECT_EQ(numbersOf(matrixOf("all")), placed);
}

// Proposals of two networks go to four levels. Each level's map is 1 + its number everywhere.
class Pyramid : public ModelRun {
 protected:
  // The proposals of both networks are dealt to four levels, each level is pooled from its own
  // map, and the ranks put the pooled rows back in order of score. values is the length of a box
  // row, image number included.
  int32_t openPyramid(const std::string &levels = R"("kmin": 2, "kmax": 5, "s0": 224, "topN": 4)",
                      uint32_t values = 5) {
    const Names pairs{"boxes0", "scores0", "boxes1", "scores1"};
    std::vector<Node> nodes{
        network("net", {given("map0", 1), given("map1", 1), given("map2", 1), given("map3", 1)}, 1),
        network("fine", {given("boxes0", values), given("scores0", 1)}, 4),
        network("coarse", {given("boxes1", 5), given("scores1", 1)}, 4),
        node("Algutils", "deal", pairs, {"level0", "level1", "level2", "level3", "ranks"},
             R"("alg_type": "proposal_map_level", )" + levels),
        node("Algutils", "best", pairs, {"corners"}, R"("alg_type": "proposal_box_topN", "topN": 4)")};
    // Every map is a single cell, and the tiny scale keeps even a box of 2000 pixels inside it, so
    // a pooled value tells just which level it came from.
    for (const std::string level : {"0", "1", "2", "3"}) {
      nodes.push_back(node("RoiAlign", "pool" + level, {"map" + level, "level" + level}, {"pooled" + level},
                           R"("pooled_w": 1, "pooled_h": 1, "spatial_scale": 0.0001, "sampling_ratio": 1)"));
    }
    nodes.push_back(node("Algutils", "gather", {"pooled0", "pooled1", "pooled2", "pooled3", "ranks"}, {"features"},
                         R"("alg_type": "roialign_feature_concat_with_level")"));
    return open(nodes);
  }
};

TEST_F(Pyramid, PoolsTheBestProposalsAtTheLevelOfTheirSize) {
  ASSERT_EQ(openPyramid(), 0);
  // The third argument is the value: the maps hold 1, 2, 3 and 4.
  for (int level = 0; level < 4; ++level) fill("map" + std::to_string(level), 1, 1 + level);
  assign("boxes0", {0, 0, 0, 15, 15, 0, 0, 0, 222, 222, 0, 0, 0, 1, 1, 0, 0, 0, 2, 2});
  // Five of the six scores are usable, and topN is 4, so .125 is left out along with NAN.
  assign("scores0", {.5, .75, .125, NAN});
  assign("boxes1", {0, 0, 0, 1999, 1999, 0, 0, 0, 223, 223});
  assign("scores1", {.5, .875});
  ASSERT_EQ(run(), 0);
  // In order of score the sides are 224, 223, 16 and 2000, counting both end pixels. 224 equals s0
  // and goes to the third level; 223 is just short and goes one lower. 16 and 2000 would lie
  // beyond the range and are held at the lowest and the highest level: 3, 2, 1, 4. Of the two
  // scores of .5, the one from the first network comes first.
  EXPECT_TRUE(near(numbers("features"), {3, 2, 1, 4}));
  EXPECT_EQ(numbers("corners"), (Numbers{0, 0, 223, 223, 0, 0, 222, 222, 0, 0, 15, 15, 0, 0, 1999, 1999}));

  assign("boxes0", {0, 900, 900, 0, 0});  // no area, so the lowest level
  assign("scores0", {.5});
  // Scores of 0 and below drop out, so only the box of the first network is left.
  assign("scores1", {0, -1});
  ASSERT_EQ(run(), 0);
  EXPECT_TRUE(near(numbers("features"), {1}));
  assign("scores0", {0});
  // With no proposal at all, the pooling and gathering nodes still have to succeed and hand on
  // empty results.
  ASSERT_EQ(run(), 0);
  EXPECT_TRUE(numbers("features").empty());
  EXPECT_TRUE(numbers("corners").empty());
}

TEST_F(Pyramid, RefusesLevelsWithoutAnOutput) {
  // The four level outputs call for exactly kmin to kmin + 3: 2 to 6 would need five, and 2 to 1
  // is no range. The levels must be integers, so 2.5 is not read.
  const std::pair<const char *, const char *> cases[] = {
      {R"("kmin": 2, "kmax": 6, "s0": 224, "topN": 4)", "kmax - kmin"},
      {R"("kmin": 2, "kmax": 1, "s0": 224, "topN": 4)", "kmax - kmin"},
      {R"("kmin": 2, "kmax": 5, "s0": 0, "topN": 4)", "s0 >= 1"},
      {R"("kmin": 2, "kmax": 5, "s0": 224, "topN": 0)", "topN > 0"},
      {R"("kmin": 2.5, "kmax": 5, "s0": 224, "topN": 4)", "get_param_value /kmin failed!!!!!!\n"},
  };
  for (const auto &[levels, line] : cases) EXPECT_TRUE(refused(openPyramid(levels), line)) << levels;
  // A row of four values has no room for an image number and four corners.
  EXPECT_TRUE(refused(openPyramid(R"("kmin": 2, "kmax": 5, "s0": 224, "topN": 4)", 4), ">= BOX_FIELDS"));
}

}  // namespace
