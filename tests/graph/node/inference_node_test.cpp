// The node that runs a network: on the chip's stand-in, and on an engine that shows what it is given.
#include "algutils/src/inference/IInference.h"
#include "graph/src/node/NodeSupport.h"
#include "sdk/core/memory/utils_mem.h"
#include "tests/graph/support/node_bench.h"
#include "tests/support/model_blob.h"

using namespace KEPO::GRV;

namespace {

// The engine "zqcnn", over matrices of the test. It computes nothing.
struct Desk : fyn::IInferenceFactory {
  // Answers just enough for a node to get through create, run and its commands. What it is told
  // goes to the Desk, which outlives it, so a test can still read it when the engine is gone.
  struct Engine : fyn::IInference {
    explicit Engine(Desk &owner) : desk(owner) {}
    void get_caps(NpuCaps *) override {}
    // The comma operator stores the batch and then yields 0, the status of success. Several
    // overrides below use the same form.
    int run_inference(int batch) override { return desk.ran = batch, 0; }
    void *op4(const std::string &, uint32_t) override { return nullptr; }
    void *op6(const std::string &, uint32_t) override { return nullptr; }
    int fill_input_data(const std::string &, const void *, uint32_t) override { return -1; }
    int op8(const std::string &, uint64_t) override { return -1; }
    // An unknown name gets a null matrix, since operator[] puts an empty entry into the map. The
    // tests on the desk therefore need furnishDesk before create.
    kepo_matrix_t get_input_matrix(const std::string &name) override { return desk.matrices[name]; }
    kepo_matrix_t get_output_matrix(const std::string &name) override { return desk.matrices[name]; }
    // The high word is 3 and the low word is the type asked for. The test of the commands can so
    // tell whether both halves of the 64 bits arrive, and in which order.
    int get_meminfo_u64(uint64_t *size, uint32_t type) override { return *size = (uint64_t{3} << 32) + type, 0; }
    int set_blob_dim0_diff(const std::string &name) override { return desk.told += "diff " + name + ";", 0; }
    // A shape of other than four sizes fails with -2, which the node reports as 0xfffffffe. The
    // name is noted before the count is looked at, so a refused call shows in told as well.
    int set_input_shape(const std::string &name, const void *, uint32_t count) override {
      desk.told += "shape " + name + ";";
      return count == 4 ? 0 : -2;
    }
    Desk &desk;
  };

  Desk() : IInferenceFactory("zqcnn") {}
  // The copy is shallow: cfg still points at what the caller passed. A test may read it while the
  // node lives, and no longer after the next reset.
  std::unique_ptr<fyn::IInference> create(const fyn::CreateParam &given) override {
    param = given;
    return std::make_unique<Engine>(*this);
  }

