/*
 * Stands between the caller's matrices and the network's, on either the input or the output side,
 * as m_output_side tells. The caller's side of a blob is published under the blob's name plus a
 * marker, either as the same matrix or as a copy in another type. The types arrive through control
 * and must be set before create, which reads them to choose between the two modes. Each run then
 * goes through the lists that create built: from the marked name to the network on the input side,
 * and the other way round on the output side.
 */
#include "graph/src/utils/log.h"

#include "graph/src/node/tensor/TransposeNode.h"

#include "algutils/include/kepo_matrix.h"
#include "graph/include/inner/core/Workspace.h"
#include "graph/src/core/Graph.h"

namespace KEPO::GRV {

// The entries made here also decide which names control accepts, as set_types and set_input_matrix
// refuse a name that has none. A type of -1 means that none was set.
CTransposeNode::CTransposeNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace)
    : INode(node_def, graph, context, workspace), m_inner_marker(graph->transpose_suffix), m_owned_mats(m_hMem) {
  for (const std::string &name : m_bottom_name) {
    m_map_infer_bottom_matrix_type[name] = -1;
    m_map_infer_json_bottom_data_type[name] = -1;
    m_map_infer_json_top_data_type[name] = -1;
    m_map_input_matrix_set[name] = false;
  }
}

int32_t CTransposeNode::create() {
  if (take_utils_handle() != KEPO_GRV_SOK) return -1;
  GRV_CHECK_TEXT(m_name.find(m_inner_marker) != std::string::npos, "transpose node can't support admin set");
  if (m_top_name.size() != m_bottom_name.size()) {
    ALG_LOG_ERR(" m_top_name.size():%lu can't != m_bottom_name.size():%lu\n", m_top_name.size(), m_bottom_name.size());
    return -1;
  }
  // publish appends to both lists, and run uses position i in them for blob i. Without the
  // clearing, a second create would leave old entries in front and shift the pairs.
  m_convert_mode.clear();
  m_inner_names.clear();
  for (size_t i = 0; i < m_bottom_name.size(); ++i) {
    if ((m_output_side ? create_output(i) : create_input(i)) != KEPO_GRV_SOK) return -1;
  }
  m_created = 1;
  return KEPO_GRV_SOK;
}

// Three outcomes: a copy in the declared type if that differs from the matrix, a 32F copy if the
// channels come last, and otherwise the network's own matrix under the marked name.
int32_t CTransposeNode::create_output(size_t index) {
  const std::string &top = m_top_name[index];
  const Buffer *const buffer = buffer_of(m_bottom_name[index]);
  GRV_CHECK_TEXT(buffer, "0 == s32Ret");
  const kepo_matrix_t matrix1 = buffer->matrixOf({});
  GRV_CHECK(KEPO_Matrix_Is_Valid(matrix1));

  const auto type = static_cast<int32_t>(KEPO_Matrix_Type(matrix1));
  // emplace keeps a type that was set before and enters -1 for a top that has no entry yet.
  const int32_t declared = m_map_infer_json_top_data_type.emplace(top, -1).first->second;
  if (declared != -1 && declared != type) {
    ALG_LOG_INFO("infer_json_top_data_type:%d != infer_top_matrix_type:%d \n", declared, type);
    return add_copy(top, matrix1, declared);
  }
  // Two-dimensional matrices skip the layout test and count as channels first, so they are shared
  // unless another type is declared.
  const Layout layout = KEPO_Matrix_Ndims(matrix1) == 2 ? Layout::channelsFirst : layoutOf(matrix1);
  GRV_CHECK_TEXT(layout != Layout::other, "transpose bottom matrix order only support n c h w    or    n h w c");
  if (layout == Layout::channelsLast) return add_copy(top, matrix1, KEPO_MATRIX_32F);
  if (publish(top, matrix1, SHARE) != KEPO_GRV_SOK) return -1;
  m_map_inner_name[top] = m_inner_names.back();
  return KEPO_GRV_SOK;
}

