// A workspace in which a test drives single nodes, as a net would.
#pragma once

#include <gtest/gtest.h>

#include <rapidjson/document.h>

#include <list>
#include <optional>

#include "graph/include/inner/core/Context.h"
#include "graph/include/inner/core/Workspace.h"
#include "graph/include/inner/node/Node.h"
#include "graph/src/core/Graph.h"
#include "graph/src/utils/Json.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/data_types.h"
#include "tests/support/tensor.h"

using Numbers = std::vector<float>;

// The active entries of a matrix of one channel, in the order of its dimensions however it stores them.
template <class T = float>
Numbers numbersOf(kepo_matrix_t matrix) {
  const auto view = yra::readView<T>(matrix, yra::Extent::active);
  EXPECT_TRUE(view);
  int64_t count = view ? 1 : 0;
  for (int d = 0; d < view.ndims(); ++d) count *= view.size(d);
  Numbers numbers;
  for (int64_t i = 0; i < count; ++i) {
    int64_t offset = 0;
    for (int64_t d = view.ndims() - 1, rest = i; d >= 0; rest /= view.size(d--)) {
      offset += rest % view.size(d) * view.step(d);
    }
    numbers.push_back(yra::saturate<float>(view.data()[offset / sizeof(T)]));
  }
  return numbers;
}

class NodeBench : public testing::Test {
 protected:
  NodeBench() {
    kepo_grv_platform_config_t platform{};
    platform.platform_type = PLATFORM_TYPE;
    EXPECT_EQ(KEPO_GRV_Ctx_Create(&context_, &platform), 0);
    reset();
  }
  ~NodeBench() override {
    nodes_.clear();
    workspace_.reset();
    EXPECT_EQ(KEPO_GRV_Ctx_Destroy(context_), 0);
  }

  // No nodes and no blobs, for the next case of a table.
  void reset() {
    nodes_.clear();
    workspace_.emplace("nodes", context_);
    log_.take();
  }

  // A node that is not created yet, with its blobs and a batch of 4. Null: its constructor failed.
  KEPO::GRV::INode *construct(std::unique_ptr<KEPO::GRV::INodeDef> definition) {
    EXPECT_EQ(definition->m_error_code, 0) << log_.take();
    for (const auto *const blobs : {&definition->m_bottom, &definition->m_top}) {
      for (const std::string &blob : *blobs) addBlob(blob);
    }
    definitions_.push_back(std::move(definition));
    nodes_.push_back(ConstructNode(definitions_.back().get(), &graph_, context_, &*workspace_));
    if (nodes_.back()) nodes_.back()->m_batch_size = 4;
    return nodes_.back().get();
  }
  const KEPO::GRV::json::Value &json(const std::string &text) {
    EXPECT_FALSE(documents_.emplace_back().Parse(text.c_str()).HasParseError()) << text;
    return documents_.back();
  }

  void addBlob(const std::string &blob) {
    if (!workspace_->find_buffer(blob)) workspace_->init_buffer(blob);
  }
  // Another node puts a matrix into a blob.
  void put(const std::string &blob, kepo_matrix_t matrix, const std::string &node = "producer") {
    addBlob(blob);
    EXPECT_EQ(workspace_->set_buffer_matrix(blob, node, matrix), 0);
  }
  kepo_matrix_t matrixOf(const std::string &blob, const std::string &node = "") {
    return workspace_->get_buffer(blob)->matrixOf(node);
  }

  // Whether a call has answered -1, and the log since the last look has this text.
  testing::AssertionResult refused(int32_t status, const std::string &text) {
    const std::string lines = log_.take();
    if (status == -1 && lines.find(text) != std::string::npos) return testing::AssertionSuccess();
    return testing::AssertionFailure() << "status " << status << ", wanted \"" << text << "\" in:\n" << lines;
  }

  DataTypes services_;
  AlgLogCapture log_;
  kepo_ctx_t context_ = nullptr;
  KEPO::GRV::IGraph graph_;
  std::optional<KEPO::GRV::CWorkspace> workspace_;

 private:
  std::list<KEPO::GRV::json::Document> documents_;
  std::vector<std::unique_ptr<KEPO::GRV::INodeDef>> definitions_;
  std::vector<std::unique_ptr<KEPO::GRV::INode>> nodes_;
};