  std::map<std::string, kepo_matrix_t> matrices;
  fyn::CreateParam param{};
  // Grows over all engines of a test and is not cleared between them, so an expectation on it
  // covers each create up to that point.
  std::string told;
  // Stays -1 until an engine has run.
  int ran = -1;
};

class InferenceNode : public NodeBench {
 protected:
  // The members and parameters given come first, and so hold over those of the network of lineNetwork.
  INode *make(const std::string &members = "", const std::string &params = "", const std::string &version = "latest") {
    // With a key given twice the first one holds, which is why the arguments are pasted in front
    // of the defaults. An argument that is not empty must end with a comma.
    const auto &node = json("{" + members + R"("name": "net", "type": "Inference", "bottom": ["in"], "top": ["result"],
        "param": {)" + params +
                            R"("cnn_engine": "npu", "batchsize": 3,
                  "map_input_name": ["in:data"], "map_output_name": ["result:out"]}})");
    // The section of the model bears the name of the node, "net". One version is given to all
    // three engines, so a case sets it without regard to the engine it chooses.
    return construct(std::make_unique<CInferenceNodeDef>(
        node, std::vector<CnnSection>{{"net", model_.data(), model_.size()}},
        std::map<std::string, std::string>{{"npu", version}, {"zqcnn", version}, {"other", version}}));
  }
  // With the bottoms "in" and "more".
  INode *makeOnDesk(const std::string &members = "", const std::string &params = "") {
    // "table" is mapped to a blob but is no bottom. It matters once a test lists it under "attr",
    // and it serves as a name that the commands on inputs must refuse.
    return make(members + R"("bottom": ["in", "more"],)",
                params + R"("cnn_engine": "zqcnn", "map_input_name": ["in:data", "more:extra", "table:attr"],)");
  }
  // New matrices, since a node ties them to its workspace.
  void furnishDesk(const Tensor::Index &data, const Tensor::Index &order = {}) {
    // Ends the node of the round before, so a loop can call this at the top of each round.
    // Settings in context_ outlast it, and tests set the platform before the call.
    TearDown();
    // These are matrices of floats, the default type, while "data" below holds bytes. The types
    // differ so that a list of types shows which matrix it was read from.
    for (const char *const name : {"extra", "attr", "out"})
      desk_.matrices[name] = own_.emplace_back(Tensor::Index{4, 2});
    desk_.matrices["data"] = own_.emplace_back(data, KEPO_MATRIX_8U, order);
  }
  void TearDown() override {
    own_.clear();
    reset();
  }

  // Asks the node for a list of records and sorts them by name. Going in, num is the room in the
  // array, here 4; coming out, it is the number of records filled. Looking up a missing name with
  // [] in the result gives a zeroed record.
  static std::map<std::string, infer_name_type_t> list(INode *node, uint32_t command) {
    infer_name_type_t records[4] = {};
    infer_name_type_list_t answer{records, 4};
    EXPECT_EQ(node->control(command, &answer), 0);
    std::map<std::string, infer_name_type_t> byName;
    for (uint32_t i = 0; i < answer.num; ++i) byName[records[i].name] = records[i];
    return byName;
  }
  static int32_t setColorSpace(INode *node, const char *blob, int32_t colorSpace) {
    infer_name_type_t record{};
    strcpy(record.name, blob);
    record.value = colorSpace;
    return node->control(GRV_NODE_SET_INPUT_CS_BY_NAME, &record);
  }

  // A network with room for 4 entries of two numbers. For x it gives 2x + 1 for both numbers and
  // then -x for both: 1, 2 becomes 3, 5, -1, -2.
  const ModelBlob model_{lineNetwork(4)};
  Desk desk_;
  // A list, so that a Tensor keeps its place while others are added. The map of the desk holds
  // bare handles of them.
  std::list<Tensor> own_;
};

TEST_F(InferenceNode, RunsTheActiveEntriesOfItsBottom) {
  INode *const node = make();
  ASSERT_EQ(node->create(), 0);
  const kepo_matrix_t input = matrixOf("in");
  const float numbers[] = {1, 2, 3, 4};
  memcpy(yra::writeView<float>(input).data(), numbers, sizeof numbers);
  // Two of the four entries are active, so the result has two rows of four numbers, not four. The
  // second entry, 3, 4, gives 7, 9, -3, -4.
  KEPO_Matrix_SetActiveRange(input, 0, 0, 2);
  ASSERT_EQ(node->run(), 0);
  EXPECT_EQ(numbersOf(matrixOf("result")), (Numbers{3, 5, -1, -2, 7, 9, -3, -4}));

  // The vendor's call fails from here on, and the node has to pass the failure on and still be fit
  // to be destroyed.
  nvt_host::failCalls("vendor_ai3_net_proc");
  EXPECT_TRUE(refused(node->run(), "Run inference Failed."));
  EXPECT_EQ(node->destroy(), 0);
  // A second destroy must succeed and do nothing more, and no network may stay open after it.
  EXPECT_EQ(node->destroy(), 0);
  EXPECT_EQ(nvt_host::usage().networks, 0u);
}

