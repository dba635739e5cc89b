// What the net adds around real networks: conversions, stage runs, debug bottoms and the file about its nodes.
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "graph/src/core/EngineImpl.h"
#include "graph/src/core/NetSerial.h"
#include "sdk/core/env.h"
#include "tests/graph/support/graph.h"
#include "tests/graph/support/node_bench.h"
#include "tests/support/model_blob.h"
#include "tests/support/tensor.h"

using namespace KEPO::GRV;

namespace {

// Rows of two numbers, times a factor.
ModelNetwork times(const char *name, float factor, uint32_t input = NVT_PIXEL_FLOAT32) {
  nvt_host::Blob blob = lineNetwork(2);
  // One filter leaves a single weight. Should the text of lineNetwork change so that "filters=2"
  // is gone, replace throws.
  blob.description.replace(blob.description.find("filters=2"), 9, "filters=1");
  // Darknet weights list the bias before the weight, so a number n becomes 0 + factor * n.
  blob.weights = nvt_host::darknetWeights({0, factor});
  blob.inputTensors = {{"1_data_Y", input, 1, 1, 2}};
  blob.outputTensors = {{"out", NVT_PIXEL_FLOAT32, 1, 1, 2}};
  return {name, nvt_host::writeBlob(blob)};
}

// The caller writes and reads whole numbers.
std::string inference(const std::string &name, const std::string &bottom, const std::string &top) {
  // Declaring int32 on both sides of a network that computes in floats is what makes the net
  // insert conversions. The maps tie the blobs to the network's own tensor names, data and out.
  // Names go in unescaped, so they must not contain quotes.
  return R"({"type": "Inference", "name": ")" + name + R"(", "bottom": [")" + bottom + R"("], "top": [")" + top +
         R"("], "bottom_data_type": ["int32"], "top_data_type": ["int32"], "param": {"cnn_engine": "npu",
         "batchsize": 2, "infer_type": "int16", "map_input_name": [")" +
         bottom + R"(:data"], "map_output_name": [")" + top + R"(:out"]}})";
}

// A test lays out networks and node descriptions as a model, opens an engine on it, and then
// passes numbers through: write fills an input, run computes, result reads an output back. All
// three speak int32, whatever the networks use inside. Call open once per test, since it
// overwrites the handles without releasing earlier ones; changes to the context must come before
// it.
class NetNetworks : public testing::Test {
 protected:
  NetNetworks() {
    EXPECT_EQ(KEPO_GRV_Ctx_CreateDefault(&ctx_), 0);
    // The same 2 stands as batchsize in the nodes that inference describes.
    KEPO_GRV_Ctx_SetBatchSize(ctx_, 2);
  }
  ~NetNetworks() override {
    // The engine was made from the graph and the context, so it goes first.
    KEPO_GRV_Engine_Destroy(engine_);
    EXPECT_EQ(KEPO_GRV_Graph_Destroy(graph_), 0);
    KEPO_GRV_Ctx_Destroy(ctx_);
  }

  void open(const std::vector<ModelNetwork> &networks, const std::string &nodes) {
    // Both versions turn up again in the file that DescribesItsNodesInAFile reads.
    const char *const versions = R"({"version_cfg_file": "1.48.7", "version_engines": ["npu:latest"]})";
    graph_ = loadContainer(layOutModel(networks, versions, "[" + nodes + "]"));
    ASSERT_EQ(KEPO_GRV_Engine_Create(&engine_, graph_, ctx_), 0) << log_.take();
  }
  // Two numbers for each entry of the batch.
  template <class T>
  static void fill(kepo_matrix_t matrix, const Numbers &numbers) {
    // The amount of numbers sets the active batch: {1, 2} is one entry, {1, 2, 3, 4} two. The
    // third number then goes to entry 1, column 0.
    ASSERT_EQ(KEPO_Matrix_SetActiveRange(matrix, 0, 0, static_cast<int32_t>(numbers.size() / 2)), 0);
    for (int32_t i = 0; i < static_cast<int32_t>(numbers.size()); ++i) {
      const int32_t index[] = {i / 2, 0, 0, i % 2};
      *static_cast<T *>(KEPO_Matrix_WritePtr2(matrix, index)) = static_cast<T>(numbers[i]);
    }
  }
  void write(const std::string &blob, const Numbers &numbers) {
    kepo_matrix_t matrix = nullptr;
    ASSERT_EQ(KEPO_GRV_Engine_GetInput(engine_, blob.c_str(), &matrix), 0);
    fill<int32_t>(matrix, numbers);
  }
  void run() { ASSERT_EQ(KEPO_GRV_Engine_Run(engine_), 0) << log_.take(); }
  // Empty: refused.
  Numbers result(const std::string &blob) {
    uint32_t type = 0;
    kepo_matrix_t matrix = nullptr;
    return KEPO_GRV_Engine_GetResult(engine_, blob.c_str(), &type, &matrix) == 0 ? numbersOf<int32_t>(matrix)
                                                                                 : Numbers{};
  }

