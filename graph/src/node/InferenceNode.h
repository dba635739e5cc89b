// Runs a network. Its bottoms and tops are the matrices of the inference engine themselves, in the network's element
// types and storage orders: the node converts nothing.
#pragma once

#include "algutils/include/fyn_inference.h"
#include "graph/include/inner/node/Node.h"

namespace KEPO::GRV {

class CInferenceNodeDef;

class CInferenceNode : public INode {
 public:
  CInferenceNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace);
  ~CInferenceNode() override;

  int32_t create() override;
  int32_t destroy() override;
  int32_t run() override;
  int32_t control(uint32_t command, void *param) override;

 private:
  template <class T>
  using ByBlob = std::map<std::string, T, std::less<>>;
  // The addresses that a matrix must have.
  enum Access : uint32_t { ACCESS_CPU = 1, ACCESS_DEVICE = 2, ACCESS_DEFAULT = 4 };

  void set_net_type();
  int32_t set_input_data_type();
  int32_t set_output_data_type();

  int32_t check_version() const;
  int32_t init_platform_params();
  int32_t init_workspace();
  int32_t create_intput_matrixs(const std::string &bottom);
  int32_t create_attr_matrixs(const std::string &attr_name);
  int32_t create_output_matrixs(const std::string &top);
  int32_t find_input(const std::string &blob_name, kepo_matrix_t &syncMatrix) const;
  int32_t take_matrix(kepo_matrix_t syncMatrix, uint32_t access) const;
  kepo_grv_reso_t picture_size(kepo_matrix_t matrix, uint32_t color_space) const;
  bool can_share(kepo_matrix_t upstream, kepo_matrix_t own) const;
  void read_meminfo();

  int32_t update_output(int32_t batch);

  int32_t set_first_input_cs(uint32_t kepo_cs);
  int32_t set_input_cs_by_name(const infer_name_type_t &record);
  int32_t get_input_depth(uint32_t *words) const;
  int32_t set_input_shapes(const infer_shape_list_t &list);
  int32_t set_input_matrix(const infer_set_input_matrix_t &input);

  const CInferenceNodeDef &m_def;
  const std::string m_inferName;
  uint32_t m_devType;
  uint32_t m_infer_data_type = FYN_DT_UNSUPPORTED;  // none given
  const char *m_net_type = nullptr;
  int32_t m_platform_type = 0;
  uint32_t m_input_access = 0;
  ByBlob<uint32_t> m_top_access;
  ByBlob<const char *> m_input_names;  // the network's name for each bottom and attribute; the definition's texts
  ByBlob<uint32_t> m_map_input_cs;     // zqyra_colorspace_e, or GRV_COLORSPACE_NONE

  fyn_infer_cfg_t m_stInferCfg{};
  fyn::IInference *m_inferEngine = nullptr;

  // From create on.
  kepo_grv_reso_t m_net_reso{};          // of the first bottom
  ByBlob<kepo_grv_reso_t> m_input_reso;  // 0 by 0 for a plain tensor
  ByBlob<kepo_matrix_t> m_input_mats;    // the engine's own, also where it reads from another
  ByBlob<kepo_matrix_t> m_output_mats;
};

}  // namespace KEPO::GRV
