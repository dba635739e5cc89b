// Graphs for tests, from a description of their nodes.
#pragma once

#include <string>
#include <vector>

#include "graph/src/core/Graph.h"
#include "tests/graph/support/model.h"
#include "tests/graph/support/test_node.h"

using Names = std::vector<std::string>;

// {"name": "n", "type": "Register", ...} for a node of the kind "sum".
inline std::string sumNode(const std::string &name, const Names &bottom, const Names &top,
                           const std::string &param = "") {
  const auto list = [](const Names &names) {
    std::string text;
    for (const std::string &each : names) text += (text.empty() ? "\"" : ", \"") + each + "\"";
    return "[" + text + "]";
  };
  return R"({"name": ")" + name + R"(", "type": "Register", "bottom": )" + list(bottom) + R"(, "top": )" + list(top) +
         R"(, "param": {)" + param + (param.empty() ? "" : ", ") + R"("register_name": "sum"}})";
}

// Null when the graph is refused. The container is not sealed yet.
inline kepo_graph_t loadContainer(std::string container,
                                  std::vector<graph_register_node_param_t> kinds = {TestNode::kind()}) {
  EXPECT_TRUE(KEPO::GRV::sealModel(container, kModelKey));
  kepo_graph_t graph = nullptr;
  KEPO_GRV_Graph_Create_inner(&graph, nullptr, kModelKey.c_str(), container.data(), container.size(), kinds.data(),
                              static_cast<uint32_t>(kinds.size()));
  return graph;
}

// The nodes are the elements of a JSON array.
inline kepo_graph_t loadGraph(const std::string &nodes,
                              std::vector<graph_register_node_param_t> kinds = {TestNode::kind()}) {
  return loadContainer(KEPO::GRV::layOutModel({}, "", "[" + nodes + "]"), std::move(kinds));
}