  // Being the first member, it exists before the constructor's body creates the context, and it is
  // destroyed last.
  DataTypes services_;
  AlgLogCapture log_;
  kepo_ctx_t ctx_ = nullptr;
  kepo_graph_t graph_ = nullptr;
  kepo_engine_t engine_ = nullptr;
};

}  // namespace

TEST_F(NetNetworks, NumbersChangeTheirTypeWhereverTheyMust) {
  const std::string x(120, 'x'), z(120, 'z');  // with the suffix they fit into no record
  open({times("double", 2), times("triple", 3, NVT_PIXEL_Y8)},
       inference("double", x, "y") + ", " + inference("triple", "y", z));
  // Three conversions surround the two networks: int32 to float before double, float to bytes
  // between them, and back to int32 after triple. The first is named after the blob, the last
  // after its node.
  EXPECT_EQ((*engine_)->net().node_names(),
            (Names{x + "_in_transpose_inner", "double", "dataConvert_1", "triple", "triple_out_transpose_inner"}));
  write(x, {1, 2, 0, 4});
  run();
  EXPECT_EQ(result(z), (Numbers{6, 12, 0, 24}));
  // 100 doubles to 200, which still fits the unsigned byte that triple takes, and ends as 600. The
  // run is also shorter than the one before, so the batch must shrink along the whole chain.
  write(x, {100, 3});
  run();
  EXPECT_EQ(result(z), (Numbers{600, 18}));
}

TEST_F(NetNetworks, TheCallerOfANetworksOwnMatricesNeedsNoAnnouncements) {
  std::string net = inference("double", "x", "y");
  // Replaces the bottom type, then the top type. Both now match the network's floats, so the
  // caller gets the matrices that the network itself works on.
  for (int i = 0; i < 2; ++i) net.replace(net.find("int32"), 5, "fp32");
  open({times("double", 2)}, net);
  kepo_matrix_t input = nullptr, output = nullptr;
  uint32_t type = 0;
  // Both handles are fetched once, before the first run, and stay in use for all three. Nothing
  // tells the engine that the input has changed.
  ASSERT_EQ(KEPO_GRV_Engine_GetInput(engine_, "x", &input), 0);
  ASSERT_EQ(KEPO_GRV_Engine_GetResult(engine_, "y", &type, &output), 0);
  for (const float number : {1, 2, 3}) {
    *static_cast<float *>(KEPO_Matrix_Ptr2(input, nullptr)) = number;
    run();
    EXPECT_EQ(*static_cast<float *>(KEPO_Matrix_Ptr2(output, nullptr)), 2 * number);
  }
}

TEST_F(NetNetworks, AnInputReachesTwoNetworksThatTakeItInDifferentTypes) {
  open({times("double", 2), times("triple", 3, NVT_PIXEL_Y8)},
       inference("double", "x", "twice") + ", " + inference("triple", "x", "thrice"));
  write("x", {1, 2});
  run();
  EXPECT_EQ(result("twice"), (Numbers{2, 4}));
  EXPECT_EQ(result("thrice"), (Numbers{3, 6}));

  // The caller's own matrix replaces the one of the engine, and it holds two entries instead of
  // one. Both conversions of x must follow it: 5 becomes 10 in one network and 15 in the other.
  const Tensor own({2, 1, 1, 2}, {5, 6, 7, 8});
  ASSERT_EQ(KEPO_GRV_Engine_SetInput(engine_, "x", own), 0) << log_.take();
  run();
  EXPECT_EQ(result("twice"), (Numbers{10, 12, 14, 16}));
  EXPECT_EQ(result("thrice"), (Numbers{15, 18, 21, 24}));
}

TEST_F(NetNetworks, ALaterNetworkKeepsItsOwnBatchThroughFurtherPasses) {
  // Must precede open. The context says 1 while both nodes say 2: double, which takes the net's
  // input, follows the context, and triple behind it keeps its 2.
  KEPO_GRV_Ctx_SetBatchSize(ctx_, 1);
  open({times("double", 2), times("triple", 3)}, inference("double", "x", "y") + ", " + inference("triple", "y", "z") +
                                                     ", " + sumNode("late", {"z"}, {"out"}, R"("wait": 2)"));
  for (const auto &[network, expected] : {std::pair("double", 1u), std::pair("triple", 2u)}) {
    // Starting from 0, which no network expects, shows that the command really answers.
    uint32_t batch = 0;
    ASSERT_EQ(KEPO_GRV_Node_Control(engine_, network, NODE_CMD_INFER_GET_BATCH, &batch), 0);
    EXPECT_EQ(batch, expected);
  }
}

