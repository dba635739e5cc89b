// Blobs and who has put what into them.
#include <gtest/gtest.h>

#include "algutils/include/kepo_image.h"
#include "graph/include/inner/core/Workspace.h"
#include "graph/include/inner/node/Node.h"
#include "graph/src/core/NodeDef.h"
#include "tests/graph/support/test_node.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/data_types.h"

using namespace KEPO::GRV;

namespace {

// Checks how a workspace keeps what nodes put into its named blobs, what other nodes then see
// there, and how a node works out its batch from its inputs. The fixture creates a context, a
// workspace on it and two empty blobs, "x" and "y". Tests set matrices or images under a node's
// name and read them back under the same or another name. The workspace is handed plain handles:
// the fixture keeps them in its own lists and destroys them at the end.
class Workspace : public testing::Test {
 protected:
  // Uses EXPECT throughout, as the ASSERT macros can't return from a constructor. The last line
  // empties the log, so tests see only their own messages.
  Workspace() {
    EXPECT_EQ(KEPO_GRV_Ctx_CreateDefault(&context_), 0);
    workspace_ = std::make_unique<CWorkspace>("net", context_);
    EXPECT_EQ(workspace_->status(), 0);
    for (const char *const blob : {"x", "y"}) EXPECT_EQ(workspace_->init_buffer(blob), 0);
    log_.take();
  }
  ~Workspace() override {
    for (const kepo_matrix_t each : matrices_) KEPO_Matrix_Destroy(each);
    for (const kepo_image_t each : images_) KEPO_Image_Destroy(each);
    // Done by hand because members are destroyed only after this body, when the context would
    // already be gone.
    workspace_.reset();
    KEPO_GRV_Ctx_Destroy(context_);
  }

  kepo_matrix_t matrix(int32_t rows = 1) {
    matrices_.push_back(TestNode::matrix(rows));
    return matrices_.back();
  }
  // Gives at least num images, since the list only grows. Growing may move the array, so a pointer
  // from an earlier data() must not be kept.
  const std::vector<kepo_image_t> &images(size_t num) {
    while (images_.size() < num) {
      images_.push_back(nullptr);
      EXPECT_EQ(KEPO_Image_Create(&images_.back(), 4, 4, KEPO_YRA_COLORSPACE_Y, 0, nullptr, 0, 0), 0);
    }
    return images_;
  }
  // Ignores the status: when the call refuses and leaves its argument alone, the result is null.
  kepo_matrix_t seenBy(const char *node, const char *blob = "x") {
    kepo_matrix_t matrix = nullptr;
    workspace_->get_buffer_matrix(blob, node, matrix);
    return matrix;
  }
  // Takes the log, so a message can be asked for only once.
  bool logged(const char *text) { return log_.take().find(text) != std::string::npos; }

  DataTypes services_;
  AlgLogCapture log_;
  kepo_ctx_t context_ = nullptr;
  std::unique_ptr<CWorkspace> workspace_;
  std::vector<kepo_matrix_t> matrices_;
  std::vector<kepo_image_t> images_;
};

}  // namespace

TEST_F(Workspace, EachNodeSeesItsOwnMatrixOrTheFirst) {
  EXPECT_EQ(seenBy("a"), nullptr);
  EXPECT_TRUE(logged("m_mats is empty, please call set_matrix first (node_name:a)\n"));
  const kepo_matrix_t first = matrix();
  const kepo_matrix_t second = matrix();
  EXPECT_EQ(workspace_->set_buffer_matrix("x", "a", first), 0);
  EXPECT_EQ(workspace_->set_buffer_matrix("x", "b", second), 0);
  EXPECT_EQ(seenBy("a"), first);
  EXPECT_EQ(seenBy("b"), second);
  // "c" has set nothing and gets the first entry, that of "a". When "a" replaces its matrix below,
  // "c" sees the new one.
  EXPECT_EQ(seenBy("c"), first);
  EXPECT_EQ(workspace_->init_buffer("x"), 0);  // changes nothing
  EXPECT_EQ(workspace_->set_buffer_matrix("x", "a", second), 0);
  EXPECT_EQ(seenBy("c"), second);
  buffer_info_t info;
  EXPECT_EQ(workspace_->get_buffer_info("x", &info), 0);
  // Names and matrices run in parallel, in the order of the first setting. Setting "a" again
  // replaced its entry and added none.
  EXPECT_EQ(info.node_names, (std::vector<std::string>{"a", "b"}));
  EXPECT_EQ(info.matrices, (std::vector<kepo_matrix_t>{second, second}));
}