int32_t CTransposeNode::create_input(size_t index) {
  const std::string &top = m_top_name[index];
  const Buffer *const buffer = buffer_of(top);
  GRV_CHECK_TEXT(buffer, "0 == s32Ret");
  const kepo_matrix_t matrix1 = buffer->matrixOf({});
  GRV_CHECK(KEPO_Matrix_Is_Valid(matrix1));

  const int32_t declared = m_map_infer_json_bottom_data_type[top];
  const int32_t type = m_map_infer_bottom_matrix_type[top];
  // If neither type was set, both are -1 and the matrix is shared. This path leaves
  // m_map_inner_name alone, so get_inner_name doesn't find a shared input, whereas a shared output
  // is recorded.
  if (declared == type) {
    ALG_LOG_INFO("infer_json_bottom_data_type == infer_bottom_matrix_type:%d\n", declared);
    return publish(top, matrix1, SHARE);
  }
  ALG_LOG_INFO("infer_json_bottom_data_type:%d != infer_bottom_matrix_type:%d \n", declared, type);
  return add_copy(m_bottom_name[index], matrix1, declared);
}

// Relies on publish having just appended the marked name, which makes back() the name of this
// blob.
int32_t CTransposeNode::add_copy(const std::string &blob_name, kepo_matrix_t matrix, int32_t type) {
  if (publish(blob_name, m_owned_mats.createLike(matrix, type), CONVERT) != KEPO_GRV_SOK) return -1;
  m_map_inner_name[blob_name] = m_inner_names.back();
  return KEPO_GRV_SOK;
}

// Puts the caller's side of the next blob into the workspace.
int32_t CTransposeNode::publish(const std::string &blob_name, kepo_matrix_t matrix, ConvertMode mode) {
  const std::string inner_name = blob_name + m_inner_marker;
  // The lists grow only after the workspace has taken the matrix, and always together, so they
  // keep the same length when a blob fails.
  if (publish_matrix(inner_name, matrix) != KEPO_GRV_SOK) return -1;
  m_inner_names.push_back(inner_name);
  m_convert_mode.push_back(mode);
  // That side is worth a dump as soon as one of its blobs differs from the network's.
  int32_t &state = m_output_side ? m_output_name_state : m_input_name_state;
  // A 1 sticks until something else resets it: SHARE, CONVERT, SHARE gives -1, 1, 1.
  state = mode == CONVERT || state == 1 ? 1 : -1;
  return KEPO_GRV_SOK;
}

int32_t CTransposeNode::destroy() {
  const int32_t ret = m_owned_mats.destroy();
  GRV_CHECK(KEPO_GRV_SOK == ret);
  return KEPO_GRV_SOK;
}

int32_t CTransposeNode::run() {
  for (size_t i = 0; i < m_inner_names.size(); ++i) {
    // The flag comes from set_input_matrix. For such a blob neither the batch nor the data is
    // passed on, and create and destroy leave the flag set.
    if (!m_output_side && m_map_input_matrix_set[m_bottom_name[i]]) continue;
    const std::string &from = m_output_side ? m_bottom_name[i] : m_inner_names[i];
    const std::string &to = m_output_side ? m_inner_names[i] : m_top_name[i];
    if (pass_on(from, to, m_convert_mode[i]) != KEPO_GRV_SOK) return -1;
  }
  return KEPO_GRV_SOK;
}

// Looks both matrices up anew on each run instead of keeping those seen in create. The batch is
// passed on in both modes; only CONVERT goes on to move data.
int32_t CTransposeNode::pass_on(const std::string &from, const std::string &to, ConvertMode mode) {
  const Buffer *const bottom = buffer_of(from);
  const Buffer *const top = buffer_of(to);
  GRV_CHECK_TEXT(bottom && top, "0 == s32Ret");
  const kepo_matrix_t matrixBottom = bottom->matrixOf({});
  const kepo_matrix_t matrixTop = top->matrixOf({});
  GRV_CHECK(KEPO_Matrix_Is_Valid(matrixBottom));
  GRV_CHECK(KEPO_Matrix_Is_Valid(matrixTop));
  const int32_t s32Ret = followBatch(matrixTop, matrixBottom);
  GRV_CHECK(s32Ret == 0);
  if (mode == SHARE) return KEPO_GRV_SOK;
  GRV_CHECK_TEXT(m_converter.convert(m_hUtils, matrixBottom, matrixTop) == 0, "ALG_Utils_DataTypeConvert error");
  return KEPO_GRV_SOK;
}

