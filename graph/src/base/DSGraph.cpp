/*
 * Works out which nodes depend on which from the names of their blobs. CDSGraph::build numbers the
 * nodes by their place in the list, notes who writes and who reads each name, and links writers to
 * readers; the base class keeps the links as two lists per vertex. Look-ups between nodes and
 * numbers rest on what build stored, so it must run first.
 */
#include "graph/src/utils/log.h"

#include "graph/src/base/DSGraph.h"

#include <algorithm>
#include <cstdio>
#include <map>
#include <string_view>

#include "graph/src/core/NodeDef.h"
#include "sdk/core/immortal.h"

namespace KEPO::GRV {

// An unknown number yields one shared empty vertex, so a caller can walk its neighbours without a
// test.
const IBaseDSGraph::Vertex &IBaseDSGraph::getVertex(int32_t vertex) const {
  static const yra::Immortal<Vertex> none;
  return has(vertex) ? vertices_[vertex] : *none;
}

// Keeps the list rising and free of repeats: adding 3 to {1, 4} gives {1, 3, 4}, and adding 4
// again changes nothing. A number outside the graph, such as the -1 from insertEdges, is dropped.
void IBaseDSGraph::addEdge(Numbers &list, int32_t vertex) const {
  const auto place = std::lower_bound(list.begin(), list.end(), vertex);
  if (has(vertex) && (place == list.end() || *place != vertex)) list.insert(place, vertex);
}

// Changes the lists of this vertex alone; the other end gets its half when build reaches that
// node.
void IBaseDSGraph::insertEdge(int32_t vertex, int32_t prev, int32_t next) {
  if (!has(vertex)) return;
  addEdge(vertices_[vertex].prev, prev);
  addEdge(vertices_[vertex].next, next);
}

void IBaseDSGraph::insertEdges(int32_t vertex, const Numbers &prevs, const Numbers &nexts) {
  for (const int32_t prev : prevs) insertEdge(vertex, prev, -1);
  for (const int32_t next : nexts) insertEdge(vertex, -1, next);
}

void IBaseDSGraph::printVertex(int32_t vertex) const {
  printf("%d", vertex);
}

int32_t IBaseDSGraph::printGraph() const {
  const auto printList = [this](const char *label, const Numbers &list) {
    printf(" %s: [", label);
    for (const int32_t vertex : list) {
      printVertex(vertex);
      printf(", ");
    }
    printf("]");
  };
  for (int32_t vertex = 0; has(vertex); ++vertex) {
    printf("Vertex[%02d]: ", vertex);
    printVertex(vertex);
    printList("Prev", getPrevVertices(vertex));
    printList("Next", getNextVertices(vertex));
    printf("\n");
  }
  return static_cast<int32_t>(vertices_.size());
}

int32_t CDSGraph::build(const NodeDefs &node_defs) {
  constexpr uint64_t kMaxLinks = 1 << 20;
  struct Users {
    Numbers writers;
    Numbers readers;
  };
  node_defs_ = node_defs;
  numbers_.clear();
  initGraph(node_defs.size());
  const auto count = static_cast<int32_t>(node_defs.size());

  std::map<std::string_view, Users> blobs;
  for (int32_t i = 0; i < count; ++i) {
    numbers_.emplace(node_defs[i], i);
    for (const std::string &blob : node_defs[i]->m_top) blobs[blob].writers.push_back(i);
    for (const std::string &blob : node_defs[i]->m_bottom) blobs[blob].readers.push_back(i);
  }
  // Counted before any link is made: one blob with 2000 writers and 2000 readers gives 4,000,000,
  // above the limit of 1,048,576.
  uint64_t links = 0;
  for (const auto &[blob, users] : blobs) links += users.writers.size() * users.readers.size();
  GRV_CHECK(links <= kMaxLinks);

  for (int32_t i = 0; i < count; ++i) {
    const auto others = [&](const std::vector<std::string> &names, Numbers Users::*side) {
      Numbers found;
      for (const std::string &blob : names) {
        const Numbers &users = blobs[blob].*side;
        // Leaves out the node itself, so one that reads a blob it also writes gets no link to
        // itself.
        std::remove_copy(users.begin(), users.end(), std::back_inserter(found), i);
      }
      std::sort(found.begin(), found.end());  // so that each is added at the end
      return found;
    };
    insertEdges(i, others(node_defs[i]->m_bottom, &Users::writers), others(node_defs[i]->m_top, &Users::readers));
  }
  return KEPO_GRV_SOK;
}

void CDSGraph::printVertex(int32_t vertex) const {
  printf("(name:%s type:%d)", node_defs_[vertex]->m_name.c_str(), node_defs_[vertex]->m_type);
}

// -1 for a node that the last build did not get.
int32_t CDSGraph::numberOf(const INodeDef *node_def) const {
  const auto found = numbers_.find(node_def);
  return found == numbers_.end() ? -1 : found->second;
}

// The numbers must be valid in this graph, as they index without a test.
CDSGraph::NodeDefs CDSGraph::nodesOf(const Numbers &numbers) const {
  NodeDefs nodes;
  for (const int32_t number : numbers) nodes.push_back(node_defs_[number]);
  return nodes;
}

}  // namespace KEPO::GRV