// The matrix "data" has 4 entries while the JSON asks for a batch of 3. A leader goes by the
// matrix and the others keep 3; the engine must be given the same number that the command reports.
TEST_F(InferenceNode, OnlyTheLeaderTakesTheNetsBatch) {
  for (const bool leader : {false, true}) {
    furnishDesk({4, 2});
    INode *const node = makeOnDesk();
    node->m_batch_leader = leader;
    ASSERT_EQ(node->create(), 0);
    uint32_t batch = 0;
    EXPECT_EQ(node->control(NODE_CMD_INFER_GET_BATCH, &batch), 0);
    EXPECT_EQ(batch, leader ? 4u : 3u);
    EXPECT_EQ(desk_.param.batch_size, batch);
  }
}

TEST_F(InferenceNode, ReadsAnUpstreamMatrixOnlyWhenItIsLikeItsOwn) {
  // One has too few entries, one the wrong type, and the last matches the network's input in both.
  // The network would take 1, 2 from the first entry of the last one.
  const Tensor same({4, 1, 1, 2}, {1, 2, 0, 0, 0, 0, 0, 0}), shorter({2, 1, 1, 2}), bytes({4, 1, 1, 2}, KEPO_MATRIX_8U);
  for (const Tensor *const upstream : {&shorter, &bytes, &same}) {
    reset();
    // The matrix has to be in the blob before the node is made and created, since create decides
    // whether to read it in place.
    put("in", *upstream);
    INode *const node = make();
    ASSERT_EQ(node->create(), 0);
    // The command names the node's own input in all three cases, even where the node goes on to
    // read the upstream matrix.
    EXPECT_NE(list(node, NODE_CMD_INFER_GET_BOTTOM_DATA_NAME_AND_MARTIX)["in"].matrix, *upstream);
    // What "net" finds in the blob is the upstream matrix itself if that one fits, and another one
    // if not.
    ASSERT_EQ(matrixOf("in", "net") == *upstream, upstream == &same);
    if (upstream != &same) continue;
    // The range is set on the upstream matrix after create, and the run must follow it: one entry
    // in, four numbers out.
    KEPO_Matrix_SetActiveRange(same, 0, 0, 1);
    ASSERT_EQ(node->run(), 0);
    EXPECT_EQ(numbersOf(matrixOf("result")), (Numbers{3, 5, -1, -2}));
  }
}

TEST_F(InferenceNode, TakesACallersMatrix) {
  INode *const node = make();
  ASSERT_EQ(node->create(), 0);
  const Tensor given({1, 1, 1, 2}, {5, 6}, KEPO_MATRIX_8U), wide({1, 1, 1, 3});
  // The command goes by the name of the bottom, "in". The name of the network's blob, "data", is
  // refused although the network has it.
  infer_set_input_matrix_t input{"data", given, {}};
  EXPECT_TRUE(refused(node->control(NODE_CMD_INFER_SET_INPUT_MATRIX, &input), "blob_name:data is not in the map"));
  // Three numbers an entry do not fit a network of two. The refusal comes from the engine here, no
  // longer from the lookup of the name.
  input = {"in", wide, {}};
  EXPECT_TRUE(refused(node->control(NODE_CMD_INFER_SET_INPUT_MATRIX, &input), "FYN_SetInputMatrix failed"));
  // Bytes are accepted for an input of floats, and so is a single entry where the network has room
  // for 4.
  input.matrix = given;
  ASSERT_EQ(node->control(NODE_CMD_INFER_SET_INPUT_MATRIX, &input), 0);
  // The blob is given the same matrix for this node, so that the workspace and the engine agree on
  // what is read. From 5, 6 come 11, 13 and -5, -6.
  put("in", given, "net");
  ASSERT_EQ(node->run(), 0);
  EXPECT_EQ(numbersOf(matrixOf("result")), (Numbers{11, 13, -5, -6}));
}

