// Who feeds whom among the running nodes of a model.
#pragma once

#include <cstdint>
#include <unordered_map>
#include <vector>

namespace KEPO::GRV {

class INodeDef;

// Vertices, numbered from 0, each with those before it and those behind it. A number that no vertex has stands for
// none.
class IBaseDSGraph {
 public:
  using Numbers = std::vector<int32_t>;

  virtual ~IBaseDSGraph() = default;

  // Begins anew, without edges.
  void initGraph(size_t count) { vertices_.assign(count, {}); }
  // These tell only the vertex itself, not the other end.
  void insertEdge(int32_t vertex, int32_t prev, int32_t next);
  void insertEdges(int32_t vertex, const Numbers &prevs, const Numbers &nexts);

  // In ascending order, each once.
  const Numbers &getPrevVertices(int32_t vertex) const { return getVertex(vertex).prev; }
  const Numbers &getNextVertices(int32_t vertex) const { return getVertex(vertex).next; }

  // To standard output; returns the number of vertices.
  int32_t printGraph() const;

 protected:
  virtual void printVertex(int32_t vertex) const;

 private:
  struct Vertex {
    Numbers prev;
    Numbers next;
  };

  bool has(int32_t vertex) const { return static_cast<size_t>(vertex) < vertices_.size(); }
  const Vertex &getVertex(int32_t vertex) const;
  void addEdge(Numbers &list, int32_t vertex) const;

  std::vector<Vertex> vertices_;
};

// Links definitions by the blobs that they read and write. A node is not its own neighbour.
class CDSGraph : private IBaseDSGraph {
 public:
  using NodeDefs = std::vector<INodeDef *>;

  // 0, or -1 for a description whose nodes all read and write the same few blobs, so that its links would fill the
  // memory. The definitions are borrowed.
  int32_t build(const NodeDefs &node_defs);

  // Those that write a blob that this one reads, and those that read one that it writes, in the order in which they
  // were given. Empty for null and for definitions that were not given.
  NodeDefs get_prev_nodes(const INodeDef *node_def) const { return nodesOf(getPrevVertices(numberOf(node_def))); }
  NodeDefs get_next_nodes(const INodeDef *node_def) const { return nodesOf(getNextVertices(numberOf(node_def))); }

  void print() const { printGraph(); }

 private:
  void printVertex(int32_t vertex) const override;
  int32_t numberOf(const INodeDef *node_def) const;
  NodeDefs nodesOf(const Numbers &numbers) const;

  NodeDefs node_defs_;
  std::unordered_map<const INodeDef *, int32_t> numbers_;
};

}  // namespace KEPO::GRV
