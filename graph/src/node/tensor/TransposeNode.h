// Stands between a network and the caller, who gets and gives blobs in the element types that the model declares and
// with their channels first. Only the net makes such nodes.
//
// The caller's side of a blob has an inner name: the blob's, followed by the graph's transpose suffix. Where the
// network's matrix is as declared already, it stands under both names and nothing is copied.
#pragma once

#include "graph/include/inner/node/Node.h"
#include "graph/src/node/NodeSupport.h"

namespace KEPO::GRV {

class CTransposeNode : public INode {
 public:
  CTransposeNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace);

  int32_t create() override;
  int32_t destroy() override;
  int32_t run() override;
  int32_t control(uint32_t command, void *param) override;

 private:
  using Types = std::map<std::string, int32_t>;  // by blob; -1 until the net has told
  enum ConvertMode : uint32_t { SHARE = 1, CONVERT = 3 };

  int32_t create_output(size_t index);
  int32_t create_input(size_t index);
  int32_t add_copy(const std::string &blob_name, kepo_matrix_t matrix, int32_t type);
  int32_t publish(const std::string &blob_name, kepo_matrix_t matrix, ConvertMode mode);
  int32_t pass_on(const std::string &from, const std::string &to, ConvertMode mode);
  int32_t set_input_matrix(const infer_set_input_matrix_t &input);
  int32_t set_types(void *param, const char *command_name, Types &types, const char *types_name);
  int32_t get_inner_name(transpose_inner_name_t &record) const;

  const std::string m_inner_marker;
  Types m_map_infer_bottom_matrix_type;
  Types m_map_infer_json_bottom_data_type;
  Types m_map_infer_json_top_data_type;
  // Whether the caller has given the network a matrix of its own.
  std::map<std::string, bool, std::less<>> m_map_input_matrix_set;
  std::map<std::string, std::string> m_map_inner_name;  // of the blobs that others have to know it of

  // Of each blob, from create on.
  std::vector<ConvertMode> m_convert_mode;
  std::vector<std::string> m_inner_names;

  OwnedMatrices m_owned_mats;
  BatchConverter m_converter;
};

}  // namespace KEPO::GRV
