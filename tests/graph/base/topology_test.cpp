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
    chain.push_back(std::make_unique<INodeDef>(NodeTypeSplit, std::to_string(i), std::vector{std::to_string(i)},
                                               std::vector{std::to_string(i + 1)}));
    node_defs.push_back(chain.back().get());
  }
  CDSGraph graph;
  graph.build(node_defs);
  EXPECT_EQ(names(graph.get_prev_nodes(node_defs[99])), "98");
}
