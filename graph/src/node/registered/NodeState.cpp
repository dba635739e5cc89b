/*
 * Keeps a node's own data behind the record's private_data and reads its parameters with a check
 * of their type. A kind's parsing passes a state to keepState, its later functions get it back
 * through stateOf, and destroyState takes it out of the record and deletes it. The typed readers
 * go through paramOfType, which makes nullopt of a missing key and of a wrong type alike, so that
 * the caller can choose between a default and refuseParam.
 */
#include "graph/src/utils/log.h"

#include "graph/src/node/registered/NodeState.h"

#include "graph/src/core/NodeDef.h"

namespace KEPO::GRV {

// The first call fixes the memory handle, and later calls return the same object whatever record
// they bring. CRegisterNode sets memory_handle only after parsing, so parsing must not call this.
OwnedMatrices &NodeState::mats(const Share &share) {
  return m_mats ? *m_mats : m_mats.emplace(share.memory_handle);
}

void NodeState::reportMemory(Share &share, uint64_t list_bytes) {
  setMeminfo(share.meminfo, mats(share).hostBytes() + list_bytes, mats(share).deviceBytes());
}

int32_t keepState(Share &share, std::unique_ptr<NodeState> state) {
  // The record owns the state from here, and an earlier one would not be deleted. What is stored
  // is a NodeState pointer, the type to which stateOf and destroyState cast the void pointer back.
  share.private_data = state.release();
  return KEPO_GRV_SOK;
}

int32_t destroyState(Share *share) {
  // The exchange empties private_data first, so a second call finds null and does nothing. The
  // state itself is deleted on return, after its matrices.
  const std::unique_ptr<NodeState> state(static_cast<NodeState *>(std::exchange(share->private_data, nullptr)));
  GRV_CHECK_TEXT(!state || state->destroyMatrices() == 0, "KEPO_GRV_SOK == ret");
  return KEPO_GRV_SOK;
}

int32_t describeKind(Share *share, graph_register_node_param_t *param, const graph_register_node_param_t &kind) {
  GRV_CHECK_NOT_NULL(share);
  GRV_CHECK_NOT_NULL(param);
  *share = {};
  *param = kind;
  return KEPO_GRV_SOK;
}

std::optional<node_value_t> paramOf(const Share &share, const char *key) {
  node_value_t value{};
  if (share.get_param_value(share.node_def, key, &value) != KEPO_GRV_SOK) return std::nullopt;
  return value;
}

namespace {

// An empty list is one of any type.
std::optional<node_value_t> paramOfType(const Share &share, const char *key, uint32_t type) {
  std::optional<node_value_t> value = paramOf(share, key);
  // A list without entries shows no type of its own. Stored as integers with count 0, it also
  // passes for floats, and floatsParam then returns an empty vector instead of nullopt.
  const bool isEmptyList = value && value->type == KEPO_ValueArrayInt && value->count == 0;
  if (value && value->type != type && !(isEmptyList && type == KEPO_ValueArrayFloat)) value.reset();
  if (yra::keyReads) {
    // The cast holds only while node_def points to a CRegisterNodeDef. The key brings its own
    // slash, so "/ratio" is noted as "param/ratio", and a value of the wrong type is noted as not
    // found.
    const std::string &node = static_cast<const CRegisterNodeDef *>(share.node_def)->m_name;
    yra::noteKeyRead(node.c_str(), (std::string("param") + key).c_str(), value.has_value());
  }
  return value;
}

}  // namespace

std::optional<int32_t> intParam(const Share &share, const char *key) {
  const std::optional<node_value_t> value = paramOfType(share, key, KEPO_ValueInt);
  if (!value) return std::nullopt;
  return value->data.i32;
}

std::optional<float> floatParam(const Share &share, const char *key) {
  const std::optional<node_value_t> value = paramOfType(share, key, KEPO_ValueFloat);
  if (!value) return std::nullopt;
  return value->data.f32;
}

std::optional<std::vector<int32_t>> intsParam(const Share &share, const char *key) {
  const std::optional<node_value_t> value = paramOfType(share, key, KEPO_ValueArrayInt);
  if (!value) return std::nullopt;
  return std::vector<int32_t>(value->data.ints, value->data.ints + value->count);
}

std::optional<std::vector<float>> floatsParam(const Share &share, const char *key) {
  const std::optional<node_value_t> value = paramOfType(share, key, KEPO_ValueArrayFloat);
  if (!value) return std::nullopt;
  return std::vector<float>(value->data.floats, value->data.floats + value->count);
}

int32_t refuseParam(const char *key) {
  ALG_LOG_ERR("get_param_value %s failed!!!!!!\n", key);
  return -1;
}

int32_t requireInt(const Share &share, const char *key, int32_t &value) {
  const std::optional<int32_t> given = intParam(share, key);
  if (!given) return refuseParam(key);
  value = *given;
  return KEPO_GRV_SOK;
}

// The first input sets the number and the others must match it: lengths 8, 8, 6 stop at input 2
// with -1. Without inputs the result is -1 too.
int32_t get_bottom_batch(const Share &share) {
  int32_t batch = -1;
  for (int32_t i = 0; i < share.input_num; ++i) {
    const std::optional<ActiveBatch> active = activeBatch(share.input_blob[i]);
    GRV_CHECK_TEXT(active, "s32Ret == 0");
    if (i > 0 && active->length != batch) {
      ALG_LOG_ERR("verify the ndim failed(preN:%d, current bottom(%d):%d!!! please make sure bottom 's ndim is equal\n",
                  batch, i, active->length);
      return -1;
    }
    batch = active->length;
  }
  return batch;
}

}  // namespace KEPO::GRV
