// Turns the head of a vision-language detector into rows of zqyra_alg_utils_vl_fusion_head_result_t. The bottoms are
// the box regressions of five levels, then their centerness, then the logits of the prompt's tokens. Its runs fail
// until it has been told which tokens make a class (KEPO_GRV_NODE_VLFUSION_SET_CLASS_TOKEN_INDEX).
#pragma once

#include "algutils/include/records/network.h"
#include "graph/src/node/detection/BoxPostNode.h"

namespace KEPO::GRV {

class CVLFusionHeadNodeDef;

class CVLFusionHeadNode : public CBoxPostNode {
 public:
  CVLFusionHeadNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace);

  int32_t control(uint32_t command, void *param) override;

 private:
  static constexpr int32_t kLevels = 5;

  int32_t init_params() override;
  void print_runtime_params() const override;
  int32_t decode(Group group, kepo_matrix_t result) override;

  int32_t init_config_params();
  int32_t init_thresholds();
  int32_t init_layer_params();
  int32_t generate_anchors();
  int32_t set_class_tokens(const kepo_grv_vlfusion_class_token_param_t &param);

  const CVLFusionHeadNodeDef &m_def;
  zqyra_alg_utils_vl_fusion_head_config_tag m_config{};
  int32_t m_layer_num = 0;
  kepo_matrix_t m_anchor_grids[kLevels] = {};
  kepo_matrix_t m_token_index[2] = {};  // the list of classes, and the table of their tokens
};

}  // namespace KEPO::GRV
