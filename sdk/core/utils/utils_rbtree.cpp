#include "sdk/core/utils/utils_rbtree.h"

#include "sdk/core/heap.h"
#include "sdk/core/module.h"

using Node = zqyra_utils_rbtree_node_s;

// The root is the left child of a sentinel, and another sentinel stands for every absent child, so that no step of the
// balancing asks whether there is a neighbour.
struct zqyra_utils_rbtree_s : yra::ModuleObject {
  zqyra_utils_rbtree_cmp_fn compare;
  Node above;
  Node nil;
  uint32_t count;
  uint32_t mode;

  Node *root() const { return above.left; }
  Node *orNull(Node *node) const { return node == &nil || node == &above ? nullptr : node; }
};

namespace {

enum : uint32_t { kRed = 0, kBlack = 1 };

// One of a node's two children. Mirrored cases of the balancing differ in nothing but the side.
using Side = Node *Node::*;
constexpr Side kLeft = &Node::left;
constexpr Side kRight = &Node::right;

yra::Module<zqyra_utils_rbtree_s> module("Module_RbTree", "ZQYRA_SDK_Utils_RbTreePrintObjName");

int compareSigned(int64_t nodeKey, int64_t key) {
  return (nodeKey > key) - (nodeKey < key);
}

Side sideOf(const Node *node) {
  return node == node->parent->left ? kLeft : kRight;
}

Side opposite(Side side) {
  return side == kLeft ? kRight : kLeft;
}

// The outermost node of a subtree.
Node *last(const zqyra_utils_rbtree_s &tree, Node *node, Side side) {
  while (node->*side != &tree.nil) node = node->*side;
  return node;
}

void replace(Node *old, Node *by) {
  old->parent->*sideOf(old) = by;
  by->parent = old->parent;
}

// The node sinks to the side; its child on the other side takes its place.
void rotate(zqyra_utils_rbtree_s &tree, Node *node, Side side) {
  const Side other = opposite(side);
  Node *const child = node->*other;
  node->*other = child->*side;
  if (child->*side != &tree.nil) (child->*side)->parent = node;
  replace(node, child);
  child->*side = node;
  node->parent = child;
}

// Mends a red node under a red parent.
void balanceInserted(zqyra_utils_rbtree_s &tree, Node *node) {
  while (node->parent->colour == kRed) {
    Node *parent = node->parent;
    Node *const grandparent = parent->parent;
    const Side side = sideOf(parent);
    const Side other = opposite(side);
    Node *const uncle = grandparent->*other;
    if (uncle->colour == kRed) {
      parent->colour = uncle->colour = kBlack;
      grandparent->colour = kRed;
      node = grandparent;
      continue;
    }
    if (sideOf(node) == other) {
      rotate(tree, parent, side);
      std::swap(node, parent);
    }
    parent->colour = kBlack;
    grandparent->colour = kRed;
    rotate(tree, grandparent, other);
  }
  tree.root()->colour = kBlack;
}

// Mends a subtree, perhaps an empty one, whose paths have one black node fewer than its sibling's.
void balanceErased(zqyra_utils_rbtree_s &tree, Node *node) {
  while (node != tree.root() && node->colour == kBlack) {
    Node *const parent = node->parent;
    const Side side = sideOf(node);
    const Side other = opposite(side);
    Node *sibling = parent->*other;
    if (sibling->colour == kRed) {
      sibling->colour = kBlack;
      parent->colour = kRed;
      rotate(tree, parent, side);
      sibling = parent->*other;
    }
    if ((sibling->*side)->colour == kBlack && (sibling->*other)->colour == kBlack) {
      sibling->colour = kRed;
      node = parent;
      continue;
    }
    if ((sibling->*other)->colour == kBlack) {
      (sibling->*side)->colour = kBlack;
      sibling->colour = kRed;
      rotate(tree, sibling, other);
      sibling = parent->*other;
    }
    sibling->colour = parent->colour;
    parent->colour = kBlack;
    (sibling->*other)->colour = kBlack;
    rotate(tree, parent, side);
    node = tree.root();
  }
  node->colour = kBlack;
}

// Takes the node out of the tree. No other node moves in memory.
void unlink(zqyra_utils_rbtree_s &tree, Node *node) {
  Node *filler;  // what comes into the place that loses a node
  uint32_t lostColour = node->colour;
  if (node->left == &tree.nil || node->right == &tree.nil) {
    filler = node->left == &tree.nil ? node->right : node->left;
    replace(node, filler);
  } else {
    Node *const successor = last(tree, node->right, kLeft);
    lostColour = successor->colour;
    filler = successor->right;
    replace(successor, filler);
    replace(node, successor);
    successor->left = node->left;
    successor->right = node->right;
    successor->colour = node->colour;
    successor->left->parent = successor;
    successor->right->parent = successor;
  }
  if (lostColour == kBlack) balanceErased(tree, filler);
}

void freeSubtree(const zqyra_utils_rbtree_s &tree, Node *node) {
  if (node == &tree.nil) return;
  freeSubtree(tree, node->left);
  freeSubtree(tree, node->right);
  ZQYRA_SDK_MemFree(node);
}

}  // namespace