TEST_F(InferenceNode, WhatCreateAcceptsAndRefuses) {
  // A refusal of nullptr means that create succeeds. Of a version, a differing major number or a
  // higher minor one is refused, while the patch number may be higher. 4294967297 is 2^32 + 1,
  // which would pass for 1 if it were cut to 32 bits. "1.0." has only two parts, as nothing
  // follows its last dot.
  const struct {
    const char *members, *params, *version, *refusal;
  } cases[] = {
      // The library's engine is 1.0.0.
      {"", "", "1.0.9", nullptr},
      {"", "", "0.0.0-test", nullptr},
      {"", "", "latest 7", nullptr},
      {"", "", "1.1.0", "model(npu) minor version (1) should not be greater than lib minor version (0)"},
      {"", "", "2.0.0", "major version (2) != lib major version (1)"},
      {"", "", "4294967297.0.0", "!= lib major version (1)"},
      {"", "", "1.0.", "only has size 2"},
      {"", R"("cnn_engine": "zqcnn",)", "1.0.0", "Get platform Version fail."},
      {"", R"("cnn_engine": "other",)", "latest", "m_inferName.compare"},
      {R"("run_device": "x86",)", "", "latest", nullptr},
      {R"("run_device": "npu",)", "", "latest", "((m_devType) == (ZQYRA_ALG_DEV_TYPE_CPU))"},
      {R"("top_data_type": ["fp32", "surplus"],)", "", "latest", nullptr},
      {"", R"("map_input_name": ["other:data"],)", "latest", "Can't found blob name:in!"},
      {"", R"("map_input_name": ["in:data", "in:data"],)", "latest", "blobNameVec.size() == 1"},
      {"", R"("map_input_name": ["in:other"],)", "latest", "syncMatrix != NULL"},
      {"", R"("attr": ["table"],)", "latest", "Can't found blob name:table!"},
      {"", R"("map_output_name": ["other:out"],)", "latest", "Can't found blob name! Please"},
      {"", R"("map_output_name": ["result:other"],)", "latest", "syncMatrix != NULL"},
  };
  for (const auto &[members, params, version, refusal] : cases) {
    SCOPED_TRACE(std::string(members) + params + version);
    // Each case has a node of its own, since a refused create leaves nothing for the next one to
    // build on.
    const int32_t status = make(members, params, version)->create();
    EXPECT_TRUE(refusal ? refused(status, refusal) : testing::AssertionResult(status == 0) << log_.take());
    // The node must go before the count is taken, for a node that was created well holds its
    // network until then. The count then shows that refused ones have given theirs back too.
    reset();
    EXPECT_EQ(nvt_host::usage().networks, 0u);
  }
  // Left failing to the end of the test, so it comes after all cases that need a network to open.
  nvt_host::failCalls("vendor_ai3_net_open");
  EXPECT_TRUE(refused(make()->create(), "(NULL != (m_inferEngine))"));
  // A type of a bottom that is not known is refused earlier than the cases above: there is no node
  // at all, not a failing create.
  EXPECT_EQ(make(R"("bottom_data_type": ["float"],)"), nullptr);
}

