/*
 * Permutes the axes of a four-dimensional matrix through the utility library. The order is checked
 * and copied once in create; the top is made there if the bottom already has a matrix, and
 * otherwise in the first run. A top that exists is kept, whoever made it, so run compares the
 * types again before it transposes.
 */
#include "graph/src/utils/log.h"

#include "graph/src/node/tensor/PermuteNode.h"

#include "algutils/include/zqyra_alg_utils.h"
#include "graph/src/core/NodeDef.h"

namespace KEPO::GRV {

CPermuteNode::CPermuteNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace)
    : INode(node_def, graph, context, workspace),
      m_order(static_cast<const CPermuteNodeDef *>(node_def)->m_order),
      m_owned_mats(m_hMem) {}

int32_t CPermuteNode::create() {
  static constexpr int32_t kAxes[] = {0, 1, 2, 3};
  GRV_CHECK(m_bottom_name.size() == 1);
  GRV_CHECK(m_top_name.size() == 1);
  // The length must be checked first: is_permutation reads as many elements of kAxes as the order
  // has.
  GRV_CHECK(4 == m_order.size());
  GRV_CHECK_TEXT(std::is_permutation(m_order.begin(), m_order.end(), kAxes), "order must name each of the axes 0 to 3");
  if (take_utils_handle() != KEPO_GRV_SOK) return -1;
  std::copy(m_order.begin(), m_order.end(), m_axis);
  // A matrix that the caller brings is not there yet. Then the first run makes the top.
  const kepo_matrix_t bottomMatrix = find_matrix(m_bottom_name[0]);
  return bottomMatrix ? provide_top(bottomMatrix) : KEPO_GRV_SOK;
}

// Makes the top, unless its blob has a matrix already.
int32_t CPermuteNode::provide_top(kepo_matrix_t bottomMatrix) {
  GRV_CHECK(KEPO_Matrix_Ndims(bottomMatrix) == 4);
  if (find_matrix(m_top_name[0])) return KEPO_GRV_SOK;
  int32_t sizes[4];
  // Bottom (2, 3, 4, 5) with order {0, 2, 3, 1} gives a top of (2, 4, 5, 3).
  for (int i = 0; i < 4; ++i) sizes[i] = KEPO_Matrix_Size(bottomMatrix, m_order[i]);
  const kepo_matrix_t topMatrix = m_owned_mats.create(4, sizes, KEPO_Matrix_Type(bottomMatrix));
  m_host_mem_size = m_dev_mem_size = m_owned_mats.bytes();
  return publish_matrix(m_top_name[0], topMatrix);
}

int32_t CPermuteNode::destroy() {
  m_hUtils = nullptr;
  GRV_CHECK_TEXT(m_owned_mats.destroy() == 0, "KEPO_GRV_SOK == ret");
  return KEPO_GRV_SOK;
}

int32_t CPermuteNode::run() {
  const int32_t batch = get_bottom_batch();
  GRV_CHECK_TEXT(batch >= 0, "get_bottom_ndim Failed.");
  const kepo_matrix_t bottomMatrix = matrix_of(m_bottom_name[0]);
  GRV_CHECK(KEPO_Matrix_Is_Valid(bottomMatrix));
  // Once axis 0 moves, the images no longer lie along the top's first axis, so a partly filled
  // batch is refused. With 5 active images of 8, only an order that keeps axis 0 in place is
  // accepted.
  if (m_axis[0] != 0 && KEPO_Matrix_Size(bottomMatrix, 0) != batch) {
    ALG_LOG_ERR("when m_axis[0]:%d != 0    size[0]:%d need = active size[0]:%d\n", m_axis[0],
                KEPO_Matrix_Size(bottomMatrix, 0), batch);
    return -1;
  }
  // Does no more than check the dimensions once the top has a matrix.
  if (provide_top(bottomMatrix) != KEPO_GRV_SOK) return -1;
  kepo_matrix_t topMatrix = matrix_of(m_top_name[0]);
  GRV_CHECK(KEPO_Matrix_Is_Valid(topMatrix));
  if (KEPO_Matrix_Type(bottomMatrix) != KEPO_Matrix_Type(topMatrix)) {
    ALG_LOG_ERR("bottomMatrixType:%d !=  topMatrixType:%d\n", KEPO_Matrix_Type(bottomMatrix),
                KEPO_Matrix_Type(topMatrix));
    return -1;
  }
  // The operation sets the top's active ranges, from 0 on.
  const int status = ZQYRA_ALG_Utils_TransPose(m_hUtils, &bottomMatrix, 1, &topMatrix, m_axis);
  GRV_CHECK_TEXT(status >= 0, "ALG_Utils_TransPose error");
  return KEPO_GRV_SOK;
}

}  // namespace KEPO::GRV