TEST_F(NetNetworks, AStageGivesItsResultWhileAnotherHasNeverRun) {
  open({times("double", 2), times("triple", 3)},
       inference("double", "a", "twice") + ", " + inference("triple", "b", "thrice"));
  const auto stage = [&](const char *blob) {
    // Set before each run, it names the input whose part of the net is to run.
    ASSERT_EQ(KEPO_GRV_Engine_StageRunConfig(engine_, blob, 0), 0);
    run();
  };
  write("a", {1, 2});
  stage("a");
  EXPECT_EQ(result("twice"), (Numbers{2, 4}));
  // Its network hasn't run yet, so the result is refused instead of giving numbers that mean
  // nothing.
  EXPECT_EQ(result("thrice"), Numbers{});

  // This new input must have no effect, because the next run leaves that network out; twice keeps
  // 2 and 4.
  write("a", {7, 7});
  write("b", {1, 2, 3, 4});
  stage("b");
  EXPECT_EQ(result("twice"), (Numbers{2, 4}));
  EXPECT_EQ(result("thrice"), (Numbers{3, 6, 9, 12}));
}

TEST_F(NetNetworks, ADebugBottomFeedsANetworkThatHasAnotherNameForIt) {
  // Both networks call their input "data", and so is the first one's blob called.
  open({times("double", 2), times("triple", 3)},
       inference("double", "data", "y") + ", " + inference("triple", "y", "z"));
  // The blank record is answered with the blob's name in the net, y, and not with the network's
  // name for it.
  grv_debug_bottom_t bottom{};
  grv_debug_bottom_list_t list{&bottom, 1};
  ASSERT_EQ(KEPO_GRV_Node_Control(engine_, "triple", GRV_NODE_GET_DEBUG_BOTTOM_MATRIX, &list), 0) << log_.take();
  EXPECT_STREQ(bottom.name, "y");
  // The matrix has the network's own type, so floats go in without conversion. It is filled once
  // and serves both runs.
  fill<float>(bottom.matrix[0], {10, 20, 30, 40});
  // The regular input still sets the batch: one entry here, so only 10 and 20 are used. Its values
  // don't reach z, which would otherwise be 6 and 6.
  write("data", {1, 1});
  run();
  EXPECT_EQ(result("z"), (Numbers{30, 60}));
  write("data", {1, 1, 1, 1});
  run();
  EXPECT_EQ(result("z"), (Numbers{30, 60, 90, 120}));
}

TEST_F(NetNetworks, DescribesItsNodesInAFile) {
  const std::string folder = testing::TempDir() + "node_info_" + std::to_string(getpid());
  std::filesystem::create_directories(folder);
  // The file is written while the engine is created, so the switch must be set before open; no run
  // is needed.
  yra::env::set("ZQGRV_NODE_INFO_DUMP_SWITCH", "1");
  yra::env::set("ZQGRV_DUMP_PATH", folder);
  const ModelNetwork network = times("net", 2);
  std::string net = inference("net", "x", "y");
  // Renaming the key leaves the bottom without a declared type. Its json_data_type is therefore
  // empty below.
  net.replace(net.find("bottom_data_type"), 16, "nothing");
  open({network}, R"({"type": "ToolConfig", "name": "t", "param": {"alg_name": "../up", "alg_version": "1"}},
      {"type": "Preproc", "name": "p\"re", "bottom": ["image"], "top": ["x"], "param": {"resize_mode": "area",
       "fixed_scale": 1, "fill_color": [0, 0, 0], "csc_mode": "jpeg", "color_space": "gray", "resize_width": 2,
       "resize_height": 1}}, )" +
                      net);
  // The environment belongs to the whole process and would reach later tests. These lines run even
  // if open fails, as its assertion leaves only open.
  yra::env::unset("ZQGRV_NODE_INFO_DUMP_SWITCH");
  yra::env::unset("ZQGRV_DUMP_PATH");

  // The algorithm's name "../up" becomes ".._up": the slash is replaced, so the file stays within
  // the folder.
  std::ifstream file(folder + "/node_info..._up.json");
  // Steps are in bytes: a number takes 4, a row of two takes 8, and the outer dimensions of size 1
  // keep that 8. The quote in the name of the Preproc node has to be escaped again.
  EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}),
            R"({"Preproc":{"p\"re":{"fix_scale":1,"dst_cs":"y","reso_width":2,"reso_height":1}},)"
            R"("Inference":{"net":{"ai_sdk_version":"latest","cfg_version":"1.48.7","engine":"npu",)"
            R"("infer_type":"int16","weight_size":)" +
                std::to_string(network.blob.size()) +
                R"(,"batch_size":2,)"
                R"("top":{"y":{"matrix_type":"fp32","json_data_type":"int32","sizes":"2_1_1_2","steps":"8_8_8_4"}},)"
                R"("bottom":{"x":{"matrix_type":"fp32","json_data_type":"","sizes":"2_1_1_2","steps":"8_8_8_4"}}}}})");
  std::filesystem::remove_all(folder);
}
