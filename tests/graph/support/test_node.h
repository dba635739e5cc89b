// A kind of node for tests, made of plain functions: its output is the sum of its inputs times "factor", rows of two
// numbers. It waits for its inputs; with "source" it makes those that are missing.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "algutils/include/kepo_matrix.h"
#include "graph/src/core/NodeDef.h"

// The state of a node hangs at share->private_data from parse to destroy, and create and process
// find it there with of(). The two static members gather over all nodes of the process, so a test
// has to empty calls before it counts on them.
class TestNode {
 public:
  inline static int alive = 0;                   // states that nothing has destroyed
  inline static std::vector<std::string> calls;  // "a.create", in order

  // Empties the list as it hands it over, so the next take shows just the calls made since.
  static std::vector<std::string> takeCalls() { return std::exchange(calls, {}); }

  static graph_register_node_param_t kind(const char *name = "sum") {
    graph_register_node_param_t kind{};
    // The name has to fit into kind.name together with its closing zero.
    strcpy(kind.name, name);
    kind.NodeParse = parse;
    kind.create = create;
    kind.destroy = destroy;
    kind.process = process;
    kind.control = control;
    return kind;
  }

  // A matrix of rows of two numbers, all of this value.
  static kepo_matrix_t matrix(int32_t rows, float value = 0) {
    // The caller owns the matrix. A failed creation is noted but does not end the test, and
    // without a pointer the loop below writes nothing.
    kepo_matrix_t matrix = nullptr;
    EXPECT_EQ(KEPO_Matrix_Create(&matrix, rows, 2, 0, KEPO_MATRIX_32F, nullptr, nullptr, KEPO_BUFFER_F_READ_KEEP), 0);
    auto *const numbers = static_cast<float *>(KEPO_Matrix_WritePtr(matrix, 0, 0));
    for (int32_t i = 0; numbers && i < rows * 2; ++i) numbers[i] = value;
    return matrix;
  }
  static float firstOf(kepo_matrix_t matrix) {
    const auto *const numbers = static_cast<const float *>(KEPO_Matrix_ReadPtr(matrix, 0, 0));
    // NAN equals no number, so a matrix that cannot be read fails a comparison with EXPECT_EQ.
    return numbers ? *numbers : NAN;
  }

 private:
  TestNode() { ++alive; }
  ~TestNode() {
    --alive;
    // Only matrices made here are in own_; inputs handed over by the graph are not destroyed with
    // the node.
    for (const kepo_matrix_t each : own_) KEPO_Matrix_Destroy(each);
  }

  static TestNode &of(register_node_share_t *share) { return *static_cast<TestNode *>(share->private_data); }

  static int32_t number(register_node_share_t *share, const char *key, int32_t otherwise) {
    node_value_t value{};
    // A value of another type counts as missing, so a factor of 2.5 would be taken as 1.
    const bool found = share->get_param_value(share->node_def, key, &value) == 0 && value.type == KEPO_ValueInt;
    return found ? value.data.i32 : otherwise;
  }

  static void note(register_node_share_t *share, const char *what) {
    calls.push_back(static_cast<KEPO::GRV::CRegisterNodeDef *>(share->node_def)->m_name + "." + what);
  }

  static int32_t parse(register_node_share_t *share) {
    auto *const node = new TestNode;
    // Set before the parameters are read, so that destroy finds the state even when parse answers
    // an error at its end.
    share->private_data = node;
    node->factor_ = static_cast<float>(number(share, "/factor", 1));
    node->wait_ = number(share, "/wait", 0);
    node->source_ = number(share, "/source", 0) != 0;
    node->create_ = number(share, "/create", 0);
    node->process_ = number(share, "/process", 0);
    share->output_num += number(share, "/more_outputs", 0);
    share->meminfo.host_mem_size = 4096;
    return number(share, "/parse", 0);
  }

  static int32_t destroy(register_node_share_t *share) {
    delete static_cast<TestNode *>(share->private_data);
    share->private_data = nullptr;
    return 0;
  }

  static int32_t create(register_node_share_t *share) {
    note(share, "create");
    TestNode &node = of(share);
    if (node.create_ != 0) return node.create_;
    const auto rows = static_cast<int32_t>(share->batch_size);
    for (int32_t i = 0; i < share->input_num; ++i) {
      if (!share->input_blob[i] && node.source_) node.own_.push_back(share->input_blob[i] = matrix(rows));
      if (!share->input_blob[i]) return 0;
    }
    // With wait_ 2 the first two calls leave it at 1 and 0 and return, and the third takes it to
    // -1 and makes the outputs. From then on it is negative, so a later call does not make them a
    // second time.
    if (node.wait_ < 0 || --node.wait_ >= 0) return 0;
    for (int32_t i = 0; i < share->output_num; ++i) node.own_.push_back(share->output_blob[i] = matrix(rows));
    share->created = 1;
    return 0;
  }

  static int32_t process(register_node_share_t *share) {
    note(share, "process");
    TestNode &node = of(share);
    float sum = 0;
    for (int32_t i = 0; i < share->input_num; ++i) sum += firstOf(share->input_blob[i]);
    for (int32_t i = 0; i < share->output_num; ++i) {
      // Only the first number is written; the others keep what they had.
      auto *const numbers = static_cast<float *>(KEPO_Matrix_WritePtr(share->output_blob[i], 0, 0));
      numbers[0] = sum * node.factor_;
    }
    return node.process_;
  }

  // Takes another matrix for an input, and refuses all else.
  static int32_t control(register_node_share_t *share) {
    // process looks up input_blob at each run, so a changed input needs no work here.
    if (share->cmd == KEPO_GRV_NODE_INPUT_CHANGED) return 0;
    return share->cmd == NODE_CMD_INFER_SET_INPUT_MATRIX ? 0 : -7;
  }

  std::vector<kepo_matrix_t> own_;
  float factor_ = 1;
  int32_t wait_ = 0;  // creations that leave the node as it is; -1: all
  bool source_ = false;
  int32_t create_ = 0;  // what the functions answer
  int32_t process_ = 0;
};
