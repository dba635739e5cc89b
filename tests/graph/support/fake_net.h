// Engines whose nodes, of whatever kind, only answer the net and note what it tells them.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <memory>
#include <set>

#include "graph/include/inner/core/Workspace.h"
#include "graph/src/core/EngineImpl.h"
#include "graph/src/core/NetSerial.h"
#include "sdk/core/env.h"
#include "tests/graph/support/graph.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/data_types.h"
#include "tests/support/tensor.h"

// Its tops are matrices of a row of two numbers for each entry of the batch. A network makes its missing bottoms too.
class FakeNode : public KEPO::GRV::INode {
 public:
  // A test sets this up to steer the nodes and reads it afterwards. start() clears only heard, so
  // the other settings hold for later starts, and waits goes on from where it was counted down to.
  struct Script {
    Names heard;                                    // "yolo: reso 640x360"
    bool deaf = false;                              // commands aren't noted
    std::map<std::string, uint32_t> refusals;       // a node, and a command that it refuses
    std::set<std::string> broken;                   // nodes whose creation fails
    std::map<std::string, int> waits;               // creations that leave a node as it is
    std::set<std::string> own_bottoms;              // nodes that want matrices of their own
    std::map<std::string, int32_t> declared_types;  // of blobs
    std::set<std::string> pictures;                 // blobs
    std::function<int32_t(FakeNode &)> run;
    std::map<std::string, FakeNode *> nodes;
  };
  // Shared by all nodes. It must point to a Script before the first node is constructed and until
  // the last is destroyed, since both steps write to it.
  inline static Script *script = nullptr;

  FakeNode(KEPO::GRV::INodeDef *def, KEPO::GRV::IGraph *graph, KEPO::GRV::Context *context,
           KEPO::GRV::CWorkspace *workspace)
      : INode(def, graph, context, workspace) {
    script->nodes[m_name] = this;
    // This does not fit in 32 bits: cut down to them, 2^41 + 1536 would leave 1536.
    m_host_mem_size = (uint64_t{1} << 41) + 1536;
    m_dev_mem_size = 512;
  }
  ~FakeNode() override { script->nodes.erase(m_name); }

  int32_t create() override {
    using namespace KEPO::GRV;
    note("create");
    if (script->broken.count(m_name) != 0) return -1;
    // With waits at 2, the first two calls answer 0 and leave m_created unset, and the third goes
    // on. A name that is not in the map starts at 0 and does not wait.
    if (script->waits[m_name]-- > 0) return 0;
    m_created = 1;
    for (const std::string &blob : m_bottom_name) {
      // A network fills in a bottom that has no matrices yet; own_bottoms makes a node add its own
      // even if there are some.
      const bool missing = m_type == NodeTypeInference && !m_workspace->find_buffer(blob)->hasMatrices();
      if (missing || script->own_bottoms.count(m_name) != 0) publish(blob);
    }
    // These publish no tops. An Inference node behind them can then find its bottom without
    // matrices and publish one itself.
    if (m_type == NodeTypePreproc || m_type == NodeTypeDataConvert) return 0;
    for (const std::string &blob : m_top_name) {
      const bool in_place = std::count(m_bottom_name.begin(), m_bottom_name.end(), blob) != 0;
      if (m_type == NodeTypeTranspose) publish(blob + m_graph->transpose_suffix);
      if (!in_place) publish(blob);
    }
    return 0;
  }
  int32_t destroy() override { return 0; }
  int32_t run() override { return script->run ? script->run(*this) : 0; }

  // The order matters: a refusal comes before all else, and queries are answered before deaf is
  // looked at, so a deaf node still fills in what it is asked for. Answered queries are not noted.
  int32_t control(uint32_t command, void *param) override {
    const auto refusal = script->refusals.find(m_name);
    if (refusal != script->refusals.end() && refusal->second == command) return -1;
    if (command == KEPO_GRV_NODE_GET_MEMINFO) return get_meminfo(param);
    if (answer(command, param) || script->deaf) return 0;
    note(message(command, param));
    return 0;
  }

  // As this node sees the blob.
  kepo_matrix_t matrixOf(const std::string &blob) const { return m_workspace->find_buffer(blob)->matrixOf(m_name); }

 private:
  template <class T>
  static T &as(void *param) {
    return *static_cast<T *>(param);
  }
  void note(const std::string &what) const { script->heard.push_back(m_name + ": " + what); }

  // Gives the blob a matrix in this node's name, shaped by m_batch_size at that moment: a batch of
  // 4 makes 4 rows of 2. own_ keeps the tensor until the node is destroyed.
  void publish(const std::string &blob) {
    own_.push_back(std::make_unique<Tensor>(Tensor::Index{static_cast<int>(m_batch_size), 2}));
    EXPECT_EQ(m_workspace->set_buffer_matrix(blob, m_name, *own_.back()), 0);
  }

