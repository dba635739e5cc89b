// Commands to a net and its nodes.
#include "graph/src/utils/log.h"

#include "graph/src/core/NetDebug.h"
#include "graph/src/core/NetRecords.h"
#include "graph/src/core/NetSerial.h"

namespace KEPO::GRV {

// A null name addresses the net itself. The debug matrix command is answered here instead of by
// the node, because its matrices are filled by the net before the node runs.
int32_t CSerialNet::control(const char *node_name, uint32_t command, void *param) {
  if (!node_name) return controlNet(command, param);
  INode *const node = nodeNamed(node_name);
  if (!node) {
    ALG_LOG_ERR("error node_name:%s  can't find it\n", node_name);
    return -1;
  }
  if (command != GRV_NODE_GET_DEBUG_BOTTOM_MATRIX) return node->control(command, param);
  return control_get_debug_bottom_matrix(*node, static_cast<grv_debug_bottom_list_t *>(param));
}

// The command alone decides what param is cast to, so the caller must pass the record that belongs
// to the command.
int32_t CSerialNet::controlNet(uint32_t command, void *param) {
  switch (command) {
    case KEPO_GRV_NODE_GET_MEMINFO:
      return getMemInfo(static_cast<kepo_grv_meminfo_t *>(param));
    case KEPO_GRV_NODE_GET_PERFINFO:
      return getPerfInfo(static_cast<kepo_grv_perfinfo_t *>(param));
    case KEPO_GRV_NODE_SET_PERF_SWITCH:
      return setPerfSwitch(static_cast<kepo_grv_perf_switch_t *>(param));
    case KEPO_GRV_NODE_SET_DUMP_SWITCH:
      return setDumpSwitch(static_cast<kepo_grv_dump_switch_t *>(param));
    case NODE_CMD_NET_GET_NAME:
      return getName(static_cast<infer_name_type_t *>(param));
    case NODE_CMD_NET_IS_PREPROC_INPUT:
      return isPreprocInput(static_cast<infer_name_type_t *>(param));
    case NODE_CMD_NET_CHECK_SIZES:
      return checkSizes();
    default:
      ALG_LOG_ERR("Unsupport cmd:0x%x for null name\n", command);
      return -1;
  }
}

// Switching off keeps the other settings for the next time. Switching on replaces format and
// direction without condition, while a count of 0, a null path or a null tag keeps the earlier
// value.
int32_t CSerialNet::setDumpSwitch(const kepo_grv_dump_switch_t *pParam) {
  GRV_CHECK_NOT_NULL(pParam);
  m_dumps.node_dump_switch = pParam->on != 0;
  if (!pParam->on) return KEPO_GRV_SOK;
  if (pParam->count != 0) m_dumps.dump_count = pParam->count;
  if (pParam->path) m_dump_path = pParam->path;
  if (pParam->tag) m_dumps.dump_tag = pParam->tag;
  m_dumps.dump_format = pParam->format;
  m_dumps.dump_direction = pParam->direction;
  return KEPO_GRV_SOK;
}

// The record is cleared first, so nothing of the caller's earlier content is left beside the name.
int32_t CSerialNet::getName(infer_name_type_t *pParam) const {
  GRV_CHECK_NOT_NULL(pParam);
  *pParam = {};
  setText(pParam->name, m_name);
  return KEPO_GRV_SOK;
}

int32_t CSerialNet::isPreprocInput(infer_name_type_t *pParam) const {
  GRV_CHECK_NOT_NULL(pParam);
  const auto reads = [&](const Step &step) { return contains(step.node->m_bottom_name, textOf(pParam->name)); };
  // True when exactly one step reads the blob and that step is a pre-processing node; two readers
  // give false even if both are. The count comes first so that the search after it is sure to find
  // a step to look into.
  pParam->value = std::count_if(m_steps.begin(), m_steps.end(), reads) == 1 &&
                  std::find_if(m_steps.begin(), m_steps.end(), reads)->node->m_type == NodeTypePreproc;
  return KEPO_GRV_SOK;
}

// Stops at the first node whose sizes don't fit; a net without steps fits.
int32_t CSerialNet::checkSizes() const {
  const auto fits = [](const Step &step) { return step.node->check_sizes() == KEPO_GRV_SOK; };
  return std::all_of(m_steps.begin(), m_steps.end(), fits) ? KEPO_GRV_SOK : -1;
}

}  // namespace KEPO::GRV
