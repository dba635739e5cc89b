// What the library's own registered nodes share: the state behind a record's private_data, and readers of parameters.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "graph/include/register_node.h"
#include "graph/src/node/NodeSupport.h"

namespace KEPO::GRV {

using Share = register_node_share_t;

// A kind derives its state from this. NodeParse makes it and hands it to keepState; destroyState ends it.
class NodeState {
 public:
  virtual ~NodeState() = default;

  // The matrices that the node has made. There is no memory for them before create.
  OwnedMatrices &mats(const Share &share);
  // Writes the record's meminfo: the matrices by where they lie, and so many bytes of lists.
  void reportMemory(Share &share, uint64_t list_bytes = 0);
  int32_t destroyMatrices() { return m_mats ? m_mats->destroy() : 0; }

  int32_t create_count = 0;

 private:
  std::optional<OwnedMatrices> m_mats;
};

int32_t keepState(Share &share, std::unique_ptr<NodeState> state);  // 0
// A descriptor's destroy, for all kinds.
int32_t destroyState(Share *share);

template <class State>
State &stateOf(const Share &share) {
  return static_cast<State &>(*static_cast<NodeState *>(share.private_data));
}

// The body of a kind's ..._Register.
int32_t describeKind(Share *share, graph_register_node_param_t *param, const graph_register_node_param_t &kind);

// Nothing when the key is missing or has another type. They log nothing.
std::optional<node_value_t> paramOf(const Share &share, const char *key);
std::optional<int32_t> intParam(const Share &share, const char *key);
std::optional<float> floatParam(const Share &share, const char *key);
std::optional<std::vector<int32_t>> intsParam(const Share &share, const char *key);
std::optional<std::vector<float>> floatsParam(const Share &share, const char *key);

// Logs that a key cannot be used, and returns -1.
int32_t refuseParam(const char *key);
// Reads one that must be there. 0, or as refuseParam.
int32_t requireInt(const Share &share, const char *key, int32_t &value);

// The number of active entries that all inputs have; -1, with the reason in the log, when they differ.
int32_t get_bottom_batch(const Share &share);

}  // namespace KEPO::GRV