TEST_F(InferenceNode, TellsTheEngineWhatTheModelSays) {
  // The reference leads into the configuration of the node just made. The next call ends that
  // node, so each result has to be used before it.
  const auto create = [&](const std::string &members, const std::string &params) -> const fyn_infer_cfg_t & {
    furnishDesk({4, 2});
    EXPECT_EQ(makeOnDesk(members, params)->create(), 0) << log_.take();
    return *desk_.param.cfg;
  };
  EXPECT_EQ(create("", R"("net_type": "lstm", "recurrent_tmax": 7,)").time_steps, 7);
  // Without "recurrent_tmax" the number of steps is 1024.
  EXPECT_EQ(create("", R"("net_type": "lstm",)").time_steps, 1024);
  EXPECT_EQ(create("", R"("net_type": "roi",)").max_roi_frame_cnt, 300);
  // The engine does not see the name from the JSON: "roi" reaches it as "frcnn". The type INT8
  // below is what holds without "infer_type".
  EXPECT_STREQ(desk_.param.net_type, "frcnn");
  EXPECT_EQ(desk_.param.infer_dtype, FYN_DT_INT8);
  EXPECT_EQ(create("", R"("net_type": "llm", "infer_type": "fp16",)").is_llm, 1);
  EXPECT_EQ(desk_.param.infer_dtype, FYN_DT_FLOAT16);
  EXPECT_EQ(create("", R"("model_priority": 2, "blobname_dim0_diff": ["result"], "attr": ["table"],)").model_priority,
            2);
  // The JSON names the top, "result", and the engine is told the blob it is mapped to, "out". No
  // create before this one may have told it anything.
  EXPECT_EQ(desk_.told, "diff out;");
  kepo_matrix_t table = nullptr;
  // An attribute is published in the workspace under its name in the map, "table", and the matrix
  // there is the engine's own "attr", not a copy.
  EXPECT_EQ(workspace_->get_attr_matrix("table", table), 0);
  EXPECT_EQ(table, desk_.matrices["attr"]);

  // What an engine has taken of the node's memory goes with the node.
  const_cast<fyn_infer_cfg_t *>(desk_.param.cfg)->plat_priv = ZQYRA_SDK_Utils_Mem_AllocCpu(workspace_->memHandle(), 8);
  // The type in fixed point makes a difference to the engine on platform 26 alone of the two tried
  // here. Plain int32 makes none there either, so both the platform and the type count.
  EXPECT_EQ(create(R"("top_data_type": ["int32_q12"],)", "").outputDatatype, 0u);
  context_->m_platform_config.platform_type = 26;
  EXPECT_EQ(create(R"("top_data_type": ["int32_q12"],)", "").outputDatatype, 1u);
  EXPECT_EQ(create(R"("top_data_type": ["int32"],)", "").outputDatatype, 0u);
}

TEST_F(InferenceNode, TheSizeOfAPictureLeavesOutItsChromaRows) {
  // Of 6 rows of YUV420SP, 4 are luma and 2 chroma, so the height is 4; with luma alone all 6
  // count. The order {0, 2, 3, 1} puts the channels last and must not disturb width and height.
  // Five sizes give no picture size at all.
  const struct {
    Tensor::Index sizes, order;
    int32_t colorSpace;
    uint16_t width, height;
  } cases[] = {
      {{1, 1, 6, 8}, {}, KEPO_YRA_COLORSPACE_YUV420SP, 8, 4},
      {{1, 3, 6, 8}, {0, 2, 3, 1}, KEPO_YRA_COLORSPACE_RGB, 8, 6},
      {{1, 1, 6, 8}, {}, KEPO_YRA_COLORSPACE_Y, 8, 6},
      {{1, 3, 6, 8}, {}, KEPO_YRA_COLORSPACE_NR, 8, 6},
      {{1, 3, 2, 6, 8}, {}, KEPO_YRA_COLORSPACE_RGBP, 0, 0},
  };
  for (const auto &[sizes, order, colorSpace, width, height] : cases) {
    SCOPED_TRACE(colorSpace);
    furnishDesk(sizes, order);
    INode *const node = makeOnDesk();
    // The colour space has to be known before create for the size to come out right.
    ASSERT_EQ(setColorSpace(node, "in", colorSpace), 0);
    ASSERT_EQ(node->create(), 0);
    kepo_grv_reso_t size{};
    EXPECT_EQ(node->control(KEPO_GRV_NODE_INFER_GET_NET_RESO, &size), 0);
    EXPECT_EQ(std::tie(size.width, size.height), std::tie(width, height));

    const bool isTensor = colorSpace == KEPO_YRA_COLORSPACE_NR;
    // The command answers whether the input is a tensor, 1 or 0, and not with the colour space
    // that was set.
    EXPECT_EQ(list(node, NODE_CMD_INFER_GET_INPUT_CS_BY_NAME)["in"].value, isTensor);
    auto pictures = list(node, GRV_NODE_INFER_GET_INPUTS_NAME_AND_RESO);
    // "more" has two dimensions and is in no case listed as a picture, so the count is at most 1.
    // It is taken before the next line, whose [] would add a missing "in".
    EXPECT_EQ(pictures.size(), isTensor || width == 0 ? 0u : 1u);
    EXPECT_EQ(pictures["in"].reso.height, isTensor ? 0 : height);
    // The nines show which words are written. An input with a depth sets the first word alone, the
    // 2 being the third of its five sizes; otherwise all four are set, to 1, 0, 0, 0.
    std::array<uint32_t, 4> depth{9, 9, 9, 9};
    EXPECT_EQ(node->control(KEPO_GRV_NODE_INFER_GET_INPUT_DEPTH, depth.data()), 0);
    EXPECT_EQ(depth, (sizes.size() == 5 ? decltype(depth){2, 9, 9, 9} : decltype(depth){1, 0, 0, 0}));
  }
}

