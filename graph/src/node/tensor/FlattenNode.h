// Copies (n, c, h, w) into (n, c, h * w), for elements of four bytes. The top's matrix is that of the node which reads
// it, a network's input.
#pragma once

#include "graph/include/inner/node/Node.h"

namespace KEPO::GRV {

class CFlattenNode : public INode {
 public:
  CFlattenNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace);

  int32_t create() override;
  int32_t destroy() override { return 0; }
  int32_t run() override;

 private:
  int32_t check_shapes(kepo_matrix_t bottomMatrix, kepo_matrix_t topMatrix) const;

  const int32_t m_axis;
  const int32_t m_end_axis;
};

}  // namespace KEPO::GRV
