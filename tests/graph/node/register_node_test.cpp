// Nodes made of plain functions, as a net drives them.
#include <gtest/gtest.h>

#include <rapidjson/document.h>

#include <optional>

#include "graph/include/inner/core/Workspace.h"
#include "graph/include/inner/node/Node.h"
#include "tests/graph/support/test_node.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/data_types.h"

using namespace KEPO::GRV;
using Calls = std::vector<std::string>;

namespace {

// Each test defines a node, constructs it, brings matrices for its inputs, then calls create, run
// or control itself. The node gets raw pointers to definition_ and workspace_, which define and
// construct replace in place, so a node has to be gone before the next round begins. The loops
// below see to that by keeping it local to one pass.
class RegisterNode : public testing::Test {
 protected:
  RegisterNode() {
    EXPECT_EQ(KEPO_GRV_Ctx_CreateDefault(&context_), 0);
    // The record of calls is static and outlives a test, so whatever an earlier one left there is
    // dropped first.
    TestNode::takeCalls();
  }
  ~RegisterNode() override {
    // By now the test's node is gone, as it was a local of the test body. The workspace was made
    // with context_ and so has to go before it, while the matrices from produce belong to the
    // fixture and are destroyed here. The last check finds any node state that was not released.
    definition_.reset();
    for (const kepo_matrix_t each : matrices_) KEPO_Matrix_Destroy(each);
    workspace_.reset();
    EXPECT_EQ(KEPO_GRV_Ctx_Destroy(context_), 0);
    EXPECT_EQ(TestNode::alive, 0);
  }

  // Of a node that makes c of a and b.
  void define(const std::string &param, graph_register_node_param_t kind = TestNode::kind()) {
    // param is spliced in ahead of "register_name", so it is either empty or a list of members
    // that ends with a comma, such as "source": 1 and a comma.
    json_.Parse((R"({"name": "n", "type": "Register", "bottom": ["a", "b"], "top": ["c"], "param": {)" + param +
                 R"("register_name": "sum"}})")
                    .c_str());
    // The node finds its functions by name: "sum" in the JSON picks the entry "sum" of this map.
    definition_.emplace(json_, RegisterMap{{"sum", kind}});
    ASSERT_EQ(definition_->m_error_code, 0);
  }
  // In a workspace of its own, as for another engine.
  std::unique_ptr<INode> construct() {
    // emplace destroys the workspace of the round before, and with it that round's blobs. The
    // three blobs must exist before the node that names them is constructed.
    workspace_.emplace("nodes", context_);
    for (const char *const blob : {"a", "b", "c"}) workspace_->init_buffer(blob);
    std::unique_ptr<INode> node = ConstructNode(&*definition_, nullptr, context_, &*workspace_);
    if (node) node->m_batch_size = 2;
    return node;
  }

  // Another node puts a new matrix into a blob.
  kepo_matrix_t produce(const char *blob, float value) {
    // Replaced matrices stay in the list until the fixture ends, so a node that still holds the
    // earlier handle does not point at freed memory.
    matrices_.push_back(TestNode::matrix(2, value));
    EXPECT_EQ(workspace_->set_buffer_matrix(blob, "producer", matrices_.back()), 0);
    return matrices_.back();
  }
  float result() {
    kepo_matrix_t matrix = nullptr;
    EXPECT_EQ(workspace_->get_buffer_matrix("c", "", matrix), 0);
    return TestNode::firstOf(matrix);
  }

  DataTypes services_;
  AlgLogCapture log_;
  kepo_ctx_t context_ = nullptr;
  std::optional<CWorkspace> workspace_;
  std::vector<kepo_matrix_t> matrices_;
  json::Document json_;
  std::optional<CRegisterNodeDef> definition_;
};

}  // namespace

TEST_F(RegisterNode, WaitsForItsInputs) {
  define("");
  const std::unique_ptr<INode> node = construct();
  produce("a", 1);
  EXPECT_EQ(node->create(), 0);
  // Success with m_created still 0 means "not yet": b has no matrix, and the caller is to try
  // again later.
  EXPECT_EQ(node->m_created, 0);
  produce("b", 2);
  EXPECT_EQ(node->create(), 0);
  EXPECT_EQ(node->m_created, 1);
  EXPECT_EQ(node->create(), 0);
  EXPECT_EQ(node->run(), 0);
  // Three calls of create on the node led to only two of its create function.
  EXPECT_EQ(TestNode::takeCalls(), (Calls{"n.create", "n.create", "n.process"}));
  EXPECT_EQ(result(), 3);

  produce("b", 5);  // the producer has made another matrix
  // No create comes between, so run has to look its inputs up afresh: 1 + 5 gives 6, where the
  // matrix seen at creation would give 3 again.
  EXPECT_EQ(node->run(), 0);
  EXPECT_EQ(result(), 6);
}

TEST_F(RegisterNode, PublishesInputsOfItsOwn) {
  define(R"("source": 1, )");
  const std::unique_ptr<INode> node = construct();
  const kepo_matrix_t a = produce("a", 1);
  EXPECT_EQ(node->create(), 0);
  // With "source" the node makes a matrix for an input that has none. b gets one entry under the
  // node's own name, while a keeps the producer's matrix and gains no second entry.
  const Buffer &b = *workspace_->find_buffer("b");
  ASSERT_EQ(b.entries.size(), 1u);
  EXPECT_EQ(b.entries[0].node_name, "n");
  EXPECT_EQ(workspace_->find_buffer("a")->matrixOf("n"), a);
  EXPECT_EQ(workspace_->find_buffer("a")->entries.size(), 1u);
}