TEST_F(InferenceNode, BottomsMustAgreeOnTheBatchUnlessExcused) {
  for (const bool excused : {false, true}) {
    furnishDesk({4, 2});
    // The number after the colon is a switch: "more:0" names the bottom and still leaves it
    // checked.
    INode *const node =
        makeOnDesk("", excused ? R"("bottom_no_check": ["more:1"],)" : R"("bottom_no_check": ["more:0"],)");
    ASSERT_EQ(node->create(), 0);
    // Now "in" has 4 active entries and "more" has 2.
    KEPO_Matrix_SetActiveRange(matrixOf("more"), 0, 0, 2);
    KEPO_Matrix_SetActiveRange(matrixOf("result"), 0, 1, 3);  // as the engine would
    if (!excused) {
      EXPECT_TRUE(refused(node->run(), "verify the ndim failed(preN:4, current bottom(more):2"));
      continue;
    }
    ASSERT_EQ(node->run(), 0);
    // The batch is that of the first bottom, 4, and the excused one does not lower it.
    EXPECT_EQ(desk_.ran, 4);
    // The node moves the start of the range to 0 but keeps the engine's count of 3, and does not
    // put the 4 entries that ran in its place.
    const auto batch = activeBatch(matrixOf("result"));
    EXPECT_EQ(std::tie(batch->start, batch->length), std::tuple(0, 3));
  }
}

TEST_F(InferenceNode, CountsTheOutputsWhereEnginesDoNot) {
  // The matrix of the output has 4 entries and 2 are run. On the first two platforms the node
  // leaves the range as it finds it; on 24 and 80 it sets it to the batch.
  for (const auto &[platform, entries] : {std::pair(0, 4), {PLATFORM_TYPE, 4}, {24, 2}, {80, 2}}) {
    context_->m_platform_config.platform_type = platform;
    furnishDesk({4, 2});
    INode *const node = makeOnDesk();
    ASSERT_EQ(node->create(), 0);
    // Both bottoms are cut alike, or the check of their batches would stop the run.
    for (const char *const bottom : {"in", "more"}) setActiveBatch(matrixOf(bottom), 2);
    ASSERT_EQ(node->run(), 0);
    EXPECT_EQ(activeBatch(matrixOf("result"))->length, entries) << platform;
  }
}

