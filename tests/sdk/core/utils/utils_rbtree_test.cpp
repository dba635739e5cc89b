#include "sdk/core/utils/utils_rbtree.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <vector>

#include "sdk/core/osa/osa_mutex.h"
#include "tests/support/log_capture.h"

namespace {

class UtilsRbTree : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_EQ(ZQYRA_SDK_Osa_MutexInit(), 0);
    ASSERT_EQ(ZQYRA_SDK_Utils_RbTreeInit(), 0);
    tree_ = make(nullptr);
  }
  void TearDown() override {
    EXPECT_EQ(ZQYRA_SDK_Utils_RbTreeDelete(tree_), 0);
    EXPECT_EQ(ZQYRA_SDK_Utils_RbTreeDeInit(), 0);
    EXPECT_EQ(ZQYRA_SDK_Osa_MutexDeInit(), 0);
  }

  static zqyra_utils_rbtree_s *make(zqyra_utils_rbtree_cmp_fn compare) {
    zqyra_utils_rbtree_prm_s prm{1, "numbers", compare};
    zqyra_utils_rbtree_s *tree = nullptr;
    EXPECT_EQ(ZQYRA_SDK_Utils_RbTreeCreate(&tree, &prm), 0);
    return tree;
  }

  static std::vector<int64_t> keys(zqyra_utils_rbtree_s *tree) {
    std::vector<int64_t> all;
    for (auto *node = ZQYRA_SDK_Utils_RbTreeFirst(tree); node; node = ZQYRA_SDK_Utils_RbTreeNext(tree, node)) {
      all.push_back(node->key);
    }
    return all;
  }

  LogCapture log_;
  zqyra_utils_rbtree_s *tree_ = nullptr;
};

bool absent(const zqyra_utils_rbtree_node_s *node) {
  return node->left == node;
}

// How many black nodes lie on each path below the node; -1 for a tree that is out of balance.
int blackHeight(const zqyra_utils_rbtree_node_s *node) {
  if (absent(node)) return 1;
  const bool red = node->colour == 0;
  if (red && (node->left->colour == 0 || node->right->colour == 0)) return -1;
  const int left = blackHeight(node->left);
  const int right = blackHeight(node->right);
  return left < 0 || left != right ? -1 : left + !red;
}

TEST_F(UtilsRbTree, FindsNeighboursOfAKey) {
  int values[3];
  for (int i = 0; i < 3; ++i) EXPECT_EQ(ZQYRA_SDK_Utils_RbTreeInsert(tree_, 10 * (i + 1), &values[i]), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_RbTreeInsert(tree_, 20, nullptr), -1);
  EXPECT_EQ(ZQYRA_SDK_Utils_RbTreeGetCount(tree_), 3u);
  EXPECT_EQ(ZQYRA_SDK_Utils_RbTreeFind(tree_, 20)->value, &values[1]);

  const auto key = [](const zqyra_utils_rbtree_node_s *node) { return node ? node->key : -1; };
  const struct {
    int64_t key, ceil, previous;
  } cases[] = {{5, 10, -1}, {10, 10, -1}, {15, 20, 10}, {20, 20, 10}, {31, -1, 30}};
  for (const auto &c : cases) {
    EXPECT_EQ(key(ZQYRA_SDK_Utils_RbTreeFindCeil(tree_, c.key)), c.ceil) << c.key;
    EXPECT_EQ(key(ZQYRA_SDK_Utils_RbTreeFindPrev(tree_, c.key)), c.previous) << c.key;
  }
}

TEST_F(UtilsRbTree, StaysSortedBalancedAndInPlaceUnderRandomUse) {
  std::mt19937 random(7);
  std::map<int64_t, zqyra_utils_rbtree_node_s *> expected;
  for (int step = 0; step < 20000; ++step) {
    // Grows at first and shrinks to nothing at the end.
    const int64_t key = static_cast<int64_t>(random() % 500) - 250;
    const bool insert = random() % 20000 > static_cast<uint32_t>(step);
    const auto found = expected.find(key);
    if (insert) {
      ASSERT_EQ(ZQYRA_SDK_Utils_RbTreeInsert(tree_, key, nullptr), found == expected.end() ? 0 : -1);
      expected[key] = ZQYRA_SDK_Utils_RbTreeFind(tree_, key);
    } else if (found != expected.end()) {
      ASSERT_EQ(ZQYRA_SDK_Utils_RbTreeErase(tree_, found->second), 0);
      expected.erase(found);
    }
    if (step % 100 != 0 && step < 19900) continue;

    std::vector<int64_t> sorted;
    for (const auto &[k, node] : expected) {
      sorted.push_back(k);
      ASSERT_EQ(ZQYRA_SDK_Utils_RbTreeFind(tree_, k), node);
    }
    ASSERT_EQ(keys(tree_), sorted);
    ASSERT_EQ(ZQYRA_SDK_Utils_RbTreeGetCount(tree_), sorted.size());
    if (sorted.empty()) continue;
    const zqyra_utils_rbtree_node_s *root = expected.begin()->second;
    while (!absent(root->parent->parent)) root = root->parent;
    ASSERT_GT(blackHeight(root), 0) << step;
  }
}

TEST_F(UtilsRbTree, OrdersByTheCallersComparison) {
  zqyra_utils_rbtree_s *const falling = make([](int64_t nodeKey, int64_t key) {
    return nodeKey < key ? 1 : nodeKey > key ? -1 : 0;
  });
  for (const int64_t key : {5L, -3L, 8L, INT32_MAX + 1L}) ZQYRA_SDK_Utils_RbTreeInsert(falling, key, nullptr);
  EXPECT_EQ(keys(falling), (std::vector<int64_t>{INT32_MAX + 1L, 8, 5, -3}));
  EXPECT_EQ(ZQYRA_SDK_Utils_RbTreeDelete(falling), 0);
}

TEST_F(UtilsRbTree, RefusesNullTreesAndStopsOnlyWithoutLiveOnes) {
  EXPECT_EQ(ZQYRA_SDK_Utils_RbTreeInsert(nullptr, 1, nullptr), -1);
  EXPECT_EQ(ZQYRA_SDK_Utils_RbTreeErase(tree_, nullptr), -1);
  EXPECT_EQ(ZQYRA_SDK_Utils_RbTreeFirst(tree_), nullptr);
  EXPECT_EQ(ZQYRA_SDK_Utils_RbTreeGetCount(nullptr), 0xFFFFFFFFu);

  EXPECT_EQ(ZQYRA_SDK_Utils_RbTreeDeInit(), -1);
  EXPECT_TRUE(log_.has("(ZQYRA_SDK_Utils_RbTreePrintObjName|")) << log_.all();
  EXPECT_TRUE(log_.has(" obj name:numbers\n")) << log_.all();
  EXPECT_EQ(ZQYRA_SDK_Utils_RbTreeInit(), 0);
}

}  // namespace
