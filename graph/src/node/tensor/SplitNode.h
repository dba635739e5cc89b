// Publishes each bottom under the name of the top at its place: as the same matrix, or as a copy in another element
// type. Nothing is cut into pieces. Its tops are results of the engine even where other nodes read them.
#pragma once

#include "graph/include/inner/node/Node.h"
#include "graph/src/node/NodeSupport.h"

namespace KEPO::GRV {

class CSplitNode : public INode {
 public:
  CSplitNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace);

  int32_t create() override;
  int32_t destroy() override;
  int32_t run() override;
  int32_t control(uint32_t command, void *param) override;

 private:
  bool needs_copy(size_t index) const;
  int32_t bind(size_t index);
  bool comes_from(const std::string &detector_top, const std::string &blob) const;
  int32_t update_input(const std::string &detector_top);
  int32_t convert(size_t index);

  std::vector<int32_t> split_top_data_type;  // of each top; empty: all keep their type
  int32_t m_construct_ret = 0;
  std::vector<bool> m_convert_flag;
  std::vector<kepo_matrix_t> m_copies;  // null where the flag is not set
  OwnedMatrices m_owned_mats;
  BatchConverter m_converter;
};

}  // namespace KEPO::GRV
