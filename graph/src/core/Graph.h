// A loaded model: its nodes' definitions, who feeds whom, and the networks' blobs. Built by one thread, then only read.
#pragma once

#include <cstdint>
#include <cstring>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "graph/include/kepo_grv.h"
#include "graph/src/base/DSGraph.h"
#include "graph/src/core/NodeDef.h"

namespace KEPO::GRV {

class ZQModelParser;

class IGraph {
 public:
  using Names = std::vector<std::string>;

  IGraph();
  virtual ~IGraph();
  IGraph(const IGraph &) = delete;
  IGraph &operator=(const IGraph &) = delete;

  // Once. After a failure the graph can only be destroyed.
  int32_t create(const char *model_file, const char *key, const void *mem, uint64_t len,
                 const graph_register_node_param_t *nodes, uint32_t num);
  // Refused while there are users.
  int32_t destroy();

  enum : uint32_t { MAGIC = 0xFE12BAA1, DEAD = 0x01ED455E };
  // The handle may lead to a foreign block, which is no more than bytes.
  __attribute__((no_sanitize("vptr"))) static bool valid(const IGraph *graph) {
    uint32_t magic;
    memcpy(&magic, &graph->m_magic, sizeof magic);
    return magic == MAGIC;
  }

  void addRef() { ++m_users; }
  void releaseRef() { --m_users; }
  uint32_t getRef() const { return m_users; }

  // Gives back what only the making of an engine needs. The networks' blobs stay.
  int32_t releaseCnn();

  const std::string &get_graph_name() const { return m_graph_name; }
  const std::string &get_alg_version() const { return m_alg_version; }
  const std::string &cfgVersion() const { return m_cfg_version; }

  // Of the nodes that run, in the order of the description. Of two with one name only the first runs.
  Names get_node_names() const;
  const std::vector<INodeDef *> &nodeDefs() const { return m_running; }
  const Names &inputBlobNames() const { return m_input_blob_names; }
  const Names &outputBlobNames() const { return m_output_blob_names; }

  INodeDef *get_node_def(const std::string &node_name) const;  // may be null

  // The first node that reads the blob, or writes it; empty when there is none. Unless exact is set, a transpose node
  // that the net has inserted there comes first.
  std::string get_node_name_by_blob(const std::string &blob_name, bool consumer, bool exact) const;
  // The net tells of the transpose nodes that it inserts, and takes them back before it goes.
  void record_in(const std::string &blob_name, const std::string &node_name);
  void record_out(const std::string &blob_name, const std::string &node_name);
  void forgetInserted();

  Names get_node_names_by_type(const std::string &type_name) const;
  int32_t get_node_value(const std::string &node_name, const char *value_key, node_value_t *value);

  // Direct neighbours of a kind; NodeTypeInvaild: of any.
  Names get_prev_nodes(const std::string &node_name, NodeType type) const;
  Names get_next_nodes(const std::string &node_name, NodeType type) const;
  // The nearest nodes of a kind on every way, each once. No way leads through a node of a stop kind.
  Names get_upstream_nodes(const std::string &node_name, NodeType type, const std::vector<NodeType> &stop = {}) const;
  Names get_downstream_nodes(const std::string &node_name, NodeType type) const;

  void print() const;

  const std::string transpose_suffix = "_transpose_inner";  // of blobs on the other side of an inserted transpose node
  std::vector<int32_t> m_options;                           // kepo_grv_graph_opt_e
  Names m_names_by_type;                                    // of the last answer to a caller

 private:
  using BlobUsers = std::map<std::string, std::string>;
  using Neighbours = CDSGraph::NodeDefs (CDSGraph::*)(const INodeDef *) const;

  int32_t register_node_param(const graph_register_node_param_t *nodes, uint32_t num);
  int32_t checkRegistered() const;
  void sortNodes();
  void add_constants_name(const std::string &name) { m_constants_names.push_back(name); }
  int32_t linkBlobs();
  Names neighbours(const std::string &node_name, NodeType type, Neighbours side) const;
  Names search(const std::string &node_name, NodeType type, Neighbours side, const std::vector<NodeType> &stop) const;

  uint32_t m_magic = MAGIC;
  uint32_t m_users = 0;
  std::string m_graph_name;
  std::string m_alg_version;
  std::string m_cfg_version;
  RegisterMap m_registered;

  std::unique_ptr<ZQModelParser> m_parser;  // the definitions point into its document
  std::vector<std::unique_ptr<INodeDef>> m_definitions;
  std::map<std::string, INodeDef *> m_node_defs;  // of two with one name the first
  std::vector<INodeDef *> m_running;
  Names m_constants_names;
  CDSGraph m_topology;

  Names m_input_blob_names;
  Names m_output_blob_names;
  BlobUsers m_consumers;  // a blob's first reader
  BlobUsers m_producers;
  BlobUsers m_inserted_consumers;
  BlobUsers m_inserted_producers;
};

}  // namespace KEPO::GRV
