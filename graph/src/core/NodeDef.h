// Node definitions: the nodes of a model as its description has them. They are read once and then only looked at.
//
// A definition whose description is faulty has m_error_code -1, and the reason is in the log.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "graph/include/register_node.h"
#include "graph/src/utils/Datatype.h"
#include "graph/src/utils/Json.h"
#include "graph/src/utils/Utils.h"
#include "sdk/core/key_reads.h"

namespace KEPO::GRV {

class INodeDef {
 public:
  // The JSON object must outlive the definition.
  explicit INodeDef(const json::Value &CfgValue);
  // One that the net makes itself, without parameters.
  INodeDef(NodeType type, std::string name, std::vector<std::string> bottom, std::vector<std::string> top);
  virtual ~INodeDef() = default;
  INodeDef(const INodeDef &) = delete;
  INodeDef &operator=(const INodeDef &) = delete;

  // A value of the "param" object by a JSON Pointer, such as "/top_num". 0, or -1 and the record stays as it was. What
  // the value points to lives as long as the definition and is filled anew by the next reading of the same path.
  int32_t get_nodedef_value(const char *path, node_value_t *value);
  // From now on the arrays handed out belong to those who got them.
  void handOverValues() { m_values.handOver(); }

  // Notes why no node can be made of this, for whoever has written the description. The fault follows the member's
  // name: noteFault("param/order", "needs 4 values"). -1.
  int32_t noteFault(const char *member, const char *fault) const;

  // Print to standard output: what all kinds have, and what this one has.
  void dump_params() const;
  virtual void dump_kind_params() const;

  int32_t m_error_code = 0;
  std::string m_name;
  NodeType m_type = NodeTypeInvaild;
  std::vector<std::string> m_bottom;
  std::vector<std::string> m_top;
  std::vector<std::string> m_bottom_data_type;  // texts for convertStrToMatDt, one for each blob
  std::vector<std::string> m_top_data_type;
  std::string m_run_device;  // text for convertStrToInferDevices

 protected:
  // Reads a member by a path such as "param/nms" into a variable, or into an array and its length. 0 or -1.
  template <class... Out>
  int32_t read(const std::string &member, Out &...out) {
    const int32_t status = m_utilsFunc.get_value(*m_cfg_value, member, out...);
    yra::noteKeyRead(m_name.c_str(), member.c_str(), status == KEPO_GRV_SOK);
    return status;
  }
  // False when it can't be read: the definition is faulty then.
  template <class... Out>
  bool readRequired(const std::string &member, Out &...out) {
    if (read(member, out...) == KEPO_GRV_SOK) return true;
    refuse(member, m_utilsFunc.has_member(*m_cfg_value, member) ? "is empty or of another kind" : "is missing");
    return false;
  }
  // Notes the fault as noteFault does, and the definition is faulty.
  void refuse(const std::string &member, const char *fault) {
    m_error_code = -1;
    noteFault(member.c_str(), fault);
  }

  const json::Value *m_cfg_value = nullptr;
  UtilsFunc m_utilsFunc;

 private:
  NodeValueReader m_values;
};

class CCnnProfileNodeDef : public INodeDef {
 public:
  explicit CCnnProfileNodeDef(const json::Value &CfgValue);
  void dump_kind_params() const override;

  std::string m_alg_name;
  std::string m_alg_version;
};

class CPreprocNodeDef : public INodeDef {
 public:
  explicit CPreprocNodeDef(const json::Value &CfgValue);
  void dump_kind_params() const override;

  std::string m_strResizeMode;
  int32_t m_iIsFixedScale = 0;
  int32_t m_aFillColorRGB[3] = {};
  std::string m_strCscMode;
  int32_t m_is_cvt_first = 0;
  float m_mean[3] = {0, 0, 0};
  uint32_t m_mean_size = 3;
  float m_norm[3] = {1, 1, 1};
  uint32_t m_norm_size = 3;
  int32_t m_resize_width = -1;
  int32_t m_resize_height = -1;
  std::string m_color_space;
  std::vector<std::string> m_preproc_top_data_type;
};

class CResizeNodeDef : public INodeDef {
 public:
  explicit CResizeNodeDef(const json::Value &CfgValue);
  void dump_kind_params() const override;

  int32_t m_iWidth = -1;
  int32_t m_iHeight = -1;
  std::string m_strResizeMode;
  int32_t m_iIsFixedScale = 0;
  int32_t m_aFillColorRGB[3] = {};
};

class CConvertNodeDef : public INodeDef {
 public:
  explicit CConvertNodeDef(const json::Value &CfgValue);
  void dump_kind_params() const override;

  std::string m_strCscMode;
  std::string m_color_space;
};

class CMeanNodeDef : public INodeDef {
 public:
  explicit CMeanNodeDef(const json::Value &CfgValue);
  void dump_kind_params() const override;

  float m_pfMean[3] = {};
  uint32_t m_iMeanSize = 3;
};

class CNormNodeDef : public INodeDef {
 public:
  explicit CNormNodeDef(const json::Value &CfgValue);
  void dump_kind_params() const override;

  float m_pfNormalValue[3] = {};
  uint32_t m_iNormalSize = 3;
};

class CConstantsNodeDef : public INodeDef {
 public:
  using INodeDef::INodeDef;
};

class CDataConvertNodeDef : public INodeDef {
 public:
  using INodeDef::INodeDef;
};

class CTransposeNodeDef : public INodeDef {
 public:
  using INodeDef::INodeDef;
  void dump_kind_params() const override {}
};

class CSplitNodeDef : public INodeDef {
 public:
  explicit CSplitNodeDef(const json::Value &CfgValue);
  void dump_kind_params() const override {}

