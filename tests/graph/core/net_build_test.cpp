// How a net is put together: its batch, what its nodes are told of each other, and the nodes that it adds.
#include "graph/include/inner/core/Context.h"
#include "graph/src/core/NetRecords.h"
#include "tests/graph/support/fake_net.h"

using namespace KEPO::GRV;

using NetBuild = FakeNet;

// A model batch of 4 takes a platform batch of 2 or 4, and stays at 4 when the platform gives 0 or
// a negative number. A platform batch of 4 over a model batch of 2 has no answer. Where the model
// gives 0 the platform decides, and where both are 0 the batch is 1.
TEST(NetBatch, IsThePlatformsWhereTheModelAllowsIt) {
  const struct {
    int32_t model, platform;
    std::optional<uint32_t> batch;
  } cases[] = {{4, 0, 4}, {4, -1, 4}, {4, 2, 2}, {4, 4, 4}, {2, 4, {}}, {0, 3, 3}, {0, 0, 1}};
  for (const auto &each : cases) EXPECT_EQ(netBatch(each.model, each.platform), each.batch);
}

TEST_F(NetBuild, TheFirstNetworkSetsTheBatch) {
  // Leaves the choice to the model, as the context would otherwise give a batch of its own.
  KEPO_GRV_Ctx_GetCfg(ctx_)->batch_size = 0;
  // Without a network in the graph the batch falls back to 1.
  ASSERT_EQ(open({{"Permute", "only", {"x"}, {"y"}}}), 0);
  EXPECT_EQ(KEPO_GRV_Engine_GetBatchSize(engine()), 1u);

  // The first network brings the batch of 2 and becomes the leader; the second gives none and
  // follows.
  ASSERT_EQ(open({{"Inference", "first", {"x"}, {"y"}, R"("batchsize": 2)"}, {"Inference", "second", {"y"}, {"z"}}}),
            0);
  EXPECT_EQ(KEPO_GRV_Engine_GetBatchSize(engine()), 2u);
  EXPECT_TRUE(node("first").m_batch_leader);
  EXPECT_FALSE(node("second").m_batch_leader);
  EXPECT_STREQ(node("first").m_context->m_platform_config.engine_graph_name, "fake");

  // The model's batch is 2, so 4 is too much. start() builds a new engine from the graph already
  // loaded, and that is where the context is read again.
  KEPO_GRV_Ctx_SetBatchSize(ctx_, 4);
  EXPECT_EQ(start(), -1);
  EXPECT_TRUE(logged("batch(4) of platform config should be less than batch(2) of json config\n"));
}

TEST_F(NetBuild, DetectorsHearOfTheNetworkAndThePictures) {
  const std::string masks = R"("alg_type": "matmul_with_yoloseg")";
  // The masks node is not ready when first asked, so it is created again after all the others.
  // What yolo and pre have to be told about it waits until then, which puts those messages last.
  script_.waits["masks"] = 1;
  // What a node needs for its creation it hears before "create", such as the network's height for
  // a detector; the nodes before it are told of it afterwards. Only the Algutils node of the mask
  // type is treated like a detector's follower: softmax and the Register node cause no messages
  // beyond their own creation.
  ASSERT_EQ(open({{"Preproc", "pre", {"image"}, {"in"}},
                  {"Inference", "net", {"in"}, {"raw"}},
                  {"Permute", "turn", {"raw"}, {"turned"}},
                  {"Yolo", "yolo", {"turned"}, {"boxes"}},
                  {"Algutils", "masks", {"boxes"}, {"m"}, masks},
                  {"Algutils", "softmax", {"boxes"}, {"s"}, R"("alg_type": "softmax")"},
                  {"Register", "own", {"boxes"}, {"o"}},
                  {"Split", "split", {"boxes"}, {"copy"}},
                  {"Detr", "detr", {"raw"}, {"d"}},
                  {"VLFusionHead", "head", {"raw"}, {"h"}}}),
            0);
  // clang-format off
  const Names heard{"pre: engine of net", "pre: create",
                    "net: colours in 7", "net: create", "pre: depth 5",
                    "turn: create",
                    "yolo: height 360", "yolo: create", "pre: tell yolo by 0",
                    "masks: create", "softmax: create", "own: create",
                    "split: create", "yolo: tell split by f0000015",
                    "detr: height 360", "detr: create", "pre: tell detr by 500",
                    "head: height 360", "head: create", "pre: tell head by 300",
                    "masks: create", "yolo: tell masks by f0000015", "pre: tell masks by 0"};
  // clang-format on
  EXPECT_EQ(script_.heard, heard);
}