  // A negative value drops its blob, because num does not move and the next blob overwrites the
  // record. Values -1, 5 and 2 for a, b and c leave b and c, with num 2. A dropped last blob is
  // still written behind the counted ones, so the caller needs room for all.
  template <class Value>
  static bool list(void *param, const Names &blobs, Value valueOf) {
    auto &[records, num] = as<infer_name_type_list_t>(param);
    num = 0;
    for (const std::string &blob : blobs) {
      strcpy(records[num].name, blob.c_str());
      records[num].value = valueOf(blob);
      if (records[num].value >= 0) ++num;
    }
    return true;
  }

  bool answer(uint32_t command, void *param) const {
    const auto declared = [](const std::string &blob) {
      return script->declared_types.count(blob) != 0 ? script->declared_types[blob] : -1;
    };
    switch (command) {
      case NODE_CMD_INFER_GET_INFER_NAME:
        strcpy(&as<char>(param), ("of " + m_name).c_str());
        return true;
      case KEPO_GRV_NODE_PREPROC_GET_OUTPUT_INFO:
        as<infer_name_type_t>(param).value = 7;
        strcpy(as<infer_name_type_t>(param).name, m_top_name[0].c_str());
        return true;
      case KEPO_GRV_NODE_INFER_GET_NET_RESO:
        as<kepo_grv_reso_t>(param) = {640, static_cast<uint16_t>(m_batch_leader ? 360 : 640)};
        return true;
      case KEPO_GRV_NODE_INFER_GET_INPUT_DEPTH:
        as<uint32_t>(param) = 5;
        return true;
      case NODE_CMD_INFER_GET_NODE_NAME_AND_JSON_BOTTOM_DATA_TYPE:
        return list(param, m_bottom_name, declared);
      case NODE_CMD_INFER_GET_NODE_NAME_AND_JSON_TOP_DATA_TYPE:
        return list(param, m_top_name, declared);
      case NODE_CMD_INFER_GET_BOTTOM_DATA_NAME_AND_TYPE:
        return list(param, m_bottom_name, [](const std::string &) { return KEPO_MATRIX_16S; });
      case NODE_CMD_INFER_GET_INPUT_CS_BY_NAME:
        // The result is a bool, so it is 0 for a picture and 1 for other blobs. Neither is
        // negative, and list() keeps every bottom.
        return list(param, m_bottom_name, [](const std::string &blob) { return script->pictures.count(blob) == 0; });
      case NODE_CMD_TRANSPOSE_GET_INNER_NAME:
        as<transpose_inner_name_t>(param).found = 1;
        return true;
      default:
        return false;
    }
  }

  // The line that a test finds in heard, without the node's name. A command with no case of its
  // own shows as its decimal number.
  std::string message(uint32_t command, void *param) const {
    const auto record = [](const infer_name_type_t &each) { return each.name + (" " + std::to_string(each.value)); };
    switch (command) {
      case KEPO_GRV_NODE_SET_INFER_ENGINE:
        return std::string("engine ") + &as<char>(param);
      case GRV_NODE_SET_INPUT_CS_BY_NAME:
        return "colours " + record(as<infer_name_type_t>(param));
      case KEPO_GRV_NODE_SET_DEPTH:
        return "depth " + std::to_string(as<uint32_t>(param));
      case KEPO_GRV_NODE_SET_NET_INPUT_SIZE:
        // The height is enough to tell the two answers to KEPO_GRV_NODE_INFER_GET_NET_RESO apart,
        // as both are 640 wide.
        return "height " + std::to_string(as<kepo_grv_reso_t>(param).height);
      case KEPO_GRV_NODE_ADD_LISTENER: {
        char number[16];
        snprintf(number, sizeof number, "%x", as<kepo_grv_listener_t>(param).command);
        return "tell " + as<kepo_grv_listener_t>(param).node->m_name + " by " + number;
      }
      case NODE_CMD_INFER_SET_NODE_NAME_AND_JSON_BOTTOM_DATA_TYPE:
        // Only the first record of a list is noted, here and in the next two cases, so the list
        // must have one.
        return "declared bottom " + record(*as<infer_name_type_list_t>(param).records);
      case NODE_CMD_INFER_SET_NODE_NAME_AND_JSON_TOP_DATA_TYPE:
        return "declared top " + record(*as<infer_name_type_list_t>(param).records);
      case NODE_CMD_INFER_SET_BOTTOM_DATA_NAME_AND_TYPE:
        return "real bottom " + record(*as<infer_name_type_list_t>(param).records);
      case NODE_CMD_INFER_SET_INPUT_MATRIX:
        return std::string("input ") + as<infer_set_input_matrix_t>(param).blob_name;
      default:
        return "command " + std::to_string(command);
    }
  }

  std::vector<std::unique_ptr<Tensor>> own_;
};

// Holds one graph, one engine on it and the script of its nodes. load() builds the graph, start()
// makes an engine of FakeNodes on it, and open() does both.
class FakeNet : public testing::Test {
 protected:
  struct Node {
    std::string type;
    std::string name;
    Names bottom;
    Names top;
    std::string param = "";  // members that come before those which all kinds get, and so hold
  };

