// The nodes of a net.
//
// The net makes a node with ConstructNode, tells it what it must know by control, and calls create until the node is
// created; then each run of the engine calls run. A node allocates in create, never in run. It reads its bottoms from
// the workspace and writes its tops there, under its own name. All calls come from the engine's thread.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "algutils/include/kepo_owner.h"
#include "graph/include/inner/node/NodeType.h"
#include "graph/include/inner/node/commands.h"

struct register_node_share_t;
struct zqyra_utils_mem_hndl_s;

namespace KEPO::GRV {

class Buffer;
class Context;
class CWorkspace;
class IGraph;
class INodeDef;

class INodeBase {
 public:
  virtual ~INodeBase() = default;
  // 0 or -1. Kinds that wait for their inputs return 0 and leave m_created as it is.
  virtual int32_t create() = 0;
  virtual int32_t destroy() = 0;
  // 0; 1: the run ends here, successfully; else a failure.
  virtual int32_t run() = 0;
  // One of kepo_grv_node_cmd_e. -1 for commands that are not the node's.
  virtual int32_t control(uint32_t command, void *param) = 0;
};

class INode : public INodeBase {
 public:
  INode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace);
  INode(const INode &) = delete;
  INode &operator=(const INode &) = delete;

  // For kinds without commands of their own: answers KEPO_GRV_NODE_GET_MEMINFO.
  int32_t control(uint32_t command, void *param) override;

  // Whether the description fits the sizes and layouts that the blobs have now; if not, every run of the node fails.
  // After a -1 the fault of the loading names the key and its value.
  virtual int32_t check_sizes() { return 0; }

  // The number of images or of rows in the bottoms, which must agree; -1 when they don't.
  int32_t get_bottom_batch() const;

  // All of these outlive the node.
  INodeDef *const m_node_def;
  IGraph *const m_graph;
  Context *const m_context;
  CWorkspace *const m_workspace;
  zqyra_utils_mem_hndl_s *const m_hMem;  // the workspace's

  const NodeType m_type;
  const std::string m_name;
  const std::vector<std::string> m_bottom_name;
  const std::vector<std::string> m_top_name;

  int32_t m_status = 0;  // -1: the constructor failed

  // Written by the net, before create.
  uint32_t m_batch_size = 0;
  bool m_batch_leader = false;  // of a network: its batch is the net's, not the one that its definition gives
  uint32_t m_output_side = 1;   // of a transpose node: 1 behind a network, 0 in front of one

  // Written by the net, or by the kinds that wait for their inputs.
  int32_t m_created = 0;

  // How dumps name the blobs of a side: 0 as they are, 1 with the graph's transpose suffix, -1 not at all.
  int32_t m_input_name_state = 0;
  int32_t m_output_name_state = 0;

  // A caller's own inputs, by blob; the net's.
  std::map<std::string, yra::OwnedMatrix> m_debug_bottoms;

  // Of a node made of plain functions, else null.
  register_node_share_t *m_register_node_share = nullptr;

 protected:
  // The answer to KEPO_GRV_NODE_GET_MEMINFO.
  int32_t get_meminfo(void *param) const;
  // Sets m_hUtils; the first step of create for kinds that call utility operations.
  int32_t take_utils_handle();
  // As CWorkspace::get_buffer_info, but without its copies. Null with the reason in the log.
  const Buffer *buffer_of(const std::string &blob_name) const;
  // The matrix that this node sees of a blob. Null with the reason in the log, or without a line.
  kepo_matrix_t matrix_of(const std::string &blob_name) const;
  kepo_matrix_t find_matrix(const std::string &blob_name) const;
  // Makes a matrix this node's of a blob. -1 also for null: one that could not be made.
  int32_t publish_matrix(const std::string &blob_name, kepo_matrix_t matrix) const;

  void *m_hUtils = nullptr;  // the workspace's

  std::map<std::string, int32_t> m_bottom_data_type;  // element types by blob
  std::map<std::string, int32_t> m_top_data_type;
  std::set<std::string> m_bottom_no_check;  // their batch is free

  uint64_t m_host_mem_size = 0;
  uint64_t m_dev_mem_size = 0;
  const bool m_print_params;  // print them at every run
};

// A node of the definition's kind; null for kinds that never run, and when its constructor failed.
std::unique_ptr<INode> ConstructNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace);
// What a net gets its nodes from. Tests bring their own.
using NodeFactory = decltype(&ConstructNode);

}  // namespace KEPO::GRV
