/*
 * Checks which nodes count as neighbours in a graph built from node definitions: one node follows
 * another when it reads a blob that the other writes. The graph works with pointers to definitions
 * that the tests own, and its answers are compared as joined names. The numbered graph below it is
 * tested through its printed form.
 */
#include <gtest/gtest.h>

#include "graph/src/base/DSGraph.h"
#include "graph/src/core/NodeDef.h"

using namespace KEPO::GRV;

namespace {

std::string names(const CDSGraph::NodeDefs &node_defs) {
  std::string text;
  for (const INodeDef *const node_def : node_defs) text += node_def->m_name;
  return text;
}

}  // namespace

TEST(Topology, Neighbours) {
  // The three form a circle. b takes two blobs of a but is listed once, and its own blob "z" does
  // not make it its own neighbour. A node that was not built in has no neighbours, nor has null.
  INodeDef a(NodeTypeSplit, "a", {"in"}, {"x", "y"});
  INodeDef b(NodeTypeSplit, "b", {"x", "y", "z"}, {"z"});  // two blobs of a, and its own
  INodeDef c(NodeTypeSplit, "c", {"z"}, {"in"});           // feeds a again
  INodeDef stranger(NodeTypeSplit, "d", {"z"}, {});
  CDSGraph graph;
  graph.build({&a, &b, &c});
  EXPECT_EQ(names(graph.get_prev_nodes(&a)), "c");
  EXPECT_EQ(names(graph.get_next_nodes(&a)), "b");
  EXPECT_EQ(names(graph.get_prev_nodes(&b)), "a");
  EXPECT_EQ(names(graph.get_next_nodes(&b)), "c");
  EXPECT_EQ(names(graph.get_prev_nodes(&stranger)), "");
  EXPECT_EQ(names(graph.get_next_nodes(nullptr)), "");
}

TEST(Topology, ManyNodes) {
  std::vector<std::unique_ptr<INodeDef>> chain;
  CDSGraph::NodeDefs node_defs;
  for (int i = 0; i < 100; ++i) {
    // Node i reads blob i and writes i + 1, so the reader of "99" follows node 98.
    chain.push_back(std::make_unique<INodeDef>(NodeTypeSplit, std::to_string(i), std::vector{std::to_string(i)},
                                               std::vector{std::to_string(i + 1)}));
    node_defs.push_back(chain.back().get());
  }
  CDSGraph graph;
  graph.build(node_defs);
  EXPECT_EQ(names(graph.get_prev_nodes(node_defs[99])), "98");
}

TEST(Topology, TooManyLinks) {
  const std::vector<std::string> blobs(1025, "x");
  INodeDef writer(NodeTypeSplit, "w", {}, blobs), reader(NodeTypeSplit, "r", blobs, {});
  EXPECT_EQ(CDSGraph().build({&writer, &reader}), -1);
}

TEST(Topology, Printed) {
  IBaseDSGraph numbers;
  numbers.initGraph(3);
  // With 3 vertices, 3 and -1 are out of range and dropped, as is the second 2; the rest is
  // printed in order. Only vertex 1 records these edges, so 0 and 2 stay empty.
  numbers.insertEdges(1, {2, 0, 2, 3, -1}, {0});
  numbers.insertEdge(3, 0, 0);
  INodeDef a(NodeTypePreproc, "a", {}, {"x"}), b(NodeTypeSplit, "b", {"x"}, {});
  CDSGraph nodes;
  nodes.build({&a, &b});
  testing::internal::CaptureStdout();
  EXPECT_EQ(numbers.printGraph(), 3);
  nodes.print();
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "Vertex[00]: 0 Prev: [] Next: []\n"
            "Vertex[01]: 1 Prev: [0, 2, ] Next: [0, ]\n"
            "Vertex[02]: 2 Prev: [] Next: []\n"
            "Vertex[00]: (name:a type:1) Prev: [] Next: [(name:b type:11), ]\n"
            "Vertex[01]: (name:b type:11) Prev: [(name:a type:1), ] Next: []\n");
}