TEST_F(NetBuild, ADetectorTakesTheSizeOfTheNetworkRightBeforeIt) {
  // detr reaches far through turn, but near is its direct neighbour, and the height comes from
  // near.
  ASSERT_EQ(open({{"Inference", "far", {"x"}, {"a"}},
                  {"Permute", "turn", {"a"}, {"b"}},
                  {"Inference", "near", {"y"}, {"c"}},
                  {"Detr", "detr", {"b", "c"}, {"d"}}}),
            0);
  // The three creations before it take places 0 to 2.
  EXPECT_EQ(script_.heard.at(3), "detr: height 640");
}

TEST_F(NetBuild, ColourSpacesGoToWhoeverReadsThePicture) {
  const std::vector<Node> nodes{{"Preproc", "pre", {"image"}, {"in"}},
                                {"STN", "warp", {"in"}, {"warped"}},
                                {"Inference", "net", {"warped"}, {"raw"}},
                                {"Custom", "edge", {"raw"}, {"out"}}};
  // The STN node reads the picture, so it hears of the colours in place of the network behind it.
  // The Custom node hears of them too, although it comes after the network.
  ASSERT_EQ(open(nodes), 0);
  EXPECT_EQ(script_.heard, (Names{"pre: engine of net", "pre: create", "warp: colours in 7", "warp: create",
                                  "net: create", "edge: colours in 7", "edge: create"}));
  // The STN node may refuse the colours and the engine is still made; the same refusal from the
  // Custom node makes the creation fail.
  script_.refusals = {{"warp", GRV_NODE_SET_INPUT_CS_BY_NAME}};
  EXPECT_EQ(start(), 0);
  script_.refusals = {{"edge", GRV_NODE_SET_INPUT_CS_BY_NAME}};
  EXPECT_EQ(start(), -1);
}

TEST_F(NetBuild, ANetworkHearsOfItsPictureAlsoBesideTheOutputOfAnother) {
  // The first input of net comes from another network and the picture is its second, so looking at
  // the first input alone would miss it.
  ASSERT_EQ(open({{"Inference", "text", {"words"}, {"features"}},
                  {"Preproc", "pre", {"image"}, {"in"}},
                  {"Inference", "net", {"features", "in"}, {"out"}}}),
            0);
  EXPECT_TRUE(contains(script_.heard, "net: colours in 7"));
  EXPECT_TRUE(contains(script_.heard, "pre: depth 5"));
}

TEST_F(NetBuild, ConvertsBlobsThatReadersKeepInTheirOwnTypes) {
  // The nodes b and d want their inputs in types of their own. A node that converts is put right
  // behind the maker of such a blob, while shared, which c alone reads, gets none.
  script_.own_bottoms = {"b", "d"};
  ASSERT_EQ(open({{"Permute", "a", {"x"}, {"shared", "converted"}},
                  {"Permute", "b", {"converted"}, {"y"}},
                  {"Permute", "c", {"shared", "y"}, {"z"}},
                  {"Permute", "d", {"z"}, {"out"}}}),
            0);
  // The number in the name is the place at which the node was put in: dataConvert_1 follows a at
  // place 0, and dataConvert_4 follows c at place 3 once the first one has moved everything up.
  EXPECT_EQ(nodeNames(), (Names{"a", "dataConvert_1", "b", "c", "dataConvert_4", "d"}));
  // It converts in place, keeping the blob's name, so the reader needs no change.
  EXPECT_EQ(node("dataConvert_1").m_bottom_name, Names{"converted"});
  EXPECT_EQ(node("dataConvert_1").m_top_name, Names{"converted"});
  // An added node can be reached by its name like one from the model.
  kepo_grv_meminfo_t memory;
  EXPECT_EQ(control("dataConvert_4", KEPO_GRV_NODE_GET_MEMINFO, &memory), 0);
}

TEST_F(NetBuild, ABlobHasOneMaker) {
  const Node maker{"Permute", "maker", {"x"}, {"t"}}, reader{"Inference", "reader", {"t"}, {"out"}};
  // Two makers of t are refused, also when one of them is a Preproc and whichever comes first.
  // Custom and Split nodes may work on t in place, and two Preproc nodes may fill the same blob.
  const struct {
    std::vector<Node> nodes;
    int32_t status;
  } cases[] = {
      {{maker, {"Detr", "second", {"y"}, {"t"}}}, -1},
      {{{"Preproc", "filler", {"i"}, {"t"}}, maker}, -1},
      {{maker, {"Preproc", "filler", {"i"}, {"t"}}}, -1},
      {{maker, {"Custom", "in place", {"t"}, {"t"}}, {"Split", "too", {"t"}, {"t"}}}, 0},
      {{{"Preproc", "day", {"i"}, {"t"}}, {"Preproc", "night", {"j"}, {"t"}}, reader}, 0},
  };
  for (const auto &[nodes, status] : cases) EXPECT_EQ(open(nodes), status) << nodes[0].name << nodes[1].name;
}

