// Who feeds whom among the nodes of a model.
#pragma once

#include <cstdint>
#include <vector>

namespace KEPO::GRV {

class INodeDef;

// Numbered vertices, each with the numbers of those before and behind it. An edge exists once.
class IBaseDSGraph {
 public:
  using Vertices = std::vector<int32_t>;

  void initGraph(int32_t count) { vertices_.assign(count, {}); }
  void insertPrev(int32_t vertex, int32_t prev) { add(vertices_[vertex].prev, prev); }
  void insertNext(int32_t vertex, int32_t next) { add(vertices_[vertex].next, next); }

  // Empty for a vertex that there isn't.
  const Vertices &getPrevVertices(int32_t vertex) const;
  const Vertices &getNextVertices(int32_t vertex) const;

 private:
  struct Vertex {
    Vertices prev;
    Vertices next;
  };
  static void add(Vertices &edges, int32_t vertex);

  std::vector<Vertex> vertices_;
};

// The definitions of a model's running nodes, linked by the blobs that they read and write.
class CDSGraph {
 public:
  using NodeDefs = std::vector<INodeDef *>;

  void build(const NodeDefs &node_defs);

  // In the order in which the definitions were given; empty for null and unknown ones.
  NodeDefs get_prev_nodes(const INodeDef *node_def) const;
  NodeDefs get_next_nodes(const INodeDef *node_def) const;

 private:
  int32_t vertexOf(const INodeDef *node_def) const;
  NodeDefs definitions(const IBaseDSGraph::Vertices &vertices) const;

  IBaseDSGraph graph_;
  NodeDefs node_defs_;
};

}  // namespace KEPO::GRV