  std::vector<std::string> m_split_top_data_type;
};

class CPermuteNodeDef : public INodeDef {
 public:
  explicit CPermuteNodeDef(const json::Value &CfgValue);
  void dump_kind_params() const override;

  std::vector<int32_t> m_order;  // 4
};

class CFlattenNodeDef : public INodeDef {
 public:
  explicit CFlattenNodeDef(const json::Value &CfgValue);
  void dump_kind_params() const override;

  int32_t m_axis = -1;
  int32_t m_end_axis = -1;
};

class CSTNNodeDef : public INodeDef {
 public:
  explicit CSTNNodeDef(const json::Value &CfgValue);
  void dump_kind_params() const override;

  float m_theta[6] = {-1, -1, -1, -1, -1, -1};  // by rows
};

class CResultTransformNodeDef : public INodeDef {
 public:
  explicit CResultTransformNodeDef(const json::Value &CfgValue);
  void dump_kind_params() const override;

  std::string m_trans_type;
};

class CCustomNodeDef : public INodeDef {
 public:
  explicit CCustomNodeDef(const json::Value &CfgValue);
  void dump_kind_params() const override;

  std::string m_custom_type;
};

// A network of the container.
struct CnnSection {
  std::string name;
  const uint8_t *data;  // in platform memory, behind its grv_mem_extend_head_s
  uint64_t size;
};

class CInferenceNodeDef : public INodeDef {
 public:
  using NameMap = std::unordered_map<std::string, std::vector<std::string>>;

  CInferenceNodeDef(const json::Value &CfgValue, const std::vector<CnnSection> &networks,
                    const std::map<std::string, std::string> &engine_versions);
  void dump_kind_params() const override;

  std::string m_cnn_engin;
  std::string m_engine_version;
  const uint8_t *m_weight_data = nullptr;  // the container's
  uint64_t m_weight_size = 0;
  int32_t m_batch_size = 0;
  std::string m_infer_type;
  int32_t m_max_roi_frame_cnt = 0;
  int32_t m_recurrent_tmax = 0;
  std::string m_net_type;
  int32_t m_core_num = 1;
  int32_t m_model_priority = 0;
  NameMap m_map_input_name;  // a blob's name, and the network's names for it
  NameMap m_map_output_name;
  std::unordered_map<std::string, std::string> m_bottom_no_check;
  std::unordered_map<std::string, std::string> m_top_mem_type;
  std::vector<std::string> m_top_origin;
  std::vector<std::string> m_blobname_dim0_diff;  // names of the network
  std::vector<std::string> m_attr;
};

class CYoloPostNodeDef : public INodeDef {
 public:
  explicit CYoloPostNodeDef(const json::Value &CfgValue);
  void dump_kind_params() const override;

  std::string m_str_proc_type;
  std::string m_str_activate_type;  // never "default"
  int32_t m_multi_objects = 0;
  std::vector<float> m_thresh;      // at least one for each class
  std::vector<float> m_nms_thresh;  // may be empty, or one for all classes
  float m_nms_all = 0;
  int32_t m_class_num = 0;
  int32_t m_max_obj_num = 0;
  int32_t m_batch_group_size = 0;
  int32_t m_layer_num = 0;
  int32_t m_user_data_chn_num = 0;
  std::vector<std::vector<float>> m_anchors;  // of each layer
  int32_t m_net_w = 0;
  int32_t m_net_h = 0;
  std::string m_input_protocol;
  std::string m_opt_mode;
};

class CDetrNodeDef : public INodeDef {
 public:
  explicit CDetrNodeDef(const json::Value &CfgValue);
  void dump_kind_params() const override;

  std::vector<float> m_thresh;
  std::vector<float> m_nms_thresh;
  float m_nms_all = 0;
  int32_t m_class_num = 0;
  int32_t m_max_obj_num = 0;
  int32_t m_batch_group_size = 0;
};

class CVLFusionHeadNodeDef : public INodeDef {
 public:
  explicit CVLFusionHeadNodeDef(const json::Value &CfgValue);
  void dump_kind_params() const override;

  std::vector<float> m_minimum_attr_thresh;
  std::vector<float> m_thresh;
  std::vector<float> m_nms_thresh;
  float m_nms_all = 0;
  int32_t m_class_num = 0;
  int32_t m_max_obj_num = 0;
  int32_t m_batch_group_size = 0;
  std::string m_score_agg = "MEAN";
  int32_t m_disable_minus_one = 0;
  int32_t m_pre_nms_top_n = 0;
  int32_t m_enable_centerness = 0;
};

using RegisterMap = std::map<std::string, graph_register_node_param_t>;

// A node made of plain functions. They share the record with the node of the running net.
class CRegisterNodeDef : public INodeDef {
 public:
  CRegisterNodeDef(const json::Value &CfgValue, const RegisterMap &registered);
  ~CRegisterNodeDef() override;
  void dump_kind_params() const override;

  // Begins the record anew and has the node read its parameters; 0 or -1. Engines ask for it when an earlier one has
  // destroyed what was read.
  int32_t parseParams();

  graph_register_node_param_t m_register_node_param{};
  register_node_share_t m_register_node_share{};

 private:
  void destroyPrivateData();
};

}  // namespace KEPO::GRV