// A graph outlives its engines, and the node's functions share the record that the graph keeps.
TEST_F(RegisterNode, WorksForOneEngineAfterTheOther) {
  define(R"("source": 1, "factor": 3, )");
  for (int engine = 0; engine < 3; ++engine) {
    const std::unique_ptr<INode> node = construct();
    ASSERT_TRUE(node);
    // Exactly one is alive in each pass, so the state of the pass before was released although the
    // definition stayed.
    EXPECT_EQ(TestNode::alive, 1);
    EXPECT_EQ(node->create(), 0);
    EXPECT_EQ(node->m_created, 1);
    EXPECT_EQ(node->run(), 0);
  }
  EXPECT_EQ(TestNode::alive, 0);
}

TEST_F(RegisterNode, Failures) {
  struct Case {
    const char *param;
    int32_t created;
    int32_t run;
    const char *log;
  };
  // A failing create function is reported as -1 whatever it returned, but the result of the
  // process function comes through unchanged, be it -3 or 1. A wrong number of outputs passes
  // create and shows up at run: one more than the single top name makes 2, one fewer makes 0.
  for (const Case &c : {Case{R"("create": -3, )", -1, 0, ""},
                        {R"("process": -3, )", 0, -3, ""},
                        {R"("process": 1, )", 0, 1, ""},
                        {R"("more_outputs": 1, )", 0, -1, "output_num:2 != m_top_name.size():1"},
                        {R"("more_outputs": -1, )", 0, -1, "output_num:0 != m_top_name.size():1"}}) {
    define(c.param + std::string(R"("source": 1, )"));
    const std::unique_ptr<INode> node = construct();
    EXPECT_EQ(node->create(), c.created) << c.param;
    // A node that failed to create is not run, so the run value of the first case is not looked
    // at.
    if (c.created == 0) {
      EXPECT_EQ(node->run(), c.run) << c.param;
    }
    EXPECT_NE(log_.take().find(c.log), std::string::npos) << c.param;
  }
}

TEST_F(RegisterNode, Commands) {
  graph_register_node_param_t silent = TestNode::kind();
  silent.control = nullptr;
  for (const bool hasControl : {true, false}) {
    define("", hasControl ? TestNode::kind() : silent);
    const std::unique_ptr<INode> node = construct();
    kepo_grv_meminfo_t info{};
    // The memory question is answered even for the kind without a control function, so the answer
    // does not come from there.
    EXPECT_EQ(node->control(KEPO_GRV_NODE_GET_MEMINFO, &info), 0);
    EXPECT_EQ(info.host_mem_size, 4096u);
    EXPECT_EQ(node->control(KEPO_GRV_NODE_GET_MEMINFO, nullptr), -1);
    log_.take();
    // An unknown command is passed on to the control function, which answers -7 here. Without one
    // the node itself answers -1 and logs why.
    EXPECT_EQ(node->control(0x400, &info), hasControl ? -7 : -1);
    EXPECT_EQ(log_.take().find("error (n) m_registerNodeParam.control is null\n") != std::string::npos, !hasControl);
  }
}

TEST_F(RegisterNode, ChangedInputs) {
  char blob[] = "a";
  for (const char *const type : {"", R"("alg_type": 3, )", R"("alg_type": "softmax", )"}) {
    // "source" stands in for producers, so create succeeds and the -1 can only come from the
    // command. A missing, a numeric and an unsupported alg_type are all turned down.
    define(type + std::string(R"("source": 1, )"));
    const std::unique_ptr<INode> node = construct();
    EXPECT_EQ(node->create(), 0);
    EXPECT_EQ(node->control(KEPO_GRV_NODE_INPUT_CHANGED, blob), -1) << type;
  }
  EXPECT_NE(log_.take().find("not support alg_type:softmax\n"), std::string::npos);

  define(R"("alg_type": "matmul_with_yoloseg", )");
  const std::unique_ptr<INode> node = construct();
  produce("a", 1);
  produce("b", 1);
  EXPECT_EQ(node->create(), 0);
  const kepo_matrix_t other = produce("a", 7);
  EXPECT_EQ(node->control(KEPO_GRV_NODE_INPUT_CHANGED, nullptr), 0);
  // The command has put the new matrix into the shared record without a run, which is where the
  // node's functions read their inputs.
  EXPECT_EQ(definition_->m_register_node_share.input_blob[0], other);
  const kepo_matrix_t another = produce("a", 8);
  // Even a command that the node does not know refreshes the record before the control function is
  // called.
  EXPECT_EQ(node->control(0x400, blob), -7);  // its functions may look at their inputs
  EXPECT_EQ(definition_->m_register_node_share.input_blob[0], another);
}

TEST_F(RegisterNode, KindsThatNeverRun) {
  for (const NodeType type : {NodeTypeToolConfig, NodeTypeResize, NodeTypeConvert, NodeTypeNorm, NodeTypeMean,
                              NodeTypeConstants, NodeTypeInvaild}) {
    INodeDef definition(type, "n", {}, {});
    log_.take();
    // The type alone settles the matter, so null can stand for the context and the workspace.
    EXPECT_EQ(ConstructNode(&definition, nullptr, nullptr, nullptr), nullptr);
    EXPECT_NE(log_.take().find("Unsupported node type:" + std::to_string(type) + "\n"), std::string::npos);
  }
}
