#include "graph/src/base/DSGraph.h"

#include <algorithm>

#include "graph/src/core/NodeDef.h"

namespace KEPO::GRV {

namespace {

bool shareBlob(const std::vector<std::string> &a, const std::vector<std::string> &b) {
  return std::find_first_of(a.begin(), a.end(), b.begin(), b.end()) != a.end();
}

}  // namespace

void CDSGraph::build(const NodeDefs &node_defs) {
  vertices_.clear();
  for (INodeDef *const node_def : node_defs) {
    Vertex vertex{node_def, {}, {}};
    for (INodeDef *const other : node_defs) {
      if (other == node_def) continue;
      if (shareBlob(node_def->m_bottom, other->m_top)) vertex.prev.push_back(other);
      if (shareBlob(node_def->m_top, other->m_bottom)) vertex.next.push_back(other);
    }
    vertices_.push_back(std::move(vertex));
  }
}

const CDSGraph::NodeDefs &CDSGraph::neighbours(const INodeDef *node_def, NodeDefs Vertex::*side) const {
  static const NodeDefs none;
  const auto vertex =
      std::find_if(vertices_.begin(), vertices_.end(), [=](const Vertex &each) { return each.node_def == node_def; });
  return vertex == vertices_.end() ? none : (*vertex).*side;
}

}  // namespace KEPO::GRV
