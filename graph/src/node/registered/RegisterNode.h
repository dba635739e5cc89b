// Runs a node made of plain functions.
#pragma once

#include <vector>

#include "graph/include/inner/core/Buffer.h"
#include "graph/include/inner/node/Node.h"
#include "graph/include/register_node.h"

namespace KEPO::GRV {

class CRegisterNode : public INode {
 public:
  CRegisterNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace);
  ~CRegisterNode() override;

  int32_t create() override;
  int32_t destroy() override;
  int32_t run() override;
  int32_t control(uint32_t command, void *param) override;

 private:
  // The bottoms or the tops. The functions may put in matrices of their own, which then go to the workspace.
  struct Side {
    Side(const std::vector<std::string> &blob_names, CWorkspace &workspace);
    kepo_matrix_t *allocate(int32_t num);

    const std::vector<std::string> &names;
    std::vector<const Buffer *> buffers;  // null for a blob that the workspace does not have
    std::vector<kepo_matrix_t> blobs;     // as the functions see them
    std::vector<kepo_matrix_t> known;     // as the workspace has them
  };
  enum Which { MISSING, ALL };

  void take(Side &side);
  void renew();
  int32_t publish(Side &side, Which which);
  int32_t updateInputs(void *param);
  int32_t forward(uint32_t command, void *param);

  const graph_register_node_param_t &m_registerNodeParam;
  Side m_inputs;
  Side m_outputs;
};

}  // namespace KEPO::GRV
