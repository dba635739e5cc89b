/*
 * Runs a node whose work is done by a table of registered functions, and moves matrices between
 * their record and the workspace. The constructor parses the parameters if need be and fills the
 * record; create takes matrices from the workspace, calls the functions until they report created,
 * and publishes what they made. Before a run or a control command for the functions, renew fetches
 * matrices that others have replaced. The record belongs to the node's definition and points into
 * the vectors of the two sides, so destroy clears it before they go.
 */
#include "graph/src/utils/log.h"

#include "graph/src/node/registered/RegisterNode.h"

#include <algorithm>
#include <cstring>

#include "algutils/include/kepo_matrix.h"
#include "graph/include/inner/core/Context.h"
#include "graph/include/inner/core/Workspace.h"
#include "graph/src/core/NodeDef.h"

namespace KEPO::GRV {

CRegisterNode::Side::Side(const std::vector<std::string> &blob_names, CWorkspace &workspace)
    : names(blob_names), known(blob_names.size()) {
  // A name that the workspace does not know gives a null buffer, which take and renew pass over.
  for (const std::string &name : names) buffers.push_back(workspace.find_buffer(name));
}

// As many as the functions ask for, who may have changed their number, but at least one for each name.
kepo_matrix_t *CRegisterNode::Side::allocate(int32_t num) {
  // With two names and a wish for three there are three slots, the last of which has no name and
  // is never published. The record keeps the returned pointer, so the vector must not be resized
  // afterwards.
  blobs.resize(std::max({size_t{1}, names.size(), static_cast<size_t>(std::max(num, 0))}));
  return blobs.data();
}

CRegisterNode::CRegisterNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace)
    : INode(node_def, graph, context, workspace),
      m_registerNodeParam(static_cast<CRegisterNodeDef *>(node_def)->m_register_node_param),
      m_inputs(m_bottom_name, *workspace),
      m_outputs(m_top_name, *workspace) {
  auto &definition = static_cast<CRegisterNodeDef &>(*node_def);
  register_node_share_t &share = definition.m_register_node_share;
  // A definition that was parsed before keeps its state, and a second parse would replace it.
  if (!share.private_data) {
    m_status = definition.parseParams();
    if (m_status != 0) return;
  }
  // input_num and output_num are read only after parsing, which may set them.
  share.input_blob = m_inputs.allocate(share.input_num);
  share.output_blob = m_outputs.allocate(share.output_num);
  share.platform_config = &context->m_platform_config;
  share.memory_handle = workspace->memHandle();
  share.utils_handle = workspace->utilsHandle();
  share.print_switch = m_print_params;
  // Set last, so after a failed parse destroy finds no record to clear.
  m_register_node_share = &share;
}

CRegisterNode::~CRegisterNode() {
  // The class is named because a destructor does not reach overrides of derived classes.
  CRegisterNode::destroy();
}

int32_t CRegisterNode::destroy() {
  if (!m_register_node_share) return KEPO_GRV_SOK;
  // Must run before the record is cleared, since the function finds its state through
  // private_data.
  m_registerNodeParam.destroy(m_register_node_share);
  *m_register_node_share = {};  // nothing of this engine stays in the definition
  m_register_node_share = nullptr;
  return KEPO_GRV_SOK;
}

// Takes the matrices that are missing from the workspace.
void CRegisterNode::take(Side &side) {
  for (size_t i = 0; i < side.names.size(); ++i) {
    if (!side.buffers[i] || side.blobs[i]) continue;
    // Noting the matrix in known as well marks it as the workspace's own, so publish does not hand
    // it back.
    side.blobs[i] = side.known[i] = side.buffers[i]->matrixOf(m_name);
  }
}

// Producers may have made other matrices since, or their first, also of the blobs that the node works on in place.
void CRegisterNode::renew() {
  for (size_t i = 0; i < m_inputs.names.size(); ++i) {
    const kepo_matrix_t matrix = m_inputs.buffers[i] ? m_inputs.buffers[i]->matrixOf(m_name) : nullptr;
    // If the workspace has none, the slot keeps its old matrix instead of becoming null.
    if (matrix) m_inputs.blobs[i] = m_inputs.known[i] = matrix;
  }
  for (size_t i = 0; i < m_outputs.names.size(); ++i) {
    const Buffer *const buffer = m_outputs.buffers[i];
    // Only an output whose buffer is also an input is renewed. The others keep the matrix they had
    // at create, where a float copy or similar may depend on it.
    const bool in_place = std::count(m_inputs.buffers.begin(), m_inputs.buffers.end(), buffer) != 0;
    if (!buffer || !in_place || buffer->matrixOf(m_name) == m_outputs.blobs[i]) continue;
    // Under its own name the node may have a copy that it only reads.
    m_outputs.blobs[i] = m_outputs.known[i] = buffer->matrixOf({});
  }
}

