// Turns the classes, boxes and scores of a DETR network's queries, its three bottoms, into rows of 64 bytes that begin
// with a zqyra_alg_utils_detr_result_t.
#pragma once

#include "algutils/include/records/network.h"
#include "graph/src/node/detection/BoxPostNode.h"

namespace KEPO::GRV {

class CDetrNodeDef;

class CDetrNode : public CBoxPostNode {
 public:
  CDetrNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace);

  int32_t control(uint32_t command, void *param) override;

 private:
  int32_t init_params() override;
  void print_runtime_params() const override;
  int32_t decode(Group group, kepo_matrix_t result) override;

  int32_t init_config_params();

  const CDetrNodeDef &m_def;
  zqyra_alg_utils_detr_config_tag m_config{};
};

}  // namespace KEPO::GRV
