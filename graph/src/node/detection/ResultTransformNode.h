// Rewrites the output of an SSD network, which has decoded its boxes itself, as rows of kepo_grv_transform_result_t.
#pragma once

#include "graph/include/inner/node/Node.h"
#include "graph/src/node/NodeSupport.h"

namespace KEPO::GRV {

class CResultTransformNode : public INode {
 public:
  CResultTransformNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace);

  int32_t create() override;
  int32_t destroy() override;
  int32_t run() override;

 private:
  int32_t provide_top(kepo_matrix_t bottomMat);
  int32_t transform_ssd();

  const std::string m_trans_type;
  OwnedMatrices m_owned_mats;
  kepo_matrix_t m_results = nullptr;
};

}  // namespace KEPO::GRV
