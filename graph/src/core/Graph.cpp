/*
 * Turns a model into linked node definitions and answers questions about them by node name, blob
 * name and kind. create runs the stages in a fixed order: callbacks are registered, the parser
 * fills the definitions, sortNodes picks those that run, the topology is built from them, and
 * linkBlobs finds who reads and writes each blob and which blobs are open to the caller. The later
 * stages keep plain pointers to the definitions, so these must live as long as the graph is asked.
 * Transpose nodes that the net inserts are recorded apart from the model's own links and can be
 * dropped again.
 */
#include "graph/src/utils/log.h"

#include "graph/src/core/Graph.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <set>
#include <string_view>

#include "graph/src/base/ZQModeParser.h"

namespace KEPO::GRV {

IGraph::IGraph() = default;

IGraph::~IGraph() {
  // The mark tells a destroyed graph from a live one in valid(). It is written through volatile
  // because the object ends here and the compiler could otherwise drop the store. A graph that
  // still has users keeps its old mark.
  if (valid(this) && destroy() == KEPO_GRV_SOK) *const_cast<volatile uint32_t *>(&m_magic) = DEAD;
}

// May run twice, as it does when the caller destroys the graph and the destructor follows: the
// second pass finds empty containers and succeeds.
int32_t IGraph::destroy() {
  if (m_users > 0) {
    ALG_LOG_ERR("call releaseRef first because there are still %d users\n", static_cast<int>(m_users));
    return -1;
  }
  // What points goes before what is pointed to: topology and lists first, then the definitions,
  // and last the parser, whose document the definitions point into.
  m_topology = {};
  m_running.clear();
  m_node_defs.clear();
  m_definitions.clear();
  m_parser.reset();
  return KEPO_GRV_SOK;
}

// Without a parser there is nothing left to give back, which counts as success.
int32_t IGraph::releaseCnn() {
  if (m_parser) return m_parser->releaseCnn();
  ALG_LOG_WARN("pModel already have been released\n");
  return KEPO_GRV_SOK;
}

int32_t IGraph::register_node_param(const graph_register_node_param_t *nodes, uint32_t num) {
  // A null array means that the caller brings no nodes of its own, whatever num says. An array
  // with a count of 0 is an error.
  if (!nodes) return KEPO_GRV_SOK;
  if (num < 1) {
    ALG_LOG_ERR("graph_register_node_param_t is not null, but num:%d < 1\n", static_cast<int>(num));
    return -1;
  }
  for (uint32_t i = 0; i < num; ++i) {
    // The length is bounded by the size of the name field, so a name that fills it without a
    // closing zero is not read past its end.
    m_registered.emplace(std::string(nodes[i].name, strnlen(nodes[i].name, sizeof nodes[i].name)), nodes[i]);
  }
  return KEPO_GRV_SOK;
}

// create, destroy and process are all mandatory. The check comes before the parser is made, so an
// incomplete node stops the load before the model is touched.
int32_t IGraph::checkRegistered() const {
  for (const auto &[name, node] : m_registered) {
    if (node.create && node.destroy && node.process) continue;
    ALG_LOG_ERR("m_registerNodeMap[%s] value someone is null create:%p destroy:%p process:%p\n", name.c_str(),
                reinterpret_cast<void *>(node.create), reinterpret_cast<void *>(node.destroy),
                reinterpret_cast<void *>(node.process));
    return -1;
  }
  return KEPO_GRV_SOK;
}

int32_t IGraph::create(const char *model_file, const char *key, const void *mem, uint64_t len,
                       const graph_register_node_param_t *nodes, uint32_t num) {
  if (register_node_param(nodes, num) != KEPO_GRV_SOK) {
    ALG_LOG_ERR("register_normal_param failed!!!!!\n");
    return -1;
  }
  if (checkRegistered() != KEPO_GRV_SOK) return -1;
  m_parser = std::make_unique<ZQModelParser>();
  if (const int32_t status = m_parser->create(model_file, mem, len, key)) {
    ALG_LOG_ERR("create parser failed\n");
    return status;
  }
  // Needs the registered nodes, so these have to be in place before.
  if (const int32_t status = m_parser->parse(m_definitions, m_registered)) {
    ALG_LOG_ERR("model parse failed\n");
    return status;
  }
  m_cfg_version = m_parser->cfgVersion();
  // sortNodes looks nodes up by name, so the map has to be filled before it runs.
  m_node_defs = m_parser->get_net_config_map();
  sortNodes();
  return m_topology.build(m_running) == KEPO_GRV_SOK ? linkBlobs() : -1;
}

void IGraph::sortNodes() {
  for (const std::unique_ptr<INodeDef> &node : m_definitions) {
    // Blobs, neighbours and commands all find a node by its name.
    if (get_node_def(node->m_name) != node.get()) {
      ALG_LOG_WARN("a second node named %s is left out\n", node->m_name.c_str());
      continue;
    }
    switch (node->m_type) {
      case NodeTypeToolConfig: {
        // If there are several such nodes, the last one sets the name and version.
        const auto &tool = static_cast<const CCnnProfileNodeDef &>(*node);
        m_graph_name = tool.m_alg_name;
        m_alg_version = tool.m_alg_version;
        break;
      }
      case NodeTypeConstants:
        // Constants and the tool node stay out of m_running and so out of the topology and the
        // blob links, but get_node_def still finds them.
        add_constants_name(node->m_name);
        break;
      default:
        m_running.push_back(node.get());
    }
  }
}

namespace {

// That a node reads or writes a blob.
struct Use {
  // Refers to the string inside the node's definition, which therefore has to outlive the list.
  const std::string &blob;
  const INodeDef *node;
};
using Uses = std::vector<Use>;

// Adds the blobs that no other node uses on the other side.
void addOpenEnds(IGraph::Names &names, const Uses &uses, const Uses &otherSide) {
  std::map<std::string_view, const INodeDef *> users;  // null: more than one
  for (const Use &other : otherSide) {
    // emplace returns the entry that is already there, if any. A blob used by n1 and then n2
    // starts as n1 and becomes null; null equals no node, so it stays null. A node that names the
    // blob twice remains its single user.
    const INodeDef *&user = users.emplace(other.blob, other.node).first->second;
    if (user != other.node) user = nullptr;
  }
  for (const Use &use : uses) {
    const auto user = users.find(use.blob);
    // A node working in place does not close its own blob. Say conv writes x and relu reads and
    // writes x: x counts as an output through relu, since relu is its single reader, but not as an
    // input, since it has two writers.
    if (user == users.end() || user->second == use.node) names.push_back(use.blob);
  }
}

void removeRepeats(IGraph::Names &names) {
  std::set<std::string> seen;
  // The set is held by reference, so copies of the predicate made by remove_if share it. The first
  // of equal names stays: a, b, a becomes a, b.
  const auto repeated = [&](const std::string &name) { return !seen.insert(name).second; };
  names.erase(std::remove_if(names.begin(), names.end(), repeated), names.end());
}

}  // namespace

int32_t IGraph::linkBlobs() {
  Uses reads;
  Uses writes;
  for (const INodeDef *const node : m_running) {
    if (node->m_type == NodeTypePreproc) {
      // The first entries of both lists are compared next, so neither may be empty.
      if (node->m_bottom.empty() || node->m_top.empty()) {
        ALG_LOG_ERR("%s\n", "!node->m_bottom.empty() && !node->m_top.empty()");
        return node->noteFault(node->m_bottom.empty() ? "bottom" : "top", "must name one blob");
      }
      if (node->m_bottom[0] == node->m_top[0]) continue;  // works in place: the blob comes from outside all the same
    }
    for (const std::string &blob : node->m_bottom) {
      reads.push_back({blob, node});
      // emplace keeps an existing entry, and the nodes come in the order of the description, so
      // the first reader of a blob stays.
      m_consumers.emplace(blob, node->m_name);
    }
    for (const std::string &blob : node->m_top) {
      writes.push_back({blob, node});
      m_producers.emplace(blob, node->m_name);
    }
    if (node->m_type == NodeTypeSplit) {
      // The blobs of a split node count as outputs even when other nodes read them. addOpenEnds
      // may add the same names again, hence removeRepeats below.
      m_output_blob_names.insert(m_output_blob_names.end(), node->m_top.begin(), node->m_top.end());
    }
  }
  // Waits for the whole loop, as a blob is open only if no later node uses it either.
  addOpenEnds(m_output_blob_names, writes, reads);
  addOpenEnds(m_input_blob_names, reads, writes);
  removeRepeats(m_output_blob_names);
  removeRepeats(m_input_blob_names);
  return KEPO_GRV_SOK;
}

IGraph::Names IGraph::get_node_names() const {
  Names names;
  for (const INodeDef *const node : m_running) names.push_back(node->m_name);
  return names;
}

INodeDef *IGraph::get_node_def(const std::string &node_name) const {
  const auto found = m_node_defs.find(node_name);
  return found == m_node_defs.end() ? nullptr : found->second;
}

std::string IGraph::get_node_name_by_blob(const std::string &blob_name, bool consumer, bool exact) const {
  const auto find = [](const BlobUsers &users, const std::string &name) {
    const auto found = users.find(name);
    return found == users.end() ? std::string() : found->second;
  };
  if (!exact) {
    // An inserted transpose node hides the model's own one. With none recorded for the blob the
    // lookup falls through to the model's links.
    std::string inserted = find(consumer ? m_inserted_consumers : m_inserted_producers, blob_name);
    if (!inserted.empty()) return inserted;
  }
  return find(consumer ? m_consumers : m_producers, blob_name);
}

void IGraph::record_in(const std::string &blob_name, const std::string &node_name) {
  // The first record for a blob holds; a later one is ignored until forgetInserted.
  m_inserted_consumers.emplace(blob_name, node_name);
}
void IGraph::record_out(const std::string &blob_name, const std::string &node_name) {
  m_inserted_producers.emplace(blob_name, node_name);
}
void IGraph::forgetInserted() {
  m_inserted_consumers.clear();
  m_inserted_producers.clear();
}

IGraph::Names IGraph::get_node_names_by_type(const std::string &type_name) const {
  const NodeType type = findNodeType(type_name);
  // Constants are not in m_running, so the loop below would miss them.
  if (type == NodeTypeConstants) return m_constants_names;
  Names names;
  for (const INodeDef *const node : m_running) {
    if (node->m_type == type) names.push_back(node->m_name);
  }
  return names;
}

int32_t IGraph::get_node_value(const std::string &node_name, const char *value_key, node_value_t *value) {
  // A definition points into the parser's document, so without a parser no value can be read.
  if (!m_parser) {
    printf("m_pmodel is null \n");
    return -1;
  }
  INodeDef *const node = get_node_def(node_name);
  if (!node) {
    printf("can't get this node. node name: %s\n", node_name.c_str());
    return -1;
  }
  if (node->m_type != NodeTypeConstants) {
    printf("unsupport get this node value. now only support Constants node.\n");
    return -1;
  }
  return node->get_nodedef_value(value_key, value);
}

IGraph::Names IGraph::neighbours(const std::string &node_name, NodeType type, Neighbours side) const {
  Names names;
  for (const INodeDef *const node : (m_topology.*side)(get_node_def(node_name))) {
    if (type == NodeTypeInvaild || node->m_type == type) names.push_back(node->m_name);
  }
  return names;
}

// Depth first.
IGraph::Names IGraph::search(const std::string &node_name, NodeType type, Neighbours side,
                             const std::vector<NodeType> &stop) const {
  // One step on the way from the start: the neighbours found there and the next to look at. A
  // stack of these replaces recursion, so a deep net does not use up the call stack.
  struct Level {
    CDSGraph::NodeDefs nodes;
    size_t next;
  };
  const INodeDef *const start = get_node_def(node_name);
  // The start counts as seen, so a way that leads back to it ends there and does not report it.
  std::set<const INodeDef *> seen{start};
  std::vector<Level> levels{{(m_topology.*side)(start), 0}};
  Names names;
  while (!levels.empty()) {
    Level &level = levels.back();
    const INodeDef *const node = level.next < level.nodes.size() ? level.nodes[level.next++] : nullptr;
    if (!node) {
      levels.pop_back();
    } else if (std::count(stop.begin(), stop.end(), node->m_type) != 0 || !seen.insert(node).second) {
      // The stop test comes before the type test, so a node of a stop kind is not reported even if
      // it is the kind sought. The seen test cuts off a node reached by a second way.
      continue;
    } else if (node->m_type == type) {
      // A match is not followed further, which makes it the nearest: from start to A to B, both of
      // the kind sought, only A is named.
      names.push_back(node->m_name);
    } else {
      // Growing the vector may move its elements, so level must not be used after this.
      levels.push_back({(m_topology.*side)(node), 0});
    }
  }
  return names;
}

IGraph::Names IGraph::get_prev_nodes(const std::string &node_name, NodeType type) const {
  return neighbours(node_name, type, &CDSGraph::get_prev_nodes);
}
IGraph::Names IGraph::get_next_nodes(const std::string &node_name, NodeType type) const {
  return neighbours(node_name, type, &CDSGraph::get_next_nodes);
}
IGraph::Names IGraph::get_upstream_nodes(const std::string &node_name, NodeType type,
                                         const std::vector<NodeType> &stop) const {
  return search(node_name, type, &CDSGraph::get_prev_nodes, stop);
}
IGraph::Names IGraph::get_downstream_nodes(const std::string &node_name, NodeType type) const {
  return search(node_name, type, &CDSGraph::get_next_nodes, {});
}

void IGraph::print() const {
  // A comma follows each name, the last one too.
  const auto printNames = [](const char *label, const Names &names) {
    printf("%s", label);
    for (const std::string &name : names) printf("%s,", name.c_str());
    printf("\n");
  };
  printf("\n===============%s================\n", m_graph_name.c_str());
  printNames("nodes\t\t:", get_node_names());
  printNames("bottom blobs\t:", m_input_blob_names);
  printNames("top blobs\t:", m_output_blob_names);
  for (const INodeDef *const node : m_running) {
    node->dump_params();
    node->dump_kind_params();
  }
}

}  // namespace KEPO::GRV
