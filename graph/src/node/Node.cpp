#include "graph/src/utils/log.h"

#include "graph/include/inner/node/Node.h"

#include "graph/include/inner/core/Workspace.h"
#include "graph/src/core/NodeDef.h"
#include "graph/src/utils/Env.h"

namespace KEPO::GRV {

INode::INode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace)
    : m_node_def(node_def),
      m_graph(graph),
      m_context(context),
      m_workspace(workspace),
      m_hMem(workspace->memHandle()),
      m_type(node_def->m_type),
      m_name(node_def->m_name),
      m_bottom_name(node_def->m_bottom),
      m_top_name(node_def->m_top),
      m_print_params(get_env_node_print_params_switch() != 0) {}

int32_t INode::get_meminfo(void *param) const {
  GRV_CHECK_NOT_NULL(param);
  auto &info = *static_cast<kepo_grv_meminfo_t *>(param);
  info.host_mem_size = static_cast<uint32_t>(m_host_mem_size);
  info.dev_mem_size = static_cast<uint32_t>(m_dev_mem_size);
  info.host_mem_size_high = static_cast<uint32_t>(m_host_mem_size >> 32);
  info.dev_mem_size_high = static_cast<uint32_t>(m_dev_mem_size >> 32);
  return KEPO_GRV_SOK;
}

}  // namespace KEPO::GRV