int32_t CTransposeNode::control(uint32_t command, void *param) {
  GRV_CHECK_NOT_NULL(param);
// The macro turns the command and the map into text as well, so that set_types can name both in
// its error message.
#define SET_TYPES(command_name, types) \
  case command_name:                   \
    return set_types(param, #command_name, types, #types)
  switch (command) {
    SET_TYPES(NODE_CMD_INFER_SET_BOTTOM_DATA_NAME_AND_TYPE, m_map_infer_bottom_matrix_type);
    SET_TYPES(NODE_CMD_INFER_SET_NODE_NAME_AND_JSON_BOTTOM_DATA_TYPE, m_map_infer_json_bottom_data_type);
    SET_TYPES(NODE_CMD_INFER_SET_NODE_NAME_AND_JSON_TOP_DATA_TYPE, m_map_infer_json_top_data_type);
    case NODE_CMD_INFER_SET_INPUT_MATRIX:
      return set_input_matrix(*static_cast<const infer_set_input_matrix_t *>(param));
    case NODE_CMD_TRANSPOSE_GET_INNER_NAME:
      return get_inner_name(*static_cast<transpose_inner_name_t *>(param));
    case KEPO_GRV_NODE_GET_MEMINFO:
      return get_meminfo(param);
    // Unknown commands fail here and are not handed on to INode::control.
    default:
      ALG_LOG_ERR("unsupport cmd : 0x%x\n", command);
      return -1;
  }
#undef SET_TYPES
}

int32_t CTransposeNode::set_input_matrix(const infer_set_input_matrix_t &input) {
  ALG_LOG_INFO(
      "[%s] FYN_SetInputMatrix , when trig inner transpose , send NODE_CMD_INFER_SET_INPUT_MATRIX to inferenceNode\n",
      m_name.c_str());
  const std::string_view name = textOf(input.blob_name);
  const auto entry = m_map_input_matrix_set.find(name);
  if (entry == m_map_input_matrix_set.end()) {
    ALG_LOG_ERR(
        "transpose node control NODE_CMD_INFER_SET_INPUT_MATRIX failed, pParam->blob_name:%s is not in the map\n",
        std::string(name).c_str());
    return -1;
  }
  entry->second = true;
  return KEPO_GRV_SOK;
}

// Applies the records one by one. An unknown name ends the call with -1, but the records before it
// keep their new types. An empty list succeeds even without records, since the null check is
// inside the loop.
int32_t CTransposeNode::set_types(void *param, const char *command_name, Types &types, const char *types_name) {
  const auto &list = *static_cast<const infer_name_type_list_t *>(param);
  for (uint32_t i = 0; i < list.num; ++i) {
    GRV_CHECK_NOT_NULL(list.records);
    const std::string name(textOf(list.records[i].name));
    const auto entry = types.find(name);
    if (entry == types.end()) {
      ALG_LOG_ERR("[%s] %s failed can't match %s in %s\n", m_name.c_str(), command_name, name.c_str(), types_name);
      return -1;
    }
    entry->second = list.records[i].value;
  }
  return KEPO_GRV_SOK;
}

// The record's name is both question and answer: it is overwritten with the marked name if there
// is one and otherwise left as it was. The call succeeds either way, so the caller has to look at
// found.
int32_t CTransposeNode::get_inner_name(transpose_inner_name_t &record) const {
  const auto entry = m_map_inner_name.find(std::string(textOf(record.name)));
  record.found = entry != m_map_inner_name.end();
  if (record.found) answerText(record.name, sizeof record.name, entry->second);
  return KEPO_GRV_SOK;
}

}  // namespace KEPO::GRV