namespace {

// Loads one graph whose inputs and outputs partly have declared types, but leaves start() to the
// tests, because the refusals in the script must be set before the engine is made.
class NetTransposes : public FakeNet {
 protected:
  NetTransposes() {
    // x, y and first end up with transpose nodes. The picture, the input without a declaration and
    // inner, which passes between networks, get none.
    script_.declared_types = {{"x", 5}, {"y", 7}, {"picture", 0}, {"inner", 5}, {"first", 7}};
    script_.pictures = {"picture"};
    // Makes a converting node for inner necessary, so that both sorts of added nodes occur in one
    // net.
    script_.own_bottoms = {"three"};
    load({{"Inference", "one", {"x", "picture", "undeclared"}, {"first", "inner", "split"}},
          {"Inference", "two", {"y", "inner", "x"}, {"second"}},
          {"Inference", "three", {"inner"}, {"origin"}, R"("top_origin": ["origin"])"},
          {"Split", "splitter", {"split"}, {"split"}}});
  }
  // Passes the matrix on without checking the type, since these tests compare handles.
  kepo_matrix_t result(const char *blob) {
    uint32_t type = 0;
    kepo_matrix_t matrix = nullptr;
    EXPECT_EQ(KEPO_GRV_Engine_GetResult(engine(), blob, &type, &matrix), 0);
    return matrix;
  }

  const std::string x_ = "x_in_transpose_inner", y_ = "y_in_transpose_inner", out_ = "two_out_transpose_inner";
};

}  // namespace

TEST_F(NetTransposes, StandBetweenTheCallerAndTheNetworks) {
  ASSERT_EQ(start(), 0);
  // Each input transpose is put at the very front, so y, which is made after x, stands before it.
  // The one for the outputs goes to the end.
  EXPECT_EQ(nodeNames(), (Names{y_, x_, "one", "dataConvert_1", "two", "three", "splitter", out_}));
  // The first five entries belong to the time before the transposes. The output side is made first
  // and is asked about second as well, which has no declared type and so goes in as -1.
  EXPECT_EQ(Names(script_.heard.begin() + 5, script_.heard.end()),
            (Names{out_ + ": declared top first 7", out_ + ": declared top second -1", out_ + ": create",
                   x_ + ": declared bottom x 5", x_ + ": real bottom x 3", x_ + ": create",
                   y_ + ": declared bottom y 7", y_ + ": real bottom y 3", y_ + ": create"}));
  EXPECT_EQ(node(x_).m_output_side, 0u);
  EXPECT_EQ(node(out_).m_output_side, 1u);

  kepo_matrix_t input = nullptr;
  // The caller gets the matrix on the outer side of the transpose node, not the one that the
  // network reads.
  ASSERT_EQ(KEPO_GRV_Engine_GetInput(engine(), "x", &input), 0);
  EXPECT_EQ(input, node(x_).matrixOf("x_transpose_inner"));
  EXPECT_EQ(result("first"), node(out_).matrixOf("first_transpose_inner"));
  // Listed under "top_origin", so the result comes straight from the network.
  EXPECT_EQ(result("origin"), node("three").matrixOf("origin"));

  // The next engine of the graph knows nothing of them.
  ASSERT_EQ(KEPO_GRV_Graph_SetOpt(graph_, KEPO_GRV_GRAPH_OPT_SET_CLOSE_OUTBLOB_TRANSPOSE), 0);
  // With the option set no transpose is added for the outputs, and first is again the matrix of
  // the network itself. This also needs the graph to have dropped its records of the nodes added
  // for the previous engine.
  ASSERT_EQ(start(), 0);
  EXPECT_EQ(nodeNames().back(), "splitter");
  EXPECT_EQ(result("first"), node("one").matrixOf("first"));
}

TEST_F(NetTransposes, ACallersMatrixReachesEveryNetworkThatReadsIt) {
  ASSERT_EQ(start(), 0);
  const Tensor own({1, 2});
  // Both networks read x. If either of them refuses the matrix, the whole call fails and the
  // transpose node is not told of it.
  for (const char *const network : {"one", "two"}) {
    script_.refusals = {{network, NODE_CMD_INFER_SET_INPUT_MATRIX}};
    EXPECT_EQ(KEPO_GRV_Engine_SetInput(engine(), "x", own), -1);
    EXPECT_FALSE(contains(script_.heard, x_ + ": input x"));  // the transpose node goes on converting
  }

  // The list grows over the whole test, so the earlier attempts must go before an exact
  // comparison.
  script_.heard.clear();
  script_.refusals.clear();
  ASSERT_EQ(KEPO_GRV_Engine_SetInput(engine(), "x", own), 0);
  // The transpose node comes last, after both networks have accepted the matrix. In the end all
  // three hold the caller's handle.
  EXPECT_EQ(script_.heard, (Names{"one: input x", "two: input x", x_ + ": input x"}));
  EXPECT_EQ(node("one").matrixOf("x"), own);
  EXPECT_EQ(node(x_).matrixOf("x_transpose_inner"), own);
}