TEST_F(Workspace, Refusals) {
  EXPECT_EQ(workspace_->set_buffer_matrix("x", "a", nullptr), -1);
  // A null matrix is refused without a message, unlike an unknown blob.
  EXPECT_EQ(log_.take(), "");
  EXPECT_EQ(workspace_->set_buffer_matrix("z", "a", matrix()), -1);
  EXPECT_TRUE(logged("Buffer for z does not exist.\n"));
  EXPECT_EQ(seenBy("a", "z"), nullptr);

  const kepo_image_t none = nullptr;
  EXPECT_EQ(workspace_->set_buffer_image("x", "a", &none, 1), -1);
  EXPECT_EQ(workspace_->set_buffer_image("x", "a", &none, 0), -1);
  // Once the blob holds a matrix, it takes no images and has none to give.
  EXPECT_EQ(workspace_->set_buffer_matrix("x", "a", matrix()), 0);
  EXPECT_EQ(workspace_->set_buffer_image("x", "a", images(1).data(), 1), -1);
  EXPECT_TRUE(logged("error: set_image fail; m_images size is 0!\n"));
  std::vector<kepo_image_t> found;
  EXPECT_EQ(workspace_->get_buffer_image("x", "a", found), -1);
}

TEST_F(Workspace, SecondaryMatricesStayWithTheirNode) {
  const kepo_matrix_t plane = matrix();
  kepo_matrix_t found = nullptr;
  // Nobody has set a matrix in "x" yet, so an empty name finds no producer either.
  EXPECT_EQ(workspace_->set_buffer_secondary_matrix("x", "", plane), -1);
  EXPECT_TRUE(logged("can't find producer \n"));
  workspace_->set_buffer_matrix("x", "a", matrix());
  workspace_->set_buffer_matrix("x", "b", matrix());
  EXPECT_EQ(workspace_->get_buffer_secondary_matrix("x", "a", found), -1);
  // A secondary matrix needs a node that has already set its main one, which "c" has not.
  EXPECT_EQ(workspace_->set_buffer_secondary_matrix("x", "c", plane), -1);
  EXPECT_EQ(workspace_->set_buffer_secondary_matrix("x", "b", plane), 0);
  // There is no falling back to the first entry here, as there is for main matrices.
  for (const char *const node : {"a", "c"}) EXPECT_EQ(workspace_->get_buffer_secondary_matrix("x", node, found), -1);
  const kepo_matrix_t other = matrix();
  EXPECT_EQ(workspace_->set_buffer_secondary_matrix("x", "a", other), 0);
  EXPECT_EQ(workspace_->get_buffer_secondary_matrix("x", "b", found), 0);
  EXPECT_EQ(found, plane);
  // With an empty name the first node's entry is meant, here that of "a".
  EXPECT_EQ(workspace_->get_buffer_secondary_matrix("x", "", found), 0);
  EXPECT_EQ(found, other);
}

TEST_F(Workspace, AttributeMatrices) {
  kepo_matrix_t found = nullptr;
  // These matrices are kept by name alone, without a blob or a node, and a name not yet set is
  // refused.
  EXPECT_EQ(workspace_->get_attr_matrix("rpn_data", found), -1);
  EXPECT_TRUE(logged("get_attr_matrix rpn_data failed\n"));
  const kepo_matrix_t data = matrix();
  EXPECT_EQ(workspace_->set_attr_matrix("rpn_data", data), 0);
  EXPECT_EQ(workspace_->get_attr_matrix("rpn_data", found), 0);
  EXPECT_EQ(found, data);
}

TEST_F(Workspace, BatchOfANode) {
  // The least that can be instantiated, as the test is about what INode does itself.
  struct Node : INode {
    using INode::INode;
    int32_t create() override { return 0; }
    int32_t destroy() override { return 0; }
    int32_t run() override { return 0; }
    int32_t control(uint32_t, void *) override { return 0; }
    void leaveUnchecked(const char *blob) { m_bottom_no_check.insert(blob); }
  };
  INodeDef source(NodeTypeCustom, "source", {}, {"x"});
  EXPECT_EQ(Node(&source, nullptr, context_, &*workspace_).get_bottom_batch(), -1);
  INodeDef sum(NodeTypeCustom, "sum", {"x", "y"}, {});
  Node node(&sum, nullptr, context_, &*workspace_);
  workspace_->set_buffer_image("x", "engine", images(4).data(), 4);
  // "x" has 4 images but "y" is still empty, and one input without content is enough for -1.
  EXPECT_EQ(node.get_bottom_batch(), -1);
  const kepo_matrix_t rows = matrix(6);
  workspace_->set_buffer_matrix("y", "engine", rows);
  EXPECT_EQ(node.get_bottom_batch(), -1);
  EXPECT_TRUE(logged("verify the ndim failed(preN:4, current bottom(y):6!!!"));
  // Rows 1 to 4 of the 6 are active. The active count is what is compared, so both inputs now say
  // 4.
  EXPECT_EQ(KEPO_Matrix_SetActiveRange(rows, 0, 1, 4), 0);
  EXPECT_EQ(node.get_bottom_batch(), 4);
  // "y" now says 2, but as it is left unchecked, "x" decides and the answer stays 4.
  KEPO_Matrix_SetActiveRange(rows, 0, 0, 2);
  node.leaveUnchecked("y");
  EXPECT_EQ(node.get_bottom_batch(), 4);
  // With neither input checked the answer is the 2 of "y", not the 4 of "x".
  node.leaveUnchecked("x");
  EXPECT_EQ(node.get_bottom_batch(), 2);
}