// Hands the functions' matrices to the workspace.
int32_t CRegisterNode::publish(Side &side, Which which) {
  for (size_t i = 0; i < side.names.size(); ++i) {
    const kepo_matrix_t matrix = side.blobs[i];
    // MISSING skips a matrix that the workspace already knows: if take found A and the functions
    // put B in the slot, only B is handed over. ALL hands over A too.
    if (!matrix || (matrix == side.known[i] && which == MISSING)) continue;
    GRV_CHECK_TEXT(KEPO_Matrix_Is_Valid(matrix) == 1, "ret == 0");
    if (m_workspace->set_buffer_matrix(side.names[i], m_name, matrix) != KEPO_GRV_SOK) return -1;
    // Noted only after success, so a matrix that was refused still counts as new.
    side.known[i] = matrix;
  }
  return KEPO_GRV_SOK;
}

int32_t CRegisterNode::create() {
  register_node_share_t &share = *m_register_node_share;
  share.batch_size = m_batch_size;
  take(m_inputs);
  take(m_outputs);
  // Once created is set the functions are not asked again, but slots are still filled and
  // published.
  if (share.created == 0 && m_registerNodeParam.create(&share) < 0) return -1;
  m_created = share.created != 0;
  // Runs for an unfinished create too, so matrices made early can already reach other nodes.
  return publish(m_inputs, MISSING) == KEPO_GRV_SOK ? publish(m_outputs, MISSING) : -1;
}

int32_t CRegisterNode::run() {
  register_node_share_t &share = *m_register_node_share;
  // The functions can change these numbers in the record. A negative one becomes huge in the cast
  // and so fails as well.
  if (static_cast<size_t>(share.input_num) != m_bottom_name.size() ||
      static_cast<size_t>(share.output_num) != m_top_name.size()) {
    ALG_LOG_ERR(
        "m_register_node_share->input_num:%d !=  m_bottom_name.size():%lu || m_register_node_share->output_num:%d != "
        "m_top_name.size():%lu\n",
        share.input_num, m_bottom_name.size(), share.output_num, m_top_name.size());
    return -1;
  }
  renew();
  return m_registerNodeParam.process(&share);
}

int32_t CRegisterNode::control(uint32_t command, void *param) {
  switch (command) {
    case KEPO_GRV_NODE_GET_MEMINFO:
      GRV_CHECK_NOT_NULL(param);
      // The caller must provide room for four uint32_t values, 16 bytes.
      memcpy(param, &m_register_node_share->meminfo, 4 * sizeof(uint32_t));
      return KEPO_GRV_SOK;
    case KEPO_GRV_NODE_INPUT_CHANGED:
      return updateInputs(param);
    default:
      renew();
      if (m_registerNodeParam.control) return forward(command, param);
      ALG_LOG_ERR("error (%s) m_registerNodeParam.control is null\n", m_name.c_str());
      return -1;
  }
}

int32_t CRegisterNode::forward(uint32_t command, void *param) {
  // The command and its parameter travel in the record, because the function receives nothing
  // else.
  m_register_node_share->cmd = command;
  m_register_node_share->control_param = param;
  return m_registerNodeParam.control(m_register_node_share);
}

int32_t CRegisterNode::updateInputs(void *param) {
  node_value_t alg_type{};
  // The key is required, and it must be a string before strcmp may read it.
  if (m_node_def->get_nodedef_value("/alg_type", &alg_type) != KEPO_GRV_SOK || alg_type.type != KEPO_ValueString) {
    return -1;
  }
  if (strcmp(alg_type.data.string, "matmul_with_yoloseg") != 0) {
    ALG_LOG_ERR("not support alg_type:%s\n", alg_type.data.string);
    return -1;
  }
  renew();
  // Unlike in control, a kind without this function is no error here, and its outputs are simply
  // published.
  if (m_registerNodeParam.control) {
    if (const int32_t status = forward(KEPO_GRV_NODE_INPUT_CHANGED, param)) {
      ALG_LOG_ERR("registerNodeParam.control failed, cmd is :%d\n", static_cast<int>(KEPO_GRV_NODE_INPUT_CHANGED));
      return status;
    }
  }
  // ALL, because the outputs must be announced again even where their handles are unchanged, which
  // MISSING would skip.
  return publish(m_outputs, ALL);
}

}  // namespace KEPO::GRV
