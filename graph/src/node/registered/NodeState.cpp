#include "graph/src/utils/log.h"

#include "graph/src/node/registered/NodeState.h"

namespace KEPO::GRV {

OwnedMatrices &NodeState::mats(const Share &share) {
  return m_mats ? *m_mats : m_mats.emplace(share.memory_handle);
}

void NodeState::reportMemory(Share &share, uint64_t list_bytes) {
  setMeminfo(share.meminfo, mats(share).hostBytes() + list_bytes, mats(share).deviceBytes());
}

int32_t keepState(Share &share, std::unique_ptr<NodeState> state) {
  share.private_data = state.release();
  return KEPO_GRV_SOK;
}

int32_t destroyState(Share *share) {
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

std::optional<int32_t> intParam(const Share &share, const char *key) {
  const std::optional<node_value_t> value = paramOf(share, key);
  if (!value || value->type != KEPO_ValueInt) return std::nullopt;
  return value->data.i32;
}

std::optional<float> floatParam(const Share &share, const char *key) {
  const std::optional<node_value_t> value = paramOf(share, key);
  if (!value || value->type != KEPO_ValueFloat) return std::nullopt;
  return value->data.f32;
}

std::optional<std::vector<int32_t>> intsParam(const Share &share, const char *key) {
  const std::optional<node_value_t> value = paramOf(share, key);
  if (!value || value->type != KEPO_ValueArrayInt) return std::nullopt;
  return std::vector<int32_t>(value->data.ints, value->data.ints + value->count);
}

std::optional<std::vector<float>> floatsParam(const Share &share, const char *key) {
  const std::optional<node_value_t> value = paramOf(share, key);
  if (value && value->type == KEPO_ValueArrayInt && value->count == 0) return std::vector<float>();
  if (!value || value->type != KEPO_ValueArrayFloat) return std::nullopt;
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
