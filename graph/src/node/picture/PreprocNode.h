// Makes a network's input of images: cuts out their regions of interest, converts, resizes and normalises them. The
// matrix that it writes is the network's own. After each run its listeners hear how the pictures were placed.
#pragma once

#include "algutils/include/records/network.h"
#include "graph/include/inner/node/Node.h"
#include "graph/src/utils/Datatype.h"

namespace KEPO::GRV {

class CPreprocNodeDef;

class CPreprocNode : public INode {
 public:
  CPreprocNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace);
  ~CPreprocNode() override;

  int32_t create() override;
  int32_t destroy() override;
  int32_t run() override;
  int32_t control(uint32_t command, void *param) override;
  int32_t check_sizes() override;

 private:
  // Where in the output the pictures go; without rectangles, all over it.
  struct DstRoi {
    std::vector<KEPO_Rect_t> rects;
    int32_t num = 0;  // as the caller gave it: judged by each run, which knows its batch
    uint32_t fill_flag = 0;
  };

  int32_t init_params();
  int32_t init_input();
  int32_t prepare(int32_t imageNum);
  int32_t check_output(int32_t num);
  // Why the description does not suit a network with this input, which is to hold pictures of the colour space (a
  // KEPO_YRA_COLORSPACE_*), or one that takes pictures of this size; empty when it does.
  static std::string faultOfColors(const CPreprocNodeDef &def, kepo_matrix_t input, uint32_t color_space);
  static std::string faultOfSize(const CPreprocNodeDef &def, int32_t width, int32_t height);
  void adapt_to_platform(uint32_t matrix_type);
  std::pair<int32_t, int32_t> picture_size(kepo_matrix_t output) const;
  bool has_plane_matrices() const;
  bool has_chroma_matrix() const;
  int32_t check_dst_roi(int32_t num) const;
  int32_t set_dst_roi(int32_t num);
  int32_t process(int32_t num, kepo_matrix_t output);
  int32_t notify(int32_t num) const;
  void print_params() const;

  int32_t align_rects(const kepo_grv_align_rect_t *pAligns) const;
  int32_t get_output_info(infer_name_type_t &record) const;
  int32_t get_cnn_param(CNNPreProcessParam &out) const;
  int32_t store_dst_roi(const kepo_grv_dst_roi_t &roi);
  int32_t set_depth(int32_t depth);

  const CPreprocNodeDef &m_def;
  const bool m_pass_through;  // the caller fills the network's input
  int32_t m_platform_type = 0;
  std::string m_infer_engine;
  uint32_t m_colorSpace = GRV_COLORSPACE_NONE;  // of the output, a zqyra_colorspace_e
  int32_t m_depth = 1;                          // images in one entry of the batch

  zqyra_image_resize_param_tag m_csc_param{};
  CNNPreProcessParam m_param{};
  zqyra_alg_utils_cnnpre_param_tag m_ctrl{};
  uint32_t m_declared_data_type = CNN_PREPROCESS_DEST_DEFAULT;  // m_param's follows the output's matrix
  DstRoi m_dst_roi;
  std::vector<kepo_grv_listener_t> m_listeners;

  // From the first run on, when the depth is known.
  kepo_image_t *m_pInput = nullptr;
  int64_t m_input_capacity = 0;
  std::vector<KEPO_Rect_t> m_rects;  // of the sources, then those of the destinations
};

}  // namespace KEPO::GRV
