// Graphs: which blobs come from outside, who stands next to whom, and the plain functions.
#include <gtest/gtest.h>

#include "sdk/core/env.h"
#include "tests/graph/support/graph.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/data_types.h"

using namespace KEPO::GRV;

namespace {

// Tests keep the graph under test in graph_ through load(), while refusal() loads a separate one
// and gives back a text to compare. The destructor destroys the graph first and then expects its
// nodes to be gone, so a node that is left over fails the test.
class Graph : public testing::Test {
 protected:
  ~Graph() override {
    if (graph_) {
      EXPECT_EQ(KEPO_GRV_Graph_Destroy(graph_), 0) << log_.take();
    }
    EXPECT_EQ(TestNode::alive, 0);
  }

  // Replaces the graph of an earlier call, so a test may load several in turn. The ASSERT ends
  // this helper, not the test that called it.
  void load(const std::string &nodes) {
    if (graph_) KEPO_GRV_Graph_Destroy(graph_);
    graph_ = loadGraph(nodes);
    ASSERT_TRUE(graph_) << log_.take();
  }
  // "loaded", or what the log says.
  std::string refusal(const std::string &nodes, std::vector<graph_register_node_param_t> kinds) {
    // Drops what was logged before, so that the text returned belongs to this load.
    log_.take();
    const kepo_graph_t graph = loadGraph(nodes, std::move(kinds));
    // The comma destroys the graph that was not needed and then yields "loaded".
    return graph ? KEPO_GRV_Graph_Destroy(graph), "loaded" : log_.take();
  }

  DataTypes services_;
  AlgLogCapture log_;
  kepo_graph_t graph_ = nullptr;
};

// The rest is put right behind the name's closing quote, so it must be empty or begin with a
// comma, as in , "top": ["b"].
std::string plainNode(const char *type, const char *name, const char *rest) {
  return std::string(R"({"type": ")") + type + R"(", "name": ")" + name + "\"" + rest + "}";
}

// A Preproc node with one input, one output and a full set of parameters. Giving the same name
// twice makes it work in place.
std::string preproc(const char *name, const char *bottom, const char *top) {
  return std::string(R"({"type": "Preproc", "name": ")") + name + R"(", "bottom": [")" + bottom + R"("], "top": [")" +
         top + R"("], "param": {"resize_mode": "bilinear", "fixed_scale": 0, "fill_color": [0, 0, 0],
         "csc_mode": "full", "color_space": "bgrp", "resize_width": 8, "resize_height": 8}})";
}

}  // namespace

TEST_F(Graph, OpenEndsAreInputsAndOutputs) {
  struct Case {
    const char *what;
    std::string nodes;
    Names inputs;
    Names outputs;
  };
  // A blob counts as an input if no other node makes it, and as an output if no other node reads
  // it; a node that both reads and writes a does not close a by itself. Split is an exception: b
  // stays an output although node 1 reads it. Of two nodes with one name the first is kept, hence
  // b and not c, and the blobs of a Constants node are left out.
  for (const Case &c : {
           Case{"a chain", sumNode("1", {"a"}, {"b"}) + "," + sumNode("2", {"b"}, {"c"}), {"a"}, {"c"}},
           {"two readers", sumNode("1", {"a", "b"}, {"c"}) + "," + sumNode("2", {"a"}, {"d"}), {"a", "b"}, {"c", "d"}},
           {"a blob of one node only", sumNode("1", {"a"}, {"a"}), {"a"}, {"a"}},
           {"a blob of two nodes", sumNode("1", {"a"}, {"a"}) + "," + sumNode("2", {"a"}, {"b"}), {"a"}, {"b"}},
           {"one name twice", sumNode("1", {"a"}, {"b"}) + "," + sumNode("1", {"b"}, {"c"}), {"a"}, {"b"}},
           {"in place", preproc("p", "a", "a") + "," + sumNode("1", {"a"}, {"b"}), {"a"}, {"b"}},
           {"not in place", preproc("p", "a", "b") + "," + sumNode("1", {"b"}, {"c"}), {"a"}, {"c"}},
           {"split",
            plainNode("Split", "s", R"(, "bottom": ["a", "a"], "top": ["b", "c"])") + "," + sumNode("1", {"b"}, {"d"}),
            {"a"},
            {"b", "c", "d"}},
           {"nodes that never run",
            plainNode("Constants", "const", R"(, "bottom": ["x"], "top": ["y"])") + "," + sumNode("1", {"a"}, {"b"}),
            {"a"},
            {"b"}},
       }) {
    load(c.nodes);
    EXPECT_EQ(graph_->inputBlobNames(), c.inputs) << c.what;
    EXPECT_EQ(graph_->outputBlobNames(), c.outputs) << c.what;
  }
}

