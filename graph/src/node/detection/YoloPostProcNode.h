// Turns the heads of a YOLO network, one bottom each, into rows of zqyra_alg_utils_yolopost_result_t, or of
// zqyra_alg_utils_yolopost_poly_result_t for the type "poly". The user channels follow in each row.
#pragma once

#include "algutils/include/records/network.h"
#include "graph/src/node/detection/BoxPostNode.h"

namespace KEPO::GRV {

class CYoloPostNodeDef;

class CYoloPostProcNode : public CBoxPostNode {
 public:
  CYoloPostProcNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace);

  int32_t control(uint32_t command, void *param) override;
  int32_t check_sizes() override;

 private:
  // Thresholds and anchors. The kernel reads the node's own, and callers are shown a copy.
  struct DetParams {
    std::vector<float> thresh;
    std::vector<uint32_t> numboxes;  // of each layer
    std::vector<float> anchors;      // of all layers: width and height of each box
  };

  int32_t init_params() override;
  int32_t check_run() const override;
  void print_runtime_params() const override;
  int32_t decode(Group group, kepo_matrix_t result) override;
  int32_t rectify(void *row) const override;

  // What the description says of the network.
  static int32_t read_config(const CYoloPostNodeDef &def, zqyra_alg_utils_yolopost_config_tag &config);
  int32_t init_config_params();
  int32_t init_layer_params();
  int32_t init_rpn_data();
  // Why the description does not suit a head of so many channels, the bottom at this place; empty when it does. Some
  // families ask for as many as the first head has.
  static std::string faultOfHead(const CYoloPostNodeDef &def, size_t head, int32_t channels, int32_t first);
  bool is_pico() const { return m_config.input_protocol == YOLOPOST_INPUT_PICO; }

  int32_t get_det_params(kepo_grv_yolo_det_params_t &params);
  int32_t set_thresh(const kepo_grv_thresh_params_t *pParam);
  int32_t set_max_det_num(uint32_t max_det_num);
  int32_t set_active_class_num(uint32_t classes);
  int32_t set_opt_mode(uint32_t mode);

  const CYoloPostNodeDef &m_def;
  zqyra_alg_utils_yolopost_config_tag m_config{};
  int32_t m_layer_num = 0;
  int32_t m_force_net_w = 0;  // 0: the network's own size holds
  int32_t m_force_net_h = 0;
  DetParams m_params;
  DetParams m_shown_params;
  std::vector<float *> m_layer_anchors;  // into m_params.anchors
  std::vector<float> m_nms_thresh;       // empty, or one for each class
};

}  // namespace KEPO::GRV
