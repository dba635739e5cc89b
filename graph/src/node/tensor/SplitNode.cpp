#include "graph/src/utils/log.h"

#include "graph/src/node/tensor/SplitNode.h"

#include "algutils/include/kepo_matrix.h"
#include "graph/include/inner/core/Workspace.h"
#include "graph/src/core/Graph.h"
#include "graph/src/core/NodeDef.h"

namespace KEPO::GRV {

namespace {

bool isSameSize(kepo_matrix_t a, kepo_matrix_t b) {
  const int32_t ndims = KEPO_Matrix_Ndims(a);
  return KEPO_Matrix_Ndims(b) == ndims &&
         std::equal(KEPO_Matrix_Sizes(a), KEPO_Matrix_Sizes(a) + ndims, KEPO_Matrix_Sizes(b));
}

}  // namespace

CSplitNode::CSplitNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace)
    : INode(node_def, graph, context, workspace), m_copies(m_top_name.size()), m_owned_mats(m_hMem) {
  const std::vector<std::string> &types = static_cast<const CSplitNodeDef *>(node_def)->m_split_top_data_type;
  for (const std::string &type : types) split_top_data_type.push_back(convertStrToMatDt(type));
  if (types.size() == 1) split_top_data_type.resize(m_top_name.size(), int32_t{split_top_data_type[0]});
  if (types.size() > 1 && types.size() != m_top_name.size()) m_construct_ret = -1;
}

int32_t CSplitNode::create() {
  GRV_CHECK(KEPO_GRV_SOK == m_construct_ret);
  GRV_CHECK(m_bottom_name.size() == m_top_name.size());
  for (size_t i = 0; i < split_top_data_type.size(); ++i) {
    if (m_bottom_name[i] != m_top_name[i]) continue;
    ALG_LOG_ERR("[%d] m_bottom_name:%s can't == m_top_name\n", static_cast<int>(i), m_bottom_name[i].c_str());
    return -1;
  }
  const auto missing = [this](const std::string &bottom) { return !find_matrix(bottom); };
  if (std::any_of(m_bottom_name.begin(), m_bottom_name.end(), missing)) return KEPO_GRV_SOK;

  if (take_utils_handle() != KEPO_GRV_SOK) return -1;
  m_convert_flag.clear();
  for (size_t i = 0; i < m_top_name.size(); ++i) {
    m_convert_flag.push_back(needs_copy(i));
    if (bind(i) != KEPO_GRV_SOK) return -1;
  }
  m_created = 1;
  return KEPO_GRV_SOK;
}

bool CSplitNode::needs_copy(size_t index) const {
  if (m_top_name[index] == m_bottom_name[index]) return false;
  const kepo_matrix_t bottom = find_matrix(m_bottom_name[index]);
  if (!split_top_data_type.empty()) {
    const auto type = static_cast<int32_t>(KEPO_Matrix_Type(bottom));
    const auto i = static_cast<int>(index);
    ALG_LOG_INFO(" matrix type :  bottom matrix_type[%d]:%d split_top_data_type[%d]:%d MATRIX_32S_Q12:%d\n", i, type, i,
                 split_top_data_type[index], KEPO_MATRIX_32S_Q12);
    if (split_top_data_type[index] != type) return true;
  }
  // A network that was created while this node waited has put its input first, and the first is the one to fill.
  const kepo_matrix_t top = find_matrix(m_top_name[index]);
  return top && top != bottom;
}

// Makes the top show the bottom's present matrix, or a copy of its present size.
int32_t CSplitNode::bind(size_t index) {
  const std::string &top = m_top_name[index];
  const kepo_matrix_t bottom = matrix_of(m_bottom_name[index]);
  GRV_CHECK_TEXT(bottom, "KEPO_GRV_SOK == s32Ret");
  if (!m_convert_flag[index]) {
    if (top == m_bottom_name[index]) return KEPO_GRV_SOK;
    ALG_LOG_INFO("[%d] m_top_name[i]:%s m_bottom_name[i]:%s\n", static_cast<int>(index), top.c_str(),
                 m_bottom_name[index].c_str());
    return publish_matrix(top, bottom);
  }
  // A copy that still fits stays: a network behind may read it where it lies.
  if (m_copies[index] && isSameSize(m_copies[index], bottom)) return KEPO_GRV_SOK;
  const uint32_t type = split_top_data_type.empty() ? KEPO_Matrix_Type(bottom) : split_top_data_type[index];
  const kepo_matrix_t copy = m_owned_mats.createLike(bottom, type);
  if (publish_matrix(top, copy) != KEPO_GRV_SOK) return -1;
  m_owned_mats.drop(m_copies[index]);
  m_copies[index] = copy;
  return KEPO_GRV_SOK;
}

// Whether the detector that has made its top anew also makes this blob, or a node behind it does.
bool CSplitNode::comes_from(const std::string &detector_top, const std::string &blob) const {
  const std::string detector = m_graph->get_node_name_by_blob(detector_top, false, true);
  const std::string maker = m_graph->get_node_name_by_blob(blob, false, true);
  if (detector.empty() || maker.empty()) return false;
  const std::vector<std::string> above = m_graph->get_upstream_nodes(maker, m_graph->get_node_def(detector)->m_type);
  return maker == detector || std::count(above.begin(), above.end(), detector) != 0;
}

// Goes on behind a failure: no top may keep a matrix that its owner is about to destroy. The other bottoms are left
// alone: they may hold a matrix of the caller's by now, who tells nobody when that goes.
int32_t CSplitNode::update_input(const std::string &detector_top) {
  int32_t status = KEPO_GRV_SOK;
  for (size_t i = 0; i < m_convert_flag.size(); ++i) {
    if (comes_from(detector_top, m_bottom_name[i]) && bind(i) != KEPO_GRV_SOK) status = -1;
  }
  return status;
}

int32_t CSplitNode::destroy() {
  m_convert_flag.clear();
  GRV_CHECK_TEXT(m_owned_mats.destroy() == 0, "KEPO_GRV_SOK == ret");
  return KEPO_GRV_SOK;
}

int32_t CSplitNode::run() {
  for (size_t i = 0; i < m_convert_flag.size(); ++i) {
    if (m_convert_flag[i] && convert(i) != KEPO_GRV_SOK) return -1;
  }
  return KEPO_GRV_SOK;
}

int32_t CSplitNode::convert(size_t index) {
  const Buffer *const bottom = buffer_of(m_bottom_name[index]);
  const Buffer *const top = buffer_of(m_top_name[index]);
  GRV_CHECK_TEXT(bottom && top, "0 == s32Ret");
  const kepo_matrix_t matrixBottom = bottom->matrixOf({});
  const kepo_matrix_t matrixTop = top->matrixOf({});
  GRV_CHECK(KEPO_Matrix_Is_Valid(matrixBottom));
  GRV_CHECK(KEPO_Matrix_Is_Valid(matrixTop));
  GRV_CHECK_TEXT(followBatch(matrixTop, matrixBottom) == 0, "s32Ret == 0");
  GRV_CHECK_TEXT(m_converter.convert(m_hUtils, matrixBottom, matrixTop) == 0, "ALG_Utils_DataTypeConvert error");
  return KEPO_GRV_SOK;
}

int32_t CSplitNode::control(uint32_t command, void *param) {
  GRV_CHECK_NOT_NULL(param);
  if (command == KEPO_GRV_NODE_INPUT_CHANGED) return update_input(static_cast<const char *>(param));
  return INode::control(command, param);
}

}  // namespace KEPO::GRV