TEST_F(Graph, FindsNodesByBlob) {
  // Both nodes read a, and the search names the first. The second argument picks the readers when
  // true and the maker when false; nobody makes a, so that search gives an empty name.
  load(sumNode("1", {"a"}, {"b"}) + "," + sumNode("2", {"a", "b"}, {"c"}));
  EXPECT_EQ(graph_->get_node_name_by_blob("a", true, false), "1");
  EXPECT_EQ(graph_->get_node_name_by_blob("b", false, false), "1");
  EXPECT_EQ(graph_->get_node_name_by_blob("a", false, false), "");
  // An inserted node goes ahead of the readers already known. With the last argument true the
  // search passes over inserted nodes, and forgetInserted() brings back the state before the
  // insertion.
  graph_->record_in("a", "inserted");
  EXPECT_EQ(graph_->get_node_name_by_blob("a", true, false), "inserted");
  EXPECT_EQ(graph_->get_node_name_by_blob("a", true, true), "1");
  graph_->forgetInserted();
  EXPECT_EQ(graph_->get_node_name_by_blob("a", true, false), "1");
}

TEST_F(Graph, NearestNodesOfAKind) {
  // p1 -> 1 -> 2 -> 4, p2 -> 3 -> 4: two ways lead from 2 to p1, and 5 reads what it writes.
  load(preproc("p1", "a", "b") + "," + preproc("p2", "c", "d") + "," + sumNode("1", {"b"}, {"e"}) + "," +
       sumNode("2", {"e", "b"}, {"f"}) + "," + plainNode("Split", "3", R"(, "bottom": ["d"], "top": ["g"])") + "," +
       sumNode("4", {"f", "g", "h"}, {"i"}) + "," + sumNode("5", {"i"}, {"h"}));
  // p1 can be reached from 4 by way of 1 and 2 and also from 2 directly, but is listed once. Nodes
  // 4 and 5 read each other's output, so the search must not follow a node twice or it would not
  // end.
  EXPECT_EQ(graph_->get_upstream_nodes("4", NodeTypePreproc), (Names{"p1", "p2"}));
  // The search does not pass through the kinds in the last argument. The way to p2 leads through
  // the Split node 3, so p2 drops out.
  EXPECT_EQ(graph_->get_upstream_nodes("4", NodeTypePreproc, {NodeTypeSplit}), (Names{"p1"}));
  EXPECT_EQ(graph_->get_upstream_nodes("4", NodeTypeInference), Names());
  EXPECT_EQ(graph_->get_upstream_nodes("none", NodeTypePreproc), Names());
  // The search goes on through the Split node and stops at the first match: 5 lies behind 4 and is
  // not listed.
  EXPECT_EQ(graph_->get_downstream_nodes("p2", NodeTypeRegister), (Names{"4"}));
  // This type matches a node of whatever kind, so the direct neighbours come back with the Split
  // among them.
  EXPECT_EQ(graph_->get_prev_nodes("4", NodeTypeInvaild), (Names{"2", "3", "5"}));
  EXPECT_EQ(graph_->get_next_nodes("p1", NodeTypeRegister), (Names{"1", "2"}));
}

TEST_F(Graph, NodesOfTheCallersOwn) {
  const std::string node = sumNode("n", {"a"}, {"b"});
  graph_register_node_param_t incomplete = TestNode::kind();
  // Without a process function the kind cannot be used, but this shows just when a node's type
  // leads to it.
  incomplete.process = nullptr;
  EXPECT_EQ(refusal(node, {TestNode::kind()}), "loaded");
  EXPECT_EQ(refusal(node, {TestNode::kind(), incomplete}), "loaded");  // the first of a name holds
  EXPECT_NE(refusal(node, {incomplete}).find("m_registerNodeMap[sum] value someone is null"), std::string::npos);
  // The only kind on offer has another name, so nothing fits the node's type.
  EXPECT_NE(refusal(node, {TestNode::kind("other")}), "loaded");
  EXPECT_NE(refusal(sumNode("n", {"a"}, {"b"}, R"("parse": -1)"), {TestNode::kind()}), "loaded");
  graph_register_node_param_t kind = TestNode::kind();
  kepo_graph_t graph = nullptr;
  // A list of kinds together with a count of 0 is refused.
  EXPECT_EQ(KEPO_GRV_Graph_CreateWithNodes(&graph, "none.grv", kModelKey.c_str(), &kind, 0), -1);
  EXPECT_NE(log_.take().find("graph_register_node_param_t is not null, but num:0 < 1\n"), std::string::npos);
}