TEST_F(NetTransposes, AFailureOnTheWayLeavesNoNode) {
  const std::pair<std::string, uint32_t> refusals[] = {
      {"one", KEPO_GRV_NODE_INFER_GET_INPUT_DEPTH}, {"two", NODE_CMD_INFER_GET_BOTTOM_DATA_NAME_AND_TYPE},
      {"two", NODE_CMD_INFER_GET_INPUT_CS_BY_NAME}, {out_, NODE_CMD_INFER_SET_NODE_NAME_AND_JSON_TOP_DATA_TYPE},
      {out_, NODE_CMD_TRANSPOSE_GET_INNER_NAME},    {y_, NODE_CMD_INFER_SET_NODE_NAME_AND_JSON_BOTTOM_DATA_TYPE},
  };
  // After a failure no node may be left, and the graph must name one as the maker of first again.
  // If the added transpose stayed on record, a later engine would look for a node that is gone.
  const auto fails = [&] {
    return start() == -1 && logged("new CSerialNet failed!!!! \n") && script_.nodes.empty() &&
           graph_->get_node_name_by_blob("first", false, false) == "one";
  };
  for (const auto &refusal : refusals) {
    script_.refusals = {refusal};
    EXPECT_TRUE(fails()) << refusal.first << std::hex << refusal.second;
  }
  script_.refusals = {{y_, NODE_CMD_INFER_SET_BOTTOM_DATA_NAME_AND_TYPE}};  // only a warning
  EXPECT_EQ(start(), 0);
  // Here the added nodes themselves cannot be made: the converting one, the output side and the
  // input side. The refusal set above stays in the script, but it does no harm, so each failure
  // comes from the broken node.
  for (const std::string &name : {std::string("dataConvert_1"), out_, y_}) {
    script_.broken = {name};
    EXPECT_TRUE(fails()) << name;
  }
}

TEST_F(NetBuild, AResultHasTheTypeOfItsProducer) {
  // The node that makes the blob decides the type. For Yolo its "yolo_type" counts as well, and a
  // network gives a plain tensor.
  const std::pair<Node, NetResultType> cases[] = {
      {{"Yolo", "n", {"x"}, {"out"}}, NetResultYolo},
      {{"Yolo", "n", {"x"}, {"out"}, R"("yolo_type": "poly")"}, NetResultYoloPoly},
      {{"TopN", "n", {"x"}, {"out"}}, NetResultTopN},
      {{"ResultTransform", "n", {"x"}, {"out"}}, NetResultTransform},
      {{"VLFusionHead", "n", {"x"}, {"out"}}, NetResultVLFusionHead},
      {{"Detr", "n", {"x"}, {"out"}}, NetResultDetr},
      {{"Inference", "n", {"x"}, {"out"}}, NetResultTensor},
  };
  for (const auto &[producer, expected] : cases) {
    ASSERT_EQ(open({producer}), 0);
    uint32_t type = 99;
    kepo_matrix_t matrix = nullptr;
    EXPECT_EQ(KEPO_GRV_Engine_GetResult(engine(), "out", &type, &matrix), 0);
    EXPECT_EQ(type, expected) << producer.type;
  }
}

TEST_F(NetBuild, AnInputOfTwoMatricesIsReadAsAWhole) {
  ASSERT_EQ(open({{"Inference", "net", {"x"}, {"out"}}}), 0);
  const Tensor chroma({1, 2});
  // Puts a second matrix beside the first under the same input.
  ASSERT_EQ(node("net").m_workspace->set_buffer_secondary_matrix("x", "net", chroma), 0);
  kepo_matrix_t matrices[2] = {};
  // Room for one is not enough. Unlike the images, which are cut to the room given, a pair of
  // matrices is refused, and GetInput, which can return one matrix, fails for the same input.
  uint32_t num = 1;
  EXPECT_EQ(KEPO_GRV_Engine_GetInput(engine(), "x", matrices), -1);
  EXPECT_EQ(KEPO_GRV_Engine_GetInputAllMat(engine(), "x", matrices, &num), -1);
  EXPECT_TRUE(logged("*num:1 is < 2\n"));
  // With room for 3, num comes back as 2, the first matrix before the second.
  ASSERT_EQ(KEPO_GRV_Engine_GetInputAllMat(engine(), "x", matrices, &(num = 3)), 0);
  EXPECT_EQ(num, 2u);
  EXPECT_EQ(matrices[0], node("net").matrixOf("x"));
  EXPECT_EQ(matrices[1], chroma);
}
