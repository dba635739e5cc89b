// Who feeds whom among the running nodes of a model.
#pragma once

#include <vector>

namespace KEPO::GRV {

class INodeDef;

// Links definitions by the blobs that they read and write. A node is not its own neighbour.
class CDSGraph {
 public:
  using NodeDefs = std::vector<INodeDef *>;

  void build(const NodeDefs &node_defs);

  // Those that write a blob that this one reads, and those that read one that it writes, in the order in which they
  // were given. Empty for null and for definitions that were not given.
  const NodeDefs &get_prev_nodes(const INodeDef *node_def) const { return neighbours(node_def, &Vertex::prev); }
  const NodeDefs &get_next_nodes(const INodeDef *node_def) const { return neighbours(node_def, &Vertex::next); }

 private:
  struct Vertex {
    INodeDef *node_def;
    NodeDefs prev;
    NodeDefs next;
  };
  const NodeDefs &neighbours(const INodeDef *node_def, NodeDefs Vertex::*side) const;

  std::vector<Vertex> vertices_;
};

}  // namespace KEPO::GRV
