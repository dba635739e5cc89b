// Finds the borders of the non-zero regions of a picture, and how they nest (Suzuki and Abe, 1985).
#pragma once

#include <cstdint>
#include <vector>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_access.h"

namespace yra::contours {

// The steps to the eight neighbours by chain code: anticlockwise from the right one, with y growing downwards.
inline constexpr KEPO_Point_t contour_chain_deltas[8] = {{1, 0},  {1, -1}, {0, -1}, {-1, -1},
                                                         {-1, 0}, {-1, 1}, {0, 1},  {1, 1}};

// Where a node stands in its tree's memory. The first node is the frame around the picture, which is nobody's child or
// sibling: in those links it means none.
using NodeId = uint32_t;
constexpr NodeId kFrame = 0;

struct Node {
  NodeId parent, firstChild, prev, next;
  uint32_t pointCount;
  int32_t index;  // free for the reader
  bool isHole;
};

// Nodes, each followed by its points, in memory that stays from call to call. Addresses hold until the tree grows.
class Tree {
 public:
  explicit Tree(std::vector<uint8_t> &memory) : memory_(memory) {}

  Node &operator[](NodeId id) const { return *reinterpret_cast<Node *>(memory_.data() + id); }
  KEPO_Point_t *points(NodeId id) const { return reinterpret_cast<KEPO_Point_t *>(&(*this)[id] + 1); }
  // Of all nodes but the frame.
  uint64_t nodeCount() const { return nodeCount_; }
  uint64_t pointCount() const { return pointCount_; }
  // Depth first, from the frame until the frame comes again.
  NodeId successor(NodeId id) const;

  // Begins a node as the first child of another; the first one is the frame.
  NodeId open(NodeId parent, bool isHole);
  // Makes room for at least so many points of the open node, and answers for how many there is. Throws when there is no
  // memory.
  uint64_t reserve(uint64_t points);
  void close(uint32_t points);

 private:
  std::vector<uint8_t> &memory_;
  NodeId end_ = 0;  // of the closed nodes
  uint64_t nodeCount_ = 0, pointCount_ = 0;
};

// Fills an empty tree. Siblings stand in the reverse order of their discovery. Takes the unit's scratch buffer; false
// when there is none.
bool find_contours_core(AlgUtilsACCUnit &unit, const MatrixView<const uint8_t> &picture, uint32_t mode, uint32_t method,
                        Tree &tree);

}  // namespace yra::contours
