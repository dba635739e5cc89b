// Ordered map of 64-bit keys to pointers. A node keeps its address until it is erased. Users lock for themselves.
#pragma once

#include <cstdint>

struct zqyra_sdk_debug_prm_s;

extern "C" {

typedef struct zqyra_utils_rbtree_s zqyra_utils_rbtree_s;
// Negative, 0 or positive as the node's key is below, equal to or above the other.
typedef int (*zqyra_utils_rbtree_cmp_fn)(int64_t nodeKey, int64_t key);

struct zqyra_utils_rbtree_node_s {
  int64_t key;
  void *value;
  uint32_t colour;
  zqyra_utils_rbtree_node_s *parent;
  zqyra_utils_rbtree_node_s *left;
  zqyra_utils_rbtree_node_s *right;
};

struct zqyra_utils_rbtree_prm_s {
  uint32_t mode;
  char name[128];
  zqyra_utils_rbtree_cmp_fn compare;  // null: signed comparison
};

int ZQYRA_SDK_Utils_RbTreeInit(void);
int ZQYRA_SDK_Utils_RbTreeDeInit(void);
int ZQYRA_SDK_Utils_RbTreeCreate(zqyra_utils_rbtree_s **out, const zqyra_utils_rbtree_prm_s *prm);
// Frees the nodes; the values stay the caller's.
int ZQYRA_SDK_Utils_RbTreeDelete(zqyra_utils_rbtree_s *tree);
// -1, and nothing changes, for a key that is there already.
int ZQYRA_SDK_Utils_RbTreeInsert(zqyra_utils_rbtree_s *tree, int64_t key, void *value);

// The node of the key; of the greatest key below it; of the smallest key not below it. Null when there is none.
zqyra_utils_rbtree_node_s *ZQYRA_SDK_Utils_RbTreeFind(zqyra_utils_rbtree_s *tree, int64_t key);
zqyra_utils_rbtree_node_s *ZQYRA_SDK_Utils_RbTreeFindPrev(zqyra_utils_rbtree_s *tree, int64_t key);
zqyra_utils_rbtree_node_s *ZQYRA_SDK_Utils_RbTreeFindCeil(zqyra_utils_rbtree_s *tree, int64_t key);

// Frees the node: a walk that erases asks for the next one first.
int ZQYRA_SDK_Utils_RbTreeErase(zqyra_utils_rbtree_s *tree, zqyra_utils_rbtree_node_s *node);
// In the order of the keys; null at the end.
zqyra_utils_rbtree_node_s *ZQYRA_SDK_Utils_RbTreeFirst(zqyra_utils_rbtree_s *tree);
zqyra_utils_rbtree_node_s *ZQYRA_SDK_Utils_RbTreeNext(zqyra_utils_rbtree_s *tree, zqyra_utils_rbtree_node_s *node);
// 0xFFFFFFFF for a null tree.
uint32_t ZQYRA_SDK_Utils_RbTreeGetCount(zqyra_utils_rbtree_s *tree);
int ZQYRA_SDK_Utils_RbTreeDebug(zqyra_utils_rbtree_s *tree, zqyra_sdk_debug_prm_s *request);

}  // extern "C"
