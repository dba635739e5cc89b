/*
 * Flattens the last two axes by copying each channel as one block of bytes. Axes are taken from
 * the node's definition and range-checked in create, while the matrices are looked up and their
 * shapes compared on each run, before the first byte is written. The top must exist already,
 * because this node doesn't make one.
 */
#include "graph/src/utils/log.h"

#include "graph/src/node/tensor/FlattenNode.h"

#include "algutils/include/kepo_access.h"
#include "graph/src/core/NodeDef.h"
#include "graph/src/node/NodeSupport.h"

namespace KEPO::GRV {

namespace {
constexpr int32_t kElementSize = 4;
}

CFlattenNode::CFlattenNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace)
    : INode(node_def, graph, context, workspace),
      m_axis(static_cast<const CFlattenNodeDef *>(node_def)->m_axis),
      m_end_axis(static_cast<const CFlattenNodeDef *>(node_def)->m_end_axis) {}

int32_t CFlattenNode::create() {
  GRV_CHECK(m_bottom_name.size() == 1);
  GRV_CHECK(m_top_name.size() == 1);
  // These ranges are wider than what run carries out: 1 and 2 pass here, but run accepts 2 and 3
  // alone.
  GRV_CHECK((m_axis > 0) && (m_axis < 3));
  GRV_CHECK((m_end_axis > m_axis) && (m_end_axis <= 3));
  return KEPO_GRV_SOK;
}

int32_t CFlattenNode::run() {
  const int32_t batch = get_bottom_batch();
  GRV_CHECK_TEXT(batch >= 0, "get_bottom_ndim Failed.");
  const kepo_matrix_t bottomMatrix = matrix_of(m_bottom_name[0]);
  GRV_CHECK_TEXT(bottomMatrix, "s32Ret == KEPO_GRV_SOK");
  const kepo_matrix_t topMatrix = matrix_of(m_top_name[0]);
  GRV_CHECK_TEXT(topMatrix, "s32Ret == KEPO_GRV_SOK");
  GRV_CHECK(KEPO_Matrix_Is_Valid(topMatrix));
  if (m_axis != 2 || m_end_axis != 3) {
    ALG_LOG_ERR("not support m_axis:%d m_end_axis:%d\n", m_axis, m_end_axis);
    return -1;
  }
  if (check_shapes(bottomMatrix, topMatrix) != KEPO_GRV_SOK) return -1;
  GRV_CHECK(batch <= KEPO_Matrix_Size(topMatrix, 0));

  // The active images of the bottom may begin behind 0, while the top is filled from 0. With a
  // start of 2 and a batch of 3, images 2, 3 and 4 land in 0, 1 and 2.
  const int32_t first = yra::activeRange(bottomMatrix, 0).start;
  const auto bottom = yra::readView<uint8_t>(bottomMatrix);
  const auto top = yra::writeView<uint8_t>(topMatrix);
  GRV_CHECK_TEXT(bottom && top && setActiveBatch(topMatrix, batch) == 0, "s32Ret == 0");
  // The views are of bytes, so the element count has to be scaled: channels of 2 x 5 have 10
  // elements, or 40 bytes.
  const size_t bytes = size_t{kElementSize} * top.size(2);
  for (int32_t b = 0; b < batch; ++b) {
    for (int32_t c = 0; c < top.size(1); ++c) memmove(top.at(b, c), bottom.at(first + b, c), bytes);
  }
  return KEPO_GRV_SOK;
}

int32_t CFlattenNode::check_shapes(kepo_matrix_t bottomMatrix, kepo_matrix_t topMatrix) const {
  GRV_CHECK(KEPO_Matrix_Ndims(bottomMatrix) == 4);
  GRV_CHECK(KEPO_Matrix_Ndims(topMatrix) == 3 || KEPO_Matrix_Ndims(topMatrix) == 4);
  const int32_t *const bottom = KEPO_Matrix_Sizes(bottomMatrix), *const top = KEPO_Matrix_Sizes(topMatrix);
  // The product is formed in 64 bits, so an overflow can't make unequal shapes look equal.
  if (bottom[1] != top[1] || int64_t{bottom[2]} * bottom[3] != top[2]) {
    ALG_LOG_ERR(
        "bottom_size1(%d) != top_size1(%d)    bottom_size2(%d) * bottom_size3(%d) != top_size2:%d   bottom <%d %d %d "
        "%d> top <%d %d %d> top_name %s\n",
        bottom[1], top[1], bottom[2], bottom[3], top[2], bottom[0], bottom[1], bottom[2], bottom[3], top[0], top[1],
        top[2], m_top_name[0].c_str());
    return -1;
  }
  // One memmove per channel is right only if its elements lie without gaps on both sides and have
  // the size that run multiplies by.
  for (const kepo_matrix_t matrix : {bottomMatrix, topMatrix}) {
    GRV_CHECK_TEXT(KEPO_Matrix_ElementSize(matrix) == kElementSize && denseElements(matrix, 2) == top[2],
                   "flatten needs elements of 4 bytes, and channels without gaps");
  }
  return KEPO_GRV_SOK;
}

}  // namespace KEPO::GRV