TEST_F(Graph, Names) {
  load(plainNode("ToolConfig", "tool", R"(, "param": {"alg_name": "sample", "alg_version": "2"})") + "," +
       plainNode("Constants", "const", R"(, "param": {"size": [3, 4]})") + "," + sumNode("1", {"a", "b"}, {"c"}));
  EXPECT_EQ(graph_->get_graph_name(), "sample");

  const char *names[3] = {};
  uint32_t num = 0;
  // With no array the call just tells the count, whatever num held before.
  EXPECT_EQ(KEPO_GRV_Graph_GetInputBlobNames(graph_, nullptr, &num), 0);
  EXPECT_EQ(num, 2u);
  // With an array, num is the room in it: one name is written, names[1] stays untouched and num
  // becomes 1. Room for none is an error, as the next call shows.
  num = 1;
  EXPECT_EQ(KEPO_GRV_Graph_GetInputBlobNames(graph_, names, &num), 0);
  EXPECT_EQ(num, 1u);
  EXPECT_STREQ(names[0], "a");
  EXPECT_EQ(names[1], nullptr);
  num = 0;
  EXPECT_EQ(KEPO_GRV_Graph_GetOutputBlobNames(graph_, names, &num), -1);
  num = 3;
  EXPECT_EQ(KEPO_GRV_Graph_GetOutputBlobNames(graph_, names, &num), 0);
  EXPECT_EQ(num, 1u);

  // The sum node counts as Register. A ToolConfig node is in the graph but is not listed, and an
  // unknown type gives a count of 0 rather than an error.
  for (const auto &[type, expected] : {std::pair("Constants", 1u), {"Register", 1u}, {"ToolConfig", 0u}, {"?", 0u}}) {
    EXPECT_EQ(KEPO_GRV_Graph_GetNodeNamesByType(graph_, type, nullptr, &num), 0);
    EXPECT_EQ(num, expected) << type;
  }

  node_value_t value{};
  // The path starts inside the node's "param", and [3, 4] gives a count of 2.
  EXPECT_EQ(KEPO_GRV_Graph_GetNodeValue(graph_, "const", "/size", &value), 0);
  EXPECT_EQ(value.count, 2u);
  EXPECT_EQ(KEPO_GRV_Graph_GetNodeValue(graph_, "1", "/factor", &value), -1);
  EXPECT_EQ(KEPO_GRV_Graph_GetNodeValue(graph_, "none", "/size", &value), -1);

  EXPECT_EQ(KEPO_GRV_Graph_SetOpt(graph_, 0), 0);
  EXPECT_EQ(KEPO_GRV_Graph_SetOpt(graph_, 1), -1);
}

TEST_F(Graph, PrintsItselfAndItsNodesOnRequest) {
  // The graph prints while it is loaded, so the switch and the capture must both be on before
  // load(). The switch is taken back afterwards so that later tests do not print.
  yra::env::set("ZQGRV_GRAPH_PRINT_PARAMS_SWITCH", "1");
  testing::internal::CaptureStdout();
  load(plainNode("ToolConfig", "tool", R"(, "param": {"alg_name": "sample", "alg_version": "2"})") + "," +
       preproc("p", "a", "b") + "," + plainNode("Permute", "t", R"(, "bottom": ["b", "c"], "top": ["d"],
           "bottom_data_type": ["fp16"], "run_device": "cpu", "param": {"order": [0, 3, 1, 2]})"));
  yra::env::unset("ZQGRV_GRAPH_PRINT_PARAMS_SWITCH");
  const std::string text = testing::internal::GetCapturedStdout();
  // The parts are looked for one by one, so other text may stand between them. The tool node is
  // missing from the list of nodes, b is missing from the graph's blobs because p makes it and t
  // reads it, and the order [0, 3, 1, 2] is printed without separators as 0312.
  for (const char *const part :
       {"\n===============sample================\nnodes\t\t:p,t,\nbottom blobs\t:a,c,\ntop blobs\t:d,\n"
        "****************p**************\nm_type\t\t:Preproc\n",
        "scale mode\t:0\nfill color\t:0,0,0\n",
        "****************t**************\nm_type\t\t:Permute\nbottom blobs\t:b,c,\ntop blobs\t:d,\n"
        "bottom datatype\t:fp16,\ntop datatype\t:\nrun device\t:cpu\norder nums\t: 4\norder\t\t:0312\n"}) {
    EXPECT_NE(text.find(part), std::string::npos) << part << "is not in:\n" << text;
  }
}

TEST_F(Graph, Refusals) {
  // A handle that is neither null nor a graph shows whether a call wrote to it. The first two
  // calls leave it alone; the third gets as far as reading the data, fails there and sets it to
  // null.
  kepo_graph_t graph = reinterpret_cast<kepo_graph_t>(this);
  EXPECT_EQ(KEPO_GRV_Graph_CreateFromMem(&graph, "x", 0, kModelKey.c_str()), -1);
  EXPECT_EQ(KEPO_GRV_Graph_CreateFromMem(&graph, "x", 1, ""), -1);
  EXPECT_EQ(graph, reinterpret_cast<kepo_graph_t>(this));
  EXPECT_EQ(KEPO_GRV_Graph_CreateFromMem(&graph, "x", 1, kModelKey.c_str()), -1);
  EXPECT_EQ(graph, nullptr);
  EXPECT_EQ(KEPO_GRV_Graph_Destroy(nullptr), -1);
  // As large as a graph, so that the check for a valid handle reads inside this memory. It holds
  // zeros, and no graph was made in it.
  std::vector<uint64_t> foreign(sizeof(IGraph) / sizeof(uint64_t));
  EXPECT_EQ(KEPO_GRV_Graph_Destroy(reinterpret_cast<kepo_graph_t>(foreign.data())), -1);
  std::string bare = preproc("p", "a", "b");
  // The bottom is a, so the first ["b"] in the text is the top. Its 5 characters become an empty
  // list, which leaves a Preproc node without an output.
  bare.replace(bare.find("[\"b\"]"), 5, "[]");
  EXPECT_NE(refusal(bare, {TestNode::kind()}), "loaded");
}
