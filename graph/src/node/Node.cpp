/*
 * Holds what nodes of different kinds share: names and type taken from the definition, lookups of
 * blobs in the workspace, agreement on a batch, and the report of memory. Lookups pass the node's
 * own name beside the blob's, because the workspace answers per node. A derived class publishes
 * its tops with publish_matrix, fetches its bottoms with matrix_of, and passes commands it does
 * not know to control here.
 */
#include "graph/src/utils/log.h"

#include "graph/include/inner/node/Node.h"

#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "graph/include/inner/core/Workspace.h"
#include "graph/src/core/NodeDef.h"
#include "graph/src/node/NodeSupport.h"
#include "graph/src/utils/Env.h"

namespace KEPO::GRV {

// Both the definition and the workspace are dereferenced in this list, so neither may be null.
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

namespace {

// The number of images or rows that a blob has for a node, or -1.
int32_t batchOf(CWorkspace &workspace, const std::string &blob_name, const std::string &node_name) {
  // Images are asked for only when this node has no matrix under the name.
  const Buffer *const buffer = workspace.find_buffer(blob_name);
  if (const kepo_matrix_t syncMatrix = buffer ? buffer->matrixOf(node_name) : nullptr) {
    GRV_CHECK(KEPO_Matrix_Is_Valid(syncMatrix));
    // Only active entries count: a matrix with room for 8 of which 3 are active gives 3.
    const std::optional<ActiveBatch> batch = activeBatch(syncMatrix);
    GRV_CHECK_TEXT(batch, "s32Ret == 0");
    return batch->length;
  }
  const std::vector<kepo_image_t> *const images = workspace.get_buffer_image(blob_name, node_name);
  GRV_CHECK_TEXT(images, "((s32Ret) == (0))");
  for (const kepo_image_t image : *images) {
    GRV_CHECK_TEXT(KEPO_Image_Is_Valid(image) == 1, "KEPO_Image_Is_Valid(syncImages[j])");
  }
  return static_cast<int32_t>(images->size());
}

}  // namespace

// Checked bottoms must agree: 4 and 4 give 4, while 4 and 2 give -1. A bottom in m_bottom_no_check
// may differ, and its count is returned only if no checked bottom exists. Without bottoms the
// result is -1.
int32_t INode::get_bottom_batch() const {
  int32_t batch = -1;
  int32_t unchecked = -1;
  for (const std::string &name : m_bottom_name) {
    const int32_t count = batchOf(*m_workspace, name, m_name);
    if (count < 0) return -1;
    if (m_bottom_no_check.count(name) != 0) {
      unchecked = count;
      continue;
    }
    if (batch >= 0 && count != batch) {
      ALG_LOG_ERR("verify the ndim failed(preN:%d, current bottom(%s):%d!!! please make sure bottom 's ndim is equal\n",
                  batch, name.c_str(), count);
      return -1;
    }
    batch = count;
  }
  return batch >= 0 ? batch : unchecked;
}

int32_t INode::control(uint32_t command, void *param) {
  GRV_CHECK_NOT_NULL(param);
  if (command == KEPO_GRV_NODE_GET_MEMINFO) return get_meminfo(param);
  ALG_LOG_ERR("unsupport cmd : %d\n", static_cast<int32_t>(command));
  return -1;
}

int32_t INode::take_utils_handle() {
  m_hUtils = m_workspace->utilsHandle();
  GRV_CHECK_TEXT(m_hUtils, "Please create algtuils handle first");
  return KEPO_GRV_SOK;
}

const Buffer *INode::buffer_of(const std::string &blob_name) const {
  const Buffer *const buffer = m_workspace->get_buffer(blob_name);
  if (!buffer) ALG_LOG_ERR("get_buffer_info %s 's buff is null\n", blob_name.c_str());
  return buffer;
}

kepo_matrix_t INode::matrix_of(const std::string &blob_name) const {
  kepo_matrix_t matrix = nullptr;
  return m_workspace->get_buffer_matrix(blob_name, m_name, matrix) == KEPO_GRV_SOK ? matrix : nullptr;
}

kepo_matrix_t INode::find_matrix(const std::string &blob_name) const {
  const Buffer *const buffer = m_workspace->find_buffer(blob_name);
  return buffer ? buffer->matrixOf(m_name) : nullptr;
}

// A null matrix is refused before the workspace is touched, so a caller may pass on the result of
// a creation without testing it.
int32_t INode::publish_matrix(const std::string &blob_name, kepo_matrix_t matrix) const {
  const int32_t s32Ret = matrix ? m_workspace->set_buffer_matrix(blob_name, m_name, matrix) : -1;
  GRV_CHECK(s32Ret == KEPO_GRV_SOK);
  return KEPO_GRV_SOK;
}

// Reports the sums as last stored; a node that remakes its matrices has to update both fields
// itself.
int32_t INode::get_meminfo(void *param) const {
  GRV_CHECK_NOT_NULL(param);
  setMeminfo(*static_cast<kepo_grv_meminfo_t *>(param), m_host_mem_size, m_dev_mem_size);
  return KEPO_GRV_SOK;
}

}  // namespace KEPO::GRV