  FakeNet() {
    FakeNode::script = &script_;
    EXPECT_EQ(KEPO_GRV_Ctx_CreateDefault(&ctx_), 0);
  }
  ~FakeNet() override {
    close();
    EXPECT_EQ(KEPO_GRV_Ctx_Destroy(ctx_), 0);
    for (const char *const name : variables_) yra::env::unset(name);
    ZQYRA_ALG_Log_SetModuleLevel("zqgrv", log_level_);
  }

  // The graph is named "fake".
  void load(const std::vector<Node> &nodes) {
    using namespace KEPO::GRV;
    close();
    // Kinds made of plain functions come as the test's own, since the library's would want their parameters.
    const auto plain = [](const Node &node) { return node.type == "TopN" || node.type == "Algutils"; };
    std::vector<ModelNetwork> networks;
    std::string text = R"([{"name": "tool", "type": "ToolConfig", "param": {"alg_name": "fake", "alg_version": "1"}})";
    for (const Node &node : nodes) {
      if (node.type == "Inference") networks.push_back({node.name, "never run"});
      std::string json =
          sumNode(node.name, node.bottom, node.top, node.param + (node.param.empty() ? "" : ", ") + kAll);
      // The first "Register" is the type, provided that the node's name, which comes before it,
      // does not contain the word. Plain kinds keep "Register" and its function "sum".
      text += ", " + (plain(node) ? json : json.replace(json.find("Register"), 8, node.type));
    }
    graph_ = loadContainer(layOutModel(networks, "", text + "]"));
    ASSERT_TRUE(graph_) << log_.take();
    // Gives the nodes registered as "sum" the type that the test asked for, before an engine sees
    // them.
    for (const Node &node : nodes) graph_->get_node_def(node.name)->m_type = findNodeType(node.type);
  }
  int32_t start() {
    // The old nodes must be gone before heard is cleared, or what they note at their end could be
    // taken for the new engine's.
    engine_.reset();
    script_.heard.clear();
    engine_ = std::make_unique<KEPO::GRV::Engine>();
    const int32_t status = engine_->create(graph_, ctx_, [](auto... args) -> std::unique_ptr<KEPO::GRV::INode> {
      return std::make_unique<FakeNode>(args...);
    });
    // A half-made engine is dropped, so its nodes leave script_.nodes and engine() answers null.
    if (status != 0) engine_.reset();
    return status;
  }
  int32_t open(const std::vector<Node> &nodes) {
    load(nodes);
    return graph_ ? start() : -2;
  }
  // Engine first, since its nodes were given a pointer to the graph. By then each node must have
  // taken itself out of script_.nodes. Exchanging graph_ for null lets close() be called again.
  void close() {
    engine_.reset();
    EXPECT_TRUE(script_.nodes.empty());
    EXPECT_TRUE(!graph_ || KEPO_GRV_Graph_Destroy(std::exchange(graph_, nullptr)) == 0);
  }

  // Keeps the pointer, not the text, for the destructor, so name must live that long, as a string
  // literal does.
  void setEnv(const char *name, const std::string &value) {
    variables_.push_back(name);
    yra::env::set(name, value);
  }
  kepo_engine_t engine() const { return engine_.get(); }
  Names nodeNames() const { return (*engine_)->net().node_names(); }
  FakeNode &node(const std::string &name) const { return *script_.nodes.at(name); }
  int32_t control(const char *name, uint32_t command, void *param) const {
    return KEPO_GRV_Node_Control(engine(), name, command, param);
  }
  // Taking the log empties it, so two texts from the same lines cannot be looked for with two
  // calls.
  bool logged(const std::string &text) { return log_.take().find(text) != std::string::npos; }

  DataTypes services_;
  AlgLogCapture log_;
  FakeNode::Script script_;
  kepo_ctx_t ctx_ = nullptr;
  kepo_graph_t graph_ = nullptr;

 private:
  static constexpr char kAll[] = R"("resize_mode": "area", "fixed_scale": 0, "fill_color": [0, 0, 0],
      "csc_mode": "jpeg", "color_space": "gray", "resize_width": 8, "resize_height": 8, "cnn_engine": "npu",
      "batchsize": 4, "map_input_name": ["a"], "map_output_name": ["b"], "yolo_type": "general", "nms": 0.5,
      "activate_type": "logistic", "multi_objects": 0, "batch_group_size": 1, "max_object_num": 1,
      "classes": {"num": 1, "activation_thresh": [0.5]}, "anchors": {"num": 1, "boxes": [[1.0, 1.0]]},
      "pre_nms_top_n": 1, "disable_minus_one": 0, "score_agg": "MEAN", "order": [0, 1, 2, 3], "trans_type": "ssd",
      "custom_type": "edge")";

  std::unique_ptr<KEPO::GRV::Engine> engine_;
  std::vector<const char *> variables_;
  // Read while the fixture is constructed, so the destructor can undo a change that the test
  // makes.
  const uint32_t log_level_ = ZQYRA_ALG_Log_GetModuleLevel("zqgrv");
};
