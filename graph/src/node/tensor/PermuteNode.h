// Reorders the four axes of its bottom, whose elements must have four bytes: axis i of the top is axis order[i].
#pragma once

#include "graph/include/inner/node/Node.h"
#include "graph/src/node/NodeSupport.h"

namespace KEPO::GRV {

class CPermuteNode : public INode {
 public:
  CPermuteNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace);

  int32_t create() override;
  int32_t destroy() override;
  int32_t run() override;

 private:
  int32_t provide_top(kepo_matrix_t bottomMatrix);

  const std::vector<int32_t> m_order;
  uint32_t m_axis[4] = {};
  OwnedMatrices m_owned_mats;
};

}  // namespace KEPO::GRV