int ZQYRA_SDK_Utils_RbTreeInit(void) {
  return module.start(YRA_HERE);
}

int ZQYRA_SDK_Utils_RbTreeDeInit(void) {
  return module.stop(YRA_HERE);
}

int ZQYRA_SDK_Utils_RbTreeCreate(zqyra_utils_rbtree_s **out, const zqyra_utils_rbtree_prm_s *prm) {
  if (!out || !prm) return FATAL_REPORT(-1);
  if (!module.requireStarted(YRA_HERE)) return -1;
  auto *const tree = yra::heapNew<zqyra_utils_rbtree_s>();
  if (!tree) return FATAL_REPORT(-1);
  yra::copyName(tree->name, prm->name);
  tree->compare = prm->compare ? prm->compare : compareSigned;
  tree->mode = prm->mode;
  tree->above = tree->nil = Node{0, nullptr, kBlack, &tree->nil, &tree->nil, &tree->nil};
  module.add(tree);
  *out = tree;
  return 0;
}

int ZQYRA_SDK_Utils_RbTreeDelete(zqyra_utils_rbtree_s *tree) {
  if (!module.started()) return FATAL_REPORT(-1);
  if (!tree) return -1;
  module.remove(tree);
  freeSubtree(*tree, tree->root());
  yra::heapDelete(tree);
  return 0;
}

int ZQYRA_SDK_Utils_RbTreeInsert(zqyra_utils_rbtree_s *tree, int64_t key, void *value) {
  if (!tree) return -1;
  Node *parent = &tree->above;
  Side side = kLeft;
  while (parent->*side != &tree->nil) {
    parent = parent->*side;
    const int order = tree->compare(parent->key, key);
    if (order == 0) return -1;
    side = order > 0 ? kLeft : kRight;
  }
  auto *const node = static_cast<Node *>(ZQYRA_SDK_MemAlloc(sizeof(Node)));
  if (!node) return -1;
  *node = {key, value, kRed, parent, &tree->nil, &tree->nil};
  parent->*side = node;
  balanceInserted(*tree, node);
  ++tree->count;
  return 0;
}

Node *ZQYRA_SDK_Utils_RbTreeFind(zqyra_utils_rbtree_s *tree, int64_t key) {
  if (!tree) return nullptr;
  Node *node = tree->root();
  while (node != &tree->nil) {
    const int order = tree->compare(node->key, key);
    if (order == 0) return node;
    node = order > 0 ? node->left : node->right;
  }
  return nullptr;
}

Node *ZQYRA_SDK_Utils_RbTreeFindPrev(zqyra_utils_rbtree_s *tree, int64_t key) {
  if (!tree) return nullptr;
  Node *found = nullptr;
  for (Node *node = tree->root(); node != &tree->nil;) {
    const bool below = tree->compare(node->key, key) < 0;
    if (below) found = node;
    node = below ? node->right : node->left;
  }
  return found;
}

Node *ZQYRA_SDK_Utils_RbTreeFindCeil(zqyra_utils_rbtree_s *tree, int64_t key) {
  if (!tree) return nullptr;
  Node *found = nullptr;
  for (Node *node = tree->root(); node != &tree->nil;) {
    const bool below = tree->compare(node->key, key) < 0;
    if (!below) found = node;
    node = below ? node->right : node->left;
  }
  return found;
}

int ZQYRA_SDK_Utils_RbTreeErase(zqyra_utils_rbtree_s *tree, Node *node) {
  if (!tree || !node) return -1;
  unlink(*tree, node);
  ZQYRA_SDK_MemFree(node);
  --tree->count;
  return 0;
}

Node *ZQYRA_SDK_Utils_RbTreeFirst(zqyra_utils_rbtree_s *tree) {
  return tree ? tree->orNull(last(*tree, &tree->above, kLeft)) : nullptr;
}

Node *ZQYRA_SDK_Utils_RbTreeNext(zqyra_utils_rbtree_s *tree, Node *node) {
  if (!tree || !node) return nullptr;
  if (node->right != &tree->nil) return last(*tree, node->right, kLeft);
  while (sideOf(node) == kRight) node = node->parent;
  return tree->orNull(node->parent);
}

uint32_t ZQYRA_SDK_Utils_RbTreeGetCount(zqyra_utils_rbtree_s *tree) {
  return tree ? tree->count : 0xFFFFFFFF;
}

int ZQYRA_SDK_Utils_RbTreeDebug(zqyra_utils_rbtree_s *, zqyra_sdk_debug_prm_s *) {
  LOG_ERR("FIXME!\n");
  return 0;
}