TEST_F(InferenceNode, Commands) {
  furnishDesk({4, 2});
  INode *const node = makeOnDesk(R"("bottom_data_type": ["fp16"], "top_data_type": ["INT32_Q12"],)");
  uint32_t words[4] = {};
  // Before create there are no matrices. Asking for the depth fails, while asking for the types
  // succeeds with an empty list.
  EXPECT_TRUE(refused(node->control(KEPO_GRV_NODE_INFER_GET_INPUT_DEPTH, words), "(NULL != (syncMatrix))"));
  EXPECT_TRUE(list(node, NODE_CMD_INFER_GET_BOTTOM_DATA_NAME_AND_TYPE).empty());
  ASSERT_EQ(node->create(), 0);

  // The first list gives the types of the matrices, the next two those written in the JSON. That
  // is why "in" counts as 16F there although its matrix holds bytes; upper case in the JSON is
  // accepted too.
  EXPECT_EQ(list(node, NODE_CMD_INFER_GET_BOTTOM_DATA_NAME_AND_TYPE).at("more").value, KEPO_MATRIX_32F);
  EXPECT_EQ(list(node, NODE_CMD_INFER_GET_NODE_NAME_AND_JSON_BOTTOM_DATA_TYPE).at("in").value, KEPO_MATRIX_16F);
  EXPECT_EQ(list(node, NODE_CMD_INFER_GET_NODE_NAME_AND_JSON_TOP_DATA_TYPE).at("result").value, KEPO_MATRIX_32S_Q12);
  EXPECT_EQ(list(node, NODE_CMD_INFER_GET_TOP_DATA_NAME_AND_MARTIX).at("result").matrix, desk_.matrices["out"]);
  infer_name_type_t record{};
  // Room for one record where the node has two inputs, so it must refuse and not write past the
  // end.
  infer_name_type_list_t tooShort{&record, 1};
  EXPECT_TRUE(refused(node->control(GRV_NODE_INFER_GET_INPUTS_NAME_AND_RESO, &tooShort),
                      "GRV_NODE_INFER_GET_INPUTS_NAME_AND_RESO failed pParam->num:1 should more than  netinput_num:2"));

  // The numbers are the edges of two ranges: up to 9, and from 100 to 125.
  for (const int32_t good : {9, 100, 125}) EXPECT_EQ(setColorSpace(node, "more", good), 0);
  for (const int32_t bad : {-1, 10, 99, 126}) EXPECT_TRUE(refused(setColorSpace(node, "more", bad), ">= 9"));
  EXPECT_TRUE(refused(setColorSpace(node, "table", 4), "can't match table in m_map_input_cs"));
  // This command sets no input to a tensor, whereas the one by name accepts the same value.
  uint32_t colorSpace = KEPO_YRA_COLORSPACE_NR;
  EXPECT_TRUE(refused(node->control(KEPO_GRV_NODE_INFER_SET_INPUT_CS, &colorSpace), "zqyra_cs != ZQYRA_COLORSPACE_NR"));
  colorSpace = KEPO_YRA_COLORSPACE_BGRP;
  EXPECT_EQ(node->control(KEPO_GRV_NODE_INFER_SET_INPUT_CS, &colorSpace), 0);
  EXPECT_EQ(node->control(KEPO_GRV_NODE_INFER_GET_INPUT_CS, words), 0);
  EXPECT_EQ(words[0], colorSpace);

  infer_shape_t shapes[] = {{"more", words, 4, {}}, {"in", words, 3, {}}, {"result", words, 4, {}}};
  // Sends num shapes beginning at the given one, so a single array serves for all cases.
  const auto reshape = [&](int first, uint32_t num) {
    infer_shape_list_t shapeList{shapes + first, num};
    return node->control(KEPO_GRV_NODE_INFER_SET_INPUT_SHAPE, &shapeList);
  };
  EXPECT_EQ(reshape(0, 1), 0);
  EXPECT_TRUE(refused(reshape(0, 0), "pParam->num == 0"));
  // "in" has three sizes, so the engine fails on it and the list is not followed to "result".
  EXPECT_TRUE(refused(reshape(1, 2), "FYN_SetInputShape failed, ret:0xfffffffe"));
  EXPECT_TRUE(refused(reshape(2, 1), "shape[0].name:result is not in the map"));
  // "result" was refused by the node itself: the engine heard of "more" and "in" alone, under the
  // names of their blobs.
  EXPECT_EQ(desk_.told, "shape extra;shape data;");

  kepo_grv_meminfo_t memory{};
  EXPECT_EQ(node->control(KEPO_GRV_NODE_GET_MEMINFO, &memory), 0);
  // The desk's 64 bits arrive split, 3 in the high word and 1 in the low one, which is also the
  // type the node asked for.
  EXPECT_EQ(std::tie(memory.dev_mem_size, memory.dev_mem_size_high), std::tuple(1u, 3u));
  EXPECT_TRUE(refused(node->control(KEPO_GRV_NODE_SET_DEPTH, words), "unsupport cmd : 0x207"));
}

}  // namespace
